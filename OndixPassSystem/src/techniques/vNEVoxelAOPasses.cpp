/*
 * Voxelises the scene into a 3D texture, fills its mip levels, then traces cones through it to
 * darken the image by ambient occlusion. The volume's name in the frame's targets links the two
 * entry points, so _GenerateVoxelMap has to run before _GenerateVoxelAO in a frame. Size and mip
 * count are derived from the scene's data by the same helpers in both, which keeps the shader
 * options in step with the texture. Without voxel data, neither entry point adds a pass.
 */
#include "techniques/vNEVoxelAOPasses.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <bit>

#include "generation/vNEPostEffects.h"
#include "model/vNEPassSwitches.h"
#include "model/vNEPassSystemEffectSets.h"
#include "techniques/vNEComputeGroups.h"
#include "techniques/vNEPassOptions.h"
#include "techniques/vNEViewMaps.h"

namespace {

using vEffectSets = vNEPassSystemEffectSets;

// Values of m_MipmapMode: 0 leaves the mips to the renderer, 1 to 3 run the compute shader with
// that mode as its option, and higher values add no mip pass.
enum EMipmaps : uint32_t { eByRenderer, eLastByShader = 3 };
// Passed to FillVoxelAOParameters to say which of the three passes the parameters are for.
enum EParameters : uint32_t { eConeTracing, eDebugView, eDrawing };

// Gives null when the scene has no environment or the environment has no data, so callers must
// test the result before use.
const KelRurVoxelAOData* GetData(const KelSupport& support) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    return environment && environment->GetData()
               ? environment->GetData()->GetGlobalLighting()->GetVoxelAOData()
               : nullptr;
}

// A size of 0 becomes 1, so the texture has no empty dimension and the mip limit below stays at
// least 1.
uint32_t GetSize(const KelRurVoxelAOData& data) {
    return std::max(data.GetVoxelSize(), 1u);
}

// The upper limit is the length of a full mip chain, which is the bit width of the size. For 128
// that is 8 levels, 128 down to 1, so a request for 12 gives 8 and a request for 0 gives 1.
uint32_t GetMipCount(const KelRurVoxelAOData& data) {
    return std::clamp(data.GetVoxelMipLevels(), 1u, static_cast<uint32_t>(std::bit_width(GetSize(data))));
}

void SetOption(vNEPostEffectDesc& effect, const char* name, uint32_t value) {
    effect.m_Parameters.SetParamShaderOption(name, true, value, KelRurParameters::s_Constant);
}

// Groups cover the width and height of a cubic level, with a single group in depth. Callers hand
// the depth to the shader as an option instead.
vNEPassComputeShader MakeComputePass(const char* material, uint32_t size) {
    vNEPassComputeShader pass;
    pass.m_MaterialName = material;
    const float groups = CountComputeGroups(static_cast<float>(size));
    pass.m_GroupSize = {groups, groups, 1};
    return pass;
}

}  // namespace

void vNEVoxelAOPasses::_GenerateVoxelMap(KelSupport& support) {
    const KelRurVoxelAOData* const data = GetData(support);
    if (!m_Algo.RequiredMaps[vNERequiredMap::VoxelMap] || !data) {
        return;
    }
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eVoxelAO);
    const uint32_t size = GetSize(*data);
    const vNEPassSystemTextureDesc volume{
        .m_Access = vNEPassSystemTextureDesc::ReadWrite,
        .m_SizeMode = vNEPassSystemTextureDesc::FixedSize,
        .m_Target = vNEPassSystemTextureDesc::Texture3D,
        .m_Width = static_cast<float>(size),
        .m_Height = static_cast<float>(size),
        .m_Depth = size,
        .m_MipLevels = GetMipCount(*data),
        .m_Format = data->m_MipmapMode == 3 ? vTextureFormat::RGBA8 : vTextureFormat::R8,
        .m_Context = vNEPassSystemContext::PassSystemRuntimePersistent};
    {
        // The voxel camera is needed only while the volume is cleared and drawn; the scope ends
        // before the mip passes are added.
        const vNEScope camera = m_Stacks._PushCamera(vNEPassSystemCamera::EType::Voxel);
        m_Targets.m_VoxelMap = m_Resources._AcquireRenderTarget("VoxelImage", volume);
        _ClearVoxels(*data);
        _DrawVoxels(*data);
    }
    _GenerateVoxelMips(*data, volume);
}

// Has to precede _DrawVoxels, which writes only where there is geometry and would otherwise leave
// old voxels in the persistent volume.
void vNEVoxelAOPasses::_ClearVoxels(const KelRurVoxelAOData& data) {
    vNEPassComputeShader pass = MakeComputePass("PostEffect_VoxelMapClear", GetSize(data));
    pass.AddInput(m_Targets.m_VoxelMap);
    SetPassOption(pass, "IMAGE_DEPTH", GetSize(data));
    m_Passes._AddPass(pass);
}

// Draws opaque and skin geometry with the volume bound as an image, so the result comes from
// shader image writes and not from the colour target.
void vNEVoxelAOPasses::_DrawVoxels(const KelRurVoxelAOData& data) {
    enum EMethod : uint32_t { ePlain, eWithDerivatives, eConservative };

    // Nothing is written to it: it gives the rasteriser a viewport of the volume's size.
    const auto size = static_cast<float>(GetSize(data));
    const vNETemporaryTarget viewport(m_Resources.m_Pool, {.m_SizeMode = vNEPassSystemTextureDesc::FixedSize,
                                                           .m_Width = size,
                                                           .m_Height = size,
                                                           .m_Format = vTextureFormat::R8});
    vNEPassRenderSceneGraph pass;
    pass.SetShaderOption("UseGeometryStage", 1);
    pass.SetShaderOption("VoxelMapGeneration", 1);
    // Methods above eConservative skip this call and keep the effect the pass already has.
    if (data.m_VoxelisationMethod <= eConservative) {
        pass.SetEffect("NESceneEffectEx", "Voxel",
                       data.m_VoxelisationMethod == eConservative ? "VoxelMap_Conservative" : "VoxelMap");
    }
    if (data.m_VoxelisationMethod == eWithDerivatives) {
        pass.SetShaderOption("USE_DERIVATIVE", 1);
    }
    SetPassOption(pass, "MIPMAP_MODE", data.m_MipmapMode);
    // Zero means no debug direction, so the shader's index is one lower: a setting of 3 gives
    // DEBUG_DIR 2.
    if (data.m_DebugVoxelisationDirection != 0) {
        SetPassOption(pass, "DEBUG_DIR", data.m_DebugVoxelisationDirection - 1);
    }
    pass.AddFilter(vNEFilter::EType::Opaque);
    pass.AddFilter(vNEFilter::EType::Skin);
    m_Resources._Bind(pass, m_Targets.m_VoxelMap, vNEEffectPass::EBinding::Image, "voxelMap");
    const vNEScope fbo = m_FrameBuffers._PushFBO(viewport.GetName(), {}, 1);
    m_Passes._AddPass(pass);
    // Image writes aren't ordered against later reads by themselves; the barrier makes the voxels
    // visible to the mip and cone passes.
    m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::ShaderImageAccess, "Voxel Image Barrier"));
}

// Either hands the whole chain to the renderer or builds it level by level, each from the one
// before.
void vNEVoxelAOPasses::_GenerateVoxelMips(const KelRurVoxelAOData& data,
                                          const vNEPassSystemTextureDesc& volume) {
    const std::string& map = m_Targets.m_VoxelMap;
    if (data.m_MipmapMode == eByRenderer) {
        vNEPassGenerateMips pass("Generate Voxel Map Mips");
        pass.m_Texture = map;
        m_Passes._AddPass(pass);
        return;
    }
    if (data.m_MipmapMode > eLastByShader) {
        return;
    }
    std::vector<std::string> levels;
    for (uint32_t i = 0; i < volume.m_MipLevels; ++i) {
        levels.push_back(m_Resources.m_Pool.AcquireMip(map, i));
    }
    uint32_t size = volume.m_Depth;
    // Level 0 was drawn already, so the loop starts at 1 and halves the size first. A size of 5
    // has at most 3 levels, 5, 2 and 1; the limit in GetMipCount keeps the size from reaching 0.
    for (size_t i = 1; i < levels.size(); ++i) {
        size /= 2;
        vNEPassComputeShader pass = MakeComputePass("PostEffect_VoxelMipmap", size);
        pass.AddInput(levels[i - 1]);
        pass.AddInput(levels[i]);
        SetPassOption(pass, "MIPMAP_DEPTH", size);
        SetPassOption(pass, "MIPMAP_MODE", data.m_MipmapMode);
        m_Passes._AddPass(pass);
        // The next turn reads the level just written, so the barrier has to stand between the two
        // dispatches.
        m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::ShaderImageAccess, "Voxel Mipmap Image Barrier"));
    }
}

void vNEVoxelAOPasses::_GenerateVoxelAO(KelSupport& support, bool dynamic) {
    const KelRurVoxelAOData* const data = GetData(support);
    if (!m_Algo.VoxelAO || !data) {
        return;
    }
    const uint32_t technique = dynamic ? vEffectSets::eDynamic : vEffectSets::eStatic;
    // Has to live until both the cone and debug passes are added, because it makes the frame's
    // depth and normal names stand for the current view's slices.
    const vNEViewMaps maps(m_Frame);
    _TraceCones(*data, technique);
    if (data->m_Debug) {
        _DrawDebugView(*data, technique);
    }
}

// Draws the occlusion straight into the current frame buffer, or, for a multisampled one with
// m_SeparateMap set to 1, into a map of its own that a second pass then draws over the frame.
void vNEVoxelAOPasses::_TraceCones(const KelRurVoxelAOData& data, uint32_t technique) {
    vNEPostEffectDesc effect;
    effect.m_MaterialName = "PostEffect_VoxelAO";
    effect.SetTexture("s_VoxelMap", m_Targets.m_VoxelMap);
    effect.SetTexture("s_ZMap", "ZMap");
    effect.SetTexture("s_NormalMap", "NormalMap");
    vEffectSets::FillVoxelAOParameters(effect.m_Parameters, effect.m_DataSourceName, eConeTracing, data,
                                       technique);
    if (data.m_RadiusRelative == 1) {
        SetOption(effect, "DYNAMIC_RADIUS", 1);
    }
    SetOption(effect, "VOXEL_MIP_MAX", GetMipCount(data));
    SetOption(effect, "VOXEL_SIZE", GetSize(data));
    SetOption(effect, "MIPMAP_MODE", data.m_MipmapMode);
    SetOption(effect, "NUM_AO_STEPS", data.m_StepCount);

    // Cones for each sample would cost too much.
    const bool hasOwnMap =
        m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount > 1 && data.m_SeparateMap == 1;
    if (!hasOwnMap) {
        vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
        return;
    }
    SetOption(effect, "OUTPUT_AO_VALUE", 1);
    // The map should hold the bare occlusion value, so the effect replaces the contents here;
    // combining with the image is left to the draw pass below.
    effect.m_InstanceTechnique = "PostProcessReplace";
    const std::string map = m_Resources._AcquireRenderTarget("VoxelAOMap", {.m_Format = vTextureFormat::R8});
    {
        const vNEScope fbo = m_FrameBuffers._PushFBO(map, {}, 1);
        m_Passes._ClearAll({0, 0, 0, 0}, 1.0f, 0);
        vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
    }
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_AO_Draw";
    pass.m_InstanceTechnique = "PostProcess";
    vEffectSets::FillVoxelAOParameters(pass.m_Parameters, pass.m_DataSourceName, eDrawing, data, technique);
    pass.SetTexture("s_AoMap", map);
    m_Passes._AddPass(pass);
}

// Added after the cones, so the view of the voxels lands on top of their result.
void vNEVoxelAOPasses::_DrawDebugView(const KelRurVoxelAOData& data, uint32_t technique) {
    vNEPostEffectDesc effect;
    effect.m_MaterialName = "PostEffect_VoxelMap_Debug";
    effect.SetTexture("s_SourceTex", m_Targets.m_VoxelMap);
    effect.SetTexture("s_ZMap", "ZMap");
    vEffectSets::FillVoxelAOParameters(effect.m_Parameters, effect.m_DataSourceName, eDebugView, data,
                                       technique);
    if (data.m_DebugDepthTest) {
        SetOption(effect, "DEBUG_ZTEST", 1);
    }
    SetOption(effect, "DEBUG_MIP", data.m_DebugMip);
    SetOption(effect, "DEBUG_COLORMODE", data.m_DebugColorMode);
    // Shifted by one as in _DrawVoxels, with 0 meaning no direction.
    if (data.m_DebugDirection != 0) {
        SetOption(effect, "DEBUG_DIR", data.m_DebugDirection - 1);
    }
    vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
}
