/*
 * Drives buffers through their handles: creation, partial writes, clearing, resizing, handing over
 * memory, use from several threads and reading back. MakeBuffer creates one from bytes, Update
 * supplies the arguments that don't matter here, and GetBytes copies the contents out, so that
 * tests can compare a whole buffer and also notice bytes that should have stayed.
 */
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vTextureOperations.h>
#include <Anvil/vxRenderBatch.h>
#include <gtest/gtest.h>

#include <cstring>
#include <limits>
#include <set>
#include <thread>

namespace {

// Makes offset + size wrap around: 1 + kHuge is 0, which a plain comparison of the sum with the
// buffer size would let through.
constexpr uint64_t kHuge = std::numeric_limits<uint64_t>::max();

// The bytes are often a temporary that dies right after the call, so the tests rely on the buffer
// having its own copy.
uint32_t MakeBuffer(const std::vector<uint8_t>& bytes) {
    vBuffer::Desc desc;
    desc.m_Size = desc.m_DataSize = bytes.size();
    desc.m_Data = bytes.data();
    uint32_t handle = 0;
    EXPECT_TRUE(vGraphicsCore::CreateBuffer(nullptr, desc, handle));
    return handle;
}

std::vector<uint8_t> GetBytes(uint32_t handle) {
    const uint8_t* data = vGraphicsCore::GetBufferData(handle);
    return {data, data + vGraphicsCore::GetBufferSize(handle)};
}

// With memory kind 0 the data stays the caller's, so literals and local variables will do. Kinds 1
// and 2 give the block away.
bool Update(uint32_t handle, const void* data, uint64_t offset, uint64_t size, uint32_t memoryKind = 0) {
    return vGraphicsCore::UpdateBuffer(nullptr, handle, data, offset, size, memoryKind, 0, 0, 0xFFFFFFFF);
}

}  // namespace

TEST(vGraphicsCoreBuffers, RefusesWhatLiesOutsideTheBuffer) {
    const std::vector<uint8_t> bytes = {1, 2, 3, 4};
    const uint32_t buffer = MakeBuffer(bytes);
    // Against 4 bytes: one too long, one starting at the end, an empty one starting past the end,
    // and three with huge numbers.
    const std::pair<uint64_t, uint64_t> ranges[] = {{0, 5},     {4, 1},     {5, 0},
                                                    {1, kHuge}, {kHuge, 2}, {kHuge, kHuge}};
    for (const auto& [offset, size] : ranges) {
        EXPECT_FALSE(Update(buffer, bytes.data(), offset, size)) << offset << ' ' << size;
        EXPECT_FALSE(
            vGraphicsCore::UpdateBuffer(nullptr, buffer, std::make_shared<int>(), offset, size, 0, 0, 0));
        EXPECT_EQ(vGraphicsCore::MapBufferSync_DEPRECATED(buffer, 0, offset, size), nullptr);
        EXPECT_FALSE(vTextureOperations::ClearBuffer(buffer, offset, size, 0));
    }
    // A refusal must not write even the part that would have fitted.
    EXPECT_EQ(GetBytes(buffer), bytes);
    EXPECT_FALSE(Update(0, bytes.data(), 0, 1));
    EXPECT_FALSE(Update(buffer, nullptr, 0, 1));

    vBuffer::Desc tooMuchData;
    tooMuchData.m_Size = 3;
    tooMuchData.m_Data = bytes.data();
    tooMuchData.m_DataSize = 4;
    // Any value but 0 will do; it shows that a failed creation resets the handle.
    uint32_t handle = 7;
    EXPECT_FALSE(vGraphicsCore::CreateBuffer(nullptr, tooMuchData, handle));
    EXPECT_EQ(handle, 0u);
}

TEST(vGraphicsCoreBuffers, KeepsWhatWasWritten) {
    const uint32_t buffer = MakeBuffer({1, 2, 3, 4, 5, 6});
    EXPECT_TRUE(Update(buffer, "ab", 1, 2));
    // The pattern is laid down lowest byte first from the offset on, whatever its alignment. Three
    // bytes take 0A, 0B and 0C; 0D is cut off.
    EXPECT_TRUE(vTextureOperations::ClearBuffer(buffer, 3, 3, 0x0D0C0B0A));
    EXPECT_EQ(GetBytes(buffer), (std::vector<uint8_t>{1, 'a', 'b', 0x0A, 0x0B, 0x0C}));

    EXPECT_TRUE(vGraphicsCore::ResizeBuffer(buffer, "xyz", 3));
    EXPECT_EQ(GetBytes(buffer), (std::vector<uint8_t>{'x', 'y', 'z'}));
    // Without data the new contents are zeros; the old 'x' and 'y' must not remain.
    EXPECT_TRUE(vGraphicsCore::ResizeBuffer(buffer, nullptr, 2));
    EXPECT_EQ(GetBytes(buffer), (std::vector<uint8_t>{0, 0}));
}

TEST(vGraphicsCoreBuffers, IsClearedWhereverItHasChanged) {
    constexpr uint32_t size = 200'000;
    const uint32_t buffer = MakeBuffer(std::vector<uint8_t>(size, 1));
    // Each value comes twice, so that a buffer is also cleared to what it was last cleared to. If
    // that were skipped as already done, the bytes changed at the end of the previous round would
    // survive.
    for (const uint8_t value : {0, 0, 7, 7}) {
        // The multiplication repeats the byte four times: 7 becomes 0x07070707.
        EXPECT_TRUE(vTextureOperations::ClearBuffer(buffer, 0, size, value * 0x01010101u));
        EXPECT_EQ(GetBytes(buffer), std::vector<uint8_t>(size, value));
        // One change in the middle and one in the last four bytes, made by an update and by a
        // partial clear, as both have to be noticed.
        EXPECT_TRUE(Update(buffer, "ab", size / 2, 2));
        EXPECT_TRUE(vTextureOperations::ClearBuffer(buffer, size - 4, 4, 9));
    }
}

// The leak checker of the sanitizer build sees a block that isn't freed.
TEST(vGraphicsCoreBuffers, TakesOverBlocksAlsoWhenItRefusesThem) {
    const uint32_t buffer = MakeBuffer({0, 0});
    // The second round uses the invalid handle 0. Its updates fail, yet the blocks are given away
    // all the same, so the test must not free them.
    for (const uint32_t handle : {buffer, 0u}) {
        void* own = ONK::DefaultAllocator::Allocate(2, 16);
        std::memcpy(own, "ab", 2);
        EXPECT_EQ(Update(handle, own, 0, 2, 1), handle != 0);
        // Kind 2 goes with memory from AllocateResourceMemory, kind 1 with the default allocator.
        // The pairs must match, because the receiver frees the block.
        void* resource = vGraphicsCore::AllocateResourceMemory(nullptr, 1, 16);
        std::memcpy(resource, "c", 1);
        EXPECT_EQ(Update(handle, resource, 1, 1, 2), handle != 0);
    }
    EXPECT_EQ(GetBytes(buffer), (std::vector<uint8_t>{'a', 'c'}));
}

TEST(vGraphicsCoreBuffers, WorkersCreateUpdateAndDeleteAtOnce) {
    constexpr uint32_t kRounds = 500;
    const uint32_t shared = MakeBuffer(std::vector<uint8_t>(4, 0));
    // Sized before the threads start. A worker appends to its own inner vector, so no lock is
    // needed.
    std::vector<std::vector<uint32_t>> handles(4);
    std::vector<std::thread> workers;
    for (uint32_t worker = 0; worker < handles.size(); ++worker) {
        workers.emplace_back([&, worker] {
            for (uint32_t round = 0; round < kRounds; ++round) {
                const uint32_t buffer = MakeBuffer({static_cast<uint8_t>(worker)});
                handles[worker].push_back(buffer);
                EXPECT_EQ(*vGraphicsCore::GetBufferData(buffer), worker);
                // Writes the lowest byte of the number on a little-endian machine, at an offset
                // that belongs to this worker alone.
                EXPECT_TRUE(Update(shared, &worker, worker, 1));
                vGraphicsCore::DeleteBuffer(nullptr, buffer);
                // Other workers are creating buffers meanwhile. If handles were reused, this
                // second deletion could hit one of theirs.
                vGraphicsCore::DeleteBuffer(nullptr, buffer);
            }
        });
    }
    // The handles and the shared buffer may be read only once the workers have finished.
    for (std::thread& worker : workers) {
        worker.join();
    }
    EXPECT_EQ(GetBytes(shared), (std::vector<uint8_t>{0, 1, 2, 3}));
    std::set<uint32_t> distinct = {shared};
    for (const auto& made : handles) {
        distinct.insert(made.begin(), made.end());
    }
    // 4 workers times 500 rounds plus the shared buffer: 2001 handles without a repetition.
    EXPECT_EQ(distinct.size(), handles.size() * kRounds + 1);
    EXPECT_FALSE(distinct.contains(0));
}

TEST(vGraphicsCoreBuffers, ReadBackRunsWithTheBatch) {
    const uint32_t buffer = MakeBuffer({1, 2, 3, 4});
    std::vector<std::vector<uint8_t>> results;
    const vReadBackCallback callback{[&](const void* data, uint64_t size) {
                                         const auto* bytes = static_cast<const uint8_t*>(data);
                                         results.emplace_back(bytes, bytes + size);
                                         // Deleting from inside the callback must work, and it
                                         // takes the buffer away before the second request runs.
                                         vGraphicsCore::DeleteBuffer(nullptr, buffer);
                                     },
                                     nullptr};
    vxRenderBatch batch;
    ONK::vUInt128 number{0, kHuge};
    vGraphicsCore::ReadBack(batch, number, {buffer, 1, 2}, callback);
    vGraphicsCore::ReadBack(batch, number, {buffer, 0, 4}, callback);
    // Counts once per request, across the 64-bit border: {0, kHuge} becomes {1, 0}, then {1, 1}.
    EXPECT_EQ(number, (ONK::vUInt128{1, 1}));
    // Recording alone calls nobody; the bytes are fetched when the batch is executed.
    EXPECT_TRUE(results.empty());

    batch.Execute();
    // The first callback deleted the buffer; the second is told all the same, so that nobody waits for ever.
    EXPECT_EQ(results, (std::vector<std::vector<uint8_t>>{{2, 3}, {}}));
    EXPECT_TRUE(batch.GetCommands().empty());
}
