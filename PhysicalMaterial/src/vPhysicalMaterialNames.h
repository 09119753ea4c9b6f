#pragma once
#include <Arbor/VPM.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

// Names of the physical materials' vocabulary, by value. They name the renderer's parameters, begin the names
// of shader options and stand in stored files.
namespace vPhysicalMaterialNames {

template <size_t N>
struct Table {
    std::array<const char*, N> m_Names;
    int32_t m_Unknown;            // what a name outside the table is read as
    const char* m_OutsideName;    // what a value outside the table is named
    int32_t m_TexturedCount = 0;  // that many parameters, from the first, can have textures
};

template <class Type>
inline constexpr Table<0> kTable{};

template <>
inline constexpr Table<20> kTable<VPM::ParameterFloat::Type>{
    {"roughness",          "glossiness",        "anisotropy",     "anisotropyAngle",
     "bumpScale",          "transparency",      "opacity",        "edgeColorBias",
     "displacement",       "flakesWeight",      "flakesStrength", "flakesScale",
     "flakesBump",         "flakesRoughness",   "flakesDensity",  "pearlFlakesBump",
     "pearlFlakesDensity", "coatingGlossiness", "coatingBump",    "coatingScale"},
    -1,
    "",
    9};
template <>
inline constexpr Table<7> kTable<VPM::ParameterFloat3::Type>{
    {"diffuse", "fresnelCoefficient", "emissive", "edgeColor", "flakesColor", "pearlFlakesColor",
     "coatingFresnelCoefficient"},
    -1,
    "",
    4};
template <>
inline constexpr Table<4> kTable<VPM::ParameterMap::Type>{
    {"normalMap", "heightMap", "coatingNormalMap", "occlusionMap"}, -1, "", 4};
template <>
inline constexpr Table<6> kTable<VPM::MappingOperator::Type>{
    {"None", "Planar", "Spherical", "Cubic", "FiniteCylindrical", "InfiniteCylindrical"}, 0, "None"};
template <>
inline constexpr Table<2> kTable<VPM::AlphaMode::Type>{
    {"ePhysicalMaterial", "eDiffuseChannel"}, 0, "ePhysicalMaterial"};
template <>
inline constexpr Table<3> kTable<VPM::FabricsMode::Type>{{"eVelvet", "eSilkVelvet", "eSatin"}, 0, "eVelvet"};
template <>
inline constexpr Table<2> kTable<VPM::NormalMapConvention::Type>{{"PositiveY", "NegativeY"}, -1, "PositiveY"};
template <>
inline constexpr Table<3> kTable<VPM::Filter::Type>{{"eNearest", "eLinear", "eNone"}, 1, "eNearest"};
template <>
inline constexpr Table<5> kTable<VPM::Wrapping::Mode>{
    {"eRepeat", "eClampToEdge", "eClampToBorder", "eMirror", "eMirrorOnce"}, 0, "eRepeat"};

template <class Type>
inline constexpr size_t kCount = kTable<Type>.m_Names.size();

template <class Type>
constexpr bool IsKnown(Type value) {
    return static_cast<uint32_t>(value) < kCount<Type>;
}

// Whether the parameter can have a texture and with it a UV transform.
template <class Type>
constexpr bool IsTextured(Type parameter) {
    return static_cast<uint32_t>(parameter) < static_cast<uint32_t>(kTable<Type>.m_TexturedCount);
}

template <class Type>
constexpr const char* GetName(Type value) {
    return IsKnown(value) ? kTable<Type>.m_Names[static_cast<uint32_t>(value)] : kTable<Type>.m_OutsideName;
}

// Letter for letter; null is a name outside the table.
template <class Type>
constexpr Type Parse(const char* name) {
    for (size_t i = 0; name && i < kCount<Type>; ++i) {
        if (std::string_view(kTable<Type>.m_Names[i]) == name) {
            return static_cast<Type>(i);
        }
    }
    return static_cast<Type>(kTable<Type>.m_Unknown);
}

}  // namespace vPhysicalMaterialNames
