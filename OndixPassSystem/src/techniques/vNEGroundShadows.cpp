/*
 * Projects shadow maps onto the ground, one array layer of the "GroundShadow" target for each
 * light or cube face that reaches it. _GenerateGroundShadows declares the target and a temporary
 * texture, then walks the shadow layers and sends each through projection, optional clipping,
 * transparent shadows and blur. These steps work in place on the layer numbered m_Layer, so their
 * order matters, and the number only advances once a layer is done. The shadow maps must be
 * complete before the walk starts.
 */
#include "techniques/vNEGroundShadows.h"

#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <limits>

#include "generation/vNETargetCopies.h"
#include "model/vNEPassSwitches.h"
#include "techniques/vNEShadowLayers.h"

namespace {

constexpr const char* s_Effect = "NEPostEffectSceneEffect";

vNEPassRenderFullscreen MakePass(const char* material) {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = material;
    pass.m_InstanceTechnique = "PostProcess";
    return pass;
}

}  // namespace

void vNEGroundShadows::_GenerateGroundShadows(KelSupport& support) {
    const vNEShadows* const shadows = m_Frame.m_Shadows;
    // Nothing is declared unless ground shadows have maps of their own, some shadow layer exists
    // and there is an environment.
    if (!shadows || m_Algo.GroundShadowMode != 2 ||
        (shadows->m_NonPointLayerCount == 0 && shadows->m_PointLightCount == 0) ||
        !support.GetLetter()->GetResultInfEnv()) {
        return;
    }
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eGroundShadows);
    _DeclareTarget();
    // Copied only after _DeclareTarget, which fills m_LayerDesc.
    vNEPassSystemTextureDesc temporaryDesc = m_LayerDesc;
    temporaryDesc.m_Context = vNEPassSystemContext::SharedTemporary;
    // This object holds the texture while m_Temporary is just its name, so it has to outlive the
    // walk over the layers.
    const vNETemporaryTarget temporary(m_Resources.m_Pool, temporaryDesc);
    m_Temporary = temporary.GetName();

    const vNEShadowTargets& targets = m_Targets.m_Shadows;
    vSource source{targets.m_Map, targets.m_Transparent, 0};
    vSource pointSource{};
    // Without a point light on the ground there is no cube map to view, and pointSource stays
    // empty.
    if (shadows->m_GroundPointLightCount > 0) {
        pointSource.m_Map = _AcquireArrayView("PointShadowCubeMap_ArrayView", targets.m_PointDepth);
        if (m_Algo.TransparentShadows) {
            pointSource.m_TransparentMap =
                _AcquireArrayView("PointTransparentShadow_ArrayView", targets.m_TransparentPoint);
        }
    }
    ForEachShadowLayer(*shadows, [&](const vNEShadowLayer& layer) {
        // The first cascade covers what lies before the eye; the ground needs no more.
        if (!layer.m_Light.m_Ground || layer.m_Cascade != 0) {
            return;
        }
        // The slice read and the layer written are counted apart. If shadow layer 0 misses the
        // ground and layer 1 reaches it, slice 1 is read and ground layer 0 is written.
        source.m_Slice = layer.m_Index;
        pointSource.m_Slice = layer.m_PointFace;
        _GenerateGroundShadowLayer(layer, layer.IsOfPointLight() ? pointSource : source);
        // Skipped layers do not get here, so the ground layers have no gaps. Nothing sets the
        // number back, so an object serves for one call.
        ++m_Layer;
    });
}

void vNEGroundShadows::_DeclareTarget() {
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    // A point light is already counted once but needs a layer for each of its six faces, hence
    // five more: three shadows, one from a point light, make 3 + 5 = 8 layers.
    m_LayerCount = shadows.m_GroundShadowCount + 5 * shadows.m_GroundPointLightCount;
    m_LayerDesc.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
    m_LayerDesc.m_Width = m_LayerDesc.m_Height = static_cast<float>(shadows.m_GroundShadowMapSize);
    m_LayerDesc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    // Colored shadows need all channels. Otherwise one channel will do, except on mobile, which
    // gets RGB8.
    m_LayerDesc.m_Format = m_Algo.TransparentShadows ? vTextureFormat::RGBA8
                           : m_Settings.IsMobile()   ? vTextureFormat::RGB8
                                                     : vTextureFormat::A8;
    // The depth goes into a copy, because m_LayerDesc must go on describing a single layer: the
    // temporary targets are made from it.
    vNEPassSystemTextureDesc desc = m_LayerDesc;
    desc.m_Depth = m_LayerCount;
    m_Targets.m_Shadows.m_Ground = m_Resources._AcquireRenderTarget("GroundShadow", desc);
}

// The cube map must already be in the pool, since the view takes its size, format and context from
// there.
std::string vNEGroundShadows::_AcquireArrayView(const char* name, const std::string& cubes) {
    const vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    const vNEPassSystemTextureDesc& parent = pool.GetTarget(pool.FindIndex(cubes)).GetDesc();
    vNEPassSystemTextureDesc view;
    view.m_SizeMode = parent.m_SizeMode;
    view.m_Width = parent.m_Width;
    view.m_Height = parent.m_Height;
    view.m_Format = parent.m_Format;
    view.m_Context = parent.m_Context;
    // Counts all point lights, not just those on the ground, so that m_PointFace can serve as the
    // slice: two lights give 12.
    view.m_Depth = view.m_ViewSliceCount = 6 * m_Frame.m_Shadows->m_PointLightCount;
    view.m_ViewMipCount = 1;
    view.m_ViewOf = cubes;
    return m_Resources._AcquireRenderTarget(name, view);
}

void vNEGroundShadows::_GenerateGroundShadowLayer(const vNEShadowLayer& layer, const vSource& source) {
    // Goes first, as the steps after it change what it leaves in the layer. The blur follows them
    // so that it softens the finished shadow.
    _Project(layer, source);
    if (KelRurBaseEnv::IsAmbianceActivated(1)) {
        _Clip(layer, source);
    }
    if (m_Algo.TransparentShadows) {
        _AddTransparentShadows(layer, source);
    }
    _Blur(layer);
    if (layer.m_Light.m_Kind == vNEShadowLight::eSpot) {
        _BlurSpot();
    }
}

void vNEGroundShadows::_Project(const vNEShadowLayer& layer, const vSource& source) {
    vNEPassRenderFullscreen pass = MakePass("PostEffect_Ground_Shadow");
    _SelectSource(pass, layer, source.m_Slice);
    if (m_Algo.TransparentShadows) {
        pass.SetShaderOption("TransparentShadow", 1);
    }
    pass.SetTexture("s_SourceTex", source.m_Map);
    _DrawLayer(pass);
}

void vNEGroundShadows::_Clip(const vNEShadowLayer& layer, const vSource& source) {
    static constexpr std::array s_Suffixes = {".LightDir", ".LightSpot", ".LightPoint"};
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    const std::string& ground = m_Targets.m_Shadows.m_Ground;
    const vNEScope camera = m_Stacks._PushCamera(vNEFrameStacks::ECamera::Shadow, -1, -1, -1, layer.m_Index);
    // Filled in by one of the two branches, so that the frame buffer stays pushed until the clip
    // pass is added.
    vNEScope fbo;
    // With equal sizes the slice of the shadow map serves as depth buffer directly. A ground map
    // of 512 beside shadow maps of 2048 needs a copy of the slice at 512.
    if (shadows.m_GroundShadowMapSize == m_Algo.ShadowMapSize) {
        fbo = m_FrameBuffers._PushFBO(ground, source.m_Map, 1, m_Layer, source.m_Slice);
    } else {
        // Targets of one frame buffer must be equally large.
        vNEPassSystemTextureDesc desc = m_LayerDesc;
        desc.m_Format = m_FrameBuffers._GetShadowMapFormat();
        // At least one slice, as the count is 0 if there are only point lights.
        desc.m_Depth = std::max(shadows.m_NonPointLayerCount, 1u);
        desc.m_Context = vNEPassSystemContext::SharedTemporary;
        fbo = m_FrameBuffers._PushFBO(ground, m_Resources._AcquireRenderTarget("TmpClipGroundZMap", desc), 1,
                                      m_Layer);
        vNETargetCopies(m_Frame)._BlitToCurrentFBO(source.m_Map, source.m_Slice);
    }
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_Ground_ShadowClip";
    if (m_Algo.TransparentShadows) {
        pass.SetShaderOption("TRANSPAR_GROUNDSHADOW", 1);
    }
    // The kind of light is the index into the suffixes, so both must keep the same order. A kind
    // past the end gets the plain "GroundShadow".
    const uint32_t kind = layer.m_Light.m_Kind;
    pass.SetEffect(s_Effect, std::string("GroundShadow") + (kind < s_Suffixes.size() ? s_Suffixes[kind] : ""),
                   "Clip");
    m_Passes._AddPass(pass);
}

void vNEGroundShadows::_AddTransparentShadows(const vNEShadowLayer& layer, const vSource& source) {
    vNEPassRenderFullscreen pass = MakePass("PostEffect_Ground_ShadowTranspar");
    _SelectSource(pass, layer, source.m_Slice);
    pass.SetEffect(s_Effect, "GroundShadow", "Transparent");
    pass.SetTexture("s_SourceTex", source.m_TransparentMap);
    _DrawLayer(pass);
}

void vNEGroundShadows::_Blur(const vNEShadowLayer& layer) {
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    const float size = layer.m_Light.m_GroundBlurRatio;
    const float radius = static_cast<float>(shadows.m_GroundShadowMapSize) * size;
    // The ratio is a share of the map: 0.01 of 1024 is a radius of 10.24 texels. Below one texel
    // there is nothing to blur, and the negated test also turns away NaN.
    if (!(radius >= 1.0f)) {
        return;
    }
    // Shrunk first, so that the blur stays within the map.
    vNEPassRenderFullscreen shrink = MakePass("PostEffect_OffsetAndScale");
    _ReadLayer(shrink);
    // With a size of 0.1 the offset is -0.1 and the scale 1.2, so the lookup runs from -0.1 to 1.1
    // and leaves a margin around the shadow.
    shrink.m_Parameters.SetParamVector2D("u_Translate", {-size, -size}, 0);
    shrink.m_Parameters.SetParamVector2D("u_Scale", {2 * size + 1, 2 * size + 1}, 0);
    _DrawTemporary(shrink);
    {
        // A pass cannot read the layer it writes, so the shrunk image is made in the temporary
        // texture and copied back.
        const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_Shadows.m_Ground, {}, 1, m_Layer);
        vNETargetCopies(m_Frame)._BlitToCurrentFBO(m_Temporary);
    }

    vNEPassRenderFullscreen blur = MakePass("PostEffect_Blur_Shadow");
    if (layer.m_Light.m_GroundBlurMode == 1) {
        blur.SetShaderOption("BLUR_LINEAR", 1);
    } else if (layer.m_Light.m_GroundBlurMode == 2) {
        blur.SetShaderOption("BLUR_QUADRATIC", 1);
    }
    // Shader options have 16 bits; the radius is limited first, because converting a larger float
    // would be undefined. 10.24 becomes 10.
    constexpr float maximum = std::numeric_limits<uint16_t>::max();
    blur.SetShaderOption("BLUR_LEVEL", static_cast<uint16_t>(std::min(radius, maximum)));
    if (shadows.m_Settings.m_ShadowBox) {
        blur.SetShaderOption("SHADOW_BOX", 1);
    }
    blur.m_Parameters.SetParamValue("u_BlurSize", size, 0);

    // Copied once the common options are set, so both directions blur alike. The vertical pass
    // goes from the layer to the temporary texture, the horizontal one back.
    vNEPassRenderFullscreen vertical = blur;
    _ReadLayer(vertical);
    vertical.m_Parameters.SetParamVector2D("u_Direction", {0, 1}, 0);
    _DrawTemporary(vertical);
    blur.SetTexture("s_EyeMap", m_Temporary);
    blur.m_Parameters.SetParamVector2D("u_Direction", {1, 0}, 0);
    _DrawLayer(blur);
}

void vNEGroundShadows::_BlurSpot() {
    vNEPassRenderFullscreen pass = MakePass("PostEffect_Ground_ShadowSpotBlur");
    // Chosen by the same switch as the format of the layer in _DeclareTarget.
    pass.SetEffect(s_Effect, "GroundShadow", m_Algo.TransparentShadows ? "SpotBlurRGBA8" : "SpotBlurA8");
    _DrawLayer(pass);
}

void vNEGroundShadows::_SelectSource(vNEPassRenderFullscreen& pass, const vNEShadowLayer& layer,
                                     uint32_t slice) const {
    // A single layer that is not of a point light lies in a plain texture and needs no slice;
    // point lights are read through an array view.
    if (layer.IsOfPointLight() || m_Frame.m_Shadows->m_NonPointLayerCount >= 2) {
        pass.SetShaderOption("TEXTURE_ARRAY_ID", static_cast<uint16_t>(slice));
    }
}

void vNEGroundShadows::_ReadLayer(vNEPassRenderFullscreen& pass) const {
    pass.SetTexture("s_EyeMap", m_Targets.m_Shadows.m_Ground);
    // Selects the layer in work only if the target is an array, that is, has more than one layer.
    if (m_LayerCount > 1) {
        pass.SetShaderOption("TEXTURE_ARRAY", 1);
        pass.SetShaderOption("TEXTURE_ARRAY_SLICE", static_cast<uint16_t>(m_Layer));
    }
}

void vNEGroundShadows::_DrawLayer(const vNEPassRenderFullscreen& pass) {
    const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_Shadows.m_Ground, {}, 1, m_Layer);
    m_Passes._AddPass(pass);
}

void vNEGroundShadows::_DrawTemporary(const vNEPassRenderFullscreen& pass) {
    const vNEScope fbo = m_FrameBuffers._PushFBO(m_Temporary, {}, 1);
    m_Passes._AddPass(pass);
}
