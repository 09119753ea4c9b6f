/*
 * Feeds a light system with light sources, scene lights and a sun, and reads back the render data
 * of a frame. Light sources enter through the manager or the scene, Update turns them into the
 * lists of m_Data, and with shadows it goes on to select the shadow passes. Both m_Data and
 * m_Lights last from one Update to the next within a test, so many expectations concern what a
 * later frame keeps, drops or draws again. Some tests call the static conversion steps on a record
 * of their own instead.
 */
#include "environment/vNESceneLightSystem.h"

#include <Arbor/Kel3DLightSourceRep.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurLightEnvData.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelRurScene.h>
#include <Arbor/KelSceneGraph.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vCamera.h>
#include <gtest/gtest.h>

#include "environment/vNEAmbiance.h"
#include "model/vNEPassSwitches.h"
#include "model/vNEPassSystemUpdater.h"
#include "textures/vNETexture.h"
#include "viewdata/vNEShadows.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using RepRef = KelReference<Kel3DLightSourceRep>;

constexpr float kPI = ONK::vTConstants<float>::kPI;

// The shift stands in the last row, elements 12 to 14, so a point is multiplied as a row from the
// left: MoveBy(10, 0, 0) takes (1, 2, 3) to (11, 2, 3).
vNELightRecord::Matrix MoveBy(double x, double y, double z) {
    return {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1};
}

// Widens to double, so that arrays of any number type compare with Three. The comparison is exact,
// which suits the whole numbers used here.
template <typename T>
std::vector<double> ToList(const T (&values)[3]) {
    return {values, values + 3};
}

using Three = std::vector<double>;

// Holds everything one frame needs. Members are destroyed in reverse order, so m_Lights goes
// before the support, the scene and the graph that Update read from.
class SceneLightSystem : public testing::Test {
protected:
    SceneLightSystem() {
        m_Viewpoint->SetSceneGraph(&m_Graph);
        l_KelSupportSettings& settings = m_Support.GetLetter()->m_Settings;
        settings.m_StaticQuality.m_ShadowMapsAllowed = 1;
        settings.m_StaticQuality.m_GroundShadowsAllowed = 1;
        m_Support.GetLetter()->SetUpToDateFlag(l_KelSupport::eLights);
    }

    // The values are chosen to show what the conversion does: a direction of length 2 reveals
    // whether it is normalized, and a physical power of 7 cannot be mistaken for a multiple of pi.
    // Tests adjust the returned rep afterwards, which works as long as it happens before the
    // Update that first reads it. Without a matrix the light has no place of its own.
    RepRef AddRep(uint32_t type = Kel3DLightSourceRep::eDirectional,
                  const KelRurLightSourceManager::Matrix* matrix = nullptr) {
        const RepRef rep = RepRef::Adopt(new Kel3DLightSourceRep);
        rep->m_Type = type;
        rep->m_Diffuse = {1, 0.5f, 0.25f};
        rep->m_Position = {1, 2, 3};
        rep->m_Direction = {0, 0, -2};
        rep->m_PhysicalPower = 7;
        m_Manager.AddLight(rep.Get(), matrix);
        return rep;
    }
    // Attaches the scene to the graph on the first call, so tests that never ask for it run
    // without the fixture's scene.
    KelRurSceneImpl& GetScene() {
        m_Graph.m_Scene = &m_Scene;
        return *m_Scene.GetImpl();
    }
    // Plays one frame. The lights come first, because the shadow passes are selected from what
    // their update left in m_Data and in the shadows.
    void Update(vNEShadows* shadows = nullptr, vNEAmbiance* ambiance = nullptr) {
        m_Lights.Update(m_Data, m_Support, *m_Viewpoint.Get(), ambiance, *m_Camera, shadows);
        if (shadows != nullptr) {
            m_Lights.SelectShadowPasses(m_Data, m_Support, *m_Viewpoint.Get(), *shadows);
        }
    }
    // The first light of a support's shadows follows the rep.
    void CastShadow(vNEShadows& shadows, const RepRef& rep) {
        // The layer 5 is just a number to recognize later in m_ShadowLights. The count is kept by
        // hand and has to grow with the list.
        vNEShadowLight& light = shadows.m_Lights.emplace_back();
        light.m_HostLight = rep.Get();
        light.m_MainView = 1;
        light.m_FirstLayer = 5;
        ++shadows.m_MainViewLightCount;
    }
    // The filter names passes to skip, so a bit that is not set means that the pass is drawn.
    bool HasSceneShadows() const {
        return !m_Data.m_SkippedPasses[vNEPassFilter::GetFilter(vNEPassSwitches::eSceneShadows)];
    }

    KelSceneGraph m_Graph;
    KelRurScene m_Scene;
    KelRurLightSourceManager m_Manager;
    KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    KelSupport m_Support{100, 100, nullptr};
    ONK::vRefPtr<vCamera> m_Camera = vCamera::CreateInstance();
    vNEViewpointRenderData m_Data;
    vNESceneLightSystem m_Lights;
};

// A spot with a cut-off of 180 becomes a point light, while 90 keeps it a spot. Without m_Physical
// the power is 2 pi, or 1 for a point light; with it, the 7 of the rep is used, and a disk takes
// the 7 either way. The direction (0, 0, -2) is normalized and reversed to (0, 0, 1) for
// directional and spot lights, whereas area lights keep its sense and give (0, 0, -1).
TEST_F(SceneLightSystem, GivesLightSourcesTheirKindAndPower) {
    enum { kSpot = Kel3DLightSourceRep::eSpot, kArea = Kel3DLightSourceRep::eArea };
    const struct {
        uint32_t m_Type;
        bool m_Physical;
        float m_CutOff;
        uint32_t m_AreaType;
        uint32_t m_Kind;
        float m_Power;
        double m_DirectionZ;
    } cases[] = {
        {Kel3DLightSourceRep::eDirectional, false, 180, 0, vLight::eDirectional, 2 * kPI, 1},
        {Kel3DLightSourceRep::eDirectional, true, 180, 0, vLight::eDirectional, 7, 1},
        {kSpot, false, 90, 0, vLight::eSpot, 2 * kPI, 1},
        {kSpot, false, 180, 0, vLight::ePoint, 1, 1},
        {kSpot, true, 180, 0, vLight::ePoint, 7, 1},
        {kArea, false, 180, Kel3DLightSourceRep::eDisk, vLight::eArea, 7, -1},
        {kArea, false, 180, 9, vLight::ePoint, 0, -1},  // unknown: an unlit light
    };
    for (const auto& c : cases) {
        // The distance from the start of the table is the index of the case, which a failure then
        // prints. This needs c to be a reference, not a copy.
        SCOPED_TRACE(&c - cases);
        const RepRef rep = AddRep(c.m_Type);
        rep->m_Physical = c.m_Physical;
        rep->m_SpotCutOff = c.m_CutOff;
        rep->m_AreaType = c.m_AreaType;
        vNELightRecord record;
        record.SetRep(*rep);
        vNELightProfileMap profiles;
        vNESceneLightSystem::_ConvertLight(record, *m_Camera, profiles);
        const vLight& light = *record.m_Light;
        EXPECT_EQ(light.m_Kind, c.m_Kind);
        EXPECT_FLOAT_EQ(light.m_Power, c.m_Power);
        EXPECT_EQ(ToList(light.m_Position), Three({1, 2, 3}));
        EXPECT_EQ(ToList(light.m_Direction), Three({0, 0, c.m_DirectionZ}));
    }
}

// Goes from a light fixed in the world to one that follows the viewer, using the same record
// throughout, and ends with a light placed through the manager.
TEST_F(SceneLightSystem, PlacesLightsInTheWorldOrAtTheViewer) {
    const RepRef rep = AddRep();
    vNELightProfileMap profiles;
    vNELightRecord record;
    record.SetRep(*rep);
    record.SetMatrix(MoveBy(10, 0, 0));
    // This view shifts the world by -100 in y, so the viewer stands at y = 100. The first
    // conversion must ignore that, because the light belongs to the world: only the matrix counts,
    // and x becomes 1 + 10 = 11.
    m_Camera->SetViewMatrix(MoveBy(0, -100, 0));
    const auto convert = [&] { vNESceneLightSystem::_ConvertLight(record, *m_Camera, profiles); };
    convert();
    EXPECT_EQ(ToList(record.m_Light->m_Position), Three({11, 2, 3}));

    // The conversion has cleared the dirty flag, and setting an equal matrix must not raise it
    // again. A copy of the record starts out dirty all the same.
    record.SetMatrix(MoveBy(10, 0, 0));
    EXPECT_FALSE(record.m_IsDirty);
    EXPECT_TRUE(vNELightRecord(record).m_IsDirty);

    // Mode 0 ties the light to the viewer. Its position then goes through the inverse of the view,
    // which turns y = 2 into 102.
    rep->m_Mode = 0;
    record.ClearMatrix();
    convert();
    EXPECT_EQ(ToList(record.m_Light->m_Position), Three({1, 102, 3}));
    // Nothing marks the record as dirty here; a light of the viewer has to follow the camera
    // anyway.
    m_Camera->SetViewMatrix(MoveBy(0, -200, 0));
    convert();
    EXPECT_EQ(ToList(record.m_Light->m_Position), Three({1, 202, 3}));
    // All zero but for the last element, so the matrix cannot be inverted. The position of the rep
    // is then used as it is.
    m_Camera->m_View = vCamera::Matrix(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1);
    convert();
    EXPECT_EQ(ToList(record.m_Light->m_Position), Three({1, 2, 3})) << "a view without an inverse";

    // The same shift as MoveBy(10, 0, 0), this time handed to the manager. The first rep is
    // directional and does not show up among the point lights.
    const KelRurLightSourceManager::Matrix place = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 10, 0, 0, 1};
    AddRep(Kel3DLightSourceRep::eSpot, &place);
    Update();
    ASSERT_EQ(m_Data.m_PointLights.size(), 1);
    EXPECT_EQ(ToList(m_Data.m_PointLights[0]->m_Position), Three({11, 2, 3})) << "beside one without place";
}

TEST_F(SceneLightSystem, LeavesOutALightSourceThatDiedBeforeItsFirstFrame) {
    vNELightRecord record;
    // The only reference is a temporary, so the rep is gone when this statement ends. The record
    // has to notice that and yield no light instead of reading it.
    record.SetRep(*RepRef::Adopt(new Kel3DLightSourceRep));
    vNELightProfileMap profiles;
    vNESceneLightSystem::_ConvertLight(record, *m_Camera, profiles);
    EXPECT_FALSE(record.m_Light);
    EXPECT_FALSE(record.IsSunShadowCaster());
}

TEST_F(SceneLightSystem, FindsTheMainLight) {
    // Neither of these two can be the main light: the first moves with the viewer, the second is
    // not directional. The direction therefore stays zero.
    AddRep()->m_Mode = 0;
    AddRep(Kel3DLightSourceRep::eSpot);
    Update();
    EXPECT_EQ(m_Data.m_MainLightDirection, ONK::vTVec3<float>(0, 0, 0));

    // Two candidates follow, and the earlier one must win. Its direction (3, 0, 0) comes out as
    // (1, 0, 0), pointing the way the light travels.
    AddRep()->m_Direction = {3, 0, 0};
    AddRep();
    Update();
    EXPECT_EQ(m_Data.m_DirectionalLights.size(), 1) << "nobody told of the new lights";
    // Lights added to the manager are picked up only after this call; before it, the list still
    // holds the single directional light of the first frame.
    m_Lights.DirtifyAll();
    Update();
    EXPECT_EQ(m_Data.m_DirectionalLights.size(), 3);
    EXPECT_EQ(m_Data.m_PointLights.size(), 1);
    EXPECT_EQ(m_Data.m_MainLightDirection, ONK::vTVec3<float>(1, 0, 0));
    EXPECT_EQ(m_Data.m_MainLightColor, ONK::vTVec3<float>(1, 0.5f, 0.25f));
    EXPECT_FLOAT_EQ(m_Data.m_MainLightIntensity, 3 * kPI);
}

TEST_F(SceneLightSystem, TakesOverTheSun) {
    KelRurLightEnvExtendedData sun;
    // The direction is normalized to (0, 1, 0) but, unlike that of a directional light source, not
    // reversed.
    sun.m_Direction = {0, 2, 0};
    sun.m_Color = {255, 0, 51};
    sun.m_Intensity = 2;
    sun.m_IntensityFactor = 3;
    vNELightRecord record;
    // Either colour or shadow is enough to make a sun. With both off the function returns false.
    EXPECT_FALSE(vNESceneLightSystem::_BuildSunLight(record, sun)) << "neither colour nor shadow";
    sun.m_Shadow = 1;
    EXPECT_TRUE(vNESceneLightSystem::_BuildSunLight(record, sun));
    sun.m_ColorOn = 1;
    sun.m_CascadedShadowMap = true;
    EXPECT_TRUE(vNESceneLightSystem::_BuildSunLight(record, sun));
    const vLight& light = *record.m_Light;
    EXPECT_EQ(ToList(light.m_Direction), Three({0, 1, 0}));
    // Intensity times factor times pi: 2 * 3 * pi. The colour channels are divided by 255, so 51
    // becomes 0.2.
    EXPECT_FLOAT_EQ(light.m_Power, 6 * kPI);
    EXPECT_FLOAT_EQ(light.m_Color[2], 0.2f);
    EXPECT_EQ(light.m_CascadeCount, 2);

    // Cleared by hand, since no conversion runs in this test. Building from equal data must leave
    // the flag down, while the new type has to raise it and also rules the sun out as main light.
    record.m_IsDirty = false;
    vNESceneLightSystem::_BuildSunLight(record, sun);
    EXPECT_FALSE(record.m_IsDirty);
    sun.m_Type = 2;
    vNESceneLightSystem::_BuildSunLight(record, sun);
    EXPECT_TRUE(record.m_IsDirty);
    EXPECT_FALSE(record.IsMainLightCandidate());
}

TEST_F(SceneLightSystem, LetsTheSunOfTheEnvironmentReplaceThatOfTheScene) {
    // This is the light that the sun of the environment may push out. The spot beside it must stay
    // in both rounds.
    AddRep()->m_ApplicativeMode = 1;
    AddRep(Kel3DLightSourceRep::eSpot);
    KelRurInfiniteEnvironment environment;
    KelRurLightEnvExtendedData& sun = environment.m_Data->m_Lights.emplace_back();
    sun.m_Shadow = 1;
    sun.m_Direction = {0, 1, 0};
    m_Support.GetLetter()->m_Settings.m_Environment = &environment;
    vNEPassSystemUpdater updater;
    // The same light system goes through both rounds, so it has to react to the flag without being
    // told by DirtifyAll. Unreplaced, the scene's light and the sun make two directional lights;
    // replaced, only the sun is left.
    for (const bool isReplaced : {false, true}) {
        environment.m_Data->m_Flags = isReplaced * KelRurInfiniteEnvironmentExtendedData::eSunShadow;
        vNEAmbiance ambiance;
        // The ambiance has to be saved before Update, which reads it.
        ambiance.SaveSupportAmbiance(m_Support, nullptr, m_Data, updater, false);
        Update(nullptr, &ambiance);
        EXPECT_EQ(m_Data.m_DirectionalLights.size(), isReplaced ? 1 : 2);
        EXPECT_EQ(m_Data.m_PointLights.size(), 1);
        EXPECT_EQ(m_Data.m_HasGlobalAmbient, isReplaced);
        // The main light direction is the opposite of the sun's (0, 1, 0).
        EXPECT_EQ(m_Data.m_MainLightDirection, ONK::vTVec3<float>(0, -1, 0)) << "the environment comes first";
    }
}

TEST_F(SceneLightSystem, FollowsTheVisualizationScene) {
    KelRurSceneImpl& scene = GetScene();
    KelRurLightSettings settings;
    settings.m_State = 1;
    settings.m_Position = {1, 0, 0};
    scene.AddLight(1, settings);
    scene.AddActor(4).GetProperties().m_GeometryMode = 1;
    scene.AttachLight(1, KelRurSceneImpl::eActor, 4);
    Update();
    ASSERT_EQ(m_Data.m_PointLights.size(), 1);
    // Held on to, so that the light can still be examined while it is missing from the list.
    const ONK::vSmartPtr<vLight> light = m_Data.m_PointLights[0];
    EXPECT_EQ(ToList(light->m_Position), Three({1, 0, 0}));

    // Element 13 is the shift in y. The light is attached to this actor, so (1, 0, 0) moves to (1,
    // 8, 0), even though it is switched off in the same frame.
    scene.GetActorFromID(4)->m_GlobalTransform[13] = 8;
    settings.m_State = 0;
    scene.GetLightFromID(1)->SetSettings(settings);
    Update();
    EXPECT_TRUE(m_Data.m_PointLights.empty()) << "it is switched off";
    EXPECT_EQ(ToList(light->m_Position), Three({1, 8, 0}));
    settings.m_State = 1;
    scene.GetLightFromID(1)->SetSettings(settings);

    // Sight cross up is (1, 0, 0), so a light one step along x in front of this camera's frame
    // ends at (1, 0, 50): the camera's position plus that step.
    KelRurCamera& camera = scene.AddCamera(6);
    camera.m_Sight = {0, 1, 0};
    camera.m_Up = {0, 0, 1};
    camera.m_Position = {0, 0, 50};
    scene.AddLight(2, settings);
    scene.AttachLight(1, KelRurSceneImpl::eCamera, 6);
    // No camera 7 exists, so light 2 stays out of the list even once camera 6 is active.
    scene.AttachLight(2, KelRurSceneImpl::eCamera, 7);
    Update();
    EXPECT_TRUE(m_Data.m_PointLights.empty()) << "another camera is active, the other one unknown";
    scene.SetActiveCamera(6);
    Update();
    ASSERT_EQ(m_Data.m_PointLights.size(), 1);
    EXPECT_EQ(ToList(light->m_Position), Three({1, 0, 50}));

    // Detached, the light falls back to its own position, without a trace of actor or camera.
    scene.AttachLight(1, KelRurSceneImpl::eNone);
    scene.RemoveLight(2);
    Update();
    EXPECT_EQ(m_Data.m_PointLights.size(), 1);
    EXPECT_EQ(ToList(light->m_Position), Three({1, 0, 0}));
    scene.Clear();
    Update();
    EXPECT_TRUE(m_Data.m_PointLights.empty());
}

TEST_F(SceneLightSystem, OutlivesTheVisualizationScene) {
    // Owned by the test instead of the fixture, so that it can end between two frames.
    auto scene = std::make_unique<KelRurScene>();
    KelRurLightSettings settings;
    settings.m_State = 1;
    scene->GetImpl()->AddLight(1, settings);
    m_Graph.m_Scene = scene.get();
    Update();
    scene.reset();
    // The graph holds a plain pointer, which must be cleared before the next Update looks at it.
    // That update leaves the light of the last frame in the list.
    m_Graph.m_Scene = nullptr;
    Update();
    EXPECT_EQ(m_Data.m_PointLights.size(), 1);
}

TEST_F(SceneLightSystem, GivesProfileLightsTheirSliceInTheSameFrame) {
    KelRurLightSettings settings;
    settings.m_State = 1;
    settings.m_Type = KelRurLightSettings::eProfile;
    // Both lights below get this one texture. They must share a slice, so the indices are 0 and 0
    // rather than 0 and 1, and a single Update has to suffice for that.
    settings.m_ProfileTexture = vNETexture_WrapResource(vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::R32F, vTexture::UsageDefault, 4, 4, 1, 1, false}));
    KelRurSceneImpl& scene = GetScene();
    scene.AddLight(1, settings);
    scene.AddLight(2, settings);
    Update();
    EXPECT_EQ(m_Data.m_ProfileMapIndices, std::vector<uint32_t>({0, 0}));
    EXPECT_TRUE(m_Data.m_ClipAndProbes.m_LightProfileMap);

    // The lights shared their profile.
    scene.RemoveLight(1);
    // Losing one of its two users must not take the profile away from the light that remains.
    Update();
    EXPECT_EQ(m_Data.m_ProfileMapIndices, std::vector<uint32_t>({0}));
}

TEST_F(SceneLightSystem, KeepsTheProfilesOfLightSourcesOverARestart) {
    const float value = 1;
    AddRep(Kel3DLightSourceRep::eProfile)->m_Profile = KelReference<KelTexturePixelImage>::Adopt(
        new KelTexturePixelImage(1, 1, R_FLOAT, &value, KelPixelImage::COPY));
    Update();
    // Drops the profile map but not the light source. The next Update has to enter the profile
    // again, although nothing marked the light as changed.
    m_Lights.ResetProfiles();
    Update();
    EXPECT_EQ(m_Data.m_ProfileMapIndices, std::vector<uint32_t>({0}));
}

// Follows one light through a series of frames, in which the scene shadow pass may run only if its
// maps would differ from those already drawn.
TEST_F(SceneLightSystem, DrawsShadowMapsOnlyAfterAChange) {
    const RepRef rep = AddRep();
    vNEShadows shadows;
    Update(&shadows);
    EXPECT_FALSE(HasSceneShadows());
    CastShadow(shadows, rep);
    Update(&shadows);
    EXPECT_TRUE(HasSceneShadows());
    ASSERT_EQ(m_Data.m_Shadow.m_ShadowLights.size(), 1);
    EXPECT_EQ(m_Data.m_Shadow.m_ShadowLights[0].m_FirstLayer, 5);
    // The shadow light must refer to the very light that was converted for this frame, not to a
    // copy.
    EXPECT_EQ(shadows.m_Lights[0].m_RenderLight, m_Data.m_DirectionalLights[0]);
    // Nothing has changed since the last frame, so its maps are still good and the pass is
    // skipped.
    Update(&shadows);
    EXPECT_FALSE(HasSceneShadows());

    // Maps of a moving view stay in a resting one only when they are as large.
    l_KelSupportSettings& settings = m_Support.GetLetter()->m_Settings;
    // From here on the two qualities differ in nothing but the size limit that the cases set.
    settings.m_DynamicQuality = settings.m_StaticQuality;
    shadows.m_ShadowMapSize = 1024;
    // With 0 the moving view draws maps of full size, which the resting view can keep. With 256 it
    // draws smaller ones after a change, so the resting view, which wants 1024, has to draw them
    // again. Without a change the large maps are still there and neither view draws.
    const struct {
        uint32_t m_MostTexels;
        bool m_HasChanged;
        bool m_IsDrawnAtRest;
    } cases[] = {{0, true, false}, {256, false, false}, {256, true, true}};
    for (const auto& [mostTexels, hasChanged, isDrawnAtRest] : cases) {
        SCOPED_TRACE(testing::Message() << mostTexels << hasChanged);
        settings.m_DynamicQuality.m_MaxShadowMapSize = mostTexels;
        settings.m_DynamicMode = true;
        if (hasChanged) {
            m_Lights.DirtifyAll();
        }
        Update(&shadows);
        EXPECT_EQ(HasSceneShadows(), hasChanged);
        settings.m_DynamicMode = false;
        Update(&shadows);
        EXPECT_EQ(HasSceneShadows(), isDrawnAtRest);
    }

    // A light that moves with the viewer does so in every frame.
    rep->m_Mode = 0;
    m_Lights.DirtifyAll();
    Update(&shadows);
    // The second frame is the one that matters: DirtifyAll accounts for the first, but only the
    // tie to the viewer for this one.
    Update(&shadows);
    EXPECT_TRUE(HasSceneShadows());

    // The ground may be the only one that shows them.
    settings.m_StaticQuality.m_ShadowMapsAllowed = 0;
    Update(&shadows);
    EXPECT_FALSE(HasSceneShadows());
    KelRurInfiniteEnvironment environment;
    // With shadow maps switched off for the scene, this mode alone brings the pass back. It relies
    // on the ground shadows that the fixture allows.
    environment.m_Data->m_SunShadowMode = 1;
    settings.m_Environment = &environment;
    Update(&shadows);
    EXPECT_TRUE(HasSceneShadows());
}

}  // namespace
