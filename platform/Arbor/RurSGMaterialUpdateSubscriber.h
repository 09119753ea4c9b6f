#pragma once
#include <Arbor/RurMaterialNotifDispatcher.h>

#include <cstdint>
#include <map>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

class RurSGOccurrenceObserver;

// Numbers the material applications that the scene uses and tells the observers which of them changed. One
// for the process, because reps carry the ids whoever observes them. Main thread.
class RurSGMaterialUpdateSubscriber final : private RurMaterialNotifDispatcher::Subscriber {
public:
    // Never destroyed: reps may end during exit.
    static RurSGMaterialUpdateSubscriber& GetInstance();

    // The application's id, never 0, until it was released as often as it was asked for. A host has no
    // observer and gives null.
    uint32_t AddRefMat(const RurSGOccurrenceObserver* observer, RurMaterialApplication* application);
    void ReleaseMat(const RurSGOccurrenceObserver* observer, uint32_t id);
    // Null for an unknown id, and once the application is gone.
    RurMaterialApplication* GetMaterialApplication(uint32_t id) const;

private:
    friend class RurSGOccurrenceObserver;
    struct Entry {
        RurMaterialApplication* m_Application = nullptr;
        const KelGraphicMaterial* m_Material = nullptr;  // the application's, as it said last
        uint32_t m_References = 0;
    };

    RurSGMaterialUpdateSubscriber() = default;
    void OnMaterialModified(KelGraphicMaterial* material) override;
    void OnMaterialApplicationModified(RurMaterialApplication* application) override;
    void OnMaterialDeleted(KelGraphicMaterial*) override {}
    void OnMaterialApplicationDeleted(RurMaterialApplication* application) override;
    void _FollowMaterial(uint32_t id, Entry& entry);
    void _Report(uint32_t id) const;

    std::map<uint32_t, Entry> m_Entries;
    std::unordered_map<const RurMaterialApplication*, uint32_t> m_Ids;
    std::set<std::pair<const KelGraphicMaterial*, uint32_t>> m_MaterialUsers;  // by their ids
    uint32_t m_LastId = 0;
    std::vector<RurSGOccurrenceObserver*> m_Observers;
};
