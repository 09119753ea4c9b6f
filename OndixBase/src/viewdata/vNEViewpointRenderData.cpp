/*
 * Keeps what the passes of a viewpoint read: lights sorted by kind, probes, shader options and the
 * passes to skip. Lights are cleared, then added, and UpdateLightShaderOptions must run after
 * that, since it derives the options from the filled lists.
 */
#include "viewdata/vNEViewpointRenderData.h"

#include <Anvil/vRenderEngineConfig.h>

#include <atomic>

#include "vNESettings.h"

namespace {

// On until the configuration exists; then settled for the process.
uint8_t AreCountersWanted() {
    // -1 means undecided. Threads that meet it together may each work out the answer, and the
    // atomic keeps their stores free of a data race.
    static std::atomic<int> s_Wanted{-1};
    int wanted = s_Wanted;
    if (wanted < 0) {
        const vRenderEngineConfigManager* const manager = vRenderEngineConfigManager::GetInstance();
        if (manager == nullptr) {
            return 1;
        }
        const vRenderEngineConfig* const config = manager->GetConfig();
        wanted = vNESettings::GetInt("RurRasterizerCounters", 0) > 0 ||
                 (config != nullptr && config->IsCounterEnabled());
        s_Wanted = wanted;
    }
    return wanted != 0;
}

}  // namespace

vNEViewpointRenderData::vNEViewpointRenderData() {
    m_RasterizerCounters = AreCountersWanted();
}

const vNEIBLRecords& vNEViewpointRenderData::GetProbes(uint32_t index) const {
    static const vNEIBLRecords s_None;
    // Indices 0 and 2 give the viewpoint's own probes, 1 and 3 the ambiance probes. The static
    // empty set keeps the returned reference valid when there are none.
    if (index % 2 == 0) {
        return m_ClipAndProbes.m_Probes;
    }
    return m_AmbianceProbes != nullptr ? *m_AmbianceProbes : s_None;
}

void vNEViewpointRenderData::AddLight(const ONK::vSmartPtr<vLight>& light) {
    // Indexed by m_Kind, so the order must match its values. A null light or a kind past the table
    // is left out.
    static constexpr vLights vNEViewpointRenderData::*s_ListByKind[] = {
        &vNEViewpointRenderData::m_PointLights, &vNEViewpointRenderData::m_DirectionalLights,
        &vNEViewpointRenderData::m_SpotLights, &vNEViewpointRenderData::m_ProfileLights,
        &vNEViewpointRenderData::m_AreaLights};
    if (light && light->m_Kind < std::size(s_ListByKind)) {
        (this->*s_ListByKind[light->m_Kind]).push_back(light);
    }
}

void vNEViewpointRenderData::AddIndexedLight(const ONK::vSmartPtr<vLight>& light, uint32_t firstLayer) {
    if (light) {
        m_Shadow.m_ShadowLights.push_back({light, firstLayer});
    }
}

void vNEViewpointRenderData::ClearLights() {
    for (vLights* const lights :
         {&m_PointLights, &m_DirectionalLights, &m_SpotLights, &m_ProfileLights, &m_AreaLights}) {
        lights->clear();
    }
    m_Shadow.m_ShadowLights.clear();
    m_Shadow.m_GroundLights.clear();
    // The profile map and its indices go with the lights; stale indices could switch on
    // eSeveralLightProfiles later.
    m_ClipAndProbes.m_LightProfileMap.Reset();
    m_ProfileMapIndices.clear();
}

void vNEViewpointRenderData::UpdateLightShaderOptions() {
    // Starts from nothing because the steps below only enable options and wouldn't remove one
    // whose lights are gone.
    m_LightShaderOptions = {};
    const auto enable = [this](vShaderOptions::ECommonShaderOption option, size_t value) {
        m_LightShaderOptions = vShaderOptions::EnableOption(
            m_LightShaderOptions, vShaderOptions::GetCommonOptionIndex(option), static_cast<uint16_t>(value));
    };
    if (!m_ProfileLights.empty()) {
        enable(vShaderOptions::eProfileLightCount, m_ProfileLights.size());
        if (m_ProfileMapIndices.size() > 1) {
            enable(vShaderOptions::eSeveralLightProfiles, 1);
        }
    }
    if (!m_AreaLights.empty()) {
        enable(vShaderOptions::eAreaLightCount, m_AreaLights.size());
    }
}

void vNEViewpointRenderData::RunPasses(vNEPassFilter::EType type, bool run) {
    if (type != vNEPassFilter::EType::None) {
        // The set holds skipped passes, hence the negation: run = true clears the bit.
        m_SkippedPasses.set(vNEPassFilter::GetFilter(type), !run);
    }
}
