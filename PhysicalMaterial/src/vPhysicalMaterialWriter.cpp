/*
 * Turns a physical material into a JSON object: a group for each kind of parameter, then the
 * mapping and the single settings, all under "PhysicalMaterial" beside a "Version". The exported
 * function walks the enumerations through PushParameters, which picks the PushParameter overload
 * for the kind and adds the UV matrix where there is a texture. Success flags are gathered with
 * &=, so a part that can't be read makes the result false but doesn't stop the rest from being
 * written. Matrices come straight from the renderer material, everything else through the getters
 * of the physical one.
 */
#include "vPhysicalMaterialWriter.h"

#include <Spindle/KelString.h>

#include <array>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "vMaterialMatrix.h"
#include "vPhysicalMaterial.h"
#include "vPhysicalMaterialNames.h"
#include "vPhysicalMaterialReader.h"

using namespace vPhysicalMaterialNames;

namespace {

ONK::vJSONArray MakeArray(std::span<const float> values) {
    ONK::vJSONArray array;
    for (const float value : values) {
        array.Push(value);
    }
    return array;
}

// Reads the renderer's matrix; the identity when there is none.
bool PushMatrix(vPhysicalMaterial& material, const std::string& parameter, std::string_view key,
                ONK::vJSONObject& out) {
    vMaterialMatrix::Values values = vMaterialMatrix::FromObjectTransform({});
    const vMaterial* const renderer = material.GetMaterial();
    // A missing renderer material counts as a failed read, but the key is written either way, so
    // the object has the same shape in both cases.
    const bool isRead = renderer && SUCCEEDED(renderer->GetParameterMatrix(parameter.c_str(), values.data()));
    out.Push(key, MakeArray(values));
    return isRead;
}

// The key differs only for the sampling that the maps share, which stands directly in the body
// instead of in a parameter.
void PushSampling(const VPM::SamplingDesc& sampling, ONK::vJSONObject& out,
                  std::string_view key = "Sampling") {
    const KelRurColorf& border = sampling.BorderColor;
    ONK::vJSONObject object;
    object.Push("MinFilter", GetName(sampling.MinFilter));
    object.Push("MagFilter", GetName(sampling.MagFilter));
    object.Push("MipFilter", GetName(sampling.MipFilter));
    object.Push("TexCoordUWrap", GetName(sampling.TexCoordUWrap));
    object.Push("TexCoordVWrap", GetName(sampling.TexCoordVWrap));
    object.Push("BorderColor",
                MakeArray(std::array{border.m_Red, border.m_Green, border.m_Blue, border.m_Alpha}));
    out.Push(key, object);
}

// The parts that differ between the kinds of parameter. What can't be read is written as the neutral value.
bool PushParameter(vPhysicalMaterial& material, VPM::ParameterFloat::Type type, ONK::vJSONObject& out) {
    // These initial values are what gets written when a getter fails. The operator &= doesn't
    // short-circuit, so the later getters run even after a failure. The name getter fails for a
    // texture given as an image, which makes the result false and leaves "Texture" empty.
    float value = 0.0f;
    KelString texture;
    VPM::SamplingDesc sampling;
    bool complete = SUCCEEDED(material.GetFloatParameter(type, value));
    complete &= SUCCEEDED(material.GetFloatTextureName(type, texture));
    complete &= SUCCEEDED(material.GetFloatSampling(type, sampling));
    // The neutral pair. The result of the getter isn't counted, so missing coefficients don't make
    // the object incomplete.
    float mad[] = {1.0f, 0.0f};
    material.GetFloatMADCoefficients(type, mad[0], mad[1]);

    // The mode is reduced to a flag: 1 gives true, every other number false.
    out.Push("AsTexture", material.GetFloatTextureMode(type) == 1);
    out.Push("Value", value);
    out.Push("Texture", texture.c_str());
    PushSampling(sampling, out);
    out.Push("MADCoefficients", MakeArray(mad));
    return complete;
}

bool PushParameter(vPhysicalMaterial& material, VPM::ParameterFloat3::Type type, ONK::vJSONObject& out) {
    float value[3] = {};
    KelString texture;
    VPM::SamplingDesc sampling;
    bool complete = SUCCEEDED(material.GetFloat3Parameter(type, value[0], value[1], value[2]));
    complete &= SUCCEEDED(material.GetFloat3TextureName(type, texture));
    complete &= SUCCEEDED(material.GetFloat3Sampling(type, sampling));
    // The order is that of the getter's arguments: the three ones first, then the three zeros.
    float mad[] = {1.0f, 1.0f, 1.0f, 0.0f, 0.0f, 0.0f};
    material.GetFloat3MADCoefficients(type, mad[0], mad[1], mad[2], mad[3], mad[4], mad[5]);

    out.Push("AsTexture", material.GetFloat3TextureMode(type) == 1);
    out.Push("Value", MakeArray(value));
    out.Push("Texture", texture.c_str());
    PushSampling(sampling, out);
    out.Push("MADCoefficients", MakeArray(mad));
    return complete;
}

// A map has a switch in place of a value, and neither a texture mode nor coefficients.
bool PushParameter(vPhysicalMaterial& material, VPM::ParameterMap::Type type, ONK::vJSONObject& out) {
    bool isEnabled = false;
    KelString texture;
    VPM::SamplingDesc sampling;
    bool complete = SUCCEEDED(material.GetMapEnabled(type, isEnabled));
    complete &= SUCCEEDED(material.GetMapTextureName(type, texture));
    complete &= SUCCEEDED(material.GetMapSampling(type, sampling));

    out.Push("Enabled", isEnabled);
    out.Push("Texture", texture.c_str());
    PushSampling(sampling, out);
    return complete;
}

// The parameter that says how the texture lies. A name for the roughness is one for the glossiness, too, but
// how its picture lies isn't.
template <class Type>
const char* GetPlacingName(vPhysicalMaterial& material, Type type) {
    // The branch must be resolved at compile time, because GetFloatUvTransform takes no other kind
    // of parameter. A glossiness matrix that isn't the identity wins; if it is the identity, the
    // matrix of roughness is written in its place, so that one set on roughness alone isn't lost.
    if constexpr (std::is_same_v<Type, VPM::ParameterFloat::Type>) {
        Kel3x3Matrix own;
        if (type == VPM::ParameterFloat::glossiness && SUCCEEDED(material.GetFloatUvTransform(type, own)) &&
            own.IsIdentity()) {
            return GetName(VPM::ParameterFloat::roughness);
        }
    }
    return GetName(type);
}

template <class Type>
bool PushParameters(vPhysicalMaterial& material, Type first, std::string_view key, ONK::vJSONObject& out) {
    bool complete = true;
    ONK::vJSONObject parameters;
    // Counts upwards until IsKnown refuses, so the enumerators must follow each other without
    // gaps. Whatever stands before the first one is left out.
    for (auto type = first; IsKnown(type); type = static_cast<Type>(type + 1)) {
        ONK::vJSONObject parameter;
        complete &= PushParameter(material, type, parameter);
        // Parameters without a texture get no "UvTransform" key.
        if (IsTextured(type)) {
            complete &= PushMatrix(material, std::string(GetPlacingName(material, type)) + "UvTransform",
                                   "UvTransform", parameter);
        }
        // The parameter keeps its own name here, also when its matrix was read under that of
        // roughness.
        parameters.Push(GetName(type), parameter);
    }
    out.Push(key, parameters);
    return complete;
}

}  // namespace

bool vPhysicalMaterialWriter_Write(vPhysicalMaterial& material, ONK::vJSONObject& root) {
    // The result starts as false when roughness has an image: only names can be written, and
    // SetFloatTexture doesn't pass an image on to glossiness.
    ONK::vJSONObject body;
    // Without roughness: glossiness says the same, but for an image.
    bool complete = !material.HasFloatTexture(VPM::ParameterFloat::roughness);
    complete &= PushParameters(material, VPM::ParameterFloat::glossiness, "FloatParameter", body);
    complete &= PushParameters(material, VPM::ParameterFloat3::diffuse, "Float3Parameter", body);
    complete &= PushParameters(material, VPM::ParameterMap::normalMap, "MapParameter", body);

    // The results of these two matrices are dropped on purpose of the flag: an identity written
    // for a missing one doesn't make the object incomplete.
    ONK::vJSONObject mapping;
    PushMatrix(material, "world2Object", "ObjectTransformation", mapping);
    PushMatrix(material, "uvTransformation", "UvTransformation", mapping);
    mapping.Push("Type", GetName(material.GetMappingOperator()));
    body.Push("MappingOperator", mapping);

    body.Push("AlphaMode", GetName(material.GetAlphaMode()));
    body.Push("Coating", material.GetCoating());
    body.Push("ProceduralCoating", material.GetProceduralCoating());
    body.Push("Flakes", material.GetFlakes());
    body.Push("Fabrics", material.GetFabrics());
    body.Push("FabricsMode", GetName(material.GetFabricsMode()));
    body.Push("NormalMapConvention", GetName(material.GetNormalMapConvention()));
    body.Push("AlphaTest", material.GetAlphaTest());
    body.Push("DiffuseAlphaMultiplier", material.GetDiffuseAlphaMultiplier());
    // Other programs know texts without it.
    if (const VPM::SamplingDesc& sampling = *material.GetMapsSampling(); sampling != VPM::SamplingDesc()) {
        // Left out while the shared sampling equals a default-constructed description.
        PushSampling(sampling, body, "MapsSampling");
    }

    // The number is the reader's own constant, so writer and reader can't disagree about the
    // current version.
    root.Push("Version", vPhysicalMaterialReader::s_CurrentVersion);
    root.Push("PhysicalMaterial", body);
    return complete;
}
