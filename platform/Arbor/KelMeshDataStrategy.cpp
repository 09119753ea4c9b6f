/*
 * Fills the memory of index and vertex streams from a mesh. Copy takes the index or the vertex
 * path depending on the stream; either path asks the stream for its layouts, zeroes the memory
 * through Range and writes within its bounds, so that what the mesh lacks stays 0. Vertices that
 * are plain positions and normals take a shortcut without the zeroing and the checks. Texture
 * coordinates are looked up by a set number that the code creating the buffers uses as well.
 */
#include <Arbor/KelMeshDataStrategy.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <optional>

namespace {

using Stream = vIDrawInfoStream;

class LayoutCollector : public Stream::LayoutVisitor {
public:
    explicit LayoutCollector(Stream& stream) { stream.VisitLayout(*this); }
    void Visit(const Stream::Layout& layout) override { m_Layouts.push_back(layout); }

    std::vector<Stream::Layout> m_Layouts;
};

// What the vertices have for a role.
struct Values {
    const float* m_First = nullptr;
    uint32_t m_Count = 0;  // of vertices
    uint32_t m_Step = 3;   // from one vertex to the next
};

Values GetArray(const KelVizVertexBuffer& vertices, KelVizVertexBuffer::Array array) {
    return {vertices.Get(array), vertices.GetCount(array)};
}

// No value means a role that meshes don't know, and the attribute is skipped. A known role without
// data has a count of 0 instead.
std::optional<Values> FindValues(const KelMeshRep& rep, uint8_t role, uint32_t coordinateSet) {
    switch (role) {
        case Stream::ePosition:
            return GetArray(rep.m_Vertices, KelVizVertexBuffer::ePositions);
        case Stream::eNormal:
            return GetArray(rep.m_Vertices, KelVizVertexBuffer::eNormals);
        case Stream::eTexCoord0: {
            const KelMeshCoordinates coordinates = KelGetMeshCoordinates(rep, coordinateSet);
            return Values{coordinates.m_Values, coordinates.m_Count, coordinates.m_Step};
        }
        case Stream::eTangent:
            return GetArray(rep.m_Vertices, KelVizVertexBuffer::eTangents);
        case Stream::eBinormal:
            return GetArray(rep.m_Vertices, KelVizVertexBuffer::eBinormals);
        default:
            return {};
    }
}

// The memory that may be written. What doesn't fit whole is left out.
class Range {
public:
    // Zeroing everything first lets the writers simply skip what the mesh lacks. The size is
    // computed from m_Begin, which must stay declared before m_Size, and `end` must not lie before
    // `begin`.
    Range(void* begin, void* end)
        : m_Begin(static_cast<std::byte*>(begin)),
          m_Size(static_cast<size_t>(static_cast<std::byte*>(end) - m_Begin)) {
        std::fill_n(m_Begin, m_Size, std::byte{});
    }

    template <class T>
    bool Write(size_t offset, T value) {
        // Compares with the room that is left, as adding to the offset could wrap; the first test
        // keeps the subtraction from wrapping in turn. In 10 bytes a float fits at offset 6 but
        // not at 8.
        if (offset > m_Size || m_Size - offset < sizeof(T)) {
            return false;
        }
        std::memcpy(m_Begin + offset, &value, sizeof(T));
        return true;
    }

    std::byte* GetBegin() const { return m_Begin; }
    // How many blocks fit whole when each begins a stride behind the one before.
    size_t CountBlocks(size_t offset, size_t size, size_t stride) const {
        // With 100 bytes, an offset of 12, blocks of 12 and a stride of 24 this gives (100 - 12 -
        // 12) / 24 + 1 = 4, and the last block ends at byte 96. A stride of 0 gives 0, which
        // leaves the work to the checked loop.
        const bool hasRoom = stride != 0 && offset + size <= m_Size;
        return hasRoom ? (m_Size - offset - size) / stride + 1 : 0;
    }

private:
    std::byte* m_Begin;
    size_t m_Size;
};

// Writes the runs in the order of GetIndices, with a strip end behind each but the first, which is
// a plain list. MakeDraws in KelMeshDrawing.cpp counts by the same order and the same ends, so the
// two must change together.
template <class T>
void WriteIndices(const KelMeshRep& rep, Stream::PrimitiveKind kind, Range& range) {
    size_t offset = 0;
    const auto write = [&](uint32_t index) {
        range.Write(offset, static_cast<T>(index));
        offset += sizeof(T);
    };
    const std::vector<const KelMeshIndices*> parts = rep.GetIndices(kind);
    for (const KelMeshIndices* part : parts) {
        part->ForEach(rep.m_Vertices.GetVertexCount(), write);
        if (part != parts.front()) {
            write(KelMeshIndices::kStripEnd);
        }
    }
}

// For nearly all vertices: without checks, and with a fixed number of components, the compiler makes a few
// plain moves of each.
template <class T, uint32_t components>
void WriteWholeVertices(const float* from, std::byte* to, size_t count, size_t stride) {
    for (size_t i = 0; i < count; ++i, from += 3, to += stride) {
        for (uint32_t c = 0; c < components; ++c) {
            const T value = static_cast<T>(from[c]);
            std::memcpy(to + c * sizeof(T), &value, sizeof(T));
        }
    }
}

// Most meshes are positions and normals, side by side and nothing else. One pass over both is far faster than
// one over each. False for any other layout, with nothing written.
bool WritePositionsAndNormals(const KelVizVertexBuffer& vertices, const std::vector<Stream::Layout>& layouts,
                              uint32_t slot, std::byte* to, size_t size) {
    constexpr size_t kAttributeSize = 3 * sizeof(float);
    constexpr size_t kVertexSize = 2 * kAttributeSize;
    const auto isThere = [&](size_t i, Stream::AttributeRole role) {
        const Stream::Layout& layout = layouts[i];
        return layout.Role == role && layout.DataType == Stream::eFloat32 && layout.ComponentCount == 3 &&
               layout.StreamIndex == slot && layout.Offset == i * kAttributeSize &&
               layout.Stride == kVertexSize;
    };
    const uint32_t count = vertices.GetCount(KelVizVertexBuffer::ePositions);
    // An empty mesh is turned away because the copy after the loop writes a last vertex in any
    // case. The size must match exactly, as nothing is zeroed here: 100 vertices need 2400 bytes.
    if (count == 0 || layouts.size() != 2 || !isThere(0, Stream::ePosition) || !isThere(1, Stream::eNormal) ||
        vertices.GetCount(KelVizVertexBuffer::eNormals) != count || count * kVertexSize != size) {
        return false;
    }
    const float* positions = vertices.Get(KelVizVertexBuffer::ePositions);
    const float* normals = vertices.Get(KelVizVertexBuffer::eNormals);
    // All but the last one move a float too many each time, which the next move overwrites: that makes one
    // plain move of each.
    for (uint32_t i = 1; i < count; ++i, positions += 3, normals += 3, to += kVertexSize) {
        std::memcpy(to, positions, kAttributeSize + sizeof(float));
        std::memcpy(to + kAttributeSize, normals, kAttributeSize + sizeof(float));
    }
    std::memcpy(to, positions, kAttributeSize);
    std::memcpy(to + kAttributeSize, normals, kAttributeSize);
    return true;
}

// Writes one attribute of all vertices; `order` gives their numbers, or null for all as they come.
template <class T>
void WriteAttribute(const Values& values, const KelMeshIndices* order, const Stream::Layout& layout,
                    Range& range) {
    const uint32_t components = std::min<uint32_t>(layout.ComponentCount, values.m_Step);
    const uint32_t count = values.m_Count;
    const uint32_t written = order ? order->GetCount() : count;
    uint32_t first = 0;
    // The fast path takes vertices in their stored order with two or three components. What it
    // leaves, such as a last vertex that fits only in part, goes through the checked loop below.
    if (!order && components >= 2 && values.m_Step == 3) {
        first = static_cast<uint32_t>(
            std::min<size_t>(count, range.CountBlocks(layout.Offset, components * sizeof(T), layout.Stride)));
        const auto write = components == 3 ? WriteWholeVertices<T, 3> : WriteWholeVertices<T, 2>;
        write(values.m_First, range.GetBegin() + layout.Offset, first, layout.Stride);
    }
    for (uint32_t i = first; i < written; ++i) {
        const uint32_t vertex = order ? (*order)[i] : i;
        // Only happens with an `order`, since `i` stays below `count` without one. Other
        // attributes of such a vertex keep their 0, while its position becomes NAN.
        if (vertex >= count && layout.Role != Stream::ePosition) {
            continue;
        }
        // Nothing is drawn where a vertex that isn't there would lie.
        static constexpr float kNowhere[4] = {NAN, NAN, NAN, NAN};
        const float* const from = vertex < count ? values.m_First + size_t{vertex} * values.m_Step : kNowhere;
        const size_t offset = size_t{i} * layout.Stride + layout.Offset;
        for (uint32_t c = 0; c < components; ++c) {
            // With a stride no shorter than the attribute, whatever follows the first refusal lies
            // further on and wouldn't fit either.
            if (!range.Write(offset + c * sizeof(T), static_cast<T>(from[c]))) {
                return;
            }
        }
    }
}

}  // namespace

// Set 0 is the mesh's own, set 1 the legacy one, and named sets follow from 2. These numbers are
// fixed: one named set without legacy coordinates makes 3, and set 1 is then empty.
uint32_t KelGetMeshCoordinateSetCount(const KelMeshRep& rep) {
    const auto named = static_cast<uint32_t>(rep.m_Vertices.m_CoordinateSets.size());
    const bool hasLegacy = !rep.m_Vertices.m_LegacyCoordinates.empty();
    return named != 0 || hasLegacy ? named + 2 : 1;
}

KelMeshCoordinates KelGetMeshCoordinates(const KelMeshRep& rep, uint32_t set) {
    const KelVizVertexBuffer& vertices = rep.m_Vertices;
    if (set == 0) {
        return {&KelRurTextureCoordinateSet::s_DefaultTCSet, 2, vertices.Get(KelVizVertexBuffer::eUVs),
                vertices.GetCount(KelVizVertexBuffer::eUVs), 3};
    }
    if (set == 1) {
        const std::vector<float>& legacy = vertices.m_LegacyCoordinates;
        return {&KelRurTextureCoordinateSet::s_LegacyUVSet, 2, legacy.data(),
                static_cast<uint32_t>(legacy.size() / 2), 2};
    }
    // `set` is at least 2 here, so the subtraction can't wrap. Beyond the last set the name is
    // null, so test the count before using it.
    if (set - 2 >= vertices.m_CoordinateSets.size()) {
        return {};
    }
    const KelRurTextureCoordinateSet& named = vertices.m_CoordinateSets[set - 2];
    // The result points into the mesh and is good only while its sets stay as they are. A
    // dimension of 0 counts as 1, one of 7 as 4.
    return {&named.GetName(), std::clamp(named.GetDimension(), 1u, 4u), named.GetCoordinates(),
            named.GetVertexCount(), 3};
}

void KelCopyMeshIndices(const KelMeshRep& rep, vIDrawInfoStream::PrimitiveKind kind, void* begin, void* end,
                        vIDrawInfoStream& stream) {
    Range range(begin, end);
    // The collector is a temporary that lives through the loop because the loop binds to its data
    // member directly. Behind a getter that returns a reference it could end too early.
    for (const Stream::Layout& layout : LayoutCollector(stream).m_Layouts) {
        if (layout.DataType == Stream::eUInt32) {
            WriteIndices<uint32_t>(rep, kind, range);
        } else {
            WriteIndices<uint16_t>(rep, kind, range);
        }
    }
}

void KelCopyMeshVertices(const KelMeshRep& rep, vIDrawInfoStream::PrimitiveKind kind, void* begin, void* end,
                         uint32_t slot, uint32_t coordinateSet, vIDrawInfoStream& stream) {
    const std::vector<Stream::Layout> layouts = LayoutCollector(stream).m_Layouts;
    const KelMeshIndices* const order = kind == Stream::eMarkers ? &rep.m_Markers : nullptr;
    auto* const first = static_cast<std::byte*>(begin);
    const auto size = static_cast<size_t>(static_cast<std::byte*>(end) - first);
    // Has to come before Range, whose constructor would zero memory that this shortcut fills
    // completely.
    if (!order && WritePositionsAndNormals(rep.m_Vertices, layouts, slot, first, size)) {
        return;
    }
    Range range(begin, end);
    for (const Stream::Layout& layout : layouts) {
        const auto values = FindValues(rep, layout.Role, coordinateSet);
        if (layout.StreamIndex != slot || !values) {
            continue;
        }
        if (layout.DataType == Stream::eFloat32) {
            WriteAttribute<float>(*values, order, layout, range);
        } else if (layout.DataType == Stream::eFloat64) {
            WriteAttribute<double>(*values, order, layout, range);
        } else {
            // Above all compressed normals, which only a host with its own strategies can write.
            Check_TRUE_Failed__("layout.DataType == eFloat32 || layout.DataType == eFloat64",
                                "An attribute stays 0: meshes only hold numbers");
        }
    }
}

bool KelMeshDataStrategy::Copy(vIDrawInfoStream& stream, void* base, uint32_t begin, uint32_t end,
                               uint32_t slot, uint64_t /*extra*/) {
    // `begin` and `end` are byte offsets from `base`. Their order is tested here because Range
    // subtracts without looking.
    if (!base || begin > end) {
        return false;
    }
    std::byte* const memory = static_cast<std::byte*>(base);
    if (stream.GetEngineIndexStream()) {
        KelCopyMeshIndices(*m_Mesh.Get(), m_Kind, memory + begin, memory + end, stream);
    } else {
        KelCopyMeshVertices(*m_Mesh.Get(), m_Kind, memory + begin, memory + end, slot, 0, stream);
    }
    return true;
}
