#pragma once

#include <oneapi/tbb/task_group.h>

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>

// The engine's numbered asynchronous tasks, run in its task arena. A number belongs to one thread at a time.
// Task 1 is the occlusion query.
class vTaskManager {
public:
    // Never null; lives as long as the process.
    static vTaskManager* GetInstance();

    // Waits first for the last task of that number.
    void StartTask(int task, std::function<void()> callable);
    // Returns when the last task of that number has ended; at once when there was none.
    void WaitTask(int task, uint64_t flowId);

private:
    tbb::task_group& _GetGroup(int task);

    std::mutex m_Mutex;
    std::map<int, tbb::task_group> m_Groups;
};
