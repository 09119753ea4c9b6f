/*
 * Hands out reference-counted ids for material applications and forwards changes to the observers
 * by id. m_Ids finds an id by its application, m_Entries the entry by its id, and m_MaterialUsers
 * the ids by graphic material, so what happens to an entry has to reach all three. When a material
 * changes, the ids that use it are reported; when an application changes, its current material is
 * looked up first.
 */
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceObserver.h>

RurSGMaterialUpdateSubscriber& RurSGMaterialUpdateSubscriber::GetInstance() {
    static auto& s_Instance = *new RurSGMaterialUpdateSubscriber;
    return s_Instance;
}

uint32_t RurSGMaterialUpdateSubscriber::AddRefMat(const RurSGOccurrenceObserver* /*observer*/,
                                                  RurMaterialApplication* application) {
    if (application == nullptr) {
        return 0;
    }
    // A new application gets 0 here, which no id has because m_LastId is raised before use: the
    // first id is 1.
    uint32_t& id = m_Ids[application];
    if (id == 0) {
        id = ++m_LastId;
        m_Entries[id].m_Application = application;
        SubscribeForMaterialApplicationUpdates(application->GetCallbackManager());
        _FollowMaterial(id, m_Entries[id]);
    }
    ++m_Entries[id].m_References;
    return id;
}

void RurSGMaterialUpdateSubscriber::ReleaseMat(const RurSGOccurrenceObserver* /*observer*/, uint32_t id) {
    const auto found = m_Entries.find(id);
    if (found != m_Entries.end() && --found->second.m_References == 0) {
        m_Ids.erase(found->second.m_Application);
        m_MaterialUsers.erase({found->second.m_Material, id});
        m_Entries.erase(found);
    }
}

RurMaterialApplication* RurSGMaterialUpdateSubscriber::GetMaterialApplication(uint32_t id) const {
    const auto found = m_Entries.find(id);
    return found != m_Entries.end() ? found->second.m_Application : nullptr;
}

void RurSGMaterialUpdateSubscriber::_FollowMaterial(uint32_t id, Entry& entry) {
    // The set is keyed by the material as last recorded, so the old pair has to go before
    // m_Material is overwritten.
    m_MaterialUsers.erase({entry.m_Material, id});
    entry.m_Material = entry.m_Application->GetGraphicMaterial();
    m_MaterialUsers.insert({entry.m_Material, id});
    SubscribeForMaterialUpdates(entry.m_Application->GetGraphicMaterial());
}

void RurSGMaterialUpdateSubscriber::OnMaterialModified(KelGraphicMaterial* material) {
    // Ids start at 1, so the pair with 0 sorts before the material's first user.
    for (auto user = m_MaterialUsers.lower_bound({material, 0});
         user != m_MaterialUsers.end() && user->first == material; ++user) {
        _Report(user->second);
    }
}

void RurSGMaterialUpdateSubscriber::OnMaterialApplicationModified(RurMaterialApplication* application) {
    if (const auto found = m_Ids.find(application); found != m_Ids.end()) {
        _FollowMaterial(found->second, m_Entries[found->second]);
        _Report(found->second);
    }
}

void RurSGMaterialUpdateSubscriber::OnMaterialApplicationDeleted(RurMaterialApplication* application) {
    const auto found = m_Ids.find(application);
    if (found == m_Ids.end()) {
        return;
    }
    const uint32_t id = found->second;
    Entry& entry = m_Entries[id];
    // The entry outlives its application until the last ReleaseMat, so an id still held gives
    // null, while a later application at the same address gets an id of its own.
    entry.m_Application = nullptr;
    m_MaterialUsers.erase({entry.m_Material, id});
    m_Ids.erase(found);
    _Report(id);
}

void RurSGMaterialUpdateSubscriber::_Report(uint32_t id) const {
    for (RurSGOccurrenceObserver* const observer : m_Observers) {
        observer->_OnMaterialChanged(id);
    }
}
