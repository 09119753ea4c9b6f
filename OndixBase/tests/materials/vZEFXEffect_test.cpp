/*
 * Drives vZEFXEffect through its shader interface, from an effect document on disk to values set
 * by parameter index. The fixture registers a loader for both resource types, declares two
 * constant buffers and writes the Lacquer document that names them. Once setFileName has read a
 * document, the effect lists its technique, buffer values and textures as one numbered row, and
 * the tests use those numbers. Values must survive copies and shader abstractions, and files may
 * be missing at first.
 */
#include <Arbor/KelPixelImageManager.h>
#include <Arbor/KelShaderAbstraction.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vResourceLoaders.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vZEFXEffect.h>
#include <Spindle/KelUnicodeString.h>
#include <gtest/gtest.h>

#include <limits>

#include "Installation.h"
#include "Reports.h"

namespace {

using Type = KelShaderParameterType;

class EffectObject : public testing::Test {
protected:
    EffectObject() {
        KelReports::SetEcho(false);
        vResourceManager::CreateInstance();
        auto& resources = *vResourceManager::GetInstance();
        // Static, so that the tests of one process share a single loader.
        static const ONK::vRefPtr<vEffectXMLLoader> loader = new vEffectXMLLoader;
        for (const char* type : {"PZEFX_0", "PZEFX_1"}) {
            resources.RegisterLoader(type, loader.Get());
            resources.RegisterExtension(type, ".xml");
        }
        // The first argument tells the two buffers apart: the values of Paint are offered as
        // parameters, those of View are not. The hidden entry is left out as well.
        resources.Declare(
            "ConstantBuffer", "Paint",
            vConstantBufferDesc::CreateInstance(true, {{"gloss", vEffectParameter::eFloat, 0, 2, 0.5f},
                                                       {"hidden", vEffectParameter::eHidden},
                                                       {"tint", vEffectParameter::eColor}}));
        resources.Declare("ConstantBuffer", "View",
                          vConstantBufferDesc::CreateInstance(false, {{"eye", vEffectParameter::eFloat3}}));
        // The texture named "gloss" clashes on purpose with the float of that name in Paint.
        m_Installation.Write("pzefx1/Lacquer.xml", R"({
            "Techniques": ["Main", "Depth"], "Textures": ["map", "gloss"], "ConstantBuffers": ["View", "Paint"],
            "Inherits": ["PZEFX1Inherit_TaviPBR", "PZEFX1Inherit_BaseShaded"], "Transparent": true})");
        // Write takes paths relative to resources/graphic, while the effect is given the full
        // path.
        m_File = m_Installation.GetPath() + "/resources/graphic/pzefx1/Lacquer.xml";
    }

    Installation m_Installation;
    std::string m_File;
    vZEFXEffect m_Effect;
};

TEST_F(EffectObject, ListsWhatTheMaterialTakes) {
    // Before a file is set there is one parameter already, and the number of techniques is -1, not
    // 0.
    EXPECT_EQ(m_Effect.getNumParameters(), 1);
    EXPECT_EQ(m_Effect.GetNumberOfTechniques(), -1);
    ASSERT_EQ(m_Effect.setFileName(m_File.c_str()), 1);
    EXPECT_TRUE(m_Effect.IsTransparent());
    // The technique comes first, then the buffer values, then the textures. The name "gloss"
    // appears once, as the float, so "map" gets index 3, which the texture test relies on.
    const std::pair<const char*, Type> parameters[] = {
        {"Technique", Type::Float}, {"gloss", Type::Float}, {"tint", Type::Color}, {"map", Type::String}};
    ASSERT_EQ(m_Effect.getNumParameters(), 4);
    for (int i = 0; i < 4; ++i) {
        EXPECT_STREQ(m_Effect.getParameterName(i), parameters[i].first);
        EXPECT_EQ(m_Effect.getParameterType(i), parameters[i].second);
        EXPECT_EQ(m_Effect.getParameter(parameters[i].first), i);
    }
    EXPECT_EQ(m_Effect.getParameter("eye"), -1);
    EXPECT_EQ(m_Effect.getParameterName(4), nullptr);
    float minimum = 9;
    float maximum = 9;
    float step = 9;
    // Index 1 is gloss with its range of 0 to 2. The last two outputs may be null.
    EXPECT_EQ(m_Effect.getParameterFloatMinMaxStep(1, minimum, maximum, step, nullptr, nullptr), 1);
    EXPECT_EQ(maximum, 2.0f);

    KelString base;
    // The result is 0 on success here. The name comes without its PZEFX1Inherit_ prefix, and of
    // the two entries it is BaseShaded that is reported, not TaviPBR.
    EXPECT_EQ(m_Effect.GetInheritedEffectName(base), 0);
    EXPECT_EQ(base, KelString("BaseShaded"));
}

TEST_F(EffectObject, SelectsTechniques) {
    m_Effect.setFileName(m_File.c_str());
    constexpr float infinite = std::numeric_limits<float>::infinity();
    constexpr float noNumber = std::numeric_limits<float>::quiet_NaN();
    // Two techniques allow the indices 0 and 1, and 1.7 is cut to 1. Infinity and NaN have to be
    // refused before the conversion, which is undefined for them. Index 0 is in range and gives 0
    // too, so that result alone doesn't mean a bad value. The accepted value comes last, because
    // the checks below read the selected technique.
    const std::pair<float, int> values[] = {{0, 0}, {2, 0}, {-1, 0}, {infinite, 0}, {noNumber, 0}, {1.7f, 1}};
    for (const auto& [value, result] : values) {
        EXPECT_EQ(m_Effect.setParameterFloat(0, value), result) << value;
    }
    KelString name;
    m_Effect.getParameterString(0, name);
    EXPECT_EQ(name, KelString("Depth"));
    EXPECT_EQ(m_Effect.GetTechniqueIndex("Depth"), 1);
    // Names are compared with regard to case, so "depth" finds nothing.
    EXPECT_EQ(m_Effect.GetTechniqueIndex("depth"), -1);
}

TEST_F(EffectObject, TakesTexturesFromImagesAndFiles) {
    m_Effect.setFileName(m_File.c_str());
    const auto picture = KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage);
    const uint8_t pixels[2 * 2 * 3] = {};
    picture->SetPixels(2, 2, RGB_8BIT, pixels, 0);
    // The image has to be registered before its name is set, as there is no file of this name to
    // fall back on.
    KelTexturePixelImage::RegisterImage("wood.procedural", picture.Get());
    KelString name;
    // An unset texture answers 0, and 1 once a name is in place.
    EXPECT_EQ(m_Effect.getParameterString(3, name), 0);
    EXPECT_EQ(m_Effect.setParameterString(3, "wood.procedural", 0), 1);
    EXPECT_EQ(m_Effect.getParameterString(3, name), 1);
    EXPECT_EQ(name, KelString("wood.procedural"));
    // A name registered without an image is still accepted as a value.
    KelPixelImageManager::GetInstance()->AddRurImage("none.procedural", nullptr);
    EXPECT_EQ(m_Effect.setParameterString(3, "none.procedural", 0), 1);

    const ONK::vSmartPtr<vTextureResource> stone = vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::R8, vTexture::UsageDefault, 1, 1, 1, 1, false});
    vResourceManager::GetInstance()->Declare("Texture", "stone.dds", stone.Get());
    m_Effect.setParameterString(3, "stone.dds", 0);
    m_Effect.getParameterString(3, name);
    EXPECT_EQ(name, KelString("stone.dds"));
}

TEST_F(EffectObject, CopiesAndAbstractionsKeepTheValues) {
    m_Effect.setFileName(m_File.c_str());
    // 1.5 lies within the range and differs from the default of 0.5, so a copy that fell back to
    // the default would be noticed.
    m_Effect.setParameterFloat(1, 1.5f);
    m_Effect.setParameterColor(2, 1, 0, 0.25f, 1);
    KelShaderAbstraction abstraction;
    m_Effect.BuildShaderAbstraction(abstraction);
    // This effect never gets a file name from the test; what it needs has to come out of the
    // abstraction.
    vZEFXEffect restored;
    restored.BuildFromShaderAbstraction(abstraction);
    KelIShader* const copy = m_Effect.Copy();
    for (KelIShader* effect : {static_cast<KelIShader*>(&restored), copy}) {
        EXPECT_TRUE(effect->Generated());
        float gloss = 0;
        EXPECT_EQ(effect->getParameterFloat(1, gloss), 1);
        EXPECT_EQ(gloss, 1.5f);
        float color[4] = {};
        EXPECT_EQ(effect->getParameterColor(2, color[0], color[1], color[2], color[3]), 1);
        EXPECT_EQ(color[2], 0.25f);
    }
    // The copy belongs to the caller and is given back through Destroy.
    copy->Destroy();
}

TEST_F(EffectObject, TakesOddDocuments) {
    m_Effect.setFileName(m_File.c_str());
    const float values[4] = {0.75f};
    KelShaderAbstraction abstraction;
    // Parameters are matched by name, not by index: "gloss" arrives with index 2 but lands in
    // parameter 1. The entry with the unknown type 77 is dropped, and the one with type None is
    // added as a float.
    abstraction.AddParameter(2, static_cast<Type>(77), "renamed", values, "");
    abstraction.AddParameter(99, Type::None, "new", values, "");
    abstraction.AddParameter(2, Type::Float, "gloss", values, "");
    m_Effect.BuildFromShaderAbstraction(abstraction);
    float gloss = 0;
    m_Effect.getParameterFloat(1, gloss);
    EXPECT_EQ(gloss, 0.75f);
    EXPECT_EQ(m_Effect.getParameter("renamed"), -1);
    EXPECT_EQ(m_Effect.getParameterType(m_Effect.getParameter("new")), Type::Float);
}

TEST_F(EffectObject, RegistersItsFolderForItsFormat) {
    // The folder name decides the format: "pzefx1" anywhere in it, in lower case, gives PZEFX_1.
    // Upper case and other names give PZEFX_0.
    const std::pair<const char*, const char*> cases[] = {
        {"my.pzefx1.d/First", "PZEFX_1"}, {"PZEFX1/Second", "PZEFX_0"}, {"other/Third", "PZEFX_0"}};
    for (const auto& [file, type] : cases) {
        m_Installation.Write(std::string(file) + ".xml", "{}");
        const std::string path = m_Installation.GetPath() + "/resources/graphic/" + file;
        // The path has no extension here. The effect is a temporary, so what is found below rests
        // on the folder registered with the resource manager.
        EXPECT_EQ(vZEFXEffect().setFileName(path.c_str()), 1) << file;
        const std::string name = path.substr(path.rfind('/') + 1);
        // Both types are asked, since the file must be found under its own type and stay unknown
        // to the other.
        for (const char* each : {"PZEFX_0", "PZEFX_1"}) {
            std::string found;
            const bool isFound =
                vResourceManager::GetInstance()->FindResourceW(each, name.c_str(), found) >= 0;
            EXPECT_EQ(isFound, std::string_view(each) == type) << file;
        }
    }
}

TEST_F(EffectObject, AMissingFileIsReportedOnceAndMayComeLater) {
    const std::string file = m_Installation.GetPath() + "/resources/graphic/other.v1/Late.xml";
    EXPECT_EQ(m_Effect.setFileName(file.c_str()), 0);
    EXPECT_FALSE(m_Effect.Generate());
    // The file was looked for twice, by setFileName and by Generate, but one report is enough.
    EXPECT_EQ(CountReports("PZEFX effect not found: Late"), 1);
    float value = 0;
    // Without a document, setting and reading values both answer 0.
    EXPECT_EQ(m_Effect.setParameterFloat(0, 1), 0);
    EXPECT_EQ(m_Effect.getParameterFloat(1, value), 0);
    m_Installation.Write("other.v1/Late.xml", "{}");
    // The name passed in comes from the effect itself and may point into its own string, so it
    // must not be cleared before it has been read.
    EXPECT_EQ(m_Effect.setFileName(m_Effect.GetFileName()), 1);
    // The path name keeps its final slash.
    EXPECT_EQ(m_Effect.GetPathName(), file.substr(0, file.rfind('/') + 1));
}

}  // namespace
