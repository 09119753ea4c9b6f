#pragma once
#include <OndixKernel/handletd.h>

#include <cstdint>

// Interned, immutable sets of shader options, each option with a 16-bit value. Equal sets have equal handles
// and the empty set is 0, so that callers compare and store sets as one word. Usable from any thread at any
// time.
class vShaderOptions {
public:
    using Options = handletd<vShaderOptions>;

    // Options that the renderer's own shaders know by number. Where nothing else is said, the value is 1.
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
        eSectionMap = 11,
        eSectionMapArray = 12,
        eClippingVolume = 13,
        eClippingVolumeMethod = 14,
        eClippingVolumeDirection = 15,
        eClippingVolumeMap = 16,
        eClippingVolumeDebug = 17,
        eClipping = 18,
        eLocalIBL = 19,
        eLocalIBLTransformed = 20,
        eIBLCorrection = 21,
        eTextureMatrix = 23,
        eLightMap = 24,
        eNoReceivedShadows = 25,
        eNoReceivedReflections = 26,
        eLightChannels = 27,
        // Drawn in the space that isn't shown. The host's settings choose among these two and eOtherSpaceA.
        eOtherSpaceB = 38,
        eOtherSpaceSurface = 39,
        eHybridDifference = 40,
        eCapping = 41,
        eHighlightedLine = 42,
        eVertexFlag1 = 43,  // of vIVertexAssembly, as the other vertex flags; immediate markers have it, too
        eScissorStencil = 44,
        eDecalProjection = 45,
        eCurveClipping = 46,
        eUnlit = 47,
        eProjectorMode = 48,
        eGammaCorrection = 49,
        eDecal = 50,
        eOtherSpaceA = 51,
        eNoOffset = 52,  // lines and points whose surfaces aren't moved back
        eZTestAnnotation = 53,
        eVertexFlag2 = 54,
        eVertexFlag3 = 55,
        eVertexKind1 = 56,  // a third kind has both
        eVertexKind2 = 57,
        eFixedSize = 58,
        eCameraFacingArrow = 59,
        eTextAtlas = 60,
        eHighlightPicking = 61,
        eReferencePlane = 62,
        eVertexFlag11 = 63,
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
