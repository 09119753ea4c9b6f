/*
 * Owns one of the scheduler's caches of destroyed elements from its renewal to its release, and
 * counts how many are pending. A cache that was replaced holds its successor in m_KeepAlive, so
 * the successor lives at least as long.
 */
#include <Arbor/KelVisualizationScheduler.h>
#include <OndixBase/vVolCacheOfDestroyedElements.h>

#include <new>

std::atomic<uint64_t> vVolCacheOfDestroyedElements::m_CounterID{0};
std::atomic<uint64_t> vVolCacheOfDestroyedElements::m_PendingCaches{0};

ONK::vSmartPtr<vVolCacheOfDestroyedElements> vVolCacheOfDestroyedElements::CreateInstance() {
    return new (std::nothrow)
        vVolCacheOfDestroyedElements(KelVisualizationScheduler::RenewCacheOfDestroyedElements());
}

vVolCacheOfDestroyedElements::vVolCacheOfDestroyedElements(KelCacheOfDestroyedElements* cache)
    : m_Cache(cache), m_CacheID(m_CounterID++) {
    ++m_PendingCaches;
}

vVolCacheOfDestroyedElements::~vVolCacheOfDestroyedElements() {
    --m_PendingCaches;
    if (m_Cache) {
        KelVisualizationScheduler::ReleaseSafelyCacheOfDestroyedElements(m_Cache);
    }
    // With a successor the scheduler's current cache is left alone, because it may already be the
    // newer one.
    if (!m_KeepAlive) {
        // The newest one: nothing is parked any more until there is a next.
        KelVisualizationScheduler::SetCacheOfDestroyedElements(nullptr);
    }
}

bool vVolCacheOfDestroyedElements::IsEmpty() const {
    return !m_Cache || m_Cache->IsEmpty();
}
