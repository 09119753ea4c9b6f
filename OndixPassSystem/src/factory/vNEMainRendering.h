#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// From the scene to the finished picture of one view: high dynamic range, post effects, anti-aliasing.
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

    /// Draws into the current frame buffer. With eGivenTargets the names come from the caller.
    void _GenerateMainRendering(KelSupport& support, bool dynamic, uint32_t stages = eScene | ePost,
                                const vTargetNames& targets = {});
    /// Gives the motion vectors with one sample per pixel.
    std::string _ResolveMotionVectors();
    void _SetHighResView(bool on);
};
