/*
 * Turns a mesh handle and a drawing program into pointers, strides and counts, and a list of
 * commands into runs of vertices. The constructor resolves the attributes, then the indices, and
 * zeroes both counts if either fails, so that later calls find nothing to draw. GetRuns cuts
 * commands to those counts and splits strips; GetCorners and GetVertex turn places in a run into
 * vertex numbers, and ReadAttributes fetches their data. ReadAttributes and _GetIndex check no
 * range themselves: they depend on runs from GetRuns and vertices from GetVertex.
 */
#include <Anvil/vDrawMesh.h>
#include <Anvil/vGraphicsMesh.h>
#include <Anvil/vHandleTable.h>
#include <Anvil/vVertexFormat.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

namespace {

// Bounds draws that read no attribute, where no buffer does.
constexpr uint64_t kMostBareVertices = uint64_t{1} << 24;

bool IsStrip(vGeometryTopology::Type topology) {
    return topology == vGeometryTopology::LineStrip || topology == vGeometryTopology::LineLoop ||
           topology == vGeometryTopology::TriangleStrip || topology == vGeometryTopology::TriangleFan;
}

}  // namespace

// Leftover vertices make no primitive: 7 of them give 3 lines of a list, 6 of a strip and 7 of a
// loop, or 2 triangles of a list and 5 of a strip or fan. The guards keep the subtractions from
// wrapping below zero.
uint32_t vDrawMesh::Run::GetPrimitiveCount(vGeometryTopology::Type topology) const {
    switch (topology) {
        case vGeometryTopology::Points:
            return m_Count;
        case vGeometryTopology::LineList:
            return m_Count / 2;
        case vGeometryTopology::LineStrip:
            return m_Count > 1 ? m_Count - 1 : 0;
        case vGeometryTopology::LineLoop:
            return m_Count > 1 ? m_Count : 0;
        case vGeometryTopology::TriangleList:
            return m_Count / 3;
        case vGeometryTopology::TriangleStrip:
        case vGeometryTopology::TriangleFan:
            return m_Count > 2 ? m_Count - 2 : 0;
        default:
            return 0;
    }
}

vDrawMesh::vDrawMesh(uint32_t mesh, const vDrawProgram* program) {
    const std::shared_ptr<const vGraphicsMesh> found = GetHandleTable<vGraphicsMesh>().Find(mesh);
    if (found == nullptr || program == nullptr) {
        return;
    }
    const vRstMesh::Desc& desc = found->GetDesc();
    m_Topology = desc.m_Topology;
    m_LiesOnFaces = desc.m_LiesOnFaces;
    // With both counts at zero GetRuns drops draws of either kind, whatever was gathered before
    // the failure.
    if (!_FindAttributes(desc, *program) || !_FindIndices(desc)) {
        m_VertexCount = m_IndexCount = 0;
    }
}

// Matches what the program reads with what the mesh offers, by name, and lowers m_VertexCount to
// what the shortest buffer can serve. An attribute that the mesh lacks is skipped and stays false
// in m_HasAttribute; one whose buffer or format can't be found fails the whole mesh.
bool vDrawMesh::_FindAttributes(const vRstMesh::Desc& mesh, const vDrawProgram& program) {
    m_VertexCount = kMostBareVertices;
    const std::vector<std::string_view>& names = program.GetAttributes();
    const auto* const attributes = mesh.m_Layout.m_Attributes.begin();
    const auto* const attributesEnd =
        attributes + std::min<size_t>(mesh.m_Layout.m_Count, mesh.m_Layout.m_Attributes.size());
    const auto* const buffers = mesh.m_VertexBuffers.begin();
    const auto* const buffersEnd =
        buffers + std::min<size_t>(mesh.m_VertexBufferCount, mesh.m_VertexBuffers.size());
    bool isBare = true;
    for (uint32_t i = 0; i < std::min(names.size(), m_HasAttribute.size()); ++i) {
        const auto* const attribute = std::find_if(
            attributes, attributesEnd, [&](const auto& candidate) { return candidate.m_Name == names[i]; });
        if (attribute == attributesEnd) {
            continue;
        }
        const auto* const place = std::find_if(buffers, buffersEnd, [&](const auto& candidate) {
            return candidate.m_Slot == attribute->m_Stream;
        });
        const Buffer buffer =
            place != buffersEnd ? GetHandleTable<vGraphicsBuffer>().Find(place->m_Buffer) : nullptr;
        const vVertexFormat* const format = vVertexFormat::Find(attribute->m_Format);
        if (buffer == nullptr || format == nullptr) {
            return false;
        }
        uint64_t offset = 0;
        const uint64_t size = buffer->GetSize();
        // The order matters: the sum is checked for overflow, then against the size, and only then
        // can size - offset not wrap. At least one whole element has to fit.
        if (__builtin_add_overflow(place->m_Offset, uint64_t{attribute->m_Offset}, &offset) ||
            offset > size || size - offset < format->m_Size) {
            return false;
        }
        if (place->m_Stride != 0) {
            // The last element needs only its own size, not a full stride. With 100 bytes, offset
            // 12, a format of 12 bytes and stride 32 this is 76 / 32 + 1 = 3: elements at 12, 44
            // and 76.
            const uint64_t count = (size - offset - format->m_Size) / place->m_Stride + 1;
            // The first buffer with a stride replaces the bare limit, even by a larger count;
            // later ones can only lower it. A stride of 0 gives every vertex the same element and
            // so sets no limit.
            m_VertexCount = isBare ? count : std::min(m_VertexCount, count);
            isBare = false;
        }
        m_HasAttribute[i] = true;
        m_Attributes.push_back({i, format->m_Read, buffer->Map(offset, format->m_Size), place->m_Stride});
        m_Buffers.push_back(buffer);
    }
    // Keeps every vertex number below kNoVertex, so that none is taken for it and all fit 32 bits.
    m_VertexCount = std::min<uint64_t>(m_VertexCount, kNoVertex);
    return true;
}

// A mesh without an index buffer is no failure: m_IndexCount stays 0, and only draws without
// indices give runs.
bool vDrawMesh::_FindIndices(const vRstMesh::Desc& mesh) {
    const vCommandData_IndexBuffer& stored = mesh.m_StoredIndices;
    const uint32_t handle = mesh.m_IndexBuffer != 0 ? mesh.m_IndexBuffer : stored.m_Buffer;
    if (handle == 0) {
        return true;
    }
    m_IndexSize = stored.m_Buffer != 0 ? stored.m_ElementSize : mesh.m_IndexSize;
    m_IsCompressed = m_IndexSize < mesh.m_IndexSize;
    m_StartOffset = stored.m_StartOffset;
    const Buffer buffer = GetHandleTable<vGraphicsBuffer>().Find(handle);
    if (buffer == nullptr || (m_IndexSize != 1 && m_IndexSize != 2 && m_IndexSize != 4)) {
        return false;
    }
    // All bits of an index are set: a size of 2 shifts by 16 and gives 0xFFFF, a size of 1 gives
    // 0xFF. The size has to be checked before, as 0 would shift by 32, which is undefined.
    m_RestartIndex = std::numeric_limits<uint32_t>::max() >> (32 - 8 * m_IndexSize);
    const uint64_t size = buffer->GetSize();
    if (mesh.m_IndexOffset >= size) {
        return false;
    }
    m_Indices = buffer->Map(mesh.m_IndexOffset, size - mesh.m_IndexOffset);
    m_IndexCount = (size - mesh.m_IndexOffset) / m_IndexSize;
    m_Buffers.push_back(buffer);
    return m_Indices != nullptr;
}

std::vector<std::vector<vDrawMesh::Run>> vDrawMesh::GetRuns(const vCommandList& commands) const {
    std::vector<std::vector<Run>> all;
    uint64_t primitives = 0;
    for (const vCommand& command : commands.GetCommands()) {
        std::vector<Run> runs;
        if (const auto* const draw = std::get_if<vDrawCommand>(&command.m_Values)) {
            if (draw->m_Count != 0 && draw->m_FirstVertex < m_VertexCount) {
                // A draw that reaches past the end is cut, not dropped: from vertex 90 of 100, a
                // count of 20 becomes 10.
                const uint64_t left = m_VertexCount - draw->m_FirstVertex;
                runs.push_back({draw->m_FirstVertex,
                                static_cast<uint32_t>(std::min<uint64_t>(draw->m_Count, left)), 0, false,
                                m_VertexCount});
            }
        } else if (const auto* const indexed = std::get_if<vDrawIndexedCommand>(&command.m_Values)) {
            if (indexed->m_Count != 0 && indexed->m_FirstIndex < m_IndexCount) {
                const uint64_t left = m_IndexCount - indexed->m_FirstIndex;
                const Run run = {indexed->m_FirstIndex,
                                 static_cast<uint32_t>(std::min<uint64_t>(indexed->m_Count, left)),
                                 int64_t{indexed->m_BaseVertex} + m_StartOffset, true,
                                 std::min<uint64_t>(m_VertexCount, indexed->m_EndVertex)};
                // Only strips, loops and fans are split at restart indices. A list stays one run,
                // and GetVertex deals with such an index there.
                IsStrip(m_Topology) ? _AddStrips(run, runs) : runs.push_back(run);
            }
        }
        for (Run& run : runs) {
            // Each run gets the total before its own primitives are added, and the total goes on
            // across commands: runs of 10 and 5 triangles start at 0 and 10.
            run.m_FirstPrimitive = std::exchange(primitives, primitives + run.GetPrimitiveCount(m_Topology));
        }
        // A command that draws nothing leaves no entry, so a place in the result needn't be the
        // command's place in the list.
        if (!runs.empty()) {
            all.push_back(std::move(runs));
        }
    }
    return all;
}

void vDrawMesh::_AddStrips(const Run& run, std::vector<Run>& strips) const {
    uint64_t first = run.m_First;
    const uint64_t end = run.m_First + run.m_Count;
    for (uint64_t i = first; i <= end; ++i) {
        // The pass at the end closes the last strip and must not read an index, hence the order of
        // the two conditions. Indices 0 1 2 R 3 4 5, with R the restart index, give runs at 0 and
        // 4 of 3 each; two restarts in a row give no empty run.
        if (i == end || _GetIndex(i) == m_RestartIndex) {
            if (i > first) {
                strips.push_back(
                    {first, static_cast<uint32_t>(i - first), run.m_BaseVertex, true, run.m_EndVertex});
            }
            first = i + 1;
        }
    }
}

uint32_t vDrawMesh::_GetIndex(uint64_t place) const {
    uint32_t index = 0;
    const uint8_t* const bytes = m_Indices + place * m_IndexSize;
    if (m_IndexSize == 4) {
        // Copied rather than read through a wider pointer, as the mesh's index offset isn't
        // checked for alignment.
        std::memcpy(&index, bytes, 4);
    } else if (m_IndexSize == 2) {
        uint16_t narrow;
        std::memcpy(&narrow, bytes, 2);
        index = narrow;
    } else {
        index = *bytes;
    }
    return index;
}

uint32_t vDrawMesh::GetVertex(const Run& run, uint32_t place) const {
    int64_t vertex = static_cast<int64_t>(run.m_First) + place;
    if (run.m_IsIndexed) {
        const uint32_t index = _GetIndex(run.m_First + place);
        // What stands for the end of a strip is no vertex in a list either.
        if (m_IsCompressed && index == m_RestartIndex) {
            return kNoVertex;
        }
        // Summed in 64 bits, so that a negative base vertex gives a negative number, which the
        // check below turns into kNoVertex instead of wrapping.
        vertex = index + run.m_BaseVertex;
    }
    return vertex >= 0 && static_cast<uint64_t>(vertex) < run.m_EndVertex ? static_cast<uint32_t>(vertex)
                                                                          : kNoVertex;
}

void vDrawMesh::GetCorners(const Run& run, uint32_t firstPrimitive,
                           std::span<std::array<uint32_t, 3>> corners) const {
    for (std::array<uint32_t, 3>& each : corners) {
        each = run.GetCorners(m_Topology, firstPrimitive++);
        // The corners are first places in the run and are replaced by vertices here; any of them
        // may become kNoVertex.
        std::ranges::transform(each, each.begin(), [&](uint32_t place) { return GetVertex(run, place); });
    }
}

void vDrawMesh::ReadAttributes(uint32_t vertex, vDrawProgram::Float4* attributes) const {
    for (const Attribute& attribute : m_Attributes) {
        // Entries of the output for attributes that the mesh lacks are left as they were.
        attribute.m_Read(attribute.m_Data + vertex * attribute.m_Stride, attributes[attribute.m_Index]);
    }
}

std::vector<vDrawMesh::Bytes> vDrawMesh::GetBytes(const vCommand& command, uint32_t firstVertex,
                                                  uint32_t lastVertex) const {
    constexpr uint64_t kLargest = 4 * sizeof(double);  // of all formats
    std::vector<Bytes> all;
    for (size_t i = 0; i < m_Attributes.size(); ++i) {
        const Attribute& attribute = m_Attributes[i];
        // Reaches from the start of the first vertex to that of the last, plus room for one
        // element: vertices 10 to 12 with stride 16 give 2 * 16 + 32 = 64 bytes.
        all.push_back({m_Buffers[i],
                       {attribute.m_Data + firstVertex * attribute.m_Stride,
                        (lastVertex - firstVertex) * attribute.m_Stride + kLargest}});
    }
    if (const auto* const indexed = std::get_if<vDrawIndexedCommand>(&command.m_Values)) {
        // The index buffer is the last one because _FindIndices runs after _FindAttributes.
        all.push_back({m_Buffers.back(),
                       {m_Indices + uint64_t{indexed->m_FirstIndex} * m_IndexSize,
                        uint64_t{indexed->m_Count} * m_IndexSize}});
    }
    return all;
}
