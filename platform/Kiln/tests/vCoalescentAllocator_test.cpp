/*
 * Frees slots so that neighbours join, and checks where runs of several then land.
 */
#include <Kiln/vCoalescentAllocator.h>
#include <gtest/gtest.h>

TEST(vCoalescentAllocator, GivesTheLowestRunThatFits) {
    AllocInjection::vCoalescentAllocator slots;
    for (uint32_t i = 0; i < 6; ++i) {
        EXPECT_EQ(slots.Alloc(1), i);
    }
    slots.Free(1);
    slots.Free(3);
    slots.Free(3);
    EXPECT_EQ(slots.Alloc(2), 6u);
    slots.Free(2);
    EXPECT_EQ(slots.Alloc(2), 1u);
    EXPECT_EQ(slots.Alloc(1), 3u);
    slots.Free(5);
    // Gives back both slots of the run, 6 and 7.
    slots.Free(6);
    EXPECT_EQ(slots.Alloc(9), 5u);
}
