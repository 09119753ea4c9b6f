/*
 * Checks the passes that bring the two eyes of a stereo picture to the window or to a headset. The
 * stereo mode picks between a merge into the back buffer, separate outputs and a submit to the
 * headset, and occlusion culling adds its own pass where the depths are known. The passes are
 * compared as text in their order, because copies have to be made before the pass that reads them.
 */
#include "factory/vNEHMDComposition.h"

#include <Anvil/vBackendManager.h>
#include <Plinth/KelGraphicWindow.h>
#include <Plinth/RurImmersiveData.h>
#include <StartedWith.h>

#include "../generation/FrameTestTools.h"

namespace {

class vNEHMDCompositionTest : public vNEFrameTest {
protected:
    vNEHMDCompositionTest() {
        m_Window.m_WindowSettings.m_ImmersiveData = &m_Immersive;
        m_Frame.m_Targets.m_BackBufferColor = "BackBufferColor";
        m_Frame.m_Targets.m_BackBufferDepth = "BackBufferZ";
    }

    // Gets the depth of the left eye as an argument, while the right one is looked up in
    // m_OcclusionDepth[1]. The passes are taken out afterwards, so the next call starts with an
    // empty group.
    PassText::Group Submit(uint32_t stereoMode) {
        m_Frame.m_Algo.StereoMode = stereoMode;
        vNEHMDComposition(m_Frame)._GenerateOpenVRSubmit(m_Window, Acquire("L"), Acquire("R"), "LeftDepth");
        return TakeGroup();
    }

    // Declared before m_Window, which holds a pointer to it. Members are destroyed in reverse
    // order, so the pointer stays valid as long as the window lives.
    RurImmersiveData m_Immersive;
    KelGraphicWindow m_Window{1000, 800, 1};
};

}  // namespace

// The index is the stereo mode and an empty string means that no pass is expected. Mode 6 and mode
// 9 both merge side by side.
TEST_F(vNEHMDCompositionTest, MergesTheEyesByTheStereoMode) {
    const std::array<std::string, 10> merged = {
        "", "", "_Gray", "_Color", "_HalfColor", "_Optimized", "_SideBySide", "", "", "_SideBySide"};
    for (uint32_t mode = 0; mode < merged.size(); ++mode) {
        // The headset mode makes a submit instead of a merge and has tests of its own below.
        if (mode != vNEAlgoProperties::StereoHeadset) {
            EXPECT_EQ(Submit(mode).List(), merged[mode].empty()
                                               ? ""
                                               : "RenderFullscreen PostEffect_StereoMerge" + merged[mode] +
                                                     " > BackBuffer BackBuffer\n");
        }
    }
    m_Frame.m_Algo.OcclusionCulling = true;
    EXPECT_EQ(Submit(vNEAlgoProperties::StereoOutputs).List(), "");  // the scene has ended early
    // The occlusion pass needs both depths. With the right one set, the same call that gave
    // nothing before makes the pass.
    m_Frame.m_Targets.m_OcclusionDepth[1] = "RightDepth";
    const PassText::Group passes = Submit(vNEAlgoProperties::StereoOutputs);
    EXPECT_EQ(passes.List(), "Occlusion > BackBufferColor BackBufferZ\n");
    EXPECT_EQ(passes["Occlusion"].m_Members["DepthLeft"], "LeftDepth");
}

TEST_F(vNEHMDCompositionTest, SubmitsToTheHeadset) {
    EXPECT_EQ(Submit(vNEAlgoProperties::StereoHeadset).List(), "OpenVRSubmit OpenVR Submit\n");
    m_Immersive.m_HMDMirroring = m_Immersive.m_OpenXR = true;
    vBackendManager::SetAPIForFeature(2, 0, true);
    const PassText::Group passes = Submit(vNEAlgoProperties::StereoHeadset);
    EXPECT_EQ(passes.List(),
              "Render2DQuad PostEffect_FOVDistorsion > Tmp_ColorTexture_2\n"
              "Blit Copy from L to LD3D11\n"
              "Blit Copy from R to RD3D11\n"
              "OpenVRMirror OpenVR - Mirror Window\n"
              "OpenVRSubmit OpenVR Submit\n");
    // The window shows the eyes' own images, the headset gets copies.
    const PassText::Pass& mirror = passes["OpenVR - Mirror Window"];
    const PassText::Pass& submit = passes["OpenVR Submit"];
    // Joins two members so that one comparison covers both eyes and their order.
    EXPECT_EQ(mirror.m_Members["Left"] + mirror.m_Members["Right"], "LR");
    EXPECT_EQ(submit.m_Members["Left"] + submit.m_Members["Right"], "LD3D11RD3D11");
    // Mirror and submit have to name the same feedback, whatever its name is.
    EXPECT_EQ(submit.m_Members["Feedback"], mirror.m_Members["Feedback"]);
    EXPECT_EQ(submit.m_Members["UseOpenXR"], "true");
}

TEST_F(vNEHMDCompositionTest, SubmitsTheInnerDisplaysToo) {
    // The pairs are the outer images, the inner images and the outer depths. This path reads the
    // eyes from the frame's targets and not from arguments.
    m_Frame.m_Targets.m_Stereo = {{Acquire("L"), Acquire("R")}, {Acquire("LI"), Acquire("RI")}, {"LZ", "RZ"}};
    m_Frame.m_Algo.OcclusionCulling = true;
    m_Frame.m_Targets.m_OcclusionDepth[1] = "RIZ";
    vNEHMDComposition(m_Frame)._GenerateOpenVRMirror(m_Window);
    const PassText::Group passes = TakeGroup();
    const PassText::Pass& submit = passes["OpenVR Submit"];
    EXPECT_EQ(submit.m_Members["RightHighRes"] + submit.m_Members["UseVarjo"], "RItrue");
    const PassText::Pass& occlusion = passes["Occlusion"];
    // The occlusion test gets the outer depths LZ and RZ, not the RIZ that was left in
    // m_OcclusionDepth[1].
    EXPECT_EQ(occlusion.m_Members["DepthLeft"] + occlusion.m_Members["DepthRight"], "LZRZ");
}

TEST_F(vNEHMDCompositionTest, ShowsTheEyesWithoutAHeadset) {
    // Where this returns false nothing is checked and the test passes.
    if (StartedWith("IV_OPENVR_TST", "1")) {
        EXPECT_EQ(Submit(vNEAlgoProperties::StereoHeadset).List(),
                  "OpenVRSubmit OpenVR Submit\n"
                  "RenderFullscreen PostEffect_StereoMerge_SideBySide > BackBuffer BackBuffer\n");
    }
}
