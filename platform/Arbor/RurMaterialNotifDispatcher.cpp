/*
 * Passes news of changed and deleted materials and applications from their callback managers to
 * the subscribers. A subscription registers two private methods, which cast the void pointer back
 * and call the matching virtual one. m_Publishers keeps the callback ids for each manager, which
 * both prevents double subscriptions and lets _Forget undo them.
 */
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialNotifDispatcher.h>

namespace {

// Materials and applications share both events; the method registered with a manager decides which
// type the pointer is cast to.
constexpr KelCallbackEvent kModified = "MATERIAL_MODIFIED";
constexpr KelCallbackEvent kDeleted = "MATERIAL_DELETED";

}  // namespace

using Subscriber = RurMaterialNotifDispatcher::Subscriber;

void Subscriber::SubscribeForMaterialUpdates(KelGraphicMaterial* material) {
    if (material) {
        _Subscribe(material->GetCallbackManager(), &Subscriber::_OnMaterialModified,
                   &Subscriber::_OnMaterialDeleted);
    }
}

void Subscriber::SubscribeForMaterialApplicationUpdates(KelCallbackManager& application) {
    _Subscribe(application, &Subscriber::_OnApplicationModified, &Subscriber::_OnApplicationDeleted);
}

void Subscriber::_Subscribe(KelCallbackManager& publisher, Method modified, Method deleted) {
    if (!m_Publishers.contains(&publisher)) {
        // Only the deletion callback gets the publisher as its extra argument: its handler needs
        // the key of the map entry to remove.
        m_Publishers[&publisher] = {AddCallback(publisher, kModified, modified, nullptr),
                                    AddCallback(publisher, kDeleted, deleted, &publisher)};
    }
}

void Subscriber::_Forget(KelCallbackManager& publisher) {
    const auto found = m_Publishers.find(&publisher);
    if (found != m_Publishers.end()) {
        // The ids are read through found, so the erase has to come last.
        RemoveCallback(publisher, found->second.m_Modified);
        RemoveCallback(publisher, found->second.m_Deleted);
        m_Publishers.erase(found);
    }
}

void Subscriber::_OnMaterialModified(KelCallbackEvent, void* material, void*) {
    OnMaterialModified(static_cast<KelGraphicMaterial*>(material));
}

void Subscriber::_OnMaterialDeleted(KelCallbackEvent, void* material, void* publisher) {
    // Forgotten first, since an entry left behind would make _Subscribe skip a new object at the
    // same address.
    _Forget(*static_cast<KelCallbackManager*>(publisher));
    OnMaterialDeleted(static_cast<KelGraphicMaterial*>(material));
}

void Subscriber::_OnApplicationModified(KelCallbackEvent, void* application, void*) {
    OnMaterialApplicationModified(static_cast<RurMaterialApplication*>(application));
}

void Subscriber::_OnApplicationDeleted(KelCallbackEvent, void* application, void* publisher) {
    _Forget(*static_cast<KelCallbackManager*>(publisher));
    OnMaterialApplicationDeleted(static_cast<RurMaterialApplication*>(application));
}

void RurMaterialNotifDispatcher::NotifyModified(KelGraphicMaterial& material) {
    // The pointer travels as void*, so it must have exactly the type that the subscriber's method
    // casts back to.
    material.GetCallbackManager().Dispatch(kModified, &material);
}
void RurMaterialNotifDispatcher::NotifyModified(RurMaterialApplication& application) {
    application.GetCallbackManager().Dispatch(kModified, &application);
}
void RurMaterialNotifDispatcher::NotifyDeleted(KelGraphicMaterial& material) {
    material.GetCallbackManager().Dispatch(kDeleted, &material);
}
void RurMaterialNotifDispatcher::NotifyDeleted(RurMaterialApplication& application) {
    application.GetCallbackManager().Dispatch(kDeleted, &application);
}
