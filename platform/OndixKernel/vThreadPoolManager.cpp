#include <OndixKernel/vThreadPoolManager.h>

namespace ONK {

tbb::task_arena& vThreadPoolManager::GetTBBThreadPool(int) {
    // Never destroyed: tasks may still run, and objects still ask for it, while the process exits.
    static auto& arena = *new tbb::task_arena;
    return arena;
}

void vThreadPoolManager::DestroyThreadPool() {
    GetTBBThreadPool().terminate();
}

}  // namespace ONK
