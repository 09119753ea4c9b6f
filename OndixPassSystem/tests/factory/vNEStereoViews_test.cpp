/*
 * Checks the passes that the stereo generator adds to a frame, mostly by comparing them as text.
 * The fixture gives the frame a colour and a depth back buffer for each eye, and a test then sets
 * the algorithm properties, calls one of the generating methods and reads the result with
 * TakeGroup, which also empties the group for the next call. Targets, cameras and state are read
 * from the same frame afterwards. IsBalanced shows that each scope opened on the way was closed
 * again.
 */
#include "factory/vNEStereoViews.h"

#include <TestSupport.h>

#include "../generation/FrameTestTools.h"

using ECamera = vNEPassSystemCamera::EType;

namespace {

// Without a scene, unless a test wants one.
class vNEStereoViewsTest : public vNEFrameTest {
protected:
    // The base class has already pushed the common back buffer. The eye buffers are only stored
    // among the targets and not pushed, so the stack keeps the single entry that IsBalanced
    // expects.
    vNEStereoViewsTest() {
        m_Algo.RasterMode = 0;
        m_Algo.SaveZ = false;
        for (size_t eye = 0; eye < 2; ++eye) {
            const std::string suffix = eye == 0 ? "_Left" : "_Right";
            vNEPassSystemFBO& fbo = m_Frame.m_Targets.m_EyeFBOs[eye];
            fbo.AddRenderTarget(4, Acquire("BackBufferColor" + suffix, {}, true), 0);
            fbo.SetDepthStencilTarget(
                Acquire("BackBufferZ" + suffix, {.m_Format = vTextureFormat::D24_S8}, true), 0);
        }
    }

    // Asks the pool by name after the generator has run, so a test sees the description that the
    // target was really made with.
    const vNEPassSystemTextureDesc& GetDesc(const std::string& target) const {
        const vNEPassSystemRenderTargetPool& pool = m_Frame.m_Resources.m_Pool;
        return pool.GetTarget(pool.FindIndex(target)).GetDesc();
    }

    vNEAlgoProperties& m_Algo = m_Frame.m_Algo;
    TestSupport m_Support;
};

}  // namespace

TEST_F(vNEStereoViewsTest, DrawsAPictureForEachEye) {
    m_Algo.StereoMode = vNEAlgoProperties::StereoOutputs;
    m_Frame.m_Passes._ClearColor({1, 0, 0, 1});
    vNEStereoViews(m_Frame)._GenerateStereo(m_Support, false, false);
    // With an output for each eye nothing has to wait for a merge: the left picture reaches its
    // back buffer before the right one is begun, and both eyes can use Tmp_ZTexture_1 for their
    // depth.
    EXPECT_EQ(TakeGroup().List(),
              "RenderSceneGraph RenderSG : > BackBuffer BackBuffer\n"
              "Blit Copy from ColorBufferLDR to Stereo_Left\n"
              "Blit from ZMap to Tmp_ZTexture_1\n"
              "Blit from Stereo_Left to BackBufferLeft\n"
              "Blit Copy from ColorBufferLDR to Stereo_Right\n"
              "Blit from ZMap to Tmp_ZTexture_1\n"
              "Blit from Stereo_Right to BackBufferRight\n");

    m_Algo.StereoMode = vNEAlgoProperties::StereoSideBySide;
    // Starts a new frame in the pool, since the same frame object is filled a second time, now for
    // another stereo mode.
    m_Frame.m_Resources.m_Pool.NewFrame();
    vNEStereoViews(m_Frame)._GenerateStereo(m_Support, false, true);
    // Here the merge comes last and reads both eyes, so colour and depth need targets of their own
    // for left and right. A shared depth texture would hold only the right eye by then.
    EXPECT_EQ(TakeGroup().List(),
              "RenderSceneGraph RenderSG : > BackBuffer BackBuffer\n"
              "SensorRootViewDeclaration Declare View Stereo\n"
              "Blit Copy from ColorBufferLDR.1 to Stereo_Left.1\n"
              "Blit from ZMap.1 to Depth_Stereo_Left\n"
              "SensorRootViewDeclaration Declare View Stereo\n"
              "Blit Copy from ColorBufferLDR.1 to Stereo_Right.1\n"
              "Blit from ZMap.1 to Depth_Stereo_Right\n"
              "RenderFullscreen PostEffect_StereoMerge_SideBySide > BackBuffer BackBuffer\n");
    // Widths are fractions of the size they refer to: two pictures of 0.5 side by side fill one
    // full width.
    EXPECT_EQ(GetDesc("Stereo_Left").m_Width, 0.5f);
    EXPECT_EQ(GetDesc("Depth_Stereo_Right").m_Width, 0.5f);
    EXPECT_TRUE(IsBalanced());
    // The eye is state of the whole frame. If it stayed on the right one, passes generated later
    // would be taken as part of that eye.
    EXPECT_EQ(m_Frame.m_State.m_Eye, vNEFrameState::eMono);
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEStereoViewsTest, DrawsTheSceneOnceForBothEyes) {
    m_Algo.StereoMode = vNEAlgoProperties::StereoGray;
    m_Algo.SinglePassStereo = m_Algo.Bloom = true;
    m_Algo.HDRMode = 1;
    vNEStereoViews views(m_Frame);
    // One list for each round of the loop below, first without multisampling and then with four
    // samples, where each eye has to resolve its colour and depth before they are copied for the
    // merge.
    const char* const passes[] = {
        "SensorRootViewDeclaration Declare View Stereo Single Pass\n"
        "SensorRootViewDeclaration Declare View Stereo Single Pass\n"
        "ClearQuad : Color > BackBuffer\n"
        "Blit from ColorBufferHDR_Left to ColorBufferLDR_Left\n"
        "Blit Copy from ColorBufferLDR_Left to Stereo_Color_Left\n"
        "Blit from ZMap_Left to Stereo_Depth_Left\n"
        "Blit from ColorBufferHDR_Right to ColorBufferLDR_Right\n"
        "Blit Copy from ColorBufferLDR_Right to Stereo_Color_Right\n"
        "Blit from ZMap_Right to Stereo_Depth_Right\n"
        "RenderFullscreen PostEffect_StereoMerge_Gray > BackBuffer BackBuffer\n",
        "SensorRootViewDeclaration Declare View Stereo Single Pass\n"
        "SensorRootViewDeclaration Declare View Stereo Single Pass\n"
        "ClearQuad : Color > BackBuffer\n"
        "Resolve from ColorBufferHDR_MSAAx4_Left to _Left\n"
        "Blit from ColorBufferHDR_MSAAx4_Left to ColorBufferLDR_MSAAx4_Left\n"
        "Resolve from ColorBufferLDR_MSAAx4_Left to ColorBufferLDR_Left\n"
        "Resolve from ZMap_MSAAx4_Left to ZMap_Left\n"
        "Blit Copy from ColorBufferLDR_Left to Stereo_Color_Left\n"
        "Blit from ZMap_Left to Stereo_Depth_Left\n"
        "Resolve from ColorBufferHDR_MSAAx4_Right to _Right\n"
        "Blit from ColorBufferHDR_MSAAx4_Right to ColorBufferLDR_MSAAx4_Right\n"
        "Resolve from ColorBufferLDR_MSAAx4_Right to ColorBufferLDR_Right\n"
        "Resolve from ZMap_MSAAx4_Right to ZMap_Right\n"
        "Blit Copy from ColorBufferLDR_Right to Stereo_Color_Right\n"
        "Blit from ZMap_Right to Stereo_Depth_Right\n"
        "RenderFullscreen PostEffect_StereoMerge_Gray > BackBuffer BackBuffer\n"};
    for (const char* const expected : passes) {
        m_Frame.m_Passes._ClearColor({1, 0, 0, 1});
        // The same object generates each round, so nothing it keeps from one call may change the
        // next.
        views._GenerateStereoSinglePass(m_Support, false, true);
        EXPECT_EQ(TakeGroup().List(), expected);
        // The cameras of the views hold only while both eyes are drawn at once, and must be gone
        // when the call returns.
        EXPECT_TRUE(m_Frame.m_State.m_ViewCameras.empty());
        EXPECT_TRUE(IsBalanced());
        // Prepares the second round. The settings also stay for the check after the loop, which
        // therefore runs with four samples.
        m_Algo.MSAASamples = 4;
        m_Frame.m_Targets.m_MSAASuffix = "_MSAAx4";
    }
    EXPECT_TRUE(TakeReports().empty());

    // Brings the scene back, which the fixture had switched off, because the next check needs one
    // of its passes.
    m_Algo.RasterMode = 2;
    m_Algo.MultiColorCapping = false;
    views._GenerateStereoSinglePass(m_Support, false, false);
    const PassText::Group scene = TakeGroup();
    // The scene is drawn into two slices at once and must say so, while the merge draws one
    // ordinary picture. If the option leaked into the merge, its shader would be chosen for two
    // views.
    EXPECT_EQ(scene["RenderSG : Opaque"].m_Options["MultiviewSinglePass"], "2");
    EXPECT_EQ(scene["PostEffect_StereoMerge_Gray"].m_Options["MultiviewSinglePass"], "");
}

TEST_F(vNEStereoViewsTest, GivesEachEyeAllTargetsThatTheSceneLeaves) {
    m_Support.UseEnvironment();
    m_Algo.StereoMode = vNEAlgoProperties::StereoGray;
    m_Algo.SinglePassStereo = m_Algo.ColorProcessing = true;
    // Ends the scene before it has taken its maps off.
    m_Algo.RasterMode = 2;
    m_Algo.DebugBVH = true;
    m_Algo.RequiredMaps.set(vNERequiredMap::UVMap);
    vNEStereoViews(m_Frame)._GenerateStereoSinglePass(m_Support, false, false);
    // The right eye is looked for because it is finished second: its colour and its UV map must
    // both carry the right suffix, with nothing left over from the left. The rest of the list does
    // not matter here.
    EXPECT_NE(TakeGroup().List().find("PostEffect_ColorProcessing > ColorBufferLDR_Right UVMap_HDR_Right"),
              std::string::npos);
    EXPECT_TRUE(IsBalanced());
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEStereoViewsTest, FinishesEachEyeWithItsOwnMaps) {
    m_Algo.StereoMode = vNEAlgoProperties::StereoOutputs;
    m_Algo.SinglePassStereo = m_Algo.MotionBlur = m_Algo.ResolutionDiffers = true;
    m_Algo.DownsamplingMode = 2;
    m_Settings.m_RenderResolution = {500, 400};
    m_Frame.m_Targets.m_ResolutionSuffix = "_Res-500x400";
    // Two layers, one for each eye, so the expected text can tell which slice an eye was given.
    m_Frame.m_Targets.m_Outputs[vNEFrameTargets::ELocation::eMotionVector] =
        Acquire("Motion", {.m_Depth = 2});
    vNEStereoViews(m_Frame)._GenerateStereoSinglePass(m_Support, false, false);
    std::string maps;
    for (const PassText::Pass& pass : TakeGroup().m_Passes) {
        // Each of these passes adds one line. A member or parameter that a pass lacks adds no
        // text, so the sum gives whichever of the two it has.
        if (pass.m_Name == "PostEffect_DrawMap_Replace" || pass.m_Name == "MotionBlur_Base") {
            maps += pass.m_Members["Inputs"] + pass.m_Parameters["MotionVectorMap"] + "\n";
        }
    }
    // Left comes with slice 0 and right with slice 1. A mix-up of the eyes would show as a swapped
    // line.
    EXPECT_EQ(maps,
              "ColorBufferLDR_Res-500x400_Left\nMotion.Slice_0_Res-500x400\n"
              "ColorBufferLDR_Res-500x400_Right\nMotion.Slice_1_Res-500x400\n");
    // While an eye is finished, names get a suffix such as _Right. A name acquired afterwards must
    // come back unchanged.
    EXPECT_EQ(Acquire("WithoutSuffix"), "WithoutSuffix");
    EXPECT_TRUE(IsBalanced());
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEStereoViewsTest, ShowsTheInnerDisplaysMore) {
    m_Algo.StereoMode = vNEAlgoProperties::StereoInnerDisplays;
    vNEStereoViews views(m_Frame);
    // A reference, so the checks below see the names that the two calls fill in later.
    const vNEStereoTargets& targets = m_Frame.m_Targets.m_Stereo;
    views._GenerateStereoHighRes(m_Support, false, false, false);
    {
        // Must live until the second call is done and end before IsBalanced is asked, hence the
        // block.
        const vNEScope highRes = vNEMainRendering(m_Frame)._SetHighResView(true);
        views._GenerateStereoHighRes(m_Support, false, true, false);
    }
    EXPECT_EQ(GetDesc(targets.m_Color[0]).m_SwapchainID, 0u);
    // Only the colour of the inner displays is expected on swapchain 1; their depth stays at 0
    // like the outer colour.
    EXPECT_EQ(GetDesc(targets.m_HighResColor[0]).m_SwapchainID, 1u);
    EXPECT_EQ(GetDesc(targets.m_HighResDepth[1]).m_SwapchainID, 0u);
    EXPECT_TRUE(IsBalanced());
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEStereoViewsTest, LetsEachGraphicsCardSeeWithItsEye) {
    vNEStereoViews views(m_Frame);
    views._GenerateViveSLIVR(m_Support, false, 0, false);
    {
        const vNEScope highRes = vNEMainRendering(m_Frame)._SetHighResView(true);
        views._GenerateViveSLIVR(m_Support, false, 1, false);
    }
    const std::vector<vNEPassSystemCamera>& cameras = m_Frame.m_Stacks.GetCameras();
    const auto getReplacements = [&](size_t index) {
        // The replacement indices point into the same camera list. Reading with at() turns a wrong
        // index into a failed test instead of a read past the end.
        return std::array{cameras.at(cameras.at(index).m_LeftReplaceIndex).m_Type,
                          cameras.at(cameras.at(index).m_RightReplaceIndex).m_Type};
    };
    EXPECT_EQ(getReplacements(0), (std::array{ECamera::StereoLeft, ECamera::StereoRight}));
    // If there is no such camera, the distance equals the size of the list and at() throws.
    const auto inner = std::ranges::find(cameras, ECamera::ViewpointInnerEye, &vNEPassSystemCamera::m_Type);
    EXPECT_EQ(getReplacements(static_cast<size_t>(inner - cameras.begin())),
              (std::array{ECamera::StereoInnerLeft, ECamera::StereoInnerRight}));
    EXPECT_EQ(m_Frame.m_Targets.m_Stereo.m_HighResColor[0], "Stereo_LeftHighRes");
    EXPECT_TRUE(IsBalanced());
}
