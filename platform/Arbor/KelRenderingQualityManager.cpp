/*
 * Keeps the process's current manager as a bare pointer, null until SetInstance gives one.
 */
#include <Arbor/KelRenderingQualityManager.h>

namespace {

KelRenderingQualityManager* s_Manager = nullptr;

}  // namespace

KelRenderingQualityManager* KelRenderingQualityManager::GetInstance() {
    return s_Manager;
}

void KelRenderingQualityManager::SetInstance(KelRenderingQualityManager* manager) {
    s_Manager = manager;
}
