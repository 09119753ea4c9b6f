#pragma once
#include <cstdint>
#include <unordered_set>

// Reads back which elements the GPU drew in a rectangle. The engine implements it, the host deletes it.
class RurGPUIDManager {
public:
    virtual bool GetReadbackOutput(void* context, std::unordered_set<std::uint32_t>& identifiers,
                                   std::int32_t x, std::int32_t y, std::int32_t width,
                                   std::int32_t height) = 0;
    virtual void CleanUp(void* context) = 0;
    virtual ~RurGPUIDManager() = default;
};
