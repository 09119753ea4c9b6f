/*
 * Keeps two tables for the whole process: the alternate of each replaced rep, and the pairs of
 * view modes that the host ruled out. A change of an alternate is also reported through the
 * replaced rep.
 */
#include <Arbor/KelRurAlternateRepManager.h>
#include <Arbor/RurSGOccurrenceObserver.h>

#include <map>
#include <set>
#include <utility>

namespace {

struct Alternate {
    vCycleBreakerWeakRefPointer m_Rep;  // once it is gone, another one may have its address
    // Not kept alive by the table, so it must be taken away here before it ends.
    KelRep* m_Alternate = nullptr;
};

std::map<KelRep*, Alternate>& GetAlternates() {
    static std::map<KelRep*, Alternate> alternates;
    return alternates;
}

std::set<std::pair<uint32_t, uint32_t>>& GetUnavailableModes() {
    static std::set<std::pair<uint32_t, uint32_t>> modes;
    return modes;
}

}  // namespace

KelRep* KelRurAlternateRepManager::GetAlternateRep(KelRep* rep) {
    const auto found = GetAlternates().find(rep);
    // The address alone isn't enough: an entry left by a rep that is gone counts as none.
    return found != GetAlternates().end() && found->second.m_Rep.Get() == rep ? found->second.m_Alternate
                                                                              : nullptr;
}

void KelRurAlternateRepManager::SetAlternateRep(KelRep* rep, KelRep* alternate) {
    Alternate& entry = GetAlternates()[rep];
    entry.m_Alternate = alternate;
    if (alternate) {
        entry.m_Rep.Set(rep);
    }
    // Fetched before the erase, which ends the entry. The argument itself may point to a rep that
    // is gone, so only this pointer is followed.
    KelRep* const shown = entry.m_Rep.Get();
    if (!alternate) {
        GetAlternates().erase(rep);
    }
    if (shown) {
        shown->m_HasAlternate = alternate != nullptr;
        shown->_ReportBounds();
        if (shown->GetObserverHook()) {
            shown->GetObserverHook()->ReportGeometry();
        }
    }
}

bool RurViewModeServices::IsRepViewModeAvailable(uint32_t repViewMode, uint32_t viewMode) {
    // The order in the pair counts: ruling out {1, 2} leaves {2, 1} available.
    return !GetUnavailableModes().contains({repViewMode, viewMode});
}

void RurViewModeServices::SetRepViewModeAvailable(uint32_t repViewMode, uint32_t viewMode, bool available) {
    if (available) {
        GetUnavailableModes().erase({repViewMode, viewMode});
    } else {
        GetUnavailableModes().insert({repViewMode, viewMode});
    }
}
