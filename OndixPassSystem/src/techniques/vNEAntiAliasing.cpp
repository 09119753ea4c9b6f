/*
 * Runs the chosen antialiasing on the finished picture and then, if switched on, motion blur. FXAA
 * and motion blur are single post effects that read the picture as "EyeMap". TAA needs more: it
 * copies the current picture, combines the copy with a kept picture of the previous frame and then
 * stores its own result for the next frame. Motion blur comes last and works on the smoothed
 * picture.
 */
#include "techniques/vNEAntiAliasing.h"

#include <Trowel/KelChecks.h>

#include "generation/vNEPostEffects.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassSwitches.h"

void vNEAntiAliasing::_SmoothPicture(const std::string& motionVectors) {
    if (m_Algo.PostAAMode == eFXAA) {
        _ApplyFXAA();
    } else if (m_Algo.PostAAMode == eTAA) {
        _ApplyTAA(motionVectors);
    }
    if (m_Algo.MotionBlur) {
        _GenerateMotionBlur(motionVectors);
    }
}

void vNEAntiAliasing::_ApplyFXAA() {
    static constexpr std::array s_Qualities = {"QUALITY_FAST", "QUALITY_DEFAULT", "QUALITY_HIGH",
                                               "QUALITY_EXTREME"};
    uint32_t quality = m_Algo.FXAAQuality;
    // A value outside the table is reported and then replaced by index 1, "QUALITY_DEFAULT", so
    // the lookup below stays in range.
    if (quality >= s_Qualities.size()) {
        CheckFailure__("Wrong enum value for FXAA");
        quality = 1;
    }
    vNEPostEffectDesc effect;
    effect.m_MaterialName = "PostEffect_FXAA";
    effect.SetTexture("s_EyeMap", "EyeMap");
    effect.m_Options.emplace_back(s_Qualities[quality]);
    vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
}

void vNEAntiAliasing::_ApplyTAA(const std::string& motionVectors) {
    vNETargetCopies copies(m_Frame);
    const std::string picture = m_FrameBuffers._GetColorBufferName(0);
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(m_FrameBuffers._GetColorFormat(0));
    // The effect draws into the picture, so it reads the present frame from this copy.
    const std::string current = m_Resources._AcquireRenderTarget("CurCopy", desc);
    copies._CopyTarget(picture, current);

    // The history has to outlive the frame, unlike the copy above, so the context is changed only
    // after that copy was acquired. The eye suffix in the name keeps the two eyes from sharing a
    // history.
    desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    const std::string previous =
        m_Resources._AcquireRenderTarget(std::string("PrevFrame") + m_FrameBuffers._GetEyeSuffix(), desc);
    {
        // Fills the history with the present picture under the history reset filter. The scope
        // closes before the effect, which must not fall under that filter.
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eHistoryReset);
        copies._CopyTarget(picture, previous);
    }

    vNEPostEffectDesc effect;
    effect.m_MaterialName = "PostEffect_TAA";
    effect.SetTexture("s_PreviousFrame", previous);
    effect.SetTexture("s_CurrentFrame", current);
    effect.SetTexture("s_MotionVectorMap", motionVectors);
    effect.m_Options.emplace_back("EDGE_AA_MAXVELOCITY");
    vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
    // Has to follow the effect: earlier it would overwrite the history before it was read. The
    // smoothed picture is stored, so the smoothing builds up over frames.
    copies._CopyTarget(picture, previous);
}

void vNEAntiAliasing::_GenerateMotionBlur(const std::string& motionVectors) {
    vNEPostEffectDesc effect;
    effect.m_MaterialName = "MotionBlur_Base";
    effect.SetTexture("CurrentColorBuffer", "EyeMap");
    effect.SetTexture("MotionVectorMap", motionVectors);
    effect.m_Parameters.SetParamValue("MotionBlurSize", m_Algo.ShutterSpeed, 0.0f, 4.0f, 0.1f,
                                      KelRurParameters::s_Constant);
    // The option is for a multisampled picture that did not go through TAA. With FXAA or no
    // antialiasing it stays on.
    if (m_Algo.MSAASamples > 1 && m_Algo.PostAAMode != eTAA) {
        effect.m_Options.emplace_back("MSAA");
    }
    vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
}
