/*
 * Turns the description of a full-screen effect into a render pass and adds it to the frame.
 * _ApplyPostEffect first picks the target, then binds the textures that the parameters ask for by
 * name, sets the shader options and adds the pass. m_EyeMap is shared between these steps: it is
 * either the caller's colour buffer or a copy made when first asked for. Passes that fill such a
 * copy are added while binding, and so come before the effect that reads it.
 */
#include "generation/vNEPostEffects.h"

#include <optional>

#include "generation/vNEMapDrawing.h"
#include "generation/vNETargetCopies.h"
#include "viewdata/vNEShadows.h"

void vNEPostEffects::_ApplyPostEffect(const vNEPostEffectDesc& desc, bool ownTarget) {
    // Read before a frame buffer is pushed, as afterwards the current one is another.
    const uint32_t samples = m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount;
    // The name is left over from the previous effect, and the picture may have changed since.
    m_EyeMap.clear();
    vNEPassRenderFullscreen pass;
    std::optional<vNETemporaryTarget> temporary;
    vNEScope fbo;
    // A temporary target is needed just for another size or sample count. Scale 1 with
    // m_SingleSample stays here when the picture has one sample, but takes the next branch when it
    // has 4.
    if (ownTarget && desc.m_Scale == 1.0f && (samples < 2 || !desc.m_SingleSample)) {
        fbo = m_FrameBuffers._PushFBOFromCurrent(vNEFrameBuffers::eColor);
    } else if (ownTarget) {
        // The picture isn't written meanwhile, so no copy is needed to read it.
        m_EyeMap = m_FrameBuffers._GetColorBufferName(0);
        // m_EyeMap has to be set by now, since the description takes size and format from it, and
        // the caller's frame buffer must still be current for the sample count.
        temporary.emplace(m_Resources.m_Pool, _DescribeOwnTarget(desc));
        fbo = m_FrameBuffers._PushFBO(temporary->GetName(), {}, 0);
        // Starts out transparent, so that the blending at the end keeps the picture wherever the
        // effect draws nothing.
        m_Passes._ClearAll({0, 0, 0, 0}, 1.0f, 0);
        pass.SetEffect("NEPostEffectSceneEffect", "PostProcess.Replace", "Default");
    }

    pass.m_MaterialName = desc.m_MaterialName;
    pass.m_InstanceTechnique = desc.m_InstanceTechnique;
    pass.m_Parameters = desc.m_Parameters;
    pass.m_DataSourceName = desc.m_DataSourceName;
    pass.m_DOFBokehMode = desc.m_DOFBokehMode;
    pass.m_Coordinates.push_back(desc.m_Rectangle);
    // Comes after the choice for the temporary target, so an effect named by the caller replaces
    // that one.
    if (!desc.m_Effect.empty() && !desc.m_Technique.empty() && !desc.m_EffectPass.empty()) {
        pass.SetEffect(desc.m_Effect, desc.m_Technique, desc.m_EffectPass);
    }
    // Has to come before the pass is added: binding can add the passes that copy the picture.
    _BindParameters(pass, desc.m_Parameters);
    if (samples > 1) {
        // The shaders write a target of its own once a pixel, whatever its samples.
        pass.SetShaderOption("MSAA", temporary ? 1 : static_cast<uint16_t>(samples));
    }
    _SetFrameOptions(pass);
    for (const std::string& option : desc.m_Options) {
        pass.SetShaderOption(option, 1);
    }
    m_Passes._AddPass(pass);

    // Back to the caller's frame buffer, into which the temporary target is drawn next.
    fbo.End();
    // With a temporary target m_EyeMap names the caller's own colour buffer, which isn't released
    // here.
    if (temporary) {
        vNEMapDrawing(m_Frame)._DrawMap(temporary->GetName(), vNEMapDrawing::eAlphaPreMultiplied);
    } else if (ownTarget) {
        m_Resources.m_Pool.Release(m_EyeMap);
    }
}

// Width and height are fractions of the picture in m_EyeMap: a scale of 0.5 over 1920 x 1080 gives
// 960 x 540. The picture must be in the pool, since its index is used unchecked.
vNEPassSystemTextureDesc vNEPostEffects::_DescribeOwnTarget(const vNEPostEffectDesc& desc) const {
    const vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    vNEPassSystemTextureDesc target;
    target.m_SizeReference = m_EyeMap;
    target.m_Width = target.m_Height = desc.m_Scale;
    target.m_Format = pool.GetTarget(pool.FindIndex(m_EyeMap)).GetFormat();
    target.m_SampleCount = desc.m_SingleSample ? 1 : m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount;
    return target;
}

// Strings are taken as texture names and enabled shader options are set on the pass. Values of
// other types need nothing here, as they came along with the copy in pass.m_Parameters.
void vNEPostEffects::_BindParameters(vNEPassRenderFullscreen& pass, const KelRurParameters& parameters) {
    parameters.Visit([&]<typename T>(const vParameter& parameter, const T& value) {
        if constexpr (std::is_same_v<T, KelString>) {
            _BindTexture(pass, parameter, value);
        } else if constexpr (std::is_same_v<T, KelRurParameters::ShaderOption>) {
            if (value.m_Enabled) {
                pass.SetShaderOption(parameter.m_Name.c_str(), static_cast<uint16_t>(value.m_Value));
            }
        }
    });
}

void vNEPostEffects::_BindTexture(vNEPassRenderFullscreen& pass, const vParameter& parameter,
                                  const std::string& texture) {
    const char* const name = parameter.m_Name.c_str();
    const bool isLinear = texture == "EyeMapLinear";
    // Both names share m_EyeMap, so an effect that reads the picture several times copies it once
    // at most.
    if (isLinear || texture == "EyeMap") {
        if (m_EyeMap.empty()) {
            _CopyEyeMap(isLinear);
        }
        pass.SetTexture(name, m_EyeMap);
    } else if (texture == "DirectEyeMap") {
        // The colour buffer itself, without a copy.
        pass.SetTexture(name, m_FrameBuffers._GetColorBufferName(0));
    } else if (texture == "NormalMap") {
        pass.SetTexture(name, m_Targets.m_Outputs[vNEFrameTargets::ELocation::eNormal]);
    } else if (texture == "ZMap" || texture == "ZMapWithGround" || texture == "ZMapWithTransparency") {
        _BindDepth(pass, name, texture == "ZMapWithTransparency");
    } else if (texture == "ShadowMap" && m_Frame.m_Shadows && m_Frame.m_Shadows->m_NonPointLayerCount != 0) {
        _BindShadowMap(pass, name);
    } else if (parameter.m_Attribute == KelRurParameters::s_Constant && !m_Resources._IsDeclared(texture)) {
        pass.SetTexture(name, m_Resources._DeclareTextureFile("TextureFile", texture, true));
    }
}

// The copy follows the description of the colour buffer, so that it keeps its size when the frame
// is resized. A buffer that the pool doesn't know gives just its format, and the size stays at the
// defaults.
void vNEPostEffects::_CopyEyeMap(bool linear) {
    const vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    vNEPassSystemTextureDesc copy;
    copy.m_Format = m_FrameBuffers._GetColorFormat(0);
    if (const int index = pool.FindIndex(m_FrameBuffers._GetColorBufferName(0)); index >= 0) {
        const vNEPassSystemTextureDesc& color = pool.GetTarget(index).GetDesc();
        copy.m_SizeMode = color.m_SizeMode;
        copy.m_SizeReference = color.m_SizeReference;
        copy.m_Width = color.m_Width;
        copy.m_Height = color.m_Height;
        copy.m_Format = color.m_Format;
    }
    // Reads of an sRGB format convert to linear values; the same layout without sRGB is read as
    // stored.
    if (linear && copy.m_Format == vTextureFormat::RGBA8_SRGB) {
        copy.m_Format = vTextureFormat::RGBA8;
    }
    // With the sample count of the frame buffer the copy needs no resolve, and it fits the MSAA
    // option of the pass.
    copy.m_SampleCount = m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount;
    m_EyeMap = m_Resources._AcquireRenderTarget({}, copy);
    vNETargetCopies(m_Frame)._CopyColorBufferTo(m_EyeMap);
}

void vNEPostEffects::_BindDepth(vNEPassRenderFullscreen& pass, const char* parameter, bool withTransparency) {
    // No depth is bound then; the shader learns of it by FORCE_Z from _SetFrameOptions.
    if (m_Algo.ForceZ) {
        return;
    }
    // The multisampled depth goes with NORMAL_Z_MSAA, which _SetFrameOptions sets from 2 samples
    // on. Depth with transparency has one target for both cases.
    pass.SetTexture(parameter, withTransparency          ? m_Targets.m_ZMapWithTransparency
                               : m_Algo.MSAASamples >= 2 ? m_Targets.m_SceneDepthMSAA
                                                         : m_Targets.m_SceneDepth);
    if (m_Algo.LogDepth) {
        pass.SetShaderOption("LOG_DEPTH", 1);
    }
    if (m_Stacks._IsConicProjection()) {
        pass.SetShaderOption("PROJECTION_CONIC", 1);
    }
}

// m_Frame.m_Shadows must not be null; _BindTexture checks it before the call.
void vNEPostEffects::_BindShadowMap(vNEPassRenderFullscreen& pass, const char* parameter) {
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    const vNEShadowTargets& targets = m_Targets.m_Shadows;
    // Options hold 16 bits, so larger values would be cut.
    const auto setOption = [&pass](const char* name, uint32_t value) {
        pass.SetShaderOption(name, static_cast<uint16_t>(value));
    };
    setOption("ShadowMap", 1);
    if (!targets.m_Map.empty()) {
        pass.SetTexture(parameter, targets.m_Map);
    }
    // The counts are passed on from two layers up. Three layers of which two are non-point give
    // MultiShadow 3 and MultiNonPointShadows 2; a single layer sets neither.
    if (shadows.m_TotalLayerCount > 1 && !targets.m_Buffer.empty()) {
        setOption("MultiShadow", shadows.m_TotalLayerCount);
        pass.SetTexture("ShadowBuffer", targets.m_Buffer);
    }
    if (shadows.m_NonPointLayerCount > 1) {
        setOption("MultiNonPointShadows", shadows.m_NonPointLayerCount);
    }
    if (m_Algo.CascadedShadows && shadows.m_Settings.m_CascadeCount > 1) {
        setOption("CascadedShadow", 1);
        setOption("NB_CASCADES", shadows.m_Settings.m_CascadeCount);
        setOption("CascadedShadowLightID", static_cast<uint32_t>(shadows.m_CascadedLightIndex));
        setOption("LastCascadeFadingFactor", shadows.m_Settings.m_LastCascadeFading);
    }
}

// An option that doesn't apply is left out and not set to 0.
void vNEPostEffects::_SetFrameOptions(vNEPassRenderFullscreen& pass) const {
    if (m_Algo.MSAASamples > 1) {
        pass.SetShaderOption("NORMAL_Z_MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
    }
    if (m_State.m_IsTile) {
        pass.SetShaderOption("TILING_ACTIVATION", 1);
    }
    if (m_Algo.GroundActivation) {
        pass.SetShaderOption("GROUND_ACTIVATION", 1);
    }
    if (m_Algo.ForceZ) {
        pass.SetShaderOption("FORCE_Z", 1);
    }
}
