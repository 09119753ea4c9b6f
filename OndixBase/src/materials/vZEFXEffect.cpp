/*
 * Presents an effect and its material to the host as a shader whose parameters are addressed by
 * index. setFileName leads to Generate, which loads the effect, creates the material and lists the
 * declared parameters; after that the getters and setters turn an index into a name and pass the
 * value on to the material. Index 0 is set apart for the technique. Until Generate has succeeded
 * there is no material, and reading or setting values fails. Saving to and loading from a shader
 * abstraction go through the same getters and setters.
 */
#include <Arbor/KelPixelImageManager.h>
#include <Arbor/KelShaderAbstraction.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelVizBaseCodeExtension.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vResourceLoaders.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vZEFXEffect.h>
#include <OndixKernel/vLog.h>
#include <Spindle/KelUnicodeString.h>
#include <Windows/HResult.h>

#include <algorithm>
#include <new>
#include <string_view>

#include "textures/vNEProceduralTexture.h"
#include "textures/vNETexture.h"

// The effect inside a shader abstraction.
class vZEFXStreamedEffect : public KelStreamShaderEffect {};

namespace {

// In the order in which an effect is asked for them.
constexpr std::string_view s_BaseEffects[] = {"GASLook0", "BaseShaded", "TaviPBR", "XRiteCarPaint2"};
constexpr std::string_view s_InheritancePrefix = "PZEFX1Inherit_";

// Up to and including the last separator of either kind.
std::string GetFolder(std::string_view path) {
    // Without a separator find_last_of gives npos, and npos + 1 wraps to 0, so the folder is
    // empty.
    return std::string(path.substr(0, path.find_last_of("\\/") + 1));
}

// Cuts the folder first, so that a dot in a folder name can't pass for the extension. Only the
// last extension goes: "fx/a.b.c" gives "a.b".
std::string GetBaseName(std::string_view path) {
    const std::string_view file = path.substr(path.find_last_of("\\/") + 1);
    return std::string(file.substr(0, file.rfind('.')));
}

KelShaderParameterType ToHostType(vEffectParameter::Type type) {
    // Indexed by the number of the effect's type, so the entries must stay in the order of that
    // enumeration: 5 gives Color, 8 gives String. Numbers past the end give None.
    constexpr KelShaderParameterType types[] = {
        KelShaderParameterType::Float,       KelShaderParameterType::Float,  KelShaderParameterType::Float,
        KelShaderParameterType::Float2,      KelShaderParameterType::Float3, KelShaderParameterType::Color,
        KelShaderParameterType::EffectKind6, KelShaderParameterType::None,   KelShaderParameterType::String};
    return type < std::size(types) ? types[type] : KelShaderParameterType::None;
}

// What a document calls anything else counts as a float.
KelShaderParameterType ToValueType(KelShaderParameterType type) {
    switch (type) {
        case KelShaderParameterType::Color:
        case KelShaderParameterType::String:
        case KelShaderParameterType::Float2:
        case KelShaderParameterType::Float3:
            return type;
        default:
            return KelShaderParameterType::Float;
    }
}

}  // namespace

// The one entry made here holds index 0 for the technique; what an effect declares is appended
// behind it.
vZEFXEffect::vZEFXEffect() : m_Parameters{{"Technique"}} {}

// The parameter list isn't copied but built again by Generate from the same file name. Since
// not-found counts as reported already, a copy of an effect that can't be found doesn't log it a
// second time.
vZEFXEffect::vZEFXEffect(const vZEFXEffect& other)
    : KelIShader(other),
      m_Parameters{{"Technique"}},
      m_FileName(other.m_FileName),
      m_PathName(other.m_PathName),
      m_Transparent(other.m_Transparent),
      m_NotFoundReported(true) {
    // Creates a material of the copy's own, which then gets the other's values. If either side has
    // none, the copy stays with what Generate left.
    vZEFXEffect::Generate();
    if (m_Material && other.m_Material) {
        m_Material->CloneFrom(other.m_Material.Get());
    }
}

vZEFXEffect::~vZEFXEffect() = default;

// The implementation number is what justifies the static_cast, so it has to be tested before it;
// shaders of another kind, or not generated yet, give null.
ONK::vSmartPtr<vMaterial> vZEFXEffect::GetvMaterial(KelIShader* shader) {
    constexpr int kEngineShader = 3;
    return shader && shader->GetImplementation() == kEngineShader && shader->Generated()
               ? static_cast<vZEFXEffect*>(shader)->GetvMaterial()
               : nullptr;
}

KelIShader* vZEFXEffect::Copy() {
    return new (std::nothrow) vZEFXEffect(*this);
}

int vZEFXEffect::setFileName(const char* name) {
    // The argument may point into m_FileName, so it isn't read again after this assignment.
    m_FileName = name;
    if (m_FileName.empty()) {
        // An empty name isn't an error: it clears the folder and reports success without loading
        // anything.
        m_PathName = {};
        return 1;
    }
    // Whoever tries again may hand over our own name, which is gone by now.
    const std::string folder = GetFolder(m_FileName.c_str());
    // A bare name leaves m_PathName as it was; Generate fills it from the place where the effect
    // was found if it is still empty.
    if (!folder.empty()) {
        m_PathName = folder;
        if (auto* resources = vResourceManager::GetInstance()) {
            // The folder decides the format, not the extension: one that contains "pzefx1" in
            // lower case is registered for PZEFX_1, others for PZEFX_0. This has to come before
            // Generate, which asks for the effect by its base name alone.
            const bool isSecondFormat =
                folder.find("pzefx1") != std::string::npos && resources->IsTypeRegistered("PZEFX_1");
            const char* type = isSecondFormat ? "PZEFX_1" : "PZEFX_0";
            if (resources->IsTypeRegistered(type)) {
                resources->RegisterPath(type, folder.c_str());
            }
        }
    }
    return Generate() ? 1 : 0;
}

bool vZEFXEffect::Generate() {
    // Once generated, the object keeps its effect and material; a later setFileName changes the
    // names but loads nothing.
    if (m_Generated) {
        return true;
    }
    KelMutexUniqueLock lock(s_MutexForCreateZEFX0Effect);
    // The mutex is taken only when the host works with several threads. The lock object lives
    // until the function returns, so it covers loading and creating alike.
    if (KelVizBaseCodeExtension::GetCodeExtensionUseMultiPro()) {
        lock.Lock();
    }
    const auto* resources = vResourceManager::GetInstance();
    // Both formats must be registered, as the load below asks for either. Failing here logs
    // nothing and leaves m_NotFoundReported alone, so a later call can still succeed or report.
    if (resources == nullptr || !resources->IsTypeRegistered("PZEFX_0") ||
        !resources->IsTypeRegistered("PZEFX_1")) {
        return false;
    }
    const std::string name = GetBaseName(m_FileName.c_str());
    if (name.empty()) {
        return false;
    }
    const ONK::vSmartPtr<vEffect> effect =
        vZEFXLoader::LoadEffect(vZEFXLoader::ePZEFX0 | vZEFXLoader::ePZEFX1, name.c_str(), true);
    if (!effect) {
        // Logged once per object, since callers may try again as often as they like.
        if (!m_NotFoundReported) {
            ONK::LogDefault(4, "PZEFX effect not found: %s", name.c_str());
            m_NotFoundReported = true;
        }
        return false;
    }
    if (m_PathName.empty()) {
        m_PathName = GetFolder(effect->GetResourcePath());
    }
    m_Material = vMaterial::CreateInstance(effect.Get());
    if (!m_Material) {
        return false;
    }
    _AddDeclaredParameters(*effect);
    m_Transparent = effect->IsTransparent();
    // Set last, so that an attempt that failed at an earlier step can be repeated in full.
    m_Generated = true;
    return true;
}

// The order here fixes the indices the host sees: first the variables of the material's constant
// buffers, then the textures.
void vZEFXEffect::_AddDeclaredParameters(const vEffect& effect) {
    for (const std::string& name : effect.GetConstantBufferNames()) {
        const ONK::vSmartPtr<vResource> resource =
            vResourceManager::GetInstance()->Get("ConstantBuffer", name.c_str());
        const auto* buffer = dynamic_cast<const vConstantBufferDesc*>(resource.Get());
        // The cast also gives null for a resource that wasn't found or is of another kind. Buffers
        // that don't belong to the material are left out, as their values aren't the user's to
        // set.
        if (buffer == nullptr || !buffer->IsMaterialConstBuffer()) {
            continue;
        }
        for (const vConstantBufferDesc::Variable& variable : buffer->GetVariables()) {
            if (variable.m_Type != vEffectParameter::eHidden) {
                AddParameter(variable.m_Name, ToHostType(variable.m_Type),
                             {variable.m_Minimum, variable.m_Maximum, variable.m_Step});
            }
        }
    }
    for (const std::string& name : effect.GetTextureNames()) {
        // Textures count as strings because the host reads and sets them by name.
        AddParameter(name, KelShaderParameterType::String);
    }
}

// A name that is known keeps its type and place.
void vZEFXEffect::AddParameter(const std::string& name, KelShaderParameterType type,
                               const std::array<float, 3>& range) {
    // New entries go to the end, so indices handed out before keep their meaning.
    if (getParameter(name.c_str()) < 0) {
        m_Parameters.push_back({name, type, range});
    }
}

bool vZEFXEffect::IsAlphaTestEnabled() {
    return m_Material && m_Material->GetEffect()->IsAlphaTest();
}

// Null is treated like an empty name. The answer is the first match, or -1.
int vZEFXEffect::getParameter(const char* name) {
    const std::string_view wanted = name != nullptr ? name : "";
    const auto found = std::find_if(m_Parameters.begin(), m_Parameters.end(),
                                    [&](const Parameter& parameter) { return parameter.m_Name == wanted; });
    return found != m_Parameters.end() ? static_cast<int>(found - m_Parameters.begin()) : -1;
}

KelShaderParameterType vZEFXEffect::getParameterType(int index) {
    // getParameterName checks the range, so the list is indexed only when it has answered.
    return getParameterName(index) != nullptr ? m_Parameters[index].m_Type : KelShaderParameterType::None;
}

// The text belongs to the list entry; don't hold on to the pointer while parameters may be added.
const char* vZEFXEffect::getParameterName(int index) {
    return index >= 0 && index < getNumParameters() ? m_Parameters[index].m_Name.c_str() : nullptr;
}

int vZEFXEffect::getParameterFloatMinMaxStep(int index, float& minimum, float& maximum, float& step,
                                             const char*, const char*) {
    // Leaves out index 0 as well, for the technique has no range. On 0 the three outputs stay
    // untouched.
    if (index <= 0 || index >= getNumParameters()) {
        return 0;
    }
    const std::array<float, 3>& range = m_Parameters[index].m_Range;
    minimum = range[0];
    maximum = range[1];
    step = range[2];
    return 1;
}

// The gate for the value functions: a name comes back only if there is a material and the index is
// that of a real parameter, not the technique. Callers may therefore use m_Material without
// another check once they have a name.
const char* vZEFXEffect::_GetValueName(int index) {
    return m_Material && index > 0 ? getParameterName(index) : nullptr;
}

int vZEFXEffect::getParameterFloat(int index, float& value) {
    // For the technique the return value is its index too, so a return of 0 with a material
    // present means technique 0, and value is set to 0 as well.
    if (index == 0 && m_Material) {
        const uint32_t technique = m_Material->GetTechniqueIndex();
        value = static_cast<float>(technique);
        return static_cast<int>(technique);
    }
    const char* name = _GetValueName(index);
    return name != nullptr && SUCCEEDED(m_Material->GetParameterFloat(name, value));
}

int vZEFXEffect::setParameterFloat(int index, float value) {
    if (index == 0) {
        // Technique 0 can't be chosen by number. A value that is no number fails every comparison.
        if (!(value >= 1.0f && value < static_cast<float>(std::max(GetNumberOfTechniques(), 0)))) {
            return 0;
        }
        // The check above leaves only numbers that fit, and the fraction is cut off: with three
        // techniques 2.7 picks technique 2, while 3.0 was refused. It also proves that there is a
        // material, because without one the count is -1, which is raised to 0 and lets no value
        // pass.
        const auto technique = static_cast<uint32_t>(value);
        return SUCCEEDED(m_Material->SetTechnique(m_Material->GetEffect()->GetTechniqueName(technique)));
    }
    const char* name = _GetValueName(index);
    return name != nullptr && SUCCEEDED(m_Material->SetParameterFloat(name, value));
}

int vZEFXEffect::getParameterFloat2(int index, float& x, float& y) {
    const char* name = _GetValueName(index);
    if (name == nullptr) {
        return 0;
    }
    // Cleared first, so that a failed read doesn't leave the caller's old values in place.
    x = y = 0.0f;
    return SUCCEEDED(m_Material->GetParameterFloat2(name, x, y));
}

int vZEFXEffect::setParameterFloat2(int index, float x, float y) {
    const char* name = _GetValueName(index);
    return name != nullptr && SUCCEEDED(m_Material->SetParameterFloat2(name, x, y));
}

int vZEFXEffect::getParameterFloat3(int index, float& x, float& y, float& z) {
    const char* name = _GetValueName(index);
    if (name == nullptr) {
        return 0;
    }
    x = y = z = 0.0f;
    return SUCCEEDED(m_Material->GetParameterFloat3(name, x, y, z));
}

int vZEFXEffect::setParameterFloat3(int index, float x, float y, float z) {
    const char* name = _GetValueName(index);
    return name != nullptr && SUCCEEDED(m_Material->SetParameterFloat3(name, x, y, z));
}

int vZEFXEffect::getParameterColor(int index, float& red, float& green, float& blue, float& alpha) {
    const char* name = _GetValueName(index);
    return name != nullptr && SUCCEEDED(m_Material->GetParameterFloat4(name, red, green, blue, alpha));
}

int vZEFXEffect::setParameterColor(int index, float red, float green, float blue, float alpha) {
    const char* name = _GetValueName(index);
    return name != nullptr && SUCCEEDED(m_Material->SetParameterFloat4(name, red, green, blue, alpha));
}

int vZEFXEffect::getParameterMatrix(int index, float matrix[16]) {
    const char* name = _GetValueName(index);
    return name != nullptr && matrix != nullptr && SUCCEEDED(m_Material->GetParameterMatrix(name, matrix));
}

int vZEFXEffect::setParameterMatrix(int index, const float matrix[16]) {
    const char* name = _GetValueName(index);
    if (name == nullptr || matrix == nullptr) {
        return 0;
    }
    // The material's answer isn't passed on: 1 means only that the index and the pointer were
    // usable.
    m_Material->SetParameterMatrix(name, matrix);
    return 1;
}

int vZEFXEffect::getParameterString(int index, KelString& text) {
    if (index == 0 && m_Material) {
        // The technique is given by name here, while getParameterFloat gives its number.
        text = m_Material->GetTechniqueName();
        return 1;
    }
    const char* name = _GetValueName(index);
    vTextureResource* texture = nullptr;
    // No texture bound counts as failure, just like a read that failed.
    if (name == nullptr || FAILED(m_Material->GetParameterTexture(name, texture)) || texture == nullptr) {
        return 0;
    }
    const std::string& declared = texture->GetDeclaredName();
    // The name under which the texture was declared goes before the resource's own. If both are
    // empty the text stays unchanged, but the answer is still 1, because a texture is bound.
    const std::string& textureName = !declared.empty() ? declared : texture->GetResourceName();
    if (!textureName.empty()) {
        text = textureName;
    }
    return 1;
}

int vZEFXEffect::setParameterString(int index, const char* text, int /*option*/) {
    if (text == nullptr || !m_Material) {
        return 0;
    }
    if (index == 0) {
        // An unknown technique name isn't reported; the answer is 1 either way.
        m_Material->SetTechnique(text);
        return 1;
    }
    const char* name = _GetValueName(index);
    if (name == nullptr) {
        return 0;
    }
    // An ordinary name is left to the material to resolve. A procedural one stands for an image
    // that the host holds in memory, looked for first in the list of texture images and then with
    // the image manager. If neither knows it, the parameter keeps its texture and the answer is
    // still 1.
    if (!vNEIsProceduralName(text)) {
        m_Material->SetParameterTextureFromResourceName(name, text);
    } else if (const auto image =
                   KelReference<KelTexturePixelImage>::Adopt(KelTexturePixelImage::GetImageFromList(text))) {
        _SetTexture(index, image.Get(), text);
    } else if (const auto visuImage =
                   KelReference<KelRurImage>::Adopt(KelPixelImageManager::GetInstance()->GetRurImage(text))) {
        SetParameterTexture(index, visuImage->GetTexture());
    }
    return 1;
}

// The caller must have made sure that there is a material and that the index is valid. If no
// texture can be made of the image, the old one stays bound.
void vZEFXEffect::_SetTexture(int index, const KelPixelImage* image, const char* name) {
    const ONK::vSmartPtr<vTextureResource> texture = vNECreateProceduralTexture(image, name);
    if (texture) {
        m_Material->SetParameterTexture(getParameterName(index), texture.Get());
    }
}

int vZEFXEffect::SetParameterTexture(int index, IRurTexturePtr texture) {
    const char* name = _GetValueName(index);
    if (name == nullptr || !texture) {
        return 0;
    }
    // Only ever switched on here: binding an ordinary texture afterwards doesn't clear it.
    m_ContainsSparseTexture |= texture->IsSparse();
    return SUCCEEDED(m_Material->SetParameterTexture(name, vNETexture_GetResource(texture).Get()));
}

// Unlike the parameter functions this returns 0 for success and 1 for failure. The order of
// s_BaseEffects decides, not that of the effect: one that inherits both "PZEFX1Inherit_TaviPBR"
// and "PZEFX1Inherit_BaseShaded" answers "BaseShaded".
int vZEFXEffect::GetInheritedEffectName(KelString& name) {
    if (!m_Material) {
        return 1;
    }
    const std::vector<std::string>& inherited = m_Material->GetEffect()->GetInheritanceNames();
    for (const std::string_view base : s_BaseEffects) {
        if (std::find(inherited.begin(), inherited.end(),
                      std::string(s_InheritancePrefix) + std::string(base)) != inherited.end()) {
            name = std::string(base);
            return 0;
        }
    }
    return 1;
}

// Without a material it is -1, so that range checks and loops against it admit no index.
int vZEFXEffect::GetNumberOfTechniques() {
    return m_Material ? static_cast<int>(m_Material->GetEffect()->GetTechniqueCount()) : -1;
}

int vZEFXEffect::GetTechniqueName(int index, KelUnicodeString& name) {
    if (index < 0 || index >= GetNumberOfTechniques()) {
        return -1;
    }
    name = m_Material->GetEffect()->GetTechniqueName(static_cast<uint32_t>(index));
    return 0;
}

int vZEFXEffect::GetTechniqueIndex(const KelUnicodeString& name) {
    const std::string wanted = name.ToUtf8();
    for (int i = 0; i < GetNumberOfTechniques(); ++i) {
        if (wanted == m_Material->GetEffect()->GetTechniqueName(static_cast<uint32_t>(i))) {
            return i;
        }
    }
    return -1;
}

int vZEFXEffect::BuildShaderAbstraction(KelShaderAbstraction& abstraction) {
    for (int i = 0; i < getNumParameters(); ++i) {
        const Parameter& parameter = m_Parameters[i];
        // Stays zero for components a type doesn't use and for types that aren't read below.
        float values[4] = {};
        KelString text;
        switch (parameter.m_Type) {
            case KelShaderParameterType::Float:
                getParameterFloat(i, values[0]);
                break;
            case KelShaderParameterType::Color:
                getParameterColor(i, values[0], values[1], values[2], values[3]);
                break;
            case KelShaderParameterType::Float2:
                getParameterFloat2(i, values[0], values[1]);
                break;
            case KelShaderParameterType::Float3:
                getParameterFloat3(i, values[0], values[1], values[2]);
                break;
            case KelShaderParameterType::String:
                getParameterString(i, text);
                break;
            default:
                break;
        }
        abstraction.AddParameter(static_cast<uint32_t>(i), parameter.m_Type, parameter.m_Name, values, text);
    }
    // This effect object only carries the file name, which BuildFromShaderAbstraction hands to
    // setFileName when the document is read.
    const auto effect = KelReference<vZEFXStreamedEffect>::Adopt(new vZEFXStreamedEffect);
    effect->SetName(m_FileName);
    KelShaderEffectAbstraction effectAbstraction;
    effectAbstraction.SetEffect(effect.Get());
    abstraction.SetEffect(effectAbstraction);
    return 1;
}

int vZEFXEffect::BuildFromShaderAbstraction(KelShaderAbstraction& abstraction) {
    // Comes before the parameters, because the setters need the material that setFileName creates.
    // If the effect isn't found, names are still added to the list, but the setters refuse the
    // values.
    if (const char* fileName = abstraction.GetEffect().GetEffectName()) {
        setFileName(fileName);
    }
    for (uint32_t i = 0; i < abstraction.GetNbParameters(); ++i) {
        uint32_t reference = 0;
        KelShaderParameterType type{};
        KelString name;
        float values[4] = {};
        KelString text;
        abstraction.GetParameter(i, reference, type, name, values, text);
        // An entry may take its name from another one: entry 5 with reference 2 gets the name of
        // entry 2. A reference beyond the count is ignored.
        if (reference != i && reference < abstraction.GetNbParameters()) {
            name = abstraction.GetParameterName(reference);
        }
        type = ToValueType(type);
        AddParameter(name, type);
        // Looked up by name, since the effect may now declare its parameters in another order than
        // when the document was saved. The line before guarantees a match, and "Technique" leads
        // to index 0.
        const int index = getParameter(name.c_str());
        switch (type) {
            case KelShaderParameterType::Color:
                setParameterColor(index, values[0], values[1], values[2], values[3]);
                break;
            case KelShaderParameterType::Float2:
                setParameterFloat2(index, values[0], values[1]);
                break;
            case KelShaderParameterType::Float3:
                setParameterFloat3(index, values[0], values[1], values[2]);
                break;
            case KelShaderParameterType::String:
                setParameterString(index, text.c_str(), 0);
                break;
            default:
                setParameterFloat(index, values[0]);
                break;
        }
    }
    return 1;
}
