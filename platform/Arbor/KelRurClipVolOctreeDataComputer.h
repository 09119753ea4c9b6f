#pragma once
#include <cstdint>
#include <vector>

// What the clipping shaders read of a closed volume, in their layout.
struct KelRurClippingVolumeData {
    float m_Values[20] = {};
};
struct KelRurOctreeNodeData {
    uint32_t m_Values[2] = {};
};
struct KelRurVertexData {
    float m_Values[8] = {};
};
struct KelRurTriangleData {
    float m_Values[8] = {};
};

// The data of one closed volume that clips geometry, sorted into an octree: signed distances to its surface
// or its triangles. The host fills it.
class KelRurClipVolOctreeDataComputer {
public:
    struct Buffers {
        std::vector<KelRurClippingVolumeData> m_Volume;
        std::vector<KelRurOctreeNodeData> m_Nodes;
        // Not with signed distances.
        std::vector<uint32_t> m_TriangleReferences;
        std::vector<KelRurTriangleData> m_Triangles;
        std::vector<KelRurVertexData> m_Vertices;
    };

    // Changes with the data.
    uint32_t GetUniqueIdentifier() const { return m_UniqueIdentifier; }
    bool IsSignedDistances() const { return m_IsSignedDistances; }
    bool IsInDebugMode() const { return m_IsInDebugMode; }

    // False when the volume has no data of the kind.
    bool GenerateDistanceFieldBuffers(std::vector<KelRurClippingVolumeData>& volume,
                                      std::vector<KelRurOctreeNodeData>& nodes) const {
        volume = m_Buffers.m_Volume;
        nodes = m_Buffers.m_Nodes;
        return m_IsSignedDistances && !volume.empty();
    }
    bool GenerateTriangleListBuffers(std::vector<KelRurClippingVolumeData>& volume,
                                     std::vector<KelRurOctreeNodeData>& nodes,
                                     std::vector<uint32_t>& triangleReferences,
                                     std::vector<KelRurTriangleData>& triangles,
                                     std::vector<KelRurVertexData>& vertices) const {
        volume = m_Buffers.m_Volume;
        nodes = m_Buffers.m_Nodes;
        triangleReferences = m_Buffers.m_TriangleReferences;
        triangles = m_Buffers.m_Triangles;
        vertices = m_Buffers.m_Vertices;
        return !m_IsSignedDistances && !volume.empty();
    }

    uint32_t m_UniqueIdentifier = 0;
    bool m_IsSignedDistances = false;
    bool m_IsInDebugMode = false;
    Buffers m_Buffers;
};
