#pragma once
#include <Kiln/vScene.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "environment/vNELightProfileMap.h"
#include "environment/vNELightRecord.h"

class KelSupport;
class KelViewpoint;
class vCamera;
class vNEAmbiance;
class vNESceneObserver;
class vNEShadows;
class vNEViewpointRenderData;
struct KelRurLightEnvExtendedData;

// Gathers, frame by frame, the lights that a viewpoint, which owns it, is lit by: the light sources of the
// host's scene, the lights of its visualization scene and those of the environment. Main thread.
class vNESceneLightSystem {
public:
    vNESceneLightSystem();
    vNESceneLightSystem(const vNESceneLightSystem&) = delete;
    vNESceneLightSystem& operator=(const vNESceneLightSystem&) = delete;
    ~vNESceneLightSystem();

    vLightSystem* GetLightSystem() const { return m_LightSystem.Get(); }

    // Ambiance and shadows may be null.
    void Update(vNEViewpointRenderData& data, const KelSupport& support, KelViewpoint& viewpoint,
                vNEAmbiance* ambiance, const vCamera& mainCamera, vNEShadows* shadows);
    // Lets the passes that fill the shadow maps run only when something has changed. To be called when the
    // frame is recorded: until then, earlier ones that were to draw the maps may still be dropped. When the
    // frame shows an earlier scene, the changes wait for the next one.
    void SelectShadowPasses(vNEViewpointRenderData& data, const KelSupport& support, KelViewpoint& viewpoint,
                            const vNEShadows& shadows, bool showsEarlierScene = false);

    // The scene has changed.
    void DirtifyAll();
    void DirtifyLights() { m_AreGroundShadowsDirty = true; }
    // The shadow maps are gone.
    void DirtifyLightsAndSprites() { m_AreShadowsDirty = m_AreGroundShadowsDirty = true; }
    // The renderer's textures are gone.
    void ResetProfiles();

    // Brings the renderer's light of a record up to date with its light source, if it has one, and places it
    // in the world.
    static void _ConvertLight(vNELightRecord& record, const vCamera& mainCamera,
                              vNELightProfileMap& profiles);
    // Takes over a light of the visualization scene. `code` says what has changed of it, as the light's
    // callbacks are told.
    static void _ConvertRurLight(uint32_t code, const KelRurLight& light, vNELightProfileMap& profiles,
                                 vNELightRecord& record);
    // Takes over a light of the environment. False when it does nothing: neither light nor shadow.
    static bool _BuildSunLight(vNELightRecord& record, const KelRurLightEnvExtendedData& light);

private:
    void _GatherReps(const KelViewpoint& viewpoint);
    void _UpdateScene(const KelViewpoint& viewpoint, const vCamera& mainCamera, vNEViewpointRenderData& data);
    // What lights the frame beside the visualization scene.
    std::vector<vNELightRecord*> _CollectRecords(vNEAmbiance* ambiance);
    void _UpdateShadowLights(const std::vector<vNELightRecord*>& records, vNEShadows& shadows,
                             vNEViewpointRenderData& data);

    ONK::vSmartPtr<vLightSystem> m_LightSystem;
    std::vector<vNELightRecord> m_Reps;
    vNELightProfileMap m_Profiles;
    std::unique_ptr<vNESceneObserver> m_Scene;  // its records release their profiles
    bool m_AreShadowsDirty = true;
    bool m_AreGroundShadowsDirty = true;
    bool m_AreRepsDirty = true;
    uint32_t m_MapSize = 0;  // texels along a side, when the shadow maps were last drawn
};
