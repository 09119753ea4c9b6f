/*
 * Answers queries about the host's passes and cameras and forwards camera events to the host's
 * callbacks. The filter map is a snapshot: after a change to the passes it stays as it was until
 * UpdateCustomFiltersMap runs again.
 */
#include <Arbor/CustomPassManager.h>

#include <set>

const std::vector<CustomPassDesc*>& CustomPassManager::GetPassesAtLocation(
    CustomPassDesc::EPassLocation location) const {
    // Static, so that the reference returned for a location of 8 or more stays valid.
    static const std::vector<CustomPassDesc*> s_None;
    return location < m_Passes.size() ? m_Passes[location] : s_None;
}

void CustomPassManager::UpdateCustomFiltersMap() {
    constexpr uint32_t kMaxFilters = 16;
    // The set merges duplicates and sorts, so the order of the passes doesn't matter: filters 7,
    // 3, 7 give 3 the number 0 and 7 the number 1.
    std::set<CustomPassFilter> filters;
    for (const auto& passes : m_Passes) {
        for (const CustomPassDesc* const pass : passes) {
            if (pass && pass->GetKind() == CustomPassDesc::eRenderSG) {
                const auto& used = static_cast<const CustomPassRenderSGDesc*>(pass)->GetCustomFilters();
                filters.insert(used.begin(), used.end());
            }
        }
    }
    m_CustomFilters.clear();
    for (const CustomPassFilter& filter : filters) {
        // With more than 16 filters the highest values go without a number.
        if (m_CustomFilters.size() == kMaxFilters) {
            break;
        }
        m_CustomFilters.emplace(filter.Value(), static_cast<uint32_t>(m_CustomFilters.size()));
    }
}

const CustomPassCamera* CustomPassManager::GetCamera(uint32_t id) const {
    const auto found = m_Cameras.find(id);
    return found == m_Cameras.end() ? nullptr : &found->second;
}

bool CustomPassManager::NotifyCamera(uint32_t id, Kel3DViewpoint* previous, Kel3DViewpoint* current,
                                     uint32_t reason) const {
    // Without a callback the answer is false.
    return m_OnCamera && m_OnCamera(id, previous, current, reason);
}

int CustomPassManager::NotifyCameraPassThrough(uint32_t id, const double* baseView,
                                               const double* baseProjection, double* latestView,
                                               double* latestProjection) const {
    return m_OnCameraPassThrough
               ? m_OnCameraPassThrough(id, baseView, baseProjection, latestView, latestProjection)
               : 0;
}
