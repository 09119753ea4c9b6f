/*
 * Walks the parsed text of a physical material and applies what it finds through the material's
 * setters. Read checks the version first, since the layout of parameters and the use of UV
 * transforms depend on it, then hands each member to _ReadMember, which picks a section reader or
 * falls back to _ReadSetting. Section readers share the small _Get helpers and answer with a
 * completeness flag. The flags are gathered without stopping, so a failing result can come with a
 * material that is already changed.
 */
#include "vPhysicalMaterialReader.h"

#include <OndixKernel/vLog.h>

#include <algorithm>
#include <cmath>

#include "vMaterialMatrix.h"
#include "vPhysicalMaterial.h"
#include "vPhysicalMaterialNames.h"

using namespace vPhysicalMaterialNames;

namespace {

// Before it a parameter's object names itself, and its key is repeated for every parameter.
constexpr float s_KeyedParametersVersion = 2.0f;
// In a text below this version a "UvTransform" is passed over, even if present.
constexpr float s_UvTransformVersion = 3.0f;

// The version may be any number, and whatever the caller's variable held.
int ToShownVersion(float version) {
    // Converting a float beyond the range of int is undefined, and 1e9 still fits below
    // 2147483647. NaN would pass through the clamp, so it is shown as 0.
    constexpr float limit = 1e9f;
    return std::isnan(version) ? 0 : static_cast<int>(std::clamp(version, -limit, limit));
}

}  // namespace

// The caller's number is the starting value of m_Version, and the result is written back before
// the check, so the caller learns the version of a refused text too.
HRESULT vPhysicalMaterialReader::Read(float* version) {
    m_Version = version ? *version : 0.0f;
    const bool hasVersion = _Get(0, "Version", m_Version);
    if (version) {
        *version = m_Version;
    }
    // Older versions are accepted and handled by the readers; one above 4 is refused before
    // anything is applied.
    if (!hasVersion || m_Version > s_CurrentVersion) {
        ONK::LogZefx(5, "Uncompatible version : asked %d, current %d", ToShownVersion(m_Version),
                     ToShownVersion(s_CurrentVersion));
        return E_FAIL;
    }
    const uint32_t material = m_Text.Find(0, "PhysicalMaterial");
    if (m_Text.GetType(material) != ONK::vJSONParser::eObject) {
        return E_FAIL;
    }
    bool complete = true;
    // Members are walked by index, not looked up by key, because before version 2 the key
    // "FloatParameter" stands once for each parameter. The &= still makes the call when complete
    // is already false, so later members are applied after a failure.
    for (uint32_t i = 0; i < m_Text.GetCount(material); ++i) {
        complete &= _ReadMember(m_Text.GetChild(material, i));
    }
    return complete ? S_OK : E_FAIL;
}

// Sections decide the result, while settings and unknown keys count as complete: an unknown key is
// logged and costs nothing else.
bool vPhysicalMaterialReader::_ReadMember(uint32_t entry) {
    struct Section {
        std::string_view m_Key;
        bool (vPhysicalMaterialReader::*m_Read)(uint32_t entry);
    };
    static constexpr Section sections[] = {
        {"FloatParameter", &vPhysicalMaterialReader::_ReadFloatParameters},
        {"Float3Parameter", &vPhysicalMaterialReader::_ReadFloat3Parameters},
        {"MapParameter", &vPhysicalMaterialReader::_ReadMapParameters},
        {"NormalMap", &vPhysicalMaterialReader::_ReadNormalMap},
        {"HeightMap", &vPhysicalMaterialReader::_ReadHeightMap},
        {"MappingOperator", &vPhysicalMaterialReader::_ReadMappingOperator},
    };
    const std::string_view key = m_Text.GetKey(entry);
    for (const Section& section : sections) {
        if (section.m_Key == key) {
            return (this->*section.m_Read)(entry);
        }
    }
    if (!_ReadSetting(key, entry)) {
        // The key is printed as a C string, and names are passed on the same way below, so the
        // parser's texts have to end in a null character.
        ONK::LogZefx(5,
                     "Warning: unknown parameter in physical material: %s. This parameter will be ignored.",
                     key.data());
    }
    return true;
}

// True means that the key was recognised, not that its value was readable or that the material
// accepted it.
bool vPhysicalMaterialReader::_ReadSetting(std::string_view key, uint32_t entry) {
    struct Switch {
        std::string_view m_Key;
        HRESULT (vPhysicalMaterial::*m_Set)(bool enable);
    };
    static constexpr Switch switches[] = {
        {"Coating", &vPhysicalMaterial::SetCoating},
        {"ProceduralCoating", &vPhysicalMaterial::SetProceduralCoating},
        {"Flakes", &vPhysicalMaterial::SetFlakes},
        {"Fabrics", &vPhysicalMaterial::SetFabrics},
        {"AlphaTest", &vPhysicalMaterial::SetAlphaTest},
    };
    for (const Switch& item : switches) {
        if (item.m_Key == key) {
            // The switch is set whether or not the value can be read, starting from off.
            bool enable = false;
            m_Text.Read(entry, enable);
            (m_Material.*item.m_Set)(enable);
            return true;
        }
    }
    std::string_view name;
    const bool isName = m_Text.Read(entry, name);
    // For the three named settings an unreadable value leaves the material as it is. A readable
    // but unknown name is still set, as the m_Unknown of its table: ePhysicalMaterial for
    // AlphaMode, eVelvet for FabricsMode, -1 for NormalMapConvention.
    if (key == "AlphaMode") {
        if (isName) {
            m_Material.SetAlphaMode(Parse<VPM::AlphaMode::Type>(name.data()));
        }
    } else if (key == "FabricsMode") {
        if (isName) {
            m_Material.SetFabricsMode(Parse<VPM::FabricsMode::Type>(name.data()));
        }
    } else if (key == "NormalMapConvention") {
        if (isName) {
            m_Material.SetNormalMapConvention(Parse<VPM::NormalMapConvention::Type>(name.data()));
        }
    } else if (key == "DiffuseAlphaMultiplier") {
        float multiplier = 1.0f;
        m_Text.Read(entry, multiplier);
        m_Material.SetDiffuseAlphaMultiplier(multiplier);
    } else if (key == "MapsSampling") {
        // Here the entry is itself the sampling description, where parameters keep theirs under
        // "Sampling".
        m_Material.SetMapsSampling(_GetSampling(entry));
    } else {
        return false;
    }
    return true;
}

bool vPhysicalMaterialReader::_ReadFloatParameters(uint32_t entry) {
    return _ReadParameters(entry, &vPhysicalMaterialReader::_ReadFloatParameter);
}

bool vPhysicalMaterialReader::_ReadFloat3Parameters(uint32_t entry) {
    return _ReadParameters(entry, &vPhysicalMaterialReader::_ReadFloat3Parameter);
}

// Maps are read as keyed in every version, unlike the float parameters.
bool vPhysicalMaterialReader::_ReadMapParameters(uint32_t entry) {
    return _ReadKeyedParameters(entry, &vPhysicalMaterialReader::_ReadMapParameter);
}

// From version 2 the entry holds many parameters, each under its name as key. Below that the entry
// is one parameter and gives its name in "Name".
bool vPhysicalMaterialReader::_ReadParameters(uint32_t entry, ReadParameter read) {
    if (m_Version >= s_KeyedParametersVersion) {
        return _ReadKeyedParameters(entry, read);
    }
    std::string_view name = "";
    _Get(entry, "Name", name);
    return (this->*read)(name.data(), entry);
}

// An entry that is not an object makes the result false. One bad parameter doesn't keep the others
// from being read.
bool vPhysicalMaterialReader::_ReadKeyedParameters(uint32_t entry, ReadParameter read) {
    bool complete = m_Text.GetType(entry) == ONK::vJSONParser::eObject;
    for (uint32_t i = 0; i < m_Text.GetCount(entry); ++i) {
        const uint32_t parameter = m_Text.GetChild(entry, i);
        complete &= (this->*read)(m_Text.GetKey(parameter).data(), parameter);
    }
    return complete;
}

// The fields are read before the name is checked, but nothing reaches the material if the name is
// unknown.
bool vPhysicalMaterialReader::_ReadFloatParameter(const char* name, uint32_t entry) {
    bool isTextured = false;
    float value = 0.0f;
    std::string_view texture = "";
    bool complete = _Get(entry, "AsTexture", isTextured);
    complete &= _Get(entry, "Value", value);
    complete &= _Get(entry, "Texture", texture);

    const auto type = Parse<VPM::ParameterFloat::Type>(name);
    if (!IsKnown(type)) {
        return false;
    }
    // Files from before glossiness still say roughness. Their numbers are kept, and the coefficients turn
    // them round.
    const bool isRoughness = type == VPM::ParameterFloat::roughness;
    const auto target = isRoughness ? VPM::ParameterFloat::glossiness : type;
    // The mode, value and texture name go to the target, so a roughness entry fills glossiness.
    complete &= SUCCEEDED(m_Material.SetFloatTextureMode(target, isTextured ? 1 : 0));
    complete &= SUCCEEDED(m_Material.SetFloatParameter(target, value));
    const bool isTextureSet = SUCCEEDED(m_Material.SetFloatTextureName(target, texture.data()));
    if (isRoughness) {
        complete &= isTextureSet;
        // These coefficients turn roughness into glossiness: 0.3 becomes -1 * 0.3 + 1 = 0.7. They
        // are set before "MADCoefficients" is looked for, so a text without that field is turned
        // round too.
        complete &= SUCCEEDED(m_Material.SetFloatMADCoefficients(target, -1.0f, 1.0f));
    } else if (!isTextureSet) {
        // Saved texts hold a mode and a texture also for the parameters that take neither: what those refuse
        // is no failure.
        complete = true;
    }

    // Without a "Sampling" entry the material keeps its sampling. With one, the whole description
    // is replaced.
    if (const uint32_t sampling = m_Text.Find(entry, "Sampling"); m_Text.GetType(sampling)) {
        m_Material.SetFloatSampling(target, _GetSampling(sampling));
    }
    if (float mad[2]; _GetArray(entry, "MADCoefficients", mad)) {
        if (isRoughness) {
            // The stored pair a, b is meant for the glossiness, so a * (1 - r) + b is rewritten as
            // -a * r + (b + a). With a = 0.5, b = 0.2 and r = 0.4 the pair becomes -0.5 and 0.7,
            // and both forms give 0.5. The pair 1, 0 gives the -1, 1 set above.
            m_Material.SetFloatMADCoefficients(target, -mad[0], mad[1] + mad[0]);
        } else {
            m_Material.SetFloatMADCoefficients(target, mad[0], mad[1]);
        }
    }
    if (Kel3x3Matrix matrix; IsTextured(type) && _GetUvTransform(entry, matrix)) {
        m_Material.SetFloatUvTransform(type, matrix);
    }
    return complete;
}

// Works like _ReadFloatParameter, but has no older name to translate, so type is used throughout.
bool vPhysicalMaterialReader::_ReadFloat3Parameter(const char* name, uint32_t entry) {
    bool isTextured = false;
    float value[3] = {};
    std::string_view texture = "";
    bool complete = _Get(entry, "AsTexture", isTextured);
    complete &= _GetArray(entry, "Value", value);
    complete &= _Get(entry, "Texture", texture);

    const auto type = Parse<VPM::ParameterFloat3::Type>(name);
    if (!IsKnown(type)) {
        return false;
    }
    complete &= SUCCEEDED(m_Material.SetFloat3TextureMode(type, isTextured ? 1 : 0));
    complete &= SUCCEEDED(m_Material.SetFloat3Parameter(type, value[0], value[1], value[2]));
    // As for the parameters of one number.
    complete |= FAILED(m_Material.SetFloat3TextureName(type, texture.data()));

    if (const uint32_t sampling = m_Text.Find(entry, "Sampling"); m_Text.GetType(sampling)) {
        m_Material.SetFloat3Sampling(type, _GetSampling(sampling));
    }
    if (float mad[6]; _GetArray(entry, "MADCoefficients", mad)) {
        m_Material.SetFloat3MADCoefficients(type, mad[0], mad[1], mad[2], mad[3], mad[4], mad[5]);
    }
    // Just the first four colours of the table, diffuse to edgeColor, can have a transform; one
    // stored with flakesColor is not read.
    if (Kel3x3Matrix matrix; IsTextured(type) && _GetUvTransform(entry, matrix)) {
        m_Material.SetFloat3UvTransform(type, matrix);
    }
    return complete;
}

// A missing field makes the result false, but a refusal by the material makes it true again, even
// if a field was missing. Only an unknown name is a sure failure.
bool vPhysicalMaterialReader::_ReadMapParameter(const char* name, uint32_t entry) {
    bool isEnabled = false;
    std::string_view texture = "";
    bool complete = _Get(entry, "Enabled", isEnabled);
    complete &= _Get(entry, "Texture", texture);

    const auto type = Parse<VPM::ParameterMap::Type>(name);
    if (!IsKnown(type)) {
        return false;
    }
    complete |= FAILED(m_Material.SetMapEnabled(type, isEnabled));
    complete |= FAILED(m_Material.SetMapTextureName(type, texture.data()));

    if (const uint32_t sampling = m_Text.Find(entry, "Sampling"); m_Text.GetType(sampling)) {
        m_Material.SetMapSampling(type, _GetSampling(sampling));
    }
    // No IsTextured check is needed, since all four maps can have a transform.
    if (Kel3x3Matrix matrix; _GetUvTransform(entry, matrix)) {
        m_Material.SetMapUvTransform(type, matrix);
    }
    return complete;
}

bool vPhysicalMaterialReader::_ReadNormalMap(uint32_t entry) {
    return _ReadUsedMap(entry, "UseNormalMap", &vPhysicalMaterial::SetUseNormalMap,
                        &vPhysicalMaterial::SetNormalMap);
}

bool vPhysicalMaterialReader::_ReadHeightMap(uint32_t entry) {
    return _ReadUsedMap(entry, "UseHeightMap", &vPhysicalMaterial::SetUseHeightMap,
                        &vPhysicalMaterial::SetHeightMap);
}

// Serves both "NormalMap" and "HeightMap", which differ in the key of the flag and in the setters.
// The result of setUse isn't looked at; a refused name counts as complete.
bool vPhysicalMaterialReader::_ReadUsedMap(uint32_t entry, std::string_view useKey,
                                           HRESULT (vPhysicalMaterial::*setUse)(bool),
                                           HRESULT (vPhysicalMaterial::*setName)(const char*)) {
    bool use = false;
    std::string_view texture = "";
    bool complete = _Get(entry, useKey, use);
    complete &= _Get(entry, "Texture", texture);
    (m_Material.*setUse)(use);
    complete |= FAILED((m_Material.*setName)(texture.data()));
    return complete;
}

// The type and both matrices are required for a complete result, while the repeats are optional
// and leave the material alone when absent. An unknown type name is read as None and is no failure
// in itself.
bool vPhysicalMaterialReader::_ReadMappingOperator(uint32_t entry) {
    std::string_view name = "";
    bool complete = _Get(entry, "Type", name);
    // Without a renderer material this is what fails, where most parameters are forgiven.
    complete &= SUCCEEDED(m_Material.SetMappingOperator(Parse<VPM::MappingOperator::Type>(name.data())));

    struct Matrix {
        std::string_view m_Key;
        const char* m_Parameter;
    };
    // The second text is the renderer's parameter name, which vPhysicalMaterialValues also uses to
    // save and restore these matrices.
    static constexpr Matrix matrices[] = {{"ObjectTransformation", "world2Object"},
                                          {"UvTransformation", "uvTransformation"}};
    for (const Matrix& matrix : matrices) {
        // Not initialised, so it may be used only after _GetArray has succeeded.
        float values[16];
        if (!_GetArray(entry, matrix.m_Key, values)) {
            complete = false;
        } else if (vMaterial* const material = m_Material.GetMaterial()) {
            // Goes straight to the renderer's material. Without one the matrix is dropped and the
            // result stays as it was.
            material->SetParameterMatrix(matrix.m_Parameter, values);
        }
    }

    if (bool repeat = false; _Get(entry, "RepeatU", repeat)) {
        m_Material.SetRepeatU(repeat);
    }
    if (bool repeat = false; _Get(entry, "RepeatV", repeat)) {
        m_Material.SetRepeatV(repeat);
    }
    return complete;
}

VPM::SamplingDesc vPhysicalMaterialReader::_GetSampling(uint32_t entry) const {
    VPM::SamplingDesc sampling;
    // Type is deduced from the field, so each name is looked up in the table of that field's own
    // enum. A missing key leaves the default, but an unknown name is written as the table's
    // m_Unknown, such as eLinear for a filter.
    const auto read = [&]<class Type>(std::string_view key, Type& out) {
        if (std::string_view name; _Get(entry, key, name)) {
            out = Parse<Type>(name.data());
        }
    };
    read("MinFilter", sampling.MinFilter);
    read("MagFilter", sampling.MagFilter);
    read("MipFilter", sampling.MipFilter);
    read("TexCoordUWrap", sampling.TexCoordUWrap);
    read("TexCoordVWrap", sampling.TexCoordVWrap);
    if (float border[4]; _GetArray(entry, "BorderColor", border)) {
        sampling.BorderColor = {border[0], border[1], border[2], border[3]};
    }
    return sampling;
}

// The version is tested before the lookup. On false, out is left untouched.
bool vPhysicalMaterialReader::_GetUvTransform(uint32_t entry, Kel3x3Matrix& out) const {
    vMaterialMatrix::Values values;
    if (m_Version < s_UvTransformVersion ||
        !m_Text.Read(m_Text.Find(entry, "UvTransform"), values.data(), uint32_t{values.size()})) {
        return false;
    }
    out = vMaterialMatrix::ToUvTransform(values);
    return true;
}
