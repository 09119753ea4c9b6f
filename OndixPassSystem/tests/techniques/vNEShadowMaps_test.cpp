/*
 * Generates shadow maps for sets of test lights and checks the passes, the textures and what a
 * scene pass gets bound afterwards. Generate runs the clear, render and filter stages, which can
 * be switched separately, and Bind then asks for the options and textures of the result. Each call
 * builds a new vNEShadowMaps, so whatever one stage leaves for the next is kept in the frame and
 * in m_Shadows. Lights have to be added before generation, and binding comes after it.
 */
#include "techniques/vNEShadowMaps.h"

#include "TechniqueTestTools.h"
#include "techniques/vNEShadowLayers.h"

namespace {

using enum vNEShadowTechnique::EType;

class vNEShadowMapsTest : public vTechniqueTest {
protected:
    vNEShadowMapsTest() {
        // The frame keeps a pointer to the fixture's own shadows, so lights and settings changed
        // by a test later on are seen without setting it again.
        m_Frame.m_Shadows = &m_Shadows;
        m_Frame.m_Algo.ShadowMaps = true;
        // Not a power of two, so that rounding shows in the level counts and group sizes.
        m_Frame.m_Algo.ShadowMapSize = 2040;
        m_Shadows.m_Settings.m_Technique = ePCF;
    }

    PassText::Group Generate(bool clear = true, bool render = true, bool filter = true) {
        vNEShadowMaps(m_Frame)._GenerateShadowMaps(m_Support, clear, render, filter);
        EXPECT_TRUE(IsBalanced());
        EXPECT_TRUE(TakeReports().empty());
        return TakeGroup();
    }
    PassText::Pass Bind() {
        vNEPassRenderSceneGraph pass("Scene");
        vNEShadowMaps(m_Frame)._BindShadowMaps(pass);
        m_Frame.m_Passes._AddPass(pass);
        return TakeGroup()["Scene"];
    }

    vTestShadows m_Shadows;
};

}  // namespace

TEST_F(vNEShadowMapsTest, NeedsALight) {
    EXPECT_EQ(Generate().List(), "");
    m_Shadows.Add(vNEShadowLight::eDirectional);
    m_Frame.m_Algo.ShadowMaps = false;
    EXPECT_EQ(Generate().List(), "");
    // With shadows off not even the texture is declared; -1 means the pool has no such name.
    EXPECT_EQ(m_Frame.m_Resources.m_Pool.FindIndex("ShadowMap"), -1);
}

TEST_F(vNEShadowMapsTest, DrawsEachCascadeAndFace) {
    m_Shadows.Add(vNEShadowLight::eDirectional, 2);
    m_Shadows.Add(vNEShadowLight::eSpot);
    m_Shadows.Add(vNEShadowLight::eOmni);
    RurShadowSettings::Rasterization& solid = m_Shadows.m_Settings.m_PCFRasterization[0];
    solid.m_CullingMode = 1;
    solid.m_DepthBias[1] = 0.5f;
    const PassText::Group passes = Generate();
    // Two clears, and for each layer the opaque, the skinned and the alpha-tested elements.
    ASSERT_EQ(passes.m_Passes.size(), 2u + 9 * 3);

    const PassText::Pass& cascade = passes["RenderShadowMap L0C1 Opaque"];
    EXPECT_EQ(cascade.m_Members["DepthStencilTargetSlice"], "1");
    EXPECT_EQ(cascade.m_Members["BackFaceCulling"], "Back");
    // The bias is chosen by the cascade's index, so cascade 1 takes entry 1, set to 0.5 above.
    EXPECT_EQ(cascade.m_Members["DepthBias"], "0.5");
    EXPECT_EQ(cascade.m_Members["NbLayer"], "9");
    EXPECT_EQ(cascade.m_Members["RequiredFilters"], "ShadowsCaster");
    EXPECT_EQ(cascade.m_Options["PCF"], "1");

    // The last face of the point light
    const PassText::Pass& face = passes.m_Passes.back();
    // The index counts lights, not layers, so the third light has 2.
    EXPECT_EQ(face.m_Members["ShadowIndex"], "2");
    EXPECT_EQ(face.m_Members["NbCascades"], "0");
    EXPECT_EQ(face.m_Members["DepthStencilTarget"], "PointShadowCubeMap");
    EXPECT_EQ(face.m_Members["DepthStencilTargetSlice"], "5");
    EXPECT_EQ(face.m_Members["Filters"], "AlphaTest");
    EXPECT_EQ(face.m_Options["AlphaTest"], "1");

    // The two cascades and the spot light share this array. The faces of the point light go to a
    // cube map instead.
    EXPECT_EQ(GetDesc("ShadowMap").m_Depth, 3u);
    // The buffer has 80 bytes for each of the nine layers, 720 in all.
    EXPECT_EQ(m_Frame.m_Resources.m_UnorderedBuffers.front().GetDesc().m_Size, 9u * 80);
    EXPECT_EQ(m_Shadows.m_ShadowBufferName, "ShadowBuffer");
}

TEST_F(vNEShadowMapsTest, UsesTheLastBiasForFurtherCascades) {
    m_Shadows.Add(vNEShadowLight::eDirectional, 10);
    // The last pass draws alpha-tested elements, which take their state from entry 1. Cascade 9
    // has no bias of its own and falls back to index 7.
    m_Shadows.m_Settings.m_PCFRasterization[1].m_DepthBias[7] = 7;
    EXPECT_EQ(Generate().m_Passes.back().m_Members["DepthBias"], "7");
}

TEST_F(vNEShadowMapsTest, DrawsEightLights) {
    for (int i = 0; i < 9; ++i) {
        m_Shadows.Add(vNEShadowLight::eSpot);
    }
    // Nine lights are added but the last index is 7, so the ninth gets no shadow.
    EXPECT_EQ(Generate().m_Passes.back().m_Members["ShadowIndex"], "7");
}

TEST_F(vNEShadowMapsTest, FiltersExponentialMaps) {
    RurShadowSettings& settings = m_Shadows.m_Settings;
    settings.m_Technique = eESM;
    // Four samples make the lights draw into separate multisampled maps, which are resolved before
    // any filtering.
    settings.m_ESMSampleCount = 4;
    settings.m_ESMMipmaps = settings.m_ESMMaxDepth = 1;
    m_Frame.m_Algo.TransparentShadows = true;
    m_Shadows.Add(vNEShadowLight::eDirectional);
    const PassText::Group passes = Generate();
    // Mip maps are generated only after the blur, since they are built from its result.
    // Transparent elements come later, drawn against the finished ShadowMap depth into a colour
    // map that has its own blur.
    EXPECT_EQ(passes.List(),
              "ClearQuad : Depth Stencil > ShadowMapMS\n"
              "ClearQuad : Color > ShadowMapMSColor\n"
              "RenderShadowMap L0 Opaque Skin > ShadowMapMSColor ShadowMapMS\n"
              "RenderShadowMap L0 AlphaTest > ShadowMapMSColor ShadowMapMS\n"
              "ClearQuad : Color > ShadowMapColorBlurred\n"
              "Resolve ESM Color\n"
              "ClearQuad : Depth Stencil > ShadowMap\n"
              "Resolve ESM Depth\n"
              "ComputeShader GaussianBlurDirectional_ESM > BackBuffer BackBuffer\n"
              "MemoryBarrier Image Barrier(Image Barrier)\n"
              "ComputeShader GaussianBlurDirectional_ESM > BackBuffer BackBuffer\n"
              "MemoryBarrier Image Barrier(Image Barrier)\n"
              "GenerateMips Generate ESM mipmap\n"
              "ComputeShader ShadowMaxZMapFromTexture > BackBuffer BackBuffer\n"
              "ComputeShader ShadowMaxZMap > BackBuffer BackBuffer\n"
              "RenderSceneGraph RenderSG : Transparent > TransparentShadowMap ShadowMap\n"
              "ComputeShader GaussianBlurDirectional_ESM > BackBuffer BackBuffer\n"
              "ComputeShader GaussianBlurDirectional_ESM > BackBuffer BackBuffer\n");
    // Each blur goes there and back between two textures, so the result ends in the one it started
    // from. That is why the scene binds ShadowMapColorBlurred further down.
    EXPECT_EQ(ListMember(passes, "GaussianBlurDirectional_ESM", "Inputs"),
              "ShadowMapColorBlurred ShadowMapColor\n"
              "ShadowMapColor ShadowMapColorBlurred\n"
              "TransparentShadowMap TransparentShadowMapBlur\n"
              "TransparentShadowMapBlur TransparentShadowMap\n");
    // 2040 can be halved ten times before it reaches 1, which makes 11 levels with the full size.
    EXPECT_EQ(GetDesc("ShadowMapColorBlurred").m_MipLevels, 11u);
    // This fits groups of 16 texels: 2040 / 16 = 127.5, rounded up so that the edge is covered
    // too.
    EXPECT_EQ(passes["GaussianBlurDirectional_ESM"].m_Members["GroupSize"], "128 128 1");

    const PassText::Pass scene = Bind();
    EXPECT_EQ(
        scene.m_Members["ShaderOptions"],
        "ESM 1 ESM_THRESHOLD 1 NBShadowPCFSample 4 NonPointShadow 1 SHADOWS_USE_FIXED_BIAS 1 ShadowMap 1 "
        "ShadowMapResolution 2040 TransparentShadow 1");
    EXPECT_EQ(scene.m_Bindings["shadowMapESMTex"], "ShadowMapColorBlurred");
}

TEST_F(vNEShadowMapsTest, RunsItsStagesApart) {
    m_Shadows.m_Settings.m_Technique = eESM;
    m_Shadows.Add(vNEShadowLight::eOmni);
    EXPECT_EQ(Generate(true, false, false).List(),
              "ClearQuad : Depth Stencil > ShadowMap\n"
              "ClearQuad : Color > ShadowMapColorBlurred\n"
              "ClearQuad : Depth Stencil > PointShadowMap_CubeView\n"
              "ClearQuad : Color > PointShadowMapColourBlurred_CubeView\n");
    // Six faces with two draws each, one for opaque and skinned elements together and one for
    // alpha-tested ones.
    EXPECT_EQ(Generate(false, true, false).m_Passes.size(), 12u);
    EXPECT_EQ(Generate(false, false, true).List(), "");
    // The stages ran in separate calls, yet the maps and the buffer are still found by name.
    const PassText::Pass scene = Bind();
    EXPECT_EQ(scene.m_Bindings["ShadowCubeMapTex"], "PointShadowMap_CubeView");
    EXPECT_EQ(scene.m_Bindings["ShadowBuffer"], "ShadowBuffer");
}

TEST_F(vNEShadowMapsTest, GivesMaterialsTheSameMaps) {
    m_Shadows.m_Settings.m_Technique = ePCSS;
    m_Shadows.m_Settings.m_CascadeCount = 4;
    m_Frame.m_Algo.CascadedShadows = true;
    m_Shadows.Add(vNEShadowLight::eDirectional, 4);
    // Its passes are taken and dropped here, so the group read below holds only the ray pass.
    Generate();
    vNEPassTraceRays pass("AS", false);
    pass.m_MaterialName = "Rays";
    vNEShadowMaps(m_Frame)._BindShadowMapParameters(pass);
    m_Frame.m_Passes._AddPass(pass);
    const PassText::Pass rays = TakeGroup()["Rays"];
    // One texture is given under two parameter names, and both have to point to the same map.
    EXPECT_EQ(rays.m_Members["MaterialParameters"],
              "shadowMapTex Texture ShadowMap shadowMapTex2 Texture ShadowMap");
    // The four cascades of a single light count as four shadows, so three of the options are 4.
    // The light itself is named by index 0.
    EXPECT_EQ(rays.m_Members["ShaderOptions"],
              "CascadedShadow 1 CascadedShadowLightID 0 LastCascadeFadingFactor 0 MultiNonPointShadows 4 "
              "MultiShadow 4 NB_CASCADES 4 PCSS 1 PCSS_Blocker_Poisson0 1 PCSS_Filter_Poisson0 1 ShadowMap 1 "
              "ShadowMapResolution 2040");
}
