#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>
#include <utility>

// Objects by handle, from any thread. An object found stays alive for its finder when another thread removes
// it.
template <class T>
class vHandleTable {
public:
    // Handles count up, because caches key on them long after an object's end. Only after four billion of
    // them the numbers start again, past those still in use.
    uint32_t Add(std::shared_ptr<T> object) {
        const std::lock_guard lock(m_Mutex);
        do {
            ++m_LastHandle;
        } while (m_LastHandle == 0 || m_Objects.contains(m_LastHandle));
        m_Objects.emplace(m_LastHandle, std::move(object));
        return m_LastHandle;
    }

    std::shared_ptr<T> Find(uint32_t handle) const {
        const std::shared_lock lock(m_Mutex);
        const auto found = m_Objects.find(handle);
        return found != m_Objects.end() ? found->second : nullptr;
    }

    // Gives the object, so that it ends outside the lock; null for an unknown handle.
    std::shared_ptr<T> Remove(uint32_t handle) {
        const std::lock_guard lock(m_Mutex);
        auto node = m_Objects.extract(handle);
        return node ? std::move(node.mapped()) : nullptr;
    }

private:
    mutable std::shared_mutex m_Mutex;
    std::unordered_map<uint32_t, std::shared_ptr<T>> m_Objects;
    uint32_t m_LastHandle = 0;
};

// The table of one kind of objects. Never destroyed: objects are created and deleted during exit too.
template <class T>
vHandleTable<T>& GetHandleTable() {
    static vHandleTable<T>& s_Table = *new vHandleTable<T>;
    return s_Table;
}
