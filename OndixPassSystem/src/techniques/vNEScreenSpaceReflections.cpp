/*
 * Adds the passes that find reflections in the rendered picture and draw them. One call of
 * _GenerateSSR prepares blurred colour levels and depth maps, marches rays through the depth,
 * turns the hits into colours, blends these with the last frame if asked, and draws the result.
 * The steps hand their work on through members that hold target names, and an empty name tells a
 * later step that an optional target was not made. The order of the steps is therefore fixed. No
 * step clears the names, so a second call on the same object would still see those of the first.
 */
#include "techniques/vNEScreenSpaceReflections.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <cmath>

#include "factory/vNEMainRendering.h"
#include "generation/vNEMapDrawing.h"
#include "generation/vNEPostEffects.h"
#include "model/vNEPassSystemEffectSets.h"
#include "techniques/vNEReflectionPasses.h"

using vEffectSets = vNEPassSystemEffectSets;

namespace {

constexpr uint32_t s_Live = 0;
// Compared with the shorter side: a picture of 1920 by 8 gets no depth hierarchy, one of 1920 by 9
// does.
constexpr uint32_t s_SmallestHierarchy = 9;  // pixels

vNEPostEffectDesc MakeEffect(const char* material) {
    vNEPostEffectDesc desc;
    desc.m_MaterialName = material;
    return desc;
}

// The part of the picture that a pixel covers. Nothing for an empty picture.
void SetPixelSize(vNEPostEffectDesc& desc, const char* parameter, const std::array<uint32_t, 2>& size,
                  uint32_t attribute = s_Live) {
    // A side of 0 would make the quotient infinite, so the parameter is then left as it was. A
    // size of 1920 by 1080 gives about 0.00052 and 0.00093.
    if (size[0] != 0 && size[1] != 0) {
        desc.m_Parameters.SetParamVector2D(
            parameter, {1.0f / static_cast<float>(size[0]), 1.0f / static_cast<float>(size[1])}, attribute);
    }
}

void SetLevel(vNEPostEffectDesc& desc, const char* parameter, uint32_t level) {
    desc.m_Parameters.SetParamValue(parameter, static_cast<float>(level), s_Live);
}

// The size of a level as a part of the first one's.
void SetScale(vNEPostEffectDesc& desc, const char* parameter, uint32_t level) {
    // Two to the power of minus level: 1 for level 0, 0.5 for level 1, 0.125 for level 3.
    desc.m_Parameters.SetParamValue(parameter, std::ldexp(1.0f, -static_cast<int>(level)), s_Live);
}

void Halve(std::array<uint32_t, 2>& size) {
    // Rounds down, as the sizes of mip levels do: 135 becomes 67. A side of 1 becomes 0, for which
    // SetPixelSize sets nothing.
    size = {size[0] / 2, size[1] / 2};
}

void Reduce(vNEPassSystemTextureDesc& target, uint32_t divisor) {
    for (float* const size : {&target.m_Width, &target.m_Height}) {
        *size /= static_cast<float>(divisor);
        // Only a size in pixels is made whole and kept at 1 or more: 1921 divided by 2 gives 960.
        // In another size mode the quotient stays a fraction.
        if (target.m_SizeMode == vNEPassSystemTextureDesc::FixedSize) {
            *size = std::max(std::floor(*size), 1.0f);
        }
    }
}

// A maximum of 0 means no limit: 3840 stays 3840 with 0 and becomes 1920 with 1920.
uint32_t Limit(uint32_t size, uint32_t maximum) {
    return maximum == 0 ? size : std::min(size, maximum);
}

}  // namespace

void vNEScreenSpaceReflections::_GenerateSSR(KelSupport& support, bool dynamic) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    // The null check has to come before the call that fills m_Data, from which the steps below
    // take their settings.
    if (!m_Algo.SSR || !environment || FAILED(environment->GetReflectedLightingData(m_Data))) {
        return;
    }
    // Adapts m_Data to the quality mode, so it must run before _ReadSizes and the later steps take
    // limits and switches from it.
    RurCustomizeReflections::DegradeScreenSpaceReflections(m_Data, m_Frame.m_Quality.m_SSRQualityMode,
                                                           m_Algo.SSROnGround, m_Algo.SSROnObjects);
    _ReadSizes();
    _BlurColor();
    // Needs a name of its own to live until _Draw is done; a nameless temporary would end at once,
    // and the steps below look up NormalMap and ZMap by these names.
    const vNEReflectionMapsScope maps(m_Frame);
    _LimitDepthSize();
    _BuildDepthHierarchy();
    _ReduceDepth();
    _ComputeVectors();
    _MarchRays(dynamic);
    _ResolveColor(dynamic);
    if (m_Data.m_Temporal) {
        _FilterOverTime(dynamic);
    }
    _Draw();
}

void vNEScreenSpaceReflections::_ReadSizes() {
    const auto [width, height] = m_FrameBuffers._GetCurrentFBOSize();
    m_Size = {static_cast<uint32_t>(width), static_cast<uint32_t>(height)};
    // Each side is limited by itself, so the shape can change: 3840 by 2160 with a greatest width
    // of 1920 and no limit on the height gives 1920 by 2160. Where the result differs from m_Size,
    // rays get a depth map of their own.
    m_RaySize = {Limit(m_Size[0], m_Data.m_MaxRayCastWidth), Limit(m_Size[1], m_Data.m_MaxRayCastHeight)};
    // Counts the reductions that _BuildDepthHierarchy makes, not the levels of its target, which
    // has two more.
    m_LevelCount = vNEFrameBuffers::_GetHiZMipCount(UINT32_MAX, m_Size[0], m_Size[1]);
    m_ColorLevelCount = std::min(m_LevelCount, m_Data.m_MaxBlurLevels);
    m_IsMultisampled = m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount > 1;
}

// The target is the current frame buffer only for the length of the call, so the next pass can
// read it. The mip is the level written; which level is read depends on the parameters in the
// description.
void vNEScreenSpaceReflections::_Render(const vNEPostEffectDesc& desc, const std::string& target,
                                        uint32_t mip) {
    const vNEScope fbo = m_FrameBuffers._PushFBO(target, {}, 1, 0, 0, mip);
    vNEPostEffects(m_Frame)._ApplyPostEffect(desc, true);
}

void vNEScreenSpaceReflections::_CopyDepth(const std::string& source, const std::string& target) {
    const vNEScope fbo = m_FrameBuffers._PushFBO(target, {}, 1);
    // Drawn rather than blitted, so the target may have another size and format than the source,
    // as in _LimitDepthSize and _ReduceDepth.
    vNEMapDrawing(m_Frame)._DrawMap(source, vNEMapDrawing::eReplace);
}

// Rough surfaces reflect the smaller levels. Each is blurred down its columns into a temporary target, then
// along its rows into the next level.
void vNEScreenSpaceReflections::_BlurColor() {
    // With fewer than two levels there is nothing to blur into. m_ColorMips then stays empty, and
    // _ResolveColor reads the colour buffer itself.
    if (m_Data.m_Blur == 0 || m_ColorLevelCount < 2) {
        return;
    }
    vNEPassSystemTextureDesc target = _DescribeColor();
    target.m_MipLevels = m_ColorLevelCount;
    m_ColorMips = m_Resources._AcquireRenderTarget("SSRColorWithFilteredMipMaps", target);
    // Has as many levels as the real target, because the vertical pass writes the same level of it
    // that it reads from m_ColorMips.
    const vNETemporaryTarget temporary(m_Resources.m_Pool, target);

    // Fills level 0, which the loop below reads but never writes.
    vNEPassBlit copy("Copy Color", false, false);
    copy.m_Source = m_FrameBuffers._GetColorBufferName(0);
    copy.m_SourceSlice = m_FrameBuffers._GetColorBufferSlice(0);
    copy.m_Destination = m_ColorMips;
    m_Passes._AddPass(copy);

    vNEPostEffectDesc vertical = MakeEffect("PostEffect_SSR_BlurMipMap");
    vNEPostEffectDesc horizontal = vertical;
    vertical.m_Options = {"BLUR_VERTI"};
    vertical.SetTexture("MapWithMips", m_ColorMips);
    horizontal.m_Options = {"BLUR_HORI"};
    horizontal.SetTexture("MapWithMips", temporary.GetName());
    vSize size = m_Size;
    // Each turn makes the next level, so there is one turn fewer than levels: with 4 levels, turns
    // 0, 1 and 2 write levels 1, 2 and 3. The size goes along with the level that is read, such as
    // 1920 by 1080, 960 by 540 and 480 by 270.
    for (uint32_t level = 0; level + 1 < m_ColorLevelCount; ++level, Halve(size)) {
        for (vNEPostEffectDesc* const pass : {&vertical, &horizontal}) {
            SetPixelSize(*pass, "u_pixelSize", size);
            SetLevel(*pass, "u_mipLevel", level);
        }
        // The scale belongs to the level that is written. In turn 1 the vertical pass stays on
        // level 1 with 0.5, and the horizontal one goes down to level 2 with 0.25.
        SetScale(vertical, "u_uvScale", level);
        _Render(vertical, temporary.GetName(), level);
        SetScale(horizontal, "u_uvScale", level + 1);
        _Render(horizontal, m_ColorMips, level + 1);
    }
}

vNEPassSystemTextureDesc vNEScreenSpaceReflections::_DescribeColor() const {
    return vNEReflectionPasses(m_Frame)._DescribeMap(
        m_FrameBuffers._GetColorFormat(static_cast<int32_t>(m_Algo.HDRMode)));
}

vNEPassSystemTextureDesc vNEScreenSpaceReflections::_DescribeRayDepth() const {
    vNEPassSystemTextureDesc desc = vNEReflectionPasses(m_Frame)._DescribeMap(vTextureFormat::R32F);
    // The limits are in pixels, so a limited map changes to a fixed size and drops the reference
    // that its description came with.
    if (m_RaySize != m_Size) {
        desc.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
        desc.m_SizeReference.clear();
        desc.m_Width = static_cast<float>(m_RaySize[0]);
        desc.m_Height = static_cast<float>(m_RaySize[1]);
    }
    return desc;
}

void vNEScreenSpaceReflections::_LimitDepthSize() {
    const std::string& depth = vNEReflectionPasses(m_Frame)._GetDepthMap();
    // Gets a name with or without a limit, since _ReduceDepth copies from it unchecked.
    m_Depth = depth;
    if (m_RaySize != m_Size) {
        m_Depth = m_Resources._AcquireRenderTarget("SSRZMapLimitRes", _DescribeRayDepth());
        _CopyDepth(depth, m_Depth);
    }
}

// Lets rays take long steps through empty space.
void vNEScreenSpaceReflections::_BuildDepthHierarchy() {
    if (!m_Data.m_Hierarchy || std::min(m_Size[0], m_Size[1]) < s_SmallestHierarchy) {
        return;
    }
    vNEReflectionPasses passes(m_Frame);
    vNEPassSystemTextureDesc target = passes._DescribeMap(vTextureFormat::R32F);
    // One level for the copy, m_LevelCount for the reductions and one to end on. With a count of 7
    // there are 9: level 0 is the copy, 1 to 7 are reduced, and 8 is filled with a plain colour.
    target.m_MipLevels = m_LevelCount + 2;
    m_DepthMips = m_Resources._AcquireRenderTarget("SSRZMapWithMipMaps", target);
    // Comes from the full depth map and not from m_Depth, so the hierarchy keeps the full size
    // even where m_RaySize is limited.
    _CopyDepth(passes._GetDepthMap(), m_DepthMips);

    vNEPostEffectDesc desc = MakeEffect("PostEffect_SSR_ComputeHierarchy");
    desc.SetTexture("MapWithMips", m_DepthMips);
    vSize size = m_Size;
    // The same texture is read at one level and written at the next, so the levels can only be
    // built in rising order.
    for (uint32_t level = 0; level < m_LevelCount; ++level, Halve(size)) {
        SetPixelSize(desc, "u_PixelSize", size);
        SetLevel(desc, "u_MipLevel", level);
        SetScale(desc, "u_UVScale", level + 1);
        _Render(desc, m_DepthMips, level + 1);
    }
    // The last level stops every ray.
    const vNEScope fbo = m_FrameBuffers._PushFBO(m_DepthMips, {}, 1, 0, 0, m_LevelCount + 1);
    vNEMapDrawing(m_Frame)._DrawColor({0, 0, 0, 1});
}

void vNEScreenSpaceReflections::_ReduceDepth() {
    // Divisors of 0 and 1 ask for no smaller map; leaving here also keeps Reduce from dividing by
    // 0.
    if (m_Data.m_LowResolutionDivisor < 2) {
        return;
    }
    vNEPassSystemTextureDesc target = _DescribeRayDepth();
    // The limit and the divisor add up: a width of 3840 limited to 1920 and divided by 4 gives
    // 480.
    Reduce(target, m_Data.m_LowResolutionDivisor);
    m_LowResDepth = m_Resources._AcquireRenderTarget("SSRLowResZMap", target);
    _CopyDepth(m_Depth, m_LowResDepth);
}

void vNEScreenSpaceReflections::_ComputeVectors() {
    vNEReflectionPasses passes(m_Frame);
    vNEPassRenderFullscreen pass = passes._MakeVectorPass();
    // Has to be set before the pass is handed back, as _RenderVectors draws it. The result lands
    // in m_Targets.m_Reflections.m_Vectors, where _MarchRays finds it.
    pass.SetShaderOption("SO_BRDF_BIAS", 1);
    passes._RenderVectors(pass, "SSRReflVectMap");
}

// An optional depth map is bound together with the option that makes the shader use it. Change
// both or neither.
void vNEScreenSpaceReflections::_MarchRays(bool dynamic) {
    const std::string& f0Roughness = m_Targets.m_Outputs[vNEFrameTargets::ELocation::eF0Roughness];
    vNEPostEffectDesc desc = MakeEffect("PostEffect_SSR_Raytrace");
    vEffectSets::FillSSRParameters(desc.m_Parameters, desc.m_DataSourceName, m_Data,
                                   dynamic ? vEffectSets::eDynamic : vEffectSets::eStatic);
    desc.SetTexture("s_NormalMap", "NormalMap");
    desc.SetTexture("s_ZMap", "ZMap");
    desc.SetTexture("ReflectVectorMap", m_Targets.m_Reflections.m_Vectors);
    desc.SetTexture("F0RoughnessMap", f0Roughness);
    const auto setOption = [&desc](bool condition, const char* option) {
        if (condition) {
            desc.m_Options.emplace_back(option);
        }
    };
    if (m_RaySize != m_Size) {
        desc.SetTexture("CustomZMap", m_Depth);
        setOption(true, "SSR_CustomZMap");
    }
    // Set with or without a limit; without one, m_RaySize equals m_Size.
    SetPixelSize(desc, "u_ZMapPixelSize", m_RaySize, m_State.GetSizeAttribute());
    if (!m_DepthMips.empty()) {
        desc.SetTexture("ZMapWithMips", m_DepthMips);
        desc.m_Parameters.SetParamState("u_ZMapMipsCount", static_cast<int32_t>(m_LevelCount + 2),
                                        m_State.GetSizeAttribute());
        setOption(true, "SSR_ZHierarchyRayMarching");
    }
    if (!m_LowResDepth.empty()) {
        desc.SetTexture("LowResZMap", m_LowResDepth);
        setOption(true, "SSR_LowResRayMarching");
    }
    const bool onGround = m_Algo.SSROnGround && m_Algo.GroundActivation;
    setOption(m_IsMultisampled, "SSR_MSAA");
    setOption(onGround, "SSR_GroundBE");
    setOption(onGround && m_Data.m_Objects == 0, "SSR_GroundCorrection");

    vNEPassSystemTextureDesc target = _DescribeColor();
    // In every mode but eFullScale the rays get half the width and height, about a quarter of the
    // pixels. _ResolveColor still writes a target of full size.
    if (m_Frame.m_Quality.m_SSRQualityMode != RurCustomizeReflections::Quality::eFullScale) {
        Reduce(target, 2);
    }
    m_Rays = m_Resources._AcquireRenderTarget("SSRRayCastMap", target);
    _Render(desc, m_Rays);
    // _ResolveColor reads as a texture what was just drawn as a target.
    m_Passes._AddTextureBarrier("Compute raymarching");
}

void vNEScreenSpaceReflections::_ResolveColor(bool dynamic) {
    vNEPostEffectDesc desc = MakeEffect("PostEffect_SSR_ResolveColor");
    vEffectSets::FillSSRParameters(desc.m_Parameters, desc.m_DataSourceName, m_Data,
                                   dynamic ? vEffectSets::eDynamic : vEffectSets::eStatic);
    if (m_ColorMips.empty()) {
        desc.SetTexture("s_EyeMap", m_FrameBuffers._GetColorBufferName(0));
        // This assignment replaces the whole list, so it must stay ahead of the options that are
        // appended below.
        desc.m_Options = {"SSR_RadianceNoMip"};
        // The blurred levels have one sample per pixel, so MSAA matters only where the colour
        // buffer is read directly.
        if (m_IsMultisampled) {
            desc.m_Options.emplace_back("MSAA");
        }
        // The view number picks a slice of the array. A negative one sets neither option; cast to
        // 16 bits, -1 would ask for slice 65535.
        if (m_State.m_View >= 0) {
            // On purpose they stay in force for the rest of the generation.
            m_Passes._SetGlobalShaderOption("TEXTURE_ARRAY_SLICE", static_cast<uint16_t>(m_State.m_View));
            m_Passes._SetGlobalShaderOption("TEXTURE_ARRAY", 1);
        }
    } else {
        desc.m_Parameters.SetParamState("u_EyeMapMipsCount", static_cast<int32_t>(m_ColorLevelCount),
                                        m_State.GetSizeAttribute());
        desc.SetTexture("EyeMapWithMips", m_ColorMips);
    }
    desc.SetTexture("RaytraceMap", m_Rays);
    desc.SetTexture("s_NormalMap", "NormalMap");
    desc.SetTexture("s_ZMap", "ZMap");
    desc.SetTexture("F0RoughnessMap", m_Targets.m_Outputs[vNEFrameTargets::ELocation::eF0Roughness]);
    if (m_IsMultisampled) {
        desc.m_Options.emplace_back("SSR_MSAA");
    }
    if (m_Data.m_ResolveJitter &&
        m_Frame.m_Quality.m_SSRQualityMode == RurCustomizeReflections::Quality::eResolveJitter) {
        desc.m_Options.emplace_back("MultiPixel_Resolve_Jitter");
    }
    m_Reflections = m_Resources._AcquireRenderTarget("SSRReflectionMap", _DescribeColor());
    _Render(desc, m_Reflections);
    m_Passes._AddTextureBarrier("Compute reflection color");
}

void vNEScreenSpaceReflections::_FilterOverTime(bool dynamic) {
    vNEReflectionPasses passes(m_Frame);
    const std::string history = passes._DeclareHistory();
    vNEPostEffectDesc desc;
    desc.SetTexture("CurrentFrame", m_Reflections);
    desc.SetTexture("MotionVectorMap", vNEMainRendering(m_Frame)._ResolveMotionVectors());
    desc.SetTexture("RaytraceMap", m_Rays);
    desc.m_Options = {"SO_SSR"};
    if (dynamic) {
        desc.m_Options.emplace_back("SO_DYNAMIC");
    }
    if (m_Data.m_RayBasedReprojection) {
        desc.m_Options.emplace_back("SO_RayBasedReprojection");
    }
    passes._FilterOverTime(desc, history);
    m_Passes._AddTextureBarrier("Compute temporal for SSR");
    // _Draw reads m_Reflections, so it shows the blended picture after this step and that of
    // _ResolveColor when the step is skipped.
    m_Reflections = history;
}

void vNEScreenSpaceReflections::_Draw() {
    vNEPostEffectDesc desc = MakeEffect("PostEffect_SSR_Draw");
    desc.SetTexture("s_EyeMap", "EyeMap");
    desc.SetTexture("ReflRadianceMap", m_Reflections);
    desc.SetTexture("IBLSpecContribMap", m_Targets.m_Outputs[vNEFrameTargets::ELocation::eIBLReflection]);
    if (m_IsMultisampled) {
        desc.m_Options = {"SSR_MSAA"};
    }
    // Pushes no target, unlike _Render, so the reflections go to the frame buffer that is current
    // when _GenerateSSR is called.
    vNEPostEffects(m_Frame)._ApplyPostEffect(desc, true);
}
