#include "environment/vNESceneLightSystem.h"

#include <Arbor/KelColorMap.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewpoint.h>
#include <Arbor/l_KelSupport.h>

#include "views/vNEShadows.h"
#include "views/vNEViewpointFilters.h"
#include "views/vNEViewpointRenderData.h"

void vNESceneLightSystem::Update(vNEViewpointRenderData& data, const KelSupport& support,
                                 KelViewpoint& viewpoint, const vNEAmbiance*, const vCamera&,
                                 vNEShadows* shadows) {
    data.ClearLights();
    data.m_MainLightDirection = {0, 0, 0};
    ONK::vTVec3<float>& ambient = data.m_AmbientLighting;
    support.GetGlobalAmbientLight(ambient.x, ambient.y, ambient.z);
    if (const KelColorMap* const colors = support.GetColorMap()) {
        ONK::vTVec3<float>& color = data.m_Lowlighting;
        colors->GetColor(KelColorMap::eSecondState, &color.x, &color.y, &color.z);
    }
    if (shadows != nullptr) {
        _SelectShadowPasses(data, support, viewpoint, *shadows);
    }
}

void vNESceneLightSystem::_SelectShadowPasses(vNEViewpointRenderData& data, const KelSupport& support,
                                              KelViewpoint& viewpoint, const vNEShadows& shadows) {
    const l_KelSupport& letter = *support.GetLetter();
    if (!letter.GetUpToDateFlag(3)) {
        DirtifyLightsAndSprites();
    }
    const RurQualityData& quality = letter.GetCurrentQuality(!letter.IsDynamicMode());
    const bool hasGround = quality.m_GroundShadowsAllowed && shadows.m_GroundShadowCount != 0;
    const bool hasScene = quality.m_ShadowMapsAllowed && shadows.m_MainViewLightCount != 0;

    const auto select = [&](vNEPassFilter::EType filter, bool runs, bool& isDirty) {
        if (runs) {
            data.DisableFilter(filter);
            viewpoint.SetSpriteUpToDateFlag(0);
            isDirty = false;
        } else {
            data.EnableFilter(filter);
        }
    };
    // Cascades follow the camera, so they are drawn in every frame.
    select(vNEViewpointFilters::eSceneShadows,
           shadows.m_CascadedLightIndex >= 0 || (m_AreShadowsDirty && (hasGround || hasScene)),
           m_AreShadowsDirty);
    select(vNEViewpointFilters::eGroundShadows, m_AreGroundShadowsDirty && hasGround,
           m_AreGroundShadowsDirty);
}
