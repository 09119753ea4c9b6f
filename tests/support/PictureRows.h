#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelSupport.h>
#include <Easel/KelPixelImage.h>

#include <algorithm>
#include <string>
#include <vector>

// A picture as text, its upper row first: a letter a pixel.
using PictureRows = std::vector<std::string>;

// The colour, small when it is dark; '.' for black.
inline char GetColorLetter(const uint8_t* pixel) {
    const int brightest = std::max({pixel[0], pixel[1], pixel[2]});
    const auto isStrong = [&](int channel) { return pixel[channel] > brightest / 2; };
    const char letter = ".RGYBMCW"[isStrong(0) + 2 * isStrong(1) + 4 * isStrong(2)];
    return letter != '.' && brightest < 128 ? static_cast<char>(letter | 32) : letter;
}

// What the support has drawn last.
inline PictureRows ReadRows(KelSupport& support, uint32_t width, uint32_t height, int captureMode = 0) {
    const auto image = KelReference<KelPixelImage>::Adopt(
        support.CapturePixelImage(0, 0, width, height, nullptr, captureMode));
    PictureRows rows(height);
    if (!image) {
        return rows;
    }
    const uint8_t* pixel = image->GetPixels();
    for (uint32_t y = height; y-- > 0;) {  // an image begins with its lowest row
        for (uint32_t x = 0; x < width; ++x, pixel += image->GetPixelSize()) {
            rows[y] += GetColorLetter(pixel);
        }
    }
    return rows;
}
