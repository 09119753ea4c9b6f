/*
 * Turns a mesh into vertex assemblies and draws, one assembly for each kind of primitive that it
 * has. KelDrawMesh describes the buffers and has the factory create them; their contents are
 * loaded later from the mesh, so the order and the counts settled here must agree with what
 * KelMeshDataStrategy.cpp writes. Faces, edges and lines share one vertex buffer, while markers
 * get their own. Texture coordinates lie among the vertices or, when there are several sets, in
 * separate buffers for the faces.
 */
#include <Arbor/KelMeshDataStrategy.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/vDrawInformation.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <array>
#include <functional>
#include <numeric>
#include <unordered_set>
#include <utility>
#include <vector>

namespace {

using Stream = vIDrawInfoStream;

struct Part {
    Stream::PrimitiveKind m_Kind;
    uint16_t m_Topology;
    uint8_t m_DrawType;
};
// Faces stand first and markers last, and KelDrawMesh relies on both: a non-zero id at the edges
// means that there are faces, and the vertex buffer of the markers may replace the shared one, as
// no part follows.
constexpr Part kParts[] = {
    {Stream::eFaces, vDrawDescription::eTriangleList, vDrawDescription::eFaces},
    {Stream::eEdges, vDrawDescription::eLineList, vDrawDescription::eEdges},
    {Stream::eLines, vDrawDescription::eLineList, vDrawDescription::eLines},
    {Stream::eMarkers, vDrawDescription::ePoints, vDrawDescription::eMarkers},
};

struct VertexArray {
    KelVizVertexBuffer::Array m_Array;
    Stream::AttributeRole m_Role;
    uint8_t m_ComponentCount;
};
// The order here is the order within a vertex. Positions followed by normals is what the shortcut
// in KelMeshDataStrategy.cpp looks for.
constexpr VertexArray kVertexArrays[] = {
    {KelVizVertexBuffer::ePositions, Stream::ePosition, 3},
    {KelVizVertexBuffer::eNormals, Stream::eNormal, 3},
    {KelVizVertexBuffer::eUVs, Stream::eTexCoord0, 2},
    {KelVizVertexBuffer::eTangents, Stream::eTangent, 3},
    {KelVizVertexBuffer::eBinormals, Stream::eBinormal, 3},
};

// One index width for all runs, as they share a buffer. The factories know 16 and 32 bits in any case. In 16
// bits the highest index ends a strip.
Stream::AttributeType GetIndexType(const std::vector<const KelMeshIndices*>& runs, uint32_t largest) {
    // A largest index of 65534 still goes into 16 bits, while 65535 would read as a strip end and
    // takes 32. A single run of 32 bits makes the whole buffer wide.
    const bool wide =
        largest >= 0xFFFF || std::any_of(runs.begin(), runs.end(), [](const KelMeshIndices* run) {
            return run->GetType() == Stream::eUInt32;
        });
    return wide ? Stream::eUInt32 : Stream::eUInt16;
}

Stream* CreateIndices(KelMeshRep& rep, vExtIDrawable::VisuBufferFactory& factory, const Part& part,
                      uint32_t count, uint32_t largest) {
    const Stream::AttributeType type = GetIndexType(rep.GetIndices(part.m_Kind), largest);
    Stream* const stream = factory.CreateIndexBuffer(count * Stream::GetAttributeSize(type), type, nullptr);
    if (stream) {
        stream->SetLazyLoadingData(rep, part.m_Kind, false,
                                   factory.GetFactoryOption(vIDrawable::BufferFactory::eOption2), 0, 0, 0);
    }
    return stream;
}

// With what ends each of them
uint32_t CountIndices(const std::vector<KelMeshIndices>& strips) {
    // Two strips of 4 and 5 indices count 4 + 1 + 5 + 1 = 11, as WriteIndices puts an end behind
    // each.
    return std::accumulate(strips.begin(), strips.end(), 0u, [](uint32_t count, const KelMeshIndices& strip) {
        return count + strip.GetCount() + 1;
    });
}

// All strips are one draw, and so are all fans: tessellators make some of each face.
std::vector<vDrawDescription> MakeDraws(const KelMeshRep& rep, const Part& part, uint32_t assembly) {
    std::vector<vDrawDescription> draws;
    uint32_t first = 0;
    // Draws follow each other without gaps, and empty ones are left out. A list of 6, strips that
    // count 11 and a fan of 3 with its end give the indices 0 to 5, 6 to 16 and 17 to 20.
    const auto add = [&](uint16_t topology, uint32_t count) {
        if (count != 0) {
            vDrawDescription& draw = draws.emplace_back();
            draw.m_First = std::exchange(first, first + count);
            draw.m_Count = count;
            draw.m_VertexAssembly = assembly;
            draw.m_DrawType = part.m_DrawType;
            draw.m_Topology = topology;
        }
    };
    add(part.m_Topology, rep.GetIndices(part.m_Kind).front()->GetCount());
    if (part.m_Kind == Stream::eFaces) {
        add(vDrawDescription::eTriangleStrip, CountIndices(rep.m_Strips));
        add(vDrawDescription::eTriangleFan, CountIndices(rep.m_Fans));
    }
    return draws;
}

Stream::VBDesc DescribeVertices(const KelMeshRep& rep, Stream::PrimitiveKind kind, bool hasCoordinates) {
    Stream::VBDesc desc;
    desc.primitiveKind = kind;
    desc.vertexCount = kind == Stream::eMarkers ? rep.m_Markers.GetCount() : rep.m_Vertices.GetVertexCount();
    uint32_t stride = 0;
    for (const VertexArray& array : kVertexArrays) {
        if (rep.m_Vertices.Get(array.m_Array) && (hasCoordinates || array.m_Role != Stream::eTexCoord0)) {
            Stream::VBDesc::Attribute attribute;
            attribute.Role = array.m_Role;
            attribute.ComponentCount = array.m_ComponentCount;
            attribute.Offset = stride;
            desc.m_attribs.push_back(attribute);
            stride += array.m_ComponentCount * Stream::GetAttributeSize(attribute.DataType);
        }
    }
    // The stride is known only after the last attribute. With positions, normals and coordinates
    // of four bytes a component, the offsets are 0, 12 and 24 and the stride is 32.
    for (Stream::VBDesc::Attribute& attribute : desc.m_attribs) {
        attribute.Stride = stride;
    }
    return desc;
}

// A buffer for each set of texture coordinates.
void AddCoordinates(KelMeshRep& rep, vExtIDrawable::VisuBufferFactory& factory, const Part& part,
                    vIVertexAssembly& assembly) {
    for (uint32_t set = 0; set < KelGetMeshCoordinateSetCount(rep); ++set) {
        const KelMeshCoordinates coordinates = KelGetMeshCoordinates(rep, set);
        if (coordinates.m_Count == 0) {
            continue;
        }
        // Used for its kind and vertex count; its attributes give way to the single one of the
        // set.
        Stream::VBDesc desc = DescribeVertices(rep, part.m_Kind, false);
        Stream::VBDesc::Attribute attribute;
        attribute.Role = Stream::eTexCoord0;
        attribute.ComponentCount = static_cast<uint8_t>(coordinates.m_Dimension);
        attribute.Stride = coordinates.m_Dimension * Stream::GetAttributeSize(attribute.DataType);
        desc.m_attribs = {attribute};
        if (Stream* const stream = factory.CreateTextureBuffer(desc, *coordinates.m_Name)) {
            stream->SetLazyLoadingData(rep, part.m_Kind, false, false, set, 0, 0);
            factory.AddTextureBuffer(&assembly, stream);
        }
    }
}

// Whether edges go from corner to corner of the faces. Those with points of their own cut other corners off a
// curved face, and pass behind it there.
bool AreEdgesOnFaces(const KelMeshRep& rep) {
    using Point = std::array<float, 3>;
    struct Hash {
        size_t operator()(const Point& point) const {
            const std::hash<float> hash;
            return (hash(point[0]) * 31 + hash(point[1])) * 31 + hash(point[2]);
        }
    };
    const float* const positions = rep.m_Vertices.Get(KelVizVertexBuffer::ePositions);
    std::vector<bool> isVisited(positions ? rep.m_Vertices.GetVertexCount() : 0);
    // The marks outlast a call, so a vertex is visited once until they are cleared. Indices beyond
    // the vertices are passed over, and without positions nothing is visited.
    const auto visitPoints = [&](Stream::PrimitiveKind kind, const auto& visit) {
        for (const KelMeshIndices* run : rep.GetIndices(kind)) {
            for (uint32_t i = 0; i < run->GetCount(); ++i) {
                const uint32_t vertex = (*run)[i];
                if (vertex < isVisited.size() && !isVisited[vertex]) {
                    isVisited[vertex] = true;
                    const float* const point = positions + size_t{vertex} * 3;
                    visit(Point{point[0], point[1], point[2]});
                }
            }
        }
    };
    // Of edges with vertices of their own, which may still lie in the places of corners
    std::unordered_set<Point, Hash> points;
    // This pass only marks the corners of the faces, so that the next one collects just the edge
    // points whose vertices no face uses. If there are none, the comparison of places is spared.
    // Otherwise an edge vertex at (1, 0, 0) is struck out by a face corner at exactly (1, 0, 0),
    // while one at (0.5, 0, 0) without such a corner remains and makes the result false.
    visitPoints(Stream::eFaces, [](const Point&) {});
    visitPoints(Stream::eEdges, [&](const Point& point) { points.insert(point); });
    if (!points.empty()) {
        isVisited.assign(isVisited.size(), false);
        visitPoints(Stream::eFaces, [&](const Point& point) { points.erase(point); });
    }
    return points.empty();
}

}  // namespace

// Includes the coordinates even when there are several sets, where KelDrawMesh leaves them out of
// the vertices.
vIDrawInfoStream::VBDesc KelDescribeMeshVertices(const KelMeshRep& rep,
                                                 vIDrawInfoStream::PrimitiveKind kind) {
    return DescribeVertices(rep, kind, true);
}

bool KelDrawMesh(KelMeshRep& rep, vExtIDrawable::VisuBufferFactory& factory, vDrawInformation& drawInfo) {
    const uint32_t vertexCount = rep.m_Vertices.GetVertexCount();
    // Coordinates lie among the vertices when there is only one set.
    const bool hasCoordinateSets = KelGetMeshCoordinateSetCount(rep) > 1;
    Stream* vertices = nullptr;  // of all parts but the markers, which take theirs in their own order
    uint32_t id = 0;
    for (const Part& part : kParts) {
        // The assembly is only added at the end of the loop, so the present number of assemblies
        // is the index it will get.
        const std::vector<vDrawDescription> draws = MakeDraws(rep, part, drawInfo.GetNumVertexAssembly());
        if (draws.empty()) {
            continue;
        }
        uint32_t largest = 0;
        for (const KelMeshIndices* run : rep.GetIndices(part.m_Kind)) {
            run->ForEach(vertexCount, [&](uint32_t index) {
                // A strip end is no vertex and must not pass for the largest index.
                largest = std::max(largest, index == KelMeshIndices::kStripEnd ? 0 : index);
            });
        }
        if (largest >= vertexCount) {
            ONK::LogOnce(4, "A mesh with %u vertices has the index %u: what refers to it isn't drawn",
                         vertexCount, largest);
        }
        vIVertexAssembly* const assembly = factory.CreateVertexAssembly();
        if (vertices == nullptr || part.m_Kind == Stream::eMarkers) {
            vertices = factory.CreateVertexBuffer(DescribeVertices(rep, part.m_Kind, !hasCoordinateSets));
            if (vertices != nullptr) {
                vertices->SetLazyLoadingData(rep, part.m_Kind, false, false, 0, 0, 0);
            }
        }
        if (!assembly || !vertices) {
            return false;
        }
        factory.SetVertexBuffer(assembly, vertices);
        // The search through all points stands last in the condition, so it runs only for edges of
        // a mesh that has faces.
        assembly->SetLiesOnFaces(part.m_Kind == Stream::eEdges && id != 0 && AreEdgesOnFaces(rep));
        if (hasCoordinateSets && part.m_Kind == Stream::eFaces) {
            AddCoordinates(rep, factory, part, *assembly);
        }
        // Markers need no indices, as their order is applied when their vertices are written.
        if (part.m_Kind != Stream::eMarkers) {
            // The end of the last draw is the length of the whole buffer: 17 + 4 = 21 in the
            // example of MakeDraws.
            const uint32_t count = draws.back().m_First + draws.back().m_Count;
            Stream* const indices = CreateIndices(rep, factory, part, count, largest);
            if (!indices) {
                return false;
            }
            factory.SetIndexBuffer(assembly, indices);
        }
        // Completes the assembly: only now is the layout of its vertices settled.
        if (!factory.GetVertexAssembly(id++)) {
            return false;
        }
        drawInfo.AddVertexAssembly(assembly);
        drawInfo.AddDraws(draws, part.m_Kind == Stream::eEdges);
    }
    return true;
}
