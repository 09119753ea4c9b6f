/*
 * Follows the box and version that FindBox reports for the vertices a command list draws from a
 * mesh, while its buffers change in turn. One mesh lives through the whole test and each step
 * builds on the contents that the last one left, so the steps can't be reordered. After updates, a
 * clear, writes through mapped memory and a resize, the box has to match what the buffers hold at
 * that moment; once the buffer is gone, it has to be the empty one.
 */
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vGraphicsMesh.h>
#include <Anvil/vTextureOperations.h>
#include <gtest/gtest.h>

#include <cstring>

namespace {

// The buffer may be larger than its data. The mesh's buffers are 1 MB with a few bytes in use,
// which leaves room for writes that belong to others.
uint32_t MakeBuffer(const void* data, uint64_t size, uint64_t dataSize) {
    vBuffer::Desc desc;
    desc.m_Size = size;
    desc.m_DataSize = dataSize;
    desc.m_Data = data;
    uint32_t handle = 0;
    EXPECT_TRUE(vGraphicsCore::CreateBuffer(nullptr, desc, handle));
    return handle;
}

bool Update(uint32_t handle, const void* data, uint64_t offset, uint64_t size) {
    return vGraphicsCore::UpdateBuffer(nullptr, handle, data, offset, size, 0, 0, 0, 0xFFFFFFFF);
}

}  // namespace

// Covers the ways in which a drawn vertex can change, and changes beside it that must not count.
TEST(vGraphicsMesh, BoxesFollowEveryChangeOfWhatIsDrawn) {
    using Float3 = std::array<float, 3>;
    constexpr uint32_t kSize = 1 << 20;
    const std::vector<Float3> positions = {{9, 9, 9},  {1, 5, 3},   {4, 2, 6},
                                           {-1, 0, 0}, {NAN, 7, 7}, {8, 8, 8}};
    const std::vector<uint16_t> indices = {5, 0, 1, 3, 900};
    vRstMesh::Desc desc;
    desc.m_Topology = vGeometryTopology::LineList;
    desc.m_VertexBufferCount = 1;
    desc.m_VertexBuffers[0] = {MakeBuffer(positions.data(), kSize, positions.size() * sizeof(Float3)), 0,
                               sizeof(Float3), 0};
    desc.m_Layout.m_Count = 1;
    desc.m_Layout.m_Attributes[0] = {"_SBPosition", 2, 0, 0};
    desc.m_IndexBuffer = MakeBuffer(indices.data(), kSize, indices.size() * sizeof(uint16_t));
    desc.m_IndexSize = sizeof(uint16_t);
    uint32_t mesh = 0;
    vGraphicsCore::CreateMesh(nullptr, desc, mesh);
    const uint32_t vertexBuffer = desc.m_VertexBuffers[0].m_Buffer;
    vCommandList commands;
    // Two indices from place 1 are 0 and 1, and the base vertex 1 makes them vertices 1 and 2.
    commands.Append({{}, vDrawIndexedCommand{2, 1, 1}});  // vertices 1 and 2
    vCommandList shorter;
    shorter.Append({{}, vDrawIndexedCommand{2, 1, 1, 2}});  // vertex 2 is another mesh's
    EXPECT_EQ(vGraphicsMesh::FindBox(mesh, shorter).m_Greatest, positions[1]);
    // Asks twice, so that an answer kept from the first time has to agree with the one just found.
    const auto expect = [&](const Float3& least, const Float3& greatest) {
        for (int i = 0; i < 2; ++i) {
            const vGraphicsMesh::Box box = vGraphicsMesh::FindBox(mesh, commands);
            EXPECT_EQ(box.m_Least, least);
            EXPECT_EQ(box.m_Greatest, greatest);
        }
    };
    const vGraphicsMesh::Box nothing;

    // From {1, 5, 3} and {4, 2, 6}, with least and greatest taken for each axis by itself.
    expect({1, 2, 3}, {4, 5, 6});
    const auto getVersion = [&](const vCommandList& drawn) {
        return vGraphicsMesh::FindBox(mesh, drawn).m_Version;
    };
    // The version stays for the same list and contents, and differs for a list that draws less.
    const uint64_t version = getVersion(commands);
    EXPECT_EQ(getVersion(commands), version);
    EXPECT_NE(getVersion(shorter), version);
    // Rewrites vertex 5, which isn't drawn.
    EXPECT_TRUE(Update(vertexBuffer, positions.data(), 5 * sizeof(Float3), sizeof(Float3)));
    EXPECT_EQ(getVersion(commands), version) << "after a change beside them";
    // Vertex 2 and then vertex 1: the box would be the same, but the order isn't, so the version
    // differs.
    vCommandList backwards;
    backwards.Append({{}, vDrawIndexedCommand{1, 2, 1}});
    backwards.Append({{}, vDrawIndexedCommand{1, 1, 1}});
    EXPECT_NE(getVersion(backwards), version);
    EXPECT_TRUE(Update(vertexBuffer, Float3{5, 5, 5}.data(), 2 * sizeof(Float3), sizeof(Float3)));
    expect({1, 5, 3}, {5, 5, 5});
    EXPECT_NE(getVersion(commands), version);
    // The second index drawn becomes 3, which is vertex 4 with the NAN in it. Such a vertex is
    // left out as a whole, so its 7s don't widen the box.
    EXPECT_TRUE(Update(desc.m_IndexBuffer, &indices[3], 2 * sizeof(uint16_t), sizeof(uint16_t)));
    expect({1, 5, 3}, {1, 5, 3});  // the other one isn't finite
    EXPECT_TRUE(vTextureOperations::ClearBuffer(vertexBuffer, sizeof(Float3), sizeof(Float3), 0));
    expect({0, 0, 0}, {0, 0, 0});
    EXPECT_TRUE(Update(vertexBuffer, positions.data(), kSize / 2, sizeof(Float3)));  // another's part
    expect({0, 0, 0}, {0, 0, 0});
    // Adds vertices 2 and 3, {5, 5, 5} and {-1, 0, 0}, to the cleared vertex 1.
    commands.Append({{}, vDrawCommand{2, 2}});
    expect({-1, 0, 0}, {5, 5, 5});

    // Writes through the pointer come without a call that could announce them. The second round
    // writes through the same mapping, after a box has already been found for the first.
    void* const bytes = vGraphicsCore::MapBufferSync_DEPRECATED(vertexBuffer, 0, 0, kSize);
    for (const float place : {-3.0f, -4.0f}) {
        std::memcpy(bytes, Float3{9, 9, 9}.data(), sizeof(Float3));
        std::memcpy(static_cast<char*>(bytes) + 3 * sizeof(Float3), &place, sizeof(place));
        expect({place, 0, 0}, {5, 5, 5});
    }
    // Three vertices remain. The index draw now has vertex 1 and one past the end, the other draw
    // has vertex 2 and one past the end; what lies past it is skipped, and the rest of each draw
    // still counts.
    vGraphicsCore::ResizeBuffer(vertexBuffer, positions.data(), 3 * sizeof(Float3));
    expect({1, 2, 3}, {4, 5, 6});
    vGraphicsCore::DeleteBuffer(nullptr, vertexBuffer);
    expect(nothing.m_Least, nothing.m_Greatest);
    vGraphicsCore::DeleteMesh(nullptr, mesh);
    expect(nothing.m_Least, nothing.m_Greatest);
}
