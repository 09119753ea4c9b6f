/*
 * Follows images, texture names, samplings and uv transforms from the setters of a physical
 * material to the textures and samplers of its engine material. The fixture is the owner of the
 * material and counts the change callbacks. Tests compare the reference counts of the images, the
 * material's getters, and what GetBound and GetSampler find at the shader parameters. An engine
 * stop and restart must bring the bindings back from what the material kept.
 */
#include <Abacus/KelMatrices.h>
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vEffect.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/Driver.h>
#include <Spindle/KelString.h>
#include <gtest/gtest.h>

#include <memory>

#include "engine/vNEStartGuard.h"
#include "vPhysicalMaterial.h"

namespace {

using Float = VPM::ParameterFloat::Type;
using Float3 = VPM::ParameterFloat3::Type;
using Map = VPM::ParameterMap::Type;
using Image = KelReference<KelPixelImage>;
using Texture = ONK::vSmartPtr<vTextureResource>;

// The format has one byte per pixel. The image copies the pixels, which it must because the vector
// ends with this function. Adopt takes over the reference that comes with new, so the result is
// held once.
Image MakeImage(int width, int height, uint8_t value) {
    const std::vector<uint8_t> pixels(static_cast<size_t>(width) * height, value);
    return Image::Adopt(new KelPixelImage(width, height, R_8BIT, pixels.data(), KelPixelImage::COPY));
}

// Release returns the count that is left, so the pair reads it without changing it. An image that
// only the test holds gives 1.
int CountReferences(const Image& image) {
    image->AddRef();
    return image->Release();
}

// Passes itself as the owner, so it has to outlive the material. The material is a member and is
// destroyed before the base classes are.
class PhysicalMaterialTextures : public testing::Test, protected KelIPhysicalMaterialOwner {
protected:
    PhysicalMaterialTextures() {
        KelReports::SetEcho(false);
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        vNEEnsureStarted();
        m_Material.reset(static_cast<vPhysicalMaterial*>(Driver_CreatePhysicalMaterial(this)));
        // Counting starts with the finished material, whatever was reported while it was made.
        m_Changes = 0;
    }
    void OnPhysicalMaterialChanged(int) override { ++m_Changes; }

    // Returns null if nothing is bound. The smart pointer holds the texture, so a later comparison
    // can't be fooled by a new texture at the address of a freed one.
    Texture GetBound(const char* parameter) const {
        vTextureResource* texture = nullptr;
        m_Material->GetMaterial()->GetParameterTexture(parameter, texture);
        return texture;
    }
    // Returns null for a parameter without a sampler, which tests use to see that none has been
    // made yet.
    const vSampler::Desc* GetSampler(const char* parameter) const {
        return vGraphicsCore::GetSamplerDesc(m_Material->GetMaterial()->GetParameterSampler(parameter));
    }

    std::unique_ptr<vPhysicalMaterial> m_Material;
    int m_Changes = 0;
};

// Every way by which a material takes an image and lets go of it.
TEST_F(PhysicalMaterialTextures, ImagesAreHeldOnce) {
    const Image image = MakeImage(4, 4, 1), other = MakeImage(4, 4, 2);
    EXPECT_EQ(m_Material->SetFloat3Texture(Float3::diffuse, image.Get()), S_OK);
    EXPECT_EQ(m_Changes, 1);
    // The same image again succeeds but is no change: the owner isn't called and no second
    // reference is taken.
    EXPECT_EQ(m_Material->SetFloat3Texture(Float3::diffuse, image.Get()), S_OK);
    EXPECT_EQ(m_Changes, 1);
    EXPECT_EQ(CountReferences(image), 2);
    EXPECT_EQ(m_Material->SetMapTexture(Map::heightMap, image.Get()), S_OK);
    EXPECT_EQ(m_Material->SetFloatTexture(Float::opacity, image.Get()), S_OK);
    // One reference each for diffuse, heightMap and opacity, and one for the test itself.
    EXPECT_EQ(CountReferences(image), 4);

    EXPECT_EQ(m_Material->SetFloat3Texture(Float3::diffuse, other.Get()), S_OK);
    EXPECT_EQ(m_Material->SetMapTextureName(Map::heightMap, "bricks"), S_OK);
    // Another image and a name both let go of the old image, which leaves opacity and the test.
    EXPECT_EQ(CountReferences(image), 2);
    EXPECT_EQ(m_Material->SetFloatTextureName(Float::opacity, nullptr), S_OK);
    EXPECT_EQ(CountReferences(image), 1);

    // An update works with the image already held and must not take another reference.
    EXPECT_EQ(m_Material->UpdateFloat3Texture(Float3::diffuse), S_OK);
    EXPECT_EQ(CountReferences(other), 2);
    std::unique_ptr<KelIPhysicalMaterial> clone(m_Material->Clone(nullptr));
    // The clone shares the image but holds it by itself: test, material and clone make 3. It
    // therefore keeps the image when its source goes.
    EXPECT_EQ(CountReferences(other), 3);
    m_Material.reset();
    EXPECT_EQ(CountReferences(other), 2);
    EXPECT_EQ(clone->GetFloat3Texture(Float3::diffuse), other.Get());
    clone.reset();
    EXPECT_EQ(CountReferences(other), 1);
}

TEST_F(PhysicalMaterialTextures, RefusedImagesAreNotHeld) {
    const Image image = MakeImage(4, 4, 1), empty = Image::Adopt(new KelPixelImage);
    EXPECT_EQ(m_Material->SetFloat3Texture(Float3::diffuse, nullptr), E_FAIL);
    EXPECT_EQ(m_Material->SetFloat3Texture(Float3::flakesColor, image.Get()), E_INVALIDARG);
    EXPECT_EQ(m_Material->SetFloatTexture(Float::flakesWeight, image.Get()), E_INVALIDARG);
    // 4 is not a map type, though it differs from the unknown enumerator. Both must be caught
    // before they are used to find a map.
    EXPECT_EQ(m_Material->SetMapTexture(static_cast<Map>(4), image.Get()), E_INVALIDARG);
    EXPECT_EQ(m_Material->SetMapTexture(Map::unknown, image.Get()), E_INVALIDARG);
    EXPECT_EQ(m_Material->SetMapTexture(Map::normalMap, empty.Get()), E_FAIL);
    EXPECT_EQ(m_Material->UpdateMapTexture(Map::normalMap), E_FAIL);
    EXPECT_FALSE(m_Material->HasMapTexture(Map::normalMap));
    EXPECT_EQ(CountReferences(image), 1);
    EXPECT_EQ(CountReferences(empty), 1);
    // A refusal changes nothing, so the owner must not hear of it.
    EXPECT_EQ(m_Changes, 0);
}

TEST_F(PhysicalMaterialTextures, ImageAndNameReplaceEachOther) {
    const Image image = MakeImage(4, 4, 1);
    KelString name;
    m_Material->SetFloat3TextureName(Float3::diffuse, "bricks");
    EXPECT_EQ(m_Material->GetFloat3TextureName(Float3::diffuse, name), S_OK);
    EXPECT_EQ(name, "bricks");
    m_Material->SetFloat3Texture(Float3::diffuse, image.Get());
    // As long as an image is set there is no name to return, and the getter says so instead of
    // giving back the old one.
    EXPECT_EQ(m_Material->GetFloat3TextureName(Float3::diffuse, name), E_FAIL);
    m_Material->SetFloat3TextureName(Float3::diffuse, "");
    EXPECT_EQ(m_Material->GetFloat3TextureName(Float3::diffuse, name), S_OK);
    EXPECT_EQ(name, "");
    // An empty name takes nothing away from what is shown.
    EXPECT_TRUE(GetBound("diffuse"));

    // Names for unsuitable parameters are refused with E_FAIL, where images get E_INVALIDARG.
    // Callers can't rely on one code for both.
    EXPECT_EQ(m_Material->SetFloat3TextureName(Float3::flakesColor, "bricks"), E_FAIL);
    EXPECT_EQ(m_Material->SetFloat3TextureName(Float3::unknown, "bricks"), E_FAIL);
    EXPECT_EQ(m_Material->SetFloatTextureName(Float::flakesWeight, "bricks"), E_FAIL);
    EXPECT_EQ(m_Material->SetMapTextureName(static_cast<Map>(4), "bricks"), E_FAIL);
    EXPECT_EQ(m_Material->GetMapTextureName(static_cast<Map>(4), name), E_FAIL);
}

TEST_F(PhysicalMaterialTextures, RoughnessNamesGoToGlossinessToo) {
    m_Material->SetFloatMADCoefficients(Float::roughness, 2, 0.5f);
    // Puts glossiness back to neutral coefficients, so that the values found below can only come
    // from the call that sets the name.
    m_Material->SetFloatMADCoefficients(Float::glossiness, 1, 0);
    EXPECT_EQ(m_Material->SetFloatTextureName(Float::roughness, "scratches"), S_OK);
    KelString name;
    EXPECT_EQ(m_Material->GetFloatTextureName(Float::glossiness, name), S_OK);
    EXPECT_EQ(name, "scratches");
    float multiplier = 0, addend = 0;
    m_Material->GetFloatMADCoefficients(Float::glossiness, multiplier, addend);
    // The coefficients are converted along with the name: 2 * (1 - x) + 0.5 = -2 * x + 2.5.
    EXPECT_EQ(multiplier, -2);
    EXPECT_EQ(addend, 2.5f);

    const Image image = MakeImage(4, 4, 1);
    m_Material->SetFloatTexture(Float::roughness, image.Get());
    // Unlike a name, an image stays with roughness alone.
    EXPECT_FALSE(m_Material->HasFloatTexture(Float::glossiness));
    EXPECT_EQ(m_Material->UpdateFloatTexture(Float::roughness), S_OK);
}

TEST_F(PhysicalMaterialTextures, ChangedPixelsAreShownAfterAnUpdate) {
    // Two separate images with the same size, format and pixels.
    const Image image = MakeImage(4, 4, 1), equal = MakeImage(4, 4, 1);
    m_Material->SetMapTexture(Map::normalMap, image.Get());
    const Texture before = GetBound("normalMap");
    const std::string name = before->GetResourceName();
    m_Material->SetMapTexture(Map::heightMap, equal.Get());
    // Equal content leads to one shared texture, whichever image it came from. Its resource name
    // is a new one afterwards, so the name can't be used to recognize the texture.
    EXPECT_EQ(GetBound("heightMap"), before);
    EXPECT_NE(before->GetResourceName(), name);

    image->GetPixels()[0] = 2;
    // Only the image of normalMap has new pixels. It must get another texture, because writing
    // into the shared one would also change heightMap, whose image still has the old pixels.
    EXPECT_EQ(m_Material->UpdateMapTexture(Map::normalMap), S_OK);
    EXPECT_NE(GetBound("normalMap"), before);
    EXPECT_EQ(GetBound("heightMap"), before);
}

TEST_F(PhysicalMaterialTextures, EndWithTheMaterial) {
    // Keeps the earlier images alive, so their textures can't end merely because the images do.
    std::vector<Image> others;
    for (uint8_t i = 0; i < 20; ++i) {
        others.push_back(MakeImage(4, 4, i));
        m_Material->SetMapTexture(Map::normalMap, others.back().Get());
    }
    // This image is a temporary, so after the statement the material is the only one of the two to
    // hold it.
    m_Material->SetMapTexture(Map::normalMap, MakeImage(4, 4, 20).Get());
    // A weak pointer doesn't keep the texture. If Lock still finds it after the material is gone,
    // something else is holding it.
    const ONK::vWeakPtr<vTextureResource> texture = GetBound("normalMap");
    m_Material.reset();
    EXPECT_FALSE(texture.Lock());
}

TEST_F(PhysicalMaterialTextures, HardwareWithPowersOfTwoOnlyGetsACopy) {
    vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eNonPowerOfTwoTextures,
                                                             false);
    const Image odd = MakeImage(300, 200, 1), fitting = MakeImage(256, 128, 1);
    EXPECT_EQ(m_Material->SetMapTexture(Map::normalMap, odd.Get()), S_OK);
    // Each side grows to the next power of two: 300 to 512 and 200 to 256.
    EXPECT_EQ(GetBound("normalMap")->GetDesc().m_Width, 512u);
    EXPECT_EQ(GetBound("normalMap")->GetDesc().m_Height, 256u);
    // The enlarged copy is used for the texture only. The material still returns the image it was
    // given, and holds it once.
    EXPECT_EQ(m_Material->GetMapTexture(Map::normalMap), odd.Get());
    EXPECT_EQ(CountReferences(odd), 2);
    EXPECT_EQ(m_Material->SetMapTexture(Map::heightMap, fitting.Get()), S_OK);
    EXPECT_EQ(GetBound("heightMap")->GetDesc().m_Width, 256u);

    // Blocks can't be zoomed.
    const Image blocks = Image::Adopt(new KelPixelImage(12, 12, RGB_S3TC_DXT1));
    EXPECT_EQ(m_Material->SetMapTexture(Map::normalMap, blocks.Get()), E_FAIL);
    // A failed replacement leaves the earlier image in place.
    EXPECT_EQ(m_Material->GetMapTexture(Map::normalMap), odd.Get());
    EXPECT_EQ(CountReferences(blocks), 1);
}

TEST_F(PhysicalMaterialTextures, SamplingsBecomeSamplers) {
    VPM::SamplingDesc sampling;
    // The default description is what roughness already has. S_FALSE means that nothing changed,
    // and no sampler is made for it.
    EXPECT_EQ(m_Material->SetFloatSampling(Float::roughness, sampling), S_FALSE);
    EXPECT_FALSE(GetSampler("roughnessSampler"));

    sampling = {VPM::Filter::eNearest,         VPM::Filter::eLinear,   VPM::Filter::eNone,
                VPM::Wrapping::eClampToBorder, VPM::Wrapping::eMirror, {1, 2, 3, 4}};
    EXPECT_EQ(m_Material->SetFloatSampling(Float::roughness, sampling), S_OK);
    EXPECT_EQ(m_Material->SetFloatSampling(Float::roughness, sampling), S_FALSE);
    EXPECT_EQ(m_Material->SetMapsSampling(sampling), S_OK);
    // MagFilter isn't set here, so the default of vSampler::Desc has to stand for eLinear.
    vSampler::Desc expected;
    expected.BorderColor = {1, 2, 3, 4};
    expected.WrapU = vWrapMode::ClampToBorder;
    expected.WrapV = vWrapMode::Mirror;
    expected.MinFilter = vFilter::Nearest;
    expected.MipFilter = vFilter::None;
    // Only roughness and the maps were set, but the sampling of roughness must reach glossiness
    // too.
    for (const char* name : {"roughnessSampler", "glossinessSampler", "mapsSampler"}) {
        ASSERT_TRUE(GetSampler(name)) << name;
        EXPECT_EQ(*GetSampler(name), expected) << name;
    }

    VPM::SamplingDesc wrong = sampling, stored;
    // 5 is not a wrap mode. One bad member makes the whole description invalid, and the stored one
    // stays as it was.
    wrong.TexCoordUWrap = static_cast<VPM::Wrapping::Mode>(5);
    EXPECT_EQ(m_Material->SetFloatSampling(Float::roughness, wrong), E_INVALIDARG);
    EXPECT_EQ(m_Material->SetMapsSampling(wrong), E_INVALIDARG);
    EXPECT_EQ(m_Material->GetFloatSampling(Float::roughness, stored), S_OK);
    EXPECT_EQ(stored.TexCoordUWrap, VPM::Wrapping::eClampToBorder);
    EXPECT_EQ(m_Material->GetMapsSampling()->TexCoordUWrap, VPM::Wrapping::eClampToBorder);
    EXPECT_EQ(m_Material->SetMapSampling(Map::unknown, sampling), E_FAIL);
    EXPECT_EQ(m_Material->GetMapSampling(Map::unknown, stored), E_FAIL);
    // Samplings don't count as changes for the owner, not even those that were accepted.
    EXPECT_EQ(m_Changes, 0);
}

// Though what is set for roughness goes to glossiness too.
TEST_F(PhysicalMaterialTextures, RepeatingChangesNothingElse) {
    VPM::SamplingDesc sampling;
    sampling.MinFilter = VPM::Filter::eNearest;
    // Gives glossiness a filter that roughness doesn't have. If the repeat setting copied the
    // whole sampling of roughness over it, this filter would be lost.
    m_Material->SetFloatSampling(Float::glossiness, sampling);
    EXPECT_EQ(m_Material->SetRepeatU(false), S_OK);
    EXPECT_FALSE(m_Material->GetRepeatU());
    EXPECT_TRUE(m_Material->GetRepeatV());
    EXPECT_EQ(m_Material->GetFloatSampling(Float::glossiness, sampling), S_OK);
    EXPECT_EQ(sampling.MinFilter, VPM::Filter::eNearest);
    EXPECT_EQ(sampling.TexCoordUWrap, VPM::Wrapping::eClampToEdge);
    EXPECT_EQ(sampling.TexCoordVWrap, VPM::Wrapping::eRepeat);
}

// Works without the fixture, because the fixture would create its material before the test could
// declare the effect.
TEST(PhysicalMaterialSamplings, StartAsTheEffectDeclaresThem) {
    vNEEnsureStarted();
    vSampler::Desc declared, unknown;
    declared.BorderColor = {1, 2, 3, 4};
    declared.WrapV = vWrapMode::MirrorOnce;
    declared.MagFilter = vFilter::Nearest;
    unknown.WrapU = static_cast<vWrapMode::Type>(5);
    vEffect::Desc desc;
    desc.m_Samplers = {{"diffuseSampler", declared}, {"mapsSampler", declared}, {"opacitySampler", unknown}};
    const ONK::vSmartPtr<vEffect> effect = vEffect::CreateInstance(desc);
    // Has to come before the material is constructed, which is when the material takes its
    // samplings from the effect.
    vResourceManager::GetInstance()->Declare("PZEFX_1", "PhysicalMaterial", effect.Get());
    vPhysicalMaterial material(nullptr);
    VPM::SamplingDesc diffuse, opacity;
    EXPECT_EQ(material.GetFloat3Sampling(Float3::diffuse, diffuse), S_OK);
    // as_const makes both entries pointers to const. With different pointer types the list would
    // have no common type and wouldn't compile.
    for (const VPM::SamplingDesc* sampling : {&std::as_const(diffuse), material.GetMapsSampling()}) {
        EXPECT_EQ(sampling->TexCoordUWrap, VPM::Wrapping::eClampToEdge);
        EXPECT_EQ(sampling->TexCoordVWrap, VPM::Wrapping::eMirrorOnce);
        EXPECT_EQ(sampling->MagFilter, VPM::Filter::eNearest);
        EXPECT_EQ(sampling->MinFilter, VPM::Filter::eLinear);
        EXPECT_EQ(sampling->BorderColor, KelRurColorf(1, 2, 3, 4));
    }
    EXPECT_EQ(material.GetFloatSampling(Float::opacity, opacity), S_OK);
    // Only U was unknown, but V is eRepeat as well, so the declared sampler isn't taken over in
    // parts.
    EXPECT_EQ(opacity.TexCoordUWrap, VPM::Wrapping::eRepeat);
    EXPECT_EQ(opacity.TexCoordVWrap, VPM::Wrapping::eRepeat);
}

TEST_F(PhysicalMaterialTextures, UvTransformsComeBack) {
    Kel3x3Matrix matrix, read;
    matrix.SetComponents({2, 3}, {4, 5}, {6, 7});
    EXPECT_EQ(m_Material->SetFloat3UvTransform(Float3::emissive, matrix), S_OK);
    EXPECT_EQ(m_Material->GetFloat3UvTransform(Float3::emissive, read), S_OK);
    EXPECT_EQ(read, matrix);
    EXPECT_TRUE(FAILED(m_Material->SetFloat3UvTransform(Float3::flakesColor, matrix)));
    EXPECT_EQ(m_Material->GetFloat3UvTransform(Float3::unknown, read), E_FAIL);
}

TEST_F(PhysicalMaterialTextures, FlakesKeepTheirTexture) {
    m_Material->SetFlakes(true);
    EXPECT_STREQ(m_Material->GetFlakesTexture(), "CarPaintFlakes2");
    // Without a name the call succeeds and leaves the texture alone. Switching the flakes off
    // doesn't forget it either.
    EXPECT_EQ(m_Material->SetFlakesTexture(""), S_OK);
    EXPECT_EQ(m_Material->SetFlakesTexture(nullptr), S_OK);
    m_Material->SetFlakes(false);
    EXPECT_STREQ(m_Material->GetFlakesTexture(), "CarPaintFlakes2");
}

TEST_F(PhysicalMaterialTextures, ComeBackAfterAnEngineStop) {
    const Image image = MakeImage(4, 4, 1);
    VPM::SamplingDesc sampling;
    sampling.TexCoordUWrap = VPM::Wrapping::eMirror;
    m_Material->SetFloat3Texture(Float3::diffuse, image.Get());
    m_Material->SetMapSampling(Map::normalMap, sampling);

    Driver_StopRenderEngine();
    // Without an engine the setters fail and store nothing, so the count below is still one for
    // the test and one for diffuse.
    EXPECT_EQ(m_Material->SetMapTexture(Map::normalMap, image.Get()), E_FAIL);
    EXPECT_EQ(m_Material->UpdateFloat3Texture(Float3::diffuse), E_FAIL);
    EXPECT_EQ(m_Material->SetMapSampling(Map::heightMap, sampling), E_FAIL);
    EXPECT_EQ(m_Material->SetMapsSampling(sampling), E_FAIL);
    EXPECT_EQ(m_Material->SetFlakesTexture("flakes"), E_FAIL);
    EXPECT_EQ(CountReferences(image), 2);

    m_Changes = 0;
    // The material binds again what it kept: the image of diffuse and the sampling of normalMap.
    // The owner isn't called, since none of its settings has changed.
    Driver_RestartRenderEngine();
    ASSERT_TRUE(GetBound("diffuse"));
    // The handle shows that the engine has made the texture anew, beyond the object being bound.
    EXPECT_NE(GetBound("diffuse")->GetHandle(), 0u);
    ASSERT_TRUE(GetSampler("normalMapSampler"));
    EXPECT_EQ(GetSampler("normalMapSampler")->WrapU, vWrapMode::Mirror);
    EXPECT_EQ(CountReferences(image), 2);
    EXPECT_EQ(m_Changes, 0);
}

}  // namespace
