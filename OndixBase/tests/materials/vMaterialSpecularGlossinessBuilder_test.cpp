/*
 * Runs one builder over small host materials and reads back the shader options, parameters and
 * textures it leaves in an open material. The fixture keeps that target for the whole test and
 * empties it before a build, so a test can build repeatedly and see just the latest result. Values
 * come from the host's parameters, or from the colour in the builder params when the material asks
 * for it. The projection test takes the second way in, BuildMappings, which reads a material
 * application instead.
 */
#include <Arbor/RurMaterialStrings.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNETextureManager.h>
#include <gtest/gtest.h>

#include <array>

#include "MaterialFixture.h"
#include "Reports.h"
#include "materials/vNEMaterialBuilders.h"
#include "materials/vNEMaterialParameters.h"
#include "textures/vNETexture.h"

namespace {

class SpecularGlossinessBuilder : public testing::Test {
protected:
    // The members are already constructed when this body runs, and they are destroyed after the
    // destructor's body. So m_Builder and m_Target exist both before the texture manager is
    // created and after it is gone.
    SpecularGlossinessBuilder() { vNETextureManager::CreateInstance(); }
    ~SpecularGlossinessBuilder() override { vNETextureManager::DestroyInstance(); }

    void Build(const std::vector<HostParameter>& parameters) {
        const HostMaterial material({2, 4230}, parameters);
        vMaterialBuilderParams params;
        // Different powers of two show a swapped channel and stay exact in float, so the products
        // can be compared with EXPECT_EQ.
        params.m_Color = {1, 0.5f, 0.25f, 0.125f};
        params.m_ColorFactor = 0.5f;
        m_Target->Reset();
        m_Builder.Build(&material, m_Target.Get(), &params);
    }
    float GetFloat(const char* name) const {
        // Stands for a parameter that was not written; the result code of the getter is ignored.
        float value = -99;
        m_Target->GetParameterFloat(name, value);
        return value;
    }
    int32_t GetOption(const char* name) const {
        return vShaderOptions::GetValue(m_Target->GetOptions(), name);
    }

    vMaterialSpecularGlossinessBuilder m_Builder{4230};
    const ONK::vSmartPtr<vMaterial> m_Target = MakeOpenMaterial();
};

TEST_F(SpecularGlossinessBuilder, SomeValuesSwitchOptions) {
    struct Case {
        HostParameter m_Parameter;
        const char* m_Option;
        int32_t m_Value;
    };
    // The option is a flag and not a copy of the value: Coating 2 gives 1, Coating 0 leaves it
    // unset, which reads as -1. An integer the builder has no option for, such as Other, is not
    // turned into one. A modifier of (1, 0) changes nothing and leaves the MadModified option
    // unset, while another multiplier or addend sets it.
    const Case cases[] = {
        {HostParameter::Floats("edgeColorBias", {0.5f}), "UseEdgeColor", 1},
        {HostParameter::Floats("edgeColorBias", {0}), "UseEdgeColor", -1},
        {HostParameter::Floats("anisotropy", {0.5f}), "AnisotropicDistribution", 1},
        {HostParameter::Integers("UseAlphaDiffuseChannel", {1}), "UseAlphaDiffuseChannel", 1},
        {HostParameter::Integers("Coating", {2}), "Coating", 1},
        {HostParameter::Integers("Coating", {0}), "Coating", -1},
        {HostParameter::Integers("Other", {1}), "Other", -1},
        {HostParameter::Floats("gloss", {0.5f}).Modified(1, 0), "glossMadModified", -1},
        {HostParameter::Floats("gloss", {0.5f}).Modified(1, 0.5f), "glossMadModified", 1},
        {HostParameter::Floats("tint", {0, 0, 0}).Modified(2, 0), "tintMadModified", 1},
    };
    for (const Case& c : cases) {
        Build({c.m_Parameter});
        EXPECT_EQ(GetOption(c.m_Option), c.m_Value) << c.m_Option;
    }
}

TEST_F(SpecularGlossinessBuilder, FlakesBringTheirTexture) {
    vResourceManager::CreateInstance();
    const ONK::vSmartPtr<vTextureResource> flakes = vNETexture_GetResource(MakeHostTexture(2, 2));
    // No host parameter carries the flakes texture. The builder finds it under this name, so it
    // has to be declared before Build.
    vResourceManager::GetInstance()->Declare("Texture", "CarPaintFlakes2", flakes.Get());
    Build({HostParameter::Integers("Flakes", {1}),
           HostParameter::Integers("NormalMapConventionPositiveY", {0})});
    EXPECT_EQ(GetOption("Flakes"), 1);
    vTextureResource* bound = nullptr;
    m_Target->GetParameterTexture("flakesMap", bound);
    EXPECT_EQ(bound, flakes.Get());
    EXPECT_EQ(GetFloat("normalMapBinormalScale"), -1.0f);
}

TEST_F(SpecularGlossinessBuilder, OpacityIsScaledByTheAlphaCoefficient) {
    Build({HostParameter::Floats("opacity", {0.75f}).Modified(1, 0),
           HostParameter::Floats("AlphaCoefficient", {0.5f}), HostParameter::Integers("MaterialUID", {5})});
    // The coefficient goes into the multiplier and not into the value: 0.75 stays, and 1 * 0.5 =
    // 0.5 is written as m_opacity. The multiplier is then no longer 1, which is why
    // opacityMadModified is set although the host's own modifier was the identity.
    EXPECT_EQ(GetFloat("opacity"), 0.75f);
    EXPECT_EQ(GetFloat("m_opacity"), 0.5f);
    EXPECT_EQ(GetFloat("a_opacity"), 0.0f);
    EXPECT_EQ(GetOption("opacityMadModified"), 1);
}

TEST_F(SpecularGlossinessBuilder, TexturesReplaceValues) {
    RurMaterialTextureSampler sampler;
    Kel3x3Matrix transform;
    transform.SetComponents({2, 0}, {0, 3}, {4, 5});
    sampler.SetTransform(transform);
    const IRurTexturePtr texture = MakeHostTexture(2, 2);
    Build({HostParameter("diffuse", RurMaterialParameter::eColor, 3).Textured(texture, sampler),
           HostParameter::Texture("normalMap", texture),
           HostParameter::Floats("odd", {1}).Textured(texture)});
    // A textured colour and a texture parameter switch differently named options, AsTexture and
    // Enabled. The textured float still gets the option of its plain name.
    EXPECT_EQ(GetOption("diffuseAsTexture"), 1);
    EXPECT_EQ(GetOption("normalMapEnabled"), 1);
    EXPECT_EQ(GetOption("odd"), 1);
    EXPECT_EQ(CountReports("Texture is not supported for this param type"), 1);
    vTextureResource* bound = nullptr;
    m_Target->GetParameterTexture("diffuse", bound);
    EXPECT_NE(bound, nullptr);
    EXPECT_TRUE(m_Target->GetParameterSampler("diffuseSampler"));
    std::array<float, 16> matrix = {};
    m_Target->GetParameterMatrix("diffuseUvTransform", matrix.data());
    // The 3x3 transform fills the upper left of the 4x4 matrix, so the translation (4, 5) lands in
    // the third row and not in the fourth.
    EXPECT_EQ(matrix, (std::array<float, 16>{2, 0, 0, 0, 0, 3, 0, 0, 4, 5, 1, 0, 0, 0, 0, 1}));
}

TEST_F(SpecularGlossinessBuilder, TheGeometryColorOverridesTheMaterials) {
    Build({HostParameter::Floats("diffuse", {1, 1, 1}), HostParameter::Integers("UseGASColor", {1})});
    std::array<float, 3> color = {};
    m_Target->GetParameterFloat3(g_diffuse, color.data());
    // The material's white is ignored. The params' colour times the factor gives 1 * 0.5, 0.5 *
    // 0.5 and 0.25 * 0.5, while the alpha becomes the opacity unscaled.
    EXPECT_EQ(color, (std::array<float, 3>{0.5f, 0.25f, 0.125f}));
    EXPECT_EQ(GetFloat(g_opacity), 0.125f);
}

TEST_F(SpecularGlossinessBuilder, ProjectionsBecomeMappingOperators) {
    HostMaterial performance({2, 0}, {});
    HostMaterial authoring({5, 0}, {});
    const auto application = MakeHostApplication(&performance, {{1, 3}});
    application->m_NonPerformanceMaterial = &authoring;
    // Projection 0 sets no operator but asks for the geometry's own UV transform. The unknown
    // values 9 and -2 fall back to operator 0 and account for the two reports counted below.
    for (const auto& [projection, value] :
         {std::pair{0, -1}, {1, 1}, {3, 2}, {4, 3}, {7, 5}, {9, 0}, {-2, 0}}) {
        application->m_Mappings[3].m_Projection = projection;
        m_Target->Reset();
        m_Builder.BuildMappings(application.Get(), m_Target.Get());
        EXPECT_EQ(GetOption("MappingOperator"), value) << projection;
        EXPECT_EQ(GetOption("UsePMGeometryUVTransform"), projection == 0 ? 1 : -1);
    }
    EXPECT_EQ(CountReports("Unknown mapping"), 2);

    // The same projection with a builder of release 4210 leaves the option unset, so the release
    // decides here too.
    application->m_Mappings[3].m_Projection = 0;
    m_Target->Reset();
    vMaterialSpecularGlossinessBuilder(4210).BuildMappings(application.Get(), m_Target.Get());
    EXPECT_EQ(GetOption("UsePMGeometryUVTransform"), -1);

    // The slot now leads to no mapping, which has to be reported. The target isn't emptied first
    // because just the report is checked.
    application->m_MappingOfSlot.clear();
    m_Builder.BuildMappings(application.Get(), m_Target.Get());
    EXPECT_TRUE(WasReported("InvalidMappingID != mappingID"));
}

}  // namespace
