#pragma once
#include <array>
#include <cstdint>
#include <string>

// Geometry as the graphics core draws it: buffers of vertices and indices, their layout and topology.

struct vGeometryTopology {
    enum Type : uint32_t {
        Points = 0,
        LineList = 1,
        LineStrip = 2,
        LineLoop = 3,
        TriangleList = 4,
        TriangleStrip = 5,
        TriangleFan = 6,
        FirstTessellated = 7,
        QuadPatches = 10,
    };

    static bool HasLines(Type topology) {
        return topology == LineList || topology == LineStrip || topology == LineLoop;
    }
    static bool HasTriangles(Type topology) {
        return topology == TriangleList || topology == TriangleStrip || topology == TriangleFan;
    }
};

struct vCommandData_VertexBuffer {
    uint32_t m_Buffer = 0;
    uint64_t m_Offset = 0;
    uint32_t m_Stride = 0;
    uint32_t m_Slot = 0;
};

struct vCommandData_IndexBuffer {
    uint32_t m_Buffer = 0;
    uint64_t m_Offset = 0;
    uint32_t m_ElementSize = 0;
    uint32_t m_StartOffset = 0;  // what the compression to 16 bits subtracted from every index
};

// Where the attributes of a vertex lie.
struct vCommandData_Layout {
    struct Attribute {
        std::string m_Name;
        uint32_t m_Format = 0;
        uint32_t m_Stream = 0;
        uint32_t m_Offset = 0;
    };
    static constexpr uint32_t kMaxAttributes = 16;

    void Clear() { *this = {}; }

    std::array<Attribute, kMaxAttributes> m_Attributes;
    uint32_t m_Count = 0;
};

// What a draw binds; vGraphicsCore keeps the description under the mesh handle.
struct vRstMesh {
    struct Desc {
        std::array<vCommandData_VertexBuffer, 8> m_VertexBuffers;
        uint32_t m_VertexBufferCount = 0;
        vCommandData_Layout m_Layout;
        vGeometryTopology::Type m_Topology = vGeometryTopology::Points;
        bool m_LiesOnFaces = false;  // lines between points of faces
        uint32_t m_IndexBuffer = 0;
        uint64_t m_IndexOffset = 0;
        uint32_t m_IndexSize = 0;
        // Of meshes that many draws share: how the indices really lie in the buffer. Compressed ones are
        // narrower than m_IndexSize and count from the start offset, which the draws don't know.
        vCommandData_IndexBuffer m_StoredIndices;
    };
};
