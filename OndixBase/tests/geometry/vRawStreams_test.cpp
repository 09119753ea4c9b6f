/*
 * Raw host buffers are run through the index and vertex streams and through the manager's pending
 * lists, and the tests then read back the graphics storage that came of it. A host buffer can be
 * told to refuse its data, and it counts its finished updates. Storage is found through the
 * buffer's storage ID, where 0 means that there is none yet.
 */
#include <Anvil/vGraphicsCore.h>
#include <Arbor/RurRawBufferManager.h>
#include <Bedrock/KelReports.h>
#include <OndixBase/vRawIndexStream.h>
#include <OndixBase/vRawVertexStream.h>
#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "views/vNERawBufferUploads.h"

namespace {

class HostBuffer : public l_RurRawBuffer {
public:
    explicit HostBuffer(const std::vector<uint32_t>& values)
        : l_RurRawBuffer(RurRawBuffer::eIndexData, values) {}
    HRESULT GetData(uint64_t offset, void*& address) override {
        address = this;  // garbage that a failure leaves behind
        return m_IsReadable ? l_RurRawBuffer::GetData(offset, address) : E_FAIL;
    }
    HRESULT OnUpdateEnd() override {
        ++m_Updates;
        // Neither S_OK nor a failure, so the test of a later update can recognize this very result
        // when UpdateRawBufferStorage returns it.
        return S_FALSE;
    }

    bool m_IsReadable = true;
    // Atomic because the update may end on one of the 32 threads that prepare the shared buffer.
    std::atomic<int> m_Updates = 0;
};
using HostBufferRef = KelReference<HostBuffer>;

HostBufferRef MakeBuffer(const std::vector<uint32_t>& values) {
    // Adopt takes over the reference that a new object starts with and adds none; the reference
    // count checked at the end of the last test rests on this.
    return HostBufferRef::Adopt(new HostBuffer(values));
}

uint32_t GetFirstValue(l_RurRawBuffer& buffer) {
    return *reinterpret_cast<const uint32_t*>(vGraphicsCore::GetBufferData(buffer.GetStorageID()));
}

TEST(vRawStreams, ShareOneGPUBufferForEachRawBuffer) {
    HostBufferRef buffer = MakeBuffer({1, 2, 3});
    std::vector<ONK::vRefPtr<vRawIndexStream>> streams;
    for (int i = 0; i < 8; ++i) {
        streams.emplace_back(vRawIndexStream::CreateInstance());
        streams.back()->SetBufferToPrepare(buffer.Get());
    }
    // Must equal the number of threads started below: each waits until all 32 have arrived, and
    // with fewer threads they would wait forever.
    std::latch start(32);
    std::vector<std::jthread> threads;
    for (int i = 0; i < 32; ++i) {
        threads.emplace_back([&, i] {
            start.arrive_and_wait();
            // Four threads share each stream, for example 0, 8, 16 and 24 use stream 0. Calls on
            // one stream and calls on different streams of one buffer can therefore overlap.
            EXPECT_TRUE(streams[i % 8]->Prepare());
            vCommandData_IndexBuffer command;
            streams[i % 8]->Record(command);
            EXPECT_EQ(command.m_Buffer, buffer->GetStorageID());
            EXPECT_NE(command.m_Buffer, 0u);
        });
    }
    // Destroying the jthreads joins them, so the counter is read after the last Prepare.
    threads.clear();
    EXPECT_EQ(buffer->m_Updates, 1);
    EXPECT_EQ(static_cast<const uint32_t*>(streams[0]->GetDataReader()->Read())[2], 3u);

    // It ends with the last stream.
    const uint32_t storage = buffer->GetStorageID();
    // The ID had to be copied first, since from here on only the streams keep the buffer alive.
    buffer = {};
    EXPECT_EQ(vGraphicsCore::GetBufferSize(storage), 12u);
    streams.clear();
    EXPECT_EQ(vGraphicsCore::GetBufferSize(storage), 0u);
}

TEST(vRawStreams, UnreadableDataComeWithALaterUpdate) {
    const HostBufferRef buffer = MakeBuffer({5});
    const HostBufferRef empty = MakeBuffer({});
    buffer->m_IsReadable = false;
    CreateRawBufferStorage(*buffer);
    EXPECT_EQ(buffer->GetStorageID(), 0u);
    const ONK::vRefPtr<vRawVertexStream> stream = vRawVertexStream::CreateInstance();
    stream->AddBufferToPrepare(3, buffer.Get());
    stream->AddBufferToPrepare(4, empty.Get());
    stream->AddBufferToPrepare(8, buffer.Get());
    // Neither unreadable nor empty data makes Prepare fail: the unreadable buffer gets storage
    // that reads 0, the empty one gets none.
    EXPECT_TRUE(stream->Prepare());
    EXPECT_EQ(GetFirstValue(*buffer), 0u);
    EXPECT_EQ(empty->GetStorageID(), 0u);
    buffer->m_IsReadable = true;
    EXPECT_EQ(UpdateRawBufferStorage(*buffer), S_FALSE);
    EXPECT_EQ(GetFirstValue(*buffer), 5u);
}

TEST(vNERawBufferUploads, DrainsWhatWasQueuedBeforeTheLastDrain) {
    RurRawBufferManager manager;
    const HostBufferRef own = MakeBuffer({1});
    const HostBufferRef blob = MakeBuffer({2});
    blob->m_Usage = l_RurRawBuffer::eSharedBlob;
    for (const uint32_t list : {RurRawBufferManager::eCreations, RurRawBufferManager::eUpdates}) {
        manager.Push(list, own.Get());
        // A null entry costs a single report and must not stop the blob queued behind it.
        manager.Push(list, nullptr);
        manager.Push(list, blob.Get());
    }
    _CreatePendingRawBuffers(manager);
    // The first drain leaves the entries for the next one, so there is no storage yet.
    EXPECT_EQ(own->GetStorageID(), 0u);
    KelReports::Clear();
    _CreatePendingRawBuffers(manager);
    EXPECT_EQ(GetFirstValue(*own), 1u);
    EXPECT_EQ(GetFirstValue(*blob), 2u);
    ASSERT_EQ(KelReports::GetAll().size(), 1u);
    EXPECT_EQ(KelReports::GetAll()[0].text, "(l_RurRawBuffer*)iBufferToCreate.Ptr()");

    for (const HostBufferRef* buffer : {&own, &blob}) {
        *static_cast<uint32_t*>((*buffer)->GetDataBlob().get()) = 9;
    }
    _UpdatePendingRawBuffers(manager);
    _UpdatePendingRawBuffers(manager);
    EXPECT_EQ(GetFirstValue(*own), 9u);
    EXPECT_EQ(GetFirstValue(*blob), 9u);
    // Only the reference of this test is left.
    EXPECT_EQ(own->AddRef(), 2);
    // Undoes the AddRef of the check above, which gave 1 + 1 = 2 because the manager had let go of
    // the buffer.
    own->Release();
    EXPECT_EQ(manager.busy, 0);
}

}  // namespace
