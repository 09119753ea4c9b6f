#include "environment/vNEAmbiance.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vNodeBase.h>

#include "model/vNEPassSystemUpdater.h"
#include "views/vNEViewpointFilters.h"
#include "views/vNEViewpointRenderData.h"

vNEAmbiance::vNEAmbiance() = default;
vNEAmbiance::~vNEAmbiance() = default;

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
    if (m_IsQualityDirty) {
        m_IsQualityDirty = false;
        updater._CompareGlobalLighting(m_Saved.get(), environment,
                                       support.GetLetter()->GetCurrentQuality(true));
    }
    if (m_IsSaveDirty) {
        m_IsSaveDirty = false;
        m_Saved.reset(environment != nullptr ? environment->Clone() : nullptr);
    }
}

void vNEAmbiance::RefreshBackgroundAndGround(const KelSupport&, KelViewpoint&, vNESceneLightSystem&,
                                             const vNEShadows*, vNEViewpointRenderData&, uint32_t, vNullCS&) {
}

void vNEAmbiance::Dirtify() {
    m_IsSaveDirty = m_IsQualityDirty = true;
}
void vNEAmbiance::DirtifyGroundColor() {}
void vNEAmbiance::DirtifyGroundShadows() {}
void vNEAmbiance::DirtifyGroundLighting() {}
void vNEAmbiance::DirtifyGroundPosition() {}

void vNEAmbiance::GetLightRecords(std::vector<vNELightRecord*>& records) {
    for (vNELightRecord& record : m_LightRecords) {
        records.push_back(&record);
    }
}
