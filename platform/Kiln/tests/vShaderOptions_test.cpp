/*
 * Checks that a set of shader options is represented by a handle that depends on its contents
 * alone. Options are named by number or by text, and a change gives back a handle while the old
 * one stays usable. Equal sets must get equal handles even when several threads build them at
 * once, so that comparing handles compares the sets.
 */
#include <Kiln/vShaderOptions.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

using Options = vShaderOptions::Options;

TEST(vShaderOptions, EqualSetsHaveEqualHandles) {
    const Options a = vShaderOptions::EnableOption(vShaderOptions::EnableOption({}, 18, 1), "Named", 7);
    const Options b = vShaderOptions::EnableOption(vShaderOptions::EnableOption({}, "Named", 7), 18, 1);
    EXPECT_TRUE(a);
    EXPECT_EQ(a, b);
    EXPECT_NE(a, vShaderOptions::EnableOption(a, 18, 2));
    // Taking out both options leads back to the empty handle, whatever was in the set before.
    EXPECT_EQ(vShaderOptions::DisableOption(vShaderOptions::DisableOption(a, 18), "Named"), Options());
    EXPECT_EQ(vShaderOptions::DisableOption(a, "Never named"), a);
    // A value of 0 is a value.
    EXPECT_EQ(vShaderOptions::GetValue(vShaderOptions::EnableOption({}, 3, 0), 3), 0);
    // -1 means that the option isn't set, which is also the answer for a handle that no call here
    // has given out.
    EXPECT_EQ(vShaderOptions::GetValue(a, 3), -1);
    EXPECT_EQ(vShaderOptions::GetValue(Options(0xFFFFFFFF), 3), -1);
}

TEST(vShaderOptions, TheSecondSetWinsACombination) {
    const Options first = vShaderOptions::EnableOption(vShaderOptions::EnableOption({}, 1, 1), 2, 1);
    const Options second = vShaderOptions::EnableOption(vShaderOptions::EnableOption({}, 2, 5), 3, 5);
    const Options both = vShaderOptions::CombineOptions(first, second);
    EXPECT_EQ(vShaderOptions::GetValue(both, 1), 1);
    EXPECT_EQ(vShaderOptions::GetValue(both, 2), 5);
    EXPECT_EQ(vShaderOptions::GetValue(both, 3), 5);
    EXPECT_EQ(vShaderOptions::CombineOptions({}, first), first);
    EXPECT_EQ(vShaderOptions::CombineOptions(first, {}), first);
}

TEST(vShaderOptions, ThreadsAgreeOnHandles) {
    constexpr int kThreads = 8;
    constexpr int kSets = 200;
    std::vector<std::vector<Options>> results(kThreads);
    std::vector<std::thread> threads;
    // The outer vector has its full size before the threads start, so each thread can keep a
    // reference to its own result and fill it without a lock.
    for (std::vector<Options>& result : results) {
        threads.emplace_back([&result] {
            for (int i = 0; i < kSets; ++i) {
                const Options named = vShaderOptions::EnableOption({}, ("T" + std::to_string(i)).c_str(), 1);
                result.push_back(vShaderOptions::CombineOptions(
                    named, vShaderOptions::EnableOption({}, 5, static_cast<uint16_t>(i))));
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    for (const std::vector<Options>& result : results) {
        EXPECT_EQ(result, results[0]);
    }
    // Equal handles could still be equally wrong, so the last set is read back: T199 is 1 and
    // option 5 is 199.
    EXPECT_EQ(vShaderOptions::GetValue(results[0][kSets - 1], "T199"), 1);
    EXPECT_EQ(vShaderOptions::GetValue(results[0][kSets - 1], 5), kSets - 1);
}
