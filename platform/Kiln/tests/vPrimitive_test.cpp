/*
 * Checks when a primitive builds its mesh and draw command, how long replaced ones last, and how
 * the shared table hands primitives out. The streams record buffers and offsets; Prepare turns
 * these into handles, which are 0 when there is no index buffer to draw from. A replaced mesh
 * stays valid until the frames that may use it are over. The table keeps a primitive as long as
 * its assembly is referenced, also when several threads ask at once.
 */
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vCustomStreams.h>
#include <Kiln/vPrimitiveTable.h>
#include <Kiln/vRetiredHandles.h>
#include <Kiln/vStaticStreams.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace {

// Indices compressed to 16 bits that lie somewhere in a shared buffer.
class SharedIndices : public vIndexStream {
public:
    uint32_t _StartIndexOffset() override { return m_Start; }
    void _Record(vCommandData_IndexBuffer& command) override { command = {m_Buffer, 0, 2, 10}; }

    uint32_t m_Buffer = 55;
    uint32_t m_Start = 100;
};

ONK::vRefPtr<vStaticVertexStream> CreateVertices() {
    ONK::vRefPtr<vStaticVertexStream> stream = new vStaticVertexStream;
    stream->Create(8, vVertexDeclaration::CreateInstance({1, {{"_SBPosition", vAttribFormat::Float3}}}));
    return stream;
}

template <class Draw>
Draw GetDraw(const vPrimitive& primitive) {
    // Throws when the group is empty or its first command is of another kind, so a wrong kind of
    // draw fails the test.
    return std::get<Draw>(
        vCmdGroupManager::GetCommands(primitive.m_DrawCommand)->GetCommands().at(0).m_Values);
}

}  // namespace

TEST(vPrimitive, BuildsWhatItsStreamsRecord) {
    const auto vertices = CreateVertices();
    const ONK::vRefPtr<SharedIndices> indices = new SharedIndices;
    // Six is the first index and three the count. The stream's start of 100 makes that first index
    // 106, and its base vertex of 10 adds to the m_FirstVertex of 2 to give 12.
    vPrimitive primitive(vertices.Get(), indices.Get(), 6, 3, vGeometryTopology::TriangleList);
    EXPECT_TRUE(primitive.NeedsPrepare());
    primitive.m_FirstVertex = 2;
    primitive.Prepare(true);
    EXPECT_FALSE(primitive.NeedsPrepare());

    const vRstMesh::Desc* mesh = vGraphicsCore::GetMeshDesc(primitive.m_Mesh);
    ASSERT_TRUE(mesh);
    EXPECT_EQ(mesh->m_Topology, vGeometryTopology::TriangleList);
    EXPECT_EQ(mesh->m_VertexBufferCount, 1u);
    EXPECT_EQ(mesh->m_IndexBuffer, 55u);
    EXPECT_EQ(mesh->m_IndexSize, 2u);
    const auto draw = GetDraw<vDrawIndexedCommand>(primitive);
    EXPECT_EQ(draw.m_Count, 3u);
    EXPECT_EQ(draw.m_FirstIndex, 106u);
    EXPECT_EQ(draw.m_BaseVertex, 12);

    // Moved data need a new draw; the old one is still there for packets of the running frame.
    const uint32_t oldMesh = primitive.m_Mesh;
    indices->m_Start = 200;
    EXPECT_TRUE(primitive.NeedsPrepare());
    primitive.Prepare(true);
    EXPECT_EQ(GetDraw<vDrawIndexedCommand>(primitive).m_FirstIndex, 206u);
    EXPECT_TRUE(vGraphicsCore::GetMeshDesc(oldMesh));

    // Without an index buffer the primitive must give up both handles instead of drawing with the
    // old ones.
    indices->m_Buffer = 0;
    primitive.Prepare(true);
    EXPECT_EQ(primitive.m_Mesh, 0u);
    EXPECT_EQ(primitive.m_DrawCommand, 0u);

    primitive.SetIndexStream(nullptr);
    // With no index stream the draw counts vertices, so it starts at m_FirstVertex. Prepare(false)
    // leaves the primitive asking for preparation, unlike Prepare(true) above.
    primitive.Prepare(false);
    EXPECT_EQ(GetDraw<vDrawCommand>(primitive).m_FirstVertex, 2u);
    EXPECT_TRUE(primitive.NeedsPrepare());

    // The replaced mesh outlives one full frame and is gone after the second EndFrame.
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(vGraphicsCore::GetMeshDesc(oldMesh));
        vGraphicsCore::AdvanceFrame();
        vRetiredHandles::EndFrame();
    }
    EXPECT_FALSE(vGraphicsCore::GetMeshDesc(oldMesh));
}

TEST(vPrimitive, PreparesInTwoSteps) {
    const auto vertices = CreateVertices();
    vPrimitive primitive(vertices.Get(), nullptr, 0, 8, vGeometryTopology::Points);
    uint32_t meshes[2] = {};
    for (uint32_t& mesh : meshes) {
        vRstMesh::Desc desc;
        vDrawRecorder recorder;
        // Each round starts from a mesh of 0, so the equal handles cannot come from the argument.
        primitive.BeginPrepareUnchecked(desc, recorder, mesh);
        primitive.EndPrepareUnchecked(desc, recorder, mesh);
    }
    EXPECT_NE(meshes[0], 0u);
    EXPECT_EQ(meshes[0], meshes[1]);

    vRTMesh::Desc desc;
    // Points are refused for ray tracing, while a triangle strip is accepted. The stride of 12 is
    // three floats of 4 bytes.
    EXPECT_FALSE(primitive.BeginPrepareRT(desc));
    primitive.m_Type = vGeometryTopology::TriangleStrip;
    ASSERT_TRUE(primitive.BeginPrepareRT(desc));
    EXPECT_EQ(desc.m_Attributes[0].m_Stride, 12u);
    EXPECT_NE(primitive.EndPrepareRT(desc), 0u);
    primitive.UnPrepareRT();
    EXPECT_EQ(primitive.m_BLAS, 0u);
}

TEST(vPrimitiveTable, SharesPrimitivesWhileTheirAssemblyIsHeld) {
    vPrimitiveTable& table = *vPrimitiveTable::GetInstance();
    const vPrimitiveKey key = {1, 2, 3, 4};
    vPrimitiveAssemblySet held;
    {
        const auto first = table.AddPrimitive(key);
        EXPECT_TRUE(first.m_Created);
        // The set alone keeps the assembly, and with it the primitive, once first is gone.
        held.insert(first.m_Assembly);
    }
    const vPrimitive* primitive = table.FindPrimitive(1, 2, 3, 4);
    ASSERT_TRUE(primitive);
    {
        const auto second = table.AddPrimitive(key);
        EXPECT_FALSE(second.m_Created);
        EXPECT_EQ(second.m_Primitive, primitive);
        const auto other = table.AddPrimitive({1, 2, 3, 5});
        EXPECT_TRUE(other.m_Created);
        EXPECT_EQ(other.m_Assembly, second.m_Assembly);
    }
    held.clear();
    EXPECT_FALSE(table.FindPrimitive(1, 2, 3, 4));

    // The last reference may go while another thread asks again.
    std::atomic<int> missing = 0;
    std::thread threads[4];
    for (std::thread& thread : threads) {
        thread = std::thread([&] {
            for (int i = 0; i < 5000; ++i) {
                const auto result = table.AddPrimitive(key);
                // The result holds its assembly until the end of the round, so the lookup must
                // find the same primitive however the other threads let go of theirs.
                missing += table.FindPrimitive(1, 2, 3, 4) != result.m_Primitive;
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(missing, 0);
}
