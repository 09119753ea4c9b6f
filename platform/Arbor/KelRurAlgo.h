#pragma once
#include <cstdint>

// Drawing algorithms that the host switches on and off for one support.
struct KelRurAlgo {
    enum Type : uint32_t {
        eUnused = 0,
        eDepthPrepass = 1,
        eLighting = 2,
        eOneSample = 3,
        eHDROutput = 4,
        eNoHighlight = 5,
        eNoPreHighlight = 6,
        eSRGB = 7,
        eSparseTextures = 8,
        eLowLightBlack = 9,
        eNoAllZMode = 11,
        ePhotoComposition = 13,  // exposure, tones and grading change labels and lines there, too
        eCount = 14
    };
};
