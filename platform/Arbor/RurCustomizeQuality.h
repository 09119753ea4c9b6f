#pragma once
#include <cstdint>

struct KelRurSSAOData;
struct KelRurSSRData;
struct RurQualityData;

// Fits the ambient-occlusion settings of an environment to a quality.
class RurCustomizeAO {
public:
    static void ApplyQualityOnData(KelRurSSAOData& data, const RurQualityData& quality);
};

// Fits the screen-space reflections of an environment to a quality.
class RurCustomizeReflections {
public:
    struct Quality {
        // What the resolve of the reflections may do.
        enum Mode : uint32_t { eResolveJitter = 0, eFullScale = 1, eHalfScale = 2 };
    };

    // Keeps ground and object reflections only where the data enables them and the argument allows them.
    static void DegradeScreenSpaceReflections(KelRurSSRData& data, Quality::Mode mode, bool ground,
                                              bool objects);
};
