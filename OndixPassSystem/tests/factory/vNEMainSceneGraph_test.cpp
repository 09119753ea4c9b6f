/*
 * Checks the passes that the factory makes for its different types, from the call of Generate to
 * the finished pass buffer. Unlike a test that fills a frame by hand, these set up the support and
 * the factory and leave the decisions in between to the code under test. The results are read as
 * text: which elements are drawn, in which order, into which targets and for which eye.
 */
#include "factory/vNEMainSceneGraph.h"

#include <TestSupport.h>

#include "PassText.h"
#include "factory/l_vNEPassSystemFactory.h"
#include "generation/vNEFrame.h"

using EType = vNEPassSystemFactory::EType;

namespace {

class vNEMainSceneGraphTest : public testing::Test {
protected:
    vNEMainSceneGraphTest() { m_Factory.SetViewport(0, 0, 1000, 800, 1000, 800); }

    // The buffer holds the passes of the latest call alone, so a test may generate several times
    // and compare the results.
    PassText::Group Generate(EType type) {
        m_Factory.Generate(m_Support, type, nullptr, nullptr, nullptr);
        return PassText(m_Factory.GetPassBuffer())["Default"];
    }
    // What the passes draw, without those that copy and clear.
    static std::string ListElements(const PassText::Group& group) {
        std::string text;
        for (const PassText::Pass& pass : group.m_Passes) {
            // Passes that copy or clear have no filters and are skipped. Each entry is followed by
            // a blank, which is why the expected texts end with one.
            if (const std::string filters = pass.m_Members["Filters"]; !filters.empty()) {
                text += filters + " ";
            }
        }
        return text;
    }

    TestSupport m_Support;
    l_vNEPassSystemFactory m_Factory;
};

}  // namespace

TEST_F(vNEMainSceneGraphTest, DrawsTheElementsOfEachType) {
    // Flat types draw the other elements before the transparent ones, lit types draw solids and
    // edges first and the other elements after the transparent ones.
    static constexpr const char* s_Flat = "Other Transparent TransparentEdge PreHighlight OnTop Furtive ";
    static constexpr const char* s_Lit =
        "Opaque Skin AlphaTest Edge Outline Transparent TransparentEdge Other PreHighlight OnTop Furtive ";
    for (const auto& [type, elements] : {std::pair{EType::eDefault3D, s_Lit},
                                         {EType::eDefault2D, s_Flat},
                                         {EType::eMainCID, s_Flat},
                                         {EType::eCID3D, s_Lit},
                                         {EType::e2DWithDepth, "Transparent Other PreHighlight "}}) {
        EXPECT_EQ(ListElements(Generate(type)), elements);
    }
    const PassText::Group group = Generate(EType::eDefault3D);
    EXPECT_EQ(group["RenderSG : AlphaTest"].m_Options["StdLighting"], "1");
    EXPECT_EQ(group["RenderSG : Transparent"].m_Options["StdLighting"], "1");
    EXPECT_EQ(group["RenderSG : Outline"].m_Members["SkipFlag"], "27");
    EXPECT_EQ(group["RenderSG : TransparentEdge"].m_Members["Sort"], "BackToFront");
    EXPECT_EQ(group["RenderSG : PreHighlight"].m_Members["PassStates"],
              "NESceneEffectEx PreHighlightNotMain XOR");
}

TEST_F(vNEMainSceneGraphTest, SmoothsInTargetsOfItsOwn) {
    m_Factory.SetAAMode(KelViewpoint::eSupportFactorAtLeast4);
    const PassText::Group group = Generate(EType::e2DWithDepth);
    // The smoothed targets start with a copy of the back buffer, so what is already there stays
    // visible under the new elements. At the end the color goes back, the depth does not.
    EXPECT_EQ(group.List(),
              "Blit from BackBuffer to Tmp_ColorTexture_1_MSAAx4\n"
              "RenderSceneGraph RenderSG (Main CID) Transparent > Tmp_ColorTexture_1_MSAAx4 "
              "Tmp_ZTexture_1_MSAAx4\n"
              "RenderSceneGraph RenderSG : Other > Tmp_ColorTexture_1_MSAAx4 Tmp_ZTexture_1_MSAAx4\n"
              "RenderSceneGraph RenderSG : PreHighlight > Tmp_ColorTexture_1_MSAAx4 "
              "Tmp_ZTexture_1_MSAAx4\n"
              "Blit from Tmp_ColorTexture_1_MSAAx4 to BackBuffer\n");
    m_Support.m_Host.m_Algos[KelRurAlgo::eOneSample] = 1;
    // With one sample the detour is not needed: of the five passes above the two copies go and the
    // three that draw remain.
    EXPECT_EQ(Generate(EType::e2DWithDepth).m_Passes.size(), 3u);
}

TEST_F(vNEMainSceneGraphTest, DrawsForEachEyeWhereItCan) {
    m_Support.m_Settings.m_StereoMode = 1;
    // The stereo mode alone does not split this type, the host also has to support it through
    // m_CIDSupportType below.
    EXPECT_EQ(Generate(EType::e2DWithDepth).m_Passes.size(), 3u);
    m_Support.m_Host.m_CIDSupportType = 1;
    const PassText::Group document = Generate(EType::e2DWithDepth);
    // Three passes for each of two eyes. This has to stop the test on failure, because the
    // elements 0 and 5 are read next.
    ASSERT_EQ(document.m_Passes.size(), 6u);
    EXPECT_EQ(document.m_Passes[0].m_Options["STEREO_MODE"], "0");
    EXPECT_EQ(document.m_Passes[5].m_Options["STEREO_MODE"], "1");

    Generate(EType::eCID3D);
    const auto& cameras = m_Factory.GetFrame().m_Stacks.GetCameras();
    // One camera comes before those of the two eyes, so the left eye is at index 1 and the right
    // one at index 2.
    ASSERT_EQ(cameras.size(), 3u);
    EXPECT_EQ(cameras[1].m_Type, vNEPassSystemCamera::EType::StereoLeft);
    EXPECT_EQ(cameras[2].m_Type, vNEPassSystemCamera::EType::StereoRight);
}
