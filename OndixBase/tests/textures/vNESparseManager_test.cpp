/*
 * Checks what vNESparseManager answers as the managers below it appear one by one. First neither
 * exists and fixed fallbacks are expected, then vCapabilitiesManager supplies the capability, and
 * last vSparseTextureManager supplies page sizes and feedback. The order of the steps is
 * essential, because each instance stays in place once created.
 */
#include "textures/vNESparseManager.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vSparseTextureManager.h>
#include <Arbor/RurTextureFactory.h>
#include <gtest/gtest.h>

namespace {

TEST(vNESparseManager, AnswersWithAndWithoutTheHardware) {
    vNESparseManager manager;
    EXPECT_EQ(manager.NextIdentifier(), 0u);
    EXPECT_EQ(manager.NextIdentifier(), 1u);

    const IRurSparseQuery query{IRurTextureFormat::eRGBA8, 1};
    std::vector<ONK::vTVec3<uint32_t>> sizes;
    // Starts at 9 so that the 0 written below can be told from no write.
    uint32_t count = 9;
    vFeedbackLayout element;
    EXPECT_EQ(manager.GetSparseCapability(), 2048u);
    EXPECT_FALSE(manager.GetCommonSparseTextureInfo(query, sizes));
    EXPECT_EQ(manager.GetLastFeedbackElementCount(3), 0u);
    EXPECT_EQ(manager.GetLastFeedbackElements(3).first, nullptr);
    manager.GetLastFeedbackElements(3, &element, 0, 1, &count);
    EXPECT_EQ(count, 0u);

    vCapabilitiesManager::CreateInstance();
    // A capability without a value gives the same 2048 as no manager at all.
    vCapabilitiesManager::GetInstance()->SetCapability(0, vCapabilitiesManager::eSparse, std::nullopt);
    EXPECT_EQ(manager.GetSparseCapability(), 2048u);
    vCapabilitiesManager::GetInstance()->SetCapability(0, vCapabilitiesManager::eSparse, 64);
    EXPECT_EQ(manager.GetSparseCapability(), 64u);

    vSparseTextureManager::CreateInstance();
    auto& hardware = *vSparseTextureManager::GetInstance();
    hardware.m_PageSizes = {{128, 128, 1}};
    hardware.m_Feedback[3] = {{{1}}, {{2}}};
    EXPECT_FALSE(manager.GetCommonSparseTextureInfo({IRurTextureFormat::eRGBA8, 0}, sizes));
    EXPECT_FALSE(manager.GetCommonSparseTextureInfo({IRurTextureFormat::eNone, 1}, sizes));
    EXPECT_TRUE(sizes.empty());
    EXPECT_TRUE(manager.GetCommonSparseTextureInfo(query, sizes));
    EXPECT_EQ(sizes.size(), 1u);
    EXPECT_EQ(manager.GetLastFeedbackElementCount(3), 2u);
    EXPECT_EQ(manager.GetLastFeedbackElements(3).second, 2u);
    // Starting at element 1 with room for one, the call must skip the first element and copy the
    // one whose word is 2.
    manager.GetLastFeedbackElements(3, &element, 1, 1, &count);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(element.m_Words[0], 2u);
}

}  // namespace
