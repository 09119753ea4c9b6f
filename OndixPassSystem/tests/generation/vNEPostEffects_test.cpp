/*
 * Checks the passes that full-screen work generates: post effects with a material, drawn maps and
 * colours, the logo, the hand-over of viewport buffers and the custom effects of an environment.
 * Each test sets up the frame's targets, settings and flags, runs one generator and compares the
 * recorded passes as text. An effect's texture names such as "EyeMap" are placeholders that are
 * bound to the frame's maps when the effect is applied. The generators share the frame, so
 * temporary textures reserved by one call influence the names that the next one gets.
 */
#include "generation/vNEPostEffects.h"

#include <Arbor/KelRurEffectData.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vResourceManager.h>
#include <TestSupport.h>

#include "FrameTestTools.h"
#include "factory/vNELogoViewpoint.h"
#include "generation/vNEMapDrawing.h"
#include "techniques/vNECustomPostEffects.h"
#include "viewdata/vNEShadows.h"

namespace {

class vNEPostEffectsTest : public vNEFrameTest {
protected:
    // The material's name is also how the tests look up the effect's pass in a group.
    vNEPostEffectsTest() { m_Desc.m_MaterialName = "Effect"; }

    // Uses a new vNEPostEffects for each call, so anything carried over between calls is held by
    // m_Frame.
    PassText::Group Apply(const vNEPostEffectDesc& desc, bool ownTarget) {
        vNEPostEffects(m_Frame)._ApplyPostEffect(desc, ownTarget);
        return TakeGroup();
    }

    vNEPostEffectDesc m_Desc;
};

}  // namespace

TEST_F(vNEPostEffectsTest, ReadsThePictureThatItChanges) {
    // The effect draws into the back buffer, which it can't read at the same time, so "EyeMap"
    // needs a copy. "EyeMapLinear" shares that copy, while "DirectEyeMap" gets the target itself.
    m_Desc.m_Parameters.SetParamTexture("a", KelString("EyeMap"), 1);
    m_Desc.m_Parameters.SetParamTexture("b", KelString("EyeMapLinear"), 0);
    m_Desc.m_Parameters.SetParamTexture("c", KelString("DirectEyeMap"), 1);
    PassText::Group passes = Apply(m_Desc, false);
    EXPECT_EQ(passes.List(),
              "Blit from BackBuffer to Tmp_ColorTexture_1\nRender2DQuad Effect > BackBuffer BackBuffer\n");
    const PassText::Values parameters = passes["Effect"].m_Parameters;
    EXPECT_EQ(parameters["a"] + parameters["b"], "Tmp_ColorTexture_1Tmp_ColorTexture_1");
    EXPECT_EQ(parameters["c"], "BackBufferColor");

    // The first copy stays reserved in its group; one for a frame buffer of its own is free again at once.
    for (int i = 0; i < 2; ++i) {
        // With a frame buffer of its own the effect names the colour target alone, where the call
        // above listed colour and depth.
        EXPECT_EQ(Apply(m_Desc, true).List(),
                  "Blit from BackBuffer to Tmp_ColorTexture_2\nRender2DQuad Effect > BackBuffer\n");
    }
    EXPECT_TRUE(IsBalanced());
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEPostEffectsTest, DrawsATargetOfItsOwnBack) {
    m_Desc.m_Parameters.SetParamTexture("a", KelString("EyeMap"), 1);
    // A scale other than 1 forces a smaller temporary target, which a second pass then draws over
    // the picture.
    m_Desc.m_Scale = 0.5f;
    const vNEScope multisampled = m_Frame.m_FrameBuffers._PushFBO("Picture", {}, 4);
    const PassText::Group passes = Apply(m_Desc, true);
    EXPECT_EQ(passes.List(),
              "Render2DQuad Effect > Tmp_ColorTexture_1_MSAAx4\n"
              "RenderFullscreen PostEffect_DrawMap_AlphaPreMultiplied > Picture\n");
    // Read without a copy, because the effect no longer draws into the picture.
    EXPECT_EQ(passes["Effect"].m_Parameters["a"], "Picture");
    EXPECT_EQ(passes["Effect"].m_Options["MSAA"], "1");
    // The target starts fully transparent. Where the effect draws nothing, alpha stays 0, and the
    // premultiplied blend leaves the picture as it was.
    EXPECT_EQ(passes["Effect"].m_Members["ClearColor"], "0 0 0 0");
    // Effect, technique and pass as used when the description names none; the values set below
    // replace them one by one.
    EXPECT_EQ(passes["Effect"].m_Members["PassStates"],
              "NEPostEffectSceneEffect PostProcess.Replace Default");

    m_Desc.m_Effect = "E";
    m_Desc.m_Technique = "T";
    // At full size the shader is told of the picture's 4 samples, whereas the scaled effect above
    // got 1.
    m_Desc.m_Scale = 1;
    EXPECT_EQ(Apply(m_Desc, true)["Effect"].m_Options["MSAA"], "4");
    m_Desc.m_EffectPass = "P";
    m_Desc.m_SingleSample = true;
    const PassText::Group single = Apply(m_Desc, true);
    // A single-sampled target is now taken although the picture has 4 samples: the name lacks the
    // "_MSAAx4" suffix seen above.
    EXPECT_EQ(single["Effect"].m_Members["RenderTargets"], "Tmp_ColorTexture_3");
    EXPECT_EQ(single["Effect"].m_Members["PassStates"], "E T P");
}

TEST_F(vNEPostEffectsTest, BindsTheFramesMaps) {
    // Still without layers, so the first round runs as if there were no shadows, even though the
    // frame points to them.
    vNEShadows shadows;
    m_Frame.m_Shadows = &shadows;
    vNEFrameTargets& targets = m_Frame.m_Targets;
    targets.m_Outputs[vNEFrameTargets::ELocation::eNormal] = "Normals";
    targets.m_SceneDepth = "Depth";
    targets.m_SceneDepthMSAA = "DepthMSAA";
    targets.m_ZMapWithTransparency = "DepthTransparent";
    targets.m_Shadows.m_Map = "Shadows";
    targets.m_Shadows.m_Buffer = "Lights";
    for (const char* const name : {"NormalMap", "ZMapWithGround", "ZMapWithTransparency", "ShadowMap"}) {
        m_Desc.m_Parameters.SetParamTexture(name, KelString(name), 1);
    }
    // The 0 keeps the file name as it is in the pass. "ShadowMap", set with 1, is declared as a
    // file instead and turns into "TextureFile".
    m_Desc.m_Parameters.SetParamTexture("live", KelString("live.png"), 0);
    m_Frame.m_Resources._DeclareUnorderedBuffer("Indices", {4});
    m_Desc.m_Parameters.SetParamTexture("buffer", KelString("Indices"), 1);
    // An enabled option passes on its value, 3, while the disabled one below is left out
    // altogether. Names in m_Options get the value 1.
    m_Desc.m_Parameters.SetParamShaderOption("On", true, 3, 1);
    m_Desc.m_Parameters.SetParamShaderOption("Off", false, 3, 1);
    m_Desc.m_Options = {"Extra"};

    // Without a light "ShadowMap" is a texture like any other.
    PassText::Pass pass = Apply(m_Desc, false)["Effect"];
    EXPECT_EQ(pass.m_Members["MaterialParameters"],
              "NormalMap Texture Normals ZMapWithGround Texture Depth ZMapWithTransparency Texture "
              "DepthTransparent ShadowMap Texture TextureFile live Texture live.png buffer Texture Indices");
    EXPECT_EQ(pass.m_Members["ShaderOptions"],
              "Extra 1 On 3 PROJECTION_CONIC 1 UseFragmentStage 1 UseVertexStage 1");

    // With layers present, "ShadowMap" is bound to the frame's map, and the light buffer is added
    // although the effect didn't ask for it. The numbers go into the options: 8 layers as
    // MultiShadow, 2 as MultiNonPointShadows, 4 cascades as NB_CASCADES.
    shadows.m_NonPointLayerCount = 2;
    shadows.m_TotalLayerCount = 8;
    shadows.m_CascadedLightIndex = 1;
    shadows.m_Settings.m_CascadeCount = 4;
    shadows.m_Settings.m_LastCascadeFading = 9;
    m_Frame.m_Algo.CascadedShadows = m_Frame.m_Algo.LogDepth = true;
    // With more than one sample "ZMapWithGround" switches from the resolved depth to the
    // multisampled one, and NORMAL_Z_MSAA tells the shader how many samples to expect.
    m_Frame.m_Algo.MSAASamples = 2;
    pass = Apply(m_Desc, false)["Effect"];
    EXPECT_EQ(pass.m_Parameters["ZMapWithGround"], "DepthMSAA");
    EXPECT_EQ(pass.m_Parameters["ShadowMap"] + pass.m_Parameters["ShadowBuffer"], "ShadowsLights");
    EXPECT_EQ(pass.m_Members["ShaderOptions"],
              "CascadedShadow 1 CascadedShadowLightID 1 Extra 1 LOG_DEPTH 1 LastCascadeFadingFactor 9 "
              "MultiNonPointShadows 2 MultiShadow 8 NB_CASCADES 4 NORMAL_Z_MSAA 2 On 3 PROJECTION_CONIC 1 "
              "ShadowMap 1 UseFragmentStage 1 UseVertexStage 1");

    // In this state "ZMapWithGround" keeps its name instead of being bound to the frame's depth.
    // LOG_DEPTH and PROJECTION_CONIC vanish too, even though LogDepth is still true, while
    // NORMAL_Z_MSAA stays.
    m_Frame.m_Algo.ForceZ = m_Frame.m_Algo.GroundActivation = m_Frame.m_State.m_IsTile = true;
    m_Frame.m_Shadows = nullptr;
    pass = Apply(m_Desc, false)["Effect"];
    EXPECT_EQ(pass.m_Parameters["ZMapWithGround"], "ZMapWithGround");
    EXPECT_EQ(
        pass.m_Members["ShaderOptions"],
        "Extra 1 FORCE_Z 1 GROUND_ACTIVATION 1 NORMAL_Z_MSAA 2 On 3 TILING_ACTIVATION 1 UseFragmentStage 1 "
        "UseVertexStage 1");
}

TEST_F(vNEPostEffectsTest, DrawsTheLogoIntoAnyFrame) {
    m_Settings.m_Viewport = {0, 0, 1000, 800};
    // The logo follows whatever is current: this mode gives SRGB 1, and the frame buffer below
    // gives MSAA 4.
    const vNEScope srgb = m_Frame.m_Stacks._PushColorMode(1);
    const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO("Picture", {}, 4);
    vNELogoViewpoint(m_Frame)._GenerateLogoViewpoint();
    const PassText::Group passes = TakeGroup();
    EXPECT_EQ(passes.List(), "Render2DQuad PostEffect_DrawMap > Picture\n");
    EXPECT_EQ(passes["PostEffect_DrawMap"].m_Members["ShaderOptions"],
              "MSAA 4 SRGB 1 UseFragmentStage 1 UseVertexStage 1");
}

TEST_F(vNEPostEffectsTest, DrawsMaps) {
    Acquire("Map");
    Acquire("Cube", {.m_Target = vNEPassSystemTextureDesc::TextureCube, .m_SampleCount = 4});
    vNEMapDrawing drawing(m_Frame);
    drawing._DrawMap("Map", vNEMapDrawing::eReplace);
    PassText::Pass pass = TakeGroup()["PostEffect_DrawMap_Replace"];
    // Action and input joined: "RenderFullscreen" followed by "Map".
    EXPECT_EQ(pass.m_Members["Action"] + pass.m_Members["Inputs"], "RenderFullscreenMap");
    EXPECT_EQ(pass.m_Members["ShaderOptions"], "UseFragmentStage 1 UseVertexStage 1");
    // Slice 3 picks a face of the cube and the last argument flips the picture. MSAA is only a
    // switch here: it is 1 for a source with 4 samples, and absent for the single-sampled map
    // above.
    drawing._DrawMap("Cube", vNEMapDrawing::eAlpha, {0, 0, 0.5f, 0.5f}, 3, true);
    pass = TakeGroup()["PostEffect_DrawMap"];
    EXPECT_EQ(pass.m_Members["Coordinates"], "0 0 0.5 0.5");
    EXPECT_EQ(pass.m_Members["ShaderOptions"],
              "MSAA 1 POSTEFFECT_INVERTY 1 SOURCE_ARRAY_ID 3 UseFragmentStage 1 UseVertexStage 1");
    EXPECT_TRUE(TakeReports().empty());
    // A cube has the slices 0 to 5. The refused draw records no pass, since the next group holds
    // nothing but the colour.
    drawing._DrawMap("Cube", vNEMapDrawing::eAlpha, vNEMapDrawing::s_Whole, 7);
    EXPECT_EQ(TakeReports(), std::vector<std::string>{"Invalid source slice for Blit"});
    drawing._DrawColor({1, 0, 0, 1});
    EXPECT_EQ(TakeGroup().List(), "Render2DQuad PostEffect_DrawColor > BackBuffer BackBuffer\n");
}

TEST_F(vNEPostEffectsTest, HandsOverThePartOfATarget) {
    vNEMapDrawing drawing(m_Frame);
    m_Settings.m_Viewport = {100, 50, 300, 150};
    m_Settings.m_NormalizedViewport = {0.1f, 0.05f, 0.3f, 0.15f};
    m_Frame.m_State.m_ViewportMode = vNEFrameState::eViewportBuffers;
    // Without a sub-viewport there is nothing to hand over, so the call leaves even the mode as it
    // was.
    drawing._BlitColorAndDepth();
    EXPECT_EQ(m_Frame.m_State.m_ViewportMode, vNEFrameState::eViewportBuffers);
    m_Settings.m_SubViewport = true;
    m_Frame.m_Targets.m_ViewportColor = Acquire("Color");
    m_Frame.m_Targets.m_ViewportDepth = Acquire("Z", {.m_Format = vTextureFormat::D24_S8});
    for (const auto platform :
         {vNEPassSystemFactory::vPlatform::eDefault, vNEPassSystemFactory::vPlatform::eMobile}) {
        m_Settings.m_Platform = platform;
        m_Frame.m_State.m_ViewportMode = vNEFrameState::eViewportBuffers;
        // Keep leaves the frame buffer pushed beyond this statement. _BlitColorAndDepth has to pop
        // it, which IsBalanced confirms, so every round pushes it anew.
        m_Frame.m_FrameBuffers._PushFBO("Color", "Z", 1).Keep();
        drawing._BlitColorAndDepth();
        EXPECT_TRUE(IsBalanced());
        const PassText::Group passes = TakeGroup();
        if (m_Settings.IsMobile()) {
            // On mobile a quad is drawn instead of a blit, placed by the normalized viewport.
            EXPECT_EQ(passes["PostEffect_DrawMap_Replace"].m_Members["Coordinates"], "0.1 0.05 0.3 0.15");
        } else {
            EXPECT_EQ(passes.List(), "Blit from Color to BackBuffer\nBlit from Z to BackBuffer\n");
            // The buffers are only as large as the viewport: 300 - 100 by 150 - 50 pixels. The
            // copy starts at 0 in the source and lands at the viewport's place in the back buffer.
            EXPECT_EQ(passes["Blit from Color to BackBuffer"].m_Members["SrcZone"], "0 0 200 100");
            EXPECT_EQ(passes["Blit from Color to BackBuffer"].m_Members["DstZone"], "100 50 300 150");
        }
    }

    Acquire("ColorMSAA", {.m_SampleCount = 4});
    Acquire("ZMSAA", {.m_SampleCount = 4, .m_Format = vTextureFormat::D24_S8});
    // Multisampled sources are first resolved into the two targets named after them, and the blits
    // then read those.
    drawing._BlitColorAndDepthTo("ColorMSAA", "ZMSAA", "Color", "Z", {0, 0, 10, 10});
    EXPECT_EQ(TakeGroup().List(),
              "Resolve from ColorMSAA to Color\nResolve from ZMSAA to Z\nBlit from Color to BackBuffer\n"
              "Blit from Z to BackBuffer\n");
    // Single-sampled sources are blitted directly, so the resolve targets go unused and may even
    // be empty. The platform is still mobile here, which these blits ignore.
    drawing._BlitColorAndDepthTo("Color", "Z", "Other", "", {0, 0, 10, 10});
    EXPECT_EQ(TakeGroup().List(), "Blit from Color to BackBuffer\nBlit from Z to BackBuffer\n");
}

TEST_F(vNEPostEffectsTest, RunsTheEffectsOfTheEnvironment) {
    vResourceManager::CreateInstance();
    for (const char* const name : {"First", "Second"}) {
        vMaterial* const material = vMaterial::CreateInstance(vEffect::CreateInstance());
        // The sampler names decide which maps the effects require: s_ZMap and s_NormalMap set
        // their flags below, and s_EyeMap makes each effect read the picture. "s_Other" asks for
        // nothing.
        material->SetSamplerNames({"s_EyeMap", "s_NormalMap", "s_ZMap", "s_Other"});
        vResourceManager::GetInstance()->Declare("Material", name, material);
    }
    TestSupport support;
    KelRurEffectData effect;
    effect.m_Enabled = 1;
    // Has to be reduced to "First", the name declared above. The dot in the folder's name must not
    // be taken for the start of the extension.
    effect.m_MaterialFile = "C:\\effects.v2\\First.mat";
    effect.m_SecondMaterialFile = "Second";
    effect.m_Placement = 1;
    effect.m_RepeatCount = 2;
    effect.m_Layouts[0].m_Scale = 1;
    auto& effects = support.UseEnvironment().m_Effects.m_CustomEffects;
    // Four variants of one effect: disabled, with a missing second material, with a huge repeat
    // count at placement 0, and unchanged.
    effects = {effect, effect, effect, effect};
    effects[0].m_Enabled = 0;
    effects[1].m_SecondMaterialFile = "Missing.mat";
    effects[2].m_RepeatCount = UINT32_MAX;
    effects[2].m_Placement = 0;

    vNECustomPostEffects generator(m_Frame);
    generator._GenerateCustomPostEffects(support);
    EXPECT_EQ(TakeReports(),
              (std::vector<std::string>{"Pass System error : Apply Post Effect (Missing)",
                                        "The material can't be load \n",
                                        "Pass System error(Apply Post Effect): material can't be built"}));
    // The repeat count is capped, so UINT32_MAX ends in 512 entries instead of exhausting memory.
    EXPECT_EQ(m_Frame.m_CustomEffects[0][0].size(), 512u);
    EXPECT_TRUE(m_Frame.m_CustomEffects[1][1].empty());
    // The number is the index in the environment's list, with the disabled effect counted.
    EXPECT_EQ(m_Frame.m_CustomEffects[0][1].back().m_DataSourceName, "PostEffectCustom3");
    EXPECT_TRUE(m_Frame.m_CustomEffectMaps[vNERequiredMap::ZMap]);
    EXPECT_TRUE(m_Frame.m_CustomEffectMaps[vNERequiredMap::NormalMap]);
    EXPECT_FALSE(m_Frame.m_CustomEffectMaps[vNERequiredMap::NormalMapHDR]);

    // Nothing is drawn until EnvironmentEffect is on, even though the effects have been generated.
    generator._ApplySceneCustomPostEffects(1);
    EXPECT_EQ(TakeGroup().List(), "");
    m_Frame.m_Algo.EnvironmentEffect = true;
    const vNEScope srgb = m_Frame.m_Stacks._PushColorMode(1);
    // Four draws, all from the unchanged effect: two repeats of First and Second in turn. The
    // effect whose second material is missing was dropped as a whole, its valid first material
    // included.
    generator._ApplySceneCustomPostEffects(1);
    // In a linear copy, each reading the picture that the one before left.
    EXPECT_EQ(
        TakeGroup().List(),
        "Blit from BackBuffer to Tmp_ColorTexture_1\n"
        "Blit Copy from Tmp_ColorTexture_1 to Tmp_ColorTexture_2\nRender2DQuad First > Tmp_ColorTexture_1\n"
        "Blit Copy from Tmp_ColorTexture_1 to Tmp_ColorTexture_2\nRender2DQuad Second > Tmp_ColorTexture_1\n"
        "Blit Copy from Tmp_ColorTexture_1 to Tmp_ColorTexture_2\nRender2DQuad First > Tmp_ColorTexture_1\n"
        "Blit Copy from Tmp_ColorTexture_1 to Tmp_ColorTexture_2\nRender2DQuad Second > Tmp_ColorTexture_1\n"
        "Blit from Tmp_ColorTexture_1 to BackBuffer\n");
}
