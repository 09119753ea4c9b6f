/*
 * Runs queued callables on one thread in the order they were added and counts for each node how
 * many are pending. vWorkerThread and vTaskNode hand their calls to a shared vTaskQueue, whose one
 * mutex guards the entries, the stop flag and the nodes' counts. Add raises a node's count, _End
 * lowers it, and reaching zero wakes the waiters.
 */
#include <OndixKernel/vWorkerThread.h>

#include <condition_variable>
#include <deque>
#include <mutex>

namespace ONK {

namespace detail {

// What a worker thread, its vWorkerThread and its nodes share.
class vTaskQueue : public vRefPtrObject {
public:
    void Add(vTaskNode& node, std::unique_ptr<vTaskDetail::vPooledTask> task) {
        const std::lock_guard lock(m_Mutex);
        if (m_Stopped) {
            return;
        }
        // The entry keeps a reference to the node, so that the caller may release it while the
        // task is pending.
        m_Entries.push_back({&node, std::move(task)});
        ++node.m_PendingTasks;
        m_Wake.notify_one();
    }

    // The worker thread's whole life.
    void Run() {
        std::unique_lock lock(m_Mutex);
        for (;;) {
            m_Wake.wait(lock, [this] { return m_Stopped || !m_Entries.empty(); });
            // Empty after waking means stopped. Entries queued before the stop are still run
            // first.
            if (m_Entries.empty()) {
                return;
            }
            Entry entry = std::move(m_Entries.front());
            m_Entries.pop_front();
            // Unlocked while the task runs, so that it can add tasks to this queue itself.
            lock.unlock();
            entry.m_Task->Run();
            _End(std::move(entry));
            lock.lock();
        }
    }

    void Stop() {
        const std::lock_guard lock(m_Mutex);
        m_Stopped = true;
        m_Wake.notify_one();
    }

    // For a queue whose thread never ran.
    void DropAll() {
        std::deque<Entry> dropped;
        {
            const std::lock_guard lock(m_Mutex);
            // Taken out under the lock but ended outside it, because _End locks the same mutex.
            dropped.swap(m_Entries);
        }
        for (Entry& entry : dropped) {
            _End(std::move(entry));
        }
    }

    void Wait(const vTaskNode& node) {
        std::unique_lock lock(m_Mutex);
        m_NodeEnded.wait(lock, [&node] { return node.m_PendingTasks == 0; });
    }

private:
    struct Entry {
        vRefPtr<vTaskNode> m_Node;
        std::unique_ptr<vTaskDetail::vPooledTask> m_Task;
    };

    // Destroys the callable first: whoever waits may rely on it, and it may queue tasks itself.
    void _End(Entry entry) {
        entry.m_Task.reset();
        const std::lock_guard lock(m_Mutex);
        if (--entry.m_Node->m_PendingTasks == 0) {
            // Waiters for different nodes share this condition, so all must wake and check their
            // own count.
            m_NodeEnded.notify_all();
        }
    }

    std::mutex m_Mutex;
    std::condition_variable m_Wake;
    std::condition_variable m_NodeEnded;
    std::deque<Entry> m_Entries;
    bool m_Stopped = false;
};

}  // namespace detail

vWorkerThread::vWorkerThread() : m_Queue(new detail::vTaskQueue) {}

vWorkerThread::~vWorkerThread() {
    StopThread();
    Join();
}

void vWorkerThread::RunSingle() {
    if (!m_Thread.joinable()) {
        m_Thread = std::thread([queue = m_Queue] { queue->Run(); });
    }
}

void vWorkerThread::StopThread() {
    m_Queue->Stop();
    // Without a thread nobody would run the entries and a vSynchroNode would wait forever. After
    // Join the queue is already empty.
    if (!m_Thread.joinable()) {
        m_Queue->DropAll();
    }
}

void vWorkerThread::Join() {
    if (m_Thread.joinable()) {
        m_Thread.join();
    }
}

vRefPtr<vTaskNode> vTaskNode::CreateNode(vWorkerThread& worker) {
    return new vTaskNode(worker.m_Queue);
}

void vTaskNode::AddTask(std::unique_ptr<vTaskDetail::vPooledTask> task) {
    m_Queue->Add(*this, std::move(task));
}

void vSynchroNode::Wait() {
    m_Node->m_Queue->Wait(*m_Node);
}

}  // namespace ONK
