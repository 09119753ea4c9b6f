#pragma once
#include <Arbor/RurMaterialNotifDispatcher.h>
#include <tsl/robin_map.h>
#include <tsl/robin_set.h>

#include <utility>

class vDirectNode;
struct vDirectMaterialKey;

// Which nodes were built with which of the host's materials, whoever named these: the part, one of its draws
// or the view. Main thread.
class vDirectMaterialUsers final : RurMaterialNotifDispatcher::Subscriber {
public:
    using Nodes = tsl::robin_set<vDirectNode*>;

    // What the key of one of its draws names.
    void Add(vDirectNode& node, const vDirectMaterialKey& key);
    // Those with a material that has changed or ended since they were built; some may be gone themselves.
    Nodes TakeOutdated() { return std::exchange(m_Outdated, {}); }
    bool AreOutdated() const { return !m_Outdated.empty(); }

private:
    void OnMaterialModified(KelGraphicMaterial* material) override { _Outdate(material); }
    void OnMaterialApplicationModified(RurMaterialApplication* application) override {
        _Outdate(application);
    }
    void OnMaterialDeleted(KelGraphicMaterial* material) override { _Outdate(material); }
    void OnMaterialApplicationDeleted(RurMaterialApplication* application) override { _Outdate(application); }
    void _Outdate(const void* material);

    tsl::robin_map<const void*, Nodes> m_Users;  // by material or application
    Nodes m_Outdated;
};
