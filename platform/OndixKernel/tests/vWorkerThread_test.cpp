/*
 * Drives a worker thread through task nodes: tasks are added to a node, the worker runs them, and
 * a vSynchroNode waits for them. The tests cover the order of tasks, the moment at which a wait
 * returns, and what happens to tasks and waiters when the worker is stopped, destroyed, never
 * started or still waiting at process exit.
 */
#include <OndixKernel/vWorkerThread.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <future>
#include <memory>
#include <vector>

namespace {

using ONK::vRefPtr;
using ONK::vSynchroNode;
using ONK::vTaskNode;
using ONK::vWorkerThread;
using ONK::vTaskDetail::vPooledTask;

TEST(vWorkerThread, RunsInOrderWhatReleasedNodesQueued) {
    vWorkerThread worker;
    std::vector<int> order;
    std::promise<void> gate;
    vRefPtr<vTaskNode> node = vTaskNode::CreateNode(worker);
    vSynchroNode first(node);
    // The worker isn't running yet, so waiting on a node without tasks has to return by itself.
    first.Wait();
    // Blocks the worker until the gate opens, so that everything below is queued behind this task,
    // and the second node is released before its tasks can run.
    node->AddTask(vPooledTask::CreateNode([&] { gate.get_future().wait(); }));
    worker.RunSingle();
    node->AddTask(vPooledTask::CreateNode([&] { order.push_back(1); }));
    node = vTaskNode::CreateNode(worker);
    vSynchroNode second(node);
    for (int i = 2; i < 1000; ++i) {
        node->AddTask(vPooledTask::CreateNode([&order, i] { order.push_back(i); }));
    }
    node.Reset();
    gate.set_value();

    first.Wait();
    // The tasks refer to order and gate, which end before worker does, so both nodes must be
    // finished before the test returns.
    second.Wait();
    ASSERT_EQ(order.size(), 999u);
    for (int i = 1; i < 1000; ++i) {
        EXPECT_EQ(order[static_cast<size_t>(i - 1)], i);
    }
}

TEST(vWorkerThread, WaitReturnsAfterTheCallableIsDestroyed) {
    vWorkerThread worker;
    worker.RunSingle();
    const vRefPtr<vTaskNode> node = vTaskNode::CreateNode(worker);
    for (int i = 0; i < 1000; ++i) {
        auto held = std::make_shared<int>(0);
        node->AddTask(vPooledTask::CreateNode([held] { ++*held; }));
        vSynchroNode(node).Wait();
        // The callable owns a second reference. A count of 1 right after the wait shows that it
        // has been destroyed and not merely run.
        EXPECT_EQ(held.use_count(), 1);
        EXPECT_EQ(*held, 1);
    }
}

TEST(vWorkerThread, StopRunsWhatIsQueuedAndDropsTheRest) {
    auto worker = std::make_unique<vWorkerThread>();
    worker->RunSingle();
    const vRefPtr<vTaskNode> node = vTaskNode::CreateNode(*worker);
    int runs = 0;
    for (int i = 0; i < 100; ++i) {
        node->AddTask(vPooledTask::CreateNode([&] { ++runs; }));
    }
    worker->StopThread();
    // Added after the stop, so it must be dropped; if it ran, it would overwrite the count with
    // -1.
    node->AddTask(vPooledTask::CreateNode([&] { runs = -1; }));
    worker->Join();
    EXPECT_EQ(runs, 100);

    // The node outlives its worker. It must still accept a task, drop it, and let a waiter
    // through.
    worker.reset();
    node->AddTask(vPooledTask::CreateNode([&] { runs = -1; }));
    vSynchroNode(node).Wait();
    EXPECT_EQ(runs, 100);
}

TEST(vWorkerThread, AWorkerThatNeverRanLeavesNobodyWaiting) {
    vWorkerThread worker;
    const vRefPtr<vTaskNode> node = vTaskNode::CreateNode(worker);
    bool ran = false;
    node->AddTask(vPooledTask::CreateNode([&] { ran = true; }));
    // Without a thread nothing can run the queued task, so the stop itself has to release those
    // who wait for it.
    worker.StopThread();
    vSynchroNode(node).Wait();
    EXPECT_FALSE(ran);
}

TEST(vWorkerThreadDeathTest, TheProcessMayExitWhileTheThreadWaits) {
    // Runs the test program anew for the child instead of only forking, which matters once threads
    // have been started.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The worker is never deleted, so its thread is still waiting for tasks when exit runs the
    // static destructors. The process must end with code 7 and not hang or crash.
    EXPECT_EXIT(
        {
            static auto* const worker = new vWorkerThread;
            worker->RunSingle();
            const vRefPtr<vTaskNode> node = vTaskNode::CreateNode(*worker);
            node->AddTask(vPooledTask::CreateNode([] {}));
            vSynchroNode(node).Wait();
            std::exit(7);
        },
        testing::ExitedWithCode(7), "");
}

}  // namespace
