/*
 * Host materials with Phong values are built into an open target material, and the tests read back
 * its parameters and shader options. The fixture joins a fixed set of values with those of the
 * test, resets the target and runs the builder. Colors and options that were not written read as
 * -1, which is how the tests see that the builder left something out.
 */
#include <Anvil/vGraphicsCore.h>
#include <OndixBase/vNETextureManager.h>
#include <gtest/gtest.h>

#include <array>

#include "MaterialFixture.h"
#include "Reports.h"
#include "materials/vNEMaterialBuilders.h"
#include "materials/vNEMaterialParameters.h"

namespace {

using Color = std::array<float, 4>;

class BasicBuilder : public testing::Test {
protected:
    // Members are constructed before this body and destroyed after that of the destructor, so the
    // builder and the target must cope without the manager at both ends. It is there while the
    // test runs.
    BasicBuilder() { vNETextureManager::CreateInstance(); }
    ~BasicBuilder() override { vNETextureManager::DestroyInstance(); }

    // Builds a material with all values of a Phong material and these.
    void Build(std::vector<HostParameter> further) {
        std::vector<HostParameter> parameters = {HostParameter::Floats("SpecularColor", {1, 0.5f, 0}),
                                                 HostParameter::Floats("SpecularCoeff", {0.5f}),
                                                 HostParameter::Floats("ShininessCoeff", {0.75f}),
                                                 HostParameter::Floats("TransparencyCoeff", {0.25f}),
                                                 HostParameter::Floats("AlphaCoefficient", {0.8f}),
                                                 HostParameter::Floats("AmbientColor", {1, 1, 0}),
                                                 HostParameter::Floats("AmbientCoeff", {0.25f}),
                                                 HostParameter::Floats("DiffuseColor", {0, 1, 1}),
                                                 HostParameter::Floats("DiffuseCoeff", {0.5f})};
        // Appended behind the nine fixed values, so what a test adds starts at index 9.
        parameters.insert(parameters.end(), further.begin(), further.end());
        const HostMaterial material({1, 0}, parameters);
        vMaterialBuilderParams params;
        params.m_Color = {1, 0.5f, 0.25f, 0.125f};
        params.m_OpacityFactor = 0.5f;
        params.m_ColorFactor = 0.5f;
        // Without the reset, a value from an earlier Build in the same test could pass for a
        // result of this one.
        m_Target->Reset();
        m_Builder.Build(&material, m_Target.Get(), &params);
    }
    Color GetColor(const char* name) const {
        // Stays in place if the parameter does not exist; no color built here has negative
        // components.
        Color color = {-1, -1, -1, -1};
        m_Target->GetParameterFloat4(name, color.data());
        return color;
    }
    int32_t GetOption(const char* name) const {
        return vShaderOptions::GetValue(m_Target->GetOptions(), name);
    }

    vMaterialBasicBuilder m_Builder;
    const ONK::vSmartPtr<vMaterial> m_Target = MakeOpenMaterial();
};

TEST_F(BasicBuilder, ColorsComeFromTheMaterialOrTheGeometry) {
    Build({HostParameter::Integers("UseGASColor", {0})});
    float alpha = 0;
    m_Target->GetParameterFloat("u_Transparence", alpha);
    // (1 - 0.25 transparency) * 0.8 alpha * 0.5 opacity factor = 0.3.
    EXPECT_FLOAT_EQ(alpha, 0.3f);
    // Each color is scaled by its own coefficient, here 1 * 0.5 and 0.5 * 0.5, and the color
    // factor plays no part. The specular color has 0 as its fourth component, where the other two
    // carry the transparence.
    EXPECT_EQ(GetColor("u_SpecularColor"), (Color{0.5f, 0.25f, 0, 0}));
    EXPECT_EQ(GetColor("u_AmbientColor"), (Color{0.25f, 0.25f, 0, alpha}));
    EXPECT_EQ(GetColor("u_DiffuseColor"), (Color{0, 0.5f, 0.5f, alpha}));
    EXPECT_EQ(GetOption("UseTexture"), -1);
    EXPECT_EQ(GetOption("VolMaterial_TextureFunction"), -1);
    EXPECT_EQ(CountReports("SUCCEEDED("), 0);

    // Another model has the parameters at other places.
    Build({HostParameter::Floats("other", {7}), HostParameter::Integers("UseGASColor", {1})});
    // The geometry's color times its factor: 1, 0.5 and 0.25 are halved, while the alpha of 0.125
    // is taken as it is. UseGASColor has moved from index 9 to 10, so an index kept from the first
    // Build would read the wrong parameter.
    EXPECT_EQ(GetColor("u_AmbientColor"), (Color{0.5f, 0.25f, 0.125f, 0.125f}));
    EXPECT_EQ(GetColor("u_DiffuseColor"), GetColor("u_AmbientColor"));
}

TEST_F(BasicBuilder, MissingValuesAreReported) {
    // Built directly, because the fixture's Build would add the Phong values.
    const HostMaterial material({1, 0}, {});
    const vMaterialBuilderParams params;
    m_Builder.Build(&material, m_Target.Get(), &params);
    EXPECT_EQ(CountReports("SUCCEEDED(ipMat->GetParameterValue"), 10);
    float alpha = 0;
    m_Target->GetParameterFloat("u_Transparence", alpha);
    // Values that could not be read must leave the material opaque.
    EXPECT_EQ(alpha, 1.0f);
}

TEST_F(BasicBuilder, TextureFunctionsDependOnTheFormat) {
    struct Case {
        uint32_t m_Height;
        IRurTextureFormat::Type m_Format;
        int32_t m_HostFunction;
        int32_t m_Kind;
        int32_t m_Function;
    };
    // A height of 1 gives kind 2, a height of 256 kind 1. Host function 2 stays 2 for RG8 but
    // becomes 4 for BGR8, function 3 is kept, and the unknown 9 falls back to 0.
    const Case cases[] = {{1, IRurTextureFormat::eRGBA8, 1, 2, 1},
                          {256, IRurTextureFormat::eRG8, 2, 1, 2},
                          {256, IRurTextureFormat::eBGR8, 2, 1, 4},
                          {256, IRurTextureFormat::eBGR8, 3, 1, 3},
                          {256, IRurTextureFormat::eRGBA8, 9, 1, 0}};
    for (const Case& c : cases) {
        Build({HostParameter::Texture("Texture", MakeHostTexture(256, c.m_Height, c.m_Format)),
               HostParameter::Integers("TextureFunction", {c.m_HostFunction})});
        EXPECT_EQ(GetOption("UseTexture"), c.m_Kind);
        EXPECT_EQ(GetOption("VolMaterial_TextureFunction"), c.m_Function);
    }
    // The target was reset for each case, so this is the sampler of the last one.
    const auto* const sampler =
        vGraphicsCore::GetSamplerDesc(m_Target->GetParameterSampler("diffuseSampler"));
    ASSERT_NE(sampler, nullptr);
    EXPECT_EQ(sampler->MaxAnisotropy, 1);
}

TEST_F(BasicBuilder, OnlyPlanarProjectionsHavePlanes) {
    // Naming std::tuple once is enough, since the type of the list is deduced from its first
    // element.
    for (const auto& [mapping, projection, isPlanar] :
         {std::tuple{0, 0, false}, {2, 2, true}, {3, 3, false}, {7, 0, false}, {-1, 0, false}}) {
        Build({HostParameter::Texture("Texture", MakeHostTexture(2, 2)),
               HostParameter::Integers("TextureMapping", {mapping}),
               HostParameter::Floats("ProjectionPlaneS", {1, 2, 3, 4}),
               HostParameter::Floats("ProjectionPlaneT", {5, 6, 7, 8})});
        EXPECT_EQ(GetOption("VolMaterial_TextureProjection"), projection);
        // The host passes planes with each mapping, but only mapping 2 leads to a written plane.
        // The mappings 7 and -1 are unknown and end as projection 0, also without one.
        EXPECT_EQ(GetColor("u_MaterialTextureProjPlaneT"),
                  (isPlanar ? Color{5, 6, 7, 8} : Color{-1, -1, -1, -1}));
    }
}

}  // namespace
