#pragma once
#include <Kiln/vScene.h>
#include <OndixKernel/vPointers.h>

class KelSupport;
class KelViewpoint;
class vCamera;
class vNEAmbiance;
class vNEShadows;
class vNEViewpointRenderData;

// Gathers the lights of a viewpoint, which owns it, for the shaders. Main thread. Hands on the support's
// ambient light; the host's own lights are not converted.
class vNESceneLightSystem {
public:
    vNESceneLightSystem() : m_LightSystem(vLightSystem::CreateInstance()) {}
    vNESceneLightSystem(const vNESceneLightSystem&) = delete;
    vNESceneLightSystem& operator=(const vNESceneLightSystem&) = delete;

    vLightSystem* GetLightSystem() const { return m_LightSystem.Get(); }

    // Ambiance and shadows may be null.
    void Update(vNEViewpointRenderData& data, const KelSupport& support, KelViewpoint& viewpoint,
                const vNEAmbiance* ambiance, const vCamera& mainCamera, vNEShadows* shadows);

    void DirtifyAll() { DirtifyLightsAndSprites(); }
    void DirtifyLights() { m_AreGroundShadowsDirty = true; }
    // The shadow maps are gone.
    void DirtifyLightsAndSprites() { m_AreShadowsDirty = m_AreGroundShadowsDirty = true; }
    void ResetProfiles() {}

private:
    // Lets the passes that fill the shadow maps run only when something has changed.
    void _SelectShadowPasses(vNEViewpointRenderData& data, const KelSupport& support, KelViewpoint& viewpoint,
                             const vNEShadows& shadows);

    ONK::vSmartPtr<vLightSystem> m_LightSystem;
    bool m_AreShadowsDirty = true;
    bool m_AreGroundShadowsDirty = true;
};
