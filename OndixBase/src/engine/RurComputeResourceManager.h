#pragma once
#include <Trowel/KelChecks.h>

#include <cstdint>
#include <mutex>
#include <utility>
#include <vector>

// Gives the host numbers for its compute resources of one kind: GPU buffers, images or programs. A number is
// never given out again, so that a stale one finds nothing. The value 0 stands for no resource.
template <class T>
class RurComputeResourceManager {
public:
    int32_t Add(T resource) {
        const std::lock_guard lock(m_Mutex);
        array.push_back(resource);
        return static_cast<int32_t>(array.size() - 1);
    }

    T Get(int32_t idx) const {
        const std::lock_guard lock(m_Mutex);
        if (idx >= 0 && idx < static_cast<int32_t>(array.size())) {
            return array[idx];
        }
        Check_TRUE_Failed__("idx >= 0 && idx < static_cast<int>(array.size())");
        return {};
    }

    // Gives what the number stood for.
    T Remove(int32_t handle) {
        const std::lock_guard lock(m_Mutex);
        if (handle >= 0 && handle < static_cast<int32_t>(array.size())) {
            return std::exchange(array[handle], T{});
        }
        Check_TRUE_Failed__("handle >= 0 && handle < static_cast<int>(array.size())");
        return {};
    }

private:
    mutable std::mutex m_Mutex;
    std::vector<T> array;  // named as the check reports name it
};
