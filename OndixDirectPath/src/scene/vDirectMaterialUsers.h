#pragma once
#include <Arbor/RurMaterialNotifDispatcher.h>
#include <tsl/robin_map.h>
#include <tsl/robin_set.h>

#include <optional>
#include <tuple>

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
    // renderer's material, which follows by itself. Of other materials they may be built with anything.
    using BuiltWith = std::tuple<int, float, bool, bool, uint8_t>;
    static std::optional<BuiltWith> _GetBuiltWith(KelGraphicMaterial& material);

    void OnMaterialModified(KelGraphicMaterial* material) override;
    void OnMaterialApplicationModified(RurMaterialApplication* application) override;
    void OnMaterialDeleted(KelGraphicMaterial* material) override { _Forget(material); }
    void OnMaterialApplicationDeleted(RurMaterialApplication* application) override { _Forget(application); }
    // Its users stay as they are: what names it may still do so, and they would be built from that.
    void _Forget(const void* material);

    struct Users {
        Nodes m_Nodes;
        std::optional<BuiltWith> m_BuiltWith;  // of a graphic material
    };
    tsl::robin_map<const void*, Users> m_Users;  // by material or application
    tsl::robin_set<const void*> m_Outdated;      // of these
};
