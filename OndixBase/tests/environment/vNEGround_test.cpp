/*
 * Checks a ground from its placement to the nodes that draw it. A test sets up the plane, the
 * scene box, the lights or the viewpoint, calls Refresh or Rebuild, and reads the result from
 * m_Data and from the materials of the nodes. Refresh has to notice by itself when the scene or
 * the view moves; Rebuild marks everything dirty first and is for changed settings of the plane.
 * Most expected numbers follow from the radius of the scene, which SetScene fixes.
 */
#include "environment/vNEGround.h"

#include <Arbor/Kel3DViewpoint.h>
#include <Kiln/vEffect.h>
#include <Kiln/vGeometry.h>
#include <Kiln/vNullCS.h>

#include <algorithm>
#include <functional>

#include "SharedEngine.h"
#include "TestSupport.h"
#include "viewdata/vNEShadows.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// Opens the protected list of nodes to the tests.
struct NodeList : vNullCS {
    const auto& GetNodes() const { return m_Nodes; }
};

class vNEGroundTest : public SharedEngine {
protected:
    vNEGroundTest() {
        for (const char* name :
             {"Ambiance_Ground_Basic", "Ambiance_Ground_FacticeCatcher", "Ambiance_Ground_Physical",
              "Ambiance_Ground_MultiPhysical", "Ambiance_Ground_Tessellation", "own"}) {
            vEffect::Desc desc;
            desc.m_Techniques = {"Default", "Ground", "Grid"};
            vResourceManager::GetInstance()->Declare("Effect", name, vEffect::CreateInstance(desc));
        }
        SetScene(10);
        m_Plane.m_Active = m_Plane.m_Material = 1;
        // Lets a ground that has faded out completely lose its nodes, so the tests can count them.
        m_Plane.m_HideWhenFaded = 1;
        m_Plane.m_Color = {255, 0, 0, 255};
        // From above, along the ground's normal.
        m_Viewpoint->Set({0, 0, 100}, {0, 0, -1}, {0, 1, 0});
    }

    // A flat scene: it lies on the ground, whose radius is that of the scene.
    void SetScene(double radius) {
        // The half sides of 0.6 and 0.8 make the half diagonal the radius itself: for 10 they are
        // 6 and 8.
        m_Data.m_SceneBoxMin = {-0.6 * radius, -0.8 * radius, 0};
        m_Data.m_SceneBoxMax = {0.6 * radius, 0.8 * radius, 0};
    }
    // Placement comes first and is written to m_Data, which the last step gets along with the
    // nodes. m_Ground, m_Data and m_Nodes stay from call to call, so a refresh can be compared
    // with the one before.
    void Refresh() {
        m_Ground.UpdatePlacement(m_Plane, &m_Shadows, m_Support, m_Data);
        m_Ground.WritePlacement(m_Data);
        m_Ground.Refresh(m_Plane, m_Environment, *m_Viewpoint, &m_Shadows, m_Data, m_Nodes);
    }
    void Rebuild() {
        m_Ground.DirtifyAll();
        Refresh();
    }

    size_t CountNodes() const { return m_Nodes.GetNodes().size(); }
    // Needs a node that exists and draws a vGeometry, as the cast isn't checked; tests assert the
    // number of nodes before they ask.
    const vGeometry::Group& GetGroup(size_t node) const {
        return static_cast<const vGeometry&>(*m_Nodes.GetNodes()[node]->m_Renderable).GetGroups()[0];
    }
    vMaterial& GetMaterial(size_t node = 0) const { return *GetGroup(node).m_Entries[0].m_Material; }
    std::array<float, 4> GetValues(const char* name, size_t node = 0) const {
        // Starts from -1, which no test expects, so a parameter that was never set can't pass for
        // 0.
        std::array<float, 4> values = {-1, -1, -1, -1};
        GetMaterial(node).GetParameterFloat4(name, values.data());
        return values;
    }
    // 0 when it is off
    int GetOption(const char* name) const {
        return std::max(int{vShaderOptions::GetValue(GetMaterial().GetOptions(), name)}, 0);
    }

    TestSupport m_Support;
    // Members are made in the order of their declaration: m_Support has to come before the
    // environment that it gives, and that before the plane within it.
    KelRurInfiniteEnvironmentExtendedData& m_Environment = m_Support.UseEnvironment();
    KelRurPlaneEnvExtendedData& m_Plane = m_Environment.m_Planes[0];
    KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    vNEShadows m_Shadows;
    vNEViewpointRenderData m_Data;
    NodeList m_Nodes;
    vNEGround m_Ground;
};

using Values = std::array<float, 4>;

// Checks all that is drawn for a surface with main lines and sub-lines: a node for each, in this
// order, with its technique, masks, priority and size.
TEST_F(vNEGroundTest, DrawsTheSurfaceAndItsGrid) {
    // The extent enlarges the surface alone: 3 * 10 = 30, which is also the ground's radius in
    // m_Data, while both grids keep the scale of 10.
    m_Plane.m_ExtentFactor = 3;
    m_Plane.m_Grid = 1;
    m_Plane.m_GridLineCount = 11;
    m_Plane.m_GridSubdivisions = 1;
    m_Plane.m_GridSubLineColor = {0, 255, 0, 255};
    m_Plane.m_Brightness = 0.5f;
    Refresh();
    ASSERT_EQ(CountNodes(), 3u);
    const struct {
        const char* m_Technique;
        uint64_t m_Mask, m_NodeMask;
        uint8_t m_Layer;
        double m_Scale;
    } nodes[] = {{"Ground", 1 << 5, 1 << 5, 0, 30},
                 {"Grid", 1 << 6, 1 << 25 | 1 << 6, 2, 10},
                 {"Grid", 1 << 6, 1 << 25 | 1 << 6, 2, 10}};
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_STREQ(GetMaterial(i).GetTechniqueName(), nodes[i].m_Technique);
        EXPECT_EQ(GetGroup(i).m_Mask, nodes[i].m_Mask);
        EXPECT_EQ(GetGroup(i).m_Entries[0].m_Priority, nodes[i].m_Layer);
        EXPECT_EQ(GetGroup(i).m_Entries[0].m_GeometryId, i == 2) << "the sub-lines lie over the main lines";
        EXPECT_EQ(m_Nodes.GetNodes()[i]->m_FilterMask, nodes[i].m_NodeMask);
        EXPECT_NEAR(vRenderMatrix::Get(m_Nodes.GetNodes()[i]->m_WorldMatrix)[0], nodes[i].m_Scale, 1e-5);
    }
    EXPECT_EQ(GetValues("u_GroundColor"), (Values{0.5f, 0, 0, 1}));
    EXPECT_EQ(GetValues("u_GroundColor", 2), (Values{0, 0.5f, 0, 1}));
    EXPECT_FLOAT_EQ(m_Data.m_GroundRadius, 30);

    // The other ground lies over this one.
    m_Ground.SetIndex(1);
    Refresh();
    ASSERT_EQ(CountNodes(), 3u);
    EXPECT_EQ(GetGroup(0).m_Mask, 1u << 7);
    EXPECT_EQ(GetGroup(1).m_Mask, 1u << 7);
    EXPECT_EQ(GetGroup(1).m_Entries[0].m_Priority, 3);

    m_Ground.Hide(m_Nodes);
    EXPECT_EQ(CountNodes(), 0u);
}

// Goes through the kinds of surface and checks which effect, mesh and options they lead to, and
// that nothing is drawn when there is no surface or no such effect.
TEST_F(vNEGroundTest, DrawsWhatTheTextureTypeAsksFor) {
    m_Plane.m_TextureType = KelRurPlaneEnvExtendedData::eShader;
    KelRurPlaneShaderData& shader = m_Plane.m_ShaderData;
    // With 8 points a side a list has 7 * 7 * 6 = 294 indices. The tessellation effect takes 8 as
    // patches a side, 8 * 8 * 4 = 256.
    shader.m_TessellationCount = 8;
    // Both normal maps are named, but each effect looks at the one it knows and "own" at neither.
    // The base colour map has an empty name, which counts as no map.
    shader.m_Parameters.SetParamTexture("s_NormalMap", KelString("unknown"), 0);
    shader.m_Parameters.SetParamTexture("s_NormalMap2", KelString("unknown"), 0);
    shader.m_Parameters.SetParamTexture("s_BaseColorMap", KelString(), 0);
    const struct {
        const char* m_Effect;
        const char* m_Option;  // the one that is on
        uint32_t m_IndexCount;
        bool m_HasQuad;
    } effects[] = {{"Ambiance_Ground_Physical", "NORMAL_MAP", 294, false},
                   {"Ambiance_Ground_MultiPhysical", "NORMAL_MAP2", 294, false},
                   {"Ambiance_Ground_Tessellation", "NORMAL_MAP", 256, true},
                   {"own", nullptr, 294, false}};
    for (const auto& effect : effects) {
        SCOPED_TRACE(effect.m_Effect);
        shader.m_EffectName = effect.m_Effect;
        Rebuild();
        ASSERT_EQ(CountNodes(), 1u);
        EXPECT_EQ(GetGroup(0).m_Entries[0].m_Primitives[0]->m_Count, effect.m_IndexCount);
        // Patches can't serve for ray queries as they are, so that node carries a second
        // renderable beside the one that is drawn.
        EXPECT_EQ(m_Nodes.GetNodes()[0]->GetBVHRenderable() != nullptr, effect.m_HasQuad);
        for (const char* option : {"NORMAL_MAP", "NORMAL_MAP2", "BASECOLOR_MAP", "ROUGHNESS_MAP"}) {
            const bool isOn = effect.m_Option != nullptr && std::string_view(option) == effect.m_Option;
            EXPECT_EQ(GetOption(option), isOn ? 1 : 0) << option;
        }
    }
    // No effect was declared under this name, so the surface of the former round has to go as
    // well.
    shader.m_EffectName = "missing";
    Rebuild();
    EXPECT_EQ(CountNodes(), 0u);

    m_Plane.m_TextureType = KelRurPlaneEnvExtendedData::eFacticeCatcher;
    m_Plane.m_FacticeCatcherData.m_Shadow = 1;
    Rebuild();
    ASSERT_EQ(CountNodes(), 1u);
    EXPECT_EQ(GetOption("SHADOW_CATCHER"), 1);
    EXPECT_EQ(GetOption("MIRROR_CATCHER"), 0);
    m_Plane.m_TextureType = KelRurPlaneEnvExtendedData::eNoSurface;
    Rebuild();
    EXPECT_EQ(CountNodes(), 0u);
}

// Checks the values for the edge and the mirror, first without screen space reflections and then
// with their mirror on.
TEST_F(vNEGroundTest, TellsTheSurfaceItsEdgeAndItsMirror) {
    m_Plane.m_ExtentFactor = 2;
    m_Plane.m_RadiusRatio = 10;
    m_Plane.m_MirrorCoefficient = 0.5f;
    m_Plane.m_MirrorRoughness = 35;
    Refresh();
    EXPECT_EQ(GetValues("u_RadiusRatio"), (Values{0.08f, 0.8f, 0.08f, 0.1875f}));
    float roughness = -1;
    // Without that mirror the parameter isn't set at all, so reading it has to fail.
    EXPECT_TRUE(FAILED(GetMaterial().GetParameterFloat("u_MirrorRoughness", roughness)));

    m_Plane.m_PlacementMode = 5;
    // From here on the roughness is passed; the host's 35 arrives as 0.5.
    m_Environment.m_GlobalLighting.m_SSR.emplace().m_Mirror = 1;
    Rebuild();
    EXPECT_EQ(GetValues("u_RadiusRatio"), (Values{0.08f, 0.8f, 0.08f, 0.8f}));
    GetMaterial().GetParameterFloat("u_MirrorRoughness", roughness);
    EXPECT_EQ(roughness, 0.5f);
}

TEST_F(vNEGroundTest, LimitsTheHostsTessellation) {
    m_Plane.m_TextureType = KelRurPlaneEnvExtendedData::eShader;
    m_Plane.m_ShaderData.m_EffectName = "own";
    // A count of 0 is raised to 2 points a side, one cell of 6 indices. The largest one is cut to
    // 2048 points, which makes 2047 * 2047 cells.
    const std::pair<uint32_t, uint32_t> cases[] = {{0, 6}, {0xFFFFFFFF, 2047 * 2047 * 6}};
    for (const auto& [count, indexCount] : cases) {
        m_Plane.m_ShaderData.m_TessellationCount = count;
        Rebuild();
        ASSERT_EQ(CountNodes(), 1u);
        EXPECT_EQ(GetGroup(0).m_Entries[0].m_Primitives[0]->m_Count, indexCount);
        float values[2] = {};
        GetMaterial().GetParameterFloat2("u_NumTesselation", values);
        // The two values are the count and its inverse, so their product is 1 whatever the limit
        // made of the count.
        EXPECT_FLOAT_EQ(values[0] * values[1], 1);
    }
}

// Checks the alpha against the angle between view and normal, 1 - (1 - cos)^exponent. A cosine of
// 0.6 with exponent 2 gives 1 - 0.4 * 0.4 = 0.84.
TEST_F(vNEGroundTest, FadesWithTheDirectionOfTheView) {
    m_Plane.m_FadeExponent = 2;
    const struct {
        // With projection 0 the sight direction counts. With 1 it is the eye's position: {0, 8, 6}
        // is 10 away from the centre, which gives 6 / 10 = 0.6 although the sight goes straight
        // down.
        uint32_t m_Projection;
        KelMathPoint m_Eye;
        KelMathDirection m_Sight;
        // From below the ground vanishes, unless it has two sides and fades there as it does from
        // above.
        uint32_t m_IsTwoSided;
        float m_Alpha;  // 0: not drawn
    } cases[] = {
        {0, {0, 0, 9}, {0, 0, -1}, 0, 1},     {0, {0, 0, 9}, {0.8, 0, -0.6}, 0, 0.84f},
        {0, {0, 0, 9}, {0, 0, 1}, 0, 0},      {0, {0, 0, 9}, {0, 0, 1}, 1, 1},
        {1, {0, 8, 6}, {0, 0, -1}, 0, 0.84f}, {1, {0, 8, -6}, {0, 0, 1}, 0, 0},
        {1, {0, 8, -6}, {0, 0, 1}, 1, 0.84f},
    };
    bool wasDrawn = false;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        m_Viewpoint->SetProjectionType(c.m_Projection);
        m_Viewpoint->Set(c.m_Eye, c.m_Sight, {0, 1, 0});
        m_Plane.m_TwoSided = c.m_IsTwoSided;
        // Set anew for each case. When the ground appears or disappears, the lower 16 bits go to 0
        // and the upper part goes up by one, 0x10007 to 0x20000; otherwise the index stays.
        const uint32_t index = m_Data.m_HRTAOFrameIndex = 0x10007;
        Rebuild();
        const bool isDrawn = c.m_Alpha > 0;
        ASSERT_EQ(CountNodes(), isDrawn ? 1u : 0u);
        if (isDrawn) {
            EXPECT_NEAR(GetValues("u_GroundColor")[3], c.m_Alpha, 1e-5);
        }
        // What came or went is accumulated anew.
        EXPECT_EQ(m_Data.m_HRTAOFrameIndex, isDrawn != wasDrawn ? 0x20000 : index);
        wasDrawn = isDrawn;
    }
}

// Checks which lights shade the ground. A directional light does so wherever its position is, the
// others only from above it: the spot at height 0 and the omni at -1 get an intensity of 0 but
// keep their slots.
TEST_F(vNEGroundTest, ShadesOnlyWhatLiesBelowTheLight) {
    using Light = vNEShadowLight;
    const auto add = [this](Light::EKind kind, double height, float intensity) {
        Light& light = m_Shadows.m_Lights.emplace_back();
        light.m_Kind = kind;
        light.m_Position = {0, 0, height};
        light.m_Intensity = intensity;
        light.m_DualQualityExcluded = height < 0;
        light.m_GroundBlurRatio = 1.5f;
    };
    add(Light::eDirectional, -1, 0.1f);
    add(Light::eSpot, 1, 0.2f);
    add(Light::eSpot, 0, 0.3f);
    add(Light::eOmni, -1, 0.4f);
    // Together these make nine lights for eight slots, so the last one is left out.
    for (int i = 0; i < 5; ++i) {
        add(Light::eOmni, 1, 0.5f);
    }
    Refresh();
    EXPECT_EQ(m_Data.m_GroundShadowIntensity, (Values{0.1f, 0.2f, 0, 0}));
    EXPECT_EQ(m_Data.m_GroundShadowIntensity2, (Values{0.5f, 0.5f, 0.5f, 0.5f}));
    // The mask follows the exclusion flag and not the intensity: light 3 is marked although it
    // gives no shadow.
    EXPECT_EQ(m_Data.m_GroundShadowMasks, (std::array<uint8_t, 8>{1, 0, 0, 1}));
    EXPECT_EQ(GetValues("u_ShadowsBlurDelta2"), (Values{0.25f, 0.25f, 0.25f, 0.25f}));

    // The slots of lights that are gone have to go back to 0, or the material would keep their old
    // values.
    m_Shadows.m_Lights.resize(1);
    m_Ground.DirtifyShadows();
    Refresh();
    EXPECT_EQ(GetValues("u_ShadowsBlurDelta"), (Values{0.25f, 0, 0, 0}));
}

// Checks the shift of the grid, which is the plane's origin less whole spacings: 3 stays 3, and -9
// becomes -1 with a spacing of 4.
TEST_F(vNEGroundTest, KeepsTheGridOnThePlanesOrigin) {
    m_Plane.m_Material = 0;
    m_Plane.m_Grid = 1;
    const struct {
        uint32_t m_Mode;
        double m_Origin;
        float m_Spacing;
        // In tenths of the scene's radius of 10. A whole multiple leaves one full spacing, so 8
        // gives 4 and -8 gives -4, which shows the same lines as no shift. In mode 4 the host's
        // offset of 10 counts instead: -10 + 8 = -2.
        float m_Offset;
    } cases[] = {
        {0, 0, 4, 0},      {0, 3, 4, 0.3f}, {0, -9, 4, -0.1f},
        {0, -8, 4, -0.4f}, {0, 8, 4, 0.4f}, {4, 3, 4, -0.2f},  // where the host wants it
        {0, 1, 1e-30f, 0}, {0, 3, 0, 0},
    };
    m_Plane.m_GridLineCount = 3;
    m_Plane.m_GridOffset = {10, 0};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        m_Plane.m_PlacementMode = c.m_Mode;
        m_Plane.m_PlaneOrigin = {c.m_Origin, 0, 0};
        m_Plane.m_GridSpacing = c.m_Spacing;
        Rebuild();
        ASSERT_EQ(CountNodes(), 1u);
        const float radius = m_Data.m_GroundRadius;
        // The material holds the shift in units of the ground's radius, so it is scaled back
        // before the comparison.
        EXPECT_NEAR(GetValues("u_DeltaPosition")[0] * radius, c.m_Offset * 10, 1e-5);
    }
}

// Checks that the ground follows the size of the scene on a plain refresh, stands still while it
// is frozen, and catches up afterwards.
TEST_F(vNEGroundTest, FollowsTheSceneUnlessItIsFrozen) {
    m_Plane.m_Grid = 1;
    m_Plane.m_GridSpacing = 1;
    m_Plane.m_TextureType = KelRurPlaneEnvExtendedData::eShader;
    m_Plane.m_ShaderData.m_EffectName = "own";
    m_Plane.m_ShaderData.m_Lit = 1;
    m_Plane.m_Brightness = 0.5f;
    m_Data.m_AreaLights.resize(3);
    m_Data.m_ProfileLights.resize(2);
    m_Data.m_ProfileMapIndices.resize(2);

    l_KelSupportSettings& settings = m_Support.m_Host;
    const auto follow = [&] { settings.m_GroundUpdateLocked = settings.m_DynamicMode = false; };
    // There are two ways to freeze the ground: the host's lock, or the dynamic mode with its
    // quality flag set. Both are undone by follow.
    const std::function<void()> freezes[] = {
        [&] { settings.m_GroundUpdateLocked = true; },
        [&] {
            settings.m_DynamicMode = true;
            settings.m_DynamicQuality.m_Flags = 1;
        },
    };
    for (const auto& freeze : freezes) {
        SCOPED_TRACE(&freeze - freezes);
        follow();
        SetScene(20);
        Refresh();
        EXPECT_FLOAT_EQ(m_Data.m_GroundRadius, 20);
        ASSERT_EQ(CountNodes(), 2u);
        // 43 lines and three more positions, of two lines each
        EXPECT_EQ(GetGroup(1).m_Entries[0].m_Primitives[0]->m_Count, 4u * 45);
        // The materials were built anew and still have all that the other steps give them.
        EXPECT_EQ(GetValues("u_GroundColor")[0], 0.5f);
        EXPECT_EQ(GetOption("NumberOfAreaLights"), 3);
        EXPECT_EQ(GetOption("NumberOfLightsWithProfile"), 2);
        EXPECT_EQ(GetOption("LightProfileMapAsArray"), 1);

        freeze();
        SetScene(10);
        Refresh();
        EXPECT_FLOAT_EQ(m_Data.m_GroundRadius, 20);
        // The scene doesn't change again here; the ground still has to notice that it is behind
        // and go from 20 to 10.
        follow();
        Refresh();
        EXPECT_FLOAT_EQ(m_Data.m_GroundRadius, 10);
    }
}

// The host may fix the ground before there is anything to stand on it, or lock it.
TEST_F(vNEGroundTest, AFixedGroundKeepsItsPlaceAndALockedOneItsFirstSize) {
    m_Plane.m_Grid = 1;
    m_Plane.m_GridSpacing = 1;
    m_Plane.m_PlaneOrigin = {0, 0, -5};
    for (const uint32_t mode : {4, 5}) {
        for (const bool isLocked : {false, true}) {
            m_Plane.m_PlacementMode = mode;
            m_Support.m_Host.m_GroundUpdateLocked = isLocked;
            // A new ground for each combination, because a locked one holds on to the first size
            // it has seen.
            vNEGround ground;
            // The order matters. A radius of 0 isn't kept as the first size, so a locked ground
            // goes 0, 10, 10 and an unlocked one 0, 10, 20.
            for (const double radius : {0, 10, 20}) {
                SetScene(radius);
                ground.UpdatePlacement(m_Plane, nullptr, m_Support, m_Data);
                ground.WritePlacement(m_Data);
                ground.Refresh(m_Plane, m_Environment, *m_Viewpoint, nullptr, m_Data, m_Nodes);
                const double seen = isLocked ? std::min(radius, 10.0) : radius;
                EXPECT_FLOAT_EQ(m_Data.m_GroundRadius, seen);
                EXPECT_EQ(m_Data.m_GroundPosition.z, -5);
                // Without a radius there is no room for lines, and only the surface has a node.
                ASSERT_EQ(CountNodes(), radius > 0 ? 2u : 1u);
                if (radius > 0) {
                    // Twice the radius in lines, and five more, of two lines each
                    EXPECT_EQ(GetGroup(1).m_Entries[0].m_Primitives[0]->m_Count, 4 * (2 * seen + 5));
                }
            }
            // The nodes are shared by all these grounds, so each takes its own out before it ends;
            // otherwise the next count would include them.
            ground.Hide(m_Nodes);
        }
    }
}

// Checks that the fading follows the ground's place and not just the viewpoint, which stays the
// same here.
TEST_F(vNEGroundTest, FadesWhenTheSceneMovesIt) {
    m_Plane.m_FadeExponent = 1;
    m_Viewpoint->SetProjectionType(1);
    // The eye lies in the plane of the ground, so the cosine is 0 and nothing is drawn.
    m_Viewpoint->Set({0, 30, 0}, {0, -1, 0}, {0, 0, 1});
    Refresh();
    ASSERT_EQ(CountNodes(), 0u);
    // The ground sinks with the scene to z = -40. From its centre the eye is now at {0, 30, 40},
    // 50 away, and 40 / 50 = 0.8 is the alpha for an exponent of 1.
    m_Data.m_SceneBoxMin.z = -40;
    m_Data.m_SceneBoxMax.z = -40;
    Refresh();
    ASSERT_EQ(CountNodes(), 1u);
    EXPECT_NEAR(GetValues("u_GroundColor")[3], 0.8f, 1e-5);
}

}  // namespace
