/*
 * Maps a pair of object class and interface class to the one extension that serves it. Lookups
 * share the lock and can run side by side, while a registration holds it alone.
 */
#include <Arbor/KelVizStaticCodeExtension.h>

#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <utility>

namespace {

struct Dictionary {
    std::shared_mutex m_Mutex;
    std::map<std::pair<const KelMetaClass*, const KelMetaClass*>, std::unique_ptr<KelVizStaticCodeExtension>>
        m_Extensions;
};

// Never destroyed: the engine may look extensions up while the process exits.
Dictionary& GetDictionary() {
    static Dictionary* const dictionary = new Dictionary;
    return *dictionary;
}

}  // namespace

KelVizStaticCodeExtension* KelVizStaticCodeExtensionDictionary::GetStaticCodeExtension(
    const KelMetaClass* objectClass, const KelMetaClass* interfaceClass) {
    Dictionary& dictionary = GetDictionary();
    const std::shared_lock lock(dictionary.m_Mutex);
    // Climbs from the class to its bases, so the nearest registration wins: with one for KelRep
    // and none for KelVizBasePathElementRep, the latter gets that of KelRep. The interface class
    // must match exactly, and a null object class gives null.
    for (; objectClass; objectClass = objectClass->GetBase()) {
        const auto found = dictionary.m_Extensions.find({objectClass, interfaceClass});
        if (found != dictionary.m_Extensions.end()) {
            return found->second.get();
        }
    }
    return nullptr;
}

void KelVizStaticCodeExtensionDictionary::Register(const KelMetaClass* objectClass,
                                                   const KelMetaClass* interfaceClass,
                                                   KelVizBaseCodeExtension* extension) {
    Dictionary& dictionary = GetDictionary();
    const std::unique_lock lock(dictionary.m_Mutex);
    if (extension) {
        // Replacing an entry destroys the old holder, which releases its extension, so pointers
        // from earlier lookups of it end here.
        dictionary.m_Extensions[{objectClass, interfaceClass}] =
            std::make_unique<KelVizStaticCodeExtension>(extension);
    } else {
        dictionary.m_Extensions.erase({objectClass, interfaceClass});
    }
}
