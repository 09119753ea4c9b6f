/*
 * Generates bloom and checks the chain of passes from the picture down through smaller maps and up
 * again. Settings far above the limits of the algorithm show that the limits hold. The base class
 * supplies the frame, and each test adds the bloom settings itself, as the fixture only turns the
 * algorithm on.
 */
#include "techniques/vNEBloom.h"

#include "TechniqueTestTools.h"

namespace {

class vNEBloomTest : public vTechniqueTest {
protected:
    vNEBloomTest() { m_Frame.m_Algo.Bloom = true; }

    // Leaves the check for balance to the tests, since one of them generates while its own frame
    // buffer is pushed.
    PassText::Group Generate() {
        vNEBloom(m_Frame)._GenerateBloom(m_Support);
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }

    // Refers to the effects around the optional bloom settings, so it stays valid when a test
    // fills these in.
    KelRurEffectsEnvExtendedData& m_Effects = m_Support.UseEnvironment().m_Effects;
};

}  // namespace

TEST_F(vNEBloomTest, NeedsTheAlgorithmAndItsSettings) {
    EXPECT_EQ(Generate().List(), "");
    m_Effects.m_Bloom.emplace();
    m_Frame.m_Algo.Bloom = false;
    EXPECT_EQ(Generate().List(), "");
}

TEST_F(vNEBloomTest, GoesDownAndUpAgain) {
    // The limits win over the settings below: UINT32_MAX levels become 2, and as many blur
    // iterations become one pair of passes.
    m_Frame.m_Algo.BloomParameters = {2, 1, 50, 5};
    KelRurBloomBasicData& data = m_Effects.m_Bloom.emplace();
    data.m_LevelCount = data.m_BlurIterations = UINT32_MAX;
    data.m_BlurSize = data.m_GaussianLevel = 100;
    PassText::Group passes = Generate();
    // Without a threshold the picture is simply copied. Only the smallest map is blurred, through
    // BloomMap2Tmp, and the last step up replaces BloomMap instead of adding to it.
    EXPECT_EQ(passes.List(),
              "Blit from BackBuffer to BloomMap\n"
              "RenderFullscreen PostEffect_DownScale > BloomMap1\n"
              "RenderFullscreen PostEffect_DownScale > BloomMap2\n"
              "RenderFullscreen PostEffect_Blur_Gaussian > BloomMap2Tmp\n"
              "RenderFullscreen PostEffect_Blur_Gaussian > BloomMap2\n"
              "RenderFullscreen PostEffect_UpScaleAdd > BloomMap1\n"
              "RenderFullscreen PostEffect_UpScaleReplace > BloomMap\n");
    EXPECT_EQ(passes["PostEffect_Blur_Gaussian"].m_Members["ShaderOptions"],
              "CHECK_NAN 1 GAUSSIAN_LEVEL 4 GAUSSIAN_LEVEL5 1 UseFragmentStage 1 UseVertexStage 1");
    EXPECT_EQ(m_Frame.m_Targets.m_BloomMap, "BloomMap");
    EXPECT_TRUE(IsBalanced());

    // From a larger picture through one of the viewport's size.
    data.m_Threshold = 1;
    // At this level the list below has no blur passes at all.
    data.m_GaussianLevel = 1;
    const vNEScope fbo =
        m_Frame.m_FrameBuffers._PushFBO(Acquire("Picture", {.m_Width = 2, .m_Height = 2}), {}, 1);
    passes = Generate();
    EXPECT_EQ(passes.List(),
              "RenderFullscreen PostEffect_DrawMap_ReplaceNearest > FilterFireFly\n"
              "RenderFullscreen PostEffect_Bloom_PreProcess > BloomMap\n"
              "RenderFullscreen PostEffect_DownScale > BloomMap1\n"
              "RenderFullscreen PostEffect_DownScale > BloomMap2\n"
              "RenderFullscreen PostEffect_UpScaleAdd > BloomMap1\n"
              "RenderFullscreen PostEffect_UpScaleReplace > BloomMap\n");
    EXPECT_EQ(passes["PostEffect_Bloom_PreProcess"].m_Parameters["s_EyeMap"], "FilterFireFly");
    // Sizes up to here are factors of the viewport: BloomMap1 is half of it, not half of the
    // picture, which is twice as large.
    EXPECT_EQ(GetDesc("BloomMap1").m_Width, 0.5f);
}
