/*
 * Keeps one process-wide list of semantics, which the two Register methods fill and Find searches
 * by name. Callback and rasterizer semantics share the list, so a name has a single entry and a
 * later registration replaces it, whatever its kind. One mutex guards registration, lookup and the
 * copying of names.
 */
#include <Kiln/vSemanticManager.h>

#include <deque>
#include <mutex>
#include <string_view>

namespace {

// Filled while the engine starts, read by workers afterwards; kept until the process is gone.
struct Registry {
    std::mutex m_Mutex;
    std::deque<vSemanticManager::Semantic> m_Semantics;  // a deque: what Find gave stays in place

    static Registry& Get() {
        static Registry& registry = *new Registry;
        return registry;
    }

    // Takes no lock: callers must already hold m_Mutex, which isn't recursive.
    vSemanticManager::Semantic* Find(std::string_view name) {
        for (vSemanticManager::Semantic& semantic : m_Semantics) {
            if (semantic.m_Name == name) {
                return &semantic;
            }
        }
        return nullptr;
    }

    void Register(vSemanticManager::Semantic semantic) {
        const std::lock_guard lock(m_Mutex);
        // Overwriting in place keeps the entry's address and its position in GetNames.
        if (vSemanticManager::Semantic* known = Find(semantic.m_Name)) {
            *known = std::move(semantic);
        } else {
            m_Semantics.push_back(std::move(semantic));
        }
    }
};

}  // namespace

void vSemanticManager::RegisterSystemSemantics() {}

void vSemanticManager::RegisterSemantic(const char* name, Callback callback, uint32_t kind) {
    if (name && callback) {
        Registry::Get().Register({name, kind, callback, nullptr});
    }
}

void vSemanticManager::RegisterRasterizerSemantic(const char* name, UpdaterFactory factory) {
    if (name && factory) {
        // These entries have a factory and a null callback, the reverse of what RegisterSemantic
        // stores.
        Registry::Get().Register({name, eRasterizer, nullptr, factory});
    }
}

const vSemanticManager::Semantic* vSemanticManager::Find(const char* name) {
    Registry& registry = Registry::Get();
    const std::lock_guard lock(registry.m_Mutex);
    // A null name must not reach the string_view parameter, which would read through it.
    return name ? registry.Find(name) : nullptr;
}

std::vector<std::string> vSemanticManager::GetNames() {
    Registry& registry = Registry::Get();
    const std::lock_guard lock(registry.m_Mutex);
    std::vector<std::string> names;
    for (const Semantic& semantic : registry.m_Semantics) {
        names.push_back(semantic.m_Name);
    }
    return names;
}
