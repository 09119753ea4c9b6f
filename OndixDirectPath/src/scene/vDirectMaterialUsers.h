#pragma once
#include <Arbor/RurMaterialNotifDispatcher.h>
#include <tsl/robin_map.h>
#include <tsl/robin_set.h>

#include <tuple>

class KelIShader;
class vDirectNode;
struct vDirectMaterialKey;

// Which nodes were built with which of the host's materials, whoever named these: the part, one of its draws
// or the view. Main thread.
class vDirectMaterialUsers final : RurMaterialNotifDispatcher::Subscriber {
public:
    using Nodes = tsl::robin_set<vDirectNode*>;

    // What the key of one of its draws names.
    void Add(vDirectNode& node, const vDirectMaterialKey& key);
    // Those with a material that has changed since they were built; some may be gone themselves.
    Nodes TakeOutdated();
    bool AreOutdated() const { return !m_Outdated.empty(); }

private:
    // What nodes are built with of a classic material. All else, such as its colours, they see through the
    // renderer's material, which follows by itself.
    using BuiltWith = std::tuple<int, const KelIShader*, int, float, bool, bool, uint8_t>;
    static BuiltWith _GetBuiltWith(KelGraphicMaterial& material);

    void OnMaterialModified(KelGraphicMaterial* material) override;
    void OnMaterialApplicationModified(RurMaterialApplication* application) override {
        _Outdate(application);
    }
    void OnMaterialDeleted(KelGraphicMaterial* material) override { _Forget(material); }
    void OnMaterialApplicationDeleted(RurMaterialApplication* application) override { _Forget(application); }
    void _Outdate(const void* material);
    // Its users stay as they are: what names it may still do so, and they would be built from that.
    void _Forget(const void* material);

    tsl::robin_map<const void*, Nodes> m_Users;          // by material or application
    tsl::robin_set<const void*> m_Outdated;              // of these
    tsl::robin_map<const void*, BuiltWith> m_BuiltWith;  // the classic materials among them
};
