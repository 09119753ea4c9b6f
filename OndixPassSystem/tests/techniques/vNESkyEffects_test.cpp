/*
 * Runs the sky passes on the fixture's test frame and compares what they record, as plain text,
 * with the expected passes. Each case first calls the effect while something it needs is missing
 * and expects an empty list, then supplies it and expects the work. The effect object is kept
 * across both calls, so it has to read its input when called, not when built.
 */
#include "techniques/vNESkyEffects.h"

#include "TechniqueTestTools.h"

using vNESkyEffectsTest = vTechniqueTest;

TEST_F(vNESkyEffectsTest, KeepsTheBackgroundForReflections) {
    constexpr auto location = vNEFrameTargets::ELocation::eIBLReflection;
    vNESkyEffects sky(m_Frame);
    sky._GenerateIBLReflexionMap(m_Support);
    EXPECT_EQ(TakeGroup().List(), "");

    m_Frame.m_Algo.RequiredMaps.set(vNERequiredMap::IBLReflexionMap);
    Acquire("Views", {.m_Depth = 2});
    m_Frame.m_Passes._SetMultiviewSliceCount(2);
    // A named variable keeps the scope alive to the end of the test; a temporary would already end
    // with this statement.
    const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO("Views", {}, 1);
    sky._GenerateIBLReflexionMap(m_Support);
    EXPECT_EQ(TakeGroup().List(),
              "Blit from Views.Slice_0 to IBLReflexionMap.Slice_0\n"
              "Blit from Views.Slice_1 to IBLReflexionMap.Slice_1\n");
    EXPECT_EQ(m_Frame.m_Targets.m_Outputs[location], "IBLReflexionMap");
    EXPECT_TRUE(m_Frame.m_FrameBuffers.m_Stack.HasColorBuffer(location));
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNESkyEffectsTest, ScattersLight) {
    KelRurInfiniteEnvironmentExtendedData& environment = m_Support.UseEnvironment();
    m_Frame.m_Algo.Media = m_Frame.m_Algo.GroundActivation = true;
    vNESkyEffects sky(m_Frame);
    sky._GenerateSkyScattering(m_Support);
    EXPECT_EQ(TakeGroup().List(), "");

    environment.m_SkyScattering.emplace();
    environment.m_Planes[0].m_Active = environment.m_Planes[0].m_Kind = 1;
    environment.m_ReferentialMode = 1;
    sky._GenerateSkyScattering(m_Support);
    const PassText::Group passes = TakeGroup();
    EXPECT_EQ(passes.List(),
              "Blit from BackBuffer to Tmp_ColorTexture_1\n"
              "Render2DQuad PostEffect_SkyScattering > BackBuffer\n");
    // Compared as one string, so an added option or another order of them fails here too.
    EXPECT_EQ(passes["PostEffect_SkyScattering"].m_Members["ShaderOptions"],
              "EARTH_REFERENTIAL_SYSTEM 1 GROUND_ACTIVATION 1 PROJECTION_CONIC 1 RAYTRACED_EARTH 1 "
              "UseFragmentStage 1 UseVertexStage 1");
    EXPECT_TRUE(IsBalanced());
}
