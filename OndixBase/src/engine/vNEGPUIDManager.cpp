#include "engine/vNEGPUIDManager.h"

#include <Anvil/vGPUIDManager.h>
#include <Trowel/KelChecks.h>

bool vNEGPUIDManager::GetReadbackOutput(void* context, std::unordered_set<std::uint32_t>& output,
                                        std::int32_t x, std::int32_t y, std::int32_t width,
                                        std::int32_t height) {
    auto* mgr = vGPUIDManager::GetInstance();
    if (mgr == nullptr) {
        Check_Pointer_Failed__("mgr");
        return false;
    }
    return mgr->GetReadbackOutput(context, output, x, y, width, height);
}

void vNEGPUIDManager::CleanUp(void* context) {
    if (auto* mgr = vGPUIDManager::GetInstance()) {
        mgr->CleanUp(context);
    }
}
