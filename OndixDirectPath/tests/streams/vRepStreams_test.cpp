/*
 * Exercises index and vertex streams that take their data from a rep when they are prepared or
 * drawn, rather than when they are created. The fixture owns one rep that its streams share,
 * changes the rep's triangles between draws and reads back the drawn vertices: a result from the
 * new triangles shows that a stream was filled again, one from the old that it still used a copy.
 * The tests go through unloading, release, kept copies of large indices, failed fills, missing or
 * wrong reps, unshared buffers and mesh optimisation.
 */
#include "streams/vRepStreams.h"

#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelReps.h>
#include <Arbor/RurTootleContext.h>
#include <Arbor/vDrawInformation.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vGPUMemoryParameters.h>

#include <numeric>

#include "SharedEngine.h"
#include "geometry/vStreamTables.h"

namespace {

using Stream = vIDrawInfoStream;
using StreamRef = KelReference<Stream>;

constexpr uint32_t kVertexCount = 10;

class vRepStreamsTest : public SharedEngine {
protected:
    vRepStreamsTest() : m_Rep(KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep)) {
        // Vertex i lies at (3i, 3i+1, 3i+2) and a draw yields the first float for each index, so
        // the result names the vertex: 15 stands for index 5.
        std::vector<float> positions(kVertexCount * 3);
        std::iota(positions.begin(), positions.end(), 0.0f);
        m_Rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, positions);
        m_Rep->m_DrawInfo = &m_DrawInfo;
        SetTriangles({0, 1, 2});
    }

    void SetTriangles(const std::vector<uint32_t>& indices) { m_Rep->m_Triangles = indices; }

    // The count sizes the engine buffer and is independent of the rep's triangles, so a test that
    // sets other triangles must keep the two in step before the stream is filled.
    StreamRef MakeIndices(uint32_t count, bool isShared = true) {
        const StreamRef stream(CreateMeshRepIndexStream(m_Rep.Get(), isShared));
        stream->SetLazyLoadingData(*m_Rep, Stream::eFaces, false, false, 0, 0, 0);
        stream->GetEngineIndexStream()->Create(count, vIndexFormat::UInt32);
        return stream;
    }
    StreamRef MakeVertices(bool isShared = true) {
        const StreamRef stream(CreateMeshRepVertexStream(m_Rep.Get(), isShared));
        stream->SetLazyLoadingData(*m_Rep, Stream::eFaces, false, false, 0, 0, 0);
        const auto desc = KelDescribeMeshVertices(*m_Rep, Stream::eFaces);
        stream->GetEngineVertexStream()->Create(
            kVertexCount, BuildStreamDeclaration(desc, {.m_NamedRoles = vStreamRoles::All()}).Get());
        return stream;
    }
    std::vector<float> Draw(const StreamRef& vertices, const StreamRef& indices) {
        // The casts are unchecked, so both engine streams must really be of the optimized classes.
        return ReadDrawnVertices<float>(
            m_Meshes, static_cast<vOptimizedVertexStream&>(*vertices->GetEngineVertexStream()),
            static_cast<vOptimizedIndexStream&>(*indices->GetEngineIndexStream()));
    }

    const KelReference<KelSurfacicRep> m_Rep;
    vDrawInformation m_DrawInfo;
    vMeshCache m_Meshes;
};

TEST_F(vRepStreamsTest, DrawTheRepAlsoAfterItWasUnloaded) {
    const StreamRef vertices = MakeVertices();
    const StreamRef indices = MakeIndices(3);
    EXPECT_EQ(Draw(vertices, indices), (std::vector<float>{0, 3, 6}));
    SetTriangles({5, 4, 9});
    for (const StreamRef& stream : {vertices, indices}) {
        // Unloading makes the next draw read the rep again, which now holds 5, 4, 9, hence 15, 12,
        // 27.
        stream->UnloadFromGPU();
    }
    EXPECT_EQ(Draw(vertices, indices), (std::vector<float>{15, 12, 27}));
    // The vertices come back by themselves, small indices only when the host unloads them as well.
    EXPECT_TRUE(vertices->ReleaseData());
    EXPECT_FALSE(indices->ReleaseData());
    EXPECT_EQ(Draw(vertices, MakeIndices(3)), (std::vector<float>{15, 12, 27}));
    indices->UnloadFromGPU();
    EXPECT_EQ(Draw(vertices, indices), (std::vector<float>{15, 12, 27}));
}

TEST_F(vRepStreamsTest, KeepLargeIndicesWhenTheHostAsksForIt) {
    // Indices take four bytes each: 7680 of them make 30720 bytes and are not kept, 7681 make
    // 30724 and are, provided the flag is set.
    const struct {
        uint32_t m_Count;
        uint32_t m_Flags;
        bool m_IsKept;
    } cases[] = {
        {30720 / 4, vGPUMemoryParameters::eCacheLargeIndexData, false},
        {30724 / 4, vGPUMemoryParameters::eCacheLargeIndexData, true},
        {30724 / 4, 0, false},
    };
    for (const auto& c : cases) {
        // The flags live in a static instance, so each case sets them instead of relying on what
        // ran before.
        vGPUMemoryParameters::s_instance.m_Flags = c.m_Flags;
        const StreamRef vertices = MakeVertices();
        const StreamRef indices = MakeIndices(c.m_Count);
        SetTriangles(std::vector<uint32_t>(c.m_Count, 2));
        EXPECT_EQ(Draw(vertices, indices).back(), 6.0f);
        SetTriangles(std::vector<uint32_t>(c.m_Count, 3));
        indices->UnloadFromGPU();
        // A kept copy still draws index 2, thus 6; without one the rep is read again and index 3
        // gives 9.
        EXPECT_EQ(Draw(vertices, indices).back(), c.m_IsKept ? 6.0f : 9.0f);
        // A release forgets the copy.
        indices->ReleaseData();
        indices->UnloadFromGPU();
        EXPECT_EQ(Draw(vertices, indices).back(), 9.0f);
        // One of another size is of no use.
        indices->GetEngineIndexStream()->Create(c.m_Count + 1, vIndexFormat::UInt32);
        indices->UnloadFromGPU();
        SetTriangles(std::vector<uint32_t>(c.m_Count + 1, 4));
        EXPECT_EQ(Draw(vertices, indices).back(), 12.0f);
    }
}

TEST_F(vRepStreamsTest, AFailedCopyIsNotKept) {
    vGPUMemoryParameters::s_instance.m_Flags = vGPUMemoryParameters::eCacheLargeIndexData;
    const StreamRef vertices = MakeVertices();
    const StreamRef indices = MakeIndices(10000);
    SetTriangles(std::vector<uint32_t>(10000, 2));
    // Without draw information the fill fails; the 40000 bytes would otherwise be large enough to
    // be kept.
    m_Rep->m_DrawInfo = nullptr;
    vIndexStream& engine = *indices->GetEngineIndexStream();
    EXPECT_FALSE(engine.Prepare());
    // From now on it is drawn with the zeros that it holds.
    EXPECT_TRUE(engine.Prepare());
    m_Rep->m_DrawInfo = &m_DrawInfo;
    EXPECT_EQ(Draw(vertices, indices).back(), 0.0f);
    indices->UnloadFromGPU();
    // Had the zeros been kept, unloading would bring back 0; index 2 of the rep gives 6.
    EXPECT_EQ(Draw(vertices, indices).back(), 6.0f);
}

TEST_F(vRepStreamsTest, NeedARepOfTheirClass) {
    KelReports::Clear();
    const StreamRef pipe(CreateObserverRepIndexStream<Kel3DCurvedPipeRep>(true));
    pipe->GetEngineIndexStream()->Create(3, vIndexFormat::UInt16);
    EXPECT_FALSE(pipe->FillData());
    ASSERT_EQ(KelReports::GetAll().size(), 1u);
    EXPECT_EQ(KelReports::GetAll()[0].message,
              "No rep set in Lazy Loading Data for vImplDrawable_RepIndexStrategy");
    // Filled all the same.
    EXPECT_TRUE(pipe->FillData());
    EXPECT_FALSE(pipe->ReleaseData());
    // A surfacic rep is not the pipe rep that this stream was created for, so filling fails again.
    pipe->SetLazyLoadingData(*m_Rep, Stream::eFaces, false, false, 0, 0, 0);
    EXPECT_FALSE(pipe->FillData());
    EXPECT_FALSE(CreateMeshRepVertexStream(static_cast<const KelVizVertexBufferRep*>(nullptr), true));
}

TEST_F(vRepStreamsTest, OwnBuffersStayWhenUnloaded) {
    const StreamRef vertices = MakeVertices(false);
    const StreamRef indices = MakeIndices(3, false);
    EXPECT_TRUE(vertices->GetEngineVertexStream()->Prepare());
    EXPECT_TRUE(indices->GetEngineIndexStream()->Prepare());
    vCommandData_IndexBuffer command;
    indices->UnloadFromGPU();
    indices->GetEngineIndexStream()->Record(command);
    // Three indices of four bytes are still there after unloading.
    EXPECT_EQ(vGraphicsCore::GetBufferSize(command.m_Buffer), 12u);
    EXPECT_TRUE(vertices->ReleaseData());
    EXPECT_FALSE(indices->ReleaseData());
    // The command still holds the old handle, so a size of 0 shows that the release freed the
    // buffer although it returned false.
    EXPECT_EQ(vGraphicsCore::GetBufferSize(command.m_Buffer), 0u);
    EXPECT_TRUE(indices->GetEngineIndexStream()->Prepare());
    indices->GetEngineIndexStream()->Record(command);
    // Byte 8 starts the third index, which is 2.
    EXPECT_EQ(vGraphicsCore::GetBufferData(command.m_Buffer)[8], 2);
}

class Assembly : public vIVertexAssembly {
public:
    Assembly(const StreamRef& vertices, const StreamRef& indices)
        : m_Vertices(vertices), m_Indices(indices) {}
    void PreserveGeometry() override {}
    uint64_t GetSizeInBytes(std::set<const void*>&) override { return 0; }
    Stream* GetVertexStream() override { return m_Vertices.Get(); }
    Stream* GetIndexStream() override { return m_Indices.Get(); }
    Stream* GetTextureStream(uint32_t, KelUnicodeString&) override { return nullptr; }

private:
    StreamRef m_Vertices;
    StreamRef m_Indices;
};

TEST_F(vRepStreamsTest, MeshOptimisationPreparesTheIndicesOfTheFirstAssembly) {
    RurTootleContext::GetInstance().SetTootleEnabled(true);
    RurTootleContext::GetInstance().m_Remap = 1;
    const StreamRef vertices = MakeVertices();
    const StreamRef indices[] = {MakeIndices(3), MakeIndices(3)};
    // This assembly has vertices of its own and comes first, so the choice must go by the vertex
    // stream and not by the position in the list.
    m_DrawInfo.AddVertexAssembly(new Assembly(MakeVertices(), MakeIndices(3)));
    for (const StreamRef& stream : indices) {
        m_DrawInfo.AddVertexAssembly(new Assembly(vertices, stream));
    }
    // Preparing the vertices alone has to prepare indices[0] too; indices[1], which shares the
    // vertices, stays without a buffer.
    EXPECT_TRUE(vertices->GetEngineVertexStream()->Prepare());
    vCommandData_IndexBuffer first, second;
    indices[0]->GetEngineIndexStream()->Record(first);
    indices[1]->GetEngineIndexStream()->Record(second);
    EXPECT_NE(first.m_Buffer, 0u);
    EXPECT_EQ(second.m_Buffer, 0u);
}

}  // namespace
