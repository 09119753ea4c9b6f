/*
 * Checks the path of vertex and index data from a stream's memory to GPU buffers and on into
 * recorded command data. Lock gives writable memory, Unlock ends the change, Prepare uploads it,
 * and Record writes buffer handles, strides and offsets. An unload can end a handle, so Record has
 * to follow the next Prepare. Composite and custom streams are checked by what they record.
 */
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vCompositeVertexStream.h>
#include <Kiln/vCustomStreams.h>
#include <Kiln/vStaticStreams.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>

namespace {

const vVertexDeclaration::Desc kTwoStreams = {
    2, {{"_SBPosition", vAttribFormat::Float3, 0, 0}, {"_SBTexCoord0", vAttribFormat::Float2, 1, 0}}};

// Calls Record while it is built and keeps what was written. The array has room for the largest
// number of streams, whatever the stream uses.
struct Recorded {
    explicit Recorded(vVertexStream& stream) { stream.Record(m_Layout, m_Buffers.data(), m_Count); }

    vCommandData_Layout m_Layout;
    std::array<vCommandData_VertexBuffer, vVertexDeclaration::kMaxStreams> m_Buffers;
    uint32_t m_Count = 0;
};

// Stands for vertices that begin somewhere inside a buffer shared with others; the start counts
// vertices, not bytes.
class SharedVertices : public vCustomVertexStream {
public:
    SharedVertices(uint32_t buffer, uint32_t start) : m_Start(start) { m_Buffers[0] = buffer; }
    uint32_t _StartVertexOffset() override { return m_Start; }

private:
    uint32_t m_Start;
};

}  // namespace

TEST(vStaticIndexStream, UploadsOnlyWhatChanged) {
    const ONK::vRefPtr<vStaticIndexStream> stream = new vStaticIndexStream;
    ASSERT_TRUE(stream->Create(4, vIndexFormat::UInt16));
    const uint16_t indices[] = {1, 2, 3, 4};
    std::memcpy(stream->Lock(0, 4), indices, sizeof(indices));
    stream->Unlock();
    ASSERT_TRUE(stream->Prepare());

    vCommandData_IndexBuffer command;
    stream->Record(command);
    EXPECT_EQ(command.m_ElementSize, 2u);
    const auto* uploaded = reinterpret_cast<const uint16_t*>(vGraphicsCore::GetBufferData(command.m_Buffer));
    ASSERT_TRUE(uploaded);
    EXPECT_TRUE(std::equal(indices, indices + 4, uploaded));

    // Only the locked part travels again: what is changed on the GPU's side shows it.
    const uint16_t mark = 77;
    vGraphicsCore::UpdateBuffer(nullptr, command.m_Buffer, &mark, 0, sizeof(mark), 0, 0, 0, 0xFFFFFFFF);
    *static_cast<uint16_t*>(stream->Lock(2, 1)) = 9;
    stream->Unlock();
    ASSERT_TRUE(stream->Prepare());
    // Uploading the whole stream would have brought back the 1. The pointer can still be read
    // because Prepare wrote into the same buffer.
    EXPECT_EQ(uploaded[0], 77);
    EXPECT_EQ(uploaded[2], 9);
    EXPECT_FALSE(stream->Lock(3, 2));

    // An equal description keeps the data, also of a stream that left the GPU.
    ASSERT_TRUE(stream->Create(4, vIndexFormat::UInt16));
    stream->UnloadFromGPU();
    EXPECT_FALSE(vGraphicsCore::GetBufferData(command.m_Buffer));
    ASSERT_TRUE(stream->Prepare());
    // The old handle ended with the unload, so the command needs the one that Prepare has made.
    stream->Record(command);
    // Index 2 starts at byte 4, and its low byte comes first on a little-endian machine.
    EXPECT_EQ(vGraphicsCore::GetBufferData(command.m_Buffer)[4], 9);

    stream->ClearStreamData();
    EXPECT_EQ(stream->GetSizeInBytes(), 0u);
    // Clearing leaves the description in place: the former 4 indices can be locked again and read
    // as zeros.
    EXPECT_EQ(*static_cast<uint16_t*>(stream->Lock(0, 4)), 0);
}

TEST(vStaticVertexStream, RecordsOneBufferPerStream) {
    const ONK::vRefPtr<vDisposableVertexStream> stream = new vDisposableVertexStream;
    ASSERT_TRUE(stream->Create(10, vVertexDeclaration::CreateInstance(kTwoStreams)));
    EXPECT_EQ(stream->ComputeBufferSize(), 200u);
    // The whole stream by its size in bytes.
    EXPECT_TRUE(stream->Lock(0, 80, 1));
    stream->Unlock(1);
    // 80 is 10 vertices of 8 bytes and passes as a size in bytes from start 0, but not from start
    // 1.
    EXPECT_FALSE(stream->Lock(1, 80, 1));
    EXPECT_FALSE(stream->Lock(0, 1, 2));
    EXPECT_EQ(Recorded(*stream).m_Count, 0u);
    ASSERT_TRUE(stream->Prepare());

    stream->UnloadFromGPU();
    // The disposable stream still records both buffers after the unload, where the index stream
    // above lost its own.
    const Recorded recorded(*stream);
    ASSERT_EQ(recorded.m_Count, 2u);
    EXPECT_EQ(recorded.m_Layout.m_Count, 2u);
    EXPECT_EQ(recorded.m_Buffers[1].m_Slot, 1u);
    EXPECT_EQ(recorded.m_Buffers[1].m_Stride, 8u);
    EXPECT_EQ(vGraphicsCore::GetBufferSize(recorded.m_Buffers[0].m_Buffer), 120u);
}

TEST(vCompositeVertexStream, PlacesEachPartBehindTheOthers) {
    vVertexDeclaration::Desc position = {1, {{"_SBPosition", vAttribFormat::Float3, 0, 0}}};
    vVertexDeclaration::Desc joined = kTwoStreams;
    joined.m_Attributes[joined.m_Count++] = {"_SBLegacyUV", vAttribFormat::Float3, 2, 0};
    const ONK::vRefPtr<vStaticVertexStream> first = new vStaticVertexStream;
    ASSERT_TRUE(first->Create(4, vVertexDeclaration::CreateInstance(kTwoStreams)));
    const ONK::vRefPtr<SharedVertices> second = new SharedVertices(1234, 5);
    second->Create(4, vVertexDeclaration::CreateInstance(position));

    const ONK::vRefPtr<vCompositeVertexStream> composite =
        vCompositeVertexStream::CreateInstance(4, vVertexDeclaration::CreateInstance(joined));
    composite->AddStream(first.Get());
    composite->AddStream(second.Get());
    ASSERT_TRUE(composite->Prepare());
    const Recorded recorded(*composite);
    ASSERT_EQ(recorded.m_Count, 3u);
    EXPECT_EQ(recorded.m_Layout.m_Count, 3u);
    // The first part takes slots 0 and 1, so the second gets slot 2. Its start of 5 vertices
    // becomes 5 * 12 = 60 bytes.
    EXPECT_EQ(recorded.m_Buffers[2].m_Slot, 2u);
    EXPECT_EQ(recorded.m_Buffers[2].m_Buffer, 1234u);
    EXPECT_EQ(recorded.m_Buffers[2].m_Offset, 60u);
    EXPECT_FALSE(vCompositeVertexStream::CreateInstance(4, nullptr));
}

TEST(vCustomVertexStream, SetsTheValuesOfItsSlots) {
    const ONK::vRefPtr<vCustomVertexStream> stream = new vCustomVertexStream;
    stream->Create(4, vVertexDeclaration::CreateInstance(kTwoStreams));
    stream->AddBuffer(7, 0);
    stream->AddBuffer(8, 20);
    stream->AddOffset(1, 16);
    // The repeated call shows that an offset is set, not summed: it stays 16. Slot 8 has no buffer
    // here, and the calls for it change nothing that is recorded.
    stream->AddOffset(1, 16);
    stream->AddOffset(8, 1);
    stream->AddStride(8, 1);
    const Recorded recorded(*stream);
    ASSERT_EQ(recorded.m_Count, 2u);
    // Buffer 7 was added with stride 0 and gets the 12 bytes of its declared Float3; the 20 given
    // for buffer 8 overrides the declared 8.
    EXPECT_EQ(recorded.m_Buffers[0].m_Stride, 12u);
    EXPECT_EQ(recorded.m_Buffers[1].m_Offset, 16u);
    EXPECT_EQ(recorded.m_Buffers[1].m_Stride, 20u);
}
