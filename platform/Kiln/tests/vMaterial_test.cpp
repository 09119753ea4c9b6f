/*
 * Checks what a material accepts, stores and gives back, and how that depends on the effect it is
 * created from. With declarations, the effect fixes the names and types the setters take and
 * supplies defaults for reading; without them, names are taken as they come. A result of zero or
 * more means success, a negative one refusal. The last two tests follow a texture given by name,
 * which may be bound only later, by resolving, preparing or copying the material.
 */
#include <Anvil/vCmdGroupManager.h>
#include <Kiln/vEffect.h>
#include <Kiln/vExecutionContext.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vTextureResource.h>

#include <bit>
#include <numeric>

#include "ResourceFolder.h"

namespace {

class vMaterialTest : public ResourceFolder {
protected:
    static vTextureResource* MakeTexture() {
        return vTextureResource::CreateInstance(
            {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 1, 1, 1, 1, false});
    }
};

vEffect::Desc MakeDesc() {
    vEffect::Desc desc;
    desc.m_Techniques = {"Main", "Depth"};
    desc.m_Options = {"Lit"};
    desc.m_Textures = {"color"};
    desc.m_ConstantBuffers = {"Values"};
    // Defaults are stored as 32-bit words, so the float 0.5 goes in as its bit pattern and the
    // integer 3 as it is. The colour is declared without a default, which
    // FallsBackToTheEffectsDefaults relies on.
    desc.m_Parameters = {{"gloss", vEffectParameter::eFloat, {std::bit_cast<uint32_t>(0.5f)}},
                         {"color", vEffectParameter::eColor, {}},
                         {"mode", vEffectParameter::eInt, {3}}};
    desc.m_Samplers = {{"colorSampler", {}}};
    return desc;
}

TEST_F(vMaterialTest, TakesWhatItsEffectDeclares) {
    // The effect names only the buffer "Values"; the parameter "offset" is known solely from the
    // variable declared here.
    Manager().Declare(
        "ConstantBuffer", "Values",
        vConstantBufferDesc::CreateInstance(true, {{"offset", vEffectParameter::eFloat2, 0, 1, 0.1f}}));
    const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(vEffect::CreateInstance(MakeDesc()));
    const ONK::vSmartPtr<vTextureResource> texture = MakeTexture();

    EXPECT_GE(material->SetParameterFloat2("offset", 1, 2), 0);
    EXPECT_GE(material->SetParameterFloat4("color", 1, 2, 3, 4), 0);
    EXPECT_GE(material->SetParameterTexture("color", texture.Get()), 0);
    EXPECT_GE(material->SetParameterBuffer("color", 9), 0);
    EXPECT_GE(material->SetParameterSampler("colorSampler", handletd<vSampler>(7)), 0);
    EXPECT_GE(material->EnableOption("Lit", 1), 0);
    EXPECT_GE(material->SetTechnique("Depth"), 0);

    EXPECT_LT(material->SetParameterFloat("unknown", 1), 0);
    EXPECT_LT(material->SetParameterFloat(nullptr, 1), 0);
    // A known name is not enough: gloss is a float and refuses an integer, and the colour takes
    // four components but not three.
    EXPECT_LT(material->SetParameterInt("gloss", 1), 0);
    EXPECT_LT(material->SetParameterFloat3("color", 1, 2, 3), 0);
    EXPECT_LT(material->SetParameterTexture("gloss", texture.Get()), 0);
    EXPECT_LT(material->SetParameterSampler("color", handletd<vSampler>(7)), 0);
    EXPECT_LT(material->EnableOption("Unlit", 1), 0);
    EXPECT_LT(material->SetTechnique("None"), 0);

    // One name, a colour and a texture.
    float color[4] = {};
    vTextureResource* bound = nullptr;
    EXPECT_GE(material->GetParameterFloat4("color", color), 0);
    EXPECT_GE(material->GetParameterTexture("color", bound), 0);
    EXPECT_EQ(color[3], 4);
    EXPECT_EQ(bound, texture.Get());
    EXPECT_STREQ(material->GetTechniqueName(), "Depth");
}

TEST_F(vMaterialTest, FallsBackToTheEffectsDefaults) {
    const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(vEffect::CreateInstance(MakeDesc()));
    float gloss = 0;
    bool mode = false;
    // The eights are a marker: reading a parameter that has neither a value nor a default fails
    // and leaves the output as it was.
    float color[4] = {8, 8, 8, 8};
    EXPECT_GE(material->GetParameterFloat("gloss", gloss), 0);
    EXPECT_EQ(gloss, 0.5f);
    // The integer default 3 is read as a boolean and counts as true, not being zero.
    EXPECT_GE(material->GetParameterBool("mode", mode), 0);
    EXPECT_TRUE(mode);
    EXPECT_LT(material->GetParameterFloat4("color", color), 0);
    EXPECT_EQ(color[0], 8);

    material->SetParameterFloat("gloss", 2);
    material->GetParameterFloat("gloss", gloss);
    EXPECT_EQ(gloss, 2);
    material->Reset();
    material->GetParameterFloat("gloss", gloss);
    EXPECT_EQ(gloss, 0.5f);
}

TEST_F(vMaterialTest, AnEffectWithoutDeclarationsTakesEverything) {
    const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(vEffect::CreateInstance());
    for (int i = 0; i < 300; ++i) {
        ASSERT_GE(material->SetParameterInt(("p" + std::to_string(i)).c_str(), i), 0);
    }
    std::vector<int> values(64);
    std::iota(values.begin(), values.end(), 0);
    // Replaces the single 7 stored by the loop with the array 0 to 63, so reading p7 as one
    // integer later gives the first element, 0.
    EXPECT_GE(material->SetParameterIntv("p7", values.data(), 64), 0);
    EXPECT_GE(material->EnableOption("Any", 1), 0);
    EXPECT_LT(material->SetParameterIntv("p7", values.data(), 0xFFFFFFFF), 0);
    EXPECT_LT(material->SetParameterMatrixv("m", nullptr, 1), 0);

    const ONK::vSmartPtr<vMaterial> clone = vMaterial::CreateInstance(material->GetEffect());
    clone->CloneFrom(material.Get());
    // Resetting the source after the copy shows that the clone holds values of its own.
    material->Reset();
    EXPECT_TRUE(clone->GetOptions());
    for (int i = 0; i < 300; ++i) {
        int value = -1;
        ASSERT_GE(clone->GetParameterInt(("p" + std::to_string(i)).c_str(), value), 0);
        ASSERT_EQ(value, i == 7 ? 0 : i);
        ASSERT_LT(material->GetParameterInt(("p" + std::to_string(i)).c_str(), value), 0);
    }
    // One element more than the array holds, so the destination has room even for the read of 65,
    // which must be refused.
    std::vector<int> read(65);
    EXPECT_GE(clone->GetParameterIntv("p7", read.data(), 64), 0);
    EXPECT_EQ(read[63], 63);
    EXPECT_LT(clone->GetParameterIntv("p7", read.data(), 65), 0);
}

TEST_F(vMaterialTest, ATextureNamedBeforeItExistsIsBoundLater) {
    const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(vEffect::CreateInstance());
    vTextureResource* bound = nullptr;
    EXPECT_GE(material->SetParameterTextureFromResourceName("map", "late"), 0);
    material->ResolveTextures();
    EXPECT_LT(material->GetParameterTexture("map", bound), 0);

    const ONK::vSmartPtr<vTextureResource> texture = MakeTexture();
    Manager().Declare("Texture", "late", texture.Get());
    // ResolveTextures is not called again after the declaration, so it is Prepare that has to find
    // the texture.
    vRuntimeMaterial runtime;
    material->Prepare(0, nullptr, 0, runtime, 1, 2);
    EXPECT_TRUE(runtime.m_CommandGroup && runtime.m_DescriptorSet && runtime.m_SamplerSet);
    vCmdGroupManager::Delete(runtime.m_CommandGroup);
    EXPECT_GE(material->GetParameterTexture("map", bound), 0);
    EXPECT_EQ(bound, texture.Get());
    EXPECT_GE(material->SetParameterTexture("map", nullptr), 0);
    EXPECT_LT(material->GetParameterTexture("map", bound), 0);
}

TEST_F(vMaterialTest, ATexturesFileIsLookedForWhenItIsNamedAndForEachCopy) {
    class Loader : public vResourceLoader {
        vResource* Load(const char*) const override { return MakeTexture(); }
        int32_t Unload(vResource*) const override { return 0; }
    };
    Manager().RegisterLoader("Texture", new Loader);
    AddFolder("Texture", "textures");
    const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(vEffect::CreateInstance());
    const ONK::vSmartPtr<vMaterial> copy = vMaterial::CreateInstance(material->GetEffect());
    vTextureResource* bound = nullptr;
    EXPECT_GE(material->SetParameterTextureFromResourceName("map", "late"), 0);
    Write("textures/late", "");
    // The file was looked for when the name was set, before it existed. Resolving does not look
    // for it again, so the texture stays unbound.
    material->ResolveTextures();
    EXPECT_LT(material->GetParameterTexture("map", bound), 0);
    copy->CloneFrom(material.Get());
    EXPECT_GE(copy->GetParameterTexture("map", bound), 0);
    // Copying loaded the file, so the texture now exists under its name and resolving finds it for
    // the source as well.
    material->ResolveTextures();
    EXPECT_GE(material->GetParameterTexture("map", bound), 0);
}

}  // namespace
