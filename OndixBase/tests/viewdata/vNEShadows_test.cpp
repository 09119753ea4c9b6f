/*
 * Builds a support with one main viewpoint and an environment, adds lights, and checks the list of
 * shadow-casting lights that Update derives from them. Update gathers host lights from the light
 * source manager and suns from the environment, sorts them and gives each a range of shadow map
 * layers. It returns whether the result changed. Added or removed lights are picked up only after
 * Invalidate, whereas changed settings are seen without it once there are lights.
 */
#include "viewdata/vNEShadows.h"

#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <gtest/gtest.h>

namespace {

class vNEShadowsTest : public testing::Test {
protected:
    // Allows shadow maps and ground shadows and limits maps to 2048, so a test has to add only the
    // lights it is about.
    vNEShadowsTest() {
        m_Viewpoint->SetMain3DViewpoint(1);
        m_Support.AddViewpoint(m_Viewpoint.Get());
        l_KelSupportSettings& settings = Settings();
        settings.m_ViewerType = eKelViewerEnvironment;
        settings.m_Environment = &m_Environment;
        settings.m_StaticQuality.m_ShadowMapsAllowed = 1;
        settings.m_StaticQuality.m_GroundShadowsAllowed = 1;
        settings.m_StaticQuality.m_MaxShadowMapSize = 2048;
        settings.m_Shadows.m_CascadeCount = 3;
        Environment().m_Flags = KelRurInfiniteEnvironmentExtendedData::eSunShadow;
        Environment().m_SecondSunShadow = 1;
        Environment().m_SunShadowMode = 2;
    }

    l_KelSupportSettings& Settings() { return m_Support.GetLetter()->m_Settings; }
    KelRurInfiniteEnvironmentExtendedData& Environment() { return *m_Environment.m_Data; }

    void AddHostLight(uint32_t type, float cutOff, float directionZ = -1) {
        const KelReference light = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
        light->m_Type = type;
        light->m_Shadow = true;
        light->m_SpotCutOff = cutOff;
        // The length is the caller's: with other values than 1 or -1 the direction isn't
        // normalised, which the fading test uses to set a cosine.
        light->m_Direction = {0, 0, directionZ};
        m_Manager.AddLight(light.Get());
    }
    // Returns a reference into the list of lights. Change it before the next sun is added, as a
    // growing list may move its elements.
    KelRurLightEnvExtendedData& AddSun() {
        KelRurLightEnvExtendedData& sun = Environment().m_Lights.emplace_back();
        sun.m_Shadow = 1;
        sun.m_ShadowTarget = 2;
        sun.m_CascadedShadowMap = true;
        sun.m_ShadowMapSize = 4096;
        sun.m_ShadowIntensity = 255;
        sun.m_GroundBlurSize = 512;
        sun.m_Direction = {0, 0, -1};
        return sun;
    }

    KelRurInfiniteEnvironment m_Environment;
    KelRurLightSourceManager m_Manager;
    KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    KelSupport m_Support{100, 100, nullptr};
    vNEShadows m_Shadows;
};

TEST_F(vNEShadowsTest, SortsTheLightsAndLaysOutTheirLayers) {
    AddHostLight(Kel3DLightSourceRep::eSpot, 180);
    // One degree decides the kind: with a cut-off of 180 a spot shines everywhere and counts as
    // omni, with 179 it stays a spot.
    AddHostLight(Kel3DLightSourceRep::eSpot, 179);
    AddHostLight(Kel3DLightSourceRep::eArea, 0);
    AddHostLight(Kel3DLightSourceRep::eProfile, 0);
    AddSun();
    AddSun().m_ShadowTarget = 7;
    // A sun with target 0 casts no shadow anywhere and is left out.
    AddSun().m_ShadowTarget = 0;
    EXPECT_TRUE(m_Shadows.Update(m_Support, m_Viewpoint.Get()));

    // Lights of the main view come first, then those for the ground alone, and omni lights last.
    // The cascaded sun takes layers 0 to 2, the spot 3, the second sun 4 and the omni light one
    // layer for each of six directions, 5 to 10.
    const struct {
        uint32_t m_Kind;
        uint32_t m_MainView;
        uint32_t m_FirstLayer;
    } expected[] = {{vNEShadowLight::eDirectional, 1, 0},
                    {vNEShadowLight::eSpot, 1, 3},
                    {vNEShadowLight::eDirectional, 0, 4},
                    {vNEShadowLight::eOmni, 1, 5}};
    ASSERT_EQ(m_Shadows.m_Lights.size(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i) {
        const vNEShadowLight& light = m_Shadows.m_Lights[i];
        EXPECT_EQ(light.m_Kind, expected[i].m_Kind) << i;
        EXPECT_EQ(light.m_MainView, expected[i].m_MainView) << i;
        EXPECT_EQ(light.m_FirstLayer, expected[i].m_FirstLayer) << i;
        // The four lights that remain share the full intensity.
        EXPECT_EQ(light.m_Intensity, 0.25f) << i;
    }
    // 512 of the 1024 texels of a ground shadow map.
    EXPECT_EQ(m_Shadows.m_Lights[0].m_GroundBlurRatio, 0.5f);
    EXPECT_EQ(m_Shadows.m_TotalLayerCount, 11u);
    EXPECT_EQ(m_Shadows.m_NonPointLayerCount, 5u);
    EXPECT_EQ(m_Shadows.m_CascadedLightIndex, 0);
    EXPECT_EQ(m_Shadows.m_MainViewLightCount, 3u);
    EXPECT_EQ(m_Shadows.m_GroundPointLightCount, 1u);
    EXPECT_EQ(m_Shadows.m_SkippedPointLightCount, 1u);
    // The sun asks for 4096 but gets no more than the quality allows.
    EXPECT_EQ(m_Shadows.m_ShadowMapSize, 2048u);
    EXPECT_EQ(m_Shadows.m_GroundShadowMapSize, 1024u);
}

// A window may have several main views.
TEST_F(vNEShadowsTest, CollectsTheLightsOfItsView) {
    const auto other = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    const auto lamp = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
    lamp->m_Shadow = true;
    // Tied to the other viewpoint, so the first Update finds nothing to collect.
    m_Manager.AddLight(lamp.Get(), nullptr, other.Get());
    EXPECT_FALSE(m_Shadows.Update(m_Support, m_Viewpoint.Get()));
    m_Shadows.Invalidate();
    EXPECT_TRUE(m_Shadows.Update(m_Support, other.Get()));
}

TEST_F(vNEShadowsTest, CollectsOnlyWhenAsked) {
    Settings().m_Shadows.m_Technique = 2;
    EXPECT_FALSE(m_Shadows.Update(m_Support, m_Viewpoint.Get()));
    // Without lights the new settings aren't taken over; the technique is still the default.
    EXPECT_EQ(m_Shadows.m_Settings.m_Technique, 1u);
    AddSun();
    // The sun is there, but nothing has told the shadows to collect again.
    EXPECT_FALSE(m_Shadows.Update(m_Support, m_Viewpoint.Get()));
    EXPECT_EQ(m_Shadows.m_Settings.m_Technique, 1u);
    m_Shadows.Invalidate();
    EXPECT_TRUE(m_Shadows.Update(m_Support, m_Viewpoint.Get()));
    EXPECT_EQ(m_Shadows.m_Settings.m_Technique, 2u);
    m_Shadows.Invalidate();
    // Collected again with the same outcome, so nothing has changed.
    EXPECT_FALSE(m_Shadows.Update(m_Support, m_Viewpoint.Get()));
    Settings().m_Shadows.m_CascadeCount = 4;
    // A new cascade count alters the layers and is noticed without Invalidate.
    EXPECT_TRUE(m_Shadows.Update(m_Support, m_Viewpoint.Get()));
}

TEST_F(vNEShadowsTest, KeepsEightLights) {
    for (int i = 0; i < 9; ++i) {
        // The omni light is added first, yet it is the one dropped, since omni lights are sorted
        // last and the list ends at eight.
        AddHostLight(i == 0 ? Kel3DLightSourceRep::eSpot : Kel3DLightSourceRep::eDirectional, 180);
    }
    m_Shadows.Update(m_Support, m_Viewpoint.Get());
    EXPECT_EQ(m_Shadows.m_Lights.size(), 8u);
    EXPECT_EQ(m_Shadows.m_PointLightCount, 0u);
}

TEST_F(vNEShadowsTest, FadesLightsThatDontShineFromTheSun) {
    // Cosine between the sun's direction and the way back to the light.
    const std::pair<float, float> cases[] = {{0.5f, 0.0f}, {-0.02f, 0.0f}, {-0.03f, 0.5f}, {-0.05f, 1.0f}};
    for (const auto& [cosine, expected] : cases) {
        // Leaves exactly one light, whose share would be 1, so the intensity read below is the
        // fading alone.
        m_Manager.RemoveAllLights();
        AddHostLight(Kel3DLightSourceRep::eDirectional, 0, -cosine);
        m_Shadows.Invalidate();
        m_Shadows.Update(m_Support, m_Viewpoint.Get());
        // A light faded to 0 stays in the list.
        ASSERT_EQ(m_Shadows.m_Lights.size(), 1u);
        EXPECT_NEAR(m_Shadows.m_Lights[0].m_Intensity, expected, 1e-5f) << cosine;
    }
}

TEST_F(vNEShadowsTest, LeavesOutLightsInDualQuality) {
    RurQualityData& quality = Settings().m_StaticQuality;
    quality.m_AOAllowed = 1;
    quality.m_AOMode = 3;
    Settings().m_DynamicQuality = quality;
    AddSun();
    AddSun().m_DualQuality = 1;
    m_Shadows.Update(m_Support, m_Viewpoint.Get());
    ASSERT_EQ(m_Shadows.m_Lights.size(), 1u);
    // The sun left out still counts in the sharing, so the other one gets a half and not the
    // whole.
    EXPECT_EQ(m_Shadows.m_Lights[0].m_Intensity, 0.5f);
}

}  // namespace
