/*
 * Keeps one process-wide pointer to the current manager, which starts at a built-in one.
 */
#include <Lintel/IVIImmersiveConfigurationManager.h>

namespace {
// Constant initialization makes both usable from the constructors of other static objects.
constinit IVIImmersiveConfigurationManager s_Default;
constinit IVIImmersiveConfigurationManager* s_Manager = &s_Default;
}  // namespace

IVIImmersiveConfigurationManager* IVIImmersiveConfigurationManager::GetManager() {
    return s_Manager;
}

void IVIImmersiveConfigurationManager::SetManager(IVIImmersiveConfigurationManager* manager) {
    s_Manager = manager;
}
