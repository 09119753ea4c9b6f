#pragma once
#include <cstdint>
#include <string_view>

// The shader outputs that a scene pass can write, by the location at which their target is attached, and the
// shader options that switch them on.
class vNEPassSystemGBufferOutputs {
public:
    enum ELocation : uint32_t {
        eColor = 4,
        eNormal = 5,
        eUV = 7,
        eGPUPicking = 8,
        eIBLReflection = 9,
        eF0Roughness = 10,
        eMotionVector = 12,
        eWorldPosition = 13,
        eWorldPositionTransparent = 14,
        eDepthWA = 15,
        eMaterialInfo1 = 16,
        eMaterialInfo2 = 17,
        eAdditionalData = 18,
        eAdditionalDataTransparent = 19,
    };

    struct vOutput {
        std::string_view m_MRTName;
        std::string_view m_OutputOption;
    };

    // Both names are empty where an output has none.
    static const vOutput& Get(uint32_t location);
};
