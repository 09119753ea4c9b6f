/*
 * Turns the octree data of clipping volumes into GPU buffers and binds them to materials. An
 * update first tries _MarkUsed, which is enough when the stored identifier still matches;
 * otherwise the computer generates its arrays and _Upload replaces the entry. NextFrame advances
 * the counter by which Purge measures idle time. The entries own their buffer handles, so an entry
 * has to leave the map through _Erase, which deletes them.
 */
#include "environment/vNEClippingVolumeCache.h"

#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelRurClipVolOctreeDataComputer.h>
#include <Kiln/vMaterial.h>

namespace {

constexpr uint32_t kLongestIdleTime = 3;  // frames

uint32_t CreateBuffer(std::span<const std::byte> data) {
    vBuffer::Desc desc;
    desc.m_Size = desc.m_DataSize = data.size();
    desc.m_Data = data.data();
    desc.m_Kind = 5;
    desc.m_Usage = 2;
    desc.m_Access = 1;
    desc.m_Dynamic = 1;
    // Starts at 0, the value that the rest of the class takes to mean that there is no buffer.
    uint32_t handle = 0;
    vGraphicsCore::CreateBuffer(nullptr, desc, handle);
    return handle;
}

}  // namespace

void vNEClippingVolumeCache::Clear() {
    for (auto entry = m_Entries.begin(); entry != m_Entries.end();) {
        // Erasing invalidates the iterator passed in, so the loop goes on with the one that _Erase
        // returns.
        entry = _Erase(entry);
    }
}

void vNEClippingVolumeCache::UpdateDistanceField(const KelRurClipVolOctreeDataComputer& computer,
                                                 uint64_t volume, User user) {
    std::vector<KelRurClippingVolumeData> volumeData;
    std::vector<KelRurOctreeNodeData> nodes;
    // The order matters: the arrays are generated only when the entry is absent or outdated. If
    // generation then fails, an outdated entry stays with its old buffers and its old frame of
    // last use.
    if (_MarkUsed(volume, computer.GetUniqueIdentifier(), user) ||
        !computer.GenerateDistanceFieldBuffers(volumeData, nodes)) {
        return;
    }
    // The items only refer to the local vectors, so the upload has to happen before this method
    // returns.
    const Item items[] = {{"ClippingVolumeData", std::as_bytes(std::span(volumeData))},
                          {"OctreeData", std::as_bytes(std::span(nodes))}};
    // Asked again: the computer may only now have brought its data up to date.
    _Upload(items, volume, computer.GetUniqueIdentifier(), user);
}

void vNEClippingVolumeCache::UpdateTriangleList(const KelRurClipVolOctreeDataComputer& computer,
                                                uint64_t volume, User user) {
    std::vector<KelRurClippingVolumeData> volumeData;
    std::vector<KelRurOctreeNodeData> nodes;
    std::vector<uint32_t> references;
    std::vector<KelRurTriangleData> triangles;
    std::vector<KelRurVertexData> vertices;
    if (_MarkUsed(volume, computer.GetUniqueIdentifier(), user) ||
        !computer.GenerateTriangleListBuffers(volumeData, nodes, references, triangles, vertices)) {
        return;
    }
    const Item items[] = {{"ClippingVolumeData", std::as_bytes(std::span(volumeData))},
                          {"OctreeData", std::as_bytes(std::span(nodes))},
                          {"VertexData", std::as_bytes(std::span(vertices))},
                          {"TriangleData", std::as_bytes(std::span(triangles))},
                          {"TriangleReferences", std::as_bytes(std::span(references))}};
    // Asked again: the computer may only now have brought its data up to date.
    _Upload(items, volume, computer.GetUniqueIdentifier(), user);
}

bool vNEClippingVolumeCache::_MarkUsed(uint64_t volume, uint32_t uniqueIdentifier, User user) {
    const auto entry = m_Entries.find(volume);
    if (entry == m_Entries.end() || entry->second.m_UniqueIdentifier != uniqueIdentifier) {
        return false;
    }
    // One bit for each path: 1 for eVolatilePath, 2 for eDirectPath, 3 when both use the volume.
    entry->second.m_Users |= 1 << user;
    entry->second.m_LastUsed = m_Frame;
    return true;
}

void vNEClippingVolumeCache::_Upload(std::span<const Item> items, uint64_t volume, uint32_t uniqueIdentifier,
                                     User user) {
    if (volume == 0) {
        return;
    }
    if (const auto outdated = m_Entries.find(volume); outdated != m_Entries.end()) {
        // Deletes the old buffers first; writing over the entry would lose their handles.
        _Erase(outdated);
    }
    Entry& entry = m_Entries[volume];
    entry.m_UniqueIdentifier = uniqueIdentifier;
    // Only the caller's bit is set. A bit that the other path had on the old entry comes back with
    // that path's next update.
    entry.m_Users = 1 << user;
    entry.m_LastUsed = m_Frame;
    for (const Item& item : items) {
        // An empty array keeps its name with handle 0, and BindBuffers and _Erase pass over it.
        entry.m_Buffers.push_back({item.m_Name, item.m_Data.empty() ? 0 : CreateBuffer(item.m_Data)});
    }
}

// Binding does not count as use: only the update methods renew the frame of last use.
bool vNEClippingVolumeCache::BindBuffers(vMaterial& material, uint64_t volume) const {
    const auto entry = m_Entries.find(volume);
    if (entry == m_Entries.end()) {
        return false;
    }
    for (const Buffer& buffer : entry->second.m_Buffers) {
        if (buffer.m_Handle != 0) {
            material.SetParameterUnorderedBuffer(buffer.m_Name, buffer.m_Handle);
        }
    }
    return true;
}

void vNEClippingVolumeCache::Purge(const std::set<uint64_t>& released) {
    for (const uint64_t volume : released) {
        const auto entry = m_Entries.find(volume);
        if (entry == m_Entries.end()) {
            continue;
        }
        // Takes away only the direct path's hold. Users 2 becomes 0 and the entry goes at once;
        // users 3 becomes 1 and the entry stays until it has aged.
        entry->second.m_Users &= ~(1 << eDirectPath);
        if (entry->second.m_Users == 0) {
            _Erase(entry);
        }
    }
    for (auto entry = m_Entries.begin(); entry != m_Entries.end();) {
        const bool isHeld = entry->second.m_Users & (1 << eDirectPath);
        // The unsigned difference stays right when the frame counter wraps around. A volume last
        // used in frame 10 counts as idle from frame 13 on.
        const bool isIdle = m_Frame - entry->second.m_LastUsed >= kLongestIdleTime;
        entry = !isHeld && isIdle ? _Erase(entry) : std::next(entry);
    }
}

vNEClippingVolumeCache::Entries::iterator vNEClippingVolumeCache::_Erase(Entries::iterator entry) {
    for (const Buffer& buffer : entry->second.m_Buffers) {
        if (buffer.m_Handle != 0) {
            vGraphicsCore::DeleteBuffer(nullptr, buffer.m_Handle);
        }
    }
    return m_Entries.erase(entry);
}
