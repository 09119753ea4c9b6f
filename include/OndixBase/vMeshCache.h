#pragma once
#include <Anvil/vRstMesh.h>
#include <OndixBase/Export.h>
#include <OndixBase/vOptimizedVertexStream.h>

#include <array>
#include <cstdint>
#include <deque>
#include <vector>

class vOptimizedIndexStream;

// Gives the mesh with which a pair of optimized streams is drawn. Thousands of pairs lie in the same few
// buffers and share theirs. The render engine and each direct scene own one. Not locked.
class ONDIXBASE_API vMeshCache {
public:
    vMeshCache() = default;

    // Prepares both streams; `is` may be null. 0 for vertices that aren't on the GPU.
    uint32_t GetAssemblyHandle(vGeometryTopology::Type topology, vOptimizedVertexStream* vs,
                               vOptimizedIndexStream* is);
    // Forgets all meshes. They end with their device.
    void Reset();

private:
    // What tells two meshes apart.
    struct Key {
        std::array<vOptimizedVertexStream::Place, 2> m_Vertices;
        uint32_t m_IndexBuffer = 0;
        // Of the indices as they are stored, which may be narrower than declared.
        uint32_t m_IndexSize = 0;
        uint32_t m_StartOffset = 0;
        vGeometryTopology::Type m_Topology = vGeometryTopology::Points;

        bool operator==(const Key&) const = default;
    };
    struct Entry {
        Key m_Key;
        uint32_t m_Mesh = 0;
        uint32_t m_Next = kNone;  // in the same bucket
    };
    static constexpr uint32_t kNone = 0xFFFFFFFF;
    static constexpr size_t kFirstBucketCount = 4;

    uint32_t& _GetBucket(const Key& key);
    void _Grow();

    // Entries never move, as the graphics core writes the handles into them.
    std::deque<Entry> m_Entries;
    std::vector<uint32_t> m_Buckets = std::vector<uint32_t>(kFirstBucketCount, kNone);
};
