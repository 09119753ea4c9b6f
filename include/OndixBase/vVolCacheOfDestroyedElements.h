#pragma once
#include <OndixBase/Export.h>
#include <OndixKernel/vPointers.h>

#include <atomic>
#include <cstdint>

class KelCacheOfDestroyedElements;

// Scene elements that the host destroyed while culled frames may still read them. Every frame holds the cache
// that was current when it was culled. An older cache keeps the newer one alive, so that the host gets them
// back in the order of their creation. Made and linked on the main thread; the last reference may go on any.
class ONDIXBASE_API vVolCacheOfDestroyedElements : public ONK::vSmartPtrObject {
public:
    // Around a fresh cache of the host's scheduler. Null when memory runs out.
    static ONK::vSmartPtr<vVolCacheOfDestroyedElements> CreateInstance();

    bool IsEmpty() const;
    // Null ends the bond.
    void SetKeepAliveCache(const ONK::vSmartPtr<vVolCacheOfDestroyedElements>& next) { m_KeepAlive = next; }
    const ONK::vSmartPtr<vVolCacheOfDestroyedElements>& GetKeepAliveCache() const { return m_KeepAlive; }
    KelCacheOfDestroyedElements* GetCurrentCache() const { return m_Cache; }

    uint64_t GetCacheID() const { return m_CacheID; }
    // That of the next cache.
    static uint64_t GetCounterID() { return m_CounterID; }
    // How many caches are alive.
    static uint64_t GetPendingCaches() { return m_PendingCaches; }

protected:
    // Takes the host's cache over; may be null.
    explicit vVolCacheOfDestroyedElements(KelCacheOfDestroyedElements* cache);
    ~vVolCacheOfDestroyedElements() override;

private:
    KelCacheOfDestroyedElements* m_Cache;
    ONK::vSmartPtr<vVolCacheOfDestroyedElements> m_KeepAlive;  // the next newer one
    const uint64_t m_CacheID;

    static std::atomic<uint64_t> m_CounterID;
    static std::atomic<uint64_t> m_PendingCaches;
};
