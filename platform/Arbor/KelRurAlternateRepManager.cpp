#include <Arbor/KelRurAlternateRepManager.h>
#include <Arbor/RurSGOccurrenceObserver.h>

#include <map>
#include <set>
#include <utility>

namespace {

std::map<KelRep*, KelRep*>& GetAlternates() {
    static std::map<KelRep*, KelRep*> alternates;
    return alternates;
}

std::set<std::pair<uint32_t, uint32_t>>& GetUnavailableModes() {
    static std::set<std::pair<uint32_t, uint32_t>> modes;
    return modes;
}

}  // namespace

KelRep* KelRurAlternateRepManager::GetAlternateRep(KelRep* rep) {
    const auto found = GetAlternates().find(rep);
    return found != GetAlternates().end() ? found->second : nullptr;
}

void KelRurAlternateRepManager::SetAlternateRep(KelRep* rep, KelRep* alternate) {
    if (alternate) {
        GetAlternates()[rep] = alternate;
    } else {
        GetAlternates().erase(rep);
    }
    if (const RurSGOccurrenceHook* const hook = rep->GetObserverHook()) {
        hook->ReportGeometry();
    }
}

bool RurViewModeServices::IsRepViewModeAvailable(uint32_t repViewMode, uint32_t viewMode) {
    return !GetUnavailableModes().contains({repViewMode, viewMode});
}

void RurViewModeServices::SetRepViewModeAvailable(uint32_t repViewMode, uint32_t viewMode, bool available) {
    if (available) {
        GetUnavailableModes().erase({repViewMode, viewMode});
    } else {
        GetUnavailableModes().insert({repViewMode, viewMode});
    }
}
