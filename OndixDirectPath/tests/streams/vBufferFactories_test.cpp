/*
 * Sends one known mesh through the buffer factory of each listed class of reps and compares what a
 * draw would read with the mesh itself. FillMesh() makes the data, one of three draw functions
 * plays the host and returns the assembly, and DrawReader reads the engine's streams behind it.
 * GetFaceIndices() and GetFaceValues() work out the expected values from a second mesh with the
 * same content. The cases cross the reps with shared and own buffers, and each runs through all
 * the index sizes of kIndices. A last test drops the rep before it reads.
 */
#include <Arbor/KelMeshDataStrategy.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelReps.h>
#include <Arbor/vDrawInformation.h>
#include <OndixBase/vVertexAssembly.h>
#include <gtest/gtest.h>

#include <memory>

#include "DrawReader.h"
#include "FactoryTest.h"
#include "streams/vBufferFactoryExtension.h"

// From a rep to what its draws read from the GPU's buffers, through the factory of each class of reps.

namespace {

using Stream = vIDrawInfoStream;
using Factory = vExtIDrawable::VisuBufferFactory;

struct Indices {
    const char* m_Name;
    uint32_t m_HostSize;    // bytes of an index in the mesh
    uint32_t m_Highest;     // vertex that the triangles use beside the first ones
    uint32_t m_SharedSize;  // bytes of an index in a shared buffer
    // Bytes of an index in a buffer of its own; raw reps keep this size with shared buffers too.
    uint32_t m_OwnSize;
};
// Neither kind of buffer stores 8-bit indices, so they grow to 2 bytes. Shared buffers also shrink
// 32-bit indices to 2 bytes where the values allow it: a highest vertex of 4 does, but 66000 is
// above 65535 and keeps 4 bytes.
constexpr Indices kIndices[] = {
    {"8 bits", 1, 4, 2, 2},
    {"16 bits", 2, 4, 2, 2},
    {"32 bits", 4, 4, 2, 4},
    {"32 bits, not compressible", 4, 66000, 4, 4},
};

// Narrows without a check, so the values must fit the size: 66000 may only come with 4 bytes.
KelMeshIndices MakeIndices(uint32_t size, const std::vector<uint32_t>& values) {
    switch (size) {
        case 1:
            return std::vector<uint8_t>(values.begin(), values.end());
        case 2:
            return std::vector<uint16_t>(values.begin(), values.end());
        default:
            return values;
    }
}

// Triangles, a strip and a fan over vertices whose values all differ.
void FillMesh(KelMeshRep& mesh, const Indices& indices) {
    const uint32_t vertexCount = indices.m_Highest + 1;
    // Value i is first + i. The largest mesh has 66001 vertices and so 198003 values, which is why
    // starts 1000000 apart never overlap. All stay below 2^24, up to which a float holds every
    // whole number, so they can be compared exactly.
    const auto makeValues = [vertexCount](float first) {
        std::vector<float> values(vertexCount * 3);
        for (size_t i = 0; i < values.size(); ++i) {
            values[i] = first + static_cast<float>(i);
        }
        return values;
    };
    mesh.m_Vertices.Set(KelVizVertexBuffer::ePositions, makeValues(0));
    mesh.m_Vertices.Set(KelVizVertexBuffer::eNormals, makeValues(1000000));
    mesh.m_Vertices.Set(KelVizVertexBuffer::eUVs, makeValues(2000000));
    mesh.m_Triangles = MakeIndices(indices.m_HostSize, {0, 1, indices.m_Highest});
    // Uses vertex 3, so m_Highest must be at least 3 for the vertex to exist.
    mesh.m_Strips = {MakeIndices(indices.m_HostSize, {3, 2, 1, 0})};
    mesh.m_Fans = {MakeIndices(indices.m_HostSize, {2, indices.m_Highest, 1})};
}

// Joins the runs of the faces without anything between them: 3 + 4 + 3 = 10 indices for a mesh
// from FillMesh().
std::vector<uint32_t> GetFaceIndices(const KelMeshRep& mesh) {
    std::vector<uint32_t> values;
    for (const KelMeshIndices* run : mesh.GetIndices(Stream::eFaces)) {
        for (uint32_t i = 0; i < run->GetCount(); ++i) {
            values.push_back((*run)[i]);
        }
    }
    return values;
}

// Gives one entry per index, not per vertex, in the order of the faces. The arrays hold three
// floats per vertex, hence the step of 3; with 2 components the third float is skipped, as for
// texture coordinates.
std::vector<float> GetFaceValues(const KelMeshRep& mesh, KelVizVertexBuffer::Array array, int components) {
    std::vector<float> values;
    for (const uint32_t index : GetFaceIndices(mesh)) {
        const float* const vertex = mesh.m_Vertices.Get(array) + index * 3;
        values.insert(values.end(), vertex, vertex + components);
    }
    return values;
}

// What a host does with each kind of rep. All give the assembly of the faces.
using Assembly = KelReference<vIVertexAssembly>;

// Reps that carry the mesh themselves.
template <class Rep>
Assembly DrawMeshRep(KelIBufferFactory& extension, const Indices& indices, vDrawInformation& info,
                     KelReference<KelRep>& rep) {
    auto* const mesh = new Rep;
    rep = KelReference<KelRep>::Adopt(mesh);
    FillMesh(*mesh, indices);
    const std::unique_ptr<Factory> factory(extension.CreateBufferFactory(mesh));
    EXPECT_TRUE(KelDrawMesh(*mesh, *factory, info));
    // The rep refers to the caller's info from here on. Callers declare info before rep, so that
    // the rep is destroyed first.
    mesh->m_DrawInfo = &info;
    return Assembly(info.GetVertexAssembly(0));
}

// Reps for which the host brings strategies.
template <class Rep>
Assembly DrawByStrategy(KelIBufferFactory& extension, const Indices& indices, vDrawInformation&,
                        KelReference<KelRep>& rep) {
    // This rep brings no geometry of its own. The data comes from a separate mesh, through the
    // strategies set below.
    rep = KelReference<KelRep>::Adopt(new Rep);
    const auto mesh = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    FillMesh(*mesh, indices);
    const std::unique_ptr<Factory> factory(extension.CreateBufferFactory(rep.Get()));
    const Assembly assembly(factory->CreateVertexAssembly());
    Stream* const vertices = factory->CreateVertexBuffer(KelDescribeMeshVertices(*mesh, Stream::eFaces));
    // There is no 8-bit case: such indices are announced as 16-bit ones.
    const auto type = indices.m_HostSize == 4 ? Stream::eUInt32 : Stream::eUInt16;
    const auto count = static_cast<uint32_t>(GetFaceIndices(*mesh).size() + 2);  // what ends strip and fan
    // The first argument is a size in bytes here: 12 indices make 24 bytes with 16 bits and 48
    // with 32 bits.
    Stream* const faces = factory->CreateIndexBuffer(count * Stream::GetAttributeSize(type), type, nullptr);
    for (Stream* const stream : {vertices, faces}) {
        stream->SetDataStrategy(new KelMeshDataStrategy(*mesh, Stream::eFaces));
    }
    factory->SetVertexBuffer(assembly.Get(), vertices);
    factory->SetIndexBuffer(assembly.Get(), faces);
    return assembly;
}

// Reps whose geometry lies in raw buffers, which have no 8-bit indices.
template <class Rep>
Assembly DrawRawBuffers(KelIBufferFactory& extension, const Indices& indices, vDrawInformation&,
                        KelReference<KelRep>& rep) {
    auto* const raw = new Rep;
    rep = KelReference<KelRep>::Adopt(raw);
    const auto mesh = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    FillMesh(*mesh, indices);

    KelRawGeometry& geometry = raw->m_Geometry;
    const auto copy = [&](Stream::AttributeRole role, KelVizVertexBuffer::Array array) {
        const float* const values = mesh->m_Vertices.Get(array);
        geometry.AddAttribute(role, 3, {values, values + mesh->m_Vertices.GetCount(array) * 3});
    };
    copy(Stream::ePosition, KelVizVertexBuffer::ePositions);
    copy(Stream::eNormal, KelVizVertexBuffer::eNormals);
    Stream::VBDesc::Attribute coordinates;
    coordinates.Role = Stream::eTexCoord0;
    coordinates.ComponentCount = 2;
    // Two floats are used, but the next vertex starts three floats further on, so the stride is 3
    // * 4 = 12 bytes and not 8. This shows whether the factory respects a stride.
    coordinates.Stride = 12;
    const float* const uvs = mesh->m_Vertices.Get(KelVizVertexBuffer::eUVs);
    const auto buffer = KelReference<RurRawBuffer>::Adopt(new l_RurRawBuffer(
        RurRawBuffer::eVertexData, uvs, mesh->m_Vertices.GetVertexCount() * 3 * sizeof(float)));
    geometry.AddAttribute(coordinates, *buffer);
    // Triangles, strip and fan become one plain list. That is enough here, since the test compares
    // index values and not the shapes they form.
    const std::vector<uint32_t> faces = GetFaceIndices(*mesh);
    if (indices.m_HostSize == 4) {
        geometry.SetIndices(faces);
    } else {
        geometry.SetIndices(std::vector<uint16_t>(faces.begin(), faces.end()));
    }

    const std::unique_ptr<Factory> factory(extension.CreateBufferFactory(raw));
    constexpr bool isGroup = std::is_same_v<Rep, RurPrimitiveGroupRep>;
    // A primitive group gets its vertices by these source names, the same ones under which the
    // test reads them back.
    constexpr const char* names[] = {"_SBPosition", "_SBNormal", "_SBTexCoord0"};
    const Assembly assembly(factory->CreateVertexAssembly());
    factory->SetVertexBuffer(
        assembly.Get(),
        factory->CreateVertexBuffer(isGroup ? geometry.MakeSourcedVertices(names) : geometry.GetVertices()));
    // Unlike in DrawByStrategy(), the data exists already: the first argument is a number of
    // indices, and the buffer that holds them comes last.
    factory->SetIndexBuffer(assembly.Get(),
                            factory->CreateIndexBuffer(geometry.GetIndexCount(), geometry.GetIndexType(),
                                                       geometry.GetIndexBuffer()));
    if (isGroup) {
        EXPECT_EQ(factory->GetVertexAssembly(0), assembly.Get());
    }
    return assembly;
}

// A class of reps with the function that draws it. The defaults suit reps whose indices may be
// stored in another size and which work with both kinds of buffers.
struct RepCase {
    const char* m_Name;
    Assembly (*m_Draw)(KelIBufferFactory&, const Indices&, vDrawInformation&, KelReference<KelRep>&);
    bool m_IsRaw = false;         // the indices stay as they are
    bool m_HasOwnBuffers = true;  // also works without the engine's shared buffers
};
const RepCase kReps[] = {
    {"Surfacic", DrawMeshRep<KelSurfacicRep>},
    {"VertexBuffer", DrawMeshRep<KelVizVertexBufferRep>},
    {"Cylinder", DrawMeshRep<Kel3DCylinderRep>},
    {"CurvedPipe", DrawMeshRep<Kel3DCurvedPipeRep>},
    {"Cuboid", DrawByStrategy<Kel3DCuboidRep>},
    {"Bag", DrawByStrategy<Kel3DBagRep>, false, false},
    {"Canonical", DrawRawBuffers<Kel3DCanonicalRep>, true},
    {"PrimitiveGroup", DrawRawBuffers<RurPrimitiveGroupRep>, true},
};

// Whether buffers are shared is decided when the engine starts, so each way is a test of its own.
struct Case {
    RepCase m_Rep;
    bool m_IsSharing;

    // Also becomes part of the test's name, as in "CuboidOwn". GoogleTest wants those unique and
    // made of letters, digits and underscores, which binds m_Name too.
    std::string GetName() const { return std::string(m_Rep.m_Name) + (m_IsSharing ? "Shared" : "Own"); }
    friend void PrintTo(const Case& value, std::ostream* out) { *out << value.GetName(); }
};

// The eight reps give 15 cases, because the bag runs with shared buffers only.
std::vector<Case> MakeCases() {
    std::vector<Case> cases;
    for (const RepCase& rep : kReps) {
        cases.push_back({rep, true});
        if (rep.m_HasOwnBuffers) {
            cases.push_back({rep, false});
        }
    }
    return cases;
}

class vBufferFactories : public testing::TestWithParam<Case> {};

TEST_P(vBufferFactories, BringTheRepToTheGPU) {
    const auto& [repCase, isSharing] = GetParam();
    StartEngine(isSharing);
    vBufferFactoryExtension extension;
    // A mesh apart from the drawn rep, so that the expected values can't be affected by what
    // drawing does to the rep.
    const auto expected = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    for (const Indices& indices : kIndices) {
        SCOPED_TRACE(indices.m_Name);
        FillMesh(*expected, indices);
        vDrawInformation info;
        KelReference<KelRep> rep;
        const Assembly assembly = repCase.m_Draw(extension, indices, info, rep);
        // Must stop the test on failure, because the streams are dereferenced next.
        ASSERT_TRUE(assembly && assembly->GetVertexStream() && assembly->GetIndexStream());
        const DrawReader draw(*assembly->GetVertexStream()->GetEngineVertexStream(),
                              assembly->GetIndexStream()->GetEngineIndexStream());
        // With sharing, the plain 32-bit case expects 2 bytes from a surfacic rep but 4 from a
        // canonical one, whose indices are raw.
        EXPECT_EQ(draw.GetStoredIndexSize(),
                  isSharing && !repCase.m_IsRaw ? indices.m_SharedSize : indices.m_OwnSize);
        EXPECT_EQ(draw.GetIndices(), GetFaceIndices(*expected));
        EXPECT_EQ(draw.GetFloats("_SBPosition"), GetFaceValues(*expected, KelVizVertexBuffer::ePositions, 3));
        EXPECT_EQ(draw.GetFloats("_SBNormal"), GetFaceValues(*expected, KelVizVertexBuffer::eNormals, 3));
        EXPECT_EQ(draw.GetFloats("_SBTexCoord0"), GetFaceValues(*expected, KelVizVertexBuffer::eUVs, 2));
    }
}

INSTANTIATE_TEST_SUITE_P(Reps, vBufferFactories, testing::ValuesIn(MakeCases()),
                         [](const auto& info) { return info.param.GetName(); });

// Whether buffers are shared.
class vPreservedGeometry : public testing::TestWithParam<bool> {};

TEST_P(vPreservedGeometry, OutlivesItsRep) {
    StartEngine(GetParam());
    vBufferFactoryExtension extension;
    const auto expected = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    FillMesh(*expected, kIndices[1]);
    vDrawInformation info;
    KelReference<KelRep> rep;
    const Assembly assembly = DrawMeshRep<KelSurfacicRep>(extension, kIndices[1], info, rep);
    // Has to come before the rep is let go, while the geometry can still be reached through it.
    assembly->PreserveGeometry();
    // Drops the test's hold on the rep, so the reads below have to work without it.
    rep = {};
    const DrawReader draw(*assembly->GetVertexStream()->GetEngineVertexStream(),
                          assembly->GetIndexStream()->GetEngineIndexStream());
    EXPECT_EQ(draw.GetIndices(), GetFaceIndices(*expected));
    EXPECT_EQ(draw.GetFloats("_SBPosition"), GetFaceValues(*expected, KelVizVertexBuffer::ePositions, 3));
}

INSTANTIATE_TEST_SUITE_P(Buffers, vPreservedGeometry, testing::Bool());

}  // namespace
