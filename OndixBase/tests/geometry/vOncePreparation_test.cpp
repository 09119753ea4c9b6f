#include <OndixBase/vOncePreparation.h>
#include <gtest/gtest.h>
#include <tbb/parallel_for.h>

#include <latch>
#include <stdexcept>
#include <thread>
#include <vector>

namespace {

constexpr int kThreadCount = 32;

template <class Work>
void RunFromThreads(Work work) {
    std::latch start(kThreadCount);
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreadCount; ++i) {
        threads.emplace_back([&] {
            start.arrive_and_wait();
            work();
        });
    }
}

TEST(vOncePreparation, AnotherThreadTriesAgainWhenTheWorkThrows) {
    vOncePreparation preparation;
    std::atomic<int> fills = 0, uploads = 0, failures = 0;
    RunFromThreads([&] {
        try {
            preparation.Fill([&] {
                std::this_thread::yield();
                if (++fills <= 3) {
                    throw std::runtime_error("fill");
                }
                return true;
            });
            preparation.Upload([&] {
                std::this_thread::yield();
                if (++uploads <= 3) {
                    throw std::runtime_error("upload");
                }
            });
            EXPECT_EQ(preparation.GetState(), vOncePreparation::Uploaded);
        } catch (const std::runtime_error&) {
            ++failures;
        }
    });
    EXPECT_EQ(fills, 4);
    EXPECT_EQ(uploads, 4);
    EXPECT_EQ(failures, 6);
}

TEST(vOncePreparation, ReleaseWaitsForWorkUnderWay) {
    vOncePreparation preparation;
    std::atomic<bool> hasStarted = false;
    std::atomic<bool> isWorking = false;
    std::jthread worker([&] {
        preparation.Fill([&] {
            isWorking = true;
            hasStarted = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            isWorking = false;
            return true;
        });
    });
    while (!hasStarted) {
        std::this_thread::yield();
    }
    preparation.Unload([] { FAIL(); });
    preparation.Release([&] {
        EXPECT_FALSE(isWorking);
        return false;
    });
    EXPECT_EQ(preparation.GetState(), vOncePreparation::Filled);
}

// A worker that waits for its own inner tasks must not take up an outer one that wants the same stream.
TEST(vOncePreparation, WorkMayUseTasks) {
    for (int round = 0; round < 50; ++round) {
        vOncePreparation preparation;
        std::atomic<int> fills = 0;
        tbb::parallel_for(0, 64, [&](int) {
            preparation.Fill([&] {
                ++fills;
                tbb::parallel_for(0, 64, [](int) { std::this_thread::yield(); });
                return true;
            });
        });
        EXPECT_EQ(fills, 1);
    }
}

}  // namespace
