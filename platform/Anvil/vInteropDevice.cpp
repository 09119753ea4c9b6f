/*
 * Keeps one process-wide set of the texture handles that are locked, with each access under one
 * mutex. Handles are plain numbers here and needn't belong to a texture.
 */
#include <Anvil/vInteropDevice.h>

#include <mutex>
#include <unordered_set>

namespace {

struct Record {
    std::mutex m_Mutex;
    std::unordered_set<uint32_t> m_Locked;
};

// Never destroyed, so calls during exit still find it.
Record& GetRecord() {
    static Record& s_Record = *new Record;
    return s_Record;
}

}  // namespace

void vInteropDevice::DeleteInteropTexture(uint32_t handle) {
    Record& record = GetRecord();
    const std::lock_guard lock(record.m_Mutex);
    record.m_Locked.erase(handle);
}

void vInteropDevice::Lock(const uint32_t* handles, uint32_t count) {
    Record& record = GetRecord();
    const std::lock_guard lock(record.m_Mutex);
    record.m_Locked.insert(handles, handles + count);
}

// Locks aren't counted: a handle locked twice is free after one call, and one that isn't locked is
// passed over.
void vInteropDevice::Unlock(const uint32_t* handles, uint32_t count) {
    Record& record = GetRecord();
    const std::lock_guard lock(record.m_Mutex);
    for (uint32_t i = 0; i < count; ++i) {
        record.m_Locked.erase(handles[i]);
    }
}

bool vInteropDevice::IsLocked(uint32_t handle) {
    Record& record = GetRecord();
    const std::lock_guard lock(record.m_Mutex);
    return record.m_Locked.contains(handle);
}
