/*
 * Keeps the textures, samplers and UV matrices of a physical material in step with its renderer
 * material. A record for each parameter holds an image or a resource name, and a sampling; the
 * setters update both record and renderer, and the restore methods replay the records into the
 * renderer material. UV matrices have no record and live in the renderer alone. The public methods
 * forward to templates shared by the three kinds of parameter, but names, samplings and image
 * updates of roughness are also passed to glossiness.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelUuid.h>
#include <Kiln/vEffect.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vImageConverter.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixKernel/vLog.h>
#include <Spindle/KelString.h>

#include <algorithm>

#include "textures/vNETextureTables.h"
#include "vMaterialMatrix.h"
#include "vMaterialSamplers.h"
#include "vPhysicalMaterial.h"
#include "vTextureResourceManager.h"

namespace {

namespace Names = vPhysicalMaterialNames;
using TexturePtr = ONK::vSmartPtr<vTextureResource>;

constexpr const char* s_MapsSampler = "mapsSampler";
constexpr const char* s_FlakesMap = "flakesMap";

template <class Type>
std::string GetSamplerName(Type type) {
    return std::string(Names::GetName(type)) + "Sampler";
}

template <class Type>
std::string GetUvTransformName(Type type) {
    return std::string(Names::GetName(type)) + "UvTransform";
}

// Calls the function for each value from 0 up to the count of all three enumerations. The values
// have different types, so the function must be a generic lambda; the empty enumerators passed to
// visit only select the type.
template <class Function>
void ForEachParameter(Function function) {
    const auto visit = [&]<class Type>(Type) {
        for (size_t i = 0; i < Names::kCount<Type>; ++i) {
            function(static_cast<Type>(i));
        }
    };
    visit(VPM::ParameterFloat::Type{});
    visit(VPM::ParameterFloat3::Type{});
    visit(VPM::ParameterMap::Type{});
}

// The texture that all images with these pixels share. Null when it can't be made.
TexturePtr FindTexture(const KelPixelImage& image) {
    // Stays null when the hardware takes textures of any size, and then the image itself is looked
    // up. A failed conversion gives no texture at all, as the original size couldn't be used.
    KelReference<KelPixelImage> powerOfTwo;
    const auto* const capabilities = vCapabilitiesManager::GetInstance();
    if (capabilities && !capabilities->IsFeatureSupported(vCapabilitiesManager::eNonPowerOfTwoTextures) &&
        FAILED(vImageConverter::CreatePOTImage(powerOfTwo, image, vNETextureTables::kPOTTolerance))) {
        return {};
    }
    // Takes a reference at once, since the manager returns a plain pointer. A converted image ends
    // with this function, so the manager's entry for it may go at the next purge, while this
    // reference keeps the texture.
    TexturePtr texture;
    if (auto* const textures = vTextureResourceManager::GetInstance()) {
        texture = textures->GetTexture(powerOfTwo ? powerOfTwo.Get() : &image);
    }
    if (!texture) {
        ONK::LogDefault(5, "Failed to generate the texture");
    }
    return texture;
}

HRESULT BindTexture(vMaterial& material, const char* parameter, vTextureResource& texture) {
    // A new name for each use, also of a texture that others show already.
    KelString name;
    UUID_to_chaine(KelUuid(), name);
    texture.SetResourceName(name.c_str());
    return material.SetParameterTexture(parameter, &texture);
}

// False when a value is none of the renderer's.
bool Convert(const VPM::SamplingDesc& from, vSampler::Desc& to) {
    const KelRurColorf& border = from.BorderColor;
    to.BorderColor = {border.m_Red, border.m_Green, border.m_Blue, border.m_Alpha};
    // Stops at the first unknown mode, so the target may be half filled when the result is false.
    // Callers must then drop it, as both do here.
    return vMaterialSamplers::ConvertWrapping(from.TexCoordUWrap, to.WrapU) &&
           vMaterialSamplers::ConvertWrapping(from.TexCoordVWrap, to.WrapV) &&
           vMaterialSamplers::ConvertFiltering(from.MagFilter, to.MagFilter) &&
           vMaterialSamplers::ConvertFiltering(from.MinFilter, to.MinFilter) &&
           vMaterialSamplers::ConvertFiltering(from.MipFilter, to.MipFilter);
}

// Plain casts, which never fail, even for a number that is no known mode; whoever needs to be sure
// converts the result back. The order must be that of the members of SamplingDesc: the minifying
// filter comes first.
VPM::SamplingDesc Convert(const vSampler::Desc& from) {
    return {static_cast<VPM::Filter::Type>(from.MinFilter),
            static_cast<VPM::Filter::Type>(from.MagFilter),
            static_cast<VPM::Filter::Type>(from.MipFilter),
            static_cast<VPM::Wrapping::Mode>(from.WrapU),
            static_cast<VPM::Wrapping::Mode>(from.WrapV),
            {from.BorderColor[0], from.BorderColor[1], from.BorderColor[2], from.BorderColor[3]}};
}

}  // namespace

// --- Images

template <class Type>
HRESULT vPhysicalMaterial::_ApplyImage(Type type, const KelPixelImage& image) {
    // Only the renderer side is handled here; the record is left to the caller. E_INVALIDARG means
    // that the parameter takes no texture, E_FAIL that there is no renderer material or no texture
    // could be made.
    if (!Names::IsTextured(type)) {
        return E_INVALIDARG;
    }
    const TexturePtr texture = m_Material ? FindTexture(image) : TexturePtr();
    if (!texture) {
        return E_FAIL;
    }
    const HRESULT result = BindTexture(*m_Material, Names::GetName(type), *texture);
    // Goes out even when the binding failed.
    _Notify();
    return result;
}

template <class Type>
HRESULT vPhysicalMaterial::_SetImage(Type type, KelPixelImage* image) {
    // Null doesn't remove an image; an empty resource name does that.
    if (!image) {
        return E_FAIL;
    }
    // The same image again does no work, even if its pixels have changed since. For that there are
    // the update methods.
    if (image == _GetImage(type)) {
        return S_OK;
    }
    // The renderer comes first and the record after it, so a failure leaves the former image or
    // name recorded.
    if (const HRESULT result = _ApplyImage(type, *image); FAILED(result)) {
        return result;
    }
    // Needs no test for null, because _ApplyImage has refused parameters without a texture.
    Texture& texture = *_GetTexture(type);
    // Image and name exclude each other: setting one clears the other.
    texture.m_Name.clear();
    texture.m_Image = KelReference<KelPixelImage>(image);
    return S_OK;
}

template <class Type>
HRESULT vPhysicalMaterial::_UpdateImage(Type type) {
    // Binds the recorded image again after its pixels were changed. The manager looks textures up
    // by their pixels, so new pixels lead to another texture. Fails when the parameter has a name
    // or nothing.
    const KelPixelImage* const image = _GetImage(type);
    return image ? _ApplyImage(type, *image) : E_FAIL;
}

template <class Type>
KelPixelImage* vPhysicalMaterial::_GetImage(Type type) const {
    const Texture* const texture = _GetTexture(type);
    return texture ? texture->m_Image.Get() : nullptr;
}

HRESULT vPhysicalMaterial::SetMapTexture(VPM::ParameterMap::Type type, KelPixelImage* image) {
    return _SetImage(type, image);
}
HRESULT vPhysicalMaterial::SetFloat3Texture(VPM::ParameterFloat3::Type type, KelPixelImage* image) {
    return _SetImage(type, image);
}
// The one operation on roughness that leaves glossiness alone; the update of the image doesn't.
HRESULT vPhysicalMaterial::SetFloatTexture(VPM::ParameterFloat::Type type, KelPixelImage* image) {
    return _SetImage(type, image);
}

// The image getters return null for a texture given by name just as for none at all.
KelPixelImage* vPhysicalMaterial::GetMapTexture(VPM::ParameterMap::Type type) {
    return _GetImage(type);
}
const KelPixelImage* vPhysicalMaterial::GetMapTexture(VPM::ParameterMap::Type type) const {
    return _GetImage(type);
}
KelPixelImage* vPhysicalMaterial::GetFloat3Texture(VPM::ParameterFloat3::Type type) {
    return _GetImage(type);
}
const KelPixelImage* vPhysicalMaterial::GetFloat3Texture(VPM::ParameterFloat3::Type type) const {
    return _GetImage(type);
}
KelPixelImage* vPhysicalMaterial::GetFloatTexture(VPM::ParameterFloat::Type type) {
    return _GetImage(type);
}
const KelPixelImage* vPhysicalMaterial::GetFloatTexture(VPM::ParameterFloat::Type type) const {
    return _GetImage(type);
}

bool vPhysicalMaterial::HasMapTexture(VPM::ParameterMap::Type type) {
    return _GetImage(type) != nullptr;
}
bool vPhysicalMaterial::HasFloat3Texture(VPM::ParameterFloat3::Type type) {
    return _GetImage(type) != nullptr;
}
bool vPhysicalMaterial::HasFloatTexture(VPM::ParameterFloat::Type type) {
    return _GetImage(type) != nullptr;
}

HRESULT vPhysicalMaterial::UpdateMapTexture(VPM::ParameterMap::Type type) {
    return _UpdateImage(type);
}
HRESULT vPhysicalMaterial::UpdateFloat3Texture(VPM::ParameterFloat3::Type type) {
    return _UpdateImage(type);
}
HRESULT vPhysicalMaterial::UpdateFloatTexture(VPM::ParameterFloat::Type type) {
    // Glossiness may hold no image, since SetFloatTexture doesn't give it one. That call then
    // fails, so its result is ignored and the one for roughness is returned.
    if (type == VPM::ParameterFloat::roughness) {
        UpdateFloatTexture(VPM::ParameterFloat::glossiness);
    }
    return _UpdateImage(type);
}

// --- Resource names

// Keeps the name also when it can't be bound now: the next renderer material gets it.
template <class Type>
HRESULT vPhysicalMaterial::_SetTextureName(Type type, const char* name) {
    Texture* const texture = _GetTexture(type);
    if (!texture) {
        return E_FAIL;
    }
    // The image has to go, because _RestoreTextures would prefer it to the name.
    texture->m_Image = {};
    texture->m_Name = name ? name : "";
    if (!m_Material || !Names::IsTextured(type)) {
        return E_FAIL;
    }
    // An empty or null name clears the record only; the renderer isn't called and no notification
    // goes out.
    if (texture->m_Name.empty()) {
        return S_OK;
    }
    const HRESULT result =
        m_Material->SetParameterTextureFromResourceName(Names::GetName(type), texture->m_Name.c_str());
    _Notify();
    return result;
}

template <class Type>
HRESULT vPhysicalMaterial::_GetTextureName(Type type, KelString& name) const {
    const Texture* const texture = _GetTexture(type);
    // With an image the name is left untouched and the call fails, which is how the writer learns
    // that the texture can't be expressed. A parameter without any texture succeeds with an empty
    // name.
    if (!texture || texture->m_Image) {
        return E_FAIL;
    }
    name = texture->m_Name;
    return S_OK;
}

HRESULT vPhysicalMaterial::SetMapTextureName(VPM::ParameterMap::Type type, const char* name) {
    return _SetTextureName(type, name);
}
HRESULT vPhysicalMaterial::SetFloat3TextureName(VPM::ParameterFloat3::Type type, const char* name) {
    return _SetTextureName(type, name);
}
HRESULT vPhysicalMaterial::SetFloatTextureName(VPM::ParameterFloat::Type type, const char* name) {
    // Tested before anything is recorded, so without a renderer material the name is refused here
    // instead of being kept for later.
    if (!m_Material || !Names::IsTextured(type)) {
        return E_FAIL;
    }
    // Calls itself just once, as glossiness doesn't enter this branch. Glossiness gets the name
    // into its own record, and its result is ignored.
    if (type == VPM::ParameterFloat::roughness) {
        SetFloatTextureName(VPM::ParameterFloat::glossiness, name);
        _MirrorRoughnessCoefficients();
    }
    // Other than the kinds above, a name that the renderer refuses isn't kept.
    if (name && *name) {
        const HRESULT result = m_Material->SetParameterTextureFromResourceName(Names::GetName(type), name);
        _Notify();
        if (FAILED(result)) {
            return result;
        }
    }
    // Also reached with a null or empty name, which skips the renderer and clears the record.
    Texture& texture = *_GetTexture(type);
    texture.m_Image = {};
    texture.m_Name = name ? name : "";
    return S_OK;
}

HRESULT vPhysicalMaterial::GetMapTextureName(VPM::ParameterMap::Type type, KelString& name) {
    return _GetTextureName(type, name);
}
HRESULT vPhysicalMaterial::GetFloat3TextureName(VPM::ParameterFloat3::Type type, KelString& name) {
    return _GetTextureName(type, name);
}
HRESULT vPhysicalMaterial::GetFloatTextureName(VPM::ParameterFloat::Type type, KelString& name) {
    return _GetTextureName(type, name);
}

HRESULT vPhysicalMaterial::SetFlakesTexture(const char* name) {
    if (!m_Material) {
        return E_FAIL;
    }
    // An empty name counts as success but changes nothing: the recorded name stays.
    if (!name || !*name) {
        return S_OK;
    }
    if (FAILED(m_Material->SetParameterTextureFromResourceName(s_FlakesMap, name))) {
        return E_FAIL;
    }
    // Recorded only after the renderer has accepted it; _RestoreTextures binds it again in a new
    // renderer material.
    m_FlakesTexture = name;
    _Notify();
    return S_OK;
}

// --- Sampling

HRESULT vPhysicalMaterial::_StoreSampling(Sampling& record, const VPM::SamplingDesc& sampling,
                                          const char* parameter) {
    // Starts from the defaults, so that settings which SamplingDesc doesn't have are defined, too.
    // An unknown mode ends the call before record or renderer change.
    vSampler::Desc desc = vMaterialSamplers::MakeDefault();
    if (!Convert(sampling, desc)) {
        return E_INVALIDARG;
    }
    _RenewSamplers();  // the new one would hide that the others have ended
    // The true marks a sampling chosen by the host, which _RestoreSamplers has to bind again. It
    // is recorded before the binding and so survives a failure of it.
    record = {sampling, desc, true};
    return _BindSampler(parameter, desc);
}

// The caller must make sure that there is a renderer material.
HRESULT vPhysicalMaterial::_BindSampler(const char* parameter, const vSampler::Desc& desc) {
    auto* const textures = vNETextureManager::GetInstance();
    if (!textures) {
        return E_FAIL;
    }
    // Remembered as the sample that _RenewSamplers asks about on behalf of all the others.
    m_LastSampler = textures->GetSampler(desc);
    return m_Material->SetParameterSampler(parameter, m_LastSampler);
}

template <class Type>
HRESULT vPhysicalMaterial::_SetSampling(Type type, const VPM::SamplingDesc& sampling) {
    Texture* const texture = _GetTexture(type);
    if (!texture || !m_Material) {
        return E_FAIL;
    }
    // S_FALSE still passes SUCCEEDED. The comparison is with the record, which may come from the
    // effect's declaration; such a record then isn't marked as the host's.
    if (sampling == texture->m_Sampling) {
        return S_FALSE;
    }
    return _StoreSampling(texture->m_Sampling, sampling, GetSamplerName(type).c_str());
}

template <class Type>
HRESULT vPhysicalMaterial::_GetSampling(Type type, VPM::SamplingDesc& sampling) const {
    const Texture* const texture = _GetTexture(type);
    // The value comes from the record, but without a renderer material the call fails all the
    // same, so a material written in that state counts as incomplete.
    if (!texture || !m_Material) {
        return E_FAIL;
    }
    sampling = texture->m_Sampling;
    return S_OK;
}

HRESULT vPhysicalMaterial::SetMapSampling(VPM::ParameterMap::Type type, const VPM::SamplingDesc& sampling) {
    return _SetSampling(type, sampling);
}
HRESULT vPhysicalMaterial::SetFloat3Sampling(VPM::ParameterFloat3::Type type,
                                             const VPM::SamplingDesc& sampling) {
    return _SetSampling(type, sampling);
}
HRESULT vPhysicalMaterial::SetFloatSampling(VPM::ParameterFloat::Type type,
                                            const VPM::SamplingDesc& sampling) {
    // Glossiness follows roughness; only the result for roughness is returned.
    if (type == VPM::ParameterFloat::roughness) {
        SetFloatSampling(VPM::ParameterFloat::glossiness, sampling);
    }
    return _SetSampling(type, sampling);
}

HRESULT vPhysicalMaterial::GetMapSampling(VPM::ParameterMap::Type type, VPM::SamplingDesc& sampling) {
    return _GetSampling(type, sampling);
}
HRESULT vPhysicalMaterial::GetFloat3Sampling(VPM::ParameterFloat3::Type type, VPM::SamplingDesc& sampling) {
    return _GetSampling(type, sampling);
}
HRESULT vPhysicalMaterial::GetFloatSampling(VPM::ParameterFloat::Type type, VPM::SamplingDesc& sampling) {
    return _GetSampling(type, sampling);
}

HRESULT vPhysicalMaterial::SetMapsSampling(const VPM::SamplingDesc& sampling) {
    // Unlike the samplings of single parameters, an equal one is stored and bound again and
    // becomes the host's.
    return m_Material ? _StoreSampling(m_MapsSampling, sampling, s_MapsSampler) : E_FAIL;
}
const VPM::SamplingDesc* vPhysicalMaterial::GetMapsSampling() {
    // Never null, and valid as long as the material lives.
    return &m_MapsSampling;
}

// --- UV transforms

template <class Type>
HRESULT vPhysicalMaterial::_SetUvTransform(Type type, const Kel3x3Matrix& matrix) {
    // Asks for a known parameter, not for a textured one, so the renderer decides whether such a
    // matrix exists. Nothing is recorded: vPhysicalMaterialValues carries the renderer's numbers
    // over to the next material.
    if (!m_Material || !Names::IsKnown(type)) {
        return E_FAIL;
    }
    _Notify();
    return m_Material->SetParameterMatrix(GetUvTransformName(type).c_str(),
                                          vMaterialMatrix::FromUvTransform(matrix).data());
}

template <class Type>
HRESULT vPhysicalMaterial::_GetUvTransform(Type type, Kel3x3Matrix& matrix) const {
    vMaterialMatrix::Values values;
    // The matrix is only assigned on success; on failure the caller's value stays.
    if (!m_Material || !Names::IsKnown(type) ||
        FAILED(m_Material->GetParameterMatrix(GetUvTransformName(type).c_str(), values.data()))) {
        return E_FAIL;
    }
    matrix = vMaterialMatrix::ToUvTransform(values);
    return S_OK;
}

HRESULT vPhysicalMaterial::SetMapUvTransform(VPM::ParameterMap::Type type, const Kel3x3Matrix& matrix) {
    return _SetUvTransform(type, matrix);
}
HRESULT vPhysicalMaterial::SetFloat3UvTransform(VPM::ParameterFloat3::Type type, const Kel3x3Matrix& matrix) {
    return _SetUvTransform(type, matrix);
}
HRESULT vPhysicalMaterial::SetFloatUvTransform(VPM::ParameterFloat::Type type, const Kel3x3Matrix& matrix) {
    return _SetUvTransform(type, matrix);
}
HRESULT vPhysicalMaterial::GetMapUvTransform(VPM::ParameterMap::Type type, Kel3x3Matrix& matrix) {
    return _GetUvTransform(type, matrix);
}
HRESULT vPhysicalMaterial::GetFloat3UvTransform(VPM::ParameterFloat3::Type type, Kel3x3Matrix& matrix) {
    return _GetUvTransform(type, matrix);
}
HRESULT vPhysicalMaterial::GetFloatUvTransform(VPM::ParameterFloat::Type type, Kel3x3Matrix& matrix) {
    return _GetUvTransform(type, matrix);
}

// --- New renderer materials

void vPhysicalMaterial::_TakeDeclaredSamplings() {
    // Needs a renderer material. Samplers are matched by name, and a parameter whose sampler the
    // effect doesn't declare keeps its record.
    const std::vector<vEffect::Sampler>& declared = m_Material->GetEffect()->GetSamplers();
    const auto take = [&](Sampling& record, const std::string& name) {
        const auto sampler = std::ranges::find(declared, name, &vEffect::Sampler::m_Name);
        if (sampler == declared.end()) {
            return;
        }
        // A declaration with unknown modes is as good as none.
        const VPM::SamplingDesc sampling = Convert(sampler->m_Desc);
        // The conversion to the material's modes was a mere cast, so converting back is the actual
        // test. Only its result counts.
        if (vSampler::Desc ignored; Convert(sampling, ignored)) {
            // Keeps the declared description itself, with any settings that SamplingDesc has no
            // place for, and without the mark of the host that _StoreSampling sets.
            record = {sampling, sampler->m_Desc};
        }
    };
    // Relies on _GetTexture returning a record for every value below the count.
    ForEachParameter([&](auto type) { take(_GetTexture(type)->m_Sampling, GetSamplerName(type)); });
    take(m_MapsSampling, s_MapsSampler);
}

// Needs a renderer material. Results are ignored, so one texture that can't be bound doesn't keep
// the others from being restored, and its record stays for the next attempt.
void vPhysicalMaterial::_RestoreTextures() {
    const auto restoreName = [this](const char* parameter, const std::string& name) {
        if (!name.empty()) {
            m_Material->SetParameterTextureFromResourceName(parameter, name.c_str());
        }
    };
    ForEachParameter([&](auto type) {
        const Texture& texture = *_GetTexture(type);
        // An image is looked up again by its present pixels, so changes made since the last update
        // show from here on.
        if (!texture.m_Image) {
            restoreName(Names::GetName(type), texture.m_Name);
        } else if (const TexturePtr resource = FindTexture(*texture.m_Image)) {
            BindTexture(*m_Material, Names::GetName(type), *resource);
        }
    });
    restoreName(s_FlakesMap, m_FlakesTexture);
    _RestoreSamplers();
}

void vPhysicalMaterial::_RestoreSamplers() {
    const auto restore = [this](const Sampling& record, const std::string& name) {
        // Samplings taken from the effect are skipped, as the effect declares them itself.
        if (record.m_IsFromHost) {
            _BindSampler(name.c_str(), record.m_Desc);
        }
    };
    ForEachParameter([&](auto type) { restore(_GetTexture(type)->m_Sampling, GetSamplerName(type)); });
    restore(m_MapsSampling, s_MapsSampler);
}

void vPhysicalMaterial::_RenewSamplers() {
    // All samplers end together.
    if (m_Material && m_LastSampler && vGraphicsCore::GetSamplerDesc(m_LastSampler) == nullptr) {
        // Binding them also replaces m_LastSampler, so the next call doesn't have to repeat this.
        _RestoreSamplers();
    }
}
