/*
 * Checks depth of field, where the type of the settings put into the environment selects the path:
 * bokeh data draws spots of light, shader data runs effects named by the host. Generate runs the
 * technique on the current frame buffer and returns its passes as text. Without both the algorithm
 * switch and some settings there are no passes.
 */
#include "techniques/vNEDepthOfField.h"

#include "TechniqueTestTools.h"

namespace {

class vNEDepthOfFieldTest : public vTechniqueTest {
protected:
    vNEDepthOfFieldTest() { m_Frame.m_Algo.DepthOfField = true; }

    PassText::Group Generate() {
        vNEDepthOfField(m_Frame)._GenerateDepthOfField(m_Support);
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }

    KelRurEffectsEnvExtendedData& m_Effects = m_Support.UseEnvironment().m_Effects;
};

}  // namespace

// The constructor has switched the algorithm on, so the first check lacks only the settings and
// the second only the switch.
TEST_F(vNEDepthOfFieldTest, NeedsTheAlgorithmAndItsSettings) {
    EXPECT_EQ(Generate().List(), "");
    m_Effects.m_DOF = KelRurDOFBokehData();
    m_Frame.m_Algo.DepthOfField = false;
    EXPECT_EQ(Generate().List(), "");
}

TEST_F(vNEDepthOfFieldTest, DrawsSpotsOfLight) {
    m_Frame.m_Targets.m_SceneDepth = "ZMap";
    m_Effects.m_DOF = KelRurDOFBokehData{nullptr, "hexagon.png"};
    const std::string picture = Acquire("Picture", {.m_SampleCount = 4});
    for (int i = 0; i < 2; ++i) {
        // The second time with the targets of the first.
        const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO(picture, {}, 4);
        const PassText::Group passes = Generate();
        EXPECT_EQ(passes.List(),
                  "Blit Copy from Picture to Tmp_ColorTexture_1_MSAAx4\n"
                  "Resolve from Picture to Tmp_ColorTexture_2\n"
                  "Blit from Tmp_ColorTexture_2 to Tmp_ColorTexture_3\n"
                  "RenderDOFBokeh PostEffect_DOF_Bokeh > Tmp_ColorTexture_4\n"
                  "RenderDOFBokeh PostEffect_DOF_Bokeh > Tmp_ColorTexture_5\n"
                  "Render2DQuad PostEffect_DOF_Bokeh_Compositing > Picture\n");
        // The spots are drawn at half the width of the picture, while the compositing writes to
        // the picture itself.
        EXPECT_EQ(GetDesc("Tmp_ColorTexture_4").m_Width, 0.5f);
    }
    // Balance is checked here and not in Generate, because there the frame buffer pushed by the
    // loop is still open.
    EXPECT_TRUE(IsBalanced());
}

TEST_F(vNEDepthOfFieldTest, RunsTheHostsEffects) {
    KelRurDOFShaderData data;
    data.m_EffectName = "First";
    data.m_SecondEffectName = "Second";
    m_Effects.m_DOF = data;
    // Each effect gets a fresh copy of the back buffer before it draws there, so the second one
    // works on the result of the first.
    EXPECT_EQ(Generate().List(),
              "Blit from BackBuffer to Tmp_ColorTexture_1\nRender2DQuad First > BackBuffer\n"
              "Blit from BackBuffer to Tmp_ColorTexture_1\nRender2DQuad Second > BackBuffer\n");
}
