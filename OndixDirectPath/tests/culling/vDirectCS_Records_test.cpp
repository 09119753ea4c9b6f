/*
 * Checks the tables that adding a node fills. A draw becomes an entry on the page of its filter
 * mask, the entry's chain pairs thresholds with records, and a record holds the order key and
 * matrix of one level. The tests add geometry made from groups and read these tables through
 * GetImpl(), also after rebuilding, updating and removing nodes.
 */
#include <limits>

#include "CullingFixture.h"
#include "Reports.h"

namespace {

constexpr float kAlways = std::numeric_limits<float>::max();

class vDirectCSRecords : public CullingFixture {
protected:
    // Both lists run in parallel: a key is drawn up to the threshold at the same position. kAlways
    // ends a chain that has no farthest distance.
    struct Chain {
        std::vector<float> m_Thresholds;
        std::vector<uint32_t> m_OrderKeys;
        bool operator==(const Chain&) const = default;
    };

    std::vector<Chain> GetChains(size_t pageIndex) const {
        std::vector<Chain> chains;
        for (const auto& entry : GetImpl().m_Pages[pageIndex]->m_Entries) {
            const auto thresholds = GetImpl().m_Chains.GetThresholds(entry.m_Chain);
            Chain& chain = chains.emplace_back();
            chain.m_Thresholds.assign(thresholds.begin(), thresholds.end());
            for (const uint32_t record : GetImpl().m_Chains.GetRecords(entry.m_Chain)) {
                chain.m_OrderKeys.push_back(GetImpl().m_Records[record].m_OrderKey);
            }
        }
        return chains;
    }
};

TEST_F(vDirectCSRecords, OnlyTheFirstDrawHasCoarserLevels) {
    const vDirectNode& node =
        Add({{.m_Mask = 6, .m_Entries = {2, 1}, .m_Sags = {10, 40}}, {.m_Mask = 8}, {.m_Mask = 1}}, 0, 3);
    // The finest level has 3 + 1 + 1 primitives. The group with mask 8 counts here, although 8 & 3
    // = 0 gives it no page.
    EXPECT_EQ(node.m_PrimitiveCount, 5u);
    ASSERT_EQ(GetImpl().m_Pages.size(), 2u);
    // The page gets what group and node have in common: 6 & 3 = 2.
    EXPECT_EQ(GetImpl().m_Pages[0]->m_Mask, 2u);
    // The coarser levels stand for the whole group. If the entry with key 10 led to them as well,
    // they would be drawn twice.
    EXPECT_EQ(GetChains(0),
              (std::vector<Chain>{
                  {{10, 40, kAlways}, {0, 51, 53}}, {{10, 40, kAlways}, {1, 51, 53}}, {{10}, {10}}}));
    EXPECT_EQ(GetChains(1), (std::vector<Chain>{{{kAlways}, {200}}}));
}

TEST_F(vDirectCSRecords, APrimitiveEndsBeforeALevelThatLacksIt) {
    const DirectGroup group = {.m_Entries = {2}, .m_Sags = {10, 40}};
    const auto geometry = MakeDirectGeometry(*m_Material, {&group, 1});
    // Leaves the last level one primitive. The second primitive has no counterpart there, so its
    // chain stops at 40 instead of going on to kAlways.
    geometry->SetLODPrimitiveCount(0, 1, 1);
    Add(geometry);
    EXPECT_EQ(GetChains(0)[1], (Chain{{10, 40}, {1, 51}}));

    const DirectGroup deep = {.m_Mask = 2, .m_Sags = std::vector<float>(20, 5.0f)};
    Add(MakeDirectGeometry(*m_Material, {&deep, 1}));
    // Twenty sags and the finest level would make 21, but a chain is cut at 16. The last one kept
    // gets no limit, so the part doesn't vanish in the distance.
    EXPECT_EQ(GetChains(1)[0].m_Thresholds.size(), 16u);
    EXPECT_EQ(GetChains(1)[0].m_Thresholds.back(), kAlways);
    EXPECT_TRUE(WasReported("levels of detail"));
}

TEST_F(vDirectCSRecords, RebuildingANodeUsesItsMemoryAgain) {
    const std::initializer_list<DirectGroup> groups = {{.m_Mask = 1, .m_Entries = {2}, .m_Sags = {10}},
                                                       {.m_Mask = 2}};
    vDirectNode& first = Add(groups);
    vDirectNode& second = Add(groups);
    const size_t room = GetImpl().m_Records.size();
    // A node needs five records: two primitives with two levels each, and one for the second
    // group.
    ASSERT_EQ(GetImpl().m_RecordCount, 10u);
    const int materialReferences = m_Material->GetReferenceCount();
    for (int i = 0; i < 3; ++i) {
        first.SetRenderable(MakeDirectGeometry(*m_Material, groups).Get());
        // Adding a node again replaces its records. Any that were left behind would show in the
        // counts, the room or the references to the material.
        m_System.AddNode(&first, false);
        EXPECT_EQ(GetImpl().m_RecordCount, 10u);
        EXPECT_EQ(GetImpl().m_Records.size(), room);
        EXPECT_EQ(GetImpl().m_Pages[0]->m_Entries.size(), 4u);
        EXPECT_EQ(m_Material->GetReferenceCount(), materialReferences);
    }
    m_System.RemoveNode(&first);
    m_System.RemoveNode(&second);
    EXPECT_EQ(GetImpl().m_RecordCount, 0u);
    EXPECT_EQ(GetImpl().m_Chains.GetLiveCount(2), 0u);
    EXPECT_EQ(m_Material->GetReferenceCount(), 1);
}

TEST_F(vDirectCSRecords, UpdatesReachTheRecords) {
    vDirectNode& node = Add({{.m_Mask = 1}, {.m_Mask = 2, .m_Sags = {10}}});
    m_System.SetNodeMatrix(&node, 77);
    m_System.SetNodeDrawOrder(&node, 5);  // of the newest entry alone
    EXPECT_EQ(GetChains(0)[0].m_OrderKeys, (std::vector<uint32_t>{0}));
    // Both levels of the newest entry take the new order, while the entry on the other page keeps
    // 0.
    EXPECT_EQ(GetChains(1)[0].m_OrderKeys, (std::vector<uint32_t>{5, 5}));
    for (const vDirectPrimitiveRecord& record : GetImpl().m_Records) {
        EXPECT_EQ(record.m_Matrix, 77u);
    }
    EXPECT_EQ(m_System.GetColumns().m_Matrix[0], 77u);
}

TEST_F(vDirectCSRecords, AMaskWithoutPageTakesOverAnEmptyOne) {
    for (uint64_t mask = 1; mask <= vDirectCSImpl::kMaxPages; ++mask) {
        Add({{.m_Mask = mask}});
    }
    const uint32_t records = GetImpl().m_RecordCount;
    // All pages are taken, so this mask is reported and its node gets no records.
    Add({{.m_Mask = 1000}});
    EXPECT_EQ(GetImpl().m_RecordCount, records);
    EXPECT_TRUE(WasReported("Too many filter masks"));

    // This node has mask 8 and was alone on page 7. The page is empty now, so mask 2000 can have
    // it, and one record goes as another comes.
    m_System.RemoveNode(&m_Nodes[7]);
    Add({{.m_Mask = 2000}});
    EXPECT_EQ(GetImpl().m_Pages[7]->m_Mask, 2000u);
    EXPECT_EQ(GetImpl().m_RecordCount, records);
}

}  // namespace
