#pragma once
#include <Arbor/RurGPUIDManager.h>

// Hands the host's questions about picked identifiers to the rasterizer. The rasterizer's manager is looked
// up at every call, because it comes and goes with the engine while the host keeps this object.
class vNEGPUIDManager final : public RurGPUIDManager {
public:
    bool GetReadbackOutput(void* context, std::unordered_set<uint32_t>& output, int32_t x0, int32_t y0,
                           int32_t x1, int32_t y1) override;
    void CleanUp(void* context) override;
};
