/*
 * Checks how the cache turns a host material and a key into one vMaterial, keeps it while its
 * surroundings change, and gives it back to the pool. A lookup creates and fills the material at
 * once. Later changes to the host, the lights or the appearance reach cached materials in Update.
 * Update also drops unused variants when a material has too many, and returns materials to the
 * pool once nobody holds them. The fixture's keys and its pool requests name the same effect, so
 * acquiring from the pool shows whether a certain material is free.
 */
#include "materials/vNEMaterialCache.h"

#include <Arbor/RurMaterialBuilder.h>
#include <Kiln/vEffect.h>
#include <Kiln/vLight.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "MaterialFixture.h"
#include "environment/vNEClippingVolumeCache.h"
#include "materials/vNEMaterialPool.h"
#include "vPhysicalMaterial.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using Key = vNEMaterialKey;
using GraphicMaterial = KelReference<KelGraphicMaterial>;

TEST(MaterialKey, OrdersByWhatChangesTheMaterial) {
    // Ordinary comparison finds NaN unordered even with itself, which would break the lookup in an
    // ordered container. The key has to treat it as equal to itself and place it above infinity.
    constexpr float nan = std::numeric_limits<float>::quiet_NaN();
    const Key plain;
    const auto with = [](const std::function<void(Key&)>& change) {
        Key key;
        change(key);
        return key;
    };
    const auto planes = [&with](const Key::Indices& indices) {
        return with([&indices](Key& key) { key.clipPlanes = indices; });
    };
    const auto colour = [&with](bool significant, float red) {
        return with([=](Key& key) {
            key.colourSignificant = significant;
            key.colour[0] = red;
        });
    };
    const auto opacity = [&with](float value) { return with([value](Key& key) { key.opacity = value; }); };

    // These differences must not create a second material. The colour counts just when it is
    // marked significant, and a list of clip planes ends at its first -1, so the 5 and the 7
    // behind it are ignored.
    const std::pair<Key, Key> equal[] = {
        {plain, with([](Key& key) { key.tag = 1; })},
        {plain, with([](Key& key) { key.preferAuthoringMaterial = true; })},
        {plain, with([](Key& key) { key.materialOptions = vShaderOptions::Options(1); })},
        {colour(false, 0.5f), colour(false, 1)},
        {planes({1, -1, 5}), planes({1, -1, 7})},
        {opacity(nan), opacity(nan)},
    };
    for (const auto& [a, b] : equal) {
        // The message counts in keys, two to a pair, so the third pair shows as 4.
        EXPECT_TRUE((a <=> b) == 0) << &a - &equal[0].first;
    }
    const std::pair<Key, Key> ordered[] = {
        {colour(true, 0.5f), colour(true, 1)},
        {planes({1, 2, -1}), planes({1, 3, -1})},
        {planes({-1}), planes({0, -1})},
        {opacity(std::numeric_limits<float>::infinity()), opacity(nan)},
        // Only the low 16 bits reach the material, but all count here.
        {with([](Key& key) { key.sectionMap = 1; }), with([](Key& key) { key.sectionMap = 0x10001; })},
        {plain, with([](Key& key) { key.useColourFactor = true; })},
        // The marker decides before the bones do.
        {with([](Key& key) { key.boneCount = 1; }), with([](Key& key) { key.markerType = 1; })},
    };
    for (const auto& [a, b] : ordered) {
        // Both directions are checked because a usable order has to give the same answer from
        // either side.
        EXPECT_TRUE(a < b && b > a);
    }
}

class MaterialCache : public testing::Test {
protected:
    static GraphicMaterial MakeClassic() { return GraphicMaterial::Adopt(new KelGraphicMaterial); }

    // Of a classic material that takes its colour from the geometry.
    Key MakeKey(float red = 0) const {
        Key key;
        key.effect = m_Effect.Get();
        key.colour[0] = red;
        // Without this the red value would not tell two keys apart.
        key.colourSignificant = true;
        return key;
    }
    vMaterial* Get(const GraphicMaterial& graphicMaterial, const Key& key) {
        return m_Cache.GetMaterialForGraphicMaterial(graphicMaterial.Get(), key);
    }
    void Update() { m_Cache.Update(m_RenderData); }
    // Takes a material out of the pool, an old one if it is free. Tests compare the result with a
    // known pointer to learn whether that one has been given back.
    vMaterial* AcquireFromPool() { return vNEMaterialPool::AcquireMaterial(m_Effect.Get()); }

    const ONK::vSmartPtr<vEffect> m_Effect = vEffect::CreateInstance();
    vNEClippingVolumeCache m_ClippingVolumes;
    vNEViewpointRenderData m_RenderData;
    // Declared after m_ClippingVolumes, which its constructor needs, and therefore destroyed
    // before it.
    vNEMaterialCache m_Cache{m_ClippingVolumes};
};

int32_t GetInt(const vMaterial* material, const char* name) {
    // Stands for a parameter that was not written. It differs from -1, which the cache does write
    // as the end of a list.
    int32_t value = -99;
    material->GetParameterInt(name, value);
    return value;
}

ONK::vSmartPtr<vTextureResource> MakeTexture() {
    return vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::R8, vTexture::UsageDefault, 1, 1, 1, 1, false});
}

float GetRed(const vMaterial* material) {
    float color[4] = {-1};
    material->GetParameterFloat4("u_DiffuseColor", color);
    return color[0];
}

TEST_F(MaterialCache, KeepsOneMaterialForEachKey) {
    const GraphicMaterial host = MakeClassic();
    vMaterial* const material = Get(host, MakeKey());
    ASSERT_NE(material, nullptr);
    EXPECT_EQ(Get(host, MakeKey()), material);
    EXPECT_NE(Get(host, MakeKey(1)), material);
    // This graphic material is a temporary that dies at the end of the statement and takes its
    // entry with it. That is why the count below is 2, for the two keys of host.
    EXPECT_NE(Get(MakeClassic(), MakeKey()), material);

    // An application without scene material counts as its graphic material.
    const auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    // With neither a scene material nor a graphic material there is nothing to build from.
    EXPECT_EQ(m_Cache.GetMaterial(application.Get(), MakeKey()), nullptr);
    application->SetGraphicMaterial(host.Get());
    EXPECT_EQ(m_Cache.GetMaterial(application.Get(), MakeKey()), material);
    EXPECT_EQ(m_Cache.GetMaterialCount(), 2u);
}

// A caller who is wrong about the colour misses, but must not use up a material with every draw.
TEST_F(MaterialCache, FindsTheMaterialOfAWrongKey) {
    const GraphicMaterial host = MakeClassic();
    Key key = MakeKey();
    key.colourSignificant = false;
    vMaterial* const material = Get(host, key);
    EXPECT_EQ(Get(host, key), material);
    // The correct key leads to the same entry and the count stays at 1, so the wrong key must not
    // leave an entry of its own.
    EXPECT_EQ(Get(host, MakeKey()), material);
    EXPECT_EQ(m_Cache.GetMaterialCount(), 1u);
}

TEST_F(MaterialCache, WritesTheKeyIntoTheMaterial) {
    const auto lightMap = MakeTexture();
    vNEMaterialPool::Matrix matrix;
    matrix[5] = 2;
    Key key = MakeKey(0.5f);
    key.options = vShaderOptions::EnableOption({}, "wanted", 3);
    key.useColourFactor = true;
    key.textureMatrix = vNEMaterialPool::AcquireMatrix(matrix);
    // The list ends at the first -1. That end mark is written too, as u_ClipPlaneIndex_1, but the
    // 5 behind it isn't, so u_ClipPlaneIndex_2 stays unset.
    key.clipPlanes = {4, -1, 5, -1, -1, -1};
    // The low 16 bits are what the shader gets: 0x10003 arrives as 3.
    key.sectionMap = 0x10003;
    // For the clip volume and the IBL correction -1 means none and nothing is written. The
    // negative ccid below is an ordinary value and passes through.
    key.clipVolumeMap = -1;
    key.instanceBuffer = 7;
    key.ccid = -5;
    key.cappingColour = {0, 0, 0, 0.25f};
    key.iblLocalIndex = 9;
    key.iblCorrectionIndex = -1;
    key.lightMap = lightMap.Get();
    key.boneCount = 6;
    // Has to be set before the lookup, which fills the material: 0.5 * 0.5 gives the red of 0.25
    // expected below.
    m_Cache.m_ColorFactor = 0.5f;
    const GraphicMaterial host = MakeClassic();
    const vMaterial* const material = Get(host, key);

    EXPECT_EQ(GetRed(material), 0.25f);
    EXPECT_EQ(vShaderOptions::GetValue(material->GetOptions(), "wanted"), 3);
    float written[16] = {};
    material->GetParameterMatrix("u_TextureMatrix", written);
    EXPECT_EQ(written[5], 2);
    const std::pair<const char*, int32_t> integers[] = {{"u_ClipPlaneIndex_0", 4},
                                                        {"u_ClipPlaneIndex_1", -1},
                                                        {"u_ClipPlaneIndex_2", -99},
                                                        {"u_ClipSphereIndex_0", -1},
                                                        {"u_SectionMapID", 3},
                                                        {"u_ClipVolMapID", -99},
                                                        {"u_CCID", -5},
                                                        {"u_IBLLocalIndex", 9},
                                                        {"u_IBLCorrectionIndex", -99},
                                                        {"u_LightChannels", -1},
                                                        {"u_NumBones", 6}};
    for (const auto& [name, value] : integers) {
        EXPECT_EQ(GetInt(material, name), value) << name;
    }
    // The one buffer of the key is written under both names.
    for (const char* name : {"CustomInstanceBuffer", "PZEFXInstanceBuffer"}) {
        uint32_t buffer = 0;
        material->GetParameterBuffer(name, buffer);
        EXPECT_EQ(buffer, 7u) << name;
    }
    vTextureResource* texture = nullptr;
    material->GetParameterTexture("lightMapTexture", texture);
    EXPECT_EQ(texture, lightMap.Get());
}

TEST_F(MaterialCache, FollowsTheHostsMaterial) {
    const GraphicMaterial host = MakeClassic();
    vMaterial* const red = Get(host, MakeKey(1));
    // Held by a smart pointer, as a draw would do it; red is a bare pointer and doesn't keep its
    // material in use.
    ONK::vSmartPtr<vMaterial> drawn = Get(host, MakeKey(0.5f));

    // From now on the host's own colour counts, and the two variants are the same.
    host->m_PropertiesActivation = 1;
    host->m_Colors[KelGraphicMaterial::eDiffuse][0] = 0.125f;
    host->m_Coefficients[KelGraphicMaterial::eDiffuse] = 1;
    host->NotifyModified();
    // The change has been announced but not yet applied, so the old key still finds its old entry.
    EXPECT_EQ(Get(host, MakeKey(1)), red) << "waits for the update";
    Update();
    EXPECT_EQ(m_Cache.GetMaterialCount(), 1u);
    Key key = MakeKey();
    key.colourSignificant = false;
    vMaterial* const left = Get(host, key);
    EXPECT_EQ(GetRed(left), 0.125f);

    // Of the two, the one that lost its place is free once nobody draws with it.
    vMaterial* const lost = left == red ? drawn.Get() : red;
    // Taken before drawn lets go, because the loser may be the very material that drawn holds. It
    // must not be without a reference at the next Update.
    ONK::vSmartPtr<vMaterial> holder = lost;
    drawn.Reset();
    Update();
    EXPECT_NE(AcquireFromPool(), lost);
    // The material returns to the pool in the Update after its last holder has let go.
    holder.Reset();
    Update();
    EXPECT_EQ(AcquireFromPool(), lost);
}

TEST_F(MaterialCache, GivesBackTheMaterialsOfADeletedOne) {
    GraphicMaterial host = MakeClassic();
    vMaterial* const material = Get(host, MakeKey());
    // Leaves a change pending for a material that no longer exists when Update comes to handle it.
    host->NotifyModified();
    host = {};
    // The entry goes at once with its host, but its material reaches the pool later, in Update.
    EXPECT_EQ(m_Cache.GetMaterialCount(), 0u);
    EXPECT_NE(AcquireFromPool(), material) << "draws of this frame may have it";
    Update();
    EXPECT_EQ(AcquireFromPool(), material);
}

TEST_F(MaterialCache, DropsUnusedVariantsBeyondTwenty) {
    const GraphicMaterial few = MakeClassic();
    const GraphicMaterial many = MakeClassic();
    std::vector<ONK::vSmartPtr<vMaterial>> drawn;
    for (int i = 0; i < 25; ++i) {
        const Key key = MakeKey(static_cast<float>(i));
        vMaterial* const material = Get(many, key);
        // Holds the variants 0, 10 and 20, which marks them as in use.
        if (i % 10 == 0) {
            drawn.emplace_back(material);
        }
        if (i < 20) {
            Get(few, key);
        }
    }
    Update();
    // With exactly 20 variants, few keeps them without being drawn. The other material has 25, and
    // once over the limit it loses whatever is unused, not just the surplus: 20 + 3 = 23 entries
    // remain of 45.
    EXPECT_EQ(m_Cache.GetMaterialCount(), 20u + drawn.size());
    EXPECT_EQ(Get(many, MakeKey(10)), drawn[1]);
}

TEST_F(MaterialCache, FollowsTheLightsAndTheAppearance) {
    const GraphicMaterial host = MakeClassic();
    Key key = MakeKey(1);
    key.useColourFactor = true;
    vMaterial* const material = Get(host, key);
    const auto profiles = MakeTexture();
    m_RenderData.m_ClipAndProbes.m_LightProfileMap = profiles;
    m_RenderData.m_LightShaderOptions = vShaderOptions::EnableOption({}, "lamps", 2);
    const auto getProfiles = [material] {
        vTextureResource* texture = nullptr;
        material->GetParameterTexture("lightProfileMap", texture);
        return texture;
    };
    Update();
    // The options of the lights arrive although the test has set no dirty flag.
    EXPECT_EQ(vShaderOptions::GetValue(material->GetOptions(), "lamps"), 2);
    EXPECT_EQ(getProfiles(), nullptr) << "no light has a profile";

    // The profile map is bound just when some light has a profile. Adding such a light isn't
    // noticed by itself: the next Update leaves the material as it was, and the one after
    // m_LightingDirty binds the map.
    m_RenderData.m_ProfileLights.emplace_back();
    m_Cache.m_ColorFactor = 0.5f;
    Update();
    EXPECT_EQ(getProfiles(), nullptr);
    EXPECT_EQ(GetRed(material), 0) << "nobody called the cache dirty";
    m_Cache.m_LightingDirty = true;
    Update();
    EXPECT_EQ(getProfiles(), profiles.Get());
    m_Cache.m_AppearanceDirty = true;
    Update();
    // The material is filled again with the new factor, 1 * 0.5.
    EXPECT_EQ(GetRed(material), 0.5f);
    // Filling it again for the appearance must not lose what the lights have added.
    EXPECT_EQ(vShaderOptions::GetValue(material->GetOptions(), "lamps"), 2);
}

TEST_F(MaterialCache, KeepsTheLocalProbeWhenTheAppearanceChanges) {
    const auto sky = MakeTexture();
    vNEIBLRecords probes;
    vNEIBLLocalRecord probe;
    probe.m_DiffuseTexture = sky.Get();
    probes.SetLocal(2, probe);
    m_RenderData.m_AmbianceProbes = &probes;
    const GraphicMaterial host = MakeClassic();
    Key key = MakeKey();
    // The index 5 leads to local record 2, so half of it, rounded down, picks the record.
    key.iblLocalIndex = 2 * 2 + 1;
    const vMaterial* const material = Get(host, key);
    // Makes the next Update fill the material again, after which the texture of the probe named in
    // the key has to be there.
    m_Cache.m_AppearanceDirty = true;
    Update();
    vTextureResource* texture = nullptr;
    material->GetParameterTexture("IBLLocalDiffuseTexture", texture);
    EXPECT_EQ(texture, sky.Get());
}

TEST_F(MaterialCache, MarkersForgetLightsThatAreGone) {
    const GraphicMaterial host = MakeClassic();
    Key key = MakeKey();
    key.markerType = 1;
    const vMaterial* const material = Get(host, key);
    m_RenderData.m_LightShaderOptions = vShaderOptions::EnableOption({}, "lamps", 2);
    Update();
    EXPECT_EQ(vShaderOptions::GetValue(material->GetOptions(), "lamps"), 2);

    // The options of the lights are now empty. Filling the marker's material again has to drop the
    // old ones instead of carrying them over.
    m_RenderData.m_LightShaderOptions = {};
    m_Cache.m_AppearanceDirty = m_Cache.m_LightingDirty = true;
    Update();
    EXPECT_NE(vShaderOptions::GetValue(material->GetOptions(), "lamps"), 2);
}

TEST_F(MaterialCache, StartsAnewWhenCleared) {
    const GraphicMaterial host = MakeClassic();
    vMaterial* const material = Get(host, MakeKey());
    // Leaves a trace in the material, to show below that it was emptied before its next use.
    material->SetParameterInt("old", 1);
    m_Cache.Clear();
    EXPECT_EQ(m_Cache.GetMaterialCount(), 0u);
    // Unlike the deletion of a host, Clear makes the material available without an Update, so the
    // next lookup gets the same one.
    EXPECT_EQ(Get(host, MakeKey()), material);
    EXPECT_EQ(GetInt(material, "old"), -99);

    host->m_PropertiesActivation = 1;
    // The entry made after Clear still has to hear of changes to its host.
    host->NotifyModified();
    Update();
    Key key = MakeKey();
    key.colourSignificant = false;
    EXPECT_EQ(Get(host, key), material) << "still listens";
}

// Writes the running number of the build into the material as an option, so a test can tell
// whether and when it was last filled.
class FillingBuilder : public RurMaterialBuilder {
public:
    void Build(const RurMaterial*, vMaterial* target, const vMaterialBuilderParams*) override {
        target->EnableOption("built", ++m_Builds);
    }
    void BuildMappings(const RurMaterialApplication*, vMaterial*) override {}
    vEffect* GetEffect(const RurMaterial*) override { return m_Effect; }

    vEffect* m_Effect = nullptr;
    uint16_t m_Builds = 0;
};
// Lives at namespace scope so that the lambda given to SetBuilderFactory can return its address
// without a capture.
FillingBuilder s_Builder;

TEST_F(MaterialCache, SceneMaterialsComeFromTheirBuilder) {
    s_Builder.m_Effect = m_Effect.Get();
    RurMaterialModel::SetBuilderFactory(
        [](const RurMaterialTypeDesc*) -> RurMaterialBuilder* { return &s_Builder; });
    // UseGASColor makes the colour come from the geometry, which fits the significant colour in
    // MakeKey.
    HostMaterial scene({4, 4260}, {HostParameter::Integers("UseGASColor", {1})});
    const auto application = MakeHostApplication(&scene);
    const auto holder = MakeMaterialHolder(&scene);
    vMaterial* const applied = m_Cache.GetMaterial(application.Get(), MakeKey());
    EXPECT_EQ(vShaderOptions::GetValue(applied->GetOptions(), "built"), 1);
    EXPECT_EQ(m_Cache.GetMaterialCount(), 0u) << "applications aren't counted";
    EXPECT_FALSE(m_Cache.m_HasAuthoringMaterial);
    // The holder leads to the same scene material as the application but gets a vMaterial of its
    // own, hence the second build.
    const vMaterial* const held = Get(holder, MakeKey());
    EXPECT_EQ(vShaderOptions::GetValue(held->GetOptions(), "built"), 2);

    // Only the host's options change: the entries stay, but nothing that the host no longer sets.
    applied->SetParameterInt("old", 1);
    application->NotifyModified();
    holder->NotifyModified();
    Update();
    // Both materials are built again and the order is left open, so this one may show 3 or a later
    // number.
    EXPECT_GE(vShaderOptions::GetValue(applied->GetOptions(), "built"), 3);
    EXPECT_EQ(GetInt(applied, "old"), -99);
    EXPECT_EQ(m_Cache.GetMaterial(application.Get(), MakeKey()), applied);
    EXPECT_EQ(Get(holder, MakeKey()), held);

    application->m_NonPerformanceMaterial = &scene;
    // Without this the lookup would find the existing entry. A new one has to be made for the
    // authoring material to be noticed.
    m_Cache.Clear();
    m_Cache.GetMaterial(application.Get(), MakeKey());
    EXPECT_TRUE(m_Cache.m_HasAuthoringMaterial);
}

TEST_F(MaterialCache, CopiesPhysicalMaterials) {
    vResourceManager::CreateInstance();
    const ONK::vSmartPtr<vEffect> effect = vEffect::CreateInstance();
    vResourceManager::GetInstance()->Declare("PZEFX_1", "PhysicalMaterial", effect.Get());
    vPhysicalMaterial physical(nullptr);
    const GraphicMaterial host = MakeClassic();
    host->m_MatType = KelGraphicMaterial::ePhysical;
    ONK::vSmartPtr<vTextureResource> lightMap = MakeTexture();
    // Watches the light map without keeping it alive.
    const ONK::vWeakPtr<vTextureResource> heldLightMap(lightMap.Get());
    Key key = MakeKey();
    key.colourSignificant = false;
    key.lightMap = lightMap.Get();
    vMaterial* const material = Get(host, key);
    EXPECT_NE(material, nullptr) << "stays empty without physical material";

    host->m_PhysicalMaterial = &physical;
    physical.SetFloatParameter(VPM::ParameterFloat::anisotropy, 0.5f);
    physical.SetCoating(true);
    host->NotifyModified();
    Update();
    EXPECT_EQ(Get(host, key), material);
    float value = 0;
    material->GetParameterFloat("anisotropy", value);
    EXPECT_EQ(value, 0.5f);
    // Kept for comparison: after the coating is switched off the options have to change, so a new
    // copy must replace the old options and not add to them.
    const vShaderOptions::Options coated = material->GetOptions();
    EXPECT_NE(coated, vShaderOptions::Options());

    physical.SetCoating(false);
    host->NotifyModified();
    // Gives up the test's own reference. The key holds a plain pointer, so the cache itself has to
    // keep the texture alive for as long as the entry exists.
    lightMap.Reset();
    Update();
    EXPECT_TRUE(heldLightMap.Lock()) << "the key names it at every update";
    EXPECT_NE(material->GetOptions(), coated);

    // As between a stop and the restart of the engine.
    physical.ReleaseMaterial();
    host->NotifyModified();
    Update();
    // A new key forces a new entry, which has to be created although the physical material has
    // nothing left to copy from.
    key.ccid = 1;
    EXPECT_NE(Get(host, key), nullptr);
}

}  // namespace
