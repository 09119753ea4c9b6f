/*
 * Fills an open material through vNEMaterialParameters and reads it back by parameter, sampler and
 * option name. The fixture keeps one host material and one target; a test changes the host, calls
 * SetFromHost and compares what arrived in the target. Clip indices, section maps and markers are
 * written to the target directly. The scene tests put a recording builder behind RurMaterialModel
 * and check which material and application reach it. The texture manager must exist before a test
 * sets an image, so the fixture creates it first.
 */
#include "materials/vNEMaterialParameters.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNETextureManager.h>
#include <gtest/gtest.h>

#include <array>
#include <optional>

#include "MaterialFixture.h"
#include "engine/vNEDefaultResources.h"
#include "textures/vNETextureContextFactory.h"
#include "textures/vNETextureIdWrapper.h"

namespace {

using Float4 = std::array<float, 4>;

// Components and factors here are mostly powers of two, so products such as 0.25 * 2 are exact in
// binary and can be compared with EXPECT_EQ.
constexpr KelRurColorf kColor(0.25f, 0.5f, 1, 0.75f);

class vNEMaterialParametersTest : public testing::Test {
protected:
    // The members are initialized before this body runs, so the material and the host exist before
    // the managers do. Both filters start at 1, the value that the resizing test calls noMipmaps;
    // a test that wants mipmaps has to set another filter.
    vNEMaterialParametersTest() {
        vNETextureManager::CreateInstance();
        vCapabilitiesManager::CreateInstance();
        m_Host->m_MinFilter = m_Host->m_MagFilter = KelTextureFilter{1};
    }
    // This body runs before the members are destroyed, so the managers go first and the material,
    // host and image after them.
    ~vNEMaterialParametersTest() override {
        vNEDefaultResources::DestroyInstance();
        vNETextureManager::DestroyInstance();
    }

    // A negative status becomes nullopt. That keeps a parameter nobody wrote apart from one
    // written as -1, which the clip lists use as their end mark.
    std::optional<int32_t> GetInt(const char* name) const {
        int32_t value = 0;
        return m_Material->GetParameterInt(name, value) >= 0 ? std::optional(value) : std::nullopt;
    }
    // Starts from -1, which no test expects, so a value that the getter leaves alone fails the
    // comparison.
    float GetFloat(const char* name) const {
        float value = -1;
        m_Material->GetParameterFloat(name, value);
        return value;
    }
    // Starts from zeros, so an expected 0 can't tell an unwritten vector from one written as zero.
    Float4 GetFloat4(const char* name) const {
        Float4 value = {};
        m_Material->GetParameterFloat4(name, value.data());
        return value;
    }
    vTextureResource* GetTexture(const char* name) const {
        vTextureResource* texture = nullptr;
        m_Material->GetParameterTexture(name, texture);
        return texture;
    }
    // The material must hold a live sampler here: GetSamplerDesc gives null for a released one, as
    // the visu texture test shows, and the result is dereferenced at once.
    const vSampler::Desc& GetSampler(const char* name) const {
        return *vGraphicsCore::GetSamplerDesc(m_Material->GetParameterSampler(name));
    }
    // The tests read -1 as "this option isn't set".
    int32_t GetOption(const char* name) const {
        return vShaderOptions::GetValue(m_Material->GetOptions(), name);
    }

    // The fixed arguments return in the expected values: kColor in the colours and the final 0.25
    // as the sampler's LODBias.
    void SetFromHost() {
        vNEMaterialParameters::SetFromGraphicMaterial(m_Host.Get(), kColor, 0.5f, 2, 0.25f, m_Material.Get());
    }
    // m_Image keeps a reference of its own, so the image lives on for the test and can later be
    // named to RemoveTexture.
    KelTexturePixelImage& SetImage(int width, int height, KelPixelImageFormat format = RGBA_8BIT) {
        m_Image = KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(width, height, format));
        m_Host->m_TextureImage = m_Image.Get();
        return *m_Image;
    }

    ONK::vSmartPtr<vMaterial> m_Material = MakeOpenMaterial();
    KelReference<KelGraphicMaterial> m_Host = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    KelReference<KelTexturePixelImage> m_Image;
};

// There are six slots per shape. A list that doesn't fill them is closed with -1, and the slots
// behind the mark stay unwritten.
TEST_F(vNEMaterialParametersTest, ListsOfClipShapesHaveAnEnd) {
    constexpr std::optional<int32_t> none;
    const struct {
        std::vector<int32_t> m_Indices;
        std::array<std::optional<int32_t>, 6> m_Written;
    } cases[] = {
        {{3, 7, -1, 9}, {3, 7, -1, none, none, none}},
        {{1, 2, 3, 4, 5, 6, 7, 8, 9}, {1, 2, 3, 4, 5, 6}},
        {{}, {-1, none, none, none, none, none}},
    };
    for (const auto& [indices, written] : cases) {
        // Without the reset, slots filled by the former case would show up where this one expects
        // none.
        m_Material->Reset();
        const auto count = static_cast<uint32_t>(indices.size());
        vNEMaterialParameters::SetClipPlaneIndices(indices.data(), count, m_Material.Get());
        vNEMaterialParameters::SetClipSphereIndices(indices.data(), count, m_Material.Get());
        for (uint32_t i = 0; i < written.size(); ++i) {
            EXPECT_EQ(GetInt(vNEMaterialParameters::GetClipPlaneIndexName(i)), written[i]);
            EXPECT_EQ(GetInt(vNEMaterialParameters::GetClipSphereIndexName(i)), written[i]);
        }
    }
    EXPECT_EQ(vNEMaterialParameters::GetClipPlaneIndexName(6), nullptr);

    // A null list writes nothing at all, not even the end mark, although the count says 1. This
    // differs from the empty list above, which writes -1.
    m_Material->Reset();
    vNEMaterialParameters::SetClipPlaneIndices(nullptr, 1, m_Material.Get());
    EXPECT_EQ(GetInt("u_ClipPlaneIndex_0"), none);
}

// The low 16 bits are kept: 0x12345 & 0xFFFF is 0x2345. A map of -1 means none and leaves its
// parameter unwritten instead of storing 0xFFFF.
TEST_F(vNEMaterialParametersTest, SectionMapsAreSixteenBitsWide) {
    vNEMaterialParameters::SetSectionMaps(0x12345, -1, m_Material.Get());
    EXPECT_EQ(GetInt("u_SectionMapID"), 0x2345);
    EXPECT_EQ(GetInt("u_ClipVolMapID"), std::nullopt);
}

TEST_F(vNEMaterialParametersTest, MarkersHaveTheirSizeAndTexture) {
    vNEDefaultResources::CreateInstance();
    constexpr uint32_t point = 9;  // a square of a ninth of the size
    // A size of 0 still gives a point size of 1. The comparison has a tolerance because a ninth
    // has no exact binary value. This marker is drawn without a texture, so its option stays
    // unset.
    vNEMaterialParameters::SetMarker(kColor, 0, point, m_Material.Get());
    EXPECT_FLOAT_EQ(GetFloat("u_PointSize"), 1);
    EXPECT_EQ(GetOption("MarkerTexture"), -1);

    // Marker 1 keeps the full size of 5 and brings a texture, sampled with the nearest texel and
    // without mip levels.
    vNEMaterialParameters::SetMarker(kColor, 5, 1, m_Material.Get());
    EXPECT_EQ(GetFloat("u_PointSize"), 5);
    EXPECT_EQ(GetOption("MarkerTexture"), 1);
    EXPECT_NE(GetTexture("markerTexture"), nullptr);
    EXPECT_EQ(GetSampler("markerSampler").MagFilter, vFilter::Nearest);
    EXPECT_EQ(GetSampler("markerSampler").MipFilter, vFilter::None);

    // A sampler that is already on the material wins: the next SetMarker changes the marker but
    // must leave this handle in place.
    const handletd<vSampler> own = vNETextureManager::GetInstance()->GetSampler({});
    m_Material->SetParameterSampler("markerSampler", own);
    vNEMaterialParameters::SetMarker(kColor, 5, 2, m_Material.Get());
    EXPECT_EQ(m_Material->GetParameterSampler("markerSampler"), own);
}

TEST_F(vNEMaterialParametersTest, ClassicMaterialsBecomePhong) {
    using Host = KelGraphicMaterial;
    // The results below show the order: ambient, diffuse and specular factors come first, and the
    // shininess of 30 is last.
    constexpr float coefficients[] = {0.5f, 2, 0.25f, 0.75f, 30};
    std::copy_n(coefficients, Host::eColorCount, m_Host->m_Coefficients);
    for (float(&rgb)[3] : m_Host->m_Colors) {
        std::copy_n(Float4{1, 2, 4}.data(), 3, rgb);
    }
    // This leftover option must be gone after SetFromHost, which the check of GetOptions below
    // confirms.
    m_Material->EnableOption("Old", 1);
    m_Host->m_PropertiesActivation = 1;
    SetFromHost();
    // Each factor scales the host colour (1, 2, 4): specular 0.25 gives (0.25, 0.5, 1), ambient
    // 0.5 gives (0.5, 1, 2) and diffuse 2 gives (2, 4, 8).
    EXPECT_EQ(GetFloat4("u_SpecularColor"), (Float4{0.25f, 0.5f, 1, 0}));
    EXPECT_EQ(GetFloat("u_Shininess"), 30);
    EXPECT_EQ(GetFloat("u_Transparence"), 0.125f);
    EXPECT_EQ(GetFloat4("u_AmbientColor"), (Float4{0.5f, 1, 2, 0.125f}));
    EXPECT_EQ(GetFloat4("u_DiffuseColor"), (Float4{2, 4, 8, 0.125f}));
    EXPECT_EQ(GetFloat("u_VertexColorFactor"), 1);
    EXPECT_FALSE(m_Material->GetOptions());

    // With the activation off, the diffuse colour follows the colour passed in: twice kColor's
    // (0.25, 0.5, 1) is (0.5, 1, 2), and the alpha is kColor's own 0.75 instead of 0.125.
    m_Host->m_PropertiesActivation = 0;
    SetFromHost();
    EXPECT_EQ(GetFloat4("u_AmbientColor"), (Float4{0.5f, 1, 2, 0.75f}));
    EXPECT_EQ(GetFloat4("u_DiffuseColor"), (Float4{0.5f, 1, 2, 0.75f}));
    EXPECT_EQ(GetFloat("u_VertexColorFactor"), 2);
}

TEST_F(vNEMaterialParametersTest, ImagesBecomeTextures) {
    // An image one pixel high gives UseTexture 2, while the 16 by 16 visu texture further down
    // gives 1.
    SetImage(5, 1);
    // Entry 1 of the wrapping drives WrapV; entry 0 is left alone and WrapU stays clamped.
    m_Host->m_TextureWrapping[1] = KelTextureWrapping{1};
    m_Host->m_MinFilter = KelTextureFilter{2};
    m_Host->m_MagFilter = KelTextureFilter{5};
    SetFromHost();
    EXPECT_EQ(GetOption("UseTexture"), 2);
    const vSampler::Desc& sampler = GetSampler("diffuseSampler");
    EXPECT_EQ(std::tuple(sampler.WrapU, sampler.WrapV),
              std::tuple(vWrapMode::ClampToEdge, vWrapMode::Repeat));
    EXPECT_EQ(std::tuple(sampler.MinFilter, sampler.MagFilter, sampler.MipFilter),
              std::tuple(vFilter::Nearest, vFilter::Linear, vFilter::Linear));
    EXPECT_EQ(sampler.LODBias, 0.25f);
    EXPECT_TRUE(GetTexture("diffuseTexture")->GetDesc().m_GenerateMips);

    // What can't be a texture is left out.
    SetImage(4, 4, RGBA_S3TC_DXT1);
    // The material still carries the result of the first image, so the -1 values also show that a
    // refill drops the former UseTexture.
    SetFromHost();
    EXPECT_EQ(GetOption("UseTexture"), -1);
    EXPECT_EQ(GetOption("VolMaterial_TextureFunction"), -1);
}

// Without support for other sizes, 5 grows to the next power of two, 8, but just where the texture
// repeats or has mipmaps. A clamped texture without mipmaps keeps its 5 pixels, and so does any
// texture on a card that supports the size.
TEST_F(vNEMaterialParametersTest, ImagesAreResizedWhereTheCardNeedsIt) {
    constexpr uint32_t clamp = 0, repeat = 1, noMipmaps = 1, mipmaps = 5;
    const struct {
        bool m_AnySize;
        uint32_t m_Wrapping;
        uint32_t m_Filter;
        uint32_t m_Width;
    } cases[] = {
        {true, repeat, mipmaps, 5},
        {false, clamp, noMipmaps, 5},
        {false, repeat, noMipmaps, 8},
        {false, clamp, mipmaps, 8},
    };
    for (const auto& [anySize, wrapping, filter, width] : cases) {
        vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eNonPowerOfTwoTextures,
                                                                 anySize);
        SetImage(5, 5);
        // Repeating on the third axis is enough to ask for the resize, even for a flat image.
        m_Host->m_TextureWrapping[2] = KelTextureWrapping{wrapping};
        m_Host->m_MagFilter = KelTextureFilter{filter};
        SetFromHost();
        EXPECT_EQ(GetTexture("diffuseTexture")->GetDesc().m_Width, width) << anySize << wrapping << filter;
        // Takes the texture of this image out of the manager, so the next case can't be answered
        // with an earlier width should its image get the same address.
        vNETextureManager::GetInstance()->RemoveTexture(m_Image.Get());
    }
}

TEST_F(vNEMaterialParametersTest, VisuTexturesBringTheirSampler) {
    const auto texture = KelReference<vNETextureIdWrapper>::Adopt(static_cast<vNETextureIdWrapper*>(
        vNETextureContextFactory().NewVisuTexture(16, 16, KelTextureFormat{5}, 0)));
    KelVisuTextureParameters parameters;
    texture->SetParameters(&parameters);
    // The host gets a visu texture here and no image, so resource and sampler have to come from
    // the wrapper itself.
    m_Host->GetLetter()->m_VisuTexture = texture.Get();
    // The second pass releases the GPU side first. SetFromHost must then create the resource and
    // the sampler anew and hand the new ones to the material.
    for (const bool isStopped : {false, true}) {
        if (isStopped) {
            // The handle is copied before the release, so that the old sampler can be looked up
            // afterwards and found gone.
            const handletd<vSampler> sampler = texture->GetSampler();
            texture->ReleaseGPUResources();
            EXPECT_EQ(vGraphicsCore::GetSamplerDesc(sampler), nullptr);
        }
        SetFromHost();
        ASSERT_TRUE(texture->GetResource());
        EXPECT_EQ(GetTexture("diffuseTexture"), texture->GetResource().Get());
        EXPECT_EQ(GetOption("UseTexture"), 1);
        ASSERT_TRUE(texture->GetSampler());
        EXPECT_EQ(m_Material->GetParameterSampler("diffuseSampler"), texture->GetSampler());
    }
}

TEST_F(vNEMaterialParametersTest, TexturesHaveAFunctionAndAProjection) {
    // For host function 0 the image format decides: RG gives 2 and BGR gives 4. Functions 1, 2 and
    // 3 map to 0, 1 and 3, and 4 falls back to 0. The result goes out twice, as a parameter and as
    // a shader option, and the two must agree.
    const struct {
        int m_HostFunction;
        KelPixelImageFormat m_Format;
        int32_t m_Function;
    } functions[] = {{0, RG_8BIT, 2},  {0, BGR_8BIT, 4}, {1, RGB_8BIT, 0},
                     {2, RGB_8BIT, 1}, {3, RGB_8BIT, 3}, {4, RGB_8BIT, 0}};
    for (const auto& [hostFunction, format, function] : functions) {
        SetImage(4, 4, format);
        m_Host->m_TextureFunction = hostFunction;
        SetFromHost();
        EXPECT_EQ(GetInt("u_MaterialTextureFunction"), function);
        EXPECT_EQ(GetOption("VolMaterial_TextureFunction"), function);
    }

    // Row 1 is the T plane and its third component is the one read back below.
    m_Host->m_Planar[1][2] = 6;
    for (const int mapping : {0, 3, 4, 1, 2}) {
        m_Host->m_MappingFunction = mapping;
        // The reset keeps the plane of an earlier mapping from being read for one that writes
        // none.
        m_Material->Reset();
        SetFromHost();
        // Mapping 4 has no projection of its own and becomes 0; the others keep their number. The
        // plane is expected for mappings 1 and 2.
        const int32_t projection = mapping == 4 ? 0 : mapping;
        EXPECT_EQ(GetInt("u_MaterialTextureProjection"), projection);
        EXPECT_EQ(GetOption("VolMaterial_TextureProjection"), projection);
        const bool isPlanar = mapping == 1 || mapping == 2;
        EXPECT_EQ(GetFloat4("u_MaterialTextureProjPlaneT")[2], isPlanar ? 6 : 0);
    }
}

TEST_F(vNEMaterialParametersTest, NoiseVolumesAreClearCoatsInAPhysicallyBasedAmbiance) {
    KelRurBaseEnv::s_Settings.m_AmbianceMode3 = true;
    m_Host->m_MaterialType = 5;
    SetFromHost();
    EXPECT_EQ(GetOption("SO_TAVIPBR_CLEARCOAT"), 1);
    // 0.375 is kColor's alpha of 0.75 times the 0.5 that SetFromHost passes.
    EXPECT_EQ(GetFloat("cutoutOpacity"), 0.375f);
    EXPECT_EQ(GetFloat("clearcoat"), 0.918f);
    float albedo[3] = {};
    m_Material->GetParameterFloat3("albedo", albedo);
    EXPECT_EQ(albedo[2], 0.75f);
}

// --- Scene materials

// Writes down what it was given.
class Builder : public RurMaterialBuilder {
public:
    // The parameters are copied, as the pointer need not outlive the call, while the material is
    // kept as a bare address for comparison. The target material isn't touched.
    void Build(const RurMaterial* material, vMaterial*, const vMaterialBuilderParams* parameters) override {
        m_Built = material;
        m_Parameters = *parameters;
    }
    void BuildMappings(const RurMaterialApplication* application, vMaterial*) override {
        m_Mapped = application;
    }
    // Decides whether a target gets filled: Build is expected when this effect is the target's
    // own.
    vEffect* GetEffect(const RurMaterial*) override { return m_Effect; }

    const RurMaterial* m_Built = nullptr;
    const RurMaterialApplication* m_Mapped = nullptr;
    vMaterialBuilderParams m_Parameters;
    vEffect* m_Effect = nullptr;
};

class SceneMaterials : public vNEMaterialParametersTest {
protected:
    SceneMaterials() {
        // Taking the effect from the test's own material makes builder and target match; a test
        // sets it to null to break the match.
        s_Builder.m_Effect = m_Material->GetEffect();
        RurMaterialModel::SetBuilderFactory([](const RurMaterialTypeDesc* type) -> RurMaterialBuilder* {
            // Type 5 stands for a material without a builder. The builder is a static member, so
            // this lambda can reach it without a capture.
            return type->m_Type == 5 ? nullptr : &s_Builder;
        });
    }

    static inline Builder s_Builder;
};

// A holder leads to Build with its scene material but not to BuildMappings. Colour and LOD bias
// travel in the builder's parameters.
TEST_F(SceneMaterials, HoldersAreBuiltFromTheirPerformanceMaterial) {
    HostMaterial scene({1, 0}, {});
    const auto holder = MakeMaterialHolder(&scene);
    vNEMaterialParameters::SetFromGraphicMaterial(holder.Get(), kColor, 0.5f, 2, 0.25f, m_Material.Get());
    EXPECT_EQ(s_Builder.m_Built, &scene);
    EXPECT_EQ(s_Builder.m_Mapped, nullptr);
    EXPECT_EQ(s_Builder.m_Parameters.m_Color, kColor);
    EXPECT_EQ(s_Builder.m_Parameters.m_TextureLodBias, 0.25f);
}

TEST_F(SceneMaterials, TheAuthoringMaterialIsTakenWhenPreferredAndPhysicallyBased) {
    HostMaterial performance({1, 0}, {HostParameter::Integers("UseGASColor", {1})});
    HostMaterial physicallyBased({4, 0}, {});
    HostMaterial other({2, 0}, {});
    // The authoring material is built if it is preferred and of type 4. Not preferred, of type 2
    // or null, it gives way to the performance material.
    const struct {
        RurMaterial* m_Authoring;
        bool m_Preferred;
        RurMaterial* m_Built;
    } cases[] = {
        {&physicallyBased, true, &physicallyBased},
        {&physicallyBased, false, &performance},
        {&other, true, &performance},
        {nullptr, true, &performance},
    };
    for (const auto& [authoring, preferred, built] : cases) {
        const auto application = MakeHostApplication(&performance);
        application->m_NonPerformanceMaterial = authoring;
        // Starts as the opposite of the expected answer, so a call that forgets to write it fails.
        // The performance material has UseGASColor 1 and answers true; the type 4 material lacks
        // the parameter and answers false.
        bool usesSceneColor = built != &performance;
        vNEMaterialParameters::SetFromMaterialApplication(application.Get(), {}, m_Material.Get(), preferred,
                                                          usesSceneColor);
        EXPECT_EQ(s_Builder.m_Built, built);
        EXPECT_EQ(s_Builder.m_Mapped, application.Get());
        EXPECT_EQ(usesSceneColor, built == &performance);
    }
}

TEST_F(SceneMaterials, OnlyMaterialsOfTheBuildersEffectAreFilled) {
    HostMaterial scene({1, 0}, {HostParameter::Integers("UseGASColor", {1})});
    bool usesSceneColor = false;
    // A null effect can't match the target, so nothing is built, yet UseGASColor is still read and
    // turns the answer to true.
    s_Builder.m_Effect = nullptr;
    vNEMaterialParameters::SetFromMaterialApplication(MakeHostApplication(&scene).Get(), {}, m_Material.Get(),
                                                      false, usesSceneColor);
    EXPECT_EQ(s_Builder.m_Built, nullptr);
    EXPECT_TRUE(usesSceneColor);

    // Without a builder the answer stays.
    HostMaterial withoutBuilder({5, 0}, {});
    vNEMaterialParameters::SetFromMaterialApplication(MakeHostApplication(&withoutBuilder).Get(), {},
                                                      m_Material.Get(), false, usesSceneColor);
    EXPECT_TRUE(usesSceneColor);
}

}  // namespace
