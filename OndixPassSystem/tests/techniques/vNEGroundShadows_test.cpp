/*
 * Checks the passes that turn shadow maps into ground shadows, one layer of GroundShadow for each
 * light view. The tests add lights to m_Shadows, and Generate runs the shadow map step before the
 * ground step, which names ShadowMap or the point light cube map as its source. Blurring and
 * clipping then work on the finished layers.
 */
#include "techniques/vNEGroundShadows.h"

#include <Arbor/KelRurBaseEnv.h>

#include "TechniqueTestTools.h"
#include "techniques/vNEShadowMaps.h"

namespace {

class vNEGroundShadowsTest : public vTechniqueTest {
protected:
    // The ground map starts at the same size as the shadow maps; a test that wants them to differ
    // changes it afterwards.
    vNEGroundShadowsTest() {
        m_Frame.m_Shadows = &m_Shadows;
        m_Frame.m_Algo.GroundShadowMode = 2;
        m_Frame.m_Algo.ShadowMapSize = 1024;
        m_Shadows.m_GroundShadowMapSize = 1024;
        m_Shadows.m_Settings.m_Technique = 1;
        m_Support.UseEnvironment();
    }

    // Without the shadow maps themselves.
    PassText::Group Generate() {
        vNEShadowMaps(m_Frame)._GenerateShadowMaps(m_Support, false, false, false);
        vNEGroundShadows(m_Frame)._GenerateGroundShadows(m_Support);
        EXPECT_TRUE(IsBalanced());
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }

    vTestShadows m_Shadows;
};

}  // namespace

// The light qualifies for a ground shadow, so the mode alone keeps the list empty.
TEST_F(vNEGroundShadowsTest, NeedsItsMode) {
    m_Shadows.Add(vNEShadowLight::eDirectional, 1, true);
    m_Frame.m_Algo.GroundShadowMode = 1;
    EXPECT_EQ(Generate().List(), "");
}

TEST_F(vNEGroundShadowsTest, BlursOneLayerInPlace) {
    vNEShadowLight& light = m_Shadows.Add(vNEShadowLight::eSpot, 1, true);
    light.m_GroundBlurRatio = 0.01f;
    light.m_GroundBlurMode = 2;
    const PassText::Group passes = Generate();
    // Offset and blur cannot read and write GroundShadow in the same pass, so they go through a
    // temporary texture. The copy and the second blur pass bring the result back, and the spot
    // blur finds it in GroundShadow.
    EXPECT_EQ(passes.List(),
              "RenderFullscreen PostEffect_Ground_Shadow > GroundShadow\n"
              "RenderFullscreen PostEffect_OffsetAndScale > Tmp_ColorTexture_1\n"
              "Blit Copy from Tmp_ColorTexture_1 to GroundShadow\n"
              "RenderFullscreen PostEffect_Blur_Shadow > Tmp_ColorTexture_1\n"
              "RenderFullscreen PostEffect_Blur_Shadow > GroundShadow\n"
              "RenderFullscreen PostEffect_Ground_ShadowSpotBlur > GroundShadow\n");
    const PassText::Pass& blur = passes["PostEffect_Blur_Shadow"];
    EXPECT_EQ(blur.m_Options["BLUR_LEVEL"] + blur.m_Options["TEXTURE_ARRAY"], "10");
    // With so small a ratio the offset, the copy and both blur passes are dropped. The spot blur
    // stays.
    light.m_GroundBlurRatio = 0.0001f;
    EXPECT_EQ(Generate().List(),
              "RenderFullscreen PostEffect_Ground_Shadow > GroundShadow\n"
              "RenderFullscreen PostEffect_Ground_ShadowSpotBlur > GroundShadow\n");
}

TEST_F(vNEGroundShadowsTest, TakesTheFirstCascadeAndAllFaces) {
    KelRurBaseEnv::s_Settings.m_AmbianceMode1 = true;
    m_Shadows.m_GroundShadowMapSize = 512;
    // The three cascades take layers 0 to 2 of ShadowMap, the first spot takes 3 and the second 4.
    // The omni light has its six faces in a cube map of its own.
    m_Shadows.Add(vNEShadowLight::eDirectional, 3, true);
    m_Shadows.Add(vNEShadowLight::eSpot);
    m_Shadows.Add(vNEShadowLight::eSpot, 1, true);
    m_Shadows.Add(vNEShadowLight::eOmni, 1, true);
    const PassText::Group passes = Generate();
    std::string layers;
    for (const PassText::Pass& pass : passes.m_Passes) {
        if (pass.m_Name == "PostEffect_Ground_Shadow") {
            layers += pass.m_Parameters["s_SourceTex"] + " " + pass.m_Options["TEXTURE_ARRAY_ID"] + " > " +
                      pass.m_Members["RenderTargetSlices"] + "\n";
        }
    }
    // Source layers 1 and 2 are missing because only the first cascade reaches the ground, and 3
    // because its spot has no ground shadow. The target layers are still numbered without gaps.
    EXPECT_EQ(layers,
              "ShadowMap 0 > 0\n"
              "ShadowMap 4 > 1\n"
              "PointShadowCubeMap_ArrayView 0 > 2\n"
              "PointShadowCubeMap_ArrayView 1 > 3\n"
              "PointShadowCubeMap_ArrayView 2 > 4\n"
              "PointShadowCubeMap_ArrayView 3 > 5\n"
              "PointShadowCubeMap_ArrayView 4 > 6\n"
              "PointShadowCubeMap_ArrayView 5 > 7\n");
    // One cascade, one spot and six faces make eight layers.
    EXPECT_EQ(GetDesc("GroundShadow").m_Depth, 8u);
    const PassText::Pass& clip = passes["PostEffect_Ground_ShadowClip"];
    // The clip pass tests against a depth target of its own.
    EXPECT_EQ(clip.m_Members["PassStates"], "NEPostEffectSceneEffect GroundShadow.LightDir Clip");
    EXPECT_EQ(clip.m_Members["DepthStencilTarget"], "TmpClipGroundZMap");
}
