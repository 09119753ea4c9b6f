/*
 * Checks how the ground is drawn: which pass states, render targets, shader options and textures
 * its passes get from the algorithm settings and the frame's targets. Most tests set up the frame,
 * call Generate and compare the one pass it returns; the first one calls all four ground methods
 * in a row. Shader options are compared as one complete text, so an option too many fails as well
 * as a missing one.
 */
#include "techniques/vNEGroundPasses.h"

#include "TechniqueTestTools.h"

namespace {

class vNEGroundPassesTest : public vTechniqueTest {
protected:
    vNEGroundPassesTest() {
        m_Frame.m_Algo.GroundActivation = true;
        m_Frame.m_Algo.Lighting = false;
        m_Frame.m_Shadows = &m_Shadows;
    }

    // Expects exactly one pass. A failed EXPECT does not stop the test, so an empty group gives
    // back an empty pass instead of calling back() on an empty list.
    PassText::Pass Generate() {
        vNEGroundPasses(m_Frame)._GenerateGround(m_Support);
        const PassText::Group passes = TakeGroup();
        EXPECT_EQ(passes.m_Passes.size(), 1u);
        return passes.m_Passes.empty() ? PassText::Pass() : passes.m_Passes.back();
    }

    vTestShadows m_Shadows;
};

}  // namespace

TEST_F(vNEGroundPassesTest, IsDrawnOnlyWhenActive) {
    // Runs the four ground methods in a fixed order, on which the expected list and the index
    // below depend.
    const auto generateAll = [&] {
        vNEGroundPasses ground(m_Frame);
        ground._GenerateGround(m_Support);
        ground._GenerateGroundZPrepass();
        ground._GenerateGroundWriteZ();
        ground._GenerateGroundZPass(m_Support, 5, vNEFilter::EType::Grid);
        EXPECT_TRUE(IsBalanced());
        return TakeGroup();
    };
    m_Frame.m_Algo.RayTracedEffects = m_Frame.m_RTX.m_Reflections = true;
    const PassText::Group passes = generateAll();
    std::string techniques;
    for (const PassText::Pass& pass : passes.m_Passes) {
        techniques += pass.m_Members["PassStates"] + ", " + pass.m_Members["Filters"] + "\n";
    }
    EXPECT_EQ(techniques,
              "NESceneEffectEx GroundWriteZ Default, Ground\n"
              "NESceneEffectEx GroundWriteZ Default, Ground\n"
              "NESceneEffectEx GroundWriteZ.NoPolyOff Default, Ground\n"
              "NESceneEffectEx GroundOnlyZTest Default, Grid\n");
    // The second pass is the depth prepass, which writes no color and so has no render targets.
    EXPECT_EQ(passes.m_Passes[1].m_Members["RenderTargets"], "");
    m_Frame.m_Algo.GroundActivation = false;
    EXPECT_EQ(generateAll().List(), "");
}

TEST_F(vNEGroundPassesTest, LeavesTheFrameBufferAsItWas) {
    using ELocation = vNEFrameTargets::ELocation;
    auto& outputs = m_Frame.m_Targets.m_Outputs;
    vNEFrameBuffers& buffers = m_Frame.m_FrameBuffers;
    outputs[ELocation::eNormal] = Acquire("Normals");
    outputs[ELocation::eGPUPicking] = Acquire("Picking");
    outputs[ELocation::eF0Roughness] = Acquire("Roughness");
    outputs[ELocation::eIBLReflection] = Acquire("Reflection");
    // Only the normals and the picking target are attached beforehand, which makes three with the
    // back buffer. Roughness and reflection are merely known to the frame.
    buffers._AttachColorBufferAt(ELocation::eNormal);
    buffers._AttachColorBufferAt(ELocation::eGPUPicking);
    m_Frame.m_Algo.VoxelAO = m_Frame.m_Algo.SSR = m_Frame.m_Algo.SSROnGround = true;
    const PassText::Pass pass = Generate();
    // For this pass the ground leaves out the picking target and adds roughness and reflection.
    EXPECT_EQ(pass.m_Members["RenderTargets"], "BackBuffer Normals Roughness Reflection");
    EXPECT_EQ(pass.m_Members["PassStates"], "NESceneEffectEx GroundWriteZ.NoPolyOff.MRT Default");
    EXPECT_EQ(pass.m_Options["OutputNormalMap_WithAlpha"], "1");
    // Afterwards the count is three again and picking is still attached, so later passes find the
    // frame buffer unchanged.
    EXPECT_EQ(buffers.GetCurrentFBO().GetRenderTargetCount(), 3u);
    EXPECT_TRUE(buffers.m_Stack.HasColorBuffer(ELocation::eGPUPicking));
}

TEST_F(vNEGroundPassesTest, ShowsItsShadows) {
    m_Frame.m_Algo.GroundShadowMode = 2;
    m_Frame.m_Targets.m_Shadows.m_Ground = "GroundShadow";
    m_Frame.m_Targets.m_Shadows.m_Buffer = "ShadowBuffer";
    // A single light with a ground shadow needs no array and no light counts in the options.
    m_Shadows.Add(vNEShadowLight::eDirectional, 1, true);
    PassText::Pass pass = Generate();
    EXPECT_EQ(pass.m_Members["ShaderOptions"],
              "GROUND_FIRST_SHADOW 0 GROUND_SHADOW 1 NonPointGroundShadows 1 PointGroundShadows 0 "
              "StdLighting 1");
    EXPECT_EQ(pass.m_Bindings["shadowMapTex"], "GroundShadow");
    // This spot casts no shadow on the ground. It raises MultiShadow to 3, while MultiGroundShadow
    // counts only the directional and the omni light.
    m_Shadows.Add(vNEShadowLight::eSpot);
    m_Shadows.Add(vNEShadowLight::eOmni, 1, true);
    pass = Generate();
    EXPECT_EQ(pass.m_Members["ShaderOptions"],
              "GROUND_FIRST_SHADOW 0 GROUND_SHADOW 1 GROUND_SHADOW_ARRAY 1 MultiGroundShadow 2 MultiShadow 3 "
              "NonPointGroundShadows 1 PointGroundShadows 1 StdLighting 1");
    EXPECT_EQ(pass.m_Bindings["ShadowBuffer"], "ShadowBuffer");
    // In this raster mode the shadow options vanish, although the lights and targets are still
    // set.
    m_Frame.m_Algo.RasterMode = 1;
    EXPECT_EQ(Generate().m_Members["ShaderOptions"], "StdLighting 1");
}

TEST_F(vNEGroundPassesTest, ShowsHashGridResults) {
    m_Frame.m_RTX.m_HashGridAO = true;
    m_Frame.m_Targets.m_HashGrid.m_Output[0] = "Occlusion";
    m_Frame.m_Targets.m_HashGrid.m_SlotCount = 2;
    m_Frame.m_Targets.m_HashGrid.m_ResultsAsArrays = true;
    const PassText::Pass pass = Generate();
    EXPECT_EQ(pass.m_Members["ShaderOptions"],
              "HASH_SLOT_COUNT 2 SO_HRTAO 1 SO_HRTAO_AS_ARRAY 2 SO_HRTAO_ENABLE_AO 1 StdLighting 1");
    EXPECT_EQ(pass.m_Bindings["RTAOOutput"], "Occlusion");
    // While this global option is pushed, the ground leaves out the hash grid options, even though
    // the results are still there.
    const vNEScope option = m_Frame.m_Passes._PushGlobalShaderOption("OutputWorldPosOnly", 1);
    EXPECT_EQ(Generate().m_Members["ShaderOptions"], "OutputWorldPosOnly 1 StdLighting 1");
}
