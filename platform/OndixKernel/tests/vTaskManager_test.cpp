/*
 * Checks the order of numbered tasks and what becomes of queued work when the thread pool is
 * destroyed. Both tests count finished work in a local variable, so they must not return before
 * the last task has run.
 */
#include <OndixKernel/vTaskManager.h>
#include <OndixKernel/vThreadPoolManager.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace {

using ONK::vThreadPoolManager;

TEST(vTaskManager, ATaskWaitsForTheLastOfItsNumber) {
    vTaskManager* const tasks = vTaskManager::GetInstance();
    // Waiting for a number without a running task must return.
    tasks->WaitTask(1, 0);
    int runs = 0;
    for (int i = 0; i < 200; ++i) {
        // runs is a plain int: the total is right only if tasks of one number never overlap.
        tasks->StartTask(1, [&runs] { ++runs; });
    }
    tasks->WaitTask(1, 0);
    EXPECT_EQ(runs, 200);
}

TEST(vThreadPoolManager, QueuedWorkEndsAfterADestruction) {
    std::atomic<int> runs = 0;
    for (int round = 0; round < 20; ++round) {
        for (int i = 0; i < 20; ++i) {
            vThreadPoolManager::GetTBBThreadPool(-1).enqueue([&runs] {
                std::this_thread::sleep_for(std::chrono::microseconds(50));
                ++runs;
            });
        }
        vTaskManager::GetInstance()->StartTask(1, [&runs] { ++runs; });
        vThreadPoolManager::DestroyThreadPool();
        vThreadPoolManager::DestroyThreadPool();
        EXPECT_FALSE(vThreadPoolManager::GetTBBThreadPool(-1).is_active());
        vTaskManager::GetInstance()->WaitTask(1, 0);
    }
    // Each of the 20 rounds adds 20 pool jobs and one numbered task, 420 in all.
    while (runs != 20 * 21) {  // the test's time limit ends a failure
        std::this_thread::yield();
    }
}

}  // namespace
