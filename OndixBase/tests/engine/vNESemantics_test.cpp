/*
 * Runs the registered semantic callbacks on one fully filled viewpoint and compares the raw 32-bit
 * words they write. The fixture puts camera, lights, environment and material into m_Context;
 * Check finds a semantic by name, and Evaluate calls it on a buffer prefilled with a marker, so
 * skipped padding is checked too. Some tests change the context or its data and call Check again,
 * which makes the order of their statements matter. The last tests use small buffers and several
 * threads, and drive the updater that calls such callbacks at given offsets.
 */
#include "engine/vNESemantics.h"

#include <Kiln/vCamera.h>
#include <Kiln/vConstantBufferUpdater.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPassThroughContext.h>
#include <Kiln/vSemanticContext.h>
#include <gtest/gtest.h>

#include <bit>
#include <thread>

#include "viewdata/vNEViewpointRenderData.h"

namespace {

constexpr float kPi = 3.1415927f;

// A word of the output: a float, an integer, or one that nobody wrote.
struct Word {
    enum EKind { eFloat, eInteger, eUntouched };
    constexpr Word(float value) : m_Kind(eFloat), m_Bits(std::bit_cast<uint32_t>(value)) {}
    constexpr Word(double value) : Word(static_cast<float>(value)) {}
    constexpr Word(uint32_t value) : m_Kind(eInteger), m_Bits(value) {}
    // An integer literal means a float here: {1} expects 1.0f, while {1u} expects the integer 1.
    // The suffix decides how Check compares the word.
    constexpr Word(int value) : Word(static_cast<float>(value)) {}
    constexpr Word(EKind kind, uint32_t bits) : m_Kind(kind), m_Bits(bits) {}

    EKind m_Kind;
    uint32_t m_Bits;
};
// Evaluate fills the buffer with the same bits, so as an expected word this means that the
// callback must leave the place alone.
constexpr Word _(Word::eUntouched, 0xCDCDCDCD);
constexpr uint32_t kNone = UINT32_MAX;

struct Case {
    const char* m_Name;
    std::vector<Word> m_Words;
};

using Words = std::vector<uint32_t>;

Words Evaluate(const vSemanticManager::Semantic& semantic, const vSemanticContext& context, size_t count) {
    Words words(count, _.m_Bits);
    semantic.m_Callback(context, words.data());
    return words;
}

// A viewpoint with something of everything, seen from (1, 2, 3) along x with z up, through a frustum that
// isn't centred: the world's (x, y, z) is the view's (2 - y, z - 3, 1 - x).
class vNESemanticsTest : public testing::Test {
protected:
    vNESemanticsTest() {
        // Runs again for each test although the registry is static, so registration has to bear
        // repetition: AreRegisteredWithTheirKinds expects every per-material name just once.
        RegisterEngineSemantics();
        // Vectors are rows, so the translation stands last. With w = -z, the projection takes z =
        // -2 to (3 - 5) / 2 = -1 and z = -10 to (15 - 5) / 10 = 1, hence the depths 2 and 10. The
        // 0.5 shifts x: at z = -2, (x - 1) / 2 reaches -1 and 1 for x = -1 and x = 3.
        m_Camera->SetViewAndProjMatrix(
            vCamera::Matrix(0, 0, -1, 0, -1, 0, 0, 0, 0, 1, 0, 0, 2, -3, 1, 1),
            vCamera::Matrix(1, 0, 0, 0, 0, 1, 0, 0, 0.5, 0, -1.5, -1, 0, 0, -5, 0));
        m_Context.m_RenderData = &m_Data;
        m_Context.m_Camera = m_Camera.Get();
        m_Context.m_MainCameras = {m_Camera.Get()};
        m_Context.m_Gate = this;
        m_Context.m_Config = &m_Config;
        m_Context.m_Material = m_Material.Get();
        FillView();
        FillLights();
        FillEnvironment();
    }

    void FillView() {
        m_Data.m_ViewportSize = {200, 100};
        m_Data.m_ViewportOrigin = {10, 20};
        m_Data.m_ViewpointSize = {100, 50};
        m_Data.m_ViewpointOrigin = {0, 10};
        // The zero height has to give 1 in RenderPixelSize instead of a division by zero.
        m_Data.m_RenderSize = {400, 0};
        m_Data.m_RenderScale = 2;
        m_Data.m_Gamma = 2.2f;
        m_Data.m_FixedSizeScale = 3;
        m_Data.m_MMPerUnit = 4;
        m_Data.m_FixedSizeOrthoScale = 5;
        m_Data.m_Appearance.m_WorldScale = {2, 0, 4};
        m_Data.m_FrameIndex = 17;
        m_Data.m_ForegroundColor = {0, 0.5f, 1, 0.5f};
    }

    // The returned reference stays usable after the local pointer is gone because m_Data keeps the
    // light, and what callers set through it afterwards reaches the stored light.
    vLight& AddLight(uint32_t kind, ONK::vTVec3<double> position, ONK::vTVec3<float> direction, float power) {
        const ONK::vSmartPtr<vLight> light(new vLight);
        light->m_Kind = kind;
        light->m_Power = power;
        for (int i = 0; i < 3; ++i) {
            light->m_Position[i] = position[i];
            light->m_Direction[i] = direction[i];
        }
        light->m_Up[1] = 1;
        light->m_Color[1] = 0.5f;
        m_Data.AddLight(light);
        return *light;
    }

    void FillLights() {
        // A physical point light's power is divided by the full sphere: 4 pi / 4 pi gives the
        // expected 1, while the second light, which isn't physical, keeps its 3.
        AddLight(vLight::ePoint, {1, 2, 0}, {}, 4 * kPi).m_Physical = 1;
        AddLight(vLight::ePoint, {0, 0, 0}, {}, 3);
        m_Data.AddIndexedLight(m_Data.m_PointLights[1], 6);
        AddLight(vLight::eDirectional, {}, {0, 0, 5}, 2);
        // (3, 0, 4) has the length 5 and becomes (0.6, 0, 0.8), which is (0, 0.8, -0.6) in the
        // view. The angle pi is expected as its cosine, -1.
        vLight& spot = AddLight(vLight::eSpot, {1, 2, 4}, {3, 0, 4}, 2 * kPi);
        spot.m_Physical = 1;
        spot.m_Phi = kPi;
        m_Data.AddIndexedLight(m_Data.m_SpotLights[0], 2);
        AddLight(vLight::eProfile, {4, 5, 6}, {1, 0, 0}, 1);
        AddLight(vLight::eProfile, {}, {}, 0);
        // One index for two profile lights: the second light's place in Profile.MapIndex has to
        // stay unwritten.
        m_Data.m_ProfileMapIndices = {9};

        vLight& rectangle = AddLight(vLight::eArea, {1, 2, 3}, {0, 0, 2}, 6 * kPi);
        rectangle.m_AreaShape = vLight::eRectangle;
        rectangle.m_AreaSize[0] = 2;
        rectangle.m_AreaSize[1] = 3;
        rectangle.m_ShadowType = 3;
        AddLight(vLight::eArea, {}, {}, 4 * kPi * kPi).m_AreaSize[0] = 1;
        // An unknown shape still takes a slot and is counted, but Area.Type is the bare 4 without
        // a trace of the shadow type, and the power is 0.
        vLight& unknown = AddLight(vLight::eArea, {}, {}, 1);
        unknown.m_AreaShape = 4;
        unknown.m_ShadowType = 3;

        m_Data.m_MainLightColor = {1, 0.5f, 0};
        m_Data.m_MainLightIntensity = 2;
    }

    void FillEnvironment() {
        vClipAndProbeData& store = m_Data.m_ClipAndProbes;
        m_Data.m_IBLTransform[5] = 4;
        // In the correction's frame this is ((5 - 4) * 2, 5 - 5, 5 - 6) = (2, 0, -1), the last
        // three words of IBLDefaultCorrection. IBLCorrection starts from the local record's origin
        // (4, 5, 7) instead and gets (0, 0, 1).
        m_Data.m_IBLPlacement = {5, 5, 5};
        vNEIBLCorrectionRecord correction;
        correction.m_Matrix[0] = 2;
        correction.m_Matrix[12] = 4;
        correction.m_Matrix[13] = 5;
        correction.m_Matrix[14] = 6;
        correction.m_Sizes = {7, 8, 9};
        correction.m_ShapeValue = 10;
        store.m_DefaultIBLCorrection = correction;
        correction.m_LocalIndex = 1;
        store.m_Probes.SetCorrection(2, correction);
        vNEIBLLocalRecord local;
        local.m_Orientation[5] = 2;
        local.m_Origin = {4, 5, 7};
        store.m_Probes.SetLocal(1, local);
        // Only the copy in m_Probes gets the factors 3 and 4, so IBLLocal shows which set of
        // records was read.
        local.m_DiffuseFactor = 3;
        local.m_SpecularFactor = 4;
        m_Probes.SetLocal(1, local);
        m_Data.m_AmbianceProbes = &m_Probes;

        m_Data.m_GroundPosition = {0, 0, 1};
        m_Data.m_GroundWorldMatrix[14] = 1;
        m_Data.m_GroundRadius = 2;
        m_Data.m_GroundActive = 1;
        m_Data.m_VoxelAOBox = {0, 0, 0, 1, 1, 4};
        m_Data.m_GroundShadowIntensity = {1, 2, 3, 4};
        m_Data.m_GroundShadowIntensity2 = {5, 6, 7, 8};
        // Entries 1 and 4 zero the second value of the first intensity group and the first of the
        // second group, which leaves (1, 0, 3, 4) and (0, 6, 7, 8).
        m_Data.m_GroundShadowMasks = {0, 1, 0, 0, 1, 0, 0, 0};
        m_Data.m_GroundShadowQuality = {0, 1};
        m_Data.m_IsDynamicStep = 1;

        // The plane z = 1. The world's z is the view's y + 3, so it becomes y + 2 = 0 there,
        // written (0, 1, 0, 2).
        const float plane[4] = {0, 0, 1, -1};
        store.FindOrAddPlane(0x10002, plane);
        const double center[3] = {1, 2, 5};
        store.FindOrAddSphere(0x20000, center, 7);
        store.m_ClipVolumeMatrices.Add({1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 1, 0, 0, 1}, 3);
        m_Data.m_ClippingPlaneInfo = 2;
        m_Data.m_ClippingPlaneIds[0] = 0x10002;
        // No plane has this id, so x = 0 takes its place; x is 1 - z of the view, which gives (0,
        // 0, -1, 1).
        m_Data.m_ClippingPlaneIds[1] = 0x70000;

        m_Material->SetParameterInt("u_ClipPlaneIndex_0", 0x10002);
        m_Material->SetParameterInt("u_ClipPlaneIndex_1", 0x10009);
        // A negative index ends the list: ClippingPlanes writes two planes, and the valid index
        // that follows must not add a third.
        m_Material->SetParameterInt("u_ClipPlaneIndex_2", -1);
        m_Material->SetParameterInt("u_ClipPlaneIndex_3", 0x10002);
        m_Material->SetParameterInt("u_ClipSphereIndex_0", 0x20000);
        m_Material->SetParameterInt("u_ClipVolMatrixIndex", 3);
        // The parameter isn't the record's index itself: 3 leads to local record 1 of m_Probes,
        // and the 4 below to correction 2 of m_ClipAndProbes.
        m_Material->SetParameterInt("u_IBLLocalIndex", 3);
        m_Material->SetParameterInt("u_IBLCorrectionIndex", 4);
    }

    static vEffect* MakeEffect() {
        vEffect::Desc desc;
        for (const char* const name :
             {"u_ClipPlaneIndex_0", "u_ClipPlaneIndex_1", "u_ClipPlaneIndex_2", "u_ClipPlaneIndex_3",
              "u_ClipSphereIndex_0", "u_ClipVolMatrixIndex", "u_IBLLocalIndex", "u_IBLCorrectionIndex"}) {
            desc.m_Parameters.push_back({name, vEffectParameter::eInt, {}});
        }
        return vEffect::CreateInstance(desc);
    }

    static std::vector<const vSemanticManager::Semantic*> GetSemantics() {
        std::vector<const vSemanticManager::Semantic*> semantics;
        for (const std::string& name : vSemanticManager::GetNames()) {
            const vSemanticManager::Semantic* const semantic = vSemanticManager::Find(name.c_str());
            if (semantic->m_Callback) {
                semantics.push_back(semantic);
            }
        }
        return semantics;
    }

    // Floats may differ by a few units in the last place, while integers and untouched words have
    // to match bit for bit. An unknown name ends the call, so the cases after it don't run.
    void Check(const std::vector<Case>& cases) {
        for (const Case& c : cases) {
            SCOPED_TRACE(c.m_Name);
            const vSemanticManager::Semantic* const semantic = vSemanticManager::Find(c.m_Name);
            ASSERT_NE(semantic, nullptr);
            // One more word shows that nothing follows.
            const Words words = Evaluate(*semantic, m_Context, c.m_Words.size() + 1);
            for (size_t i = 0; i < c.m_Words.size(); ++i) {
                if (c.m_Words[i].m_Kind == Word::eFloat) {
                    EXPECT_FLOAT_EQ(std::bit_cast<float>(words[i]), std::bit_cast<float>(c.m_Words[i].m_Bits))
                        << i;
                } else {
                    EXPECT_EQ(words[i], c.m_Words[i].m_Bits) << i;
                }
            }
            EXPECT_EQ(words.back(), _.m_Bits);
        }
    }

    vNEViewpointRenderData m_Data;
    vNEIBLRecords m_Probes;
    ONK::vRefPtr<vCamera> m_Camera = vCamera::CreateInstance();
    ONK::vSmartPtr<vMaterial> m_Material = vMaterial::CreateInstance(MakeEffect());
    vSemanticContext::Config m_Config;
    vSemanticContext m_Context;
};

TEST_F(vNESemanticsTest, GiveTheView) {
    const double range = std::log(5.0);
    // The viewport is 200 x 100 at (10, 20) and the viewpoint 100 x 50 at (0, 10), so the mapping
    // between them has the offset (10 / 100, 10 / 50) and the scale 2. NearFarExtended adds 10 / 8
    // and 2 * 10 / 8 to the depths. BufferToViewNearPlane is the corner (-1, -2) and the extent 4
    // x 4, halved for the unit plane because near is 2.
    Check({{"PixelSize", {0.005, 0.01}},
           {"RenderPixelSize", {0.0025, 1}},
           {"ViewportToViewpointCoord", {0.1, 0.2, 2, 2}},
           {"ViewpointToViewportCoord", {-0.05, -0.1, 0.5, 0.5}},
           {"ViewpointToViewportRatio", {0.5, 0.5}},
           {"ViewpointFixRatio", {0.5, 1}},
           {"ViewpointSize", {100, 50, 2, 0.5}},
           {"ProjectionMode", {1u}},
           {"MainProjectionMode", {1u}},
           {"NearFarExtended", {2, 10, 1.25, 2.5}},
           {"NearFarLogZ", {0.5, range, 1 / range, 0u}},
           {"NearPlane", {2}},
           {"FarPlane", {10}},
           {"LeftPlane", {-1}},
           {"RightPlane", {3}},
           {"BottomPlane", {-2}},
           {"TopPlane", {2}},
           {"BufferToViewNearPlane", {-1, -2, 4, 4}},
           {"BufferToViewUnitPlane", {-0.5, -1, 2, 2}},
           {"ApertureFocalLength", {100 / 3.0, 100}},
           {"ForegroundColor", {0, 0.5, 1, 0.5}},
           {"GammaCorrection", {2.2f}},
           {"HRTAO.PixelAngle", {0.3 * kPi / 180}},
           {"FrameIndex", {17u}},
           {"InitPass", {1u}},
           {"FixedSizeScaleFactor", {6}},
           {"FixedSizeOrthographicProjectionScaleFactor", {0}},
           {"FixedSizeWorldScaleInverse", {0.5, 0, 0.25}}});

    // Depths from 2 to 10.
    m_Camera->SetProjMatrix(vCamera::Matrix(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -0.25, 0, 0, 0, -1.5, 1));
    // Without perspective the last two words of NearFarExtended become 2 - 10 and -2, and the
    // orthographic factor is 5 instead of 0.
    Check({{"ProjectionMode", {0u}},
           {"NearFarExtended", {2, 10, -8, -2}},
           {"LeftPlane", {-1}},
           {"FixedSizeOrthographicProjectionScaleFactor", {5}}});
}

TEST_F(vNESemanticsTest, GiveLinearColorsToLinearPasses) {
    m_Config.m_ColorSpace = 1;
    constexpr float kHalf = 0.21404114f;
    // Alpha isn't converted and keeps its 0.5. The gamma is compared by its bits, so it has to be
    // exactly 1.
    Check({{"ForegroundColor", {0, kHalf, 1, 0.5}},
           {"MainLightIntensity", {2, 2 * kHalf, 0}},
           {"Dir.Color", {0, kHalf, 0}},
           {"GammaCorrection", {std::bit_cast<uint32_t>(1.0f)}}});
}

TEST_F(vNESemanticsTest, GiveTheLights) {
    constexpr float kUnit = 1.0000001e-6f;
    // Four words make a row, and a vector of three leaves the fourth alone unless a scalar is
    // packed there; Check's extra word covers padding at the very end. Vectors in names ending in
    // RT stay in world space and aren't normalized: (0, 0, 2) is unchanged in Area.MainDirectionRT
    // but (0, 1, 0) in Area.MainDirection.
    Check({{"PointLightCount", {2u}},
           {"DirectionalLightCount", {1u}},
           {"SpotLightCount", {1u}},
           {"Area.NumberOfAreaLightsRT", {3u}},
           {"PointLights", {0, -3, 0, 1, 0, 0.5, 0, kNone, 0, 0, kUnit, _,  //
                            2, -3, 1, 3, 0, 0.5, 0, 6u,    1, 0, 0}},
           {"DirectionalLights", {0, 1, 0, 2, 0, 0.5, 0, kNone}},
           {"SpotLights", {0, 0.5, 0, 1, 0, 1, 0, -1, 0, 0.8, -0.6, 1, 0, 0, kUnit, 2u}},
           {"Point.Position", {0, -3, 0, _, 2, -3, 1}},
           {"Point.Power", {1, _, _, _, 3}},
           {"Point.Attenuation", {0, 0, kUnit, _, 1, 0, 0}},
           {"Point.ShadowLayer", {kNone, _, _, _, 6u}},
           {"Dir.Direction", {0, 1, 0}},
           {"Dir.PowerPerAreaUnit", {2}},
           {"Spot.Phi", {-1}},
           {"Spot.Theta", {1}},
           {"Profile.WorldMatrix", {0, -1, 0, 0, 0, 0, 1, 0, -1, 0, 0, 0, -3, 3,  -3, 1,  //
                                    0, -1, 0, 0, 0, 0, 0, 0, 0,  0, 0, 0, 2,  -3, 1,  1}},
           {"Profile.MapIndex", {9u, _, _, _, _}},
           {"Profile.PowerFactor", {1 / kUnit, _, _, _, 0}},
           {"Profile.NullAngleDir", {0, 1, 0, _, 0, 1, 0}},
           {"Area.Type", {0x503u, _, _, _, 0u, _, _, _, 4u}},
           {"Area.PowerPerAreaUnitRT", {1 / kUnit, _, _, _, 1 / kUnit, _, _, _, 0}},
           {"Area.MainDirection", {0, 1, 0, _, 0, 0, 0, _, 0, 0, 0}},
           {"Area.MainDirectionRT", {0, 0, 2, _, 0, 0, 0, _, 0, 0, 0}},
           {"Area.OtherDirection", {-1, 0, 0, _, -1, 0, 0, _, -1, 0, 0}},
           {"Area.PositionRT", {1, 2, 3, _, 0, 0, 0, _, 0, 0, 0}},
           {"Area.SizeRT", {2, 3, _, _, 1, 0, _, _, 0, 0}}});

    // Outside a pass, only the values of ray tracing and the records remain.
    m_Context.m_Gate = nullptr;
    Check({{"Point.ShadowLayer", {_}},
           {"Area.Type", {_}},
           {"Profile.WorldMatrix", {_}},
           {"Area.TypeRT", {0x503u, _, _, _, 0u, _, _, _, 4u}}});
}

TEST_F(vNESemanticsTest, GiveTheEnvironment) {
    const double root = std::sqrt(5.0);
    // The ground at (0, 0, 1) is (2, -2, 1) in the view. Its clipping plane -y - 2 = 0 is divided
    // by the length of all four coefficients, the root of 1 + 4. The clip volume is shifted by 1
    // along x, so the camera at (1, 2, 3) lies at (0, 2, 3) in it.
    Check({{"IBLDefaultCorrection", {2,   0, 0,  0, 0, 1,    0, 0,  0, 0, 1, 0, 0, 0, 0, 1,  //
                                     2,   0, 0,  0, 0, 0.25, 0, 0,  0, 0, 1, 0, 0, 0, 0, 1,  //
                                     0.5, 0, 0,  0, 0, 4,    0, 0,  0, 0, 1, 0, 0, 0, 0, 1,  //
                                     -3,  3, -3, _, 7, 8,    9, 10, 2, 0, -1}},
           {"IBLCorrection", {2,   0, 0,  0, 0, 1,   0, 0,  0, 0, 1, 0, 0, 0, 0, 1,  //
                              2,   0, 0,  0, 0, 0.5, 0, 0,  0, 0, 1, 0, 0, 0, 0, 1,  //
                              0.5, 0, 0,  0, 0, 2,   0, 0,  0, 0, 1, 0, 0, 0, 0, 1,  //
                              -3,  3, -3, _, 7, 8,   9, 10, 0, 0, 1}},
           {"IBLLocal", {1, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 3, _, 4}},
           {"GroundPosition2", {-1, -2, -2}},
           {"GroundViewPosition", {2, -2, 1}},
           {"GroundViewNormal", {0, 1, 0}},
           {"GroundHeight", {6370999808.0f}},
           {"GroundClippingPlane", {0, -1 / root, 0, -2 / root}},
           {"GroundClippingPlaneInv", {0, 1 / root, 0, 2 / root}},
           {"GroundWorldViewMatrix", {0, 0, -2, 0, -2, 0, 0, 0, 0, 2, 0, 0, 2, -2, 1, 1}},
           {"GroundMatrixViewToPlanet", {0, -1, 0, 0, 0, 0, 1, 0, -1, 0, 0, 0, 1, 2, 3, 1}},
           {"GroundVoxelPosition", {0.25}},
           {"GroundShadowIntensity", {1, 0, 3, 4}},
           {"GroundShadowIntensity2", {0, 6, 7, 8}},
           // An unknown plane is x = 0.
           {"ClippingPlanes", {0, 1, 0, 2, 0, 0, -1, 1}},
           {"ClippingSpheres", {0, 2, 0, 7}},
           {"ClippingVolume.Matrix", {0, -1, 0, 0, 0, 0, 1, 0, -1, 0, 0, 0, 0, 2, 3, 1}},
           {"GlobalClippingPlanes",
            {0, 1, 0, 2, 0, 0, -1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}}});

    // A record that was never set; the viewpoint without records of its own; no camera.
    m_Material->SetParameterInt("u_IBLLocalIndex", 100);
    Check({{"IBLLocal", {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 1, _, 1}}});
    m_Material->SetParameterInt("u_IBLLocalIndex", 3);
    m_Data.m_AmbianceProbes = nullptr;
    m_Data.m_GroundActive = 0;
    m_Context.m_Camera = nullptr;
    // Without a camera the view is the identity, so GroundViewPosition keeps its world
    // coordinates, while GroundPosition2 writes nothing at all.
    Check({{"IBLLocal", {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 1, _, 1}},
           {"GroundVoxelPosition", {-1}},
           {"GroundViewPosition", {0, 0, 1}},
           {"GroundPosition2", {_}},
           {"NearPlane", {0}}});
}

TEST_F(vNESemanticsTest, AreRegisteredWithTheirKinds) {
    std::vector<std::string> perMaterial;
    for (const vSemanticManager::Semantic* const semantic : GetSemantics()) {
        if (semantic->m_Kind == vSemanticManager::ePerMaterial) {
            perMaterial.push_back(semantic->m_Name);
        }
    }
    EXPECT_EQ(perMaterial, (std::vector<std::string>{"IBLLocal", "IBLCorrection", "ClippingPlanes",
                                                     "ClippingSpheres", "ClippingVolume.Matrix"}));
}

TEST_F(vNESemanticsTest, StayInsideTheDestination) {
    constexpr size_t kGuard = 64;
    const vSemanticContext nothing;
    for (const vSemanticManager::Semantic* const semantic : GetSemantics()) {
        SCOPED_TRACE(semantic->m_Name);
        semantic->m_Callback(m_Context, nullptr);
        // An empty context may still lead to a write, but to no more than the one word given here.
        semantic->m_Callback(nothing, std::make_unique<uint32_t>().get());
        // Capacities are in bytes, and one such as 6 ends in the middle of a word, where writing
        // the whole word would pass the end.
        for (uint32_t size = 1; size < 600; ++size) {
            m_Context.m_OutputCapacity = size;
            // Exactly the size, for the address checker; with a guard, for builds without it.
            semantic->m_Callback(m_Context, std::make_unique<uint8_t[]>(size).get());
            std::vector<uint8_t> guarded(size + kGuard, 0xCD);
            semantic->m_Callback(m_Context, guarded.data());
            ASSERT_EQ(std::count(guarded.end() - kGuard, guarded.end(), 0xCD), kGuard) << size;
        }
        m_Context.m_OutputCapacity = 0;
    }
}

TEST_F(vNESemanticsTest, RunOnSeveralThreads) {
    constexpr size_t kWords = 256;
    const std::vector<const vSemanticManager::Semantic*> semantics = GetSemantics();
    const auto runAll = [&] {
        std::vector<Words> results;
        for (const vSemanticManager::Semantic* const semantic : semantics) {
            results.push_back(Evaluate(*semantic, m_Context, kWords));
        }
        return results;
    };
    std::vector<Words> results[8];
    {
        std::vector<std::jthread> threads;
        for (std::vector<Words>& result : results) {
            // result is itself a reference, so the capture binds the array element and not
            // something that ends with the loop pass. No two threads share an element, and leaving
            // the block joins them all before the results are read.
            threads.emplace_back([&] { result = runAll(); });
        }
    }
    const std::vector<Words> expected = runAll();
    for (const std::vector<Words>& result : results) {
        EXPECT_EQ(result, expected);
    }
}

TEST_F(vNESemanticsTest, FillPassThroughBuffersAgain) {
    const vSemanticManager::UpdaterFactory create =
        vSemanticManager::Find("PassThroughGenericUpdater")->m_Factory;
    static std::string s_Calls;
    static uint32_t s_Capacity;
    // Notes the letter already in the buffer, which reveals the offset of the call: c stands at 2.
    const auto record = [](const vSemanticContext& context, void* output) {
        s_Calls += *static_cast<char*>(output);
        s_Capacity = context.m_OutputCapacity;
    };
    vDynamicCBDesc desc;
    // Entries run by index and then in list order, so the offsets are 2, 1 and 0. Offset 4 equals
    // m_Size and is skipped, and the last call made starts at 0, where the capacity is the whole 4
    // bytes.
    desc.m_Entries[0] = {{record, 2}, {record, 1}};
    desc.m_Entries[2] = {{record, 0}, {record, 4}};
    desc.m_Size = 4;
    EXPECT_EQ(create(m_Context, desc), nullptr);

    struct PassThrough : vPassThroughUnsafeContext {
        PassThrough() : vPassThroughUnsafeContext(1, 1) {}
        uint8_t Update() override { return 0; }
        uint32_t GetStereoLayout() override { return 0; }
    } passThrough;
    m_Context.m_PassThrough = &passThrough;
    const std::unique_ptr<vConstantBufferUpdater> updater(create(m_Context, desc));
    ASSERT_NE(updater, nullptr);
    EXPECT_TRUE(updater->IsPassThrough());
    char buffer[] = "abcd";
    updater->Update(buffer);
    EXPECT_EQ(s_Calls, "cba");  // the last one lies outside the buffer
    EXPECT_EQ(s_Capacity, 4u);
}

}  // namespace
