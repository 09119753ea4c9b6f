/*
 * Checks the way of the picture from the scene's passes through the effects after it to the back
 * buffer. The fixture cuts the scene down to a few passes, so that the tests can concentrate on
 * resolving, scaling, color processing, smoothing and the final copies. The algorithm properties
 * are written by hand instead of being decided, so a test has to keep flags, sample count,
 * suffixes and required maps in step itself. Scene and post stage can run in one call or in two,
 * with the frame buffer stack carrying the picture between them.
 */
#include "factory/vNEMainRendering.h"

#include <Arbor/KelRurSupportRayTracer.h>
#include <Arbor/RurTexture.h>
#include <Kiln/vResourceManager.h>
#include <TestSupport.h>

#include <set>

#include "../generation/FrameTestTools.h"

namespace {

using ELocation = vNEFrameTargets::ELocation;

class vNEMainRenderingTest : public vNEFrameTest {
protected:
    vNEMainRenderingTest() {
        // Of the scene only its clear and the elements of the background
        m_Frame.m_Algo.GroundActivation = false;
        m_Frame.m_Algo.MultiColorCapping = false;
        m_Frame.m_Algo.SaveZ = false;
        m_Settings.m_WindowType = vNEPassSystemFactory::vWindow::eSlaveGraphicWindow;
        m_Support.UseEnvironment();
    }

    // The stages are bits. The default runs both in one call, a single bit runs one half and
    // leaves the other to a later call.
    void Generate(uint32_t stages = vNEMainRendering::eScene | vNEMainRendering::ePost) {
        vNEMainRendering(m_Frame)._GenerateMainRendering(m_Support, false, stages);
    }

    // Whether what the scene's passes draw gets into the target.
    bool ReachesScene(const std::string& target) {
        // Holds the names of the targets that contain something of the scene, while the passes are
        // followed in the order they will run.
        std::set<std::string> reached;
        for (const auto& pass : TakePasses()) {
            std::vector<std::string> sources;
            pass->ListResources(sources);
            if (const auto* const blit = dynamic_cast<const vNEPassBlit*>(pass.get())) {
                // A blit replaces what its destination held, so the name is dropped first and
                // comes back if the source has the scene. Without this a target overwritten with
                // something else would still count.
                reached.erase(blit->m_Destination);
                if (reached.contains(blit->m_Source)) {
                    reached.insert(blit->m_Destination);
                }
            } else if (dynamic_cast<const vNEPassRenderSceneGraph*>(pass.get()) ||
                       std::ranges::any_of(sources,
                                           [&](const auto& name) { return reached.contains(name); })) {
                // A scene pass marks its targets at once, another pass if it reads a marked one.
                // Names are not dropped here, as such a pass may draw over what is already there.
                for (const auto& output : pass->m_FBO.GetRenderTargets()) {
                    reached.insert(output.m_Name);
                }
            }
        }
        return reached.contains(target);
    }

    // The passes after the scene's.
    std::string TakePostPasses() {
        std::string text = TakeGroup().List();
        const size_t scene = text.rfind("RenderSceneGraph");
        // Starts after the line of the last scene pass. Without a scene pass both searches return
        // npos, and adding 1 wraps to 0, so the whole text is returned.
        return text.substr(text.find('\n', scene) + 1);
    }

    TestSupport m_Support;
};

}  // namespace

TEST_F(vNEMainRenderingTest, BringsEveryPictureToItsCaller) {
    vNEAlgoProperties& algo = m_Frame.m_Algo;
    // Seven switches give 128 combinations. For example 40 is 32 + 8 and sets bits 5 and 3: the
    // resolution differs and there are four samples.
    for (uint32_t bits = 0; bits < 128; ++bits) {
        const auto isOn = [&](uint32_t bit) { return (bits >> bit & 1) != 0; };
        algo.HDRMode = isOn(0);
        algo.HDROutput = isOn(1);
        algo.ColorProcessing = isOn(2);
        algo.MSAASamples = isOn(3) ? 4 : 1;
        algo.EnvironmentEffect = isOn(4);
        algo.ResolutionDiffers = isOn(5);
        algo.DownsamplingMode = algo.ResolutionDiffers ? 1 : 0;
        algo.Bloom = isOn(6);
        m_Frame.m_Targets.m_MSAASuffix = isOn(3) ? "_MSAAx4" : "";
        // Suffix and resolution are set in every round, so it is the flag ResolutionDiffers that
        // decides whether they matter.
        m_Frame.m_Targets.m_ResolutionSuffix = "_Res-500x400";
        m_Settings.m_RenderResolution = {500, 400};

        Generate();
        EXPECT_TRUE(IsBalanced()) << bits;
        // Takes the passes out of the frame, so the second half of the round starts without them.
        EXPECT_TRUE(ReachesScene("BackBufferColor")) << bits;
        // The generation may change the HDR mode on its way but has to put it back, or the next
        // stage or frame would start with a wrong one.
        EXPECT_EQ(algo.HDRMode, isOn(0) ? 1u : 0u);

        // The same in two calls
        Generate(vNEMainRendering::eScene);
        // The scene stage alone leaves its frame buffer on the stack, where the post stage finds
        // the picture and removes it.
        EXPECT_GT(m_Frame.m_FrameBuffers.m_Stack.GetFBOCount(), 1) << bits;
        Generate(vNEMainRendering::ePost);
        EXPECT_TRUE(IsBalanced()) << bits;
        EXPECT_TRUE(TakeReports().empty()) << bits;
        // Ends the group and throws its passes away, so that the next combination starts fresh.
        m_Frame.m_Passes._EndPassGroup();
        TakePasses();
        // No suffix is left.
        EXPECT_EQ(Acquire("Plain" + std::to_string(bits)), "Plain" + std::to_string(bits));
    }
}

TEST_F(vNEMainRenderingTest, DrawsAPlainPictureIntoOneFrameBuffer) {
    Generate();
    // Without effects nothing lies between the scene and the back buffer but the copies of color
    // and depth.
    EXPECT_EQ(TakePostPasses(),
              "Blit from ColorBufferLDR to BackBuffer\n"
              "Blit from ZMap to BackBuffer\n");
}

TEST_F(vNEMainRenderingTest, ResolvesSamplesWithTheColors) {
    vNEAlgoProperties& algo = m_Frame.m_Algo;
    algo.HDRMode = 1;
    algo.MSAASamples = 4;
    algo.ColorProcessing = true;
    algo.Bloom = true;
    m_Frame.m_Targets.m_MSAASuffix = "_MSAAx4";
    KelRurEffectsEnvExtendedData& effects = m_Support.UseEnvironment().m_Effects;
    effects.m_Bloom.emplace();
    effects.m_ToneMapping = KelRurToneMappingReinhardData();
    effects.m_Exposure = KelRurExposureFixData();
    Generate();
    const PassText::Group group = TakeGroup();
    const PassText::Pass& pass = group["PostEffect_ColorProcessing"];
    EXPECT_EQ(pass.m_Members["RenderTargets"], "ColorBufferLDR");
    // The color pass reads the multisampled buffer directly and resolves it itself, so no separate
    // resolve is needed before it.
    EXPECT_EQ(pass.m_Parameters["s_SourceTex"], "ColorBufferHDR_MSAAx4");
    EXPECT_EQ(pass.m_Parameters["s_BloomTex"], "BloomMap");
    // An option that was not set reads as empty, so the last entry demands that there is no gamma
    // correction.
    for (const auto& [option, value] : {std::pair{"MSAA", "4"},
                                        {"MSAA_RESOLVE", "1"},
                                        {"BLOOM", "1"},
                                        {"TONEMAPPING_REINHARD", "1"},
                                        {"EXPOSURE_FIX", "1"},
                                        {"GAMMACORRECTION", ""}}) {
        EXPECT_EQ(pass.m_Options[option], value) << option;
    }
    // Who asks for the finished picture gets the one that was written.
    EXPECT_EQ(m_Frame.m_FrameBuffers._GetMainColorBufferName(), "ColorBufferLDR");
}

TEST_F(vNEMainRenderingTest, ScalesToTheOutput) {
    m_Frame.m_Algo.ResolutionDiffers = true;
    // The scale is relative to the output of 1000 by 800: 0.5 renders 500 by 400 and 2.5 renders
    // 2500 by 2000. Mode 1 enlarges with Lanczos below the output size and uses the downsampling
    // effect above it. Mode 4 evaluates DLSS even at the same size.
    const struct {
        float m_Scale;
        const char* m_Suffix;
        uint32_t m_Mode;
        const char* m_Passes;
    } cases[] = {
        {0.5f, "_Half", 0, ""},
        {0.5f, "_Half", 1, "RenderFullscreen PostEffect_UpScale_Lanczos > ColorBufferLDR ZMap\n"},
        {0.5f, "_Half", 2, "RenderFullscreen PostEffect_DrawMap_Replace > ColorBufferLDR ZMap\n"},
        {0.5f, "_Half", 3, "Blit from ColorBufferLDR_Half to ColorBufferLDR\n"},
        {2.5f, "_More", 1, "RenderFullscreen PostEffect_AA_Downsampling > ColorBufferLDR ZMap\n"},
        {1.0f, "_Same", 4,
         "MemoryBarrier Image Barrier\n"
         "EvalDLSS\n"
         "MemoryBarrier Image Barrier\n"
         "RenderFullscreen PostEffect_DrawMap_Replace > ColorBufferLDR\n"},
    };
    for (const auto& test : cases) {
        m_Settings.m_RenderResolution = {1000 * test.m_Scale, 800 * test.m_Scale};
        m_Frame.m_Algo.DownsamplingMode = test.m_Mode;
        m_Frame.m_Targets.m_ResolutionSuffix = test.m_Suffix;
        Generate();
        // The depth is copied to the output size in each case, however the color gets there.
        EXPECT_EQ(TakePostPasses(), test.m_Passes + ("Blit from ZMap" + std::string(test.m_Suffix)) +
                                        " to ZMap\n"
                                        "Blit from ColorBufferLDR to BackBuffer\n"
                                        "Blit from ZMap to BackBuffer\n");
    }
    // The mode is still 4 from the last case, yet at this scale the downsampling effect is
    // expected. Its option takes a whole number, 2 for a scale of 2.5.
    m_Settings.m_RenderResolution = {2500, 2000};
    m_Frame.m_Targets.m_ResolutionSuffix = "_More";
    Generate();
    EXPECT_EQ(TakeGroup()["PostEffect_AA_Downsampling"].m_Options["SSScale"], "2");
}

TEST_F(vNEMainRenderingTest, SmoothsTheFinishedPicture) {
    m_Frame.m_Algo.PostAAMode = 1;
    // Not a known quality, so the default is used and one report is made.
    m_Frame.m_Algo.FXAAQuality = 7;
    Generate();
    EXPECT_EQ(TakeGroup()["PostEffect_FXAA"].m_Options["QUALITY_DEFAULT"], "1");
    EXPECT_EQ(TakeReports(), std::vector<std::string>{"Wrong enum value for FXAA"});

    m_Frame.m_Algo.PostAAMode = 2;
    m_Frame.m_Algo.MSAASamples = 4;
    m_Frame.m_Algo.MotionBlur = true;
    // Set by hand, because nothing here derives the required maps from the smoothing mode.
    m_Frame.m_Algo.RequiredMaps.set(vNERequiredMap::MotionVectorMap);
    m_Frame.m_Targets.m_MSAASuffix = "_MSAAx4";
    m_Frame.m_Passes._EndPassGroup();
    Generate();
    const PassText::Group group = TakeGroup();
    // With four samples the motion vectors are resolved first, and both smoothing and motion blur
    // have to read the resolved map.
    EXPECT_EQ(group["PostEffect_TAA"].m_Parameters["s_MotionVectorMap"], "MotionVectorResolved");
    EXPECT_EQ(group["PostEffect_TAA"].m_Parameters["s_PreviousFrame"], "PrevFrame");
    EXPECT_EQ(group["MotionBlur_Base"].m_Parameters["MotionVectorMap"], "MotionVectorResolved");
    std::string history;
    for (const PassText::Pass& pass : group.m_Passes) {
        if (pass.m_Members["Dst"] == "PrevFrame") {
            history += pass.m_Members["SkipFlag"] + ";";
        }
    }
    // Two passes write the previous frame, the first with skip flag 26 and the second with none.
    // The separator keeps the empty flag visible.
    EXPECT_EQ(history, "26;;");
}

TEST_F(vNEMainRenderingTest, ShowsWhatTheRayTracerWillCutOff) {
    KelRurSupportRayTracer rayTracer;
    m_Support.m_Host.m_RayTracer = &rayTracer;
    m_Frame.m_Algo.RayTracing = true;
    // Generates the picture for one preview size and counts the bars, which are passes of the same
    // name.
    const auto countBars = [&](int width, int height) {
        rayTracer.m_PreviewSize = {width, height};
        Generate();
        return std::ranges::count(TakeGroup().m_Passes, "PostEffect_DrawColor", &PassText::Pass::m_Name);
    };
    // The window is 1000 by 800, so a square preview is narrower and leaves a bar on both sides. A
    // preview of 200 by 100 is wider than the window and gets none, and neither does one without
    // height.
    EXPECT_EQ(countBars(100, 100), 2);
    EXPECT_EQ(countBars(200, 100), 0);
    EXPECT_EQ(countBars(100, 0), 0);
}

TEST_F(vNEMainRenderingTest, GivesTheRayTracerThePicture) {
    vResourceManager::CreateInstance();
    vTextures textures;
    m_Settings.m_RaytracingOutput = IRurTexturePtr(new RurTexture);
    m_Frame.m_Algo.RayTracing = true;
    m_Frame.m_Algo.RasterMode = 1;
    Generate();
    EXPECT_TRUE(ReachesScene("RaytracingResult"));
    // Two eyes in the layers of one picture: the right one leaves the left one's.
    for (const uint32_t eye : {0, 1}) {
        const std::string picture = Acquire("Eyes", {.m_Depth = 2});
        // The scope removes the first frame buffer at the end of the round. The second push is
        // kept, because the post stage removes it just as it does with the one left by the scene
        // stage.
        const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO(picture, {}, 1, eye);
        m_Frame.m_FrameBuffers._PushFBO(picture, {}, 1, eye).Keep();
        Generate(vNEMainRendering::ePost);
        // The left eye has to write the result and the right eye must not, so the two truth values
        // are compared.
        EXPECT_EQ(TakeGroup().List().find("RaytracingResult") == std::string::npos, eye == 1) << eye;
    }
}

TEST_F(vNEMainRenderingTest, KeepsThePictureForSprites) {
    m_Support.m_Host.m_StayReadyForSprite = 1;
    Generate();
    // The sprite's copies are taken from the finished color and depth before these go to the back
    // buffer.
    EXPECT_EQ(TakePostPasses(),
              "Blit Copy from ColorBufferLDR to SpriteColor\n"
              "Blit from ZMap to SpriteZ\n"
              "Blit from ColorBufferLDR to BackBuffer\n"
              "Blit from ZMap to BackBuffer\n");
}

TEST_F(vNEMainRenderingTest, TestsOcclusionWhereTheSceneHasADepth) {
    m_Frame.m_Algo.OcclusionCulling = true;
    for (const uint32_t rasterMode : {2u, 0u}) {
        m_Frame.m_Algo.RasterMode = rasterMode;
        Generate();
        // The blank after the name keeps longer names that begin the same way from matching. In
        // raster mode 0 there is no pass to expect.
        EXPECT_EQ(TakeGroup().List().find("Occlusion ") != std::string::npos, rasterMode == 2);
    }
}
