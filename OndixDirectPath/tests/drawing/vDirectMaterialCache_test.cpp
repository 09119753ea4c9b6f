/*
 * Checks the materials that a cache hands out for keys describing a draw. SetupMaterial writes
 * shader options into the key, adds flags for the draw and returns a material that equal keys
 * share. BeginRefresh and Refresh later bring the materials up to date and, if forced, give back
 * those that nobody holds. The first fixture covers materials made from the key alone, the second
 * those that come from a graphic material of the host, a style or the view's appearance.
 */
#include "drawing/vDirectMaterialCache.h"

#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelRurRenderingStyleSet.h>
#include <Arbor/KelViewMode.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vZEFXEffect.h>
#include <gtest/gtest.h>

#include <functional>
#include <set>

#include "MaterialFixture.h"
#include "Reports.h"
#include "engine/vNEDefaultResources.h"
#include "environment/vNEClippingVolumeCache.h"
#include "materials/vNEMaterialCache.h"
#include "materials/vNEMaterialPool.h"
#include "vPhysicalMaterial.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using Effect = vNEDefaultResources::Effect;
using Flags = vDirectMaterialFlags;
using Key = vDirectMaterialKey;

// Colours hold red in the highest byte and alpha in the lowest, so 0x80 at the end is an alpha of
// 128.
constexpr uint32_t kRed = 0xFF0000FF;
constexpr uint32_t kTranslucentRed = 0xFF000080;

class DirectMaterials : public testing::Test {
protected:
    DirectMaterials() {
        vResourceManager::CreateInstance();
        auto& resources = *vResourceManager::GetInstance();
        // Effects are found by name. They are declared before the default resources are created,
        // so that these can find them.
        for (const char* const name :
             {"BaseShaded", "BasePoint", "GASLook0", "FixedSize", "CameraFacingArrow", "RefPlane"}) {
            resources.Declare("PZEFX_1", name, vEffect::CreateInstance());
        }
        resources.Declare("Texture", "volumeNoise3D", m_Noise.Get());
        vNEDefaultResources::CreateInstance();
        m_Cache.SetMaterialCache(&m_HostCache);
    }
    // This body runs before the members are destroyed, so the caches and their materials go when
    // the default resources are already gone.
    ~DirectMaterials() override { vNEDefaultResources::DestroyInstance(); }

    // As a build fills it for a node without anything special.
    static Key MakeKey(uint32_t color = kRed) {
        Key key;
        key.m_Color = color;
        key.m_CappingValue = 0;
        return key;
    }
    using Test::SetUp;
    // Takes a copy of the key, because SetupMaterial writes into it and the tests change and reuse
    // theirs. The flags start at 0, as they are input as well as output and would otherwise add up
    // over several calls.
    vMaterial* SetUp(Key key) {
        m_Flags = 0;
        return m_Cache.SetupMaterial(key, m_Flags, m_Appearance, m_RenderData, m_Appearance.m_ViewMode);
    }
    bool IsTransparent() const { return (m_Flags & Flags::eTransparent) != 0; }
    // BeginRefresh has to come first, since it decides how much the second call does. Without
    // force, unused materials stay in the cache.
    void Refresh(bool force = false) {
        m_Cache.BeginRefresh(force);
        m_Cache.Refresh(m_Appearance, m_RenderData);
    }
    static bool Has(const vMaterial* material, Effect effect) {
        return material != nullptr &&
               material->GetEffect() == vNEDefaultResources::GetInstance()->GetEffect(effect);
    }
    static vTextureResource* MakeTexture() {
        return vTextureResource::CreateInstance(vTexture::ResourceDesc(
            vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 1, 1, 1, 1, false));
    }
    static int32_t GetInt(const vMaterial* material, const char* name) {
        // Stays -99 if the material lacks the parameter, which keeps that apart from the -1 that
        // ends a list of clip planes.
        int32_t value = -99;
        material->GetParameterInt(name, value);
        return value;
    }

    // Initialised before the constructor body, which declares it as a resource.
    const ONK::vSmartPtr<vTextureResource> m_Noise = MakeTexture();
    vNEClippingVolumeCache m_ClippingVolumes;
    // Refers to the clipping volumes, which therefore stand before it.
    vNEMaterialCache m_HostCache{m_ClippingVolumes};
    vNEAppearance m_Appearance;
    vNEViewpointRenderData m_RenderData;
    // Declared after the host's cache it points to, and so destroyed before it.
    vDirectMaterialCache m_Cache;
    uint32_t m_Flags = 0;  // of the last set-up
};

TEST_F(DirectMaterials, HaveTheShaderOptionsOfTheirDraw) {
    constexpr uint32_t kOther = eKelBackgroundGhosts | eKelBackgroundSurfaces;
    // An expected -1 means that the option is absent. Clip planes end at the first -1: {3, 5, -1,
    // 9, 0, 0, -1} counts as 2, since the 9 lies behind the end, and six planes before the last -1
    // count as 6. The flags of a case go into the set-up, so an unlit draw has no clipping option
    // in spite of its plane.
    const struct {
        std::function<void(Key&, vNEAppearance&)> m_Change;
        uint32_t m_Flags;
        uint32_t m_Option;
        int32_t m_Value;
    } cases[] = {
        {[](Key& key, auto&) { key.m_ClipPlanes = {3, 5, -1, 9, 0, 0, -1}; }, 0,
         vShaderOptions::eClippingPlaneCount, 2},
        {[](Key& key, auto&) { key.m_ClipPlanes = {0, 1, 2, 3, 4, 5, -1}; }, 0,
         vShaderOptions::eClippingPlaneCount, 6},
        {[](Key& key, auto&) { key.m_ClipPlanes[0] = 3; }, 0, vShaderOptions::eClipping, 1},
        {[](Key& key, auto&) { key.m_ClipPlanes[0] = 3; }, Flags::eUnlit, vShaderOptions::eClipping, -1},
        // All bits: a node without curves.
        {[](Key&, auto&) {}, 0, vShaderOptions::eCurveClipping, -1},
        {[](Key& key, auto&) { key.m_CurveClippingIds = 6; }, 0, vShaderOptions::eCurveClipping, 6},
        {[](Key& key, auto&) { key.m_ClipVolume = 7; }, 0, vShaderOptions::eClippingVolume, -1},
        {[](Key& key, auto&) { key.m_ClipVolume = key.m_ClipVolumeDistanceMode = 2; }, 0,
         vShaderOptions::eClippingVolumeDirection, 0xFFFF},
        {[](Key& key, auto&) { key.m_Kind = vDirectDrawKind::Wire; }, 0, vShaderOptions::eNoOffset, 1},
        {[](Key& key, auto&) { key.m_Kind = vDirectDrawKind::Other; }, 0, vShaderOptions::eNoOffset, -1},
        {[](Key&, auto&) {}, 0, vShaderOptions::eNoReceivedShadows, 1},
        {[](Key&, auto&) {}, Flags::eReceivesShadows, vShaderOptions::eNoReceivedShadows, -1},
        // Only what lies in the other space than the one shown.
        {[](Key&, auto& appearance) { appearance.m_Background3DViewMode = kOther; }, 0,
         vShaderOptions::eOtherSpaceA, -1},
        {[](Key&, auto& appearance) { appearance.m_Background3DViewMode = kOther | eKelBackgroundIsOther; },
         0, vShaderOptions::eOtherSpaceA, 1},
        {[](Key&, auto& appearance) { appearance.m_Background3DViewMode = kOther | eKelBackgroundIsOther; },
         Flags::eMainSpace, vShaderOptions::eOtherSpaceA, -1},
        {[](Key&, auto& appearance) { appearance.m_Background3DViewMode = kOther; }, Flags::eMainSpace,
         vShaderOptions::eOtherSpaceSurface, 1},
        {[](Key& key, auto&) { key.m_ProjectorMode = 4; }, Flags::eDecalMaterial,
         vShaderOptions::eProjectorMode, 4},
        {[](Key& key, auto&) { key.m_ProjectorMode = 4; }, 0, vShaderOptions::eProjectorMode, -1},
    };
    for (const auto& test : cases) {
        // Key and appearance are made anew for each case, as the changes of earlier ones would
        // pile up. The flags are copied because the call writes to them. A failure prints the
        // index of its case.
        Key key = MakeKey();
        vNEAppearance appearance;
        test.m_Change(key, appearance);
        uint32_t flags = test.m_Flags;
        m_Cache.SetupMaterial(key, flags, appearance, m_RenderData, 0);
        EXPECT_EQ(vShaderOptions::GetValue(key.m_ShaderOptions, test.m_Option), test.m_Value)
            << &test - &cases[0];
    }
    const char* const topologies[] = {"PointPrimitives",    "LinePrimitives",     "LinePrimitives",
                                      "TrianglePrimitives", "TrianglePrimitives", "TrianglePrimitives",
                                      "LinePrimitives",     "TrianglePrimitives"};
    // The index is the number of the topology. The first seven are supported; number 7 isn't and
    // falls back to triangles.
    for (uint16_t i = 0; i < std::size(topologies); ++i) {
        // Asked before each set-up, so a report for one of the numbers 0 to 6 would fail here. The
        // report of number 7 is met after the loop.
        EXPECT_FALSE(WasReported("Unsupported Topology"));
        Key key = MakeKey();
        key.m_Topology = i;
        m_Cache.SetupMaterial(key, m_Flags, m_Appearance, m_RenderData, 0);
        EXPECT_EQ(vShaderOptions::GetValue(key.m_ShaderOptions, topologies[i]), 1) << i;
    }
    EXPECT_TRUE(WasReported("Unsupported Topology"));
}

TEST_F(DirectMaterials, SuitTheirVerticesAndColours) {
    // Shows which property wins when several are set: points keep their effect even on a reference
    // plane, an arrow facing the camera comes before a fixed size, and a reference plane comes
    // before text.
    const struct {
        vDirectDrawKind m_Kind;
        uint8_t m_KeyFlags;
        Effect m_Effect;
    } cases[] = {
        {vDirectDrawKind::Face, 0, Effect::BaseShaded},
        {vDirectDrawKind::Point, Key::eReferencePlane, Effect::BasePoint},
        {vDirectDrawKind::Face, Key::eFixedSize | Key::eCameraFacingArrow, Effect::CameraFacingArrow},
        {vDirectDrawKind::Face, Key::eFixedSize, Effect::FixedSize},
        {vDirectDrawKind::Face, Key::eText | Key::eReferencePlane, Effect::ReferencePlane}};
    for (uint32_t i = 0; i < std::size(cases); ++i) {
        // Gives each case another blue value and thereby a key of its own, so the material of an
        // earlier case can't be returned.
        Key key = MakeKey(kRed + (i << 8));
        key.m_Kind = cases[i].m_Kind;
        key.m_Flags = cases[i].m_KeyFlags;
        EXPECT_TRUE(Has(SetUp(key), cases[i].m_Effect)) << i;
    }

    // The default values scale the colour. Red is 1 * 0.5 = 0.5, and green is 0x66 / 255 = 0.4,
    // which becomes 0.2. Alpha isn't scaled and stays 128 / 255.
    m_Appearance.m_DefaultMaterialValues = {0.5f, 0, 0};
    const vMaterial* const material = SetUp(MakeKey(0xFF660080));
    EXPECT_TRUE(IsTransparent());
    float color[4] = {};
    material->GetParameterFloat4("u_DiffuseColor", color);
    EXPECT_FLOAT_EQ(color[0], 0.5f);
    EXPECT_FLOAT_EQ(color[1], 0.2f);
    EXPECT_FLOAT_EQ(color[3], 128 / 255.0f);

    // This view makes the opaque blue transparent, whereas black with an alpha of 0x80 counts as
    // opaque in it.
    m_Appearance.m_ViewMode = eKelViewTranslucent;
    SetUp(MakeKey(0x0000FFFF));
    EXPECT_TRUE(IsTransparent());
    SetUp(MakeKey(0x00000080));
    EXPECT_FALSE(IsTransparent());
}

TEST_F(DirectMaterials, AreSharedAndGivenBackWhenNobodyDrawsThem) {
    // The smart pointer plays the part of a draw that uses the material. The next one is kept as a
    // bare pointer, so nobody but the cache holds it.
    const ONK::vSmartPtr<vMaterial> drawn = SetUp(MakeKey());
    vMaterial* const unused = SetUp(MakeKey(kTranslucentRed));
    EXPECT_EQ(SetUp(MakeKey()), drawn.Get());
    EXPECT_NE(unused, drawn.Get());
    // Both materials survive a plain refresh. The forced one gives back the one without a holder
    // and brings the count from 2 to 1.
    Refresh();
    EXPECT_EQ(m_Cache.GetMaterialCount(), 2u);
    Refresh(true);
    EXPECT_EQ(m_Cache.GetMaterialCount(), 1u);
    // Both colours use the same effect, so asking the pool for that effect must yield the very
    // material that was given back.
    EXPECT_EQ(vNEMaterialPool::AcquireMaterial(drawn->GetEffect()), unused);
    EXPECT_EQ(SetUp(MakeKey()), drawn.Get());

    vMaterial* last = nullptr;
    {
        // No refresh runs for this cache. Its destructor has to return the material, which the
        // pool then hands out again.
        vDirectMaterialCache other;
        Key key = MakeKey();
        last = other.SetupMaterial(key, m_Flags, m_Appearance, m_RenderData, 0);
    }
    EXPECT_EQ(vNEMaterialPool::AcquireMaterial(drawn->GetEffect()), last);
}

TEST_F(DirectMaterials, HaveTheBuffersOfTheirDraw) {
    const auto getBuffer = [](const vMaterial* material, const char* name) {
        // Stays 0 if the material has no buffer of this name.
        uint32_t buffer = 0;
        material->GetParameterBuffer(name, buffer);
        return buffer;
    };
    std::set<const vMaterial*> materials;
    for (const uint32_t buffer : {21, 22}) {
        Key key = MakeKey();
        key.m_InstanceBuffer = buffer;
        key.m_BoneTransformationBuffer = 31;
        const vMaterial* const material = SetUp(key);
        // The insertion fails if the second instance buffer gets the material of the first, whose
        // draws would then read the wrong instances.
        ASSERT_TRUE(materials.insert(material).second);
        EXPECT_EQ(getBuffer(material, "CustomInstanceBuffer"), buffer);
        EXPECT_EQ(getBuffer(material, "PZEFXInstanceBuffer"), buffer);
        // Another bone buffer has to lead to another material. If the cache found the first one
        // and wrote 32 into it, the last check would no longer read 31.
        key.m_BoneTransformationBuffer = 32;
        EXPECT_EQ(getBuffer(SetUp(key), "BoneTransformationBuffer"), 32u);
        EXPECT_EQ(getBuffer(material, "BoneTransformationBuffer"), 31u);
    }
}

TEST_F(DirectMaterials, KeepTheSectionColorsOfTheirDraw) {
    for (const float red : {0.25f, 0.75f}) {
        Key key = MakeKey();
        key.m_SectionProfileColor[0] = key.m_CappingColor[0] = red;
        key.m_CappingValue = 3;
        // Held by a smart pointer, so the forced refresh updates this material instead of giving
        // it back. The refresh writes the parameters again and must take the colours from the key,
        // not from a default.
        const ONK::vSmartPtr<vMaterial> material = SetUp(key);
        Refresh(true);
        float profile[3] = {};
        float cap[4] = {};
        material->GetParameterFloat3("u_GPUSectionProfileColor", profile);
        material->GetParameterFloat4("u_CappingColor", cap);
        EXPECT_EQ(profile[0], red);
        EXPECT_EQ(cap[0], red);
    }
}

// A refresh writes it again, and not every material holds it.
TEST_F(DirectMaterials, KeepTheLightMapOfTheirDraw) {
    ONK::vSmartPtr<vTextureResource> lightMap = MakeTexture();
    // Tells whether anybody still holds the light map without holding it itself.
    const ONK::vWeakPtr<vTextureResource> observed(lightMap.Get());
    Key key = MakeKey();
    key.m_LightMap = lightMap.Get();
    ONK::vSmartPtr<vMaterial> material = SetUp(key);
    // Takes the light map out of the material, and the next line drops the test's own reference.
    // If it is still alive after that, the cache holds it.
    material->SetParameterTexture("lightMapTexture", nullptr);
    lightMap = nullptr;
    ASSERT_TRUE(observed.Lock());
    Refresh(true);
    vTextureResource* applied = nullptr;
    material->GetParameterTexture("lightMapTexture", applied);
    EXPECT_EQ(applied, observed.Lock().Get());
    // The material must not hold it either, or it would live on in the pool. With the material
    // dropped as well, the forced refresh removes the entry and with it the last reference.
    material->SetParameterTexture("lightMapTexture", nullptr);
    material = nullptr;
    Refresh(true);
    EXPECT_FALSE(observed.Lock());
}

TEST_F(DirectMaterials, FollowTheLights) {
    constexpr uint32_t lightCount = vShaderOptions::eProfileLightCount;
    const ONK::vSmartPtr<vMaterial> material = SetUp(MakeKey());
    // The second round shows that one call of DirtifyLighting serves one refresh: the change from
    // 3 to 2 needs a new call.
    for (const uint16_t count : {3, 2}) {
        m_RenderData.m_LightShaderOptions = vShaderOptions::EnableOption({}, lightCount, count);
        Refresh();
        // A plain refresh doesn't look at the lights, so the material still has its former count.
        EXPECT_NE(vShaderOptions::GetValue(material->GetOptions(), lightCount), count);
        m_Cache.DirtifyLighting();
        Refresh();
        EXPECT_EQ(vShaderOptions::GetValue(material->GetOptions(), lightCount), count);
    }
}

// A missing effect must not be remembered for ever.
TEST_F(DirectMaterials, AreMadeOnceTheirEffectIsThere) {
    // Without default resources there is no effect, and the set-up returns null. The flags are set
    // all the same, so the draw is already known to be transparent.
    vNEDefaultResources::DestroyInstance();
    EXPECT_EQ(SetUp(MakeKey(kTranslucentRed)), nullptr);
    EXPECT_TRUE(IsTransparent());
    vNEDefaultResources::CreateInstance();
    // Drops the entry without a material, so the next set-up tries again and finds the effect.
    Refresh(true);
    EXPECT_NE(SetUp(MakeKey(kTranslucentRed)), nullptr);
}

// --- Those of the host ---

class DirectHostMaterials : public DirectMaterials {
protected:
    static KelReference<RurMaterialApplication> MakeApplication(KelGraphicMaterial& material) {
        const auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
        application->SetGraphicMaterial(&material);
        return application;
    }

    // Declared before the application, whose initializer uses it.
    const KelReference<KelGraphicMaterial> m_Graphic =
        KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    const KelReference<RurMaterialApplication> m_Application = MakeApplication(*m_Graphic);
};

TEST_F(DirectHostMaterials, GetWhatTheDrawNeeds) {
    // Both settings belong to the host's material, not to the key, and come back as flags of the
    // draw.
    m_Graphic->m_AlphaTest = true;
    m_Graphic->GetLetter()->m_SparseTexture = 1;
    Key key = MakeKey();
    key.m_MaterialApplication = m_Application.Get();
    key.m_IBLLocalIndex = 3;
    key.m_CappingValue = 5;
    // The shader gets the one plane and the -1 that ends the list, so the second index is written
    // too.
    key.m_ClipPlanes = {4, -1};
    const vMaterial* const material = SetUp(key);
    ASSERT_TRUE(Has(material, Effect::BaseShaded));
    EXPECT_EQ(m_Flags, Flags::eAlphaTest | Flags::eSparseTexture);
    EXPECT_EQ(GetInt(material, "u_IBLLocalIndex"), 7);
    EXPECT_EQ(GetInt(material, "u_CCID"), 5);
    EXPECT_EQ(GetInt(material, "u_ClipPlaneIndex_0"), 4);
    EXPECT_EQ(GetInt(material, "u_ClipPlaneIndex_1"), -1);
    EXPECT_EQ(SetUp(key), material);

    // Own materials tell the shaders the same.
    key.m_MaterialApplication = nullptr;
    // The key differs by the application alone, which is enough for a material of its own.
    const vMaterial* const own = SetUp(key);
    EXPECT_NE(own, material);
    // Two missing parameters would compare equal at -99, but the checks above have already found
    // real values in the host's material.
    for (const char* const name : {"u_IBLLocalIndex", "u_CCID", "u_ClipPlaneIndex_0", "u_ClipPlaneIndex_1"}) {
        EXPECT_EQ(GetInt(own, name), GetInt(material, name)) << name;
    }
}

TEST_F(DirectHostMaterials, AreTransparentByThemselvesOrByTheDraw) {
    constexpr uint32_t attribute = vGfxAttrib::eAlphaCounts;
    // A transparent material is enough by itself. Otherwise the alpha of the colour counts only
    // with the attribute, and not if the material's own properties are active, as in the fourth
    // case. The translucent view makes faces transparent, but leaves edges opaque even with the
    // attribute.
    const struct {
        bool m_IsTransparent;
        int m_Activation;
        float m_Transparency;
        uint32_t m_ViewMode;
        vDirectDrawKind m_Kind;
        uint32_t m_Color;
        uint32_t m_Attributes;
        bool m_Expected;
    } cases[] = {
        {true, 1, 0, 0, vDirectDrawKind::Face, kRed, 0, true},
        {false, 0, 0, 0, vDirectDrawKind::Face, kTranslucentRed, attribute, true},
        {false, 0, 0, 0, vDirectDrawKind::Face, kTranslucentRed, 0, false},
        {false, 1, 0.25f, 0, vDirectDrawKind::Face, kTranslucentRed, attribute, false},
        {false, 0, 0, eKelViewTranslucent, vDirectDrawKind::Face, kRed, 0, true},
        {false, 0, 0, eKelViewTranslucent, vDirectDrawKind::Edge, kRed, attribute, false},
    };
    // The graphic material and the appearance are shared by all cases, so each case sets every
    // field it depends on.
    for (const auto& test : cases) {
        m_Graphic->GetLetter()->m_Transparent = test.m_IsTransparent;
        m_Graphic->m_PropertiesActivation = test.m_Activation;
        m_Graphic->m_Coefficients[KelGraphicMaterial::eTransparency] = test.m_Transparency;
        m_Appearance.m_ViewMode = test.m_ViewMode;
        Key key = MakeKey(test.m_Color);
        key.m_MaterialApplication = m_Application.Get();
        key.m_Kind = test.m_Kind;
        key.m_Attributes = test.m_Attributes;
        EXPECT_NE(SetUp(key), nullptr);
        EXPECT_EQ(IsTransparent(), test.m_Expected) << &test - &cases[0];
    }
}

TEST_F(DirectHostMaterials, LeaveMarkersTheirColor) {
    m_Graphic->m_PropertiesActivation = 1;
    // The material's properties are active, which could let its colour replace that of the draw.
    // For markers the colour must remain part of the lookup, so red and blue give two materials.
    const auto getMarker = [&](uint32_t color) {
        Key key = MakeKey(color);
        key.m_MaterialApplication = m_Application.Get();
        key.m_Kind = vDirectDrawKind::Point;
        key.m_MarkerType = 2;
        return SetUp(key);
    };
    EXPECT_NE(getMarker(kRed), getMarker(0x0000FFFF));
    // Physical materials know surfaces only.
    m_Graphic->m_MatType = KelGraphicMaterial::ePhysical;
    EXPECT_TRUE(Has(getMarker(kRed), Effect::BasePoint));
}

TEST_F(DirectHostMaterials, AreImposedByTheAppearance) {
    // Returns null if the material has no noise texture.
    const auto getNoise = [](const vMaterial* material) {
        vTextureResource* texture = nullptr;
        material->GetParameterTexture("NoiseVolumeTextureMap", texture);
        return texture;
    };
    // Neither key names an application, so what they get from the host comes from the appearance.
    Key surface = MakeKey();
    Key line = MakeKey(kTranslucentRed);
    line.m_Kind = vDirectDrawKind::Edge;
    m_Appearance.SetDefaultMaterialApplication(m_Application.Get());
    const vMaterial* const plain = SetUp(surface);
    EXPECT_TRUE(Has(plain, Effect::BaseShaded));
    EXPECT_EQ(m_HostCache.GetMaterialCount(), 1u);
    // Edges aren't subject to the default material: the count of the host's cache stays at 1, so
    // nothing was requested for the line.
    SetUp(line);
    EXPECT_EQ(m_HostCache.GetMaterialCount(), 1u);

    // The look comes before the default material that is still set. Its effect also needs the
    // noise volume, which is found among the declared resources.
    m_Appearance.SetGASLookMaterial(m_Graphic.Get());
    const vMaterial* const look = SetUp(surface);
    ASSERT_TRUE(Has(look, Effect::DefaultLook));
    EXPECT_EQ(getNoise(look), m_Noise.Get());

    // The look mode shows it without a default material, but only among materials.
    m_Appearance.SetDefaultMaterialApplication(nullptr);
    m_Appearance.m_ViewMode = eKelViewByElement | eKelViewMaterials;
    EXPECT_EQ(SetUp(surface), look);
    // Without the bit for materials the look is ignored. As the default material is gone too, the
    // surface gets a material of the cache's own.
    m_Appearance.m_ViewMode = eKelViewByElement;
    EXPECT_TRUE(Has(SetUp(surface), Effect::BaseShaded));

    // A style's material comes before that of the draw, whose application has no say in it.
    HostMaterial scene({2, 0}, {});
    const auto holder = MakeMaterialHolder(&scene);
    const auto sceneApplication = MakeApplication(*holder);
    const auto styles = KelReference<KelRurRenderingStyleSet>::Adopt(new KelRurRenderingStyleSet);
    // The style has the same graphic material as the default application did before. The result
    // can therefore be compared with the material from the start of the test, which stays valid
    // because no refresh runs in between.
    styles->m_Styles[4].m_MeshMaterial = m_Graphic.Get();
    m_Appearance.m_CustomRenderingStyle = styles;
    surface.m_MaterialApplication = sceneApplication.Get();
    surface.m_RenderingStyle = 4;
    EXPECT_EQ(SetUp(surface), plain);
    // The set has nothing for style 5, so the application of the draw counts again.
    surface.m_RenderingStyle = 5;
    EXPECT_NE(SetUp(surface), plain);
}

// Has an effect for models that bring one of their own, and none for the others.
struct SceneMaterialBuilder : RurMaterialBuilder {
    void Build(const RurMaterial*, vMaterial*, const vMaterialBuilderParams*) override {}
    void BuildMappings(const RurMaterialApplication*, vMaterial*) override {}
    vEffect* GetEffect(const RurMaterial* material) override {
        return material->GetMaterialModel()->GetTypeDesc().m_Type == 3 ? m_Effect.Get() : nullptr;
    }

    ONK::vSmartPtr<vEffect> m_Effect = vEffect::CreateInstance();
};

TEST_F(DirectHostMaterials, MayBeSceneMaterials) {
    // Static, because the factory returns its address and stays set when the test ends. The lambda
    // also needs no capture for it.
    static SceneMaterialBuilder s_Builder;
    RurMaterialModel::SetBuilderFactory(
        [](const RurMaterialTypeDesc*) -> RurMaterialBuilder* { return &s_Builder; });
    // The model of type 3 has an effect in the builder above, that of type 4 has none. Which of
    // them is asked shows in the effect of the result.
    HostMaterial performance({3, 0}, {HostParameter::Integers("UseGASColor", {1})});
    HostMaterial authoring({4, 0}, {});
    const auto holder = MakeMaterialHolder(&performance, &authoring);
    const auto application = MakeApplication(*holder);
    Key key = MakeKey();
    key.m_MaterialApplication = application.Get();
    const vMaterial* const material = SetUp(key);
    ASSERT_NE(material, nullptr);
    EXPECT_EQ(material->GetEffect(), s_Builder.m_Effect.Get());
    EXPECT_EQ(m_Flags, Flags::eSceneMaterial);

    // Those of a style and of the view's look have their effects, too.
    const auto styles = KelReference<KelRurRenderingStyleSet>::Adopt(new KelRurRenderingStyleSet);
    // A key without a style of its own has index 0, so this entry applies to it although it names
    // no application.
    styles->m_Styles[0].m_MeshMaterial = holder.Get();
    Key plain = MakeKey();
    m_Appearance.m_CustomRenderingStyle = styles;
    EXPECT_EQ(SetUp(plain)->GetEffect(), s_Builder.m_Effect.Get());
    // The style has to go, or it would still supply the material and the look would remain
    // untested.
    m_Appearance.m_CustomRenderingStyle = {};
    m_Appearance.SetGASLookMaterial(holder.Get());
    m_Appearance.m_ViewMode = eKelViewByElement | eKelViewMaterials;
    EXPECT_EQ(SetUp(plain)->GetEffect(), s_Builder.m_Effect.Get());

    // Without a scene material or its effect the draw gets one of the cache's own.
    m_Appearance.m_QualityFlag = 1;
    const vMaterial* const own = SetUp(key);
    EXPECT_TRUE(Has(own, Effect::BaseShaded));
    EXPECT_EQ(m_Flags, 0u);
    // With neither model the result is the same material as with one that lacks an effect.
    holder->m_PerformanceMaterial = holder->m_NonPerformanceMaterial = nullptr;
    EXPECT_EQ(SetUp(key), own);
}

TEST_F(DirectHostMaterials, BringEffectsOfTheirOwn) {
    auto& resources = *vResourceManager::GetInstance();
    resources.RegisterLoader("PZEFX_0", nullptr);
    resources.RegisterLoader("PZEFX_1", nullptr);
    const ONK::vSmartPtr<vEffect> effect = vEffect::CreateInstance();
    resources.Declare("PZEFX_1", "Lacquer", effect.Get());
    resources.Declare("PZEFX_1", "PhysicalMaterial", vEffect::CreateInstance());
    Key key = MakeKey();
    key.m_MaterialApplication = m_Application.Get();

    // Has no file name yet, so there is no effect to look up and the draw gets the default one.
    vZEFXEffect shader;
    m_Graphic->m_Shader = &shader;
    EXPECT_TRUE(Has(SetUp(key), Effect::BaseShaded)) << "not generated yet";
    shader.setFileName("Lacquer");
    // The key is the same as before the shader had its name. The cache must not stick to the
    // material it returned then.
    const vMaterial* const lacquer = SetUp(key);
    ASSERT_NE(lacquer, nullptr);
    EXPECT_EQ(lacquer->GetEffect(), effect.Get());
    EXPECT_EQ(m_Flags, Flags::eSceneMaterial);

    // The effect may be the shader's own, but the transparency of view and colour still has to
    // reach its diffuse alpha.
    m_Graphic->m_PropertiesActivation = 1;
    m_Appearance.m_ViewMode = eKelViewTransparent;
    key.m_Color = kTranslucentRed;
    float color[4] = {};
    SetUp(key)->GetParameterFloat4("u_DiffuseColor", color);
    EXPECT_LT(color[3], 1);
    // Ends the transparent view for the rest of the test. The key keeps its translucent colour,
    // which sets no flag there, as it lacks the attribute that makes alpha count.
    m_Appearance.m_ViewMode = 0;

    m_Graphic->m_Shader = nullptr;
    // The type alone isn't enough: without a physical material behind it the draw gets BaseShaded.
    // Once there is one, the same key has to lead to its effect, again without sticking to the
    // earlier answer.
    m_Graphic->m_MatType = KelGraphicMaterial::ePhysical;
    EXPECT_TRUE(Has(SetUp(key), Effect::BaseShaded)) << "there is no physical material";
    vPhysicalMaterial physical(nullptr);
    m_Graphic->m_PhysicalMaterial = &physical;
    ASSERT_NE(physical.GetMaterial(), nullptr);
    const vMaterial* const material = SetUp(key);
    ASSERT_NE(material, nullptr);
    EXPECT_EQ(material->GetEffect(), physical.GetMaterial()->GetEffect());
    EXPECT_EQ(m_Flags, 0u);
}

}  // namespace
