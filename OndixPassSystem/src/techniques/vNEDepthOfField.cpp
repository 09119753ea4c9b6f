/*
 * Blurs what is out of focus, in one of two ways that the environment's data selects. The bokeh
 * way copies the picture, draws foreground and background spots from a version at half size into
 * targets of their own, and then composes both with the full-size copy into the current buffer.
 * The other way runs one or two materials named by the data. The temporary targets come from the
 * frame's pool and are held by local objects until the drawing method returns.
 */
#include "techniques/vNEDepthOfField.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <optional>

#include "generation/vNEPostEffects.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassSystemEffectSets.h"

namespace {

constexpr uint32_t s_BokehMode = 2;

}  // namespace

void vNEDepthOfField::_GenerateDepthOfField(KelSupport& support) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    if (!m_Algo.DepthOfField || !environment) {
        return;
    }
    KelRurDOFBokehData bokeh;
    KelRurDOFShaderData custom;
    // Bokeh data wins over custom effects. Without either, the picture is left alone.
    if (environment->GetDOFData(bokeh) >= 0) {
        _DrawBokeh(bokeh);
    } else if (environment->GetDOFData(custom) >= 0) {
        _DrawCustomEffects(custom);
    }
}

void vNEDepthOfField::_DrawBokeh(const KelRurDOFBokehData& data) {
    vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    vNETargetCopies copies(m_Frame);
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(
        pool.GetTarget(pool.FindIndex(m_FrameBuffers._GetColorBufferName(0))).GetFormat());
    // The composition writes to the current colour buffer and so can't read from it; it reads this
    // copy, which keeps the sample count.
    const vNETemporaryTarget picture(pool, desc);
    copies._CopyColorBufferTo(picture.GetName());
    std::optional<vNETemporaryTarget> resolved;
    // The smaller copy is made from a picture with one sample, so a multisampled buffer is first
    // brought down to one at full size.
    if (desc.m_SampleCount > 1) {
        desc.m_SampleCount = 1;
        resolved.emplace(pool, desc);
        copies._CopyColorBufferTo(resolved->GetName());
    }
    // Halving both sides leaves a quarter of the texels for the spots to be drawn from. Each
    // target takes the description as it stands at that moment, so the order of these changes
    // matters.
    desc.m_Width *= 0.5f;
    desc.m_Height *= 0.5f;
    const vNETemporaryTarget half(pool, desc);
    copies._CopyTarget(resolved ? resolved->GetName() : picture.GetName(), half.GetName());

    vNEPostEffectDesc spots;
    spots.m_MaterialName = "PostEffect_DOF_Bokeh";
    spots.m_DOFBokehMode = s_BokehMode;
    spots.SetTexture("s_ColorTex", half.GetName());
    spots.SetTexture("s_ZMap", "ZMap");
    vNEPassSystemEffectSets::FillDOFBokehParameters(spots.m_Parameters, spots.m_DataSourceName, data);
    // From here on targets have an alpha channel, whatever the format of the picture; the
    // half-size copy above still has the picture's format.
    desc.m_Format = vTextureFormat::RGBA16F;
    const vNETemporaryTarget foreground(pool, desc);
    _DrawSpots(spots, "PostProcess_Front", foreground.GetName());
    const vNETemporaryTarget background(pool, desc);
    _DrawSpots(spots, "PostProcess_Back", background.GetName());

    vNEPostEffectDesc composition;
    composition.m_MaterialName = "PostEffect_DOF_Bokeh_Compositing";
    composition.SetTexture("s_ColorTex", picture.GetName());
    composition.SetTexture("s_ZMap", "ZMap");
    composition.SetTexture("s_ForegroundTex", foreground.GetName());
    composition.SetTexture("s_BackgroundTex", background.GetName());
    vNEPostEffects(m_Frame)._ApplyPostEffect(composition, true);
}

void vNEDepthOfField::_DrawSpots(vNEPostEffectDesc& effect, const char* technique,
                                 const std::string& target) {
    effect.m_InstanceTechnique = technique;
    // The scope ends on return and brings back the caller's frame buffer, which the composition
    // relies on.
    const vNEScope fbo = m_FrameBuffers._PushFBO(target, {}, 1);
    // The target starts out fully transparent, so nothing that it held before can get into the
    // composition.
    m_Passes._ClearColor({0, 0, 0, 0});
    vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
}

void vNEDepthOfField::_DrawCustomEffects(const KelRurDOFShaderData& data) {
    vNEPostEffectDesc effect;
    vNEPassSystemEffectSets::FillDOFCustomParameters(effect.m_Parameters, effect.m_DataSourceName, data);
    effect.SetTexture("s_EyeMap", "EyeMap");
    effect.SetTexture("s_ZMap", "ZMap");
    effect.m_MaterialName = data.m_EffectName;
    vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
    if (!data.m_SecondEffectName.empty()) {
        // Only the material changes. The second effect gets the same parameters and textures and
        // runs after the first.
        effect.m_MaterialName = data.m_SecondEffectName;
        vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
    }
}
