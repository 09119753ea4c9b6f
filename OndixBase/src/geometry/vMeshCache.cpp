/*
 * Hands out one mesh per combination of vertex places, index data and topology, and makes it at
 * the first request. Entries lie in one vector and are chained by index from hash buckets. They
 * are only added, until Reset drops them all, so the indices in the chains stay valid.
 */
#include <Anvil/vGraphicsCore.h>
#include <OndixBase/vMeshCache.h>
#include <OndixBase/vOptimizedIndexStream.h>

uint32_t vMeshCache::GetAssemblyHandle(vGeometryTopology::Type topology, vOptimizedVertexStream* vs,
                                       vOptimizedIndexStream* is) {
    if (!vs) {
        return 0;
    }
    vs->Prepare();
    vCommandData_IndexBuffer indices;
    if (is) {
        is->Prepare();
        is->Record(indices);
    }
    if (!vs->IsValid()) {
        return 0;
    }
    const Key key = {{vs->GetPlace(0), vs->GetPlace(1)},
                     indices.m_Buffer,
                     indices.m_ElementSize,
                     indices.m_StartOffset,
                     topology};
    for (uint32_t i = _GetBucket(key); i != kNone; i = m_Entries[i].m_Next) {
        if (m_Entries[i].m_Key == key) {
            return m_Entries[i].m_Mesh;
        }
    }

    // Must come before the bucket is looked up for the new entry: growing replaces the buckets,
    // and a reference taken earlier would dangle.
    if (m_Entries.size() == m_Buckets.size()) {
        _Grow();
    }
    vRstMesh::Desc desc;
    vs->Record(desc.m_Layout, desc.m_VertexBuffers.data(), desc.m_VertexBufferCount);
    desc.m_Topology = topology;
    desc.m_IndexBuffer = indices.m_Buffer;
    desc.m_IndexSize = is ? is->GetElementSize() : 0;
    desc.m_StoredIndices = indices;
    uint32_t& bucket = _GetBucket(key);
    Entry& entry = m_Entries.emplace_back(Entry{key, 0, bucket});
    bucket = static_cast<uint32_t>(m_Entries.size() - 1);
    vGraphicsCore::CreateMesh(nullptr, desc, entry.m_Mesh);
    return entry.m_Mesh;
}

// Streams that are addressed by base vertex and start index differ in buffers and topology only. The others
// are spread by their place, or all of one buffer would share a bucket.
uint32_t& vMeshCache::_GetBucket(const Key& key) {
    // The mask below keeps only low bits, so the better mixed upper half of the product is moved
    // down.
    const uint64_t place = key.m_Vertices[0].m_Offset * 0x9E3779B97F4A7C15u >> 32;
    const size_t hash = key.m_IndexBuffer ^ key.m_Vertices[0].m_Buffer ^ key.m_Topology ^ place;
    // The mask needs a bucket count that is a power of two: 64 buckets give 63. Doubling keeps
    // this, so kFirstBucketCount has to fulfil it.
    return m_Buckets[hash & (m_Buckets.size() - 1)];
}

void vMeshCache::_Grow() {
    m_Buckets.assign(m_Buckets.size() * 2, kNone);
    for (uint32_t i = 0; i < m_Entries.size(); ++i) {
        // The old links belong to the old buckets, so every entry is linked anew, the newest
        // ending up first in its chain.
        uint32_t& bucket = _GetBucket(m_Entries[i].m_Key);
        m_Entries[i].m_Next = bucket;
        bucket = i;
    }
}

void vMeshCache::Reset() {
    m_Entries.clear();
    m_Buckets.assign(kFirstBucketCount, kNone);
}
