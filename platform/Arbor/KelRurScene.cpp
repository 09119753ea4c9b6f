/*
 * Holds lights, actors and cameras by id and tells registered callbacks what happens to the
 * lights. The Add methods create an object on first use and later return the same one; the Get
 * methods only look up and give null for an unknown id. Callbacks are told of additions after the
 * fact, of removals and clearing beforehand.
 */
#include <Arbor/KelRurScene.h>

const KelMetaClass* KelRurActor::MetaObject() {
    static const KelMetaClass meta("KelRurActor", KelRep::MetaObject());
    return &meta;
}

template <class... Parameters, class... Arguments>
void KelRurSceneImpl::_Notify(void (CallbackItf::*operation)(Parameters...), Arguments... arguments) const {
    // A callback may register or unregister others.
    const std::vector<CallbackItf*> callbacks = m_Callbacks;
    // Goes over the copy, so a callback unregistered during the round is still called in it and
    // must live that long.
    for (CallbackItf* const callback : callbacks) {
        (callback->*operation)(arguments...);
    }
}

KelRurLight& KelRurSceneImpl::AddLight(uint32_t id, const KelRurLightSettings& settings) {
    // For a known id the settings are ignored and nobody is notified.
    const auto [light, added] = m_Lights.try_emplace(id);
    if (added) {
        light->second.m_Light = std::make_unique<KelRurLight>();
        // Set before the notification, so that callbacks find the light complete.
        light->second.m_Light->SetSettings(settings);
        _Notify(&CallbackItf::OnLightAdded, id);
    }
    return *light->second.m_Light;
}

void KelRurSceneImpl::RemoveLight(uint32_t id) {
    if (m_Lights.contains(id)) {
        // Callbacks can still get the light by its id here. Erasing by id afterwards doesn't
        // depend on an iterator that they might have invalidated.
        _Notify(&CallbackItf::OnLightRemoved, id);
        m_Lights.erase(id);
    }
}

KelRurActor& KelRurSceneImpl::AddActor(uint32_t id) {
    auto& actor = m_Actors[id];
    if (!actor) {
        // The scene takes over the new actor's first reference.
        actor = KelReference<KelRurActor>::Adopt(new KelRurActor);
    }
    return *actor.Get();
}

KelRurCamera& KelRurSceneImpl::AddCamera(uint32_t id) {
    auto& camera = m_Cameras[id];
    if (!camera) {
        camera = std::make_unique<KelRurCamera>();
    }
    return *camera;
}

// An unknown light is ignored. The target's id isn't checked, so a light may be attached before
// its actor or camera is added.
void KelRurSceneImpl::AttachLight(uint32_t light, EAttachment attachment, uint32_t id) {
    const auto found = m_Lights.find(light);
    if (found == m_Lights.end()) {
        return;
    }
    found->second.m_Attachment = attachment;
    found->second.m_AttachedTo = id;
    if (attachment == eActor) {
        _Notify(&CallbackItf::OnLightAttachedToActor, light, id);
    } else if (attachment == eCamera) {
        _Notify(&CallbackItf::OnLightAttachedToCamera, light, id);
    } else {
        _Notify(&CallbackItf::OnLightDetached, light);
    }
}

void KelRurSceneImpl::Clear() {
    // Sent once, while everything can still be looked up; there is no OnLightRemoved for the
    // single lights.
    _Notify(&CallbackItf::Reset);
    m_Lights.clear();
    m_Actors.clear();
    m_Cameras.clear();
}

std::vector<uint32_t> KelRurSceneImpl::GetLightIDs() const {
    std::vector<uint32_t> ids;
    for (const auto& [id, light] : m_Lights) {
        ids.push_back(id);
    }
    return ids;
}

// The id is written only when the light is attached.
uint32_t KelRurSceneImpl::GetLightAttachment(uint32_t light, uint32_t& id) const {
    const auto found = m_Lights.find(light);
    if (found == m_Lights.end() || found->second.m_Attachment == eNone) {
        return eNone;
    }
    id = found->second.m_AttachedTo;
    return found->second.m_Attachment;
}

// The scene keeps ownership: the pointer ends with RemoveLight or Clear.
KelRurLight* KelRurSceneImpl::GetLightFromID(uint32_t id) const {
    const auto found = m_Lights.find(id);
    return found == m_Lights.end() ? nullptr : found->second.m_Light.get();
}

KelRurActor* KelRurSceneImpl::GetActorFromID(uint32_t id) const {
    const auto found = m_Actors.find(id);
    return found == m_Actors.end() ? nullptr : found->second.Get();
}

KelRurCamera* KelRurSceneImpl::GetCameraFromID(uint32_t id) const {
    const auto found = m_Cameras.find(id);
    return found == m_Cameras.end() ? nullptr : found->second.get();
}
