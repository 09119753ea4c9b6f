/*
 * Exercises the JSON form of a physical material: saving to a buffer, loading from a buffer or
 * from a named resource, older layouts, and the result codes for text that is damaged or only
 * partly readable. Tests load a text into the fixture's material and read the outcome through its
 * getters, or save a material and compare the texts. The fixture starts the engine before it
 * creates the material, since loading fails while the engine side of a material is released.
 */
#include <Abacus/KelMatrices.h>
#include <Easel/KelPixelImage.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/Driver.h>
#include <OndixKernel/vJSON.h>
#include <Spindle/KelString.h>
#include <Spindle/KelUnicodeString.h>
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <memory>
#include <string>

#include "Installation.h"
#include "Reports.h"
#include "engine/vNEStartGuard.h"
#include "vPhysicalMaterial.h"

namespace {

using Float = VPM::ParameterFloat::Type;
using Float3 = VPM::ParameterFloat3::Type;
using Map = VPM::ParameterMap::Type;
using Pair = std::pair<float, float>;

// Holds one fresh material per test, because gtest builds a new fixture each time. Settings made
// by one test therefore never reach the material of the next.
class PhysicalMaterialText : public testing::Test {
protected:
    PhysicalMaterialText() {
        // This stops the echo but not the recording: WasReported and CountReports still find the
        // messages that the failing loads leave.
        KelReports::SetEcho(false);
        // The last argument makes setenv overwrite a value that is already there, so the sample
        // installation is used whatever the environment says.
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        vNEEnsureStarted();
        m_Material = Create();
    }

    static std::unique_ptr<vPhysicalMaterial> Create() {
        // FromInterface leads from the driver's interface to the concrete class, and the
        // unique_ptr takes over the ownership. No owner is passed, so nobody is told about
        // changes.
        return std::unique_ptr<vPhysicalMaterial>(
            vPhysicalMaterial::FromInterface(Driver_CreatePhysicalMaterial(nullptr)));
    }
    static std::string Save(vPhysicalMaterial& material, HRESULT expected = S_OK) {
        // The text starts with content so that a save which appends, or which writes nothing,
        // shows up in the comparisons.
        KelUnicodeString text("old");
        EXPECT_EQ(material.SaveToBuffer(text), expected);
        return text.ToUtf8();
    }
    HRESULT Load(const std::string& text) {
        // The version is an output that Load drops. Tests that check it, or that pass null for it,
        // call LoadFromBuffer themselves.
        float version = 0;
        return m_Material->LoadFromBuffer(text.c_str(), &version);
    }
    float Get(Float type) {
        // NAN is unequal to every number, so a getter that succeeds without writing the value
        // can't pass a comparison by luck.
        float value = NAN;
        EXPECT_EQ(m_Material->GetFloatParameter(type, value), S_OK);
        return value;
    }
    Pair GetCoefficients(Float type) {
        Pair pair;
        EXPECT_EQ(m_Material->GetFloatMADCoefficients(type, pair.first, pair.second), S_OK);
        return pair;
    }

    std::unique_ptr<vPhysicalMaterial> m_Material;
};

// Two of the six components depend on the seed, so different seeds give different matrices. Seed 1
// gives {1, 0.5}, {-0.25, 2}, {2, 3}.
Kel3x3Matrix MakeUvTransform(float seed) {
    Kel3x3Matrix matrix;
    matrix.SetComponents({seed, 0.5f}, {-0.25f, 2}, {seed + 1, 3});
    return matrix;
}

// Gives every parameter and setting a value of its own.
void Fill(vPhysicalMaterial& material) {
    using namespace vPhysicalMaterialNames;
    // The order is min, mag and mip filter, U and V wrap, border color. MagFilter and the V wrap
    // differ from their neighbours, so a reader that mixes them up fails the checks after loading.
    const VPM::SamplingDesc sampling{VPM::Filter::eNearest,      VPM::Filter::eNone,
                                     VPM::Filter::eNearest,      VPM::Wrapping::eMirror,
                                     VPM::Wrapping::eMirrorOnce, {0.1f, 0.2f, 0.3f, 0.4f}};
    // Counts through the enum until IsKnown refuses, as do the two loops below. The enumerators
    // must be contiguous, because a gap would end the loop early and leave the rest unfilled
    // without a failure here.
    for (Float type = Float::glossiness; IsKnown(type); type = Float(type + 1)) {
        const auto seed = static_cast<float>(type);
        // A seventh has no finite decimal or binary form. 19 / 7 = 2.714285... comes back as the
        // same float only if the text keeps enough digits.
        material.SetFloatParameter(type, seed / 7);
        if (IsTextured(type)) {
            // Odd types get 1 and even ones 0, so a mode that lands at a neighbouring parameter is
            // noticed.
            material.SetFloatTextureMode(type, type % 2);
            material.SetFloatTextureName(type, GetName(type));
            material.SetFloatSampling(type, sampling);
            material.SetFloatMADCoefficients(type, seed, -seed);
            material.SetFloatUvTransform(type, MakeUvTransform(seed));
        }
    }
    for (Float3 type = Float3::diffuse; IsKnown(type); type = Float3(type + 1)) {
        const auto seed = static_cast<float>(type);
        // A writer with a fixed number of decimals would turn 1e-20 into 0.
        material.SetFloat3Parameter(type, seed, seed / 3, 1e-20f);
        material.SetFloat3MADCoefficients(type, seed, 2, 3, 4, 5, 6);
        if (IsTextured(type)) {
            material.SetFloat3TextureMode(type, type % 2);
            material.SetFloat3TextureName(type, GetName(type));
            material.SetFloat3Sampling(type, sampling);
            material.SetFloat3UvTransform(type, MakeUvTransform(seed));
        }
    }
    for (Map type = Map::normalMap; IsKnown(type); type = Map(type + 1)) {
        material.SetMapEnabled(type, type % 2);
        // The name itself contains a backslash and two quotes. It survives only if the writer
        // escapes them and the reader undoes exactly that.
        material.SetMapTextureName(type, "folder\\\"map\"");
        material.SetMapSampling(type, sampling);
        material.SetMapUvTransform(type, MakeUvTransform(static_cast<float>(type)));
    }
    material.SetMapsSampling(sampling);
    std::array<float, 16> object;
    for (size_t i = 0; i < object.size(); ++i) {
        object[i] = static_cast<float>(i);
    }
    material.SetObjectTransformation(Kel4x4Matrix(object.data()));
    material.SetUvTransformation(MakeUvTransform(9));
    material.SetMappingOperator(VPM::MappingOperator::Cubic);
    material.SetAlphaMode(VPM::AlphaMode::eDiffuseChannel);
    material.SetCoating(true);
    material.SetFlakes(true);
    material.SetFabricsMode(VPM::FabricsMode::eSatin);
    material.SetNormalMapConvention(VPM::NormalMapConvention::NegativeY);
    material.SetAlphaTest(true);
    material.SetDiffuseAlphaMultiplier(0.75f);
}

TEST_F(PhysicalMaterialText, BringsEverythingBack) {
    const auto source = Create();
    Fill(*source);
    const std::string text = Save(*source);
    float version = 0;
    ASSERT_EQ(m_Material->LoadFromBuffer(text.c_str(), &version), S_OK);
    EXPECT_EQ(version, 4);
    // Saving what was loaded must give the same text again, so a member that is written but not
    // read, or put in the wrong place, is noticed if its value differs from the default.
    EXPECT_EQ(Save(*m_Material), text);

    // What a reader and a writer that agree on a mistake would lose.
    EXPECT_EQ(Get(Float::coatingScale), 19.0f / 7);
    // Fill derives its values from the enum value, which is 6 for opacity, hence 6 and -6. In the
    // same way edgeColor is 3 and heightMap is 1 below.
    EXPECT_EQ(GetCoefficients(Float::opacity), Pair(6, -6));
    EXPECT_EQ(m_Material->GetFloatTextureMode(Float::anisotropyAngle), 1u);
    float mad[6];
    m_Material->GetFloat3MADCoefficients(Float3::edgeColor, mad[0], mad[1], mad[2], mad[3], mad[4], mad[5]);
    EXPECT_EQ(std::to_array(mad), (std::array<float, 6>{3, 2, 3, 4, 5, 6}));
    KelString name;
    m_Material->GetMapTextureName(Map::occlusionMap, name);
    EXPECT_EQ(name, "folder\\\"map\"");
    VPM::SamplingDesc sampling;
    m_Material->GetFloat3Sampling(Float3::emissive, sampling);
    EXPECT_EQ(sampling.MagFilter, VPM::Filter::eNone);
    EXPECT_EQ(sampling.TexCoordVWrap, VPM::Wrapping::eMirrorOnce);
    EXPECT_EQ(sampling.BorderColor, KelRurColorf(0.1f, 0.2f, 0.3f, 0.4f));
    EXPECT_EQ(*m_Material->GetMapsSampling(), sampling);
    Kel3x3Matrix matrix;
    m_Material->GetMapUvTransform(Map::heightMap, matrix);
    EXPECT_EQ(matrix, MakeUvTransform(1));
    Kel4x4Matrix object, sourceObject;
    m_Material->GetObjectTransformation(object);
    source->GetObjectTransformation(sourceObject);
    EXPECT_EQ(object, sourceObject);
    EXPECT_EQ(m_Material->GetFabricsMode(), VPM::FabricsMode::eSatin);
    // Fill names no flakes texture, so this is the one that the material has by itself.
    EXPECT_STREQ(m_Material->GetFlakesTexture(), "CarPaintFlakes2");
}

// Other programs read these texts in order.
TEST_F(PhysicalMaterialText, KeepsTheOrderOfMembers) {
    // Joins the keys of an object's direct children in the order of the text. Each key is followed
    // by a space, so the expected strings end with one. Object 0 is the root.
    const auto getKeys = [](const ONK::vJSONParser& text, uint32_t object) {
        std::string keys;
        for (uint32_t i = 0; i < text.GetCount(object); ++i) {
            keys += std::string(text.GetKey(text.GetChild(object, i))) + " ";
        }
        return keys;
    };
    ONK::vJSONParser text;
    // The material is untouched, so the keys below are written even for parameters that nobody has
    // set.
    ASSERT_TRUE(text.ReadBuffer(Save(*m_Material)));
    EXPECT_EQ(getKeys(text, 0), "Version PhysicalMaterial ");
    const uint32_t material = text.Find(0, "PhysicalMaterial");
    EXPECT_EQ(
        getKeys(text, material),
        "FloatParameter Float3Parameter MapParameter MappingOperator AlphaMode Coating ProceduralCoating "
        "Flakes Fabrics FabricsMode NormalMapConvention AlphaTest DiffuseAlphaMultiplier ");
    const uint32_t floats = text.Find(material, "FloatParameter");
    EXPECT_EQ(text.GetCount(floats), 19u);
    EXPECT_EQ(getKeys(text, text.Find(floats, "displacement")),
              "AsTexture Value Texture Sampling MADCoefficients UvTransform ");
    // This parameter can't have a texture. It still gets the texture members, but no UvTransform.
    EXPECT_EQ(getKeys(text, text.Find(floats, "flakesWeight")),
              "AsTexture Value Texture Sampling MADCoefficients ");
    EXPECT_EQ(getKeys(text, text.Find(text.Find(material, "MapParameter"), "normalMap")),
              "Enabled Texture Sampling UvTransform ");
    EXPECT_EQ(getKeys(text, text.Find(material, "MappingOperator")),
              "ObjectTransformation UvTransformation Type ");
}

// A 3x3 uv transform stored as a 4x4 matrix, row by row. The first two rows scale by 2 and the
// third moves by (5, 6), so as a Kel3x3Matrix it is {2, 0}, {0, 2}, {5, 6}.
constexpr const char* s_UvTransform = R"("UvTransform": [2, 0, 0, 0,  0, 2, 0, 0,  5, 6, 1, 0,  0, 0, 0, 1])";

// The first version repeats the key FloatParameter for each parameter and keeps the parameter's
// name inside. A reader must therefore walk through all members, since a lookup by key would find
// only one of several. The maps have objects and switches of their own, such as NormalMap with
// UseNormalMap.
TEST_F(PhysicalMaterialText, ReadsTheFirstVersion) {
    const std::string text = std::string(R"({"Version": 1, "PhysicalMaterial": {
        "FloatParameter": {"Name": "opacity", "AsTexture": false, "Value": 0.5, "Texture": "", )") +
                             s_UvTransform + R"(},
        "FloatParameter": {"Name": "roughness", "AsTexture": true, "Value": 0.25, "Texture": "rough"},
        "Float3Parameter": {"Name": "diffuse", "AsTexture": false, "Value": [1, 2, 3], "Texture": ""},
        "Float3Parameter": {"Name": "emissive", "AsTexture": false, "Value": [4, 5, 6], "Texture": ""},
        "NormalMap": {"UseNormalMap": true, "Texture": "bumps"},
        "HeightMap": {"UseHeightMap": true, "Texture": "hills"},
        "MapsSampling": {"MinFilter": "eNone", "MagFilter": "unheard of", "TexCoordUWrap": "eMirror"},
        "MappingOperator": {"Type": "Planar", "RepeatV": false,
            "ObjectTransformation": [1,0,0,0, 0,1,0,0, 0,0,1,0, 0,0,0,1],
            "UvTransformation": [1,0,0,0, 0,1,0,0, 0,0,1,0, 0,0,0,1]}
    }})";
    ASSERT_EQ(Load(text), S_OK);
    EXPECT_EQ(Get(Float::opacity), 0.5f);
    Kel3x3Matrix matrix;
    m_Material->GetFloatUvTransform(Float::opacity, matrix);
    EXPECT_TRUE(matrix.IsIdentity()) << "came with version 3";
    // The roughness of the file arrives as glossiness with its number unchanged. The inversion is
    // left to the coefficients: -1 * x + 1 = 1 - x.
    EXPECT_EQ(Get(Float::glossiness), 0.25f);
    EXPECT_EQ(GetCoefficients(Float::glossiness), Pair(-1, 1));
    EXPECT_EQ(m_Material->GetFloatTextureMode(Float::glossiness), 1u);
    // The mode went to glossiness alone, and roughness keeps the mode it had.
    EXPECT_EQ(m_Material->GetFloatTextureMode(Float::roughness), 0u);
    for (const auto& [type, first] : {std::pair(Float3::diffuse, 1.0f), std::pair(Float3::emissive, 4.0f)}) {
        float value[3];
        m_Material->GetFloat3Parameter(type, value[0], value[1], value[2]);
        // The numbers in the file are consecutive, so the first one gives the other two.
        EXPECT_EQ(std::to_array(value), (std::array{first, first + 1, first + 2}));
    }
    EXPECT_TRUE(m_Material->GetUseNormalMap());
    EXPECT_STREQ(m_Material->GetNormalMap(), "bumps");
    EXPECT_TRUE(m_Material->GetUseHeightMap());
    EXPECT_STREQ(m_Material->GetHeightMap(), "hills");
    const VPM::SamplingDesc& sampling = *m_Material->GetMapsSampling();
    EXPECT_EQ(sampling.MinFilter, VPM::Filter::eNone);
    // The file has a name here that no filter carries, and the reader settles for eLinear without
    // failing.
    EXPECT_EQ(sampling.MagFilter, VPM::Filter::eLinear);
    EXPECT_EQ(sampling.TexCoordUWrap, VPM::Wrapping::eMirror);
    EXPECT_EQ(sampling.TexCoordVWrap, VPM::Wrapping::eClampToEdge);
    EXPECT_EQ(m_Material->GetMappingOperator(), VPM::MappingOperator::Planar);
}

// The members of one roughness entry part ways: value and coefficients go to glossiness, while the
// uv transform stays with roughness.
TEST_F(PhysicalMaterialText, RoughnessOfAFileBecomesGlossiness) {
    const std::string text =
        std::string(R"({"Version": 4, "PhysicalMaterial": {"FloatParameter": {"roughness":
        {"AsTexture": false, "Value": 0.25, "Texture": "", "MADCoefficients": [2, 0.5], )") +
        s_UvTransform + "}}}}";
    // Remembered before loading, because the material's own roughness has to come through
    // unchanged.
    const float roughness = Get(Float::roughness);
    ASSERT_EQ(Load(text), S_OK);
    EXPECT_EQ(Get(Float::glossiness), 0.25f);
    // The input is inverted before the coefficients are applied: 2 * (1 - x) + 0.5 = -2 * x + 2.5.
    // In general (m, a) becomes (-m, m + a), so the default (1, 0) gives the (-1, 1) of the test
    // above.
    EXPECT_EQ(GetCoefficients(Float::glossiness), Pair(-2, 2.5f));
    EXPECT_EQ(Get(Float::roughness), roughness);
    EXPECT_EQ(GetCoefficients(Float::roughness), Pair(1, 0));
    Kel3x3Matrix matrix;
    m_Material->GetFloatUvTransform(Float::glossiness, matrix);
    EXPECT_TRUE(matrix.IsIdentity());
    m_Material->GetFloatUvTransform(Float::roughness, matrix);
    Kel3x3Matrix expected;
    expected.SetComponents({2, 0}, {0, 2}, {5, 6});
    EXPECT_EQ(matrix, expected);
}

TEST_F(PhysicalMaterialText, KeepsHowAPictureForTheRoughnessLies) {
    // Sends the material through a save and a load into a new one, and returns the uv transform
    // that glossiness has there.
    const auto read = [this] {
        const auto other = Create();
        EXPECT_EQ(other->LoadFromBuffer(Save(*m_Material).c_str(), nullptr), S_OK);
        Kel3x3Matrix matrix;
        EXPECT_EQ(other->GetFloatUvTransform(Float::glossiness, matrix), S_OK);
        return matrix;
    };
    // Glossiness is still at its default here, so the transform of roughness takes its place on
    // the way through the text.
    m_Material->SetFloatUvTransform(Float::roughness, MakeUvTransform(1));
    EXPECT_EQ(read(), MakeUvTransform(1));
    m_Material->SetFloatUvTransform(Float::glossiness, MakeUvTransform(2));
    EXPECT_EQ(read(), MakeUvTransform(2)) << "counts before the other one";
}

TEST_F(PhysicalMaterialText, RefusesWhatIsNoMaterial) {
    // The body closes the root object too, so each case only adds its own opening. The last case
    // has one brace too many, and text after the root is refused as well.
    const std::string body = R"("PhysicalMaterial": {"AlphaTest": true}})";
    const std::string refused[] = {"",
                                   "[]",
                                   "{",
                                   "{" + body,
                                   R"({"Version": "4", )" + body,
                                   R"({"Version": 4.5, )" + body,
                                   R"({"Version": 1e30, )" + body,
                                   R"({"Version": 4})",
                                   R"({"Version": 4, "PhysicalMaterial": [{"AlphaTest": true}]})",
                                   R"({"Version": 4, )" + body + "}"};
    for (const std::string& text : refused) {
        EXPECT_EQ(Load(text), E_FAIL) << text;
        // The body would switch AlphaTest on. If it stays off, the refused text was turned down
        // before anything of it was applied.
        EXPECT_FALSE(m_Material->GetAlphaTest()) << text;
    }
    EXPECT_EQ(m_Material->LoadFromBuffer(nullptr, nullptr), E_FAIL);
    // The same body loads once the version is a whole number and the braces match, so the refusals
    // above come from what was put around it. The version pointer may be null.
    EXPECT_EQ(m_Material->LoadFromBuffer((R"({"Version": 4, )" + body).c_str(), nullptr), S_OK);
    EXPECT_TRUE(m_Material->GetAlphaTest());

    EXPECT_EQ(Load(R"({"Version": 5, "PhysicalMaterial": {}})"), E_FAIL);
    EXPECT_TRUE(WasReported("Uncompatible version : asked 5, current 4"));
    // A text without a version counts as version 0, which is turned down like one that is too new.
    float version = NAN;
    EXPECT_EQ(m_Material->LoadFromBuffer("{}", &version), E_FAIL);
    EXPECT_TRUE(WasReported("Uncompatible version : asked 0, current 4"));
}

// Whatever is wrong with one member, the last one is still applied.
TEST_F(PhysicalMaterialText, AppliesWhatIsReadable) {
    // m_Member is put in front of AlphaTest in an otherwise correct text, and m_Result is what
    // Load returns for the whole.
    struct Case {
        const char* m_Member;
        HRESULT m_Result;
    };
    // Two kinds of trouble are told apart. Unknown members and settings with an unusable value are
    // passed over with S_OK. A damaged parameter, map or mapping gives E_FAIL, for example two
    // numbers instead of three, a missing Texture, or a name that belongs to another group or is
    // spelled with a capital.
    constexpr Case cases[] = {
        {R"("Unheard of": 1)", S_OK},
        {R"("AlphaMode": 7, "FabricsMode": "eCotton", "NormalMapConvention": "eNearest", "Flakes": [])",
         S_OK},
        {R"("MapsSampling": null, "DiffuseAlphaMultiplier": "1")", S_OK},
        {R"("FloatParameter": 3)", E_FAIL},
        {R"("FloatParameter": [{"AsTexture": false, "Value": 1, "Texture": ""}])", E_FAIL},
        {R"("FloatParameter": {"Opacity": {"AsTexture": false, "Value": 1, "Texture": ""}})", E_FAIL},
        {R"("FloatParameter": {"opacity": {"AsTexture": false, "Value": "1", "Texture": ""}})", E_FAIL},
        {R"("FloatParameter": {"opacity": {"AsTexture": false, "Value": 1}})", E_FAIL},
        // It can't have a texture, so nobody minds that the file says nothing about one.
        {R"("FloatParameter": {"flakesScale": {"Value": 1}})", S_OK},
        {R"("Float3Parameter": {"diffuse": {"AsTexture": false, "Value": [1, 2], "Texture": ""}})", E_FAIL},
        {R"("Float3Parameter": {"opacity": {"AsTexture": false, "Value": [1, 2, 3], "Texture": ""}})",
         E_FAIL},
        {R"("MapParameter": {"normalMap": {"Enabled": true}})", E_FAIL},
        {R"("MapParameter": {"diffuse": {"Enabled": true, "Texture": ""}})", E_FAIL},
        {R"("NormalMap": {"Texture": ""})", E_FAIL},
        {R"("MappingOperator": {"Type": "None"})", E_FAIL},
    };
    for (const Case& item : cases) {
        // Without this reset, the true left by the previous case would hide a reader that stops at
        // the bad member.
        m_Material->SetAlphaTest(false);
        EXPECT_EQ(Load(std::string(R"({"Version": 4, "PhysicalMaterial": {)") + item.m_Member +
                       R"(, "AlphaTest": true}})"),
                  item.m_Result)
            << item.m_Member;
        EXPECT_TRUE(m_Material->GetAlphaTest()) << item.m_Member;
    }
    // S_OK doesn't mean silence: the unknown member leaves exactly one report.
    EXPECT_EQ(CountReports("unknown parameter in physical material: Unheard of."), 1);
    // The unknown convention is kept, and saved as a name that can be read.
    EXPECT_EQ(m_Material->GetNormalMapConvention(), -1);
    EXPECT_NE(Save(*m_Material).find(R"("NormalMapConvention":"PositiveY")"), std::string::npos);
}

TEST_F(PhysicalMaterialText, TellsWhenItIsIncomplete) {
    // The reference for the saves below. They fail because of an image, yet must write the same
    // text as before.
    const std::string complete = Save(*m_Material);
    const auto image = KelReference<KelPixelImage>::Adopt(new KelPixelImage(4, 4, RGB_8BIT));
    ASSERT_EQ(m_Material->SetFloat3Texture(Float3::diffuse, image.Get()), S_OK);
    // An image that exists only in memory has no name to write. The save says so with E_FAIL, but
    // still delivers everything else.
    EXPECT_EQ(Save(*m_Material, E_FAIL), complete);
    // Setting a name lets go of the image, so the next failure can come only from the one set for
    // roughness.
    m_Material->SetFloat3TextureName(Float3::diffuse, "");
    ASSERT_EQ(m_Material->SetFloatTexture(Float::roughness, image.Get()), S_OK);
    EXPECT_EQ(Save(*m_Material, E_FAIL), complete);

    // As between an engine's stop and restart.
    m_Material->ReleaseMaterial();
    // Saving still delivers a usable text in this state, though with E_FAIL. Loading is refused
    // until EnsureMaterial has been called, after which that text is accepted.
    const std::string text = Save(*m_Material, E_FAIL);
    EXPECT_EQ(Load(complete), E_FAIL);
    m_Material->EnsureMaterial();
    EXPECT_EQ(Load(text), S_OK);
}

TEST_F(PhysicalMaterialText, FindsFilesByNameWithoutExtension) {
    const Installation installation;
    // The multiplier tells which file was read: 2 for steel, 3 for iron, 4 for the one outside the
    // registered directory.
    const auto write = [&](const char* name, const char* value) {
        installation.Write(
            name,
            std::string(R"({"Version": 4, "PhysicalMaterial": {"DiffuseAlphaMultiplier": )") + value + "}}");
    };
    write("config/steel.js", "2");
    write("config/metals.v2/iron.js", "3");
    write("outside.js", "4");
    auto& resources = *vResourceManager::GetInstance();
    resources.RegisterExtension("Config", ".js");
    // Names are looked up relative to this directory. outside.js lies next to it and can be
    // reached only by a name that climbs out.
    resources.RegisterPath("Config", (installation.GetPath() + "/resources/graphic/config/").c_str());

    float version = 0;
    // These names match no file or lead out of the directory, with either kind of slash. A failure
    // leaves the multiplier at its initial 1.
    for (const char* name : {"missing", ".js", "", "..\\outside.js", "../outside"}) {
        EXPECT_EQ(m_Material->LoadFromResource(name, &version), E_FAIL) << name;
    }
    EXPECT_EQ(m_Material->LoadFromResource(nullptr, &version), E_FAIL);
    EXPECT_EQ(m_Material->GetDiffuseAlphaMultiplier(), 1);
    // The extension in the name is dropped and the registered one is used, so steel.json finds
    // steel.js.
    EXPECT_EQ(m_Material->LoadFromResource("steel.json", &version), S_OK);
    EXPECT_EQ(m_Material->GetDiffuseAlphaMultiplier(), 2);
    // Only the last part of the path can have an extension: the dot in metals.v2 must stay. A
    // backslash separates directories just as a slash does.
    EXPECT_EQ(m_Material->LoadFromResource("metals.v2\\iron", &version), S_OK);
    EXPECT_EQ(m_Material->GetDiffuseAlphaMultiplier(), 3);
}

}  // namespace
