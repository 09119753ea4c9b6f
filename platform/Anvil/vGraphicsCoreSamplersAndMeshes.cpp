/*
 * Keeps samplers and meshes in handle tables. Equal sampler descriptions share one table entry,
 * found through a map with use counts; one lock covers both, so that they change together. Meshes
 * aren't shared: each creation adds a new one.
 */
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vGraphicsMesh.h>
#include <Anvil/vHandleTable.h>

#include <bit>
#include <map>

namespace {

// Finds equal descriptions. Guarded by one lock for look-up, creation and deletion together.
struct SamplerUses {
    struct Entry {
        handletd<vSampler> m_Handle;
        uint64_t m_Uses = 0;
    };
    // By words, so that any description, one with a NaN too, equals itself.
    using Key = std::array<uint32_t, sizeof(vSampler::Desc) / sizeof(uint32_t)>;

    std::mutex m_Mutex;
    std::map<Key, Entry> m_Entries;
};

SamplerUses& GetSamplerUses() {
    // Never destroyed, so that samplers can still be deleted while the process exits.
    static SamplerUses& s_Uses = *new SamplerUses;
    return s_Uses;
}

}  // namespace

bool vGraphicsCore::CreateSampler(vResourceBatch*, const vSampler::Desc& desc, handletd<vSampler>& handle) {
    SamplerUses& uses = GetSamplerUses();
    const std::lock_guard lock(uses.m_Mutex);
    // Adds an entry with no uses for a new description. Bits are compared, not values, so 0.0 and
    // -0.0 make different samplers.
    SamplerUses::Entry& entry = uses.m_Entries[std::bit_cast<SamplerUses::Key>(desc)];
    // Two equal creations add one description and leave the count at 2; the first deletion lowers
    // it to 1, the second removes map entry and handle.
    if (entry.m_Uses++ == 0) {
        entry.m_Handle =
            handletd<vSampler>(GetHandleTable<vSampler::Desc>().Add(std::make_shared<vSampler::Desc>(desc)));
    }
    handle = entry.m_Handle;
    return true;
}

void vGraphicsCore::DeleteSampler(vResourceBatch*, handletd<vSampler> handle) {
    SamplerUses& uses = GetSamplerUses();
    const std::lock_guard lock(uses.m_Mutex);
    const auto desc = GetHandleTable<vSampler::Desc>().Find(uint32_t{handle});
    if (desc == nullptr) {
        return;
    }
    // Surely found: the table holds an unchanged copy of the description, and both entries come
    // and go under the same lock.
    const auto entry = uses.m_Entries.find(std::bit_cast<SamplerUses::Key>(*desc));
    if (--entry->second.m_Uses == 0) {
        uses.m_Entries.erase(entry);
        GetHandleTable<vSampler::Desc>().Remove(uint32_t{handle});
    }
}

const vSampler::Desc* vGraphicsCore::GetSamplerDesc(handletd<vSampler> handle) {
    return GetHandleTable<vSampler::Desc>().Find(uint32_t{handle}).get();
}

bool vGraphicsCore::CreateMesh(vResourceBatch*, const vRstMesh::Desc& desc, uint32_t& handle) {
    handle = GetHandleTable<vGraphicsMesh>().Add(std::make_shared<vGraphicsMesh>(desc));
    return true;
}

void vGraphicsCore::DeleteMesh(vResourceBatch*, uint32_t handle) {
    GetHandleTable<vGraphicsMesh>().Remove(handle);
}

const vRstMesh::Desc* vGraphicsCore::GetMeshDesc(uint32_t handle) {
    const auto mesh = GetHandleTable<vGraphicsMesh>().Find(handle);
    // Points into the mesh, so it must not be used after the mesh has ended.
    return mesh != nullptr ? &mesh->GetDesc() : nullptr;
}
