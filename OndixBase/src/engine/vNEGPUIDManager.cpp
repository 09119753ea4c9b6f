/*
 * Forwards readback and clean-up to the rasterizer's manager. Without one, readback reports a
 * failed check, returns false and leaves output untouched, while clean-up silently does nothing.
 */
#include "engine/vNEGPUIDManager.h"

#include <Anvil/vGPUIDManager.h>
#include <Trowel/KelChecks.h>

bool vNEGPUIDManager::GetReadbackOutput(void* context, std::unordered_set<uint32_t>& output, int32_t x0,
                                        int32_t y0, int32_t x1, int32_t y1) {
    auto* mgr = vGPUIDManager::GetInstance();
    if (mgr == nullptr) {
        Check_Pointer_Failed__("mgr");
        return false;
    }
    return mgr->GetReadbackOutput(context, output, x0, y0, x1, y1);
}

void vNEGPUIDManager::CleanUp(void* context) {
    if (auto* mgr = vGPUIDManager::GetInstance()) {
        mgr->CleanUp(context);
    }
}
