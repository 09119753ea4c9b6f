/*
 * Checks automatic exposure, which first renders a luminance map and then computes the exposure
 * from it. Basic data takes the average through the mip chain; histogram data counts the pixels in
 * bins instead. Generate runs the technique once and returns the recorded passes, which must come
 * in this order since each step reads what the one before it wrote.
 */
#include "techniques/vNEExposure.h"

#include "TechniqueTestTools.h"

namespace {

class vNEExposureTest : public vTechniqueTest {
protected:
    vNEExposureTest() { m_Frame.m_Algo.AutoExposure = true; }

    PassText::Group Generate() {
        vNEExposure(m_Frame)._GenerateExposure(m_Support);
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }

    KelRurEffectsEnvExtendedData& m_Effects = m_Support.UseEnvironment().m_Effects;
};

}  // namespace

TEST_F(vNEExposureTest, NeedsTheAlgorithmAndItsSettings) {
    EXPECT_EQ(Generate().List(), "");
    m_Effects.m_Exposure = KelRurExposureAutomaticBasicData();
    m_Frame.m_Algo.AutoExposure = false;
    EXPECT_EQ(Generate().List(), "");
}

TEST_F(vNEExposureTest, FollowsTheAverage) {
    KelRurExposureAutomaticBasicData data;
    data.m_EyeAdaptation = true;
    data.m_LuminanceMapExponent = 6;
    m_Effects.m_Exposure = data;
    // A suffix is active to show that LuminanceMap keeps its plain name, while "Other", acquired
    // afterwards, still gets the suffix.
    const vNEScope suffix = m_Frame.m_Resources._PushSuffix("_Res-500x400");
    const PassText::Group passes = Generate();
    EXPECT_EQ(passes.List(),
              "RenderFullscreen PostEffect_ComputeLuminance > LuminanceMap\n"
              "GenerateMips Generate Luminance mipmaps\nComputeShader PostEffect_ComputeExposure > "
              "BackBuffer BackBuffer\n"
              "MemoryBarrier Texture Barrier(Compute Final Luminance)\n");
    // Exponent 6 gives levels 0 to 6, seven in all. Level 6 is the end of the chain and holds the
    // average that the compute shader reads.
    EXPECT_EQ(passes["PostEffect_ComputeExposure"].m_Members["Inputs"],
              "LuminanceMap.Mip6 ExposureMap LastLuminanceMap");
    EXPECT_EQ(GetDesc("LuminanceMap").m_MipLevels, 7u);
    EXPECT_EQ(Acquire("Other"), "Other_Res-500x400");
    EXPECT_TRUE(IsBalanced());

    // The left eye measures for both.
    m_Frame.m_Algo.StereoMode = 1;
    EXPECT_EQ(Generate().List(), "");
    // The camera stays pushed until the end of the test, so the last Generate runs as the left
    // eye. Without it the stereo frame adds nothing.
    const vNEScope camera = m_Frame.m_Stacks._PushCamera(vNEPassSystemCamera::EType::StereoLeft);
    EXPECT_NE(Generate().List(), "");
}

TEST_F(vNEExposureTest, FollowsMostPixels) {
    KelRurExposureAutomaticHistogramData data;
    data.m_BinCount = 64;
    m_Effects.m_Exposure = data;
    const PassText::Group passes = Generate();
    // The histogram is cleared before the counting, and the image barrier makes the counts visible
    // to the shader that derives the exposure.
    EXPECT_EQ(passes.List(),
              "RenderFullscreen PostEffect_ComputeLuminance > LuminanceMap\n"
              "ClearQuad : Color > HistogramMap\n"
              "ComputeShader PostEffect_ComputeLuminanceHistogram > BackBuffer BackBuffer\n"
              "MemoryBarrier Image Barrier(Compute Luminance Histogram)\n"
              "ComputeShader PostEffect_ComputeExposure_FromHistogram > BackBuffer BackBuffer\n"
              "MemoryBarrier Texture Barrier(Compute Final Luminance)\n");
    // Groups of 16 x 16 pixels cover the picture of 1000 x 800: 62.5 is rounded up to 63, and 800
    // / 16 is 50.
    EXPECT_EQ(passes["PostEffect_ComputeLuminanceHistogram"].m_Members["GroupSize"], "63 50 1");
    EXPECT_EQ(GetDesc("HistogramMap").m_Width, 64);
}
