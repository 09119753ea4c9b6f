/*
 * Checks that arena memory is aligned, stays intact and is reused after a reset, and that option
 * keys sort in a strict order.
 */
#include "drawing/vDirectPageArena.h"

#include <gtest/gtest.h>

#include <cstring>

#include "drawing/vNEOptionKey.h"

namespace {

TEST(vDirectPageArena, KeepsItsPagesOverAReset) {
    vDirectPageArena arena(8192);
    void* const first = arena.Allocate(5000);
    std::memset(first, 1, 5000);
    // 5000 and 4000 bytes exceed one page of 8192, so this needs a second page.
    EXPECT_NE(arena.Allocate(4000), first);
    EXPECT_EQ(arena.GetPageCount(), 2u);
    std::memset(arena.Allocate(20000), 2, 20000);  // larger than a page
    std::memset(arena.Allocate(10), 3, 10);
    EXPECT_EQ(static_cast<uint8_t*>(first)[4999], 1);
    const size_t pages = arena.GetPageCount();
    arena.Reset();
    EXPECT_EQ(arena.Allocate(1), first);
    // One byte is already taken, so an unrounded address would end in 1.
    EXPECT_EQ(reinterpret_cast<uintptr_t>(arena.Allocate(1)) % 16, 0u);
    EXPECT_EQ(arena.GetPageCount(), pages);
}

TEST(vNEOptionKey, IdsCompareUnsignedAndValuesSigned) {
    // Read as signed, 0xFFFFFFFF would be -1 and come first.
    const vNEOptionKey sorted[] = {{1, {-1}},   {1, {0}},       {1, {5}},
                                   {3, {1, 2}}, {3, {1, 2, 0}}, {0xFFFFFFFF, {}}};
    for (size_t i = 1; i < std::size(sorted); ++i) {
        EXPECT_LT(sorted[i - 1], sorted[i]) << i;
    }
}

}  // namespace
