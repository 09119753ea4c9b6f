#include "engine/vNEGPUIDManager.h"

#include <Anvil/vGPUIDManager.h>
#include <Trowel/KelChecks.h>

bool vNEGPUIDManager::GetReadbackOutput(void* context, std::unordered_set<std::uint32_t>& output,
                                        std::int32_t first, std::int32_t second, std::int32_t third,
                                        std::int32_t fourth) {
    auto* mgr = vGPUIDManager::GetInstance();
    if (mgr == nullptr) {
        Check_Pointer_Failed__("mgr");
        return false;
    }
    return mgr->GetReadbackOutput(context, output, first, second, third, fourth);
}

void vNEGPUIDManager::CleanUp(void* context) {
    if (auto* mgr = vGPUIDManager::GetInstance()) {
        mgr->CleanUp(context);
    }
}
