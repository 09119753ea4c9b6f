/*
 * Generates the mirror picture of a ground plane and checks its passes, its target and the frame
 * state left behind. The fixture prepares an active, reflecting plane in a multisampled frame, and
 * each test changes the plane or the frame before calling Generate. GenerateFilters reduces the
 * same result to the chain of filter steps. Generation changes shared frame state for a while, so
 * Generate checks after each run that it has been put back.
 */
#include "techniques/vNEMirrorMap.h"

#include "TechniqueTestTools.h"

namespace {

class vNEMirrorMapTest : public vTechniqueTest {
protected:
    vNEMirrorMapTest() {
        m_Plane.m_Active = m_Plane.m_Reflection = 1;
        m_Plane.m_MirrorCoefficient = 0.5f;
        // Both flags are set to keep the drawing short; DrawsTheSceneReduced clears them to get
        // the solids.
        m_Plane.m_MirrorBackgroundOnly = {1, 1};
        m_Frame.m_Algo.GroundMirror = true;
        m_Frame.m_Algo.MSAASamples = 4;
        m_Frame.m_Targets.m_MSAASuffix = "_MSAAx4";
    }

    PassText::Group Generate() {
        vNEMirrorMap(m_Frame)._GenerateMirrorMap(m_Support, vNEPassSystemFactory::vTechnique::eStatic);
        EXPECT_TRUE(TakeReports().empty());
        // The mirror is drawn without multisampling, into a map with no suffix, so the suffix has
        // to be hidden during generation and restored for the passes that follow.
        EXPECT_EQ(m_Frame.m_Targets.m_MSAASuffix, "_MSAAx4");
        EXPECT_TRUE(m_Frame.m_Algo.GroundMirror);
        EXPECT_FALSE(m_Frame.m_State.m_InMirror);
        return TakeGroup();
    }
    // What the filters read and write.
    std::string GenerateFilters() {
        std::string steps;
        for (const PassText::Pass& pass : Generate().m_Passes) {
            // A filter is recognised by the picture it reads, and passes without one are skipped
            // unless they are blits. Each step gives one line, so counting line ends counts steps.
            if (const std::string source = pass.m_Parameters["s_EyeMap"]; !source.empty()) {
                steps += source + " > " + pass.m_Members["RenderTargets"] + "\n";
            } else if (pass.m_Members["Action"] == "Blit") {
                steps += pass.m_Name + "\n";
            }
        }
        return steps;
    }

    KelRurPlaneEnvExtendedData& m_Plane = m_Support.UseEnvironment().m_Planes[0];
};

}  // namespace

TEST_F(vNEMirrorMapTest, NeedsAReflection) {
    m_Plane.m_MirrorCoefficient = 0;
    EXPECT_EQ(Generate().List(), "");
    // Only the first camera exists, so none was added for a mirror that isn't drawn.
    EXPECT_EQ(m_Frame.m_Stacks.GetCameras().size(), 1u);
}

TEST_F(vNEMirrorMapTest, DrawsTheSceneReduced) {
    m_Plane.m_MirrorBackgroundOnly = {};
    m_Plane.m_MirrorResolutionScale = 0.5f;
    const PassText::Group passes = Generate();
    for (const PassText::Pass& pass : passes.m_Passes) {
        EXPECT_EQ(pass.m_Options["IS_MSAA"], "") << pass.m_Name;
    }
    const PassText::Pass& solids = passes["RenderSG : Opaque"];
    EXPECT_EQ(solids.m_Members["RenderTargets"], "MirrorMap");
    EXPECT_EQ(solids.m_Members["RequiredFilters"], "ReflectionsCaster");
    EXPECT_EQ(solids.m_Options["DRAW_MIRROR"], "1");
    // The size is relative, so the resolution scale of 0.5 appears directly as the width.
    EXPECT_EQ(GetDesc("MirrorMap").m_Width, 0.5f);
    EXPECT_EQ(m_Frame.m_Targets.m_MirrorMap, "MirrorMap");
    EXPECT_TRUE(IsBalanced());
}

TEST_F(vNEMirrorMapTest, EndsInItsMap) {
    m_Plane.m_FireflyFilter = 1;
    // A filter can't write to the map it reads, so a single step ends in the temporary texture and
    // needs a copy back. Two blur steps end in MirrorMap by themselves.
    EXPECT_EQ(GenerateFilters(),
              "MirrorMap > Tmp_ColorTexture_1\n"
              "Copy from Tmp_ColorTexture_1 to MirrorMap\n");
    m_Plane.m_FireflyFilter = 0;
    m_Plane.m_MirrorBlurSize = 3;
    m_Plane.m_MirrorBlurIterations = 2;
    EXPECT_EQ(GenerateFilters(),
              "MirrorMap > Tmp_ColorTexture_1\n"
              "Tmp_ColorTexture_1 > MirrorMap\n");
    m_Plane.m_MirrorBlurIterations = UINT32_MAX;
    // The iteration count is capped, so even the largest value ends after 256 steps.
    EXPECT_EQ(std::ranges::count(GenerateFilters(), '\n'), 256);
}

TEST_F(vNEMirrorMapTest, FiltersEachViewByItself) {
    m_Plane.m_FireflyFilter = 1;
    Acquire("Views", {.m_Depth = 2});
    m_Frame.m_Passes._SetMultiviewSliceCount(2);
    // The scope has to stay alive during Generate, because the frame buffer is pushed only for as
    // long as it exists.
    const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO("Views", {}, 1);
    const PassText::Group passes = Generate();
    EXPECT_EQ(ListMember(passes, "PostEffect_FilterFireFly", "RenderTargetSlices"), "0\n1\n");
    // The filters run for one slice at a time, and the count of two has to be back afterwards.
    EXPECT_EQ(m_Frame.m_State.m_MultiviewSliceCount, 2u);
}

TEST_F(vNEMirrorMapTest, SpreadsOverTheStepsOfALargeAssembly) {
    m_Plane.m_FireflyFilter = 1;
    m_Frame.m_State.m_ViewCameras = {{vNEPassSystemCamera::EType::StereoLeft, 0}};
    for (const uint32_t step : {1u, 2u, 3u}) {
        m_Frame.m_Algo.LargeAsmStep = step;
        const PassText::Group passes = Generate();
        // Only a finished picture is filtered.
        EXPECT_EQ(ListMember(passes, "PostEffect_FilterFireFly", "RenderTargets").empty(), step < 3);
        // The map's name is kept at each step, so that later steps can go on with the same
        // picture.
        EXPECT_EQ(m_Frame.m_Targets.m_LargeAsmMirror.m_OpaqueColor, "MirrorMap");
        EXPECT_EQ(m_Frame.m_State.m_ViewCameras.front().m_Type, vNEPassSystemCamera::EType::StereoLeft);
        EXPECT_FALSE(m_Frame.m_Passes.HasGlobalShaderOption("DRAW_MIRROR"));
        EXPECT_TRUE(IsBalanced());
    }
}
