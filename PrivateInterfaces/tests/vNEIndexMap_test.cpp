/*
 * Tests the index map's two halves together: the dense entry vector, whose order is visible in
 * iteration, and the bucket chains that find follows. Growing, erasing, copying and moving each
 * shift entries or relink chains, so the tests look keys up again afterwards. One test compares a
 * long run of changes with std::map.
 */
#include "vNEIndexMap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <vector>

namespace {

using Map = vNEIndexMap<int>;

// Gives the keys in storage order, not sorted, so that a comparison also shows which entry was
// moved where.
std::vector<uint64_t> GetKeys(const Map& map) {
    std::vector<uint64_t> keys;
    for (const Map::Entry& entry : map)
        keys.push_back(entry.m_Key);
    return keys;
}

TEST(vNEIndexMap, TheFifthKeyDoublesTheBuckets) {
    Map map;
    for (int i = 0; i < 4; ++i)
        EXPECT_TRUE(map.Insert(i * 4, i).second);
    EXPECT_EQ(map.GetBucketCount(), 4u);
    // The key is found before the size is checked, so a full map doesn't grow for it. The loop
    // below also shows that key 8 kept its value 2 instead of 99.
    EXPECT_FALSE(map.Insert(8, 99).second);
    EXPECT_EQ(map.GetBucketCount(), 4u);

    // Its low half is 0, like that of the first key, so the map has to compare all 64 bits.
    const auto [fifth, inserted] = map.Insert(uint64_t(1) << 32, 4);
    EXPECT_TRUE(inserted);
    EXPECT_EQ(fifth, map.begin() + 4);
    EXPECT_EQ(map.GetBucketCount(), 8u);
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(map.find(i * 4)->m_Value, i);
    EXPECT_EQ(map.find(16), map.end());
}

TEST(vNEIndexMap, ErasingKeepsTheChains) {
    // 0, 1, 2 share a bucket at 4 buckets; 3 has one of its own.
    const struct {
        uint64_t m_Erased;
        // Keys in storage order after the erasure. They go in as 0, 1, 3, 2, so erasing 0 moves
        // the last entry, 2, to the front: 2, 1, 3. Erasing 2 itself moves nothing.
        std::vector<uint64_t> m_Left;
    } cases[] = {{0, {2, 1, 3}}, {1, {0, 2, 3}}, {3, {0, 1, 2}}, {2, {0, 1, 3}}};
    for (const auto& c : cases) {
        Map map;
        for (const uint64_t key : {0, 1, 3, 2})
            map.Insert(key, int(key) * 10);
        const size_t place = map.find(c.m_Erased) - map.begin();
        EXPECT_EQ(map.Erase(map.find(c.m_Erased)), map.begin() + place);
        EXPECT_EQ(map.find(c.m_Erased), map.end());
        // The key is gone, so find gives end(), and erasing that must change nothing.
        map.Erase(map.find(c.m_Erased));
        EXPECT_EQ(GetKeys(map), c.m_Left);
        for (const uint64_t key : c.m_Left)
            EXPECT_EQ(map.find(key)->m_Value, int(key) * 10) << c.m_Erased;
    }
}

TEST(vNEIndexMap, KeysThatDifferInTheirHighHalfAloneAreSpread) {
    Map map;
    for (uint64_t i = 0; i < 1024; ++i)
        map.Insert(i << 32 | 7, 0);
    // Each used bucket has exactly one entry without a successor, so counting those counts used
    // buckets. 1024 entries fill 1024 buckets at most; more than half must be in use.
    const auto endsChain = [](const Map::Entry& entry) { return entry.m_Next == nullptr; };
    EXPECT_GT(std::ranges::count_if(map, endsChain), 512);
}

TEST(vNEIndexMap, AgreesWithAnOrderedMapOverManyChanges) {
    Map map;
    std::map<uint64_t, int> expected;
    // A fixed seed makes each run repeat the same changes.
    uint32_t random = 1;
    for (int i = 0; i < 20000; ++i) {
        random = random * 1664525 + 1013904223;
        // Two bits go to the high half and eight to the low one: 4 * 256 = 1024 possible keys, few
        // enough for 20000 steps to hit them again and again.
        const uint64_t key = (uint64_t(random >> 30) << 32) | ((random >> 20) & 255);
        if (const auto found = map.find(key); found != map.end() && i % 3 != 0) {
            map.Erase(found);
            expected.erase(key);
        } else {
            // Overwrites a key that is there, which Insert would not do.
            map.FindOrInsert(key).m_Value = i;
            expected[key] = i;
        }
    }
    ASSERT_EQ(map.size(), expected.size());
    // Copied before the reset: the lookups below work only if the copy's chains lead into its own
    // entries.
    const Map copy = map;
    map.Reset();
    EXPECT_TRUE(map.empty());
    EXPECT_EQ(map.GetBucketCount(), 4u);
    for (const auto& [key, value] : expected)
        EXPECT_EQ(copy.find(key)->m_Value, value);
}

// Values that can be moved but not copied must survive growth at the fifth and ninth key. Erasing
// the first of nine then puts the last, 8, in its place.
TEST(vNEIndexMap, HoldsOwners) {
    vNEIndexMap<std::unique_ptr<int>> map;
    for (int i = 0; i < 9; ++i)
        map.Insert(i, std::make_unique<int>(i));
    map.Erase(map.begin());
    auto moved = std::move(map);
    EXPECT_EQ(*moved.begin()->m_Value, 8);
    EXPECT_TRUE(map.empty());
}

}  // namespace
