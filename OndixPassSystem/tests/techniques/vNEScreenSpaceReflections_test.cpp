/*
 * Generates screen space reflections for varied settings and checks the chain of passes:
 * reflection vectors, ray cast, colour resolve, optional temporal filter, and the final draw over
 * the picture. Generate runs the technique once and returns the passes, while m_Data gives direct
 * access to the settings inside the environment. Some tests read the declared textures too,
 * because sizes and mip levels must match what the shaders are told. The last tests cover layered
 * views, inner displays and an empty viewport.
 */
#include "techniques/vNEScreenSpaceReflections.h"

#include "TechniqueTestTools.h"

using ELocation = vNEFrameTargets::ELocation;

namespace {

class vNEScreenSpaceReflectionsTest : public vTechniqueTest {
protected:
    // The viewport size matters to the tests that limit the ray cast or compute pixel sizes. The
    // depth and surface targets are inputs which the passes look up by location.
    vNEScreenSpaceReflectionsTest() {
        m_Settings.m_ViewportSize = {1920, 1080};
        m_Frame.m_Algo.SSR = m_Frame.m_Algo.SSROnGround = true;
        m_Frame.m_Algo.GroundActivation = true;
        vNEFrameTargets& targets = m_Frame.m_Targets;
        targets.m_SceneDepth = Acquire("Depth", {.m_Format = vTextureFormat::D24_S8});
        targets.m_Outputs[ELocation::eNormal] = Acquire("Normal");
        targets.m_Outputs[ELocation::eF0Roughness] = Acquire("F0");
        targets.m_Outputs[ELocation::eIBLReflection] = Acquire("IBL");
        targets.m_Outputs[ELocation::eMotionVector] = Acquire("Motion");
        m_Data.m_Enable = 1;
    }

    PassText::Group Generate(bool dynamic = false) {
        vNEScreenSpaceReflections(m_Frame)._GenerateSSR(m_Support, dynamic);
        return TakeSound();
    }

    // Refers to the value inside the optional. It is initialized before the constructor body runs,
    // so the body may already write to it. Once a test resets the optional, m_Data must not be
    // used any more.
    KelRurSSRData& m_Data = m_Support.UseEnvironment().m_GlobalLighting.m_SSR.emplace();
};

}  // namespace

// Three conditions are taken away one after the other: the frame's flag, the reflection data and
// the whole environment. Each one alone has to stop the technique, and a null environment must not
// be read.
TEST_F(vNEScreenSpaceReflectionsTest, NeedsASettingAndAnEnvironment) {
    m_Frame.m_Algo.SSR = false;
    EXPECT_EQ(Generate().List(), "");
    m_Frame.m_Algo.SSR = true;
    m_Support.UseEnvironment().m_GlobalLighting.m_SSR.reset();
    EXPECT_EQ(Generate().List(), "");
    m_Support.m_Host.m_Environment = nullptr;
    EXPECT_EQ(Generate().List(), "");
}

TEST_F(vNEScreenSpaceReflectionsTest, ReadsThePictureDirectlyWithoutBlur) {
    m_Data.m_MaxBlurLevels = 1;
    m_Data.m_Blur = 1;
    m_Data.m_ResolveJitter = true;
    // The limit equals the viewport, so no reduced depth map is made and the rays read Depth
    // itself.
    m_Data.m_MaxRayCastWidth = 1920;
    m_Data.m_MaxRayCastHeight = 1080;
    const PassText::Group passes = Generate();
    // Each result is followed by a barrier before the next pass samples it. The picture is copied
    // before the last pass, which draws into BackBuffer.
    EXPECT_EQ(passes.List(),
              "RenderFullscreen PostEffect_SSR_ComputeReflVect > SSRReflVectMap\n"
              "MemoryBarrier Texture Barrier(Compute reflection vect)\n"
              "MemoryBarrier Barrier: PostEffect_SSR_ComputeReflVect\n"
              "Render2DQuad PostEffect_SSR_Raytrace > SSRRayCastMap\n"
              "MemoryBarrier Texture Barrier(Compute raymarching)\n"
              "Render2DQuad PostEffect_SSR_ResolveColor > SSRReflectionMap\n"
              "MemoryBarrier Texture Barrier(Compute reflection color)\n"
              "Blit from BackBuffer to Tmp_ColorTexture_1\n"
              "Render2DQuad PostEffect_SSR_Draw > BackBuffer\n");
    const PassText::Pass& rays = passes["PostEffect_SSR_Raytrace"];
    // Two names joined: SSRReflVectMap and Depth.
    EXPECT_EQ(rays.m_Parameters["ReflectVectorMap"] + rays.m_Parameters["s_ZMap"], "SSRReflVectMapDepth");
    EXPECT_EQ(rays.m_Members["ShaderOptions"],
              "GROUND_ACTIVATION 1 PROJECTION_CONIC 1 SSR_GroundBE 1 SSR_GroundCorrection 1 "
              "UseFragmentStage 1 UseVertexStage 1");
    const PassText::Pass& resolve = passes["PostEffect_SSR_ResolveColor"];
    // With a single level there is no blurred copy of the picture, so the resolve is told to read
    // without mip levels and takes BackBufferColor directly.
    EXPECT_EQ(resolve.m_Options["SSR_RadianceNoMip"] + resolve.m_Options["MultiPixel_Resolve_Jitter"], "11");
    EXPECT_EQ(resolve.m_Parameters["s_EyeMap"], "BackBufferColor");
    EXPECT_EQ(passes["PostEffect_SSR_Draw"].m_Parameters["ReflRadianceMap"], "SSRReflectionMap");
    // The ray cast runs at half the picture's size here; full scale quality in the next test gives
    // 1.
    EXPECT_EQ(GetDesc("SSRRayCastMap").m_Width, 0.5f);
}

TEST_F(vNEScreenSpaceReflectionsTest, BuildsTheLevelsThatTheSettingsAskFor) {
    m_Data.m_Blur = 1;
    m_Data.m_MaxBlurLevels = 5;
    m_Data.m_Hierarchy = true;
    // Only the width is limited. The height keeps the viewport's 1080, as the pixel size below
    // shows.
    m_Data.m_MaxRayCastWidth = 1280;
    m_Data.m_LowResolutionDivisor = 4;
    m_Frame.m_Quality.m_SSRQualityMode = RurCustomizeReflections::Quality::eFullScale;
    const PassText::Group passes = Generate();
    std::map<std::string, int> counts;
    for (const PassText::Pass& pass : passes.m_Passes) {
        ++counts[pass.m_Name];
    }
    // Five levels mean four below the first, and eight blur passes make two for each of them.
    EXPECT_EQ(counts["PostEffect_SSR_BlurMipMap"], 8);
    EXPECT_EQ(counts["PostEffect_SSR_ComputeHierarchy"], 8);
    EXPECT_EQ(counts["PostEffect_DrawMap_Replace"], 3);
    EXPECT_EQ(passes["PostEffect_DrawColor"].m_Members["RenderTargets"], "SSRZMapWithMipMaps");

    const PassText::Pass& rays = passes["PostEffect_SSR_Raytrace"];
    EXPECT_EQ(rays.m_Parameters["CustomZMap"], "SSRZMapLimitRes");
    // The pixel size is taken from the limited map: 1 / 1280 = 0.00078125 and 1 / 1080 =
    // 0.000925926.
    EXPECT_EQ(rays.m_Parameters["u_ZMapPixelSize"], "0.00078125 0.000925926");
    EXPECT_EQ(rays.m_Parameters["u_ZMapMipsCount"], "10");
    EXPECT_EQ(rays.m_Parameters["LowResZMap"], "SSRLowResZMap");
    // The count given to the shader has to equal the levels the texture really has, 5 here and 10
    // for the depth map. Otherwise the shader would sample levels that don't exist or miss some.
    EXPECT_EQ(passes["PostEffect_SSR_ResolveColor"].m_Parameters["u_EyeMapMipsCount"], "5");
    EXPECT_EQ(GetDesc("SSRColorWithFilteredMipMaps").m_MipLevels, 5u);
    EXPECT_EQ(GetDesc("SSRZMapWithMipMaps").m_MipLevels, 10u);
    EXPECT_EQ(GetDesc("SSRZMapLimitRes").m_Width, 1280);
    // The limited width divided by the low resolution divisor: 1280 / 4 = 320.
    EXPECT_EQ(GetDesc("SSRLowResZMap").m_Width, 320);
    EXPECT_EQ(GetDesc("SSRRayCastMap").m_Width, 1);
}

TEST_F(vNEScreenSpaceReflectionsTest, TakesOverTheLastFrame) {
    m_Data.m_Temporal = true;
    const PassText::Group passes = Generate(true);
    const std::string list = passes.List();
    // Searches for the three passes as one block, so they have to follow each other directly,
    // while the rest of the list may change.
    EXPECT_NE(list.find("Render2DQuad PostEffect_SSR_TemporalFiltering > temporalOutput\n"
                        "Blit Copy from temporalOutput to PreviousFrame\n"
                        "MemoryBarrier Texture Barrier(Compute temporal for SSR)\n"),
              std::string::npos)
        << list;
    const PassText::Pass& filter = passes["PostEffect_SSR_TemporalFiltering"];
    EXPECT_EQ(filter.m_Parameters["CurrentFrame"] + filter.m_Parameters["PreviousFrame"],
              "SSRReflectionMapPreviousFrame");
    EXPECT_EQ(filter.m_Options["SO_DYNAMIC"] + filter.m_Options["SO_SSR"], "11");
    // The filtered result has already been copied to PreviousFrame, so the draw reads it from
    // there.
    EXPECT_EQ(passes["PostEffect_SSR_Draw"].m_Parameters["ReflRadianceMap"], "PreviousFrame");
    // The texture has to outlive the frame, because the next one blends with what is stored in it.
    EXPECT_EQ(GetDesc("PreviousFrame").m_Context, vNEPassSystemContext::PassSystemRuntimePersistent);
}

TEST_F(vNEScreenSpaceReflectionsTest, ReadsTheSlicesOfTheViewInWork) {
    // Two layers, one for each view. A view has to read its own slice, not the whole array.
    m_Frame.m_Targets.m_Outputs[ELocation::eF0Roughness] = Acquire("Layers", {.m_Depth = 2});
    vNEPassSystemFBO fbo;
    fbo.SetMultiviewSliceCount(2);
    fbo.AddRenderTarget(4, Acquire("Picture", {.m_Depth = 2}), 0);
    const vNEScope layered = m_Frame.m_FrameBuffers._PushFBO(fbo);
    m_Frame._ForEachView([&] { vNEScreenSpaceReflections(m_Frame)._GenerateSSR(m_Support, false); });
    const PassText::Group passes = TakeGroup();
    EXPECT_TRUE(TakeReports().empty());
    // While a view is in work its slice takes the place of the target's name. The full name has to
    // be back afterwards, or later passes would see only one layer.
    EXPECT_EQ(m_Frame.m_Targets.m_Outputs[ELocation::eF0Roughness], "Layers");
    std::string read;
    for (const PassText::Pass& pass : passes.m_Passes) {
        if (pass.m_Name == "PostEffect_SSR_ResolveColor") {
            read += pass.m_Parameters["F0RoughnessMap"] + " " + pass.m_Options["TEXTURE_ARRAY_SLICE"] + "\n";
        }
    }
    // The slice in the texture's name and the slice option have to agree for each view.
    EXPECT_EQ(read, "Layers.Slice_0 0\nLayers.Slice_1 1\n");
}

TEST_F(vNEScreenSpaceReflectionsTest, SharesNoSizeWithTheInnerDisplays) {
    for (const bool isInner : {false, true}) {
        // The flag becomes the swapchain's number, 0 or 1.
        m_Frame.m_State.m_SwapchainID = isInner;
        vNEScreenSpaceReflections(m_Frame)._GenerateSSR(m_Support, false);
        const std::string texts = TakeLiveTexts();
        EXPECT_NE(texts.find("SSRMain_Static_u_RayZBias"), std::string::npos);
        // The pixel size is expected under this name for swapchain 0 only, while the ray bias
        // above is there for both.
        EXPECT_EQ(texts.find("SSRMain_Static_u_ZMapPixelSize") == std::string::npos, isInner);
    }
}

// With no pixels, a pixel size would be a division by zero, so the parameter is left out. The
// hierarchy and the blur are on so that their level counts meet the empty size too.
TEST_F(vNEScreenSpaceReflectionsTest, CopesWithAnEmptyPicture) {
    m_Settings.m_ViewportSize = {0, 0};
    m_Data.m_Hierarchy = true;
    m_Data.m_Blur = 1;
    m_Data.m_MaxBlurLevels = 5;
    EXPECT_EQ(Generate()["PostEffect_SSR_Raytrace"].m_Parameters["u_ZMapPixelSize"], "");
}
