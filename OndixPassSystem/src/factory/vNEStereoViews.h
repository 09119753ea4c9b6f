#pragma once
#include "factory/vNEMainRendering.h"
#include "generation/vNEGenerator.h"

class KelSupport;

// The views of both eyes, and of a headset's inner displays. Each runs main rendering into targets of its
// own; the first two hand them to vNEHMDComposition, the others leave them in m_Targets.m_Stereo.
class vNEStereoViews final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Whether the host shows each eye a picture of its own, without a headset.
    static bool HasPictureForEachEye(const KelSupport& support);

    // Declaring the views tells the sensors which camera moves them.

    void _GenerateStereo(KelSupport& support, bool dynamic, bool declareViews);
    // Draws the scene once for both eyes, into targets with a layer for each.
    void _GenerateStereoSinglePass(KelSupport& support, bool dynamic, bool declareViews);
    // Each graphics card draws one eye. View 1 is that of the inner displays.
    void _GenerateViveSLIVR(KelSupport& support, bool dynamic, uint32_t view, bool declareViews);
    void _GenerateStereoHighRes(KelSupport& support, bool dynamic, bool inner, bool declareViews);
    // When the eyes are shown elsewhere: what still follows goes straight into the window.
    void _LeaveViewportBuffers();

private:
    using ECamera = vNEPassSystemCamera::EType;

    // One eye's part of a frame buffer that the scene was drawn into.
    struct vEyeFBO {
        std::string m_Color;
        std::string m_Depth;
        std::vector<std::string> m_OtherColors;
    };
    struct vEye {
        std::vector<vEyeFBO> m_FBOs;  // from the bottom up
        vNEMainRendering::vTargetNames m_Names;
        std::string m_Color;
        std::string m_Depth;
    };

    void _DeclareView(const char* name, uint8_t index);
    std::string _AcquireEyeTarget(const std::string& name, vTextureFormat::Type format, float widthScale = 1);
    // For the mode that shows each eye in an output of its own.
    vNEScope _PushEyeOutput(size_t eye);
    void _CopyToEyeOutput(size_t eye, const std::string& color, const std::string& depth);
    bool _ShowsPartOfOutputs() const;

    void _DrawSceneOfBothEyes(KelSupport& support, bool dynamic);
    std::array<vEye, 2> _SplitTargets(int firstFBO);
    vEyeFBO _SplitFBO(const vNEPassSystemFBO& fbo, size_t eye);
    std::string _AcquireEyeView(const std::string& target, size_t eye);
    void _FinishEye(KelSupport& support, bool dynamic, size_t eye, const vEye& targets);
};
