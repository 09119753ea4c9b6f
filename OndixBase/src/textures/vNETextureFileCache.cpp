/*
 * Maps path strings to what was loaded from them, in one table for the process that refers to
 * textures and CPU data only weakly. Each operation locks the mutex just for itself, so Find and a
 * later Store aren't one step: two threads may both miss and load the same file, and the last
 * Store stays.
 */
#include "textures/vNETextureFileCache.h"

#include <utility>

vNETextureFileCache& vNETextureFileCache::GetInstance() {
    // Never destroyed: textures may still leave it while the process exits.
    static auto& s_Instance = *new vNETextureFileCache;
    return s_Instance;
}

vNETextureFileCache::Entry vNETextureFileCache::Find(const std::string& path) const {
    const std::lock_guard lock(m_Mutex);
    const auto found = m_Entries.find(path);
    // Returns a copy, which stays valid when another thread changes the table after the lock is
    // gone.
    return found != m_Entries.end() ? found->second : Entry();
}

void vNETextureFileCache::Store(const std::string& path, Entry entry) {
    const std::lock_guard lock(m_Mutex);
    m_Entries[path] = std::move(entry);
}

bool vNETextureFileCache::Remove(const std::string& path) {
    const std::lock_guard lock(m_Mutex);
    return m_Entries.erase(path) != 0;
}

void vNETextureFileCache::Purge() {
    const std::lock_guard lock(m_Mutex);
    // The texture alone decides: an entry goes even if its CPU data are still alive.
    std::erase_if(m_Entries, [](const auto& entry) { return !entry.second.m_Resource.Lock(); });
}

uint32_t vNETextureFileCache::GetSize() const {
    const std::lock_guard lock(m_Mutex);
    return static_cast<uint32_t>(m_Entries.size());
}
