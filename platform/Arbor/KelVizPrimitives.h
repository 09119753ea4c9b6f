#pragma once
#include <Arbor/KelRenderEnums.h>
#include <Arbor/KelVizVertexBuffer.h>
#include <Arbor/RurPrimitive.h>

#include <cstdint>
#include <utility>
#include <variant>
#include <vector>

// Geometry that refers to the vertices of a KelVizVertexBuffer. The objects live by their references, the
// creator holds the first one; vertex buffers aren't owned.

class KelViz3DFace : public RurCountedObject {
public:
    KelViz3DFace() = default;
    explicit KelViz3DFace(std::vector<uint8_t> block) : m_Block(std::move(block)) {}

    // Triangles, strips and fans in one packed, unaligned block; null without any. It holds, as the bits of
    // its first number say:
    // - these bits, as all numbers here with 32 bits;
    // - bit 9: the address of a KelVizVertexBuffer; bit 3: one normal, three floats;
    // - bit 0: the number of triangles; bit 1: that of strips; bit 2: that of fans;
    // - with strips and fans: where in the block the indices of the fans begin;
    // - the length of each strip, then of each fan;
    // - the indices of the triangles, of the strips, of the fans. Bit 4: they have 8 bits; bit 5: 16; bit
    // 7: 32.
    //   Bit 6: they are vertex numbers, else offsets into an array of three floats a vertex.
    virtual const uint8_t* GetBlock() const { return m_Block.empty() ? nullptr : m_Block.data(); }

private:
    std::vector<uint8_t> m_Block;
};

class KelViz3DEdge : public RurCountedObject {
public:
    // The alternative's position is the index type: 8, 16 or 32 bits.
    using Indices = std::variant<std::vector<uint8_t>, std::vector<uint16_t>, std::vector<uint32_t>>;

    // Bits 2 and 3 of the flags: the index type.
    static constexpr uint32_t kVertexNumbers = 1u << 4;  // else offsets into an array of floats

    KelViz3DEdge(Indices indices, bool areVertexNumbers)
        : m_Indices(std::move(indices)),
          m_Flags(static_cast<uint32_t>(m_Indices.index()) << 2 | (areVertexNumbers ? kVertexNumbers : 0)) {}

    // May be null.
    virtual KelVizVertexBuffer* GetVertexBuffer() const { return m_VertexBuffer; }
    // "KelVizUV3DStdEdgeVBO" has pairs of indices, one a segment; all others are strips.
    virtual const char* GetClassName() const { return "KelViz3DEdge"; }
    void GetReadOnly(const void*& indices, uint32_t& count, uint32_t& type, int) const {
        type = static_cast<uint32_t>(m_Indices.index());
        std::visit(
            [&](const auto& values) {
                indices = values.data();
                count = static_cast<uint32_t>(values.size());
            },
            m_Indices);
    }
    uint32_t GetFlags() const { return m_Flags; }

    KelVizVertexBuffer* m_VertexBuffer = nullptr;

private:
    Indices m_Indices;
    uint32_t m_Flags;
};

class KelVizUV3DStdEdgeVBO : public KelViz3DEdge {
public:
    using KelViz3DEdge::KelViz3DEdge;
    const char* GetClassName() const override { return "KelVizUV3DStdEdgeVBO"; }
};

class KelViz3DLine : public RurCountedObject {
public:
    // Three floats a point, 2^20 - 1 points at most. kind: 0 segments, 1 strip, 2 loop.
    KelViz3DLine(std::vector<float> points, uint32_t kind)
        : m_Points(std::move(points)),
          m_Flags((static_cast<uint32_t>(m_Points.size() / 3) & 0xFFFFF) << 5 | (kind & 3) << 26) {}

    const float* GetPoints() const { return m_Points.data(); }
    uint32_t GetCount() const { return m_Flags >> 5 & 0xFFFFF; }
    uint32_t GetKind() const { return m_Flags >> 26 & 3; }

private:
    std::vector<float> m_Points;
    uint32_t m_Flags;
};

class KelViz3DMarker : public RurCountedObject {
public:
    KelViz3DMarker(std::vector<float> points, KelSymbolType symbol)
        : m_Points(std::move(points)), m_Symbol(symbol) {}

    void GetReadOnly(const float** points, int* count, KelSymbolType* symbol) const {
        *points = m_Points.data();
        *count = static_cast<int>(m_Points.size() / 3);
        *symbol = m_Symbol;
    }

private:
    std::vector<float> m_Points;
    KelSymbolType m_Symbol;
};

// A marker on one vertex of the current vertex buffer, which may have fewer vertices.
class KelVizIndexed3DMarker : public RurCountedObject {
public:
    KelVizIndexed3DMarker(uint32_t vertex, KelSymbolType symbol) : m_Symbol(symbol), m_Flags(vertex << 8) {}

    KelSymbolType GetSymbol() const { return m_Symbol; }
    uint32_t GetVertex() const { return m_Flags >> 8; }

private:
    KelSymbolType m_Symbol;
    uint32_t m_Flags;
};
