/*
 * Tests the buffer factories of mesh reps, from the descriptions of the buffers to the vertices
 * that are drawn. Buffers are created and attached to assemblies first; the finished assembly is
 * then fetched by its number, and its engine stream is prepared where the place in the shared
 * buffer matters. Further tests cover calls that don't belong together, reps of the wrong class,
 * and meshes whose source the host chooses. The last one compares the option for compressed unit
 * vectors with an environment setting and the kind of rasterizer.
 */
#include "streams/vMeshRepBufferFactory.h"

#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurTextureCoordinateSet.h>
#include <Arbor/vDrawInformation.h>
#include <gtest/gtest.h>

#include "DrawReader.h"
#include "FactoryTest.h"
#include "geometry/vTexCoordBinding.h"
#include "streams/vObserverRepBufferFactory.h"
#include "streams/vSurfacicRepBufferFactory.h"
#include "streams/vVertexRepBufferFactory.h"

namespace {

using Stream = vIDrawInfoStream;
using Assembly = KelReference<vIVertexAssembly>;

const Stream::VBDesc::Attribute kPosition = {Stream::ePosition, Stream::eFloat32, 3, 0, 0, 20};
// Interleaved with kPosition: the three floats of the position take bytes 0 to 11, the two
// coordinates bytes 12 to 19, which fills the common stride of 20.
const Stream::VBDesc::Attribute kCoordinates = {Stream::eTexCoord0, Stream::eFloat32, 2, 0, 12, 20};

class vMeshRepBufferFactoryTest : public testing::Test {
protected:
    // The rep gets the address of a member. m_Info is declared before m_Rep and so is destroyed
    // after the fixture's reference to the rep.
    vMeshRepBufferFactoryTest() {
        StartEngine(true);
        m_Factory.Initialize(m_Rep.Get(), nullptr);
        m_Rep->m_DrawInfo = &m_Info;
    }

    // Takes the beginning of the shared buffer for such vertices, where mistakes about places don't show.
    Assembly OccupyBeginning(const Stream::VBDesc& desc) {
        vSurfacicRepBufferFactory factory;
        factory.Initialize(m_Rep.Get(), nullptr);
        Assembly assembly(factory.CreateVertexAssembly());
        factory.SetVertexBuffer(assembly.Get(), factory.CreateVertexBuffer(desc));
        // The number counts within one factory, so the only assembly of this new one is 0,
        // whatever m_Factory has created.
        EXPECT_TRUE(factory.GetVertexAssembly(0));
        // Preparing is what takes the place; creating the buffer alone would leave the beginning
        // free.
        EXPECT_TRUE(assembly->GetVertexStream()->GetEngineVertexStream()->Prepare());
        // To be kept by the caller for as long as the beginning has to stay occupied.
        return assembly;
    }

    vDrawInformation m_Info;
    const KelReference<KelSurfacicRep> m_Rep = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    vSurfacicRepBufferFactory m_Factory;
};

TEST_F(vMeshRepBufferFactoryTest, DrawsSeparateCoordinatesWithTheVertices) {
    m_Rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 1, 2, 3, 4, 5, 6, 7, 8});
    // The rep holds three floats for each coordinate and the buffer asks for two, so every third
    // value, the 0, has to be left out on the way.
    m_Rep->m_Vertices.Set(KelVizVertexBuffer::eUVs, {10, 11, 0, 12, 13, 0, 14, 15, 0});
    Stream::VBDesc vertices = MakeDesc({{Stream::ePosition, Stream::eFloat32, 3, 0, 0, 12}});
    const Stream::VBDesc coordinates = MakeDesc({{Stream::eTexCoord0, Stream::eFloat32, 2, 0, 0, 8}});
    // Positions and coordinates have different strides, 12 and 8, so each layout gets its own
    // vertices in front.
    const auto beforeVertices = OccupyBeginning(vertices);
    const auto beforeCoordinates = OccupyBeginning(coordinates);

    // Set after the description was used for the vertices in front, so it applies to the drawn
    // buffer alone.
    vertices.primitiveKind = Stream::eFaces;
    const Assembly assembly(m_Factory.CreateVertexAssembly());
    m_Factory.SetVertexBuffer(assembly.Get(), m_Factory.CreateVertexBuffer(vertices));
    {
        // The factory has its own copy of the name.
        const KelUnicodeString name = KelRurTextureCoordinateSet::s_LegacyUVSet;
        Stream* const texture = m_Factory.CreateTextureBuffer(coordinates, name);
        texture->SetLazyLoadingData(*m_Rep, Stream::eFaces, false, false, 0, 1, 0);
        m_Factory.AddTextureBuffer(assembly.Get(), texture);
    }
    ASSERT_EQ(m_Factory.GetVertexAssembly(0), assembly.Get());

    vTexCoordStreams streams;
    // The coordinates are found by the name of their set, which the factory took over when the
    // buffer was created.
    const uint32_t count = vTexCoordBinding_MatchStreams(
        *assembly, vTexCoordBinding_FromMaterial({{1, KelRurTextureCoordinateSet::s_LegacyUVSet}}), streams);
    EXPECT_EQ(count, 1u);
    // Joins the positions and the matched coordinates, which come from separate buffers, into one
    // stream to draw from.
    const auto composite = vTexCoordBinding_BuildCompositeStream(
        assembly->GetVertexStream()->GetEngineVertexStream(), streams, count);
    const DrawReader draw(*composite, nullptr);
    // The values of the rep itself: reading from the beginning of the shared buffer instead would
    // give those of the vertices placed there before.
    EXPECT_EQ(draw.GetFloats("_SBPosition"), (std::vector<float>{0, 1, 2, 3, 4, 5, 6, 7, 8}));
    EXPECT_EQ(draw.GetFloats("_SBTexCoord0"), (std::vector<float>{10, 11, 12, 13, 14, 15}));
    EXPECT_EQ(TakeChecks(), Checks());
}

// The limit lies between 1023 and 1024 vertices: the smaller buffer is addressed by a base vertex,
// the larger one isn't. Separate coordinates rule it out even for 1023.
TEST_F(vMeshRepBufferFactoryTest, AddressesSmallBuffersByBaseVertex) {
    const struct {
        uint32_t m_VertexCount;
        bool m_HasSeparateCoordinates;
        bool m_UsesBaseVertex;
        Checks m_Checks;
    } cases[] = {
        {1023, false, true, {}},
        {1024, false, false, {}},
        // Once for each assembly.
        {1023, true, false, Checks(2, "iVBDesc.separatedTCBuffer == false")},
    };
    // Without vertices in front, the start offset could be 0 even with a base vertex, and the
    // comparison at the end would tell nothing.
    const auto before = OccupyBeginning(MakeDesc({kPosition, kCoordinates}));
    // Runs on across the rows because m_Factory keeps its numbering: the rows use 0 and 1, 2 and
    // 3, then 4 and 5.
    uint32_t id = 0;
    for (const auto& row : cases) {
        const Assembly first(m_Factory.CreateVertexAssembly());
        const Assembly second(m_Factory.CreateVertexAssembly());
        Stream* const vertices =
            m_Factory.CreateVertexBuffer(MakeDesc({kPosition, kCoordinates}, row.m_VertexCount));
        m_Factory.SetVertexBuffer(first.Get(), vertices);
        m_Factory.SetVertexBuffer(second.Get(), vertices);
        if (row.m_HasSeparateCoordinates) {
            // On the other assembly: the buffer's layout serves both.
            m_Factory.AddTextureBuffer(second.Get(),
                                       m_Factory.CreateTextureBuffer(MakeDesc({kCoordinates}), "Set"));
        }
        ASSERT_EQ(m_Factory.GetVertexAssembly(id++), first.Get());
        ASSERT_EQ(m_Factory.GetVertexAssembly(id++), second.Get());
        EXPECT_EQ(second->GetVertexStream(), vertices);
        EXPECT_EQ(TakeChecks(), row.m_Checks);
        vVertexStream* const engineStream = vertices->GetEngineVertexStream();
        // The offset is read after Prepare, which gives the vertices their place.
        engineStream->Prepare();
        EXPECT_EQ(engineStream->_StartVertexOffset() != 0, row.m_UsesBaseVertex);
    }
}

TEST_F(vMeshRepBufferFactoryTest, RefusesWhatDoesNotFitTogether) {
    const Assembly assembly(m_Factory.CreateVertexAssembly());
    const KelReference<Stream> indices(m_Factory.CreateIndexBuffer(600, Stream::eInt32, nullptr));
    // 600 bytes of four-byte indices.
    EXPECT_EQ(indices->GetCount(), 150u);
    // The factory has no vertex buffer at all yet, so this fails at an earlier check than the same
    // call below, where one exists but the stream passed in isn't it.
    m_Factory.SetVertexBuffer(assembly.Get(), indices.Get());
    EXPECT_EQ(TakeChecks(), Checks{"m_Assemblies.size() > iAssemblyId && m_VBDesc.size() > iBufferId"});
    const KelReference<Stream> vertices(m_Factory.CreateVertexBuffer(MakeDesc({kPosition})));
    m_Factory.SetVertexBuffer(assembly.Get(), indices.Get());
    EXPECT_EQ(TakeChecks(), Checks{"m_VBDesc[iBufferId].bufferId != -1"});
    // The assembly exists but never got a vertex buffer, so it isn't handed out and the lack is
    // reported.
    EXPECT_EQ(m_Factory.GetVertexAssembly(0), nullptr);
    EXPECT_EQ(TakeChecks(), Checks{"m_AssemblyVB[iAssemblyId] != -1"});
    // A number that was never given out is answered with null alone; that nothing is reported
    // shows in the empty checks further down.
    EXPECT_EQ(m_Factory.GetVertexAssembly(1), nullptr);

    // What another factory made is left alone.
    vSurfacicRepBufferFactory other;
    other.Initialize(m_Rep.Get(), nullptr);
    other.SetIndexBuffer(assembly.Get(), indices.Get());
    EXPECT_EQ(assembly->GetIndexStream(), nullptr);
    EXPECT_EQ(TakeChecks(), Checks());

    // Signed bytes aren't vertex data of meshes.
    EXPECT_EQ(m_Factory.CreateTextureBuffer(MakeDesc({{Stream::eTexCoord0, Stream::eInt8, 4}}), "Set"),
              nullptr);
    EXPECT_EQ(TakeChecks().size(), 1u);
}

TEST_F(vMeshRepBufferFactoryTest, MakesNothingForRepsOfOtherClasses) {
    vVertexRepBufferFactory factory;
    // The rep is a surfacic one, which this factory refuses with a report. It then stays usable
    // but creates nothing: each call has to return null.
    factory.Initialize(m_Rep.Get(), nullptr);
    EXPECT_EQ(TakeChecks(), Checks{"m_Rep"});
    EXPECT_EQ(factory.CreateVertexBuffer(MakeDesc({kPosition})), nullptr);
    EXPECT_EQ(factory.CreateTextureBuffer(MakeDesc({kCoordinates}), "Set"), nullptr);
    EXPECT_EQ(factory.CreateIndexBuffer(6, Stream::eUInt16, nullptr), nullptr);
}

// The mesh of these reps is computed by the host, which also says what of it a buffer shows.
TEST_F(vMeshRepBufferFactoryTest, LeavesTheSourceOfComputedMeshesToTheHost) {
    const auto rep = KelReference<Kel3DCylinderRep>::Adopt(new Kel3DCylinderRep);
    vObserverRepBufferFactory<Kel3DCylinderRep> factory;
    factory.Initialize(rep.Get(), nullptr);
    const Assembly assembly(factory.CreateVertexAssembly());
    Stream* const vertices = factory.CreateVertexBuffer(MakeDesc({kPosition}));
    // The host names lines as the source before the assembly is fetched. Fetching it must not
    // replace them with a choice of the factory.
    vertices->SetLazyLoadingData(*rep, Stream::eLines, false, false, 0, 0, 0);
    factory.SetVertexBuffer(assembly.Get(), vertices);
    ASSERT_EQ(factory.GetVertexAssembly(0), assembly.Get());
    EXPECT_EQ(vertices->GetLazyLoadingData().m_PrimitiveKind, Stream::eLines);
}

// Each needs a process of its own: the setting is read once.
struct CompressionCase {
    const char* m_Setting;
    bool m_IsSoftware;
    bool m_IsCompressed;
};
class vUnitVectorCompression : public testing::TestWithParam<CompressionCase> {};

TEST_P(vUnitVectorCompression, FollowsTheSettingAndTheRasterizer) {
    const CompressionCase& row = GetParam();
    // Has to come before the factory is asked, since that is when the setting gets read.
    KelPutEnv(row.m_Setting);
    vRasterizerManager::SetSoftwareRasterizer(row.m_IsSoftware);
    EXPECT_EQ(vSurfacicRepBufferFactory().GetFactoryOption(vIDrawable::BufferFactory::eOption1),
              row.m_IsCompressed);
}

// Only the value "0" itself turns compression off: "00" leaves it on, and so does a missing
// setting. A software rasterizer turns it off without any setting. The index in the name, such as
// Case2, lets a filter pick a single case for its process.
INSTANTIATE_TEST_SUITE_P(Settings, vUnitVectorCompression,
                         testing::Values(CompressionCase{"RurUnitVectorCompressionMode=0", false, false},
                                         CompressionCase{"RurUnitVectorCompressionMode=00", false, true},
                                         CompressionCase{"Unrelated=0", false, true},
                                         CompressionCase{"Unrelated=0", true, false}),
                         [](const auto& info) { return "Case" + std::to_string(info.index); });

}  // namespace
