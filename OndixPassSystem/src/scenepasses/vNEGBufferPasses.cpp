/*
 * Records the depth prepass and the maps of surface positions that ray-traced effects start from.
 * The generating methods return early when the settings do not ask for their work; the two that
 * make maps declare and clear them before drawing. Names of finished maps go into m_Targets, where
 * later passes look them up. _GenerateRTGBuffer has to come before _GenerateRTGBufferTransparent,
 * which tests against the m_GBufferZ it fills. Scopes and saved values act until their block ends,
 * so where they are declared decides which passes they affect.
 */
#include "scenepasses/vNEGBufferPasses.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "generation/vNESceneDepthOptions.h"
#include "generation/vNETargetCopies.h"
#include "scenepasses/vNEAuxiliaryMaps.h"
#include "scenepasses/vNEScenePasses.h"
#include "techniques/vNEGroundPasses.h"

using ELocation = vNEFrameTargets::ELocation;

void vNEGBufferPasses::_DrawSolids(KelSupport& support) {
    // Capping is off while these passes are recorded, since they also serve targets that take
    // depth or positions, where capping maps have no use.
    const vNESavedValue noCapping(m_Algo.MultiColorCapping, false);
    vNEScenePasses scene(m_Frame);
    scene._GenerateOpaquePass(support);
    scene._GenerateSkinPass(support);
    scene._GenerateAlphaTestPass(support);
}

void vNEGBufferPasses::_GenerateZPrepass(KelSupport& support) {
    if (!m_Algo.ZPrepass && !m_Algo.ZFightRemoval) {
        return;
    }
    const vNESavedValue zOnly(m_State.m_ZOnly, true);
    // The prepass attaches no colour and fills the depth target that is already current, so the
    // passes after it meet this depth.
    const vNEScope fbo =
        m_FrameBuffers._PushFBO({}, m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget(), 1);
    {
        // The inner block ends the ZOnly option before the copy below, which must not inherit it;
        // the frame buffer with the depth to copy is still pushed then.
        const vNEScope option = m_Passes._PushGlobalShaderOption("ZOnly", 1);
        _DrawSolids(support);
    }
    if (m_Algo.RequiredMaps[vNERequiredMap::ZMapCopy]) {
        vNETargetCopies(m_Frame)._CopyDepthBufferTo(vNEAuxiliaryMaps(m_Frame)._DeclareZMapCopy());
    }
}

std::string vNEGBufferPasses::_DeclareMap(const char* name, vTextureFormat::Type format, bool writable,
                                          vNEPassSystemContext context) {
    auto desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
    if (writable) {
        desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    }
    desc.m_Context = context;
    // The suffix becomes part of the resource name, so a map is looked up under the name that goes
    // with the current sample setting.
    return m_Resources._AcquireRenderTarget(name + m_Targets.m_MSAASuffix, desc);
}

void vNEGBufferPasses::_DeclareOutput(uint32_t location, const char* name, vTextureFormat::Type format,
                                      vNEPassSystemContext context) {
    m_Targets.m_Outputs[location] = _DeclareMap(name, format, true, context);
}

void vNEGBufferPasses::_ClearOutput(uint32_t location, const std::string& depth) {
    // The clear has a frame buffer of its own with this one output. An empty depth name leaves
    // depth out of it.
    const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_Outputs[location], depth, 1);
    m_Passes._ClearAll({0, 0, 0, 0}, 1.0f, 0);
}

void vNEGBufferPasses::_GenerateRTGBuffer(KelSupport& support) {
    if (!m_Algo.RayTracedEffects || !m_Algo.RequiredMaps[vNERequiredMap::WorldPosMap] ||
        m_Algo.LargeAsmStep != 0) {
        return;
    }
    RurRTAOInfo settings;
    support.GetLetter()->GetRTAOSettings(settings);
    const bool isLegacyOrigin = (settings.m_Flags & RurRTAOInfo::eLegacyRayOrigin) != 0;

    // Collects the locations to clear and attach later. The legacy origin without specular shadows
    // leaves one entry; the other origin with specular shadows makes four.
    std::vector<uint32_t> outputs = {ELocation::eWorldPosition};
    _DeclareOutput(ELocation::eWorldPosition, "WorldPosMap", vTextureFormat::RGBA32UI);
    if (!isLegacyOrigin) {
        outputs.push_back(ELocation::eAdditionalData);
        _DeclareOutput(ELocation::eAdditionalData, "GBufferAdditionalDataMap", vTextureFormat::R16F);
    }
    m_Targets.m_GBufferZ = _DeclareMap("GBufferZ", m_Settings.m_DepthFormat);
    const std::string dummyColor = _DeclareMap("GBufferDummyColor", vTextureFormat::R8);
    if (m_Frame.m_RTX.m_SpecularShadows) {
        for (const auto& [location, name] :
             {std::pair{ELocation::eMaterialInfo1, "matEval1"}, {ELocation::eMaterialInfo2, "matEval2"}}) {
            outputs.push_back(location);
            _DeclareOutput(location, name, vTextureFormat::RGBA32UI,
                           vNEPassSystemContext::PassSystemRuntimePersistent);
        }
    }
    for (const uint32_t location : outputs) {
        // The same depth is cleared again with each output, which costs no content because nothing
        // has been drawn into it yet.
        _ClearOutput(location, m_Targets.m_GBufferZ);
    }

    const vNESavedValue zOnly(m_State.m_ZOnly, true);
    // The dummy takes the ordinary colour slot; the real outputs are attached at their own
    // locations below.
    const vNEScope fbo = m_FrameBuffers._PushFBO(dummyColor, m_Targets.m_GBufferZ, 1);
    for (const uint32_t location : outputs) {
        m_FrameBuffers._AttachColorBufferAt(location);
    }
    const vNEScope worldPosition = m_Passes._PushGlobalShaderOption("OutputWorldPos", 1);
    const vNEScope nothingElse = m_Passes._PushGlobalShaderOption("OutputWorldPosOnly", 1);
    // Declared empty outside the condition, so that an option pushed inside it lasts through the
    // drawing.
    vNEScope legacyOrigin;
    if (isLegacyOrigin) {
        legacyOrigin = m_Passes._PushGlobalShaderOption("UseLegacyRayOriginOffset", 1);
    }
    vNEScope materials;
    if (m_Frame.m_RTX.m_SpecularShadows) {
        materials = m_Passes._PushGlobalShaderOption("OutputMaterialEval", 1);
    }
    _DrawSolids(support);
    vNEGroundPasses(m_Frame)._GenerateGroundWriteZ();
}

void vNEGBufferPasses::_GenerateRTGBufferTransparent(KelSupport&) {
    if (!m_Algo.TransparentRTSSR || !m_Algo.RequiredMaps[vNERequiredMap::WorldPosTranspMap]) {
        return;
    }
    static constexpr std::array s_Outputs = {ELocation::eWorldPositionTransparent,
                                             ELocation::eAdditionalDataTransparent};
    _DeclareOutput(s_Outputs[0], "WorldPosTranspMap", vTextureFormat::RGBA32UI);
    _DeclareOutput(s_Outputs[1], "GBufferAdditionalDataTranspMap", vTextureFormat::R16F);
    const std::string dummyColor = _DeclareMap("GBufferDummyColor", vTextureFormat::R8);
    for (const uint32_t location : s_Outputs) {
        // No depth is passed here: clearing it would wipe the solids' depth that the drawing below
        // tests against.
        _ClearOutput(location, {});
    }

    const vNESavedValue zOnly(m_State.m_ZOnly, true);
    // Behind the solids nothing transparent counts.
    const vNEScope fbo = m_FrameBuffers._PushFBO(dummyColor, m_Targets.m_GBufferZ, 1);
    for (const uint32_t location : s_Outputs) {
        m_FrameBuffers._AttachColorBufferAt(location);
    }
    const vNEScope worldPosition = m_Passes._PushGlobalShaderOption("OutputWorldPosTransp", 1);
    const vNEScope nothingElse = m_Passes._PushGlobalShaderOption("OutputWorldPosOnly", 1);
    _DrawTransparentElements();
}

void vNEGBufferPasses::_DrawTransparentElements() {
    vNEPassRenderSceneGraph pass;
    pass.AddFilter(vNEFilter::EType::Transparent);
    std::string technique = vNEScenePasses(m_Frame)._GetOpaqueTechnique();
    // Comes before SetEffect because the technique name is handed over here and may be changed.
    vNESceneDepthOptions(m_Frame)._ApplyZOnlyOptions(pass, technique);
    pass.SetEffect("NESceneEffectEx", technique, "Default");
    m_Passes._AddPass(pass);

    // The same description serves for the edges: effect and options stay, while the filter is
    // replaced and the clipping plane shift added.
    pass.ClearFilters();
    pass.AddFilter(vNEFilter::EType::TransparentEdge);
    pass.SetShaderOption("ClippingPlaneShift", 1);
    m_Passes._AddPass(pass);
}
