/*
 * Checks a list that holds at most one record of each type, created on first use, and that gives
 * back what a record holds when it is cleared.
 */
#include "scene/vDirectPropertyList.h"

#include <gtest/gtest.h>

namespace {

TEST(vDirectPropertyList, HasOneRecordOfEachKind) {
    vDirectPropertyList list;
    EXPECT_EQ(list.Get<vDirectMapping>(), nullptr);
    EXPECT_FALSE(list.Remove<vDirectMapping>());
    list.GetOrCreate<vDirectMapping>().m_Value = 3;
    list.GetOrCreate<vDirectGeometryIds>().m_Ids = {1, 2};
    list.GetOrCreate<vDirectAnnotation>().m_MaterialId = 4;
    EXPECT_EQ(list.GetOrCreate<vDirectMapping>().m_Value, 3u);
    // This record was created between the other two, which must both outlive its removal.
    EXPECT_TRUE(list.Remove<vDirectGeometryIds>());
    EXPECT_EQ(list.Get<vDirectGeometryIds>(), nullptr);
    EXPECT_EQ(list.Get<vDirectAnnotation>()->m_MaterialId, 4u);
    EXPECT_EQ(list.Get<vDirectMapping>()->m_Value, 3u);
}

TEST(vDirectPropertyList, HasOneMatrixIdOrTwo) {
    vDirectPropertyList list;
    list.SetMatrixIdPair({1, 2});
    list.SetMatrixIdPair({3, 4});
    EXPECT_EQ(list.GetMatrixId(), nullptr);
    EXPECT_EQ(list.Get<vDirectMatrixIds>()->m_Second, 4u);
    // A single id and a pair exclude each other, so setting one form removes the other.
    list.SetMatrixId(5);
    EXPECT_EQ(*list.GetMatrixId(), 5u);
    EXPECT_EQ(list.Get<vDirectMatrixIds>(), nullptr);
    list.SetMatrixIdPair({6, 7});
    EXPECT_EQ(list.GetMatrixId(), nullptr);
}

TEST(vDirectPropertyList, GivesProbeSlotsBack) {
    vDirectPropertyList first;
    const uint32_t slot = first.GetOrCreate<vDirectIBL>().m_Slot;
    vDirectPropertyList second;
    EXPECT_EQ(second.GetOrCreate<vDirectIBL>().m_Slot, slot + 1);
    first.Clear();
    // The slot freed by Clear is handed out again, although the next one is still taken by the
    // second list.
    EXPECT_EQ(first.GetOrCreate<vDirectIBL>().m_Slot, slot);
}

}  // namespace
