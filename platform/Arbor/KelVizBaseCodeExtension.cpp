/*
 * Gives extensions their run-time type links and keeps a process-wide list of those that libraries
 * register. Each ID adds its own address when it is built and takes it out when it is destroyed,
 * and Find searches that list under the same mutex. The multi-processor switch is a separate
 * atomic flag, independent of the list.
 */
#include <Arbor/KelVizBaseCodeExtension.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <vector>

// Initialized before any dynamic initialization, so static objects of other files can already lock
// it.
constinit KelMutex s_MutexForCreateZEFX0Effect;

namespace {

std::atomic<bool> s_UseMultiPro{false};

struct Registry {
    std::mutex m_Mutex;
    std::vector<const KelVizBaseCodeExtensionID*> m_Extensions;
};

// Never destroyed: extensions of other libraries unregister while the process exits.
Registry& GetRegistry() {
    static Registry* const registry = new Registry;
    return *registry;
}

}  // namespace

const KelMetaClass* KelVizBaseIUnknown::MetaObject() {
    static const KelMetaClass meta("KelVizBaseIUnknown", KelBaseUnknown::MetaObject());
    return &meta;
}

HRESULT KelVizBaseIUnknown::QueryInterface(const char* interfaceName, void** object) {
    if (!object) {
        return E_INVALIDARG;
    }
    *object = nullptr;
    if (!interfaceName || !IsAKindOf(interfaceName)) {
        return E_FAIL;
    }
    // The caller gets this same object whichever accepted name was asked for, and owes a Release
    // for it.
    AddRef();
    *object = this;
    return S_OK;
}

const KelMetaClass* KelVizBaseCodeExtension::MetaObject() {
    static const KelMetaClass meta("KelVizBaseCodeExtension", KelVizBaseIUnknown::MetaObject());
    return &meta;
}

bool KelVizBaseCodeExtension::GetCodeExtensionUseMultiPro() {
    return s_UseMultiPro;
}

void KelVizBaseCodeExtension::SetCodeExtensionUseMultiPro(bool on) {
    s_UseMultiPro = on;
}

KelVizBaseCodeExtensionID::KelVizBaseCodeExtensionID(const char* extension, const char* extendedInterface,
                                                     const char* implementedInterface, Creator creator)
    : m_Extension(extension),
      m_ExtendedInterface(extendedInterface),
      m_ImplementedInterface(implementedInterface),
      m_Creator(creator) {
    Registry& registry = GetRegistry();
    const std::lock_guard lock(registry.m_Mutex);
    registry.m_Extensions.push_back(this);
}

KelVizBaseCodeExtensionID::~KelVizBaseCodeExtensionID() {
    Registry& registry = GetRegistry();
    const std::lock_guard lock(registry.m_Mutex);
    std::erase(registry.m_Extensions, this);
}

const KelVizBaseCodeExtensionID* KelVizBaseCodeExtensionID::Find(const char* implementedInterface) {
    Registry& registry = GetRegistry();
    const std::lock_guard lock(registry.m_Mutex);
    // Searched from the back, so of two registrations for one interface the second wins, and the
    // first is found again once the second is gone. The name must not be null, as strcmp reads it.
    // The lock ends with the call, so the result is good only while its registration lives.
    const auto found =
        std::find_if(registry.m_Extensions.rbegin(), registry.m_Extensions.rend(),
                     [=](const KelVizBaseCodeExtensionID* id) {
                         return std::strcmp(id->m_ImplementedInterface, implementedInterface) == 0;
                     });
    return found == registry.m_Extensions.rend() ? nullptr : *found;
}
