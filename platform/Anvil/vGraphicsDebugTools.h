#pragma once
#include <cstdint>
#include <utility>
#include <vector>

// Attaches a graphics debugger to the process. There is none here, so the wishes are only kept.
class vGraphicsDebugTools {
public:
    // (1, 0) RenderDoc, (0, 0) Nsight
    static void Init(int32_t debugger, int32_t type) { GetRequests().emplace_back(debugger, type); }
    static std::vector<std::pair<int32_t, int32_t>>& GetRequests();
};
