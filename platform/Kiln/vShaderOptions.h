#pragma once
#include <OndixKernel/handletd.h>

#include <cstdint>

// Interned, immutable sets of shader options, each option with a 16-bit value. Equal sets have equal handles
// and the empty set is 0, so that callers compare and store sets as one word. Usable from any thread at any
// time.
class vShaderOptions {
public:
    using Options = handletd<vShaderOptions>;

    // Options that the renderer's own shaders know by number.
    enum ECommonShaderOption : uint32_t {
        eVertexColors = 0,
        eLit = 2,
        eProfileLightCount = 3,
        eAreaLightCount = 4,
        eSeveralLightProfiles = 5,
        eClippingPlanes = 7,
        eClippingPlaneCount = 8,
        eClippingSpheres = 9,
        eClippingSphereCount = 10,
        eClippingVolume = 13,
        eClippingVolumeMethod = 14,
        eClippingVolumeDirection = 15,
        eClipping = 18,
        eLocalIBL = 19,
        eLocalIBLTransformed = 20,
        eIBLCorrection = 21,
        eTextureMatrix = 23,
        eLightMap = 24,
        eLightChannels = 27,
        eCapping = 41,
        eCurveClipping = 46,
        eGammaCorrection = 49,
        eDecal = 50,
        eCommonShaderOptionCount = 64,
    };

    static uint32_t GetCommonOptionIndex(ECommonShaderOption option) { return option; }

    static Options EnableOption(Options options, uint32_t index, uint16_t value);
    static Options EnableOption(Options options, const char* name, uint16_t value);
    static Options DisableOption(Options options, uint32_t index);
    static Options DisableOption(Options options, const char* name);

    // Both sets together; where both have an option, the second one's value wins.
    static Options CombineOptions(Options first, Options second);

    // -1 when the option is not in the set.
    static int32_t GetValue(Options options, uint32_t index);
    static int32_t GetValue(Options options, const char* name);
};
