/*
 * Takes the scene's frame buffer from the stack and draws its colour and depth into the one below.
 * A scale above 1 means that the scene is larger than the output and is sampled down; otherwise
 * the mode in m_Algo picks the way to enlarge it. DLSS writes to a texture of its own first, which
 * is then drawn like any other map.
 */
#include "factory/vNEOutputScaling.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "generation/vNEMapDrawing.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassDevice.h"

namespace {

vNEPassRenderFullscreen MakePass(const char* material, const std::string& source) {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = material;
    pass.AddInput(source);
    return pass;
}

}  // namespace

void vNEOutputScaling::_ScaleToOutput(const KelSupport& support, const std::string& motionVectors) {
    // Scale and names are read before the pop; afterwards the same calls would answer for the
    // frame buffer below.
    const float ratio = m_FrameBuffers._GetViewportScale(2);
    const std::string color = m_FrameBuffers._GetColorBufferName(0);
    const std::string depth = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
    m_FrameBuffers.m_Stack._PopFBO();
    if (ratio > 1.0f) {
        vNEPassRenderFullscreen pass = MakePass("PostEffect_AA_Downsampling", color);
        // The shader takes a whole number, so the fraction is cut off: 2.5 becomes 2.
        pass.SetShaderOption("SSScale", static_cast<uint16_t>(ratio));
        m_Passes._AddPass(pass);
    } else {
        _Enlarge(support, color, depth, motionVectors);
    }
    // Depth follows in each mode, also when no colour was drawn.
    vNETargetCopies(m_Frame)._BlitToCurrentFBO(depth);
}

void vNEOutputScaling::_Enlarge(const KelSupport& support, const std::string& color, const std::string& depth,
                                const std::string& motionVectors) {
    switch (m_Algo.DownsamplingMode) {
        case eLanczos:
            m_Passes._AddPass(MakePass("PostEffect_UpScale_Lanczos", color));
            break;
        case eDraw:
            m_Passes._AddPass(MakePass("PostEffect_DrawMap_Replace", color));
            break;
        case eBlit:
            vNETargetCopies(m_Frame)._BlitToCurrentFBO(color);
            break;
        case eDLSS:
            _ApplyDLSS(support, color, depth, motionVectors);
            break;
        // eNone and unknown values add no colour pass.
        default:
            break;
    }
}

void vNEOutputScaling::_ApplyDLSS(const KelSupport& support, const std::string& color,
                                  const std::string& depth, const std::string& motionVectors) {
    // Gives each eye its own output and DLSS feature, so that the two pictures do not share them.
    const std::string eye = m_FrameBuffers._GetEyeSuffix();
    const auto& [inputWidth, inputHeight] = m_Settings.m_RenderResolution;
    const auto& [outputWidth, outputHeight] = m_Settings.m_ViewportSize;
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA16F);
    desc.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
    desc.m_Width = outputWidth;
    desc.m_Height = outputHeight;
    // DLSS writes the texture as a shader image, and the draw at the end reads it.
    desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    const std::string output = m_Resources._AcquireRenderTarget("DLSSOutput" + eye, desc);

    vNEPassEvalDLSS pass;
    // The sizes become unsigned here, so neither resolution may be negative.
    pass.m_DLSS = m_Resources._DeclareDLSSFeature(
        "DLSS" + eye, {.m_InputWidth = static_cast<uint32_t>(inputWidth),
                       .m_InputHeight = static_cast<uint32_t>(inputHeight),
                       .m_OutputWidth = static_cast<uint32_t>(outputWidth),
                       .m_OutputHeight = static_cast<uint32_t>(outputHeight),
                       .m_PerfoMode = 1,
                       .m_ExtraSharpness = support.GetLetter()->GetDownsamplingInfo().m_Sharpness});
    pass.m_InputColorMap = color;
    pass.m_InputDepthMap = depth;
    pass.m_InputMotionVectorMap = motionVectors;
    pass.m_OutputUpscaledMap = output;
    const vNEPassBarrier barrier(vNEPassBarrier::ShaderImageAccess, "Image Barrier");
    // The first barrier makes earlier image writes visible to DLSS, the second makes its result
    // visible to the draw that follows.
    m_Passes._AddPass(barrier);
    m_Passes._AddPass(pass);
    m_Passes._AddPass(barrier);
    vNEMapDrawing(m_Frame)._DrawMap(output, vNEMapDrawing::eReplace);
}
