/*
 * Checks the world records, which are counted per key, and the aligned matrices that
 * vDirectWorldRecords hands out. Acquire() returns true when the key had no record yet and false
 * when it gives out an existing one.
 */
#include "scene/vDirectWorldRecord.h"

#include <gtest/gtest.h>

namespace {

TEST(vDirectWorldRecords, LiveAsLongAsANodeHoldsThem) {
    vDirectWorldRecords records;
    vDirectWorldRecord* first = nullptr;
    vDirectWorldRecord* second = nullptr;
    const uint64_t key = vDirectWorldRecords::MakeKey(7, 0);
    EXPECT_TRUE(records.Acquire(key, first));
    EXPECT_FALSE(records.Acquire(key, second));
    EXPECT_EQ(first, second);
    EXPECT_TRUE(records.Acquire(vDirectWorldRecords::MakeKey(7, 1), second));
    EXPECT_NE(first, second);
    // The key was acquired twice, so one release leaves its record in place. ReleaseLater() gives
    // up the second hold, but the record goes only with ReleasePending().
    records.Release(key);
    EXPECT_EQ(records.GetCount(), 2u);
    records.ReleaseLater(key);
    EXPECT_EQ(records.GetCount(), 2u);
    records.ReleasePending();
    EXPECT_EQ(records.GetCount(), 1u);
}

TEST(vDirectWorldRecords, MatricesAreAlignedAndUsedAgain) {
    double* const first = vDirectWorldRecords::AllocateMatrix();
    double* const second = vDirectWorldRecords::AllocateMatrix();
    EXPECT_EQ(reinterpret_cast<uintptr_t>(first) % 32, 0u);
    // Sixteen doubles make a 4x4 matrix, so the two blocks don't overlap.
    EXPECT_GE(std::abs(second - first), 16);
    vDirectWorldRecords::FreeMatrix(first);
    EXPECT_EQ(vDirectWorldRecords::AllocateMatrix(), first);
    vDirectWorldRecords::FreeMatrix(first);
    vDirectWorldRecords::FreeMatrix(second);
}

}  // namespace
