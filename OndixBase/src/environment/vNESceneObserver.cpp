/*
 * Mirrors the lights of a visualization scene in a map and adds them to each frame. The scene's
 * callbacks keep the entries and their attachments up to date, while Update places each light,
 * converts it and hands it on if it is on. The frames of cameras, and of actors whose geometry
 * mode isn't 0, are read anew each time; those of other actors are taken once, when the light is
 * attached.
 */
#include "environment/vNESceneObserver.h"

#include "environment/vNESceneLightSystem.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// A light looks along the camera's sight, which is its third axis.
vNELightRecord::Matrix GetFrame(const KelRurCamera& camera) {
    // With sight (0, 0, -1) and up (0, 1, 0), right becomes (1, 0, 0). The camera's position fills
    // the last row.
    const KelMathDirectionf& sight = camera.GetSightDirection();
    const KelMathDirectionf& up = camera.GetUpDirection();
    const KelMathDirectionf right = sight.Cross(up);
    const KelMathPoint& origin = camera.GetPosition();
    return {right.x, right.y, right.z, 0, up.x,     up.y,     up.z,     0,
            sight.x, sight.y, sight.z, 0, origin.x, origin.y, origin.z, 1};
}

}  // namespace

vNESceneObserver::vNESceneObserver(KelRurSceneImpl& scene, vNELightProfileMap& profiles)
    : m_Scene(scene.shared_from_this()), m_Profiles(profiles) {
    // Lights that the scene already has go through the same handlers as later ones. Registration
    // comes last, when the map is filled.
    for (const uint32_t light : scene.GetLightIDs()) {
        OnLightAdded(light);
        uint32_t id = 0;
        switch (scene.GetLightAttachment(light, id)) {
            case KelRurSceneImpl::eActor:
                OnLightAttachedToActor(light, id);
                break;
            case KelRurSceneImpl::eCamera:
                OnLightAttachedToCamera(light, id);
                break;
        }
    }
    scene.RegisterCallback(this);
}

vNESceneObserver::~vNESceneObserver() {
    m_Scene->UnregisterCallback(this);
}

void vNESceneObserver::Update(const vCamera& mainCamera, vNEViewpointRenderData& data) {
    for (auto& [id, light] : m_Lights) {
        if (_Place(light)) {
            vNESceneLightSystem::_ConvertLight(light.m_Record, mainCamera, m_Profiles);
            if (light.m_Record.m_Light->m_On != 0) {
                data.AddLight(light.m_Record.m_Light);
            }
        }
    }
}

bool vNESceneObserver::_Place(Light& light) const {
    if (light.m_Attachment == KelRurSceneImpl::eCamera) {
        // A camera's light shines only while that camera is the active one. A light that is
        // skipped isn't converted either, so what is dirty stays so until it is back.
        if (light.m_Camera == nullptr || light.m_Camera != m_Scene->GetActiveCamera()) {
            return false;
        }
        light.m_Record.SetMatrix(GetFrame(*light.m_Camera));
    } else if (light.m_Actor != nullptr && light.m_Actor->GetProperties().GetGeometryMode() != 0) {
        light.m_Record.SetMatrix(vNELightRecord::Matrix(light.m_Actor->GetGlobalTransform().data()));
    }
    return true;
}

vNESceneObserver::Light* vNESceneObserver::_Find(uint32_t light) {
    const auto found = m_Lights.find(light);
    return found != m_Lights.end() ? &found->second : nullptr;
}

void vNESceneObserver::OnLightAdded(uint32_t light) {
    if (KelRurLight* const source = m_Scene->GetLightFromID(light)) {
        // Built in place, because the record must stay where it is, and the nodes of a map don't
        // move. A number that is already known keeps its entry.
        m_Lights.try_emplace(light, *source, m_Profiles);
    }
}

void vNESceneObserver::OnLightAttachedToCamera(uint32_t light, uint32_t camera) {
    if (Light* const found = _Find(light)) {
        found->m_Attachment = KelRurSceneImpl::eCamera;
        found->m_Actor = nullptr;
        found->m_Camera = m_Scene->GetCameraFromID(camera);
    }
}

void vNESceneObserver::OnLightAttachedToActor(uint32_t light, uint32_t actor) {
    Light* const found = _Find(light);
    if (found == nullptr) {
        return;
    }
    found->m_Attachment = KelRurSceneImpl::eActor;
    found->m_Actor = m_Scene->GetActorFromID(actor);
    found->m_Camera = nullptr;
    // Other actors are followed frame by frame.
    if (found->m_Actor != nullptr && found->m_Actor->GetProperties().GetGeometryMode() == 0) {
        found->m_Record.SetMatrix(vNELightRecord::Matrix(found->m_Actor->GetGlobalTransform().data()));
        // SetMatrix alone would leave the record as it was if the matrix happens to be the same.
        found->m_Record.MarkDirty();
    }
}

void vNESceneObserver::OnLightDetached(uint32_t light) {
    if (Light* const found = _Find(light)) {
        found->m_Attachment = KelRurSceneImpl::eNone;
        found->m_Actor = nullptr;
        found->m_Camera = nullptr;
        // Without an attachment, the light's own frame is the world's again.
        found->m_Record.ClearMatrix();
    }
}
