#pragma once
#include <Anvil/vDrawProgram.h>
#include <Anvil/vGraphicsBuffer.h>
#include <Anvil/vRstMesh.h>
#include <Anvil/vSoftwareDevice.h>
#include <Anvil/vVertexFormat.h>

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// What the draws of a mesh by one program have in common: its vertices with their attributes, in the order of
// the program, and its indices. Places are checked here, so that nothing outside of the buffers is ever read.
class vDrawMesh {
public:
    // An unbroken sequence of vertices: a whole command, or one strip of it.
    struct Run {
        uint64_t m_First = 0;  // index or vertex
        uint32_t m_Count = 0;
        int64_t m_BaseVertex = 0;
        bool m_IsIndexed = false;
        uint64_t m_EndVertex = 0;
        uint64_t m_FirstPrimitive = 0;  // its number among those of all runs

        uint32_t GetPrimitiveCount(vGeometryTopology::Type topology) const;

        // Where the corners of a primitive lie in the run: of a triangle counter-clockwise where its front is
        // seen, of a line the last one twice.
        std::array<uint32_t, 3> GetCorners(vGeometryTopology::Type topology, uint32_t number) const {
            const uint32_t next = number + 1 < m_Count ? number + 1 : 0;  // loops end where they begin
            switch (topology) {
                case vGeometryTopology::TriangleList:
                    return {3 * number, 3 * number + 1, 3 * number + 2};
                case vGeometryTopology::TriangleStrip:
                    return {number + number % 2, number + 1 - number % 2, number + 2};
                case vGeometryTopology::TriangleFan:
                    return {0, number + 1, number + 2};
                case vGeometryTopology::LineList:
                    return {2 * number, 2 * number + 1, 2 * number + 1};
                default:
                    return {number, next, next};
            }
        }
    };

    static constexpr uint32_t kNoVertex = 0xFFFFFFFF;
    static constexpr uint32_t kMaxAttributes = 32;  // that a program may name

    // Without vertices when there is nothing to draw.
    vDrawMesh(uint32_t mesh, const vDrawProgram* program);

    vGeometryTopology::Type GetTopology() const { return m_Topology; }
    bool LiesOnFaces() const { return m_LiesOnFaces; }  // as vRstMesh::Desc has it
    // Those of each command in turn: a command's end where the next one begins.
    std::vector<std::vector<Run>> GetRuns(const vCommandList& commands) const;

    // The vertex at a place of the run; kNoVertex for one that the mesh doesn't have.
    uint32_t GetVertex(const Run& run, uint32_t place) const;
    // The same for the corners of some primitives of the run.
    void GetCorners(const Run& run, uint32_t firstPrimitive,
                    std::span<std::array<uint32_t, 3>> corners) const;
    // For a vertex that GetVertex gave.
    void ReadAttributes(uint32_t vertex, vDrawProgram::Float4* attributes) const;
    const bool* GetHasAttribute() const { return m_HasAttribute.data(); }

    struct Bytes {
        std::weak_ptr<const vGraphicsBuffer> m_Buffer;
        std::span<const uint8_t> m_Range;
    };
    // All that is read for a command whose vertices lie between these.
    std::vector<Bytes> GetBytes(const vCommand& command, uint32_t firstVertex, uint32_t lastVertex) const;

private:
    using Buffer = std::shared_ptr<const vGraphicsBuffer>;

    struct Attribute {
        uint32_t m_Index = 0;
        vVertexFormat::Read m_Read = nullptr;
        const uint8_t* m_Data = nullptr;
        uint64_t m_Stride = 0;
    };

    bool _FindAttributes(const vRstMesh::Desc& mesh, const vDrawProgram& program);
    bool _FindIndices(const vRstMesh::Desc& mesh);
    void _AddStrips(const Run& run, std::vector<Run>& strips) const;
    uint32_t _GetIndex(uint64_t place) const;

    vGeometryTopology::Type m_Topology = vGeometryTopology::Points;
    bool m_LiesOnFaces = false;

    std::vector<Attribute> m_Attributes;
    std::array<bool, kMaxAttributes> m_HasAttribute = {};
    uint64_t m_VertexCount = 0;

    const uint8_t* m_Indices = nullptr;
    uint64_t m_IndexCount = 0;
    uint32_t m_IndexSize = 0;
    uint32_t m_RestartIndex = 0;
    bool m_IsCompressed = false;
    uint32_t m_StartOffset = 0;

    std::vector<Buffer> m_Buffers;  // keeps them: one for each attribute, then that of the indices
};
