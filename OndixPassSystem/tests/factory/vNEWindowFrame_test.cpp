/*
 * Takes whole frames from the settings of a host to the pixels of a small window. Generate has the
 * factory write passes and textures as texts, ReadTexts or Update hands these to the renderer, and
 * Run carries out a request and records what became of each pass. The texts come from buffers of
 * the factory, so generating has to come first. Some tests stop at the texts and look at the order
 * or the members of passes, while others read pixels back with Get.
 */
#include "factory/vNEWindowFrame.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRenderEngineConfig.h>
#include <Arbor/CustomPassManager.h>
#include <PassText.h>
#include <TestSupport.h>

#include "../../../platform/Kiln/tests/FrameTest.h"
#include "../model/PassSystemTestTools.h"
#include "factory/l_vNEPassSystemFactory.h"
#include "generation/vNEFrame.h"

using EType = vNEPassSystemFactory::EType;

namespace {

// Runs the frame of a small window.
class vNEWindowFrameTest : public FrameTest {
protected:
    // Registers the pass types before a test has texts read into a runtime, and sets up a window
    // that is rendered at its full size.
    vNEWindowFrameTest() {
        vPass_Render2DQuad::Register();
        vPass_RenderClipMapAndData::Register();
        vPass_RenderCurveClippingData::Register();
        vPass_MemoryBarrier::Register();
        vPass_Profiling::Register();
        vPass_DebugShadows::Register();
        vPass_TechViz::Register();
        vPass_RenderDOFBokeh::Register();
        vPass_Occlusion::Register();
        vPass_CreateBVH::Register();
        vPass_TraceRays::Register();
        vPass_SparseSyncData::Register();
        vPass_OpenVRStencil::Register();
        vPass_OpenVRSubmit::Register();
        vPass_OpenVRSubmitSLI::Register();
        vPass_OpenVRWaitGetPoses::Register();
        m_Factory.SetViewport(0, 0, kWidth, kHeight, kWidth, kHeight);
        m_Factory.SetRenderResolution(kWidth, kHeight);
        m_Factory.SetWindowType(vNEPassSystemFactory::vWindow::eSlaveGraphicWindow);
        m_Support.m_Settings.m_BackgroundColor = {1, 0.2f, 0, 1};
        // Comes last, so that reports made during the set-up are not blamed on a test.
        KelReports::Clear();
    }

    // Checks after each frame that the factory has cleaned up its stacks. No frame buffer may be
    // left at all, unlike in vNEFrameTest, which pushes one itself. A failed check does not stop
    // the test, so the texts are returned either way.
    PassText Generate(EType type = EType::eMain) {
        m_Factory.Generate(m_Support, type, nullptr, nullptr, nullptr);
        const vNEFrame& frame = m_Factory.GetFrame();
        EXPECT_EQ(frame.m_FrameBuffers.m_Stack.GetFBOCount(), 0);
        EXPECT_EQ(frame.m_Stacks._GetCurrentCamera(), 0);
        EXPECT_EQ(frame.m_Stacks._GetCurrentColorMode(), 0u);
        return PassText(m_Factory.GetPassBuffer(), m_Factory.GetTexturesBuffer());
    }

    // Needs a frame from Generate. The three texts fill one description, and the runtime is
    // created from it only when all of them could be read. A failed ASSERT leaves just this
    // method, not the test that called it.
    void ReadTexts() {
        ASSERT_TRUE(vPassSystemDesc::ReadLayersConfigFromBuffer(m_Desc, m_Factory.GetPassBuffer()));
        ASSERT_TRUE(vPassSystemDesc::ReadResourceSetFromBuffer(m_Desc, m_Factory.GetTexturesBuffer()));
        ASSERT_TRUE(vPassSystemDesc::ReadFiltersFromBuffer(m_Desc, m_Factory.GetFiltersBuffer()));
        m_Runtime = vPassSystemRuntime::CreateInstance(m_Desc, m_RenderBuffer);
    }

    TestSupport m_Support;
    l_vNEPassSystemFactory m_Factory;
};

}  // namespace

TEST_F(vNEWindowFrameTest, RunsInTheRenderer) {
    l_KelSupportSettings& host = m_Support.m_Host;
    // Generates, reads and runs one frame with the settings as they are at the time of the call.
    // The host is captured by reference, so changes between the calls count.
    const auto run = [&] {
        const PassText frame = Generate();
        std::string groups;
        for (const PassText::Group& group : frame.m_Groups) {
            groups += group.m_Name + " ";
        }
        // The order matters below, where the groups are run by index: Static is 0 and GPGPU is 3.
        EXPECT_EQ(groups, "Static Dynamic Sprite GPGPU ");
        EXPECT_EQ(TakeReports(), std::vector<std::string>());

        ReadTexts();
        EXPECT_EQ(TakeReports(), std::vector<std::string>());
        // The request needs a camera for each one that the frame refers to, so the number is taken
        // from the frame just generated.
        const auto cameraCount = static_cast<uint32_t>(m_Factory.GetFrame().m_Stacks.GetCameras().size());
        vRenderRequest request = MakeRequest(cameraCount);
        for (; request.m_PassIndex < 4; ++request.m_PassIndex) {
            for (const vFrameRecord::Pass& pass : Run(request).m_Passes) {
                // A pass that is read without a report can still be skipped or fail when it runs,
                // so each outcome is checked, with the name of the pass in the message.
                EXPECT_EQ(pass.m_Outcome, Outcome::Run) << pass.m_Name;
            }
        }
    };
    run();

    // The settings add up from here on: the third frame keeps those of the second unless it sets
    // them anew, as it does with the antialiasing mode.
    host.m_TechvizEnabled = true;
    host.m_ShadowDebug = 1u << 24;
    host.m_StayReadyForSprite = 1;
    host.m_Profiling = true;
    host.m_StaticQuality.m_PostAntiAliasingMode = 1;
    host.m_StaticQuality.m_MSAASampleCount = 4;
    m_Support.UseEnvironment().m_Effects.m_ToneMapping = KelRurToneMappingReinhardData();
    run();

    host.m_Algos[KelRurAlgo::ePhotoComposition] = 1;
    host.m_Algos[KelRurAlgo::eSRGB] = 1;
    host.m_StaticQuality.m_PostAntiAliasingMode = 2;
    host.m_StaticQuality.m_BloomAllowed = true;
    host.m_StaticQuality.m_DepthOfFieldAllowed = true;
    host.m_StaticQuality.m_AOAllowed = true;
    KelRurInfiniteEnvironmentExtendedData& environment = m_Support.UseEnvironment();
    environment.m_HDRMode = 2;
    environment.m_Effects.m_Bloom.emplace();
    environment.m_Effects.m_DOF = KelRurDOFBokehData();
    environment.m_Effects.m_Exposure = KelRurExposureAutomaticHistogramData();
    environment.m_GlobalLighting.m_SSAO.emplace();
    // Half the window in each direction, so a quarter of its pixels are rendered and the picture
    // has to be enlarged on its way to the window.
    m_Factory.SetRenderResolution(kWidth / 2, kHeight / 2);
    host.m_Downsampling.m_Mode = 1;
    run();
}

TEST_F(vNEWindowFrameTest, BringsThePictureToTheWindow) {
    Generate();
    ReadTexts();
    Run(MakeRequest(2));
    // The background of the fixture as bytes: 1 becomes 255, 0.2 becomes 0.2 * 255 = 51 and 0
    // stays 0. Alpha is expected to be 0 although the background has 1.
    EXPECT_EQ(Get("BackBuffer"), (Texel{255, 51, 0, 0}));
}

TEST_F(vNEWindowFrameTest, DrawsSpritesOverTheSavedPicture) {
    const auto countCopies = [&] {
        const PassText frame = Generate();
        int count = 0;
        for (const PassText::Pass& pass : frame["Sprite"].m_Passes) {
            // The comparison adds 0 or 1, so the result is the number of passes that read the
            // saved colour or the saved depth.
            count += pass.m_Members["Src"] == "SpriteColor" || pass.m_Members["Src"] == "SpriteZ";
        }
        return count;
    };
    EXPECT_EQ(countCopies(), 0);
    l_KelSupportSettings& host = m_Support.m_Host;
    host.m_StayReadyForSprite = 1;
    // One copy for the colour and one for the depth.
    EXPECT_EQ(countCopies(), 2);

    // With the depth of the static passes, whatever the dynamic ones left.
    host.m_StaticQuality.m_MSAASampleCount = 4;
    // Gives the two qualities different sample counts, so that the name of the depth map tells
    // which of them it belongs to.
    host.m_DynamicQuality.m_MSAASampleCount = 1;
    host.m_HighlightRendering[1].m_Mode = 1;
    const PassText frame = Generate();
    // ZMap_MSAAx4 is the map of the static passes with their four samples. The single sampled one
    // of the dynamic passes would have no such suffix.
    EXPECT_EQ(frame["Sprite"]["Blit from ZMap_MSAAx4 to Tmp_ZTexture_1_MSAAx4"].m_Members["Action"], "Blit");
}

TEST_F(vNEWindowFrameTest, DrawsAPartOfTheWindow) {
    // The part begins at column 4, and the render resolution below makes it 4 pixels wide.
    m_Factory.SetViewport(4, 0, kWidth, kHeight, kWidth, kHeight);
    m_Factory.SetRenderResolution(4, kHeight);
    const PassText frame = Generate();
    const PassText::Group& group = frame["Static"];
    // The copy to the window is expected just before the last pass. With fewer than two passes the
    // index wraps around and at() throws.
    const PassText::Pass& last = group.m_Passes.at(group.m_Passes.size() - 2);
    EXPECT_EQ(last.m_Members["Src"], "ViewportColorBuffer");
    EXPECT_EQ(last.m_Members["Dst"], "BackBuffer");

    // Each eye in its own output.
    m_Support.m_Settings.m_StereoMode = 1;
    vCapabilitiesManager::CreateInstance();
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(8, true);
    for (const bool singlePass : {false, true}) {
        m_Support.m_Host.m_SinglePassStereoRequest = singlePass;
        // Blue differs between the two rounds, so a picture left over from the first cannot pass
        // for that of the second.
        m_Support.m_Settings.m_BackgroundColor = {1, 0, singlePass ? 1.0f : 0.0f, 1};
        Generate();
        Update(m_Factory.GetPassBuffer(), m_Factory.GetTexturesBuffer());
        Run(MakeRequest(32));
        for (const char* const output : {"BackBufferLeft", "BackBufferRight"}) {
            // Column 3 lies just left of the part and must stay empty, while column 4 is its first
            // one and shows the background. An offset that is lost for one eye fails one of the
            // two checks.
            EXPECT_EQ(Get(output, 3), Texel()) << output;
            EXPECT_EQ(Get(output, 4), (Texel{255, 0, static_cast<uint8_t>(singlePass ? 255 : 0), 0}))
                << output;
        }
    }
}

TEST_F(vNEWindowFrameTest, TakesUpTheHostsPassesWhereTheyBelong) {
    const auto manager = std::make_shared<CustomPassManager>();
    std::array<CustomPassPostProcessDesc, CustomPassDesc::s_LocationCount> passes;
    for (size_t i = 0; i < passes.size(); ++i) {
        passes[i].m_ShaderName = "Custom" + std::to_string(i);
        // The manager gets the addresses of the array's elements, so the array has to stay where
        // it is while frames are generated.
        manager->m_Passes[i] = {&passes[i]};
    }
    m_Support.m_Host.m_CustomPassManager = manager;
    m_Support.UseEnvironment().m_Effects.m_ToneMapping = KelRurToneMappingReinhardData();
    const PassText frame = Generate();
    std::string order;
    for (const PassText::Pass& pass : frame["Static"].m_Passes) {
        // Custom passes and the colour processing are listed by name, scene passes by the filters
        // they draw. Passes with neither are left out, so the list shows only the order that
        // matters.
        if (pass.m_Name.starts_with("Custom") || pass.m_Name == "PostEffect_ColorProcessing") {
            order += pass.m_Name + " ";
        } else if (const std::string filters = pass.m_Members["Filters"]; !filters.empty()) {
            order += filters + " ";
        }
    }
    // Each number is the index of a location in the manager. Custom0, for example, comes after
    // GPGPU and before the section profiles, and Custom7 after the colour processing but before
    // what is drawn on top.
    EXPECT_EQ(order,
              "GPGPU Custom0 SectionProfile ClippingVolume CurveClipping Background Custom1 Opaque Skin "
              "Custom2 AlphaTest Ground Grid Custom3 Edge Outline Custom4 Transparent TransparentEdge "
              "Custom5 GroundGridOverload Other Custom6 PostEffect_ColorProcessing Custom7 OnTop Furtive ");
}

// Both eyes see all of it, though some parts can only be drawn for one at a time.
TEST_F(vNEWindowFrameTest, DrawsEverythingForBothEyesAtOnce) {
    // The manager has to exist before support can be set, and both have to happen before the frame
    // is generated.
    vCapabilitiesManager::CreateInstance();
    for (const uint32_t algorithm : {3u, 4u, 5u, 6u, 8u, 9u}) {
        vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(algorithm, true);
    }
    l_KelSupportSettings& host = m_Support.m_Host;
    host.m_SinglePassStereoRequest = true;
    host.m_Algos[KelRurAlgo::eSparseTextures] = 1;
    host.m_StaticQuality.m_OcclusionCulling = host.m_StaticQuality.m_GroundReflectionLevel = 1;
    KelRurPlaneEnvExtendedData& plane = m_Support.UseEnvironment().m_Planes[0];
    plane.m_Active = plane.m_Reflection = 1;
    plane.m_MirrorCoefficient = 0.5f;
    const vNEPassSystemFactory::RTXAlgoProperties rtx{
        .m_ScreenSpaceReflections = true, .m_AmbientOcclusion = true, .m_HashGridAO = true};
    m_Factory.SetRTXAlgoProperties(rtx, rtx);
    m_Factory.SetWindowType(vNEPassSystemFactory::vWindow::eDefault);
    for (const int stereoMode : {1, 12}) {
        SCOPED_TRACE(stereoMode);
        // Without this a report from the first mode would also fail the second.
        KelReports::Clear();
        m_Support.m_Settings.m_StereoMode = stereoMode;
        const PassText frame = Generate();
        EXPECT_EQ(TakeReports(), std::vector<std::string>());
        // The pass takes the depth of the right eye as an extra member, so a single pass can test
        // against both eyes.
        EXPECT_EQ(frame["Static"]["Occlusion"].m_Members["DepthRight"], "Stereo_Depth_Right");
        EXPECT_EQ(frame["Static"].List().find("HRTAO"), std::string::npos);  // belongs to a single view
        Update(m_Factory.GetPassBuffer(), m_Factory.GetTexturesBuffer());
        for (const vFrameRecord::Pass& pass : Run(MakeRequest(32)).m_Passes) {
            EXPECT_EQ(pass.m_Outcome, Outcome::Run) << pass.m_Name;
        }
    }
}

// The sky's light comes from the background, which the scene draws too.
TEST_F(vNEWindowFrameTest, KeepsABackgroundThatLightsTheScene) {
    m_Factory.SetWindowType(vNEPassSystemFactory::vWindow::eDefault);
    KelRurProceduralIBLData sky;
    sky.m_SourceKind = 2;
    m_Support.UseEnvironment().m_GlobalLighting.m_SkyLighting = sky;
    const PassText frame = Generate();
    // A conflict over the background would show up as a report, so there must be none.
    EXPECT_EQ(TakeReports(), std::vector<std::string>());
}

TEST_F(vNEWindowFrameTest, RunsEveryKindOfFrame) {
    struct {
        int m_StereoMode;
        bool m_SinglePass;
        EType m_Type;
        int m_LargeAsmComposition;
        const char* m_Output;  // that shows the background; null when materials would have to draw
        // Only the last two rows set this; the others take the 0.
        int m_SLIMode = 0;
    } static constexpr s_Cases[] = {
        {1, false, EType::eMain, 0, "BackBufferRight"},
        {3, false, EType::eMain, 0, nullptr},
        {11, false, EType::eMain, 0, nullptr},
        {12, false, EType::eMain, 0, nullptr},
        {13, false, EType::eMain, 0, nullptr},
        {1002, false, EType::eMain, 0, nullptr},
        {1, true, EType::eMain, 0, "BackBufferRight"},
        {12, true, EType::eMain, 0, nullptr},
        {0, false, EType::eLargeAssembly, 1, "BackBuffer"},
        {0, false, EType::eLargeAssembly, 2, nullptr},
        {12, false, EType::eMain, 0, nullptr, 1},
        {13, false, EType::eMain, 0, nullptr, 1},
    };
    vRenderEngineConfigManager::CreateInstance();
    vCapabilitiesManager::CreateInstance();
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(8, true);
    m_Support.SetWidthAndHeight(kWidth, kHeight);
    // By reference, because the trace below works out the row from the address of the element. A
    // copy would give a meaningless number.
    for (const auto& test : s_Cases) {
        m_Support.m_Settings.m_StereoMode = test.m_StereoMode;
        m_Support.m_Host.m_SinglePassStereoRequest = test.m_SinglePass;
        m_Support.m_Host.m_LargeAsmComposition = test.m_LargeAsmComposition;
        // The configuration is shared by all rounds, so the mode is written each time, also to put
        // it back to 0.
        vRenderEngineConfigManager::GetInstance()->GetConfig()->SetSLIMode(test.m_SLIMode);
        // Twelve rows with two sample counts each make 24 frames.
        for (const uint32_t samples : {1u, 4u}) {
            m_Support.m_Host.m_StaticQuality.m_MSAASampleCount = samples;
            // Names the round in a failure message: "6 4" is the seventh row with four samples.
            SCOPED_TRACE(std::to_string(&test - s_Cases) + " " + std::to_string(samples));
            KelReports::Clear();
            const PassText frame = Generate(test.m_Type);
            EXPECT_TRUE(TakeReports().empty());
            Update(m_Factory.GetPassBuffer(), m_Factory.GetTexturesBuffer());
            vRenderRequest request = MakeRequest(32);
            // Takes the number of groups from the frame, as the rows ask for different types of
            // frame.
            for (uint32_t group = 0; group < frame.m_Groups.size(); ++group) {
                request.m_PassIndex = group;
                for (const vFrameRecord::Pass& pass : Run(request).m_Passes) {
                    EXPECT_EQ(pass.m_Outcome, Outcome::Run) << pass.m_Name;
                }
            }
            if (test.m_Output) {
                // The same bytes as the background of the fixture, 0.2 being 51. With
                // multisampling the resolved picture must show them too.
                EXPECT_EQ(Get(test.m_Output), (Texel{255, 51, 0, 0}));
            }
        }
    }
}
