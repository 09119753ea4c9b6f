#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// From the scene to the finished picture of one view: high dynamic range, post effects, anti-aliasing.
class vNEMainRendering final : public vNEGenerator {
public:
    enum EStage : uint32_t {
        eScene = 1,  // alone it leaves its frame buffers pushed, for the post stage
        ePost = 2,
        eGivenTargets = 4,
    };
    struct vTargetNames {
        std::string m_LDR;
        std::string m_HDR;
        std::string m_LDRMSAA;
        std::string m_HDRMSAA;
        std::string m_Depth;
        std::string m_DepthMSAA;
    };

    using vNEGenerator::vNEGenerator;

    // Draws into the current frame buffer. With eGivenTargets the names come from the caller. The post stage
    // pops what the scene stage pushed, also when both come from different calls.
    void _GenerateMainRendering(KelSupport& support, bool dynamic, uint32_t stages = eScene | ePost,
                                const vTargetNames& targets = {});
    // Gives the motion vectors with one sample per pixel.
    std::string _ResolveMotionVectors();
    // The inner displays of a headset have targets of their own. Ends with the scope; off does nothing.
    vNEScope _SetHighResView(bool on);

private:
    void _Prepare(KelSupport& support);
    bool _IsMultisampled() const { return m_Algo.MSAASamples > 1; }
    bool _IsHDR() const { return m_Algo.HDRMode != 0; }
    // What the scene is drawn into.
    const std::string& _GetSceneColor() const;
    vTextureFormat::Type _GetHDRFormat() const {
        return m_FrameBuffers._GetColorFormat(static_cast<int32_t>(m_Algo.HDRMode));
    }
    vNEPassSystemTextureDesc _DescribeTarget(vTextureFormat::Type format, uint32_t samples) const;

    // The steps of the scene stage
    void _WidenCulling(const KelSupport& support);
    void _PushOutputFBO();
    void _AcquireSceneTargets();
    void _PushSceneFBOs();

    // The steps of the post stage
    void _MeasureAndGlow(KelSupport& support);
    void _ProcessColors(KelSupport& support);
    void _ResolveSamples();
    void _DrawPreviewBars(const KelSupport& support);
    void _CopyToRayTracingOutput();
    void _SaveSpriteColorAndDepth(const KelSupport& support);
    void _CopyToCaller();

    vTargetNames m_Names;
    bool m_IsResolved = false;  // the picture has one sample per pixel
};
