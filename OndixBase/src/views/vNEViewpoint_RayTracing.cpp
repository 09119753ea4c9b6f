/*
 * Works out which ray tracing effects the viewpoint uses for still and for moving frames, and
 * turns the backend's ray tracing feature on or off to match. _RefreshRayTracing keeps the old
 * settings, has new ones computed from quality, environment and shadows, and compares the two. A
 * difference invalidates the main pass system and the shadows, so it has to run before the pass
 * system is refreshed for the change to show in the same frame.
 */
#include <Anvil/vBackendManager.h>
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vNullCS.h>
#include <OndixKernel/vLog.h>
#include <Trowel/KelChecks.h>
#include <Visor/vOpenXRCompositor.h>

#include "environment/vNEAmbiance.h"
#include "viewdata/vNEShadows.h"
#include "views/vNEViewpoint.h"

void vNEViewpoint::_RefreshRayTracing(const KelSupport& support) {
    // Without support the method ends here and both sets of properties keep the values they had.
    if (!_IsSupported(vCapabilitiesManager::eRayTracing)) {
        return;
    }
    vRasterizerManager* const rasterizer = vRasterizerManager::GetInstance();
    if (rasterizer == nullptr) {
        Check_Pointer_Failed__("rastManager");
        return;
    }
    rasterizer->EnableRayTracing(true);

    // Copies, because the next call overwrites both members.
    const RTXAlgoProperties previousStatic = m_StaticRTX;
    const RTXAlgoProperties previousDynamic = m_DynamicRTX;
    _RefreshRayTracingSettings(support);
    if (m_StaticRTX != previousStatic || m_DynamicRTX != previousDynamic) {
        InvalidatePassSystemOfKind(vNEPassSystemFactory::EType::eMain);
        if (m_Shadows) {
            m_Shadows->Invalidate();
        }
    }
    // m_AmbientOcclusion sums up the other effects and the debug view, so reflections alone also
    // count as on. One of the two sets is enough.
    const bool wasOn = previousStatic.m_AmbientOcclusion || previousDynamic.m_AmbientOcclusion;
    const bool isOn = m_StaticRTX.m_AmbientOcclusion || m_DynamicRTX.m_AmbientOcclusion;
    constexpr uint32_t kRayTracingFeature = 1;
    // Asks only on the change from off to on, so that each request is matched by one release when
    // the last effect goes. Asking every frame would upset that balance.
    if (isOn && !wasOn) {
        vBackendManager::RequestFeature(kRayTracingFeature);
    } else if (wasOn && !isOn) {
        // The scene and m_NullCS are told to stop before the feature is given back.
        if (m_DirectScene) {
            m_DirectScene->InvalidateRayTracing();
        }
        m_NullCS->DisableRT();
        vBackendManager::UnrequestFeature(kRayTracingFeature);
    }
}

void vNEViewpoint::_RefreshRayTracingSettings(const KelSupport& support) {
    m_StaticRTX = _ComputeRTXAlgoProperties(support, true);
    m_DynamicRTX = _ComputeRTXAlgoProperties(support, false);
    // What a still frame doesn't trace, a moving one doesn't either.
    for (bool RTXAlgoProperties::*const algorithm :
         {&RTXAlgoProperties::m_AmbientOcclusion, &RTXAlgoProperties::m_HashGridAO,
          &RTXAlgoProperties::m_HashGridShadows, &RTXAlgoProperties::m_HashGridAOWithIBL,
          &RTXAlgoProperties::m_SpecularShadows}) {
        // A static false forces the dynamic value to false, while a static true leaves it as it
        // is. The reflection members are not in the list and keep what the dynamic quality gave.
        m_DynamicRTX.*algorithm &= m_StaticRTX.*algorithm;
    }
}

vNEPassSystemFactory::RTXAlgoProperties vNEViewpoint::_ComputeRTXAlgoProperties(const KelSupport& support,
                                                                                bool isStatic) const {
    if (vOpenXRCompositor::GetInstance() != nullptr) {
        // A local static is initialised once, so the message is logged a single time although this
        // runs twice per refresh.
        static const bool s_IsLogged = (ONK::LogDefault(5, "Disable HQAO on OpenXR"), true);
        (void)s_IsLogged;
        return {};
    }
    const l_KelSupport& letter = *support.GetLetter();
    const RurQualityData& quality = letter.GetCurrentQuality(isStatic);
    const KelRurInfiniteEnvironmentExtendedData* const environment = vNEAmbiance::FindEnvironment(support);
    // The null test comes first and guards the call behind it. Without an environment there is
    // neither occlusion nor reflection, but hash grid shadows remain possible.
    const bool hasOcclusion =
        environment != nullptr && environment->GetGlobalLighting()->GetSSAOData() && quality.m_AOAllowed;
    RurRTReflectionsInfo reflections;
    letter.GetRTReflectionsSettings(reflections);

    RTXAlgoProperties rtx;
    rtx.m_HashGridAO = hasOcclusion && quality.m_AOMode == 2;
    rtx.m_HashGridAOWithIBL = hasOcclusion && quality.m_AOMode == 3;
    rtx.m_SpecularShadows = rtx.m_HashGridAOWithIBL && quality.m_AOWithIBL;
    // Reads the count in m_Shadows, so the shadows have to be updated earlier in the frame.
    rtx.m_HashGridShadows = quality.m_RayTracedShadow && m_Shadows && m_Shadows->m_SkippedPointLightCount > 0;
    if (environment != nullptr) {
        rtx.m_ScreenSpaceReflections = quality.m_ReflectionMode == 2;
        // Mode 2 selects screen space reflections, modes 1 and 3 both select m_Reflections, and
        // other modes select neither.
        rtx.m_Reflections = quality.m_ReflectionMode == 3 || quality.m_ReflectionMode == 1;
        rtx.m_TransparentScreenSpaceReflections = quality.m_SpecularReflections || reflections.m_Specular;
    }
    // All of them go through the scene's acceleration structure, as its debug view does.
    rtx.m_AmbientOcclusion = rtx.m_HashGridAO || rtx.m_HashGridAOWithIBL || rtx.m_HashGridShadows ||
                             rtx.m_ScreenSpaceReflections || rtx.m_Reflections ||
                             rtx.m_TransparentScreenSpaceReflections || letter.GetDebugBVH().m_On;
    return rtx;
}
