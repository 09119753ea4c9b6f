/*
 * Generates the passes of a 3D scene from the frame's settings and compares them, read back as
 * text, with what those settings call for. Each test changes the shared frame, runs a generator
 * and takes the resulting group, so the next group holds just the passes made since. Settings and
 * state stay in the frame between runs. A test that generates twice therefore sees both its own
 * changes and whatever the first run left there.
 */
#include "scenepasses/vNE3DScene.h"

#include <TestSupport.h>

#include "../generation/FrameTestTools.h"
#include "scenepasses/vNEBackgroundPasses.h"
#include "scenepasses/vNEClippingPasses.h"
#include "scenepasses/vNERayTracedScene.h"

using vTechnique = vNEPassSystemFactory::vTechnique;

namespace {

class vNE3DSceneTest : public vNEFrameTest {
protected:
    vNE3DSceneTest() {
        m_Frame.m_Algo.GroundActivation = false;
        m_Frame.m_Algo.MultiColorCapping = false;
        m_Settings.m_WindowType = vNEPassSystemFactory::vWindow::eSlaveGraphicWindow;
    }

    // The balance is checked here, so each scene made through this method is covered, whatever the
    // test looks at afterwards.
    PassText::Group Generate() {
        vNE3DScene(m_Frame)._Generate3DScene(m_Support, vTechnique::eStatic);
        EXPECT_TRUE(IsBalanced());
        return TakeGroup();
    }
    // One member of each pass that draws elements.
    static std::string ListElements(const PassText::Group& group, const char* member) {
        // Each pass with filters adds them, a colon and the member's value, so Opaque with skip
        // flag 10 gives "Opaque:10 ". A member that isn't set leaves nothing after the colon, as
        // in "Skin: ".
        std::string text;
        for (const PassText::Pass& pass : group.m_Passes) {
            if (const std::string filters = pass.m_Members["Filters"]; !filters.empty()) {
                text += filters + ":" + pass.m_Members[member] + " ";
            }
        }
        return text;
    }

    TestSupport m_Support;
};

}  // namespace

TEST_F(vNE3DSceneTest, LeavesToTheRayTracerWhatItDraws) {
    vNEAlgoProperties& algo = m_Frame.m_Algo;
    algo.RayTracing = true;
    algo.RasterMode = 0;
    m_Support.m_Host.m_RayTracingProperties.m_Compositing = 1;
    const PassText::Group rayTraced = Generate();
    EXPECT_EQ(rayTraced.m_Passes.size(), 1u);
    EXPECT_EQ(rayTraced["PostEffect_DrawMap"].m_Members["InstanceTechnique"], "AlphaNearest");

    algo.RasterMode = 1;
    const PassText::Group hybrid = Generate();
    std::string without;
    for (const PassText::Pass& pass : hybrid.m_Passes) {
        const std::string filters = pass.m_Members["Filters"];
        // Passes without NoRayTracing among their required filters are collected, as they don't
        // exclude the elements that the ray tracer draws.
        if (!filters.empty() && pass.m_Members["RequiredFilters"].find("NoRayTracing") == std::string::npos) {
            without += filters + " ";
        }
    }
    // Edges are drawn for every element.
    EXPECT_TRUE(without.starts_with("SectionProfile ClippingVolume Background Edge Outline")) << without;

    // The compositing set above is still on. With this filter mode and raster mode 0 even the pass
    // that drew the ray-traced picture goes away.
    m_Support.m_Host.m_RayTracingProperties.m_Static.m_FilterMode = 2;
    algo.RasterMode = 0;
    EXPECT_TRUE(Generate().m_Passes.empty());
}

TEST_F(vNE3DSceneTest, DrawsTheOpaqueElementsTwiceForCaps) {
    EXPECT_NE(ListElements(Generate(), "SkipFlag").find("Opaque: Skin: AlphaTest: "), std::string::npos);
    m_Frame.m_Algo.MultiColorCapping = true;
    // The same filter has to come twice in a row, told apart by skip flags 10 and 11. Without
    // capping it came once and without a flag.
    EXPECT_NE(ListElements(Generate(), "SkipFlag").find("Opaque:10 Opaque:11 "), std::string::npos);
    // Generation must end with capping still on and its pass state off, since both live in the
    // frame and would steer whatever is generated next.
    EXPECT_TRUE(m_Frame.m_Algo.MultiColorCapping);
    EXPECT_FALSE(m_Frame.m_State.m_MultiColorCappingPass);
}

TEST_F(vNE3DSceneTest, DetachesTheMapsOnceTheyAreWritten) {
    for (const auto map : {vNERequiredMap::NormalMap, vNERequiredMap::UVMap, vNERequiredMap::GPUPickingMap,
                           vNERequiredMap::F0RoughnessMap, vNERequiredMap::MotionVectorMap}) {
        m_Frame.m_Algo.RequiredMaps.set(map);
    }
    const std::string list = Generate().List();
    // The order of the maps is the scene's own, not that of the loop above: motion vectors come
    // first here although their bit was set last.
    EXPECT_NE(
        list.find("Opaque > BackBuffer MotionVectorMap NormalMap F0RoughnessMap UVMap_HDR GPUPickingMap"),
        std::string::npos)
        << list;
    // Just the colour target may be left, or passes generated later would go on writing to the
    // maps.
    EXPECT_EQ(m_Frame.m_FrameBuffers.GetCurrentFBO().GetRenderTargetCount(), 1u);
}

TEST_F(vNE3DSceneTest, KeepsTheDepthForOcclusionByEye) {
    m_Frame.m_Algo.OcclusionCulling = true;
    m_Frame.m_Targets.m_SceneDepth = Acquire("ZMap", {.m_Format = vTextureFormat::D24_S8});
    m_Frame.m_State.m_Eye = vNEFrameState::eRight;
    EXPECT_NE(Generate().List().find("Blit from ZMap to OcclusionZMap_Right\n"), std::string::npos);
    // The second entry is compared with itself, so this line pins down the first one: drawing the
    // right eye must leave the left eye's name empty.
    EXPECT_EQ(m_Frame.m_Targets.m_OcclusionDepth,
              (std::array<std::string, 2>{"", m_Frame.m_Targets.m_OcclusionDepth[1]}));
}

TEST_F(vNE3DSceneTest, ClearsTheBackgroundForWhatIsBehindIt) {
    vNEBackgroundPasses background(m_Frame);
    const auto generate = [&] {
        background._GenerateBackground(m_Support);
        return TakeGroup();
    };
    m_Support.m_Settings.m_BackgroundColor = {1, 0.5f, 0, 1};
    // The colour is taken from the settings, but its alpha of 1 becomes 0 in the clear.
    EXPECT_EQ(generate().m_Passes.at(0).m_Members["ClearColor"], "1 0.5 0 0");
    m_Support.UseEnvironment().m_Flags = 2;
    m_Support.m_Host.m_ViewerType = eKelViewerEnvironment;
    // With an environment behind the scene the clear no longer uses the background colour,
    // although it is still set.
    EXPECT_EQ(generate().m_Passes.at(0).m_Members["ClearColor"], "0 0 0 0");

    m_Frame.m_Algo.StereoMode = 7;
    {
        // The scope takes the camera off at the end of the block, so the mirror case below starts
        // without it.
        const vNEScope camera = m_Frame.m_Stacks._PushCamera(vNEPassSystemCamera::EType::StereoRight);
        EXPECT_EQ(generate()["OpenVR Stencil"].m_Members["Eye"], "Right");
    }
    {
        // The right eye's view in a mirror is still the right one's.
        const vNEScope eye = m_Frame.m_Stacks._PushCamera(vNEPassSystemCamera::EType::StereoRight);
        const vNEScope mirror = m_Frame.m_Stacks._PushCamera(vNEPassSystemCamera::EType::GroundMirror);
        EXPECT_EQ(generate()["OpenVR Stencil"].m_Members["Eye"], "Right");
    }
    m_Frame.m_Algo.BackgroundTransparent = true;
    EXPECT_EQ(generate().List().find("RenderSceneGraph"), std::string::npos);
}

TEST_F(vNE3DSceneTest, DrawsOverThePictureBelowAViewport) {
    m_Settings.m_WindowType = vNEPassSystemFactory::vWindow::eDefault;
    m_Settings.m_NormalizedViewport = {0.5f, 0, 1, 1};
    m_Frame.m_Targets.m_BackBufferColor = "BackBufferColor";
    vNEBackgroundPasses(m_Frame)._GenerateBackground(m_Support);
    const PassText::Group group = TakeGroup();
    EXPECT_NE(group.List().find("Blit from BackBuffer to Background\n"), std::string::npos);
    // The numbers fit the whole picture measured in viewport widths: its left edge is at (0 - 0.5)
    // / 0.5 = -1 and its right edge at (1 - 0.5) / 0.5 = 1. The height is the same for both, so it
    // stays 0 to 1.
    EXPECT_EQ(group["PostEffect_DrawMap_Replace"].m_Members["Coordinates"], "-1 0 1 1");
}

TEST_F(vNE3DSceneTest, MakesTheDataOfCurveClippingOnce) {
    m_Frame.m_Targets.m_CurveClippingData = "CurveClippingData";
    const auto generate = [&] {
        vNEClippingPasses(m_Frame)._GenerateSectionAndClipping();
        return ListElements(TakeGroup(), "SkipFlag");
    };
    EXPECT_EQ(generate(), "SectionProfile:12 ClippingVolume:13 CurveClipping:17 ");
    // Each call makes a new generator, so the knowledge that the curve data is done has to be kept
    // in the frame.
    EXPECT_EQ(generate(), "SectionProfile:12 ClippingVolume:13 ");
}

TEST_F(vNE3DSceneTest, GivesSectionProfilesTheirBufferFromTheFirstPassOn) {
    m_Frame.m_Algo.GPUSectionProfile = 2;
    m_Frame.m_Algo.ZPrepass = true;
    int count = 0;
    for (const PassText::Pass& pass : Generate().m_Passes) {
        if (pass.m_Options["GPUSectionProfile"] == "1") {
            EXPECT_EQ(pass.m_Bindings["GPUSectionProfileData"], "GPUSectionProfileData") << pass.m_Name;
            ++count;
        }
    }
    // Without a minimum the test would also pass if no pass had the option and the loop had
    // compared nothing.
    EXPECT_GT(count, 3);
}

TEST_F(vNE3DSceneTest, BuildsTheGeometryThatRaysHit) {
    for (const bool withMaterials : {false, true}) {
        m_Frame.m_Algo.RayTracingShaders = withMaterials;
        // Both are set in each round. Fog may reach the pass just when it has materials, while
        // capping must stay out of it in both rounds.
        m_Frame.m_Algo.MultiColorCapping = m_Frame.m_Algo.Fog = true;
        vNERayTracedScene(m_Frame)._GenerateRayTracingScenePass(m_Support, "AO_BVH");
        EXPECT_TRUE(IsBalanced());
        const PassText::Group group = TakeGroup();
        ASSERT_EQ(group.m_Passes.size(), 1u);
        // One pass builds the structure for all filters, under the name that was handed to the
        // generator.
        const PassText::Pass& pass = group.m_Passes[0];
        EXPECT_EQ(pass.m_Members["Action"] + " " + pass.m_Members["AS"], "CreateBVH AO_BVH");
        EXPECT_EQ(pass.m_Members["Filters"], "Opaque Skin Ground");
        EXPECT_EQ(pass.m_Members["RequireRTMaterial"], withMaterials ? "true" : "");
        EXPECT_EQ(pass.m_Options["Fog"], withMaterials ? "1" : "");
        EXPECT_EQ(pass.m_Options["CappingFromPassSystem"], "");
    }
}
