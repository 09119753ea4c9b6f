/*
 * Runs passes of 1000 draws and of one, and watches how much room is kept between them.
 */
#include <Kiln/vDrawMemory.h>
#include <gtest/gtest.h>

TEST(vDrawMemory, KeepsWhatPassesNeedAndNotWhatOneHugePassTook) {
    constexpr uint32_t kHuge = 1000;
    vDrawMemory memory;
    const auto runPass = [&](uint32_t count) {
        std::vector<vDrawValues*> values;
        for (uint32_t i = 0; i < count; ++i) {
            memory.m_Draws.emplace_back();
            values.push_back(&memory.AddValues());
            // Values have to come back cleared, though earlier passes wrote to theirs.
            EXPECT_EQ(values[i]->m_PushConstantCount, 0) << "of an earlier pass";
            values[i]->m_PushConstantCount = i + 1;
        }
        // Read only after the last was added: the references have to survive the growth.
        for (uint32_t i = 0; i < count; ++i) {
            EXPECT_EQ(values[i]->m_PushConstantCount, i + 1);
        }
        memory.Clear();
        EXPECT_TRUE(memory.m_Draws.empty());
    };
    for (int frame = 0; frame < 100; ++frame) {
        runPass(kHuge);
        for (int pass = 0; pass < 30; ++pass) {
            runPass(1);
        }
        EXPECT_GE(memory.m_Draws.capacity(), kHuge);
    }
    // Without huge passes the room has to shrink in the end.
    for (int pass = 0; pass < 1000; ++pass) {
        runPass(1);
    }
    EXPECT_LT(memory.m_Draws.capacity(), kHuge);
}
