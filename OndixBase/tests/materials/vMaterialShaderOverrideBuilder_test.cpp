/*
 * Materials whose look comes from a host shader are built into a target material. The builder
 * first fills in the effect that the shader inherits from, then copies the material's own
 * parameters except the first, and sets the active technique. The tests check this order, the
 * parameters that are skipped or refused, and the lookup of the effect by the shader's file name.
 */
#include <Arbor/KelIShader.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixBase/vZEFXEffect.h>
#include <Spindle/KelString.h>
#include <gtest/gtest.h>

#include "MaterialFixture.h"
#include "Reports.h"
#include "materials/vNEMaterialBuilders.h"
#include "materials/vNEMaterialParameters.h"
#include "textures/vNETexture.h"

namespace {

class Shader : public KelIShader {
public:
    explicit Shader(const char* base) : m_Base(base) {}
    int GetInheritedEffectName(KelString& name) override {
        // Without a base the name stays untouched and the result is 1; 0 means success.
        if (m_Base == nullptr) {
            return 1;
        }
        name = m_Base;
        return 0;
    }

private:
    // The text is not copied and must outlive the shader, which holds for the string literals used
    // here.
    const char* m_Base;
};

class ShaderOverrideBuilder : public testing::Test {
protected:
    ShaderOverrideBuilder() { vNETextureManager::CreateInstance(); }
    ~ShaderOverrideBuilder() override { vNETextureManager::DestroyInstance(); }

    void Build(const HostMaterial& material) {
        // Default values, so that the differences between results come from the host material.
        const vMaterialBuilderParams params;
        m_Builder.Build(&material, m_Target.Get(), &params);
    }
    int32_t GetOption(const char* name) const {
        return vShaderOptions::GetValue(m_Target->GetOptions(), name);
    }

    vMaterialShaderOverrideBuilder m_Builder;
    const ONK::vSmartPtr<vMaterial> m_Target = MakeOpenMaterial();
};

TEST_F(ShaderOverrideBuilder, FillsTheInheritedEffectFirst) {
    struct Case {
        const char* m_Base;
        bool m_TaviPBR, m_BaseShaded, m_Reported;
    };
    // Only a base that is named but unknown is reported. GASLook0 and a missing base add nothing
    // and stay silent.
    const Case cases[] = {{"TaviPBR", true, false, false},
                          {"BaseShaded", false, true, false},
                          {"GASLook0", false, false, false},
                          {nullptr, false, false, false},
                          {"XRiteCarPaint2", false, false, true}};
    for (const Case& c : cases) {
        KelReports::Clear();
        // Target and reports are shared by the cases. Without both resets, the TaviPBR option of
        // the first case would still be found in the second.
        m_Target->Reset();
        Shader shader(c.m_Base);
        HostMaterial material(
            {3, 0}, {HostParameter::Floats("effect", {1}), HostParameter::Floats("u_Shininess", {2}),
                     HostParameter::Floats("ShininessCoeff", {3})});
        // The shader lives on the stack and has to last through both builder calls below.
        material.m_Model.m_Shader = &shader;
        Build(material);
        EXPECT_EQ(GetOption("SO_TAVIPBR_ver19x") == 1, c.m_TaviPBR);
        float specular[4];
        // The result 0 means that the parameter exists. The material names no specular color, so
        // it can only come from the inherited BaseShaded part.
        EXPECT_EQ(m_Target->GetParameterFloat4("u_SpecularColor", specular) == 0, c.m_BaseShaded);
        EXPECT_EQ(WasReported("Unsupported PZEFX1-inherited effect"), c.m_Reported);
        float shininess = 0;
        m_Target->GetParameterFloat("u_Shininess", shininess);
        EXPECT_EQ(shininess, 2);  // the effect's own parameter wins

        const auto application = MakeHostApplication(&material);
        m_Builder.BuildMappings(application.Get(), m_Target.Get());
        // Only TaviPBR counts its mappings. The application has no slots, so the count is 0, while
        // -1 means that the option was not set.
        EXPECT_EQ(GetOption("SO_TAVIPBR_MAPPING_COUNT"), c.m_TaviPBR ? 0 : -1);
    }
}

TEST_F(ShaderOverrideBuilder, CopiesAllButTheFirstParameter) {
    const auto texture = MakeHostTexture(2, 2);
    std::vector<float> matrix(16, 0.5f);
    // The first parameter is skipped for its place and MaterialUID for its name, as "last" has the
    // same type and size and is copied. The 16 integers and the type 9 cannot be written and cost
    // one report each. Since "last" comes after them, it also shows that the loop goes on.
    HostMaterial material(
        {3, 0}, {HostParameter::Floats("effect", {1}), HostParameter::Floats("matrix", matrix),
                 HostParameter::Texture("map", texture), HostParameter::Texture("hidden", texture),
                 HostParameter::Integers("MaterialUID", {1}),
                 HostParameter("integers", RurMaterialParameter::eInteger, 16), HostParameter("odd", 9, 1),
                 HostParameter::Integers("last", {4})});
    material.EditValue("hidden").m_PerformanceTexture = IRurTexturePtr();
    Build(material);

    float first = 0;
    EXPECT_NE(m_Target->GetParameterFloat("effect", first), 0);
    std::vector<float> written(16);
    m_Target->GetParameterMatrix("matrix", written.data());
    EXPECT_EQ(written, matrix);
    vTextureResource* bound = nullptr;
    // An empty performance texture is not replaced by the regular one here, so the parameter stays
    // unset.
    EXPECT_NE(m_Target->GetParameterTexture("hidden", bound), 0);
    EXPECT_EQ(m_Target->GetParameterTexture("map", bound), 0);
    EXPECT_EQ(bound, vNETexture_GetResource(texture).Get());
    // A copied texture brings along a sampler under the same name.
    EXPECT_TRUE(m_Target->GetParameterSampler("map"));
    int32_t value = 0;
    EXPECT_NE(m_Target->GetParameterInt("MaterialUID", value), 0);
    m_Target->GetParameterInt("last", value);
    EXPECT_EQ(value, 4);
    EXPECT_EQ(CountReports("Unsupported combination of parameter type and size"), 1);
    EXPECT_EQ(CountReports("Unknown parameter type"), 1);
}

TEST_F(ShaderOverrideBuilder, TheEffectIsTheModelsOwn) {
    vResourceManager::CreateInstance();
    auto& resources = *vResourceManager::GetInstance();
    resources.RegisterLoader("PZEFX_0", nullptr);
    resources.RegisterLoader("PZEFX_1", nullptr);
    vEffect::Desc desc;
    // Depth has index 1, so the check at the end cannot pass on a technique index left at 0.
    desc.m_Techniques = {"Main", "Depth"};
    const ONK::vSmartPtr<vEffect> effect = vEffect::CreateInstance(desc);
    resources.Declare("PZEFX_1", "Lacquer", effect.Get());

    vZEFXEffect shader;
    HostMaterial material({3, 0}, {});
    // No shader and a shader without a file name both give no effect; only the name set below
    // leads to the declared one.
    EXPECT_EQ(m_Builder.GetEffect(&material), nullptr);
    material.m_Model.m_Shader = &shader;
    EXPECT_EQ(m_Builder.GetEffect(&material), nullptr);
    shader.setFileName("Lacquer");
    ASSERT_EQ(m_Builder.GetEffect(&material), effect.Get());

    // The technique is chosen by name, so the target is made from the effect that declares Main
    // and Depth.
    const ONK::vSmartPtr<vMaterial> target = vMaterial::CreateInstance(effect.Get());
    material.SetActiveTechnique("Depth");
    const vMaterialBuilderParams params;
    m_Builder.Build(&material, target.Get(), &params);
    EXPECT_EQ(target->GetTechniqueIndex(), 1u);
}

}  // namespace
