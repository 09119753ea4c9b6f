#pragma once
#include <cstdint>

class KelRurInfiniteEnvironmentExtendedData;
struct KelRurProceduralIBLData;

// What a change of the host's environment means for the passes of a frame: a difference in a value that they
// read from a parameter set only needs that set refreshed, any other one needs new passes.
struct vNEPassSystemEnvironmentChanges {
    // Parameter sets to refresh. Custom passes and view modes change apart from the environment.
    enum EChange : uint32_t {
        eCustomEffects = 1u << 0,
        eSSAO = 1u << 1,
        eVoxelAO = 1u << 2,
        eSSR = 1u << 3,
        eToneMapper = 1u << 4,
        eSkyScattering = 1u << 5,
        eBloom = 1u << 6,
        eDepthOfField = 1u << 7,
        eExposure = 1u << 8,
        eColorGrading = 1u << 9,
        eHQAO = 1u << 10,
        eCustomPasses = 1u << 11,
        eViewModes = 1u << 12,
        eAll = ~0u,
    };

    // Either may be null. Stops at the first difference that needs new passes.
    static vNEPassSystemEnvironmentChanges Compare(const KelRurInfiniteEnvironmentExtendedData* previous,
                                                   const KelRurInfiniteEnvironmentExtendedData* current,
                                                   bool isMobile);
    // Whether the sky's light comes from the background as another place sees it.
    static bool IsCapturedElsewhere(const KelRurProceduralIBLData& previous,
                                    const KelRurProceduralIBLData& current);

    bool m_Regenerate = false;
    uint32_t m_Sets = 0;
};
