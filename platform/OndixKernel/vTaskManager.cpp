#include <OndixKernel/vTaskManager.h>
#include <OndixKernel/vThreadPoolManager.h>

#include <utility>

vTaskManager* vTaskManager::GetInstance() {
    static auto* const instance = new vTaskManager;
    return instance;
}

void vTaskManager::StartTask(int task, std::function<void()> callable) {
    WaitTask(task, 0);
    // Enqueued, not spawned: it then runs on its own, also when no other thread enters the arena any more.
    ONK::vThreadPoolManager::GetTBBThreadPool().enqueue(_GetGroup(task).defer(std::move(callable)));
}

void vTaskManager::WaitTask(int task, uint64_t) {
    tbb::task_group& group = _GetGroup(task);
    ONK::vThreadPoolManager::GetTBBThreadPool().execute([&group] { group.wait(); });
}

tbb::task_group& vTaskManager::_GetGroup(int task) {
    const std::lock_guard lock(m_Mutex);
    return m_Groups[task];
}
