#pragma once
#include <cstdint>
#include <unordered_set>

// Reads back which elements the GPU drew in a rectangle. The engine implements it, the host deletes it.
class RurGPUIDManager {
public:
    virtual bool GetReadbackOutput(void* context, std::unordered_set<uint32_t>& identifiers, int32_t x0,
                                   int32_t y0, int32_t x1, int32_t y1) = 0;
    virtual void CleanUp(void* context) = 0;
    virtual ~RurGPUIDManager() = default;
};
