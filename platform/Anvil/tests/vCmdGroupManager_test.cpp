/*
 * Follows two groups made from one recorded list: one lasts until it is deleted, the other goes at
 * the second end of a frame.
 */
#include <Anvil/vCmdGroupManager.h>
#include <gtest/gtest.h>

TEST(vCmdGroupManager, KeepsCommandsUntilDeletionOrTheEndOfTheirFrame) {
    vCommandList recorded;
    recorded.Append({{}, vDrawIndexedCommand{6, 12, -3}});
    // Compared at the end, so that groups left by other tests don't matter.
    const uint64_t before = vCmdGroupManager::GetAllocationSize();
    const uint32_t lasting = vCmdGroupManager::CreateDrawCommand(recorded);
    const uint32_t frameOnly = vCmdGroupManager::CreateActionCommand(recorded, vCmdGroupManager::kFrameOnly);
    // The groups must hold commands of their own, independent of the emptied list.
    recorded.Clear();

    const vCommand& draw = vCmdGroupManager::GetCommands(frameOnly)->GetCommands().at(0);
    ASSERT_EQ(draw.GetKind(), vCommand::Kind::DrawIndexed);
    EXPECT_EQ(std::get<vDrawIndexedCommand>(draw.m_Values).m_BaseVertex, -3);

    vCmdGroupManager::EndFrame();
    EXPECT_NE(vCmdGroupManager::GetCommands(frameOnly), nullptr) << "the frame can still be looked at";
    vCmdGroupManager::EndFrame();
    EXPECT_EQ(vCmdGroupManager::GetCommands(frameOnly), nullptr);
    EXPECT_NE(vCmdGroupManager::GetCommands(lasting), nullptr);
    vCmdGroupManager::Delete(lasting);
    // Deleting again must neither fail nor lower the size a second time.
    vCmdGroupManager::Delete(lasting);
    EXPECT_EQ(vCmdGroupManager::GetAllocationSize(), before);
}
