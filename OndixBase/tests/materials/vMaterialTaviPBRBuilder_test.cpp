/*
 * Builds materials for several releases and checks which feature options, parameters and textures
 * arrive in the target. The release is chosen per build because the same parameter can switch a
 * feature in one release and do nothing in another. Parameters keep their names, with suffixes for
 * what belongs to them: _m for the multiplier, _a for the addend, _map for the texture. The
 * fixture installs the texture manager and factory before a test and removes them afterwards. The
 * last test covers the mappings of an application.
 */
#include <Arbor/RurMaterialStrings.h>
#include <Arbor/RurTextureFactory.h>
#include <OndixBase/vNETextureManager.h>
#include <gtest/gtest.h>

#include <array>

#include "MaterialFixture.h"
#include "Reports.h"
#include "StartedWith.h"
#include "materials/vNEMaterialBuilders.h"
#include "materials/vNEMaterialParameters.h"

namespace {

class TaviPBRBuilder : public testing::Test {
protected:
    TaviPBRBuilder() {
        vNETextureManager::CreateInstance();
        RurTextureFactory::SetImplementation(&m_Factory);
        m_Params.m_Color = {1, 0.5f, 0.25f, 0.125f};
        m_Params.m_ColorFactor = 0.5f;
    }
    ~TaviPBRBuilder() override {
        // The factory was handed over by address and is a member of this fixture, so it has to be
        // withdrawn before the members are destroyed.
        RurTextureFactory::SetImplementation(nullptr);
        vNETextureManager::DestroyInstance();
    }

    void Build(uint32_t release, const std::vector<HostParameter>& parameters) {
        const HostMaterial material({4, release}, parameters);
        m_Target->Reset();
        // The builder is made anew with the release that the material also carries, so the two
        // can't disagree within a test.
        vMaterialTaviPBRBuilder(release).Build(&material, m_Target.Get(), &m_Params);
    }
    int32_t GetOption(const std::string& name) const {
        return vShaderOptions::GetValue(m_Target->GetOptions(), name.c_str());
    }
    float GetFloat(const char* name) const {
        // Stands for a parameter that was not written, so a test must not expect -1 as a real
        // value.
        float value = -1;
        m_Target->GetParameterFloat(name, value);
        return value;
    }
    bool HasTexture(const char* name) const {
        vTextureResource* texture = nullptr;
        m_Target->GetParameterTexture(name, texture);
        return texture != nullptr;
    }

    vNETextureFactory m_Factory;
    vMaterialBuilderParams m_Params;
    const ONK::vSmartPtr<vMaterial> m_Target = MakeOpenMaterial();
};

TEST_F(TaviPBRBuilder, FeaturesDependOnValuesAndRelease) {
    // The enabled options are collected in this order and compared as a vector, so a case has to
    // list its names in the same order, the version first.
    const std::string all[] = {"ver19x",       "ver21x",     "ver22x",
                               "SHEEN",        "FLAKES",     "CLEARCOAT",
                               "TRANSLUCENCY", "SUBSURFACE", "CUTOUT_FROM_ALBEDO_ALPHA"};
    struct Case {
        uint32_t m_Release;
        HostParameter m_Parameter;
        std::vector<std::string> m_Enabled;
    };
    const auto texture = MakeHostTexture(2, 2);
    const HostParameter translucency = HostParameter::Floats(g_translucency, {0.5f});
    const HostParameter sheen = HostParameter::Floats(g_sheen, {0.5f});
    const HostParameter sheenColor = HostParameter::Floats(g_sheenColor, {0, 0, 0.5f});
    const HostParameter noSheenColor = HostParameter::Floats(g_sheenColor, {0, 0, 0});
    // The sheen value counts up to 4230, and from 4240 the sheen colour takes its place; one
    // channel above zero is enough. A texture switches a feature on even where the value is zero,
    // and for the sheen colour an empty texture reference does so too. Translucency has no effect
    // yet in 4210.
    const Case cases[] = {
        {4210, translucency, {"ver19x"}},
        {4230, translucency, {"ver21x", "TRANSLUCENCY"}},
        {4210, sheen, {"ver19x", "SHEEN"}},
        {4230, sheen, {"ver21x", "SHEEN"}},
        {4240, sheen, {"ver22x"}},
        {4230, sheenColor, {"ver21x"}},
        {4240, sheenColor, {"ver22x", "SHEEN"}},
        {4240, noSheenColor, {"ver22x"}},
        {4240, noSheenColor.Textured({}), {"ver22x", "SHEEN"}},
        {4240, HostParameter::Floats(g_flakeCoverage, {0}), {"ver22x"}},
        {4240, HostParameter::Floats(g_flakeCoverage, {0}).Textured(texture), {"ver22x", "FLAKES"}},
        {4240, HostParameter::Floats(g_clearcoat, {1}), {"ver22x", "CLEARCOAT"}},
        {4240, HostParameter::Floats(g_subsurfaceColor, {0, 0, 0}), {"ver22x"}},
        {4240, HostParameter::Floats(g_subsurfaceColor, {0, 0, 0.01f}), {"ver22x", "SUBSURFACE"}},
        {4240,
         HostParameter::Integers(g_UseAlphaDiffuseChannel, {1}),
         {"ver22x", "CUTOUT_FROM_ALBEDO_ALPHA"}},
    };
    for (const Case& c : cases) {
        Build(c.m_Release, {c.m_Parameter});
        std::vector<std::string> enabled;
        for (const std::string& name : all) {
            if (GetOption("SO_TAVIPBR_" + name) == 1) {
                enabled.push_back(name);
            }
        }
        EXPECT_EQ(enabled, c.m_Enabled) << c.m_Release << " " << c.m_Parameter.m_Description.m_Name.ToUtf8();
        // The host gives no such texture in the subsurface cases, so the builder itself has to
        // supply it, and just when the feature is on.
        EXPECT_EQ(HasTexture("sss_map"), GetOption("SO_TAVIPBR_SUBSURFACE") == 1);
        EXPECT_EQ(GetOption("TaviPBR"), 1);
        // None of these parameters switches this option; it depends on the setting in
        // AnySettingSmoothsHighlights.
        EXPECT_EQ(GetOption("SO_TAVIPBR_SPECULAR_AA"), -1);
    }
}

TEST_F(TaviPBRBuilder, ExportsEveryParameterUnderItsName) {
    const auto texture = MakeHostTexture(2, 2);
    Kel3x3Matrix transform;
    transform.SetComponents({2, 0}, {0, 2}, {0, 0});
    RurMaterialTextureSampler moved;
    moved.SetTransform(transform);
    // One parameter for each way through the export: textured with a moved sampler, modified,
    // plain, of an unsupported size, skipped by name, and of an unknown kind.
    Build(4240, {HostParameter::Floats("rough", {0.5f}).Modified(2, 3).Textured(texture, moved),
                 HostParameter::Floats("tint", {1, 2, 3}).Modified(4, 5), HostParameter::Floats("plain", {6}),
                 HostParameter::Integers("pair", {1, 2}).Textured(texture),
                 HostParameter::Integers("PLMID", {7}), HostParameter("odd", 9, 1).Textured(texture)});

    EXPECT_EQ(GetFloat("rough"), 0.5f);
    EXPECT_EQ(GetFloat("rough_m"), 2);
    EXPECT_EQ(GetFloat("rough_a"), 3);
    EXPECT_TRUE(HasTexture("rough_map"));
    EXPECT_TRUE(m_Target->GetParameterSampler("rough_map_sampler"));
    std::array<float, 16> matrix = {};
    // The getter returns 0 when it finds the parameter and something else when it doesn't, as for
    // PLMID below.
    EXPECT_EQ(m_Target->GetParameterMatrix("rough_uv_transform", matrix.data()), 0);
    EXPECT_EQ(matrix[0], 2);
    for (const char* option : {"TaviPBR_rough_uv_transform", "TaviPBR_rough_textured", "NeedUVs"}) {
        EXPECT_EQ(GetOption(option), 1) << option;
    }

    std::array<float, 3> addend = {};
    m_Target->GetParameterFloat3("tint_a", addend.data());
    // The single addend 5 is spread over the three channels of the colour.
    EXPECT_EQ(addend, (std::array<float, 3>{5, 5, 5}));
    EXPECT_EQ(GetFloat("plain"), 6);
    // Without a modifier no multiplier is written, so the marker of GetFloat is left.
    EXPECT_EQ(GetFloat("plain_m"), -1);

    // The two integers of pair are reported as unsupported, but its texture is still exported. For
    // the unknown kind of odd the texture is dropped as well.
    EXPECT_EQ(CountReports("Unsupported combination of parameter type and size"), 1);
    EXPECT_TRUE(HasTexture("pair_map"));
    // This texture came without a transform, so the shader isn't asked to apply one.
    EXPECT_EQ(GetOption("TaviPBR_pair_uv_transform"), -1);
    EXPECT_EQ(CountReports("Unknown parameter type"), 1);
    EXPECT_FALSE(HasTexture("odd_map"));
    int32_t identifier = 0;
    EXPECT_NE(m_Target->GetParameterInt("PLMID", identifier), 0);
}

TEST_F(TaviPBRBuilder, OpacityAndColorCanComeFromElsewhere) {
    const HostParameter albedo = HostParameter::Floats(g_albedo, {1, 1, 1});
    const HostParameter alpha = HostParameter::Floats("AlphaCoefficient", {0.5f});
    HostParameter cutout = HostParameter::Floats(g_cutoutOpacity, {1}).Modified(0.5f, 0);
    Build(4240, {albedo, alpha, cutout});
    EXPECT_EQ(GetFloat("cutoutOpacity"), 1);
    EXPECT_EQ(GetFloat("cutoutOpacity_m"), 0.5f);  // the parameter's own multiplier wins

    // Two things differ from the first build: the cutout is now of kind eFloat, and the geometry's
    // colour is wanted. Its multiplier 0.5 is halved to 0.25, and its value 1 gives way to the
    // alpha 0.125 of m_Color. The albedo becomes the first three channels times the factor 0.5.
    cutout.m_Description.m_Kind = RurMaterialParameter::eFloat;
    Build(4240, {albedo, alpha, cutout, HostParameter::Integers("UseGASColor", {1})});
    EXPECT_EQ(GetFloat("cutoutOpacity_m"), 0.25f);
    EXPECT_EQ(GetFloat("cutoutOpacity"), 0.125f);
    std::array<float, 3> color = {};
    m_Target->GetParameterFloat3("albedo", color.data());
    EXPECT_EQ(color, (std::array<float, 3>{0.5f, 0.25f, 0.125f}));
}

TEST_F(TaviPBRBuilder, AnySettingSmoothsHighlights) {
    // The check runs just where StartedWith returns true. The value 0 still switches the option
    // on, so it is the presence of the setting that counts and not its number.
    if (StartedWith("TaviPbrEnableSpecularAA", "0")) {
        Build(4240, {});
        EXPECT_EQ(GetOption("SO_TAVIPBR_SPECULAR_AA"), 1);
    }
}

TEST_F(TaviPBRBuilder, EveryMappingHasTheSemanticOfTheApplication) {
    HostMaterial material({4, 4240},
                          {{"a", RurMaterialParameter::eColor, 3}, {"b", RurMaterialParameter::eTexture, 1}});
    const auto application = MakeHostApplication(&material, {{1, 5}, {2, 6}});
    // The semantic belongs to the application, not to a mapping. With two mappings the builder has
    // to repeat the 9, giving an array as long as SO_TAVIPBR_MAPPING_COUNT says.
    application->m_UVTransformSemantic = 9;
    vMaterialTaviPBRBuilder(4240).BuildMappings(application.Get(), m_Target.Get());
    EXPECT_EQ(GetOption("SO_TAVIPBR_MAPPING_COUNT"), 2);
    std::array<int32_t, 2> semantics = {};
    m_Target->GetParameterIntv("uvtrf_semantic", semantics.data(), 2);
    EXPECT_EQ(semantics, (std::array<int32_t, 2>{9, 9}));
}

}  // namespace
