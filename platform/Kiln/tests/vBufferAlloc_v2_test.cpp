/*
 * Tests an allocator that places chunks in shared buffers, by writing patterns into them and
 * reading the bytes back through vGraphicsCore. A chunk is known by its handle, and the hint given
 * to Alloc decides which chunks may share a buffer. Defragment moves chunks while their handles
 * stay valid, so buffer and offset are asked of the handle each time instead of being remembered.
 * Buffers that it has replaced are handed to the caller for deletion.
 */
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vBufferAlloc_v2.h>
#include <gtest/gtest.h>

#include <cstring>
#include <latch>
#include <map>
#include <optional>
#include <random>
#include <thread>
#include <vector>

namespace {

// The limit is 16 times the chunk size, and a single chunk may be as large as the limit itself.
constexpr std::uint32_t kChunkSize = 0x10000;
constexpr std::uint32_t kLimit = 0x100000;

// A chunk filled with bytes that only it has.
struct Filled {
    // A copy of the handle, which ends together with the others when the chunk is freed through
    // one of them.
    vBufferChunk::handle m_Chunk;
    std::uint64_t m_Size;
    std::uint8_t m_Seed;
};

// Bytes wrap at 256: seed 250 gives 250, 1, 8. Patterns of two different seeds differ at every
// position, and a copy shifted by one byte doesn't match either.
std::vector<std::uint8_t> MakeBytes(const Filled& filled) {
    std::vector<std::uint8_t> bytes(filled.m_Size);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        bytes[i] = static_cast<std::uint8_t>(filled.m_Seed + i * 7);
    }
    return bytes;
}

// Gives nothing if either the allocation or the upload fails. The place in info is used at once
// and then dropped, as the chunk may move later.
std::optional<Filled> AllocFilled(vBufferAlloc_v2& allocator, std::uint16_t hint, std::uint64_t size,
                                  std::uint8_t seed) {
    vBufferChunk::info info;
    const Filled filled{allocator.Alloc(hint, size, info), size, seed};
    if (!filled.m_Chunk || !vGraphicsCore::UpdateBuffer(nullptr, info.m_Buffer, MakeBytes(filled).data(),
                                                        info.m_Offset, size, 0, 0, 0, 0xFFFFFFFF)) {
        return std::nullopt;
    }
    return filled;
}

bool IsIntact(const Filled& filled) {
    // The handle is asked for the current place, so this also holds after a move. A buffer without
    // data or a changed size counts as damage, and both are ruled out before the bytes are
    // compared.
    const std::uint8_t* data = vGraphicsCore::GetBufferData(filled.m_Chunk.GetBuffer());
    return data && filled.m_Chunk.GetSize() == filled.m_Size &&
           std::memcmp(data + filled.m_Chunk.GetOffset(), MakeBytes(filled).data(), filled.m_Size) == 0;
}

// The attributes must fit into the array of the Desc. Callers put the returned pointer into a
// vRefPtr.
vVertexDeclaration* CreateDeclaration(std::initializer_list<vVertexDeclaration::Attribute> attributes) {
    vVertexDeclaration::Desc desc;
    for (const auto& attribute : attributes) {
        desc.m_Attributes[desc.m_Count++] = attribute;
    }
    return vVertexDeclaration::CreateInstance(desc);
}

}  // namespace

TEST(vBufferAlloc_v2, KeepsBytesAndAlignmentThroughFragmentation) {
    vBufferAlloc_v2 allocator(0, kChunkSize, kLimit);
    const ONK::vRefPtr<vVertexDeclaration> wide =
        CreateDeclaration({{"_SBPosition", vAttribFormat::Float3, 0, 0},
                           {"_SBNormal", vAttribFormat::Float3, 0, 12},
                           {"_SBTexCoord0", vAttribFormat::Float2, 1, 0}});
    const ONK::vRefPtr<vVertexDeclaration> narrow =
        CreateDeclaration({{"_SBPosition", vAttribFormat::Float3, 0, 0}});
    std::uint16_t wideHint = 0;
    std::uint16_t narrowHint = 0;
    allocator.GetInterleavedDeclaration(wide.Get(), wideHint);
    allocator.GetInterleavedDeclaration(narrow.Get(), narrowHint);
    // Both streams together, one each, and the narrow vertex.
    const std::map<std::uint16_t, std::uint32_t> vertexSizes = {{wideHint, 32},
                                                                {std::uint16_t(wideHint + 1), 24},
                                                                {std::uint16_t(wideHint + 2), 8},
                                                                {std::uint16_t(narrowHint + 1), 12}};
    // Equal hints would fall together in the map, so four entries prove that the layouts' hints
    // don't overlap.
    ASSERT_EQ(vertexSizes.size(), 4u);

    std::mt19937 random(1);
    std::vector<Filled> chunks;
    // An ASSERT in here leaves just the lambda, which is why the calls are wrapped in
    // ASSERT_NO_FATAL_FAILURE.
    const auto check = [&] {
        std::map<std::uint32_t, std::uint16_t> hintOfBuffer;
        std::map<std::uint32_t, std::map<std::uint64_t, std::uint64_t>> ranges;
        std::uint64_t used = 0;
        for (const Filled& filled : chunks) {
            const vBufferChunk::handle& chunk = filled.m_Chunk;
            ASSERT_TRUE(IsIntact(filled));
            // A chunk has to begin at a whole vertex of its layout: for 12 bytes a vertex, offset
            // 24 will do, but 32 won't.
            ASSERT_EQ(chunk.GetOffset() % vertexSizes.at(chunk.GetHint()), 0u);
            // emplace keeps the entry that is already there, so the first chunk seen in a buffer
            // sets the hint that the others there must have.
            ASSERT_EQ(hintOfBuffer.emplace(chunk.GetBuffer(), chunk.GetHint()).first->second,
                      chunk.GetHint());
            ranges[chunk.GetBuffer()][chunk.GetOffset()] = chunk.GetSize();
            used += chunk.GetSize();
        }
        // The inner map is sorted by offset, so comparing each chunk with the end of the one
        // before finds any overlap. Gaps are allowed.
        for (const auto& [buffer, chunksOfBuffer] : ranges) {
            std::uint64_t end = 0;
            for (const auto& [offset, size] : chunksOfBuffer) {
                ASSERT_GE(offset, end);
                end = offset + size;
            }
            ASSERT_LE(end, vGraphicsCore::GetBufferSize(buffer));
        }
        ASSERT_EQ(allocator.GetUsedSize(), used);
        ASSERT_GE(allocator.GetAllocatedSize(), used);
    };

    for (int round = 0; round < 6; ++round) {
        for (int i = 0; i < 1500; ++i) {
            const auto& [hint, vertexSize] = *std::next(vertexSizes.begin(), random() % vertexSizes.size());
            // From 1 to 90 whole vertices, which makes 8 to 2880 bytes depending on the layout.
            const auto filled = AllocFilled(allocator, hint, std::uint64_t{vertexSize} * (1 + random() % 90),
                                            static_cast<std::uint8_t>(random()));
            ASSERT_TRUE(filled);
            chunks.push_back(*filled);
        }
        // Shuffling first makes the chunks taken from the back a random choice, which leaves holes
        // all over the buffers. Of 1500 chunks 375 stay; the next round adds 1500 to these and
        // keeps 468 of 1875.
        std::shuffle(chunks.begin(), chunks.end(), random);
        for (std::size_t kept = chunks.size() / 4; chunks.size() > kept; chunks.pop_back()) {
            allocator.Free(chunks.back().m_Chunk);
        }
        ASSERT_NO_FATAL_FAILURE(check());

        const float fragmentation = allocator.GetFragmentation();
        const std::uint64_t allocated = allocator.GetAllocatedSize();
        EXPECT_GT(fragmentation, 0);
        const std::uint32_t replaced = allocator.Defragment();
        EXPECT_GT(replaced, 0u);
        EXPECT_LT(allocator.GetFragmentation(), fragmentation);
        EXPECT_LT(allocator.GetAllocatedSize(), allocated);
        // With nothing freed in between, a second run finds nothing left to move.
        EXPECT_EQ(allocator.Defragment(), 0u);
        // The list is handed over once, and the caller then has to delete the buffers. Doing so
        // before the next check means that the handles must already lead to the new ones.
        const std::vector<std::uint32_t> old = allocator.GetBuffersToFree();
        EXPECT_EQ(old.size(), replaced);
        EXPECT_TRUE(allocator.GetBuffersToFree().empty());
        vGraphicsCore::DeleteBuffers(nullptr, old);
        ASSERT_NO_FATAL_FAILURE(check());
    }

    for (const Filled& filled : chunks) {
        allocator.Free(filled.m_Chunk);
    }
    // Free may keep some empty buffers for later use; Defragment gives up these too, so the
    // allocated size comes down to zero.
    allocator.Defragment();
    EXPECT_EQ(allocator.GetUsedSize(), 0u);
    EXPECT_EQ(allocator.GetAllocatedSize(), 0u);
}

TEST(vBufferAlloc_v2, IgnoresHandlesOfEndedChunks) {
    vBufferChunk::info info;
    // Held by pointer, so that it can end before the handles it gave out.
    auto first = std::make_unique<vBufferAlloc_v2>(1, kChunkSize, kLimit);
    vBufferAlloc_v2 second(1, kChunkSize, kLimit);

    const vBufferChunk::handle freed = first->Alloc(3, 100, info);
    const vBufferChunk::handle copy = freed;
    EXPECT_EQ(copy.GetBuffer(), info.m_Buffer);
    EXPECT_EQ(copy.GetHint(), 3);
    first->Free(freed);
    EXPECT_FALSE(copy);
    const vBufferChunk::handle successor = first->Alloc(3, 100, info);
    // This handle's chunk has already ended, so freeing it again must not touch the successor,
    // even if that took over the same room.
    first->Free(copy);
    EXPECT_TRUE(successor);
    // The second allocator gets a chunk of equal hint and size, yet a handle of the first one must
    // have no effect in it or on its owner.
    second.Alloc(3, 100, info);
    second.Free(successor);
    EXPECT_TRUE(successor);

    first.reset();
    // Handles outlive their allocator: they turn empty and answer 0 instead of reaching into its
    // memory.
    EXPECT_FALSE(successor);
    EXPECT_EQ(successor.GetBuffer(), 0u);
    EXPECT_EQ(successor.GetSize(), 0u);
    // The new allocator uses the memory of the old one's chunks again.
    vBufferAlloc_v2 third(1, kChunkSize, kLimit);
    const vBufferChunk::handle other = third.Alloc(3, 50, info);
    third.Free(successor);
    third.Free(nullptr);
    EXPECT_EQ(other.GetSize(), 50u);
    EXPECT_EQ(successor.GetOffset(), 0u);
}

TEST(vBufferAlloc_v2, ServesEverySizeUpToTheLimit) {
    vBufferAlloc_v2 allocator(1, kChunkSize, kLimit);
    vBufferChunk::info info;
    // Sizes of zero and above the limit are refused with an empty handle, and info names no
    // buffer.
    EXPECT_FALSE(allocator.Alloc(0, 0, info));
    EXPECT_FALSE(allocator.Alloc(0, kLimit + 1, info));
    EXPECT_FALSE(allocator.Alloc(0, std::uint64_t{1} << 40, info));
    EXPECT_EQ(info.m_Buffer, 0u);

    const vBufferChunk::handle whole = allocator.Alloc(0, kLimit, info);
    EXPECT_EQ(vGraphicsCore::GetBufferSize(whole.GetBuffer()), kLimit);
    // An equal chunk needs no further room, also from another thread.
    allocator.Free(whole);
    // Joined at once, so info is not shared between running threads. The allocated size stays that
    // of one buffer, as the freed one is used again.
    std::thread([&] { EXPECT_TRUE(allocator.Alloc(0, kLimit, info)); }).join();
    EXPECT_EQ(allocator.GetAllocatedSize(), kLimit);
}

TEST(vBufferAlloc_v2, KeepsFreedRoomWhileInUse) {
    vBufferAlloc_v2 allocator(1, kChunkSize, kLimit);
    vBufferChunk::info before;
    vBufferChunk::info during;
    vBufferChunk::info after;
    const vBufferChunk::handle chunk = allocator.Alloc(0, kChunkSize, before);

    // While a use is held, Free ends the handle at once but holds back the room, so the next chunk
    // of this size must go to another buffer.
    allocator.AddUse();
    allocator.Free(chunk);
    EXPECT_FALSE(chunk);
    allocator.Alloc(0, kChunkSize, during);
    EXPECT_NE(during.m_Buffer, before.m_Buffer);
    // Somebody else's use also stops the moving.
    allocator.AddUse();
    allocator.CommitFreedChunks();
    EXPECT_EQ(allocator.Defragment(), 0u);
    // One use is left, the test's own. CommitFreedChunks can now release the room although that
    // use still lasts, and the next chunk gets the first buffer again.
    allocator.ReleaseUse();
    allocator.CommitFreedChunks();
    allocator.Alloc(0, kChunkSize, after);
    EXPECT_EQ(after.m_Buffer, before.m_Buffer);
    allocator.ReleaseUse();
}

// As when a large document closes beside a small one.
TEST(vBufferAlloc_v2, KeepsOnlyAFewEmptyBuffers) {
    vBufferAlloc_v2 allocator(0, kChunkSize, kLimit);
    const auto kept = AllocFilled(allocator, 0, 100, 1);
    ASSERT_TRUE(kept);
    // Each chunk takes a full kChunkSize. Three emptied buffers are all kept for reuse; of forty,
    // some must go, until at most 8 * 0x10000 = 524288 bytes are left, including the buffer of the
    // small chunk.
    for (const auto& [count, isKept] : {std::pair(3, true), std::pair(40, false)}) {
        std::vector<vBufferChunk::handle> chunks(count);
        vBufferChunk::info info;
        for (vBufferChunk::handle& chunk : chunks) {
            chunk = allocator.Alloc(0, kChunkSize, info);
        }
        const std::uint64_t allocated = allocator.GetAllocatedSize();
        for (const vBufferChunk::handle& chunk : chunks) {
            allocator.Free(chunk);
        }
        EXPECT_EQ(allocator.GetAllocatedSize() == allocated, isKept);
        EXPECT_LE(allocator.GetAllocatedSize(), 8 * kChunkSize);
        EXPECT_TRUE(IsIntact(*kept));
    }
}

TEST(vBufferAlloc_v2, InterleavesMoreThanTwoStreams) {
    vBufferAlloc_v2 allocator(0, kChunkSize, kLimit);
    const auto create = [] {
        return ONK::vRefPtr<vVertexDeclaration>(
            CreateDeclaration({{"_SBPosition", vAttribFormat::Float3, 0, 0},
                               {"_SBTexCoord0", vAttribFormat::Float2, 2, 0},
                               {"_SBNormal", vAttribFormat::Float3, 1, 0}}));
    };
    std::uint16_t hint = 0;
    const vVertexDeclaration* layout = allocator.GetInterleavedDeclaration(create().Get(), hint);
    ASSERT_TRUE(layout);
    EXPECT_EQ(layout->GetStreamCount(), 1u);
    // Streams are joined by their number, not in the order of the list: position takes bytes 0 to
    // 11, the normal of stream 1 starts at 12, the coordinates of stream 2 at 24, and 32 is the
    // whole vertex.
    EXPECT_EQ(layout->GetVertexSize(0), 32u);
    EXPECT_EQ(layout->FindAttribute("_SBTexCoord0")->m_Offset, 24u);
    EXPECT_EQ(layout->FindAttribute("_SBNormal")->m_Offset, 12u);

    std::uint16_t secondHint = 99;
    // A new declaration with equal contents must find the existing layout and hint, so it is not
    // the object's address that counts.
    EXPECT_EQ(allocator.GetInterleavedDeclaration(create().Get(), secondHint), layout);
    EXPECT_EQ(secondHint, hint);
    EXPECT_EQ(allocator.GetNumLayouts(), 1u);
    EXPECT_FALSE(allocator.GetInterleavedDeclaration(nullptr, hint));
}

TEST(vBufferAlloc_v2, ServesEightThreads) {
    vBufferAlloc_v2 allocator(0, kChunkSize, 0x1000000);
    std::atomic<int> damaged = 0;
    // Sized before the threads start, so their references stay valid. Each thread works on its own
    // list, and what they share is the allocator and the atomic counter.
    std::vector<std::vector<Filled>> chunksByThread(8);
    std::latch finished(8);  // a thread that ended before would leave its buffers to the next one
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; ++t) {
        threads.emplace_back([&, t] {
            std::mt19937 random(t);
            std::vector<Filled>& chunks = chunksByThread[t];
            for (int i = 0; i < 4000; ++i) {
                // Frees one in three times, and without exception above 100 chunks, so a thread
                // never holds more than 101.
                if (chunks.size() > 100 || (!chunks.empty() && random() % 3 == 0)) {
                    std::swap(chunks[random() % chunks.size()], chunks.back());
                    damaged += !IsIntact(chunks.back());
                    allocator.Free(chunks.back().m_Chunk);
                    chunks.pop_back();
                } else if (const auto filled =
                               AllocFilled(allocator, static_cast<std::uint16_t>(random() % 3),
                                           4 * (1 + random() % 60), static_cast<std::uint8_t>(t * 31 + i))) {
                    chunks.push_back(*filled);
                } else {
                    ++damaged;
                }
                // Staggers the uses between threads: thread 3 takes one at steps 3, 503 and so on
                // up to 3503, while others may be allocating and freeing.
                if (i % 500 == t) {
                    allocator.AddUse();
                    allocator.ReleaseUse();
                }
            }
            finished.arrive_and_wait();
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // The threads' chunks lie in different buffers, which only this thread still works on.
    EXPECT_GT(allocator.Defragment(), 0u);
    for (const std::vector<Filled>& chunks : chunksByThread) {
        for (const Filled& filled : chunks) {
            damaged += !IsIntact(filled);
            allocator.Free(filled.m_Chunk);
            // A handle that is still valid after Free counts as damage too, as did failed
            // allocations and changed bytes before.
            damaged += static_cast<bool>(filled.m_Chunk);
        }
    }
    EXPECT_EQ(damaged, 0);
    EXPECT_EQ(allocator.GetUsedSize(), 0u);
    EXPECT_EQ(allocator.GetFragmentation(), 0);
}
