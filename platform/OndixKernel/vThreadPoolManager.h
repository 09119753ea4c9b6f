#pragma once

#include <oneapi/tbb/task_arena.h>

namespace ONK {

// The engine's one task arena, over all processors.
class vThreadPoolManager {
public:
    // The same arena on every call. oneTBB starts it on its first use, also after DestroyThreadPool.
    static tbb::task_arena& GetTBBThreadPool(int = -1);

    // Gives the arena's threads back; what is queued still ends. Repeatable. Not while another thread calls
    // into the arena.
    static void DestroyThreadPool();
};

}  // namespace ONK
