/*
 * Draws a square plate over a level surface with shadows off and on, and checks where the pictures
 * differ. The fixture's constructor builds the scene from a Case, MakeSupport gives a view of it,
 * and SetShadows sets what the next Draw does, which returns a grey for each pixel. What is
 * expected comes from the arithmetic of GetDistance, from a picture without shadows, or from a
 * second support that draws the same scene from scratch. Supports share the fixture's picture,
 * viewpoint and environment, so one overwrites what the other has drawn.
 */
#include <Anvil/vGraphicsCore.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/l_KelSupport.h>
#include <Easel/KelPixelImage.h>
#include <Kiln/vEffect.h>
#include <Kiln/vFrameRecord.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vRenderManager.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <string>
#include <vector>

#include "Reports.h"
#include "textures/vNETexture.h"

namespace {

using Point = std::array<float, 3>;
using Lamp = Kel3DLightSourceRep;

constexpr int kSide = 96;
// Places in the scene and pixels have the same numbers: the view from above is kSide units wide,
// and the plate goes from 39 to 57.
constexpr float kMiddle = kSide / 2.0f;
constexpr float kHeight = 12;  // of the plate that throws the shadow
constexpr float kPlate = 9;    // half its side

// What is below the plate: a part, or the ground plane of the environment. With GroundOfSun, the
// environment's own sun throws the shadow on that plane.
enum class Receiver { Part, Ground, Catcher, GroundOfSun };

// Some cases are given by position, so a new field belongs at the end; further up, it would take
// the value meant for the next one.
struct Case {
    std::string m_Name;
    Receiver m_Receiver = Receiver::Part;
    uint32_t m_Type = Lamp::eDirectional;
    float m_CutOff = 50;
    Point m_Position = {};  // of a spot lamp
    Point m_Direction = {0.9f, 0.5f, -1};
    bool m_IsOfEnvironment = false;
    uint32_t m_CascadeCount = 1;
    uint32_t m_Technique = 1;
    bool m_IsRetained = true;
    bool m_IsCut = false;      // the plate, by a section
    bool m_IsCutOut = false;   // the plate, of a picture
    bool m_IsMarked = false;   // a corner of the plate
    bool m_IsReceiver = true;  // the surface below it
    bool m_HasOthers = false;  // lamps whose shadows aren't seen
    int m_LampCount = 1;       // that share the light, in one place

    // A plate with a picture isn't excluded: its texel is opaque at first, so it throws the shadow
    // of a whole one.
    bool HasShadow() const { return !m_IsCut && m_IsReceiver; }
};

// A plate over a level surface, seen from above: a pixel shows one unit of z = 0.
class ShadowsTest : public testing::TestWithParam<Case> {
protected:
    ShadowsTest() {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
        m_Viewpoint->SetMain3DViewpoint(1);
        m_Viewpoint->SetProjectionType(0);
        // Half the picture's width is 48 * tan(45 degrees) = 48 units, and the eye is above the
        // middle. So the pixel in column 10 and row 20 shows the place {10.5, 20.5}.
        m_Viewpoint->SetFocusDistance(kMiddle);
        m_Viewpoint->SetFieldAngle(45);
        m_Viewpoint->Set({kMiddle, kMiddle, 100}, {0, 0, -1}, {0, 1, 0});
        m_Viewpoint->AddRootRep(m_Root.Get());
        m_Plate = &_AddPlate(kPlate, kHeight);
        if (GetParam().m_IsCutOut) {
            _CutOutPlate();
        }
        if (GetParam().m_IsMarked) {
            // Corner 3 of _AddFace, here {39, 57}. The cast holds as _AddFace makes each part a
            // KelSurfacicRep.
            static_cast<KelSurfacicRep*>(m_Plate)->m_Markers = std::vector<uint16_t>{3};
        }
        if (GetParam().m_Receiver == Receiver::Part) {
            // Goes 4 units beyond the picture on each side, so its edges aren't seen.
            KelRep& surface = _AddPlate(kMiddle + 4, 0);
            if (!GetParam().m_IsReceiver) {
                constexpr uint32_t kCasts = 1u << 5;
                RurSGOccurrenceHook::Of(surface).Edit<RurSGRenderPropBitfield>().m_State = kCasts;
            }
        }
        _SetUpEnvironment();
        if (GetParam().m_HasOthers) {
            _AddOthers();
        }
        _AddLamp();
    }

    std::vector<int> Draw(KelSupport& support) {
        support.Draw();
        std::vector<int> greys;
        for (int i = 0; i < kSide * kSide; ++i) {
            // Red alone will do, since the colors and lights of the scene are grey. The values are
            // copied because the next drawing reuses the picture.
            greys.push_back(m_Image.GetPixels()[3 * i]);
        }
        return greys;
    }

    KelReference<KelSupport> MakeSupport() {
        KelSupport model(kSide, kSide, nullptr);
        model.m_Settings.m_ColorMap = &m_Colors;
        model.m_Settings.m_ViewMode = eKelViewShading | eKelViewMaterials;
        model.m_Settings.m_BackgroundColor = {0.7f, 0.7f, 0.7f, 1};
        model.m_Settings.m_GlobalAmbientLight = {0.3f, 0.3f, 0.3f};
        model.m_Settings.m_DefaultMaterialProperties = {1, 0, 1};
        if (GetParam().m_IsCut) {
            // Keeps what is below z = 11: the surface at 0, but not the plate at 12.
            model.m_Settings.m_ClippingPlanes.m_Count = 1;
            model.m_Settings.m_ClippingPlanes.m_Points[0] = {0, 0, kHeight - 1};
            model.m_Settings.m_ClippingPlanes.m_Normals[0] = {0, 0, -1};
        }
        const auto support = KelReference<KelSupport>::Adopt(
            Driver_CreateSupport(&model, &m_Image, 0, GetParam().m_IsRetained ? Driver_RetainScene : 0));
        l_KelSupportSettings& settings = support->GetLetter()->m_Settings;
        // A pointer to the fixture's environment, so what a test changes in it later holds for
        // each support.
        settings.m_Environment = &m_Environment;
        settings.m_ViewerType = eKelViewerEnvironment;
        settings.m_BoxMaximum = {kSide, kSide, kHeight};
        settings.m_Shadows.m_CascadeCount = GetParam().m_CascadeCount;
        support->AddViewpoint(m_Viewpoint.Get());
        return support;
    }

    // Below a side of the plate, as a box has it. The view shows its upper edge.
    void AddWall() {
        constexpr float kLow = kMiddle - kPlate;
        constexpr float kHigh = kMiddle + kPlate;
        _AddFace({kLow, kLow, 0, kHigh, kLow, 0, kHigh, kLow, kHeight, kLow, kLow, kHeight});
        // The wall stands at y = 39 under the plate's front side and faces the eye at y = 0. The
        // angle is still 45 degrees, so a distance of 3 shows 3 units on each side of the upper
        // edge, and a unit takes 16 pixels.
        m_Viewpoint->SetFocusDistance(3);
        m_Viewpoint->Set({kMiddle, 0, kHeight}, {0, 1, 0}, {0, 0, 1});
    }

    static void SetShadows(KelSupport& support, bool isOn) {
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        settings.m_Shadows.m_Technique = isOn ? GetParam().m_Technique : 0;
        // For the sun's shadow on the ground alone, maps are forbidden, so the shadow has to come
        // without them. Beside others they are allowed, as one of those shades parts.
        settings.m_StaticQuality.m_ShadowMapsAllowed =
            GetParam().m_Receiver != Receiver::GroundOfSun || GetParam().m_HasOthers;
        settings.m_StaticQuality.m_GroundShadowsAllowed = 1;
        if (GetParam().m_LampCount > 1) {
            settings.m_StaticQuality.m_MaxShadowMapSize = 512;  // larger ones would only take longer
        }
        // As large as what the picture is made of, where markers have several texels for each of their own.
        if (GetParam().m_IsMarked) {
            settings.m_StaticQuality.m_SupersamplingMode = 2;
            settings.m_StaticQuality.m_MaxShadowMapSize = 4 * kSide;
        }
    }

    // The picture that a plate is cut out of has one texel.
    void SetOpacity(uint8_t alpha) {
        std::ranges::copy(std::array<uint8_t, 4>{192, 192, 192, alpha}, m_Picture.GetPixels());
        // Picture and material are both told, since the material keeps pointing to the same
        // picture and only the texel in it is another.
        m_Picture.OnPixelsChanged();
        m_Material->NotifyModified();
    }

    // From a point of z = 0 to where its light passes the plate's plane: how far that lies outside of the
    // plate.
    static float GetDistance(float x, float y) {
        const Case& test = GetParam();
        Point way = {-test.m_Direction[0], -test.m_Direction[1], -test.m_Direction[2]};
        if (test.m_Type == Lamp::eSpot) {
            way = {test.m_Position[0] - x, test.m_Position[1] - y, test.m_Position[2]};
        }
        // For the sun {0.9, 0.5, -1} the scale is 12 and the ray passes at {x - 10.8, y - 6}, so
        // the shadow lies around {58.8, 54}. For a lamp at {30, 40, 60} it is 12 / 60 = 0.2, and
        // the shadow is 1 / 0.8 = 1.25 times as large as the plate. The greater of the distances
        // along x and y counts, and it is negative inside. The light has to come from above the
        // plate.
        const float scale = kHeight / way[2];
        return std::max(std::abs(x + way[0] * scale - kMiddle), std::abs(y + way[1] * scale - kMiddle)) -
               kPlate;
    }

    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    KelRep* m_Plate;

private:
    KelRep& _AddPlate(float half, float z) {
        const float low = kMiddle - half;
        const float high = kMiddle + half;
        KelRep& part = _AddFace({low, low, z, high, low, z, high, high, z, low, high, z});
        // The corners of a square are 1.42 times half its side from the middle, so 1.5 encloses
        // them.
        part.SetBoundingSphere(Kel3DBoundingSphere({kMiddle, kMiddle, z}, half * 1.5f));
        return part;
    }

    // Takes four corners in their order around the face, three numbers each. The caller gets a
    // plain reference: the local one ends here, and m_Root has to keep the part.
    KelRep& _AddFace(const std::vector<float>& corners) {
        const auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
        part->m_Vertices.Set(KelVizVertexBuffer::ePositions, corners);
        part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3};
        auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
        look.m_AttributesB = 0xC0C0C0FF;
        m_Root->AddChild(part.Get());
        return *part;
    }

    void _CutOutPlate() {
        m_Material->m_PropertiesActivation = 1;
        m_Material->m_Colors[KelGraphicMaterial::eDiffuse][0] = 1;
        m_Material->m_TextureImage = &m_Picture;
        m_Material->m_DimTextureImage = 2;
        m_Material->m_TextureFunction = 3;
        m_Material->m_AlphaTest = true;
        // Gives the texel its first value. The plate looks whole until a test sets another.
        SetOpacity(255);
        m_Application->SetGraphicMaterial(m_Material.Get());
        // The part refers to the material by a number, so later changes are made in m_Material and
        // the part stays as it is.
        auto& shown = RurSGOccurrenceHook::Of(*m_Plate).Edit<RurSGMaterialFeature>();
        shown.m_MaterialId =
            RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, m_Application.Get());
        shown.m_InheritMode = RurSGMaterialFeature::eInherited;
    }

    void _SetUpEnvironment() {
        using Data = KelRurInfiniteEnvironmentExtendedData;
        const Receiver receiver = GetParam().m_Receiver;
        Data& data = *m_Environment.m_Data;
        data.m_SunShadowMode = 1;
        if (receiver == Receiver::GroundOfSun) {
            data.m_SunShadowMode = 2;
            data.m_SecondSunShadow = 1;
            data.m_Flags = Data::eSunShadow;
            const auto& [x, y, z] = GetParam().m_Direction;
            const float length = std::hypot(x, y, z);
            // The direction of the case's lamp, brought to length 1, so GetDistance holds for this
            // sun as well.
            data.m_SunDirection = {x / length, y / length, z / length};
        }
        KelRurPlaneEnvExtendedData& ground = data.m_Planes[0];
        ground.m_Active = ground.m_Material = receiver != Receiver::Part;
        ground.m_PlacementMode = 5;
        ground.m_PlaneNormal = {0, 0, 1};
        ground.m_ExtentFactor = 9;
        ground.m_Color = {190, 190, 190, 255};
        if (receiver == Receiver::Catcher) {
            ground.m_TextureType = KelRurPlaneEnvExtendedData::eFacticeCatcher;
            ground.m_FacticeCatcherData.m_Shadow = 1;
        }
    }

    // A sun that the environment's replaces, and one that shades parts alone.
    void _AddOthers() {
        KelRurInfiniteEnvironmentExtendedData& data = *m_Environment.m_Data;
        data.m_Flags = data.eSunShadow;
        // Its direction differs from the case's, so that a shadow by mistake shows up: it would
        // lie around {42, 58.8}, for the most part where LieBehindTheParts expects no change.
        const auto replaced = KelReference<Lamp>::Adopt(new Lamp);
        replaced->m_Shadow = true;
        replaced->m_ApplicativeMode = 1;
        replaced->m_Direction = {-0.5f, 0.9f, -1};
        m_Lamps.AddLight(replaced.Get());
        if (GetParam().m_Receiver == Receiver::GroundOfSun) {
            KelRurLightEnvExtendedData& ofParts = data.m_Lights.emplace_back();
            ofParts.m_Shadow = ofParts.m_ColorOn = ofParts.m_ShadowTarget = 1;
            ofParts.m_ShadowIntensity = 255;
            ofParts.m_Color = {255, 255, 255, 255};
            ofParts.m_Intensity = 0.5f;
            ofParts.m_Direction = {0.5f, -0.9f, 1};
        }
    }

    void _AddLamp() {
        const Case& test = GetParam();
        const auto& [x, y, z] = test.m_Direction;
        if (test.m_IsOfEnvironment) {
            KelRurLightEnvExtendedData& sun = m_Environment.m_Data->m_Lights.emplace_back();
            sun.m_Shadow = sun.m_ColorOn = 1;
            sun.m_Color = {255, 255, 255, 255};
            sun.m_Intensity = 0.5f;
            sun.m_CascadedShadowMap = test.m_CascadeCount > 1;
            // Lights of the environment have the direction toward the light and lamps that of
            // their rays, hence the signs.
            sun.m_Direction = {-x, -y, -z};
            return;
        }
        for (int i = 0; i < test.m_LampCount; ++i) {
            const auto lamp = KelReference<Lamp>::Adopt(new Lamp);
            lamp->m_Type = test.m_Type;
            lamp->m_Shadow = true;
            // Together the lamps are as bright as a single one, so the same limits hold for the
            // greys. With 8 lamps, each has 0.0625.
            lamp->m_Diffuse.fill(0.5f / static_cast<float>(test.m_LampCount));
            lamp->m_Position = test.m_Position;
            lamp->m_Direction = test.m_Direction;
            lamp->m_SpotCutOff = test.m_CutOff;
            m_Lamps.AddLight(lamp.Get());
        }
    }

    // Supports get pointers to the color map, the picture and the environment. In the tests they
    // are locals, so they end before these members do.
    KelColorMap m_Colors;
    KelRurLightSourceManager m_Lamps;
    KelRurInfiniteEnvironment m_Environment;
    KelPixelImage m_Image{kSide, kSide, RGB_8BIT};
    KelTexturePixelImage m_Picture{1, 1, RGBA_8BIT};
    const KelReference<KelGraphicMaterial> m_Material =
        KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    const KelReference<RurMaterialApplication> m_Application =
        KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
};

// ShadowsOfSunTest takes the first case, so that one has to stay in front. The names become parts
// of test names: each must be there once and have only letters, digits and underscores.
const Case kCases[] = {
    {"Sun"},
    {"SunOnGround", Receiver::Ground},
    {"SunOnCatcher", Receiver::Catcher},
    {"SunOnGroundAlone", Receiver::GroundOfSun},
    {"Spot", Receiver::Part, Lamp::eSpot, 60, {30, 40, 60}, {0.2f, 0.1f, -1}},
    {"AllRound", Receiver::Part, Lamp::eSpot, 180, {40, 52, 30}, {0, 0, -1}},
    {"AllRoundOnGround", Receiver::Ground, Lamp::eSpot, 180, {40, 52, 30}, {0, 0, -1}},
    {.m_Name = "ManyAllRound",
     .m_Type = Lamp::eSpot,
     .m_CutOff = 180,
     .m_Position = {40, 52, 30},
     .m_LampCount = 8},
    {"Environment", Receiver::Part, Lamp::eDirectional, 0, {}, {0.9f, 0.5f, -1}, true},
    {"Cascades", Receiver::Part, Lamp::eDirectional, 0, {}, {0.9f, 0.5f, -1}, true, 3},
    {"Exponential", Receiver::Part, Lamp::eDirectional, 0, {}, {0.9f, 0.5f, -1}, false, 1, 2},
    {"DrawnByHost", Receiver::Part, Lamp::eDirectional, 0, {}, {0.9f, 0.5f, -1}, false, 1, 1, false},
    {"Cut", Receiver::Part, Lamp::eDirectional, 0, {}, {0.9f, 0.5f, -1}, false, 1, 1, true, true},
    {.m_Name = "AllRoundCut",
     .m_Type = Lamp::eSpot,
     .m_CutOff = 180,
     .m_Position = {40, 52, 30},
     .m_IsCut = true},
    {.m_Name = "AllRoundCutOut",
     .m_Type = Lamp::eSpot,
     .m_CutOff = 180,
     .m_Position = {40, 52, 30},
     .m_IsCutOut = true},
    {.m_Name = "AllRoundMarked",
     .m_Type = Lamp::eSpot,
     .m_CutOff = 180,
     .m_Position = {40, 52, 30},
     .m_IsMarked = true},
    {.m_Name = "OnNothing", .m_IsReceiver = false},
    {.m_Name = "OnNothingDrawnByHost", .m_IsRetained = false, .m_IsReceiver = false},
    {.m_Name = "EnvironmentBesideOthers", .m_IsOfEnvironment = true, .m_HasOthers = true},
    {.m_Name = "SunOnGroundBesideOthers", .m_Receiver = Receiver::GroundOfSun, .m_HasOthers = true}};

}  // namespace

// Switched on in a view that has drawn, they lie where the lamp's rays don't arrive, and nowhere else.
TEST_P(ShadowsTest, LieBehindTheParts) {
    const auto support = MakeSupport();
    SetShadows(*support, false);
    const std::vector<int> before = Draw(*support);
    SetShadows(*support, true);
    const std::vector<int> after = Draw(*support);
    // Once they are off again, nothing of the shadows may stay behind in the picture.
    SetShadows(*support, false);
    EXPECT_EQ(Draw(*support), before);

    int dark = 0;
    for (int i = 0; i < kSide * kSide; ++i) {
        const float x = static_cast<float>(i % kSide) + 0.5f;
        const float y = static_cast<float>(i / kSide) + 0.5f;
        const float distance = GetDistance(x, y);
        const bool isPlate = std::max(std::abs(x - kMiddle), std::abs(y - kMiddle)) < kPlate;
        // The plate hides what is below it and must not change itself. Pixels within a unit of the
        // shadow's border are left out; further inside, the shadow must take more than 25 grey
        // levels.
        if (distance > 1 || isPlate || !GetParam().HasShadow()) {
            ASSERT_NEAR(after[i], before[i], 1) << x << ", " << y;
        } else if (distance < -1) {
            ASSERT_LT(after[i], before[i] - 25) << x << ", " << y;
            ++dark;
        }
    }
    // Without this, a shadow that is expected outside the picture or under the plate would pass
    // with no dark pixel checked.
    EXPECT_EQ(dark > 50, GetParam().HasShadow());
    EXPECT_FALSE(WasReported("isn't found"));
}

// Only what has changed is drawn again. Of the six maps around a lamp, one sees the plate.
TEST_P(ShadowsTest, FollowAPartThatMoves) {
    const auto support = MakeSupport();
    SetShadows(*support, true);
    Draw(*support);
    // Moves the plate by 4 to the left and 2 up, so that maps from the first drawing no longer
    // fit.
    RurSGOccurrenceHook::Of(*m_Plate).SetMatrix({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-4, 2, 0}});
    const std::vector<int> greys = Draw(*support);
    int mapCount = 0;
    for (const vFrameRecord::Request& request : vRenderManager::GetFrameRecord().GetRequests()) {
        for (const vFrameRecord::Pass& pass : request.m_Passes) {
            // Adds 1 for a pass that ran and drew opaque parts into a shadow map. Passes with
            // another outcome, such as those of maps that are still right, don't count.
            mapCount += pass.m_Outcome == vFrameRecord::Outcome::Run && pass.m_Action == "RenderShadowMap" &&
                        pass.m_Name.find("Opaque") != pass.m_Name.npos;
        }
    }
    // One map for each lamp, so 8 for the 8 lamps and not 48.
    if (GetParam().m_CutOff == 180) {
        EXPECT_EQ(mapCount, GetParam().m_LampCount);
    }

    // The viewpoint leaves the first support before the second gets it. The second has no earlier
    // drawing to build on, so its picture shows what the first one should have arrived at.
    support->RemoveViewpoint(m_Viewpoint.Get());
    const auto fresh = MakeSupport();
    SetShadows(*fresh, true);
    EXPECT_EQ(Draw(*fresh), greys);
}

using ShadowsOfCutOutsTest = ShadowsTest;

TEST_P(ShadowsOfCutOutsTest, FollowTheirPicture) {
    const auto support = MakeSupport();
    SetShadows(*support, true);
    const std::vector<int> before = Draw(*support);
    // With an alpha of 0, plate and shadow are gone. Switching shadows off must then make no
    // difference, while a shadow left over from the old map would make one.
    SetOpacity(0);
    const std::vector<int> greys = Draw(*support);
    EXPECT_NE(greys, before);
    SetShadows(*support, false);
    EXPECT_EQ(Draw(*support), greys);
}

using ShadowsOfSunTest = ShadowsTest;

// Though only what has changed in them is drawn again.
TEST_P(ShadowsOfSunTest, AreInWholeMapsForEffectsOfTheHost) {
    // The effect reads s_ShadowMap, so the content of the map itself gets into the picture. It is
    // found by the name ShowMap, under which its material has to be declared before drawing.
    vEffect::Desc desc;
    desc.m_Textures = {"s_ShadowMap"};
    desc.m_Program = "Map";
    const ONK::vSmartPtr<vEffect> effect = vEffect::CreateInstance(desc);
    const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(effect.Get());
    material->SetSamplerNames(desc.m_Textures);
    vResourceManager::GetInstance()->Declare("Material", "ShowMap", material.Get());
    const auto support = MakeSupport();
    // Goes into the environment that both supports share, so the fresh one draws the effect too
    // and the pictures can be compared.
    KelRurEffectData& shown =
        support->GetLetter()->m_Settings.m_Environment->m_Data->m_Effects.m_CustomEffects.emplace_back();
    shown.m_Enabled = shown.m_RepeatCount = 1;
    shown.m_MaterialFile = "ShowMap";
    shown.m_Layouts[0].m_Scale = 1;
    SetShadows(*support, true);
    Draw(*support);
    RurSGOccurrenceHook::Of(*m_Plate).SetMatrix({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-4, 2, 0}});
    const std::vector<int> map = Draw(*support);
    const auto fresh = MakeSupport();
    SetShadows(*fresh, true);
    EXPECT_EQ(Draw(*fresh), map);
}

TEST_P(ShadowsOfSunTest, StayInAPictureOfAnotherFormat) {
    const auto support = MakeSupport();
    SetShadows(*support, true);
    const std::vector<int> greys = Draw(*support);
    const auto floats = vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::RGBA32F, vTexture::UsageDefault, kSide, kSide, 1, 1, false});
    // From here on the support draws into the texture and no longer into m_Image, so the fixture's
    // Draw would return old pixels. Hence the plain call below.
    ASSERT_TRUE(Driver_RetargetGPUSupport(support.Get(), vNETexture_WrapResource(floats), 0));
    support->Draw();
    const auto* const colors =
        reinterpret_cast<const float*>(vGraphicsCore::GetTextureData(floats->GetHandle(), 0, 0));
    for (size_t i = 0; i < greys.size(); ++i) {
        // Each pixel has four floats, red first, and 1 corresponds to 255.
        ASSERT_NEAR(colors[4 * i] * 255, greys[i], 1) << i;
    }
}

using ShadowsOnWallsTest = ShadowsTest;

// The lamp sees the plate beside the wall, and the wall falls away steeply from there.
TEST_P(ShadowsOnWallsTest, AreNotThrownByTheWallsUpperEdge) {
    AddWall();
    const auto support = MakeSupport();
    SetShadows(*support, false);
    const std::vector<int> before = Draw(*support);
    SetShadows(*support, true);
    EXPECT_EQ(Draw(*support), before);
}

using ShadowsOnGroundTest = ShadowsTest;

TEST_P(ShadowsOnGroundTest, AreThoseOfAllPortionsOfALargeAssembly) {
    const auto support = MakeSupport();
    SetShadows(*support, true);
    const std::vector<int> greys = Draw(*support);
    l_KelSupportSettings& settings = support->GetLetter()->m_Settings;
    settings.m_LargeAsmComposition = 1;
    // The portions add up to one picture, which is complete only after the final step, so the
    // pictures in between aren't compared. Each step needs a drawing of its own.
    for (const int step :
         {l_KelSupport::eLargeAsmInit, l_KelSupport::eLargeAsmDraw, l_KelSupport::eLargeAsmDraw}) {
        settings.m_LargeAsmStep = step;
        support->Draw();
    }
    settings.m_LargeAsmStep = l_KelSupport::eLargeAsmFinal;
    EXPECT_EQ(Draw(*support), greys);
}

// Each alias of the fixture is a suite with its own instantiation, so its tests run just with the
// cases that suit them.
INSTANTIATE_TEST_SUITE_P(, ShadowsOnGroundTest,
                         testing::Values(Case{.m_Name = "OfSun", .m_Receiver = Receiver::GroundOfSun}),
                         [](const auto& info) { return info.param.m_Name; });
// Both lamps shine on the wall from the side of the eye: the sun's rays go toward greater y, and
// the spot lamp at y = 25 is in front of the wall at 39. So the plate throws no shadow on it, and
// the pictures have to be equal.
INSTANTIATE_TEST_SUITE_P(
    , ShadowsOnWallsTest,
    testing::Values(Case{.m_Name = "Sun", .m_Direction = {0.9f, 0.3f, -1}},
                    Case{
                        .m_Name = "Spot", .m_Type = Lamp::eSpot, .m_CutOff = 80, .m_Position = {50, 25, 60}}),
    [](const auto& info) { return info.param.m_Name; });
INSTANTIATE_TEST_SUITE_P(, ShadowsOfCutOutsTest,
                         testing::Values(Case{.m_Name = "OfSun", .m_IsCutOut = true}));
INSTANTIATE_TEST_SUITE_P(, ShadowsOfSunTest, testing::Values(kCases[0]));
INSTANTIATE_TEST_SUITE_P(, ShadowsTest, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.m_Name; });
