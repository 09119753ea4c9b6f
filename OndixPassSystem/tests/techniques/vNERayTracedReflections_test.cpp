/*
 * Checks the passes of the ray traced reflections and of the ray traced variant of screen space
 * reflections. The two techniques share m_Frame: the first declares the output texture and its
 * name, and the second traces into it, filters it and draws it over the picture. Flags in m_RTX
 * select the passes, so tests call several methods in frame order and see which of them add
 * something. The last test covers composing the host's own ray tracer output, which depends on
 * other settings.
 */
#include "techniques/vNERayTracedReflections.h"

#include "TechniqueTestTools.h"
#include "techniques/vNERayTracedSSR.h"

using ELocation = vNEFrameTargets::ELocation;

namespace {

class vNERayTracedReflectionsTest : public vTechniqueTest {
protected:
    // Supplies the surface data that the passes look up by location. Opaque and transparent
    // positions have different names, so a test can tell which of them a pass has read.
    vNERayTracedReflectionsTest() {
        vNEFrameTargets& targets = m_Frame.m_Targets;
        targets.m_SceneDepth = targets.m_SceneDepthMSAA =
            Acquire("Depth", {.m_Format = vTextureFormat::D24_S8});
        targets.m_Outputs[ELocation::eNormal] = Acquire("Normal");
        targets.m_Outputs[ELocation::eF0Roughness] = Acquire("F0");
        targets.m_Outputs[ELocation::eIBLReflection] = Acquire("IBL");
        targets.m_Outputs[ELocation::eMotionVector] = Acquire("Motion");
        targets.m_Outputs[ELocation::eWorldPosition] = Acquire("Positions");
        targets.m_Outputs[ELocation::eWorldPositionTransparent] = Acquire("PositionsTransparent");
        targets.m_AccelerationStructure = "AO_BVH";
    }

    vNERayTracedReflections m_Reflections{m_Frame};
    vNERayTracedSSR m_SSR{m_Frame};
};

}  // namespace

// The methods are called directly, without looking at the flags first, so each has to check for
// itself whether it is switched on.
TEST_F(vNERayTracedReflectionsTest, AddNothingWhenOff) {
    m_Reflections._DeclareReflectionsOutput(m_Support);
    m_Reflections._GenerateRTReflectionsRaygen(m_Support, false);
    m_Reflections._DrawRayTracerOutput(m_Support, false);
    m_SSR._GenerateRTXSSR(m_Support, false);
    m_SSR._GenerateRTSSRRaygen(m_Support, true);
    m_SSR._GenerateSSRRTDraw("Normal", true);
    EXPECT_EQ(TakeSound().List(), "");
}

TEST_F(vNERayTracedReflectionsTest, TraceIntoTheirOutput) {
    m_Frame.m_RTX.m_Reflections = true;
    m_Frame.m_Algo.MSAASamples = 2;
    m_Frame.m_Targets.m_MSAASuffix = "_MSAAx2";
    // The declaration comes first because it creates the output, with the current suffix in its
    // name, that the rays write to.
    m_Reflections._DeclareReflectionsOutput(m_Support);
    m_Reflections._GenerateRTReflectionsRaygen(m_Support, true);
    const PassText::Group passes = TakeSound();
    const PassText::Pass& rays = passes["PostEffect_Reflections_Raygen"];
    EXPECT_EQ(rays.m_Members["RaytraceOutput"], "ReflectionsOutput_MSAAx2");
    EXPECT_EQ(rays.m_Members["AS"], "AO_BVH");
    EXPECT_EQ(rays.m_Parameters["positionNormals"], "Positions");
    EXPECT_EQ(rays.m_Parameters["aoRadius"], "5000");
    // IS_MSAA holds the sample count, 2, and SO_REFLECTIONS is 1; joined they read 21.
    EXPECT_EQ(rays.m_Options["IS_MSAA"] + rays.m_Options["SO_REFLECTIONS"], "21");
}

TEST_F(vNERayTracedReflectionsTest, ReplaceTheMarchThroughThePicture) {
    m_Frame.m_RTX.m_ScreenSpaceReflections = true;
    m_Reflections._DeclareReflectionsOutput(m_Support);
    // Adds no pass of its own here, since only the screen space flag is on. The list below has no
    // PostEffect_Reflections_Raygen.
    m_Reflections._GenerateRTReflectionsRaygen(m_Support, false);
    m_SSR._GenerateRTXSSR(m_Support, false);
    const PassText::Group passes = TakeSound();
    std::string list;
    for (const PassText::Pass& pass : passes.m_Passes) {
        // Clears are left out so that the list shows only the order of the real work.
        if (pass.m_Members["Action"] != "ClearQuad" && pass.m_Members["Action"] != "Clear") {
            list += pass.m_Name + "\n";
        }
    }
    // The order follows the data. The rays read the reflection vectors, the temporal filter reads
    // the traced output, and its result is copied to PreviousFrame before the final draw. The
    // barriers stand between a pass that writes and the one that reads.
    EXPECT_EQ(list,
              "PostEffect_SSR_ComputeReflVect\n"
              "Texture Barrier(Compute reflection vect)\n"
              "Barrier: PostEffect_SSR_ComputeReflVect\n"
              "PostEffect_RTSSR_Raygen\n"
              "PostEffect_SSR_TemporalFiltering\n"
              "Copy from temporalOutput to PreviousFrame\n"
              "Texture Barrier(RTX-SSR temporal)\n"
              "Blit from BackBuffer to Tmp_ColorTexture_1\n"
              "PostEffect_SSR_RTDraw\n");
    const PassText::Pass& vectors = passes["PostEffect_SSR_ComputeReflVect"];
    EXPECT_EQ(vectors.m_Parameters["u_MaxRoughness"], "0.6");
    EXPECT_EQ(vectors.m_Options["SO_BRDF_BIAS"], "");
    EXPECT_EQ(passes["PostEffect_RTSSR_Raygen"].m_Parameters["reflVectData"], "ReflVectMap");
    EXPECT_EQ(passes["PostEffect_SSR_TemporalFiltering"].m_Parameters["CurrentFrame"], "ReflectionsOutput");
    // The second argument turns the BRDF bias on; the run before, with false, left the option out.
    m_SSR._GenerateRTXSSR(m_Support, true);
    EXPECT_EQ(TakeSound()["PostEffect_SSR_ComputeReflVect"].m_Options["SO_BRDF_BIAS"], "1");
}

TEST_F(vNERayTracedReflectionsTest, ReachTransparentSurfacesAlone) {
    m_Frame.m_RTX.m_TransparentScreenSpaceReflections = true;
    m_Frame.m_Targets.m_MSAASuffix = "_MSAAx4";
    // The opaque chain stays off, because only the flag for transparent surfaces is set.
    m_SSR._GenerateRTXSSR(m_Support, false);
    m_SSR._GenerateRTSSRRaygen(m_Support, true);
    m_SSR._GenerateSSRRTDraw(m_Frame.m_Targets.m_Reflections.m_TransparentOutput, true);
    const PassText::Group passes = TakeSound();
    // Three passes can't hold the opaque chain, which takes at least nine in the test above.
    EXPECT_EQ(passes.m_Passes.size(), 3u);
    const PassText::Pass& rays = passes["PostEffect_RTSSR_Raygen"];
    EXPECT_EQ(rays.m_Members["RaytraceOutput"], "ReflectionsOutputTransp_MSAAx4");
    // The argument true makes the rays start from the transparent positions instead of the opaque
    // ones.
    EXPECT_EQ(rays.m_Parameters["positionNormals"], "PositionsTransparent");
    EXPECT_EQ(passes["PostEffect_SSR_RTDraw"].m_Parameters["ReflRadianceMap"],
              "ReflectionsOutputTransp_MSAAx4");
}

TEST_F(vNERayTracedReflectionsTest, ComposeTheHostsRayTracerPerEye) {
    m_Frame.m_Algo.RayTracing = true;
    m_Reflections._DrawRayTracerOutput(m_Support, false);
    // The frame's flag isn't enough; the host has to ask for dynamic composition as well.
    EXPECT_EQ(TakeSound().List(), "");
    m_Support.m_Host.m_RayTracingProperties.m_DynamicComposition = 1;
    struct {
        vNEFrameState::EEye m_Eye;
        std::string m_Color;
    } static const s_Cases[] = {{vNEFrameState::eLeft, "RayTracing_DynamicColorMap_Left"},
                                {vNEFrameState::eRight, "RayTracing_DynamicColorMap_Right"}};
    // Each eye has a colour map of its own, so that the second eye doesn't overwrite the first.
    // Called with true, the method saves the picture into that map; called with false, it composes
    // from it.
    for (const auto& [eye, color] : s_Cases) {
        m_Frame.m_State.m_Eye = eye;
        m_Reflections._DrawRayTracerOutput(m_Support, true);
        EXPECT_EQ(TakeSound().List(), "Blit from BackBuffer to " + color + "\n");
        m_Reflections._DrawRayTracerOutput(m_Support, false);
        EXPECT_EQ(TakeSound()["PostEffect_RayTracer_DrawMap"].m_Parameters["s_SourceTex_Dynamic"], color);
    }
}
