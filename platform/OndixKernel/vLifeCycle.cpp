#include <OndixKernel/vLifeCycle.h>

#include <algorithm>
#include <utility>

namespace ONK {

bool vLifeCycleManager::IsRegistered(std::string_view name) const {
    return std::any_of(m_Modules.begin(), m_Modules.end(), [&](const Entry& e) { return e.m_Name == name; });
}

void vLifeCycleManager::Register(std::string_view name, std::unique_ptr<vLifeCycleModule> module) {
    m_Modules.push_back({std::string(name), std::move(module)});
}

bool vLifeCycleManager::InitializeModules() {
    bool allAnsweredTrue = true;
    for (Entry& entry : m_Modules) {
        if (!entry.m_Started) {
            allAnsweredTrue &= entry.m_Module->Initialize();
            entry.m_Started = true;
        }
    }
    return allAnsweredTrue;
}

bool vLifeCycleManager::TerminateModules() {
    bool allAnsweredTrue = true;
    for (auto entry = m_Modules.rbegin(); entry != m_Modules.rend(); ++entry) {
        if (std::exchange(entry->m_Started, false)) {
            allAnsweredTrue &= entry->m_Module->Terminate();
        }
    }
    return allAnsweredTrue;
}

}  // namespace ONK
