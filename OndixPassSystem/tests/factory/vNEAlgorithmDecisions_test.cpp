/*
 * Checks how the host's settings, quality data, environment and hardware capabilities become the
 * algorithm properties of a frame. A test changes these inputs, runs the decisions and compares
 * what they left in m_Frame.m_Algo, m_Frame.m_Targets and the reports. The frame, the support and
 * the capabilities manager keep their state within a test, so a later check builds on the inputs
 * set before it.
 */
#include "factory/vNEAlgorithmDecisions.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Bedrock/KelSystem.h>
#include <TestSupport.h>

#include "../generation/FrameTestTools.h"
#include "viewdata/vNEShadows.h"

using vMap = vNERequiredMap;

namespace {

class vNEAlgorithmDecisionsTest : public vNEFrameTest {
protected:
    vNEAlgorithmDecisionsTest() { vCapabilitiesManager::CreateInstance(); }

    // Returns the frame's own m_Algo and not a copy, so a reference taken from one call shows the
    // results of later calls too. The tests rely on this when they call Compute again and go on
    // reading algo.
    const vNEAlgoProperties& Compute(bool dynamic = false) {
        vNEAlgorithmDecisions(m_Frame)._ComputeAlgoProperties(m_Support, dynamic);
        return m_Frame.m_Algo;
    }

    TestSupport m_Support;
    // Refers into m_Support and so has to be declared after it, because members are initialized in
    // the order of their declaration.
    RurQualityData& m_Quality = m_Support.m_Host.m_StaticQuality;
};

}  // namespace

TEST_F(vNEAlgorithmDecisionsTest, KeepsABareSupportSimple) {
    const vNEAlgoProperties& algo = Compute();
    // Compares the whole set, so a map that some other decision adds by default fails here as well
    // as a missing one.
    EXPECT_EQ(algo.RequiredMaps, vNERequiredMaps().set(vMap::ZMap).set(vMap::ZMapAccess));
    EXPECT_EQ(algo.RasterMode, 2u);
    EXPECT_TRUE(algo.Lighting && algo.Background && algo.GroundActivation);
    EXPECT_FALSE(algo.ColorProcessing || algo.ShadowMaps || algo.GroundMirror || algo.ResolutionDiffers);
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEAlgorithmDecisionsTest, NumbersStereoModes) {
    struct {
        // Host numbers and engine numbers differ: 1 and 2 both become 1, 11 becomes 6 and 1002
        // becomes 9. The depth is not saved for 13 and 1002.
        int m_Host;
        uint32_t m_Engine;
        bool m_SaveZ;
    } static constexpr s_Cases[] = {{1, 1, true},  {2, 1, true},     {11, 6, true}, {13, 8, false},
                                    {14, 0, true}, {1002, 9, false}, {-1, 0, true}};
    for (const auto& test : s_Cases) {
        m_Support.m_Settings.m_StereoMode = test.m_Host;
        EXPECT_EQ(Compute().StereoMode, test.m_Engine) << test.m_Host;
        EXPECT_EQ(m_Frame.m_Algo.SaveZ, test.m_SaveZ) << test.m_Host;
    }
    // Seven modes leave two reports, as many as there are host modes that end up as 0 here, 14 and
    // -1.
    EXPECT_EQ(TakeReports().size(), 2u);
}

TEST_F(vNEAlgorithmDecisionsTest, LimitsSamples) {
    // A quality of 0 still means one sample, and 16 is cut to 8. With one sample the suffix stays
    // empty, so the targets keep their plain names.
    struct {
        uint32_t m_Quality;
        uint32_t m_Samples;
        const char* m_Suffix;
    } static constexpr s_Cases[] = {{0, 1, ""}, {4, 4, "_MSAAx4"}, {16, 8, "_MSAAx8"}};
    for (const auto& test : s_Cases) {
        m_Quality.m_MSAASampleCount = test.m_Quality;
        EXPECT_EQ(Compute().MSAASamples, test.m_Samples);
        EXPECT_EQ(m_Frame.m_Targets.m_MSAASuffix, test.m_Suffix);
    }
    // The quality still asks for 16 samples from the last case, yet a dynamic picture gets one.
    EXPECT_EQ(Compute(true).MSAASamples, 1u);
    // The host can force one sample for the still picture too, against the same quality of 16.
    m_Support.m_Host.m_Algos[KelRurAlgo::eOneSample] = 1;
    EXPECT_EQ(Compute().MSAASamples, 1u);
}

TEST_F(vNEAlgorithmDecisionsTest, LeavesSmoothingToDLSSWhereThereIsOne) {
    m_Quality.m_MSAASampleCount = 4;
    m_Quality.m_PostAntiAliasingMode = 1;
    m_Settings.m_ViewportSize = m_Settings.m_RenderResolution = {1280, 720};
    m_Support.m_Host.m_Downsampling.m_Mode = RurDownsamplingInfo::eDLSS;
    const vNEAlgoProperties& algo = Compute();
    EXPECT_EQ(algo.MSAASamples, 4u);
    // The host asks for DLSS but the capability is not there yet, so the mode falls back to none
    // and the four samples stay.
    EXPECT_EQ(algo.DownsamplingMode, RurDownsamplingInfo::eNone);
    EXPECT_FALSE(algo.ResolutionDiffers);

    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(vCapabilitiesManager::eDLSSAlgorithm, true);
    // The result is read through algo, which refers to the properties that this call fills again.
    Compute();
    EXPECT_EQ(algo.MSAASamples, 1u);
    EXPECT_EQ(algo.PostAAMode, 0u);
    EXPECT_TRUE(algo.RequiredMaps[vMap::MotionVectorMap]);
    // The two suffixes are joined, so this also proves that the MSAA suffix is empty. The
    // resolution suffix appears although the render resolution equals the viewport.
    EXPECT_EQ(m_Frame.m_Targets.m_MSAASuffix + m_Frame.m_Targets.m_ResolutionSuffix, "_Res-1280x720");
}

TEST_F(vNEAlgorithmDecisionsTest, BlursMotionWhenTheShutterIsSlow) {
    Kel3DViewpoint viewpoint;
    viewpoint.SetMain3DViewpoint(1);
    m_Support.AddViewpoint(&viewpoint);
    // The limit lies between 0.0055 and 0.0061. The first entry names the pair type, from which
    // the type of the other entries follows.
    for (const auto& [speed, blurs] : {std::pair{0.005f, false}, {0.0055f, false}, {0.0061f, true}}) {
        viewpoint.SetShutterSpeed(speed);
        EXPECT_EQ(Compute().MotionBlur, blurs) << speed;
    }
    // The viewpoint is a local variable and is destroyed before the fixture's support, which must
    // not keep it any longer.
    m_Support.RemoveViewpoint(&viewpoint);
}

TEST_F(vNEAlgorithmDecisionsTest, FollowsTheEnvironment) {
    auto& environment = m_Support.UseEnvironment();
    environment.m_HDRMode = 3;
    EXPECT_EQ(Compute().HDRMode, 2u);
    environment.m_HDRMode = 0;
    // With the environment's HDR mode back at 0, the host's HDR output alone is enough for mode 1.
    m_Support.m_Host.m_Algos[KelRurAlgo::eHDROutput] = 1;
    EXPECT_EQ(Compute().HDRMode, 1u);

    environment.m_GlobalLighting.m_SSR.emplace(
        KelRurSSRData{.m_Enable = 1, .m_Objects = 1, .m_Ground = 1, .m_Temporal = true});
    // The environment's wish for reflections is not enough, the quality has to raise the level for
    // objects as well.
    EXPECT_FALSE(Compute().SSR);
    m_Quality.m_ObjectReflectionLevel = 2;
    const vNEAlgoProperties& algo = Compute();
    EXPECT_TRUE(algo.SSR && algo.SSROnObjects && algo.SSRTemporal);
    // The environment asks for the ground too, but the level raised above is the one for objects.
    EXPECT_FALSE(algo.SSROnGround);
    for (const auto map : {vMap::MotionVectorMap, vMap::IBLReflexionMap, vMap::F0RoughnessMap,
                           vMap::NormalMapHDR, vMap::NormalMap}) {
        EXPECT_TRUE(algo.RequiredMaps[map]) << map;
    }
}

TEST_F(vNEAlgorithmDecisionsTest, GivesShadowsToTheSceneAndTheGround) {
    vNEShadows shadows;
    shadows.m_MainViewLightCount = 1;
    shadows.m_ShadowMapSize = 4096;
    m_Frame.m_Shadows = &shadows;
    m_Support.UseEnvironment().m_SunShadowMode = 1;
    m_Quality.m_GroundShadowsAllowed = 1;
    m_Quality.m_ShadowFlag = 1;
    // The smaller of the two sizes wins: the shadows come with 4096, the quality allows 1024, and
    // the result is 1024.
    m_Quality.m_MaxShadowMapSize = 1024;
    const vNEAlgoProperties& algo = Compute();
    // The ground has its own permission. It gets shadows here while the scene still waits for
    // m_ShadowMapsAllowed.
    EXPECT_FALSE(algo.ShadowMaps);
    EXPECT_EQ(algo.GroundShadowMode, 1u);
    EXPECT_EQ(algo.ShadowMapSize, 1024u);
    EXPECT_EQ(m_Frame.m_Quality.m_ShadowFlag, 0);
    m_Quality.m_ShadowMapsAllowed = 1;
    EXPECT_TRUE(Compute().ShadowMaps);
    // Without this capability both kinds of shadows go, whatever the quality allows.
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(0, false);
    EXPECT_FALSE(Compute().ShadowMaps);
    EXPECT_EQ(algo.GroundShadowMode, 0u);
}

TEST_F(vNEAlgorithmDecisionsTest, HandsTheSceneToTheRayTracer) {
    m_Settings.m_RTXStatic.m_Reflections = m_Settings.m_RTXStatic.m_SpecularShadows = true;
    // Ambient occlusion is asked for and allowed, so its absence below comes from the ray tracer
    // and not from a missing setting.
    m_Support.UseEnvironment().m_GlobalLighting.m_SSAO.emplace();
    m_Quality.m_AOAllowed = 1;
    m_Support.m_Host.m_RayTracing = true;
    KelRurRayTracingProperties& properties = m_Support.m_Host.m_RayTracingProperties;
    properties.m_Mode = 2;
    // Has no effect on a still picture: the first check below expects raster mode 0 in spite of
    // it. It counts once Compute gets true.
    properties.m_Dynamic.m_Raster = 1;
    const vNEAlgoProperties& algo = Compute();
    EXPECT_EQ(algo.RasterMode, 0u);
    EXPECT_FALSE(algo.SSAO || algo.GroundActivation || algo.Background || algo.RayTracedEffects);
    EXPECT_TRUE(m_Frame.m_RTX.m_SpecularShadows);
    properties.m_Mode = 1;
    // Raster mode 1 lies between 0, where ground and background are left out, and the full drawing
    // of 2. It comes with a depth prepass.
    EXPECT_EQ(Compute().RasterMode, 1u);
    EXPECT_TRUE(algo.ZPrepass);
    // While the picture moves, the scene may be drawn as without it.
    EXPECT_EQ(Compute(true).RasterMode, 2u);
    EXPECT_TRUE(algo.RayTracing && algo.Background);
}

TEST_F(vNEAlgorithmDecisionsTest, HighlightsWhatTheSupportAllows) {
    KelRurHighlightRenderingData& highlight = m_Support.m_Host.m_HighlightRendering[0];
    highlight.m_PoliteOn = 1;
    m_Support.m_Host.m_HighlightRendering[1].m_OutlineOn = 1;
    const vNEAlgoProperties& algo = Compute();
    EXPECT_TRUE(algo.Highlight && algo.PreHighlight && algo.RequiredMaps[vMap::ZMapWithTransparency]);

    // Only what is drawn asks for the depth of transparent elements.
    m_Support.m_Host.m_Algos[KelRurAlgo::eNoHighlight] = 1;
    Compute();
    EXPECT_FALSE(algo.Highlight || algo.RequiredMaps[vMap::ZMapWithTransparency]);
    EXPECT_TRUE(algo.PreHighlight);
}

TEST_F(vNEAlgorithmDecisionsTest, DoesWithoutWhatTheHardwareLacks) {
    m_Settings.m_DecalEnabled = true;
    m_Quality.m_MulticolorCapping = m_Quality.m_OcclusionCulling = 1;
    m_Support.m_Settings.m_TransparencyMode = 4;
    m_Support.m_Host.m_SinglePassStereoRequest = 1;
    // Stays on in both rounds, so the change of TransparentDepthTarget below comes from the
    // capabilities that the loop switches.
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(vCapabilitiesManager::eTransparentDepth, true);
    for (const bool isSupported : {true, false}) {
        // The five capabilities change together, so a failure does not tell which of them a
        // decision depends on.
        for (const uint32_t algorithm : {3u, 4u, 5u, 6u, 8u}) {
            vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(algorithm, isSupported);
        }
        const vNEAlgoProperties& algo = Compute();
        EXPECT_EQ(algo.TransparencyMode, isSupported ? 4u : 2u);
        EXPECT_EQ(algo.Decals, isSupported);
        EXPECT_EQ(algo.MultiColorCapping, isSupported);
        EXPECT_EQ(algo.MultiColorCappingQuality, isSupported);
        EXPECT_EQ(algo.OcclusionCulling, isSupported);
        // One pass for both eyes has no room for a second depth.
        EXPECT_EQ(algo.TransparentDepthTarget, !isSupported);
    }
}

TEST_F(vNEAlgorithmDecisionsTest, EndsTestRunsThatNeedMissingHardware) {
    m_Settings.m_RTXStatic.m_AmbientOcclusion = true;
    Compute();
    EXPECT_EQ(m_Frame.m_Targets.m_AccelerationStructure, "");
    KelRurBaseEnv::s_Settings.m_QTS = true;
    // Turns the end of the process into an exception that the test can catch, otherwise the whole
    // test run would end here.
    KelSetExitHandler([](int code) { throw code; });
    EXPECT_THROW(Compute(), int);
    // The settings are unchanged and m_QTS is still on, so the capability alone makes the
    // difference between ending and a named structure.
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(9, true);
    Compute();
    EXPECT_EQ(m_Frame.m_Targets.m_AccelerationStructure, "AO_BVH");
}

TEST_F(vNEAlgorithmDecisionsTest, AddsTheMapsOfTheHostsEffects) {
    m_Frame.m_CustomEffectMaps.set(vMap::NormalMapHDR);
    m_Frame.m_CustomPassMaps.set(vMap::ZMapWithTransparency);
    // The map asked for by the custom effect does not bring NormalMap while EnvironmentEffect is
    // off. The map of the custom pass counts regardless.
    EXPECT_FALSE(Compute().RequiredMaps[vMap::NormalMap]);
    EXPECT_TRUE(m_Frame.m_Algo.RequiredMaps[vMap::ZMapWithTransparency]);
    m_Frame.m_Algo.EnvironmentEffect = true;
    m_Frame.m_Targets.m_ZMapCopy = "Old";
    // Runs just the step for the maps, because the flag and the old name above were set by hand.
    // The step also has to clear a name left from an earlier frame.
    vNEAlgorithmDecisions(m_Frame)._ComputeRequiredMaps();
    EXPECT_TRUE(m_Frame.m_Algo.RequiredMaps[vMap::NormalMap]);
    EXPECT_EQ(m_Frame.m_Targets.m_ZMapCopy, "");
}
