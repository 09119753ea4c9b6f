#pragma once

#include <OndixKernel/vPointers.h>

#include <cstddef>
#include <memory>
#include <thread>
#include <utility>

namespace ONK {

namespace detail {
class vTaskQueue;
}

namespace vTaskDetail {

// A callable on its way to a worker thread, which runs it once and destroys it there.
class vPooledTask {
public:
    virtual ~vPooledTask() = default;
    virtual void Run() = 0;

    template <class Callable>
    static std::unique_ptr<vPooledTask> CreateNode(Callable callable) {
        class vTask final : public vPooledTask {
        public:
            explicit vTask(Callable&& callable) : m_Callable(std::move(callable)) {}
            void Run() override { m_Callable(); }

        private:
            Callable m_Callable;
        };
        return std::make_unique<vTask>(std::move(callable));
    }
};

}  // namespace vTaskDetail

// One thread that runs queued tasks one after another, in order. The process may reach exit() while the
// thread waits: it only touches its queue, which it owns together with this object and the nodes.
class vWorkerThread {
public:
    vWorkerThread();
    ~vWorkerThread();
    vWorkerThread(const vWorkerThread&) = delete;
    vWorkerThread& operator=(const vWorkerThread&) = delete;

    // Starts the thread; tasks may be queued before.
    void RunSingle();
    // The thread ends after what is queued. Later tasks are dropped and count as finished.
    void StopThread();
    void Join();

private:
    friend class vTaskNode;

    const vRefPtr<detail::vTaskQueue> m_Queue;
    std::thread m_Thread;
};

// A stretch of work for one worker thread, which a vSynchroNode can wait for. May be released, and may
// outlive the worker, at any time.
class vTaskNode : public vRefPtrObject {
public:
    static vRefPtr<vTaskNode> CreateNode(vWorkerThread& worker);

    void AddTask(std::unique_ptr<vTaskDetail::vPooledTask> task);

private:
    friend class detail::vTaskQueue;
    friend class vSynchroNode;

    explicit vTaskNode(const vRefPtr<detail::vTaskQueue>& queue) : m_Queue(queue) {}

    const vRefPtr<detail::vTaskQueue> m_Queue;
    size_t m_PendingTasks = 0;  // guarded by the queue
};

// Waits for the tasks of one node, whether they were added before or after this object was built.
class vSynchroNode {
public:
    explicit vSynchroNode(vRefPtr<vTaskNode> node) : m_Node(std::move(node)) {}

    // Returns when every task added so far has ended and its callable is destroyed. The caller sees what they
    // wrote.
    void Wait();

private:
    vRefPtr<vTaskNode> m_Node;
};

}  // namespace ONK
