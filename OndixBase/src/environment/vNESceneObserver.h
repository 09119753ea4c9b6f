#pragma once
#include <Arbor/KelRurScene.h>

#include <cstdint>
#include <map>
#include <memory>

#include "environment/vNELightRecord.h"

class vCamera;
class vNELightProfileMap;
class vNEViewpointRenderData;

// Follows the lights of the host's visualization scene and what they are attached to. Owned by the light
// system; keeps the scene alive. Main thread.
class vNESceneObserver final : public KelRurSceneImpl::CallbackItf {
public:
    vNESceneObserver(KelRurSceneImpl& scene, vNELightProfileMap& profiles);
    vNESceneObserver(const vNESceneObserver&) = delete;
    vNESceneObserver& operator=(const vNESceneObserver&) = delete;
    ~vNESceneObserver() override;

    // Adds the scene's lights to the frame, placed as their actors and cameras are now.
    void Update(const vCamera& mainCamera, vNEViewpointRenderData& data);

    void Reset() override { m_Lights.clear(); }
    void OnLightAdded(uint32_t light) override;
    void OnLightRemoved(uint32_t light) override { m_Lights.erase(light); }
    void OnLightAttachedToCamera(uint32_t light, uint32_t camera) override;
    void OnLightAttachedToActor(uint32_t light, uint32_t actor) override;
    void OnLightDetached(uint32_t light) override;

private:
    struct Light {
        Light(KelRurLight& light, vNELightProfileMap& profiles) : m_Record(light, profiles) {}

        vNELightRecord m_Record;
        KelRurSceneImpl::EAttachment m_Attachment = KelRurSceneImpl::eNone;
        // The scene owns both, longer than this entry lives. Null for what it doesn't know.
        KelRurActor* m_Actor = nullptr;
        const KelRurCamera* m_Camera = nullptr;
    };

    Light* _Find(uint32_t light);
    // False when the light is out of this frame.
    bool _Place(Light& light) const;

    const std::shared_ptr<KelRurSceneImpl> m_Scene;
    vNELightProfileMap& m_Profiles;
    std::map<uint32_t, Light> m_Lights;  // by the scene's numbers
};
