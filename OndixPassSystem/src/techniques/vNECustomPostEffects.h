#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;
struct KelRurEffectData;

// The post effects that an environment brings along.
class vNECustomPostEffects final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Collects them and the maps that they need, before the frame's algorithms are decided.
    void _GenerateCustomPostEffects(KelSupport& support);
    // Runs those of a stage: 1 in main rendering, else after the scene.
    void _ApplySceneCustomPostEffects(int32_t stage);

private:
    void _AddEffect(const KelRurEffectData& effect, const std::string& dataSourceName);
};
