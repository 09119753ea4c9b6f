#pragma once
#include <array>
#include <atomic>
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
        for (;;) {
            const uint32_t handle = ++m_LastHandle;
            Part& part = m_Parts[handle % kPartCount];
            const std::lock_guard lock(part.m_Mutex);
            if (handle != 0 && part.m_Objects.try_emplace(handle, std::move(object)).second) {
                return handle;
            }
        }
    }

    std::shared_ptr<T> Find(uint32_t handle) const {
        const Part& part = m_Parts[handle % kPartCount];
        const std::shared_lock lock(part.m_Mutex);
        const auto found = part.m_Objects.find(handle);
        return found != part.m_Objects.end() ? found->second : nullptr;
    }

    // Gives the object, so that it ends outside the lock; null for an unknown handle.
    std::shared_ptr<T> Remove(uint32_t handle) {
        Part& part = m_Parts[handle % kPartCount];
        const std::lock_guard lock(part.m_Mutex);
        auto node = part.m_Objects.extract(handle);
        return node ? std::move(node.mapped()) : nullptr;
    }

private:
    // Even a shared lock is written by all who take it. Threads that work on different objects mostly write
    // to different ones.
    static constexpr uint32_t kPartCount = 64;
    struct alignas(64) Part {
        mutable std::shared_mutex m_Mutex;
        std::unordered_map<uint32_t, std::shared_ptr<T>> m_Objects;
    };

    std::array<Part, kPartCount> m_Parts;
    std::atomic<uint32_t> m_LastHandle{0};
};

// The table of one kind of objects. Never destroyed: objects are created and deleted during exit too.
template <class T>
vHandleTable<T>& GetHandleTable() {
    static vHandleTable<T>& s_Table = *new vHandleTable<T>;
    return s_Table;
}
