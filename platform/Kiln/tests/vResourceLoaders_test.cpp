/*
 * Writes small JSON files into a resource folder and checks what the loaders make of them. One
 * test goes through the resource manager: a material names an effect, which is looked up among the
 * registered types, and the result is read back field by field. The other hands texts directly to
 * single loaders and expects null for malformed ones. Types, extensions and folders must be
 * registered before the first lookup.
 */
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vResourceLoaders.h>

#include "Reports.h"
#include "ResourceFolder.h"

namespace {

class vResourceLoadersTest : public ResourceFolder {
protected:
    // Rewrites the same file for each text and loads it with a fresh loader, past the manager and
    // its cache. The smart pointer holds the object while the caller tests it.
    template <class Loader>
    ONK::vSmartPtr<vResource> Load(const std::string& text) const {
        return Loader().Load(Write("file.xml", text).c_str());
    }
};

TEST_F(vResourceLoadersTest, ReadsEffectsAndTheirMaterials) {
    // Both types get the same kind of loader but a folder of their own, so the folder decides
    // under which type an effect is found.
    for (const char* type : {"Effect", "PZEFX_1"}) {
        Manager().RegisterLoader(type, new vEffectXMLLoader);
        Manager().RegisterExtension(type, ".xml");
        AddFolder(type, type);
    }
    Manager().RegisterLoader("Material", new vMaterialLoader);
    Manager().RegisterExtension("Material", ".js");
    AddFolder("Material", "materials");
    Write("PZEFX_1/Glass.xml", R"({
        "Techniques": ["Main", "Depth"], "Inherits": ["PZEFX1Inherit_TaviPBR"], "Textures": ["map"],
        "Parameters": [{"Name": "tint", "Type": 5, "Value": [1, 0.5, 0, 1]}, {"Name": "count", "Type": 7, "Value": 4}],
        "Samplers": [{"Name": "mapSampler", "WrapU": 3, "MaxAnisotropy": 8}],
        "DepthBias": [{"Units": -2, "Slope": 1.5}], "DepthTest": [false], "Transparent": true,
        "Program": "Surface", "States": [{"Technique": "Depth", "CullBackFaces": true, "Blend": 2}]})");
    Write("materials/Window.js", R"({"Effect": "Glass", "Technique": "Depth", "Samplers": ["b", "a"]})");
    Write("materials/Lost.js", R"({"Effect": "Nowhere"})");
    Write("materials/Wrong.js", R"({"Effect": "Glass", "Technique": "None"})");

    auto* const material = dynamic_cast<vMaterial*>(Manager().Get("Material", "Window"));
    ASSERT_TRUE(material);
    EXPECT_STREQ(material->GetTechniqueName(), "Depth");
    EXPECT_EQ(material->GetSamplerNames(), (std::vector<std::string>{"b", "a"}));
    float tint[4] = {};
    int count = 0;
    EXPECT_GE(material->GetParameterFloat4("tint", tint), 0);
    EXPECT_GE(material->GetParameterInt("count", count), 0);
    EXPECT_EQ(tint[1], 0.5f);
    EXPECT_EQ(count, 4);

    const vEffect& effect = *material->GetEffect();
    // Equal addresses mean that the material and the direct lookup share one loaded effect. The
    // check for a report has to come before the failing lookup, which reports the same text.
    EXPECT_EQ(&effect, vZEFXLoader::LoadEffect(6, "Glass", true));
    EXPECT_FALSE(WasReported("\"Glass\" isn't found")) << "it has the last of three formats";
    EXPECT_EQ(vZEFXLoader::LoadEffect(3, "Glass", true), nullptr);
    EXPECT_TRUE(WasReported("\"Glass\" isn't found"));
    EXPECT_TRUE(effect.IsTransparent());
    EXPECT_EQ(effect.GetSamplers()[0].m_Desc.WrapU, vWrapMode::Mirror);
    EXPECT_EQ(effect.GetDepthBiases()[0].m_Units, -2);
    EXPECT_EQ(effect.GetDepthModes()[0].m_DepthTest, 0);
    EXPECT_EQ(effect.GetProgramName(), "Surface");
    // Main has no entry in States, so none of its rasterizer fields is marked as set; Depth marks
    // just the culling one.
    EXPECT_EQ(effect.GetStates("Main").m_Rasterizer.m_FieldMask, 0u);
    EXPECT_EQ(effect.GetStates("Depth").m_Rasterizer.m_FieldMask, uint32_t{vRasterizerState::eFieldCull});
    EXPECT_EQ(effect.GetStates("Depth").m_Blend.m_Targets[0].m_SrcColor, 1);

    // Lost names an effect that no folder has, and Wrong a technique that Glass doesn't list.
    EXPECT_EQ(Manager().Get("Material", "Lost"), nullptr);
    EXPECT_EQ(Manager().Get("Material", "Wrong"), nullptr);
}

TEST_F(vResourceLoadersTest, MalformedFilesLoadAsNull) {
    // An empty object is a valid effect, so the texts below fail for their form or a wrong value,
    // not for sections they leave out.
    EXPECT_TRUE(Load<vEffectXMLLoader>("{}"));
    EXPECT_TRUE(Load<vConstantBufferXMLLoader>(R"({"Variables": [{"Name": "a", "Type": 2, "Max": 1}]})"));
    for (const char* text : {
             "",
             "<effect/>",
             "[]",
             "{\"Techniques\": [\"a\"",
             R"({"Techniques": "a"})",
             R"({"Techniques": [1]})",
             R"({"Parameters": [{"Type": 0}]})",
             R"({"Parameters": [{"Name": "a", "Type": 99}]})",
             R"({"Parameters": [{"Name": "a", "Type": -1}]})",
             R"({"Parameters": [{"Name": "a", "Type": 5, "Value": [1, 2]}]})",
             R"({"Parameters": [{"Name": "a", "Type": 8, "Value": 1}]})",
             R"({"Samplers": [{"Name": "a", "WrapU": 5}]})",
             R"({"Samplers": [3]})",
             R"({"DepthTest": ["yes"]})",
             R"({"Transparent": 1})",
             R"({"Program": 1})",
             R"({"States": [{"Technique": "a", "Blend": 6}]})",
             R"({"States": [{"Technique": "a", "Solid": 1}]})",
         }) {
        EXPECT_FALSE(Load<vEffectXMLLoader>(text)) << text;
    }
    EXPECT_FALSE(Load<vConstantBufferXMLLoader>(R"({"Material": 1})"));
    EXPECT_FALSE(Load<vConstantBufferXMLLoader>(R"({"Variables": [{"Name": "a", "Min": "0"}]})"));
    // Unlike an effect, a material can't be empty: it has to name its effect.
    EXPECT_FALSE(Load<vMaterialLoader>("{}"));
    EXPECT_EQ(vEffectXMLLoader().Load("nowhere.xml"), nullptr);
    EXPECT_EQ(vEffectXMLLoader().Load(nullptr), nullptr);
}

}  // namespace
