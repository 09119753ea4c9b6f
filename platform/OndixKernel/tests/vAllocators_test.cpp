/*
 * Tests aligned allocation, the frame allocator and the SIMD array by writing into the memory they
 * return and checking addresses, contents and sizes.
 */
#include <OndixKernel/vAllocators.h>
#include <OndixKernel/vSIMDArray.h>
#include <gtest/gtest.h>

#include <cstring>

namespace {

bool IsAligned(const void* address, size_t alignment) {
    return reinterpret_cast<uintptr_t>(address) % alignment == 0;
}

TEST(vAllocators, EveryBlockEndsWithFree) {
    for (const size_t alignment : {1, 8, 16, 32, 4096}) {
        void* const block = ONK::DefaultAllocator::Allocate(100, alignment);
        EXPECT_TRUE(IsAligned(block, alignment));
        std::memset(block, 1, 100);
        // Ties the allocator to the C heap: its blocks must be acceptable to free at each of these
        // alignments.
        std::free(block);
    }
}

TEST(vFrameAllocator, ReusesItsPagesFrameAfterFrame) {
    ONK::detail::vFrameAllocatorImpl frame;
    std::vector<void*> firstFrame;
    for (int round = 0; round < 3; ++round) {
        std::vector<void*> blocks;
        for (size_t i = 0; i < 2000; ++i) {
            // Blocks 499, 999, 1499 and 1999 take 1000000 bytes, the others 0 to 1998, so small
            // and very large requests mix.
            const size_t size = i % 500 == 499 ? 1000000 : i;
            void* const block = frame.Alloc(size, i % 2 ? 1 : 64);
            std::memset(block, static_cast<int>(i), size);
            blocks.push_back(block);
            EXPECT_TRUE(IsAligned(block, i % 2 ? 1 : 64));
        }
        // Checked after all blocks are filled, so an overlap shows as a wrong last byte. Block 0
        // has size 0 and no last byte.
        for (size_t i = 1; i < 2000; ++i) {
            const size_t size = i % 500 == 499 ? 1000000 : i;
            EXPECT_EQ(static_cast<unsigned char*>(blocks[i])[size - 1], static_cast<unsigned char>(i));
        }
        if (round == 0) {
            firstFrame = blocks;
        }
        // After Reset the same requests must give the same addresses again.
        EXPECT_EQ(blocks, firstFrame);
        frame.Reset();
    }
}

TEST(vFrameAllocator, SizesBeyond32Bits) {
    ONK::detail::vFrameAllocatorImpl frame;
    // Cut to 32 bits this size would be 16, and the next block would land inside the big one.
    const size_t size = (size_t{1} << 32) + 16;
    auto* const big = static_cast<char*>(frame.Alloc(size, 32));
    auto* const next = static_cast<char*>(frame.Alloc(1, 1));
    EXPECT_TRUE(next >= big + size || next < big);
    // Rounding this up to 32 would wrap around: SIZE_MAX - 8 + 31 is 22. It has to throw instead
    // of returning a tiny block.
    EXPECT_THROW(frame.Alloc(SIZE_MAX - 8, 32), std::bad_alloc);
}

TEST(vFrameAllocator, HoldsAVector) {
    ONK::detail::vFrameAllocatorImpl frame;
    // The frame is declared before the vector and so outlives it.
    std::vector<int, ONK::vAlignedAllocatorWrapper<int, 32>> numbers(frame);
    for (int i = 0; i < 10000; ++i) {
        numbers.push_back(i);
        ASSERT_TRUE(IsAligned(numbers.data(), 32));
    }
    EXPECT_EQ(numbers[9999], 9999);
}

TEST(vSIMDArray, ReachesToTheNextGroupOfFour) {
    ONK::vSIMDArray<double> column;
    for (uint32_t i = 0; i < 101; ++i) {
        column.PushBack(i);
        ASSERT_TRUE(IsAligned(column.Data(), 32));
        // The size is i + 1 here: i = 3 gives 4, i = 4 gives 8.
        ASSERT_EQ(column.PaddedSize(), (i / 4 + 1) * 4);
        // Dirties the padding, so that the Resize below can't find zeros there by chance.
        std::fill(column.Data() + column.Size(), column.Data() + column.PaddedSize(), -1.0);
    }
    column.PopBack();
    column.Resize(103);
    EXPECT_EQ(column[99], 99.0);
    // Slot 100 held 100.0 before PopBack and the next two held -1, so Resize must clear what it
    // adds.
    EXPECT_EQ(column[100] + column[101] + column[102], 0.0);
}

}  // namespace
