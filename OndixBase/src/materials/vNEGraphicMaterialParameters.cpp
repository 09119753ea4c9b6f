/*
 * Fills a renderer material from a host's graphic material. SetFromGraphicMaterial first empties
 * the options, then takes one of three ways: a scene material holder goes to its model's builder,
 * a noise volume under the physically based ambiance gets a fixed clear coat, and everything else
 * gets Phong colours and perhaps a texture. The colour, the two factors and the LOD bias travel
 * together in vMaterialBuilderParams. On the Phong way the texture must be set before the
 * projection, which may switch it off again.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialHolder.h>
#include <Arbor/RurMaterialModel.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNETextureManager.h>

#include "materials/vNEMaterialParameters.h"
#include "textures/vNETextureIdWrapper.h"
#include "textures/vNETextureTables.h"
#include "views/vNEWindow.h"

namespace vNEMaterialParameters {

namespace {

// Goes from holder to scene material, to model, to builder. A null at any step ends the walk, and
// then nothing is set on the material.
void SetFromHolder(const KelGraphicMaterial& graphicMaterial, const vMaterialBuilderParams& parameters,
                   vMaterial& material) {
    const RurMaterial* const sceneMaterial = RurMaterialHolder::GetPerformanceMaterial(&graphicMaterial);
    RurMaterialModel* const model = sceneMaterial ? sceneMaterial->GetMaterialModel() : nullptr;
    if (RurMaterialBuilder* const builder = model ? model->GetMaterialBuilder() : nullptr) {
        builder->Build(sceneMaterial, &material, &parameters);
    }
}

// What stands for volumes of noise when the ambiance is physically based.
void SetClearCoat(const vMaterialBuilderParams& parameters, vMaterial& material) {
    // The values below are constants, so only the colour and the opacity factor tell one such
    // material from another.
    constexpr std::pair<const char*, uint16_t> options[] = {
        {"TaviPBR", 1},
        {"SO_TAVIPBR_ver21x", 1},
        {"SO_TAVIPBR_CLEARCOAT", 1},
        {"SO_TAVIPBR_MAPPING_COUNT", 1},
    };
    constexpr std::pair<const char*, float> values[] = {
        {"metallic", 0.0f},           {"specular", 1.0f},
        {"transparency", 0.0f},       {"ior", 1.5f},
        {"roughness", 0.3f},          {"anisotropy", 0.0f},
        {"anisotropyRotation", 0.0f}, {"clearcoat", 0.918f},
        {"clearcoatRoughness", 0.1f},
    };
    for (const auto& [name, value] : options) {
        material.EnableOption(name, value);
    }
    for (const auto& [name, value] : values) {
        material.SetParameterFloat(name, value);
    }
    const KelRurColorf& color = parameters.m_Color;
    // The colour is dimmed to three quarters: a red of 0.8 becomes an albedo of 0.6.
    material.SetParameterFloat3("albedo", 0.75f * color.m_Red, 0.75f * color.m_Green, 0.75f * color.m_Blue);
    material.SetParameterFloat3("specularTint", 1, 1, 1);
    material.SetParameterInt("thinWalled", 1);
    // Both opacities multiply: a factor of 0.5 and a colour alpha of 0.8 give 0.4.
    material.SetParameterFloat("cutoutOpacity", parameters.m_OpacityFactor * color.m_Alpha);
}

// Scales the colour by the host's coefficient for the same kind, so a red of 0.8 with a
// coefficient of 0.5 arrives as 0.4. Alpha is passed through unscaled.
void SetHostColor(const KelGraphicMaterial& graphicMaterial, KelGraphicMaterial::Color kind, float alpha,
                  const char* name, vMaterial& material) {
    const float coefficient = graphicMaterial.GetCoefficient(kind);
    float rgb[3];
    graphicMaterial.GetColor(kind, rgb);
    material.SetParameterFloat4(name, rgb[0] * coefficient, rgb[1] * coefficient, rgb[2] * coefficient,
                                alpha);
}

void SetPhong(const KelGraphicMaterial& graphicMaterial, const vMaterialBuilderParams& parameters,
              vMaterial& material) {
    using Host = KelGraphicMaterial;
    SetHostColor(graphicMaterial, Host::eSpecular, 0, "u_SpecularColor", material);
    material.SetParameterFloat("u_Shininess", graphicMaterial.GetCoefficient(Host::eShininess));
    // The host stores transparency, the shader wants opacity: 0.25 transparent with an opacity
    // factor of 0.8 gives 0.75 * 0.8 = 0.6.
    const float alpha =
        (1 - graphicMaterial.GetCoefficient(Host::eTransparency)) * parameters.m_OpacityFactor;
    material.SetParameterFloat("u_Transparence", alpha);
    const bool hasOwnColor = graphicMaterial.GetMaterialPropertiesActivation() != 0;
    // A material with its own colours keeps the vertex colours at full strength; otherwise they
    // are scaled by the same factor as the caller's colour below.
    SetVertexColorFactor(hasOwnColor ? 1 : parameters.m_ColorFactor, &material);
    if (hasOwnColor) {
        SetHostColor(graphicMaterial, Host::eAmbient, alpha, "u_AmbientColor", material);
        SetHostColor(graphicMaterial, Host::eDiffuse, alpha, "u_DiffuseColor", material);
        return;
    }
    // A copy, since the parameters are const. Ambient and diffuse both get this colour with its
    // own alpha; the opacity factor reaches the shader through u_Transparence alone.
    KelRurColorf color = parameters.m_Color;
    color.MultiplyRGB(parameters.m_ColorFactor);
    for (const char* const name : {"u_AmbientColor", "u_DiffuseColor"}) {
        material.SetParameterFloat4(name, color.m_Red, color.m_Green, color.m_Blue, color.m_Alpha);
    }
}

// --- Texture

struct Sampling {
    vSampler::Desc m_Desc;
    // Tells the texture manager whether to make mipmaps; the sampler itself is described by
    // m_Desc.
    bool m_Mipmaps = false;
};

// Translates the host's wrapping and filters into a sampler description. Wrapping 0, 1 and 2 are
// the U, V and W directions.
Sampling GetSampling(const KelGraphicMaterial& graphicMaterial, float textureLodBias) {
    Sampling sampling;
    vSampler::Desc& desc = sampling.m_Desc;
    desc.WrapU = vNETextureManager::GetRurWrapMode(graphicMaterial.GetTextureWrapping(0));
    desc.WrapV = vNETextureManager::GetRurWrapMode(graphicMaterial.GetTextureWrapping(1));
    desc.WrapW = vNETextureManager::GetRurWrapMode(graphicMaterial.GetTextureWrapping(2));
    KelTextureFilter first{};
    KelTextureFilter second{};
    graphicMaterial.GetTextureFilter(first, second);
    // Both calls write MipFilter, so their order matters: swapped, the first filter would decide
    // it.
    vNETextureManager::GetTextureFilter(first, desc.MinFilter, desc.MipFilter);
    // The mip filter is the second one's.
    vNETextureManager::GetTextureFilter(second, desc.MagFilter, desc.MipFilter);
    desc.LODBias = textureLodBias;
    sampling.m_Mipmaps = second > 1;
    return sampling;
}

// Cards that take textures of any size only without repetition and mipmaps get others resized.
bool NeedsPowerOfTwo(const KelTexturePixelImage& image, const vSampler::Desc& sampler) {
    const vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance();
    // Without a capabilities manager the feature counts as unsupported, and the checks below
    // decide.
    if (capabilities && capabilities->IsFeatureSupported(vCapabilitiesManager::eNonPowerOfTwoTextures)) {
        return false;
    }
    const auto repeats = [](vWrapMode::Type mode) {
        return mode == vWrapMode::Repeat || mode == vWrapMode::Mirror;
    };
    // One repeating or mirrored direction, or any mip filter, is enough to go on to the size
    // check. There a 256 by 128 image passes as it is, while 300 by 128 needs resizing.
    if (!repeats(sampler.WrapU) && !repeats(sampler.WrapV) && !repeats(sampler.WrapW) &&
        sampler.MipFilter == vFilter::None) {
        return false;
    }
    int width = 0;
    int height = 0;
    image.GetSize(width, height);
    return !vNETextureTables::HasPowerOfTwoSides(static_cast<uint32_t>(width), static_cast<uint32_t>(height));
}

// True for an image one pixel high, such as 256 by 1. The sizes start at zero, so a null image is
// no row.
bool IsRow(const KelTexturePixelImage* image) {
    int width = 0;
    int height = 0;
    if (image) {
        image->GetSize(width, height);
    }
    return width >= 1 && height == 1;
}

// False when the material has no texture that can be drawn.
bool SetTexture(KelGraphicMaterial& graphicMaterial, float textureLodBias, vMaterial& material) {
    // An image takes precedence over the texture of the host's wrapper, which is used only when
    // there is no image.
    KelTexturePixelImage* const image = graphicMaterial.GetTextureImage();
    auto* const visuTexture =
        dynamic_cast<vNETextureIdWrapper*>(graphicMaterial.GetLetter()->GetVisuTexture());
    vNETextureManager* const textures = vNETextureManager::GetInstance();
    const Sampling sampling = GetSampling(graphicMaterial, textureLodBias);
    if (visuTexture) {
        // This may be its first use, or the first one after a stop.
        visuTexture->CreateGPUTexture(0);
    }
    vTextureResource* texture = nullptr;
    if (image) {
        texture = textures ? textures->GetTexture(image, sampling.m_Mipmaps,
                                                  NeedsPowerOfTwo(*image, sampling.m_Desc), nullptr)
                           : nullptr;
    } else if (visuTexture) {
        texture = visuTexture->GetResource().Get();
    }
    if (!texture) {
        return false;
    }
    material.SetParameterTexture("diffuseTexture", texture);
    // The value tells the shader what it samples: 2 for a single row of pixels, 1 for any other
    // texture, including one from the wrapper.
    material.EnableOption("UseTexture", IsRow(image) ? 2 : 1);
    // The manager may be null, but not where it is used here: without a wrapper, the texture found
    // above can only have come from the manager.
    material.SetParameterSampler(
        "diffuseSampler", visuTexture ? visuTexture->GetSampler() : textures->GetSampler(sampling.m_Desc));
    return true;
}

bool HasAlpha(KelPixelImageFormat format) {
    switch (format) {
        case R_8BIT:
        case RGB_8BIT:
        case NO_FORMAT:
        case RGB_S3TC_DXT1:
        case RGB_FLOAT:
        case BGR_8BIT:
        case R_FLOAT:
            return false;
        // A format that is not listed counts as having alpha, so a new one without alpha must be
        // added above.
        default:
            return true;
    }
}

// Translates the host's number into the shader's. Host function 0 becomes 4 if the image has no
// alpha, and 2 if it has or if there is no image; 2 becomes 1, 3 stays 3, and the others, 1 among
// them, become 0.
uint16_t GetTextureFunction(const KelGraphicMaterial& graphicMaterial) {
    switch (graphicMaterial.GetTextureFunction()) {
        case 0: {
            const KelTexturePixelImage* const image = graphicMaterial.GetTextureImage();
            return image && !HasAlpha(image->GetFormat()) ? 4 : 2;
        }
        case 2:
            return 1;
        case 3:
            return 3;
        default:
            return 0;
    }
}

}  // namespace

void SetTextureProjection(const KelGraphicMaterial& graphicMaterial, vMaterial* material) {
    if (!material) {
        return;
    }
    constexpr int kSpecialMapping = 3;
    const int mapping = graphicMaterial.GetMappingFunction();
    // The special mapping is not drawn in a multipipe virtual window; the material then goes
    // without texture.
    if (mapping == kSpecialMapping && vNEWindow::IsMultipipeVirtualWindowActive()) {
        material->DisableOption("UseTexture");
        return;
    }
    // Values outside 1 to 3 fall back to 0, so a mapping of 7 is treated as no projection.
    const auto projection = static_cast<uint16_t>(mapping >= 1 && mapping <= kSpecialMapping ? mapping : 0);
    material->SetParameterInt("u_MaterialTextureProjection", projection);
    material->EnableOption("VolMaterial_TextureProjection", projection);
    // Only projections 1 and 2 read the planes, one for each texture coordinate; for the others
    // they are left unset.
    if (projection == 1 || projection == 2) {
        float plane[4];
        graphicMaterial.GetPlanar(0, plane);
        material->SetParameterFloat4("u_MaterialTextureProjPlaneS", plane);
        graphicMaterial.GetPlanar(1, plane);
        material->SetParameterFloat4("u_MaterialTextureProjPlaneT", plane);
    }
}

void SetFromGraphicMaterial(KelGraphicMaterial* graphicMaterial, const KelRurColorf& color,
                            float opacityFactor, float colorFactor, float textureLodBias,
                            vMaterial* material) {
    constexpr int kNoiseVolume = 5;
    constexpr int kPhysicallyBasedAmbiance = 3;
    if (!graphicMaterial || !material) {
        return;
    }
    // The code below mostly enables options and seldom disables them. Without this, an AlphaTest
    // from an earlier filling would outlive the host's setting.
    material->SetOptions({});
    const vMaterialBuilderParams parameters{color, opacityFactor, colorFactor, textureLodBias};
    // Must come before the Phong part: for a holder the scene material decides, and the host's own
    // colours and texture are not read.
    if (graphicMaterial->GetMatType() == KelGraphicMaterial::eSceneMaterialHolder) {
        SetFromHolder(*graphicMaterial, parameters, *material);
        return;
    }
    if (graphicMaterial->GetMaterialType() == kNoiseVolume &&
        KelRurBaseEnv::IsAmbianceActivated(kPhysicallyBasedAmbiance)) {
        SetClearCoat(parameters, *material);
        return;
    }
    SetPhong(*graphicMaterial, parameters, *material);
    if (graphicMaterial->IsAlphaTestEnabled()) {
        material->EnableOption("AlphaTest", 1);  // in every pass: marks leave out what is cut out, too
    }
    // Texture function and projection mean nothing without a texture, so they are skipped.
    if (!SetTexture(*graphicMaterial, textureLodBias, *material)) {
        material->DisableOption("UseTexture");
        return;
    }
    const uint16_t function = GetTextureFunction(*graphicMaterial);
    material->SetParameterInt("u_MaterialTextureFunction", function);
    material->EnableOption("VolMaterial_TextureFunction", function);
    // Comes after SetTexture, which enables UseTexture: in the other order, the projection's
    // decision to disable it would be overwritten.
    SetTextureProjection(*graphicMaterial, material);
}

}  // namespace vNEMaterialParameters
