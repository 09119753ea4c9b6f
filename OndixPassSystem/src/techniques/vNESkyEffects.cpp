/*
 * Queues two background effects on the shared frame: a copy of the current colour buffer into a
 * reflection map, and a post effect that draws light scattered by the sky. Each one first checks
 * that the algorithm settings ask for it and returns without adding a pass otherwise. The
 * reflection map is passed on through its name in the frame's outputs.
 */
#include "techniques/vNESkyEffects.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "generation/vNEPostEffects.h"
#include "model/vNEPassSystemEffectSets.h"

namespace {

constexpr uint32_t s_RayTracedEarth = 1;  // kind of a ground plane
constexpr uint32_t s_EarthReferential = 1;

}  // namespace

void vNESkyEffects::_GenerateIBLReflexionMap(KelSupport&) {
    // The name is cleared before the check, so a frame that doesn't need the map leaves an empty
    // name rather than one from an earlier call.
    constexpr auto location = vNEFrameTargets::ELocation::eIBLReflection;
    std::string& map = m_Targets.m_Outputs[location];
    map.clear();
    if (!m_Algo.RequiredMaps[vNERequiredMap::IBLReflexionMap]) {
        return;
    }
    map = m_Resources._AcquireRenderTarget("IBLReflexionMap" + m_Targets.m_MSAASuffix,
                                           m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA16F));
    m_Frame._ForEachView([this] { _BlitBackgroundIntoIBL(); });
    // Attached only after every view is copied, since the copy reads colour buffer 0 of this same
    // frame buffer and writes the map.
    m_FrameBuffers._AttachColorBufferAt(location);
}

void vNESkyEffects::_BlitBackgroundIntoIBL() {
    // Both names are local copies, so narrowing them to the current view's slice leaves the shared
    // output name whole for the next view and for the attachment.
    std::string source = m_FrameBuffers._GetColorBufferName(0);
    std::string target = m_Targets.m_Outputs[vNEFrameTargets::ELocation::eIBLReflection];
    const vNESliceViewNameScope sourceSlice(m_Frame, source);
    const vNESliceViewNameScope targetSlice(m_Frame, target);
    vNEPassBlit pass("Blit background into IBL", false, false);
    pass.m_Source = source;
    pass.m_Destination = target;
    m_Passes._AddPass(pass);
}

void vNESkyEffects::_GenerateSkyScattering(KelSupport& support) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    KelRurMediaSkyScatteringData data;
    // A negative result from GetMediaData means there is no scattering data to use; GetPlaneData
    // below is tested the same way.
    if (!m_Algo.Media || !environment || environment->GetMediaData(data) < 0) {
        return;
    }
    vNEPostEffectDesc desc;
    desc.m_MaterialName = "PostEffect_SkyScattering";
    desc.m_Parameters.SetParamTexture("s_EyeMap", KelString("EyeMap"), KelRurParameters::s_Constant);
    if (!m_Algo.ForceZ) {
        desc.m_Parameters.SetParamTexture("s_ZMap", KelString("ZMap"), KelRurParameters::s_Constant);
    }
    vNEPassSystemEffectSets::FillMediaSkyScatteringParameters(desc.m_Parameters, desc.m_DataSourceName, data);
    if (data.m_ReflectedLightAttenuation != 0) {
        desc.m_Options.emplace_back("SCATTERING_REFLECTEDLIGHT_ATTENUATION");
    }
    KelRurPlaneEnvData plane;
    if (m_Algo.GroundActivation && environment->GetPlaneData(plane) >= 0 && plane.m_Active != 0 &&
        plane.m_Kind == s_RayTracedEarth) {
        desc.m_Options.emplace_back("RAYTRACED_EARTH");
    }
    if (environment->GetReferentialSystem() == s_EarthReferential) {
        desc.m_Options.emplace_back("EARTH_REFERENTIAL_SYSTEM");
    }
    vNEPostEffects(m_Frame)._ApplyPostEffect(desc, true);
}
