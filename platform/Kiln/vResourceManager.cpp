/*
 * Maps a type and a name to one shared resource object, loaded from its file on first demand.
 * Registrations fill a table of loader, extensions and folders for a type. Get looks through the
 * known resources, then searches the folders, runs the loader without a lock and adds the result
 * to the table, where the first of two racing loads wins. An entry pairs a strong reference, which
 * a purge may drop, with a weak one, through which an object that others still own is found again.
 * One mutex guards both tables; effects go into a separate list that is never freed.
 */
#include <Anvil/vSingletonDefinition.h>
#include <Bedrock/KelFiles.h>
#include <Kiln/vEffect.h>
#include <Kiln/vResourceManager.h>
#include <OndixKernel/vLog.h>
#include <Windows/HResult.h>

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

template class vSingleton<vResourceManager>;

namespace {

// The whole prefix has to match: "LUT_0x1F00" is known weakly only, while "LUT_Warm" is held like
// other names.
constexpr std::string_view kAddressNamePrefixes[] = {"TextureResource_", "LUT_0x"};

// Both lists are searched from front to back, so their order decides which of several files is
// found.
struct ResourceType {
    ONK::vRefPtr<vResourceLoader> m_Loader;
    std::vector<std::string> m_Extensions;
    std::vector<std::string> m_Folders;
};

// A loader marks an entry as loaded from a file, a null one as declared. Release and Find treat
// the two differently.
struct KnownResource {
    ONK::vSmartPtr<vResource> m_Held;  // empty after a purge, and until Hold under a name made of an address
    ONK::vWeakPtr<vResource> m_Known;
    ONK::vRefPtr<vResourceLoader> m_Loader;  // null when declared
    bool m_IsEffect = false;
};

// The zero byte keeps the parts apart: type "ab" with name "c" and type "a" with name "bc" get
// different keys. Null counts as an empty text.
std::string MakeKey(const char* type, const char* name) {
    return std::string(type ? type : "") + '\0' + (name ? name : "");
}

// A text given again keeps its first place, so repeated registration doesn't change the search
// order.
void AddOnce(std::vector<std::string>& texts, const char* text) {
    const std::string added = text ? text : "";
    if (std::find(texts.begin(), texts.end(), added) == texts.end()) {
        texts.push_back(added);
    }
}

// Goes folder by folder. With folders A, B and extension ".x" the order is A/n, A/n.x, B/n, B/n.x,
// so a file in an earlier folder wins even if only its extended name fits.
std::string FindFile(const ResourceType& type, const char* name) {
    const auto find = [](const std::string& folder, const std::string& file) {
        // An empty folder or an empty joined path counts as no file. The error code keeps a
        // failing file system query from throwing; it is then no file either.
        std::string path = folder.empty() ? std::string() : KelJoinInside(folder, file);
        std::error_code error;
        return !path.empty() && std::filesystem::is_regular_file(path, error) ? path : std::string();
    };
    const std::string given = name ? name : "";
    if (given.empty()) {
        return {};
    }
    for (const std::string& folder : type.m_Folders) {
        if (std::string path = find(folder, given); !path.empty()) {
            return path;
        }
        for (const std::string& extension : type.m_Extensions) {
            if (std::string path = find(folder, given + extension); !path.empty()) {
                return path;
            }
        }
    }
    return {};
}

// Without it whatever needs the resource is left out of the picture.
void LogMissing(const char* type, const char* name, const ResourceType& description) {
    std::string folders;
    for (const std::string& folder : description.m_Folders) {
        folders += (folders.empty() ? "" : ", ") + KelNativePath(folder);
    }
    ONK::LogOnce(4, "%s \"%s\" isn't found. Looked for in: %s", type ? type : "", name ? name : "",
                 folders.empty() ? "no folder" : folders.c_str());
}

// The engine keeps plain pointers to effects over its stops and restarts, so they outlive every manager.
void KeepForProcess(vEffect* effect) {
    // Both objects are allocated and never deleted, so no destructor runs at process exit while
    // effects are still in use.
    static std::mutex& mutex = *new std::mutex;
    static std::vector<ONK::vSmartPtr<vEffect>>& effects = *new std::vector<ONK::vSmartPtr<vEffect>>;
    const std::lock_guard lock(mutex);
    effects.emplace_back(effect);
}

}  // namespace

// The mutex isn't recursive: GetType, Add and Release take it themselves and must not be called by
// a thread that has it.
struct vResourceManager::Tables {
    // Never held while a loader runs: it may ask for further resources.
    mutable std::mutex m_Mutex;
    std::unordered_map<std::string, ResourceType> m_Types;
    std::unordered_map<std::string, KnownResource> m_Resources;

    // Returns a copy, so that the search on disk and the loader run without the lock. An unknown
    // type gives an empty description with a null loader.
    ResourceType GetType(const char* name) const {
        const std::lock_guard lock(m_Mutex);
        const auto found = m_Types.find(name ? name : "");
        return found != m_Types.end() ? found->second : ResourceType();
    }

    // Called under the lock. What was loaded, purged and kept alive by others is held again.
    vResource* Find(const std::string& key) {
        const auto found = m_Resources.find(key);
        if (found == m_Resources.end()) {
            return nullptr;
        }
        KnownResource& known = found->second;
        const ONK::vSmartPtr<vResource> alive = known.m_Known.Lock();
        // Declared objects are left out: one known weakly under an address name would otherwise be
        // held by a mere lookup.
        if (alive && known.m_Loader) {
            known.m_Held = alive;
        }
        return alive.Get();
    }

    vResource* Add(const std::string& key, KnownResource resource) {
        const std::lock_guard lock(m_Mutex);
        // Lookup and insertion share one lock, so racing callers all get the same object. An entry
        // whose object has died doesn't count and is overwritten.
        if (vResource* first = Find(key)) {
            return first;
        }
        vResource* added = resource.m_Held.Get();
        m_Resources[key] = std::move(resource);
        return added;
    }

    // Lets go of everything loaded but the effects, and of what was declared when asked.
    void Release(bool declaredToo) {
        // Collects the references so that Unload and destructors run after the lock has ended;
        // either may come back to the manager.
        std::vector<KnownResource> released;
        {
            const std::lock_guard lock(m_Mutex);
            for (auto next = m_Resources.begin(); next != m_Resources.end();) {
                KnownResource& known = next->second;
                if (known.m_Loader && known.m_Held && !known.m_IsEffect) {
                    released.push_back({std::exchange(known.m_Held, {}), {}, known.m_Loader, false});
                }
                // What was just moved to the list is still alive through it, so its entry stays
                // and can be found again if others own the object. Entries that died earlier are
                // erased here.
                if (!known.m_Known.Lock() || (declaredToo && !known.m_Loader)) {
                    released.push_back(std::move(known));
                    next = m_Resources.erase(next);
                } else {
                    ++next;
                }
            }
        }
        // The list still owns a reference during Unload. Declared objects have no loader and are
        // merely let go.
        for (const KnownResource& resource : released) {
            if (resource.m_Loader && resource.m_Held) {
                resource.m_Loader->Unload(resource.m_Held.Get());
            }
        }
    }
};

vResourceManager::vResourceManager() : m_Tables(std::make_unique<Tables>()) {}

// Runs the Unload calls while the tables still exist. Effects live on through the process-wide
// list.
vResourceManager::~vResourceManager() {
    UndeclareAll();
}

void vResourceManager::RegisterLoader(const char* type, vResourceLoader* loader) {
    const std::lock_guard lock(m_Tables->m_Mutex);
    // Creates the type even for a null loader. Resources loaded earlier keep the loader they came
    // from for their Unload.
    m_Tables->m_Types[type ? type : ""].m_Loader = loader;
}

void vResourceManager::RegisterExtension(const char* type, const char* extension) {
    const std::lock_guard lock(m_Tables->m_Mutex);
    AddOnce(m_Tables->m_Types[type ? type : ""].m_Extensions, extension);
}

void vResourceManager::RegisterPath(const char* type, const char* path) {
    const std::lock_guard lock(m_Tables->m_Mutex);
    AddOnce(m_Tables->m_Types[type ? type : ""].m_Folders, path);
}

bool vResourceManager::IsTypeRegistered(const char* type) const {
    const std::lock_guard lock(m_Tables->m_Mutex);
    return m_Tables->m_Types.contains(type ? type : "");
}

int32_t vResourceManager::FindResourceW(const char* type, const char* name, std::string& path) const {
    std::string found = FindFile(m_Tables->GetType(type), name);
    if (found.empty()) {
        return E_FAIL;
    }
    path = std::move(found);
    return S_OK;
}

vResource* vResourceManager::Get(const char* type, const char* name, bool load) {
    if (vResource* known = Access(type, name); known || !load) {
        return known;
    }
    const ResourceType description = m_Tables->GetType(type);
    // An unregistered type and one that is only looked up both end here, without a line in the
    // log.
    if (!description.m_Loader) {
        return nullptr;
    }
    const std::string path = FindFile(description, name);
    if (path.empty()) {
        LogMissing(type, name, description);
        return nullptr;
    }
    // No lock is held here, so the loader can call Get for the resources it needs itself.
    const ONK::vSmartPtr<vResource> loaded = description.m_Loader->Load(path.c_str());
    if (!loaded) {
        ONK::LogOnce(4, "%s \"%s\" can't be read from %s", type, name, path.c_str());
        return nullptr;
    }
    // The names are set before Add makes the object visible to other threads. The name can't be
    // null here, as FindFile finds nothing for a null one.
    loaded->SetResourceType(type);
    loaded->SetResourceName(name);
    loaded->SetResourcePath(path.c_str());
    loaded->m_DeclaredName = name;

    auto* const effect = dynamic_cast<vEffect*>(loaded.Get());
    // Another thread may have loaded the same file meanwhile: the first one counts.
    vResource* const shared =
        m_Tables->Add(MakeKey(type, name), {loaded, loaded, description.m_Loader, effect != nullptr});
    // Only the effect that got into the table is kept for the process; one that lost the race goes
    // with its last reference.
    if (effect && shared == effect) {
        KeepForProcess(effect);
    }
    return shared;
}

vResource* vResourceManager::GetIfThere(const char* type, const char* name) {
    std::string path;
    // The file is looked for first because Get logs a missing one. A file that is there but can't
    // be read is still logged.
    return IsLoaded(type, name) || SUCCEEDED(FindResourceW(type, name, path)) ? Get(type, name) : nullptr;
}

vResource* vResourceManager::Access(const char* type, const char* name) {
    const std::lock_guard lock(m_Tables->m_Mutex);
    return m_Tables->Find(MakeKey(type, name));
}

// More than a query: through Find it makes the manager hold a purged resource again if that is
// still alive.
bool vResourceManager::IsLoaded(const char* type, const char* name) const {
    const std::lock_guard lock(m_Tables->m_Mutex);
    return m_Tables->Find(MakeKey(type, name)) != nullptr;
}

void vResourceManager::Declare(const char* type, const char* name, vResource* resource) {
    if (!resource || !name || !*name) {
        return;
    }
    {
        const std::lock_guard lock(m_Tables->m_Mutex);
        const std::string key = MakeKey(type, name);
        if (m_Tables->Find(key)) {
            return;
        }
        // Resets an entry left by a dead object, its loader included, so that it counts as
        // declared.
        KnownResource& declared = m_Tables->m_Resources[key] = {};
        declared.m_Known = resource;
        // A held texture would never die; a new one at its old address must be able to take the name.
        if (std::ranges::none_of(kAddressNamePrefixes, [name](std::string_view prefix) {
                return std::string_view(name).starts_with(prefix);
            })) {
            declared.m_Held = resource;
        }
        resource->m_DeclaredName = name;
    }
    // Done after the block, so that this mutex and the one of the effect list are never held
    // together.
    if (auto* const effect = dynamic_cast<vEffect*>(resource)) {
        KeepForProcess(effect);
    }
}

void vResourceManager::Hold(const char* type, const char* name) {
    const std::lock_guard lock(m_Tables->m_Mutex);
    const auto found = m_Tables->m_Resources.find(MakeKey(type, name));
    if (found != m_Tables->m_Resources.end()) {
        // An object that has already died leaves the reference empty.
        found->second.m_Held = found->second.m_Known.Lock();
    }
}

void vResourceManager::UndeclareAll() {
    // Entries of loaded effects stay even now: they are neither declared nor dead.
    m_Tables->Release(true);
}

void vResourceManager::PurgeCache() {
    m_Tables->Release(false);
}
