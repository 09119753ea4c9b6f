#pragma once
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <iterator>
#include <map>

// Keeps objects alive for some more frames of the volatile path. One for the process; main thread.
class vVolDeferredReleaseMap {
public:
    // Never ends, so that its objects need no service that may be gone by then.
    static vVolDeferredReleaseMap* GetInstance();

    // key: whose the object is. It replaces the former one of that key.
    void Hold(uintptr_t key, int32_t frames, const ONK::vSmartPtr<ONK::vSmartPtrObject>& object) {
        m_Entries.insert_or_assign(key, Entry{frames, object});
    }
    void NextFrame() {
        for (auto entry = m_Entries.begin(); entry != m_Entries.end();) {
            entry = --entry->second.m_FramesLeft <= 0 ? m_Entries.erase(entry) : std::next(entry);
        }
    }

private:
    struct Entry {
        int32_t m_FramesLeft;
        ONK::vSmartPtr<ONK::vSmartPtrObject> m_Held;
    };

    std::map<uintptr_t, Entry> m_Entries;
};
