#pragma once
#include <Arbor/KelRep.h>
#include <Arbor/KelVersion.h>
#include <Arbor/KelVizVertexBuffer.h>
#include <Arbor/vIDrawInfoStream.h>

#include <cstdint>
#include <limits>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

struct KelOwnDrawing;

// Vertex numbers in the width in which the host keeps them.
class KelMeshIndices {
public:
    KelMeshIndices() = default;
    KelMeshIndices(std::vector<uint8_t> values) : m_Values(std::move(values)) {}
    KelMeshIndices(std::vector<uint16_t> values) : m_Values(std::move(values)) {}
    KelMeshIndices(std::vector<uint32_t> values) : m_Values(std::move(values)) {}

    uint32_t GetCount() const {
        return std::visit([](const auto& values) { return static_cast<uint32_t>(values.size()); }, m_Values);
    }
    uint32_t operator[](uint32_t index) const {
        return std::visit([index](const auto& values) -> uint32_t { return values[index]; }, m_Values);
    }
    // What ends a strip. The host may join strips by the highest number of its width, when there is no vertex
    // of that number.
    static constexpr uint32_t kStripEnd = 0xFFFFFFFF;
    // Calls the function for each in turn, of a mesh with so many vertices.
    template <class Function>
    void ForEach(uint32_t vertexCount, const Function& function) const {
        const auto visit = [&](const auto& values) {
            using Value = typename std::decay_t<decltype(values)>::value_type;
            constexpr uint32_t kHighest = std::numeric_limits<Value>::max();
            const uint32_t end = vertexCount > kHighest ? kStripEnd : kHighest;
            for (const uint32_t value : values) {
                function(value == end ? kStripEnd : value);
            }
        };
        std::visit(visit, m_Values);
    }
    // Two of the same version have the same numbers. 0 without any, also when they were moved away.
    uint64_t GetVersion() const { return GetCount() != 0 ? m_Version : 0; }
    // The index type for a buffer factory.
    vIDrawInfoStream::AttributeType GetType() const {
        static constexpr vIDrawInfoStream::AttributeType kTypes[] = {
            vIDrawInfoStream::eUInt8, vIDrawInfoStream::eUInt16, vIDrawInfoStream::eUInt32};
        return kTypes[m_Values.index()];
    }

private:
    std::variant<std::vector<uint8_t>, std::vector<uint16_t>, std::vector<uint32_t>> m_Values;
    uint64_t m_Version = KelMakeVersion();
};

// Base of the reps that carry a mesh. All primitives share the vertices. Filled by the host before the rep is
// drawn. Who changes them later calls RurSGOccurrenceHook::ReportGeometry; a rep with draws of its own keeps
// its old shape unless m_DrawInfo->UnloadVertexAssembliesFromGPU() comes before, and needs new draws when the
// number of vertices or triangles changes.
//
//     auto* rep = new KelSurfacicRep;
//     rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
//     rep->m_Triangles = std::vector<uint16_t>{0, 1, 2};
class KelMeshRep : public KelRep {
public:
    KelVizVertexBuffer m_Vertices;
    KelMeshIndices m_Triangles;
    std::vector<KelMeshIndices> m_Strips;
    std::vector<KelMeshIndices> m_Fans;
    KelMeshIndices m_Edges;    // two a segment; for the host to find, also in loaded meshes
    KelMeshIndices m_Lines;    // two a segment
    KelMeshIndices m_Markers;  // one a marker

    // What the index buffer of a primitive kind holds, one part after the other: for faces the triangles,
    // each strip and each fan. Behind each strip and each fan lies a kStripEnd.
    std::vector<const KelMeshIndices*> GetIndices(vIDrawInfoStream::PrimitiveKind kind) const;

    // Another one after each change of the vertices or the indices.
    uint64_t GetVersion() const;

    // Without a sphere set by the host, that of the positions. Those beyond 1e19 count as missing data.
    const Kel3DBoundingSphere& GetOwnBoundingSphere() const override;
    // Around the positions, in the rep's own space.
    const KelAABox& GetPositionBox() const {
        _MeasurePositions();
        return m_PositionBox;
    }
    double GetOwnDistance(const Kel4x4Matrix& toView) const override;
    bool IsDescribed() const override { return true; }

protected:
    KelMeshRep() = default;
    bool _HasGeometry() const override { return true; }

private:
    friend class KelMeshDrawable;

    void _MeasurePositions() const;

    // Of these vertices the sphere and the box are known.
    mutable uint64_t m_BoundsVersion = 0;
    mutable Kel3DBoundingSphere m_PositionSphere;
    mutable KelAABox m_PositionBox;
    // The drawable's, which ends with the mesh.
    std::shared_ptr<KelOwnDrawing> m_Drawing;
};
