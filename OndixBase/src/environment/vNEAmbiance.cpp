#include "environment/vNEAmbiance.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "model/vNEPassSystemUpdater.h"
#include "views/vNEViewpointFilters.h"
#include "views/vNEViewpointRenderData.h"

KelRurInfiniteEnvironmentExtendedData* vNEAmbiance::FindEnvironment(const KelSupport& support) {
    KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    return environment != nullptr ? environment->GetData() : nullptr;
}

void vNEAmbiance::SaveSupportAmbiance(const KelSupport& support, const vNEShadows*,
                                      vNEViewpointRenderData& data, vNEPassSystemUpdater& updater, bool) {
    KelRurInfiniteEnvironmentExtendedData* const environment = FindEnvironment(support);
    data.m_UnitRatio = environment != nullptr ? environment->m_UnitRatio : 1.0f;
    if (environment != nullptr) {
        data.m_Gamma = environment->m_Gamma;
    }
    // There is no ground that could be drawn.
    using namespace vNEViewpointFilters;
    for (const vNEPassFilter::EType filter : {eGround, eGrid, eGridOverlay}) {
        data.EnableFilter(filter);
    }
    if (m_IsChanged) {
        m_IsChanged = false;
        updater._CompareGlobalLighting(m_Saved ? &*m_Saved : nullptr, environment,
                                       support.GetLetter()->GetCurrentQuality(true));
        m_Saved.reset();
        if (environment != nullptr) {
            m_Saved = *environment;
        }
    }
}
