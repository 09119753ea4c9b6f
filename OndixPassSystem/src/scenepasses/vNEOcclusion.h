#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Has the renderer test which elements were hidden, for the culling of the next frame.
class vNEOcclusion final : public vNEGenerator {
public:
    enum EMode : uint32_t { eMono = 1, eStereo = 2, eWindow = 3 };

    using vNEGenerator::vNEGenerator;

    void _AddOcclusionPass(const KelSupport& support, const std::string& colorMap, EMode mode,
                           int32_t leftCamera, int32_t rightCamera = -1);
};
