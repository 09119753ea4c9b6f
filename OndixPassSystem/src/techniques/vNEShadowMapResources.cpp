/*
 * Works out which buffer and targets the shadow maps need and acquires them. _DeclareShadowMaps
 * starts from empty names and then calls a helper for each feature in use: exponential maps, point
 * lights, greatest depth and transparent shadows. The helpers share _Describe for the size and
 * leave their results as names in m_Targets.m_Shadows, where an empty name means that there is no
 * such target. Nothing is drawn here, so this has to run before the maps are cleared, rendered or
 * bound.
 */
#include "techniques/vNEShadowMapResources.h"

#include <bit>

#include "techniques/vNEShadowLayers.h"

namespace {

// Multiplied by the number of all layers: 4 layers take 320 bytes.
constexpr uint32_t s_BufferBytesPerLayer = 80;

}  // namespace

void vNEShadowMapResources::_DeclareShadowMaps() {
    // Must not be null; vNEShadowMaps checks this before it calls.
    vNEShadows& shadows = *m_Frame.m_Shadows;
    vNEShadowTargets& targets = m_Targets.m_Shadows;
    // Drops the names of an earlier call, since later code decides by empty() what to clear and
    // bind.
    targets = {};
    // A single layer without point lights does without the buffer, and m_ShadowBufferName becomes
    // empty too.
    if (shadows.m_NonPointLayerCount >= 2 || shadows.m_PointLightCount > 0) {
        targets.m_Buffer = m_Resources._DeclareUnorderedBuffer(
            "ShadowBuffer", {shadows.m_TotalLayerCount * s_BufferBytesPerLayer});
    }
    shadows.m_ShadowBufferName = targets.m_Buffer;

    // Acquired even if only point lights cast shadows; _Describe then turns the count of 0 into
    // one layer.
    targets.m_Map = m_Resources._AcquireRenderTarget(
        "ShadowMap", _Describe(m_FrameBuffers._GetShadowMapFormat(), shadows.m_NonPointLayerCount));
    if (IsExponential(shadows)) {
        _DeclareExponentialTargets();
    }
    if (shadows.m_PointLightCount > 0) {
        _DeclarePointTargets();
    }
    if (IsExponential(shadows) && shadows.m_Settings.m_ESMMaxDepth) {
        _DeclareMaxDepthTargets();
    }
    if (m_Algo.TransparentShadows) {
        _DeclareTransparentTargets();
    }
}

vNEPassSystemTextureDesc vNEShadowMapResources::_Describe(vTextureFormat::Type format,
                                                          uint32_t layers) const {
    vNEPassSystemTextureDesc desc;
    desc.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
    desc.m_Width = desc.m_Height = static_cast<float>(m_Algo.ShadowMapSize);
    desc.m_Depth = std::max(layers, 1u);
    desc.m_Format = format;
    desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    return desc;
}

// For passes that go on with one layer at a time.
std::string vNEShadowMapResources::_AcquireScratch(const char* name, vTextureFormat::Type format,
                                                   uint32_t samples) {
    vNEPassSystemTextureDesc desc = _Describe(format, 1);
    desc.m_SampleCount = samples;
    desc.m_Context = vNEPassSystemContext::SharedTemporary;
    // Compute passes write the targets with one sample, which needs this access. Multisampled ones
    // are drawn into and then resolved.
    if (samples == 1) {
        desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    }
    return m_Resources._AcquireRenderTarget(name, desc);
}

void vNEShadowMapResources::_DeclareExponentialTargets() {
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    const uint32_t samples = shadows.m_Settings.m_ESMSampleCount;
    vNEShadowTargets& targets = m_Targets.m_Shadows;
    if (IsMultisampled(shadows)) {
        targets.m_MultisampledMap =
            _AcquireScratch("ShadowMapMS", m_FrameBuffers._GetShadowMapFormat(), samples);
    }
    // Holds a layer between the two directions of the blur.
    targets.m_Color = _AcquireScratch("ShadowMapColor", vTextureFormat::R32F, 1);
    vNEPassSystemTextureDesc blurred = _Describe(vTextureFormat::R32F, shadows.m_NonPointLayerCount);
    blurred.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    if (shadows.m_Settings.m_ESMMipmaps) {
        // The bit width is the number of levels down to a single pixel: 1024 gives 11, from 1024
        // to 1.
        blurred.m_MipLevels = static_cast<uint32_t>(std::bit_width(m_Algo.ShadowMapSize));
    }
    targets.m_Blurred = m_Resources._AcquireRenderTarget("ShadowMapColorBlurred", blurred);
    if (IsMultisampled(shadows)) {
        targets.m_MultisampledColor = _AcquireScratch("ShadowMapMSColor", vTextureFormat::R32F, samples);
    }
}

void vNEShadowMapResources::_DeclareMaxDepthTargets() {
    vNEShadowTargets& targets = m_Targets.m_Shadows;
    // Takes the result of the first direction of the search; m_MaxZ takes that of the second.
    targets.m_Z = _AcquireScratch("ShadowMapZ", vTextureFormat::R32F, 1);
    vNEPassSystemTextureDesc desc = _Describe(vTextureFormat::R32F, m_Frame.m_Shadows->m_NonPointLayerCount);
    desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    targets.m_MaxZ = m_Resources._AcquireRenderTarget("shadowMapMaxZTex", desc);
}

void vNEShadowMapResources::_DeclarePointTargets() {
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    const uint32_t lightCount = shadows.m_PointLightCount;
    const vTextureFormat::Type depthFormat = m_FrameBuffers._GetShadowMapFormat();
    vNEShadowTargets& targets = m_Targets.m_Shadows;
    // Faces are drawn straight into a cube map here, whose depth counts cubes and not faces.
    if (!IsExponential(shadows)) {
        vNEPassSystemTextureDesc cubes = _Describe(depthFormat, lightCount);
        cubes.m_Target = vNEPassSystemTextureDesc::TextureCube;
        targets.m_PointDepth = m_Resources._AcquireRenderTarget("PointShadowCubeMap", cubes);
        return;
    }
    // Exponential maps are also resolved slice by slice, so the storage is an array with six
    // slices for each light, 12 for two lights. A cube view of it lets shaders look it up by
    // direction.
    targets.m_PointMap =
        m_Resources._AcquireRenderTarget("PointShadowMap", _Describe(depthFormat, 6 * lightCount));
    targets.m_PointDepth = _AcquireCubeView("PointShadowMap_CubeView", targets.m_PointMap);
    vNEPassSystemTextureDesc blurred = _Describe(vTextureFormat::R32F, 6 * lightCount);
    blurred.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    targets.m_PointBlurred = m_Resources._AcquireRenderTarget("PointShadowMapColorBlurred", blurred);
    targets.m_PointBlurredCube =
        _AcquireCubeView("PointShadowMapColourBlurred_CubeView", targets.m_PointBlurred);
}

std::string vNEShadowMapResources::_AcquireCubeView(const char* name, const std::string& map) {
    const uint32_t lightCount = m_Frame.m_Shadows->m_PointLightCount;
    const vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    // The view takes its format from the map, so the map has to be in the pool already.
    vNEPassSystemTextureDesc view = _Describe(pool.GetTarget(pool.FindIndex(map)).GetFormat(), lightCount);
    view.m_Target = vNEPassSystemTextureDesc::TextureCube;
    view.m_ViewOf = map;
    // Covers all faces of all point lights, but only one mip level.
    view.m_ViewSliceCount = 6 * lightCount;
    view.m_ViewMipCount = 1;
    return m_Resources._AcquireRenderTarget(name, view);
}

void vNEShadowMapResources::_DeclareTransparentTargets() {
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    vNEShadowTargets& targets = m_Targets.m_Shadows;
    if (shadows.m_NonPointLayerCount > 0) {
        vNEPassSystemTextureDesc desc = _Describe(vTextureFormat::RGBA8, shadows.m_NonPointLayerCount);
        desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
        targets.m_Transparent = m_Resources._AcquireRenderTarget("TransparentShadowMap", desc);
        if (IsExponential(shadows)) {
            // The blur takes one layer at a time and writes the result back to the map, so one
            // layer is enough. Point lights get no such target, as _BlurLayers goes through the
            // other layers only.
            desc.m_Depth = 1;
            desc.m_Context = vNEPassSystemContext::SharedTemporary;
            targets.m_TransparentBlur = m_Resources._AcquireRenderTarget("TransparentShadowMapBlur", desc);
        }
    }
    if (shadows.m_PointLightCount > 0) {
        vNEPassSystemTextureDesc desc = _Describe(vTextureFormat::RGBA8, shadows.m_PointLightCount);
        desc.m_Target = vNEPassSystemTextureDesc::TextureCube;
        targets.m_TransparentPoint = m_Resources._AcquireRenderTarget("TransparentPointShadowCubeMap", desc);
    }
}
