/*
 * Keeps the switches of a physical material as pairs of a stored name and a 16-bit value, where
 * being in the list is what "on" means. The public getters and setters turn an enum value into a
 * name and pass it to _GetOption or _SetOption, which swap it for its one shared copy and compare
 * addresses. GetOptions then folds the list into the renderer's shader options. The mutex covers
 * the shared names and that folding, not m_Options itself.
 */
#include <OndixBase/vPhysicalMaterialOptions.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <type_traits>
#include <unordered_set>

#include "vPhysicalMaterialNames.h"

namespace {

using vPhysicalMaterialNames::GetName;

// Guards the stored names, and lets one set at a time become shader options.
constinit std::mutex s_NamesMutex;

// By vPhysicalMaterialOptions::Type.
constexpr std::array s_OptionNames = {"AnisotropicDistribution",
                                      "UseAlphaDiffuseChannel",
                                      "UseEdgeColor",
                                      "Coating",
                                      "ProceduralCoating",
                                      "Flakes",
                                      "Fabrics",
                                      "UseVelvet",
                                      "UseSilkVelvet",
                                      "UseSatin"};

// For example glossiness gives "glossinessMadModified". A value outside the table gets the table's
// m_OutsideName before the suffix, so all such values of one kind share one option.
template <class Type>
std::string GetMadName(Type parameter) {
    return std::string(GetName(parameter)) + "MadModified";
}

// The suffix depends on the kind: diffuse gives "diffuseAsTexture", normalMap gives
// "normalMapEnabled".
template <class Type>
std::string GetTextureName(Type parameter) {
    constexpr bool isMap = std::is_same_v<Type, VPM::ParameterMap::Type>;
    return std::string(GetName(parameter)) + (isMap ? "Enabled" : "AsTexture");
}

}  // namespace

// Equal texts give the same pointer, since a duplicate insert returns the element already there.
// Nothing is erased from the set, so the pointer stays good after the lock is released. The mutex
// isn't recursive: calling this while holding it would deadlock.
const char* vPhysicalMaterialOptions::GetName(const std::string& name) {
    static std::unordered_set<std::string> s_Names;  // its nodes never move
    const std::scoped_lock lock(s_NamesMutex);
    return s_Names.insert(name).first->c_str();
}

// Comparing addresses is enough only while each key in m_Options comes from GetName.
bool vPhysicalMaterialOptions::_GetOption(const std::string& name) const {
    const char* const key = GetName(name);
    return std::ranges::any_of(m_Options, [key](const auto& option) { return option.first == key; });
}

// The old entry goes first, so a name occurs at most once and a new value replaces the old.
// Setting "MappingOperator" to 1 and then to 3 leaves one entry with 3.
void vPhysicalMaterialOptions::_SetOption(const std::string& name, bool enable, uint16_t value) {
    const char* const key = GetName(name);
    std::erase_if(m_Options, [key](const auto& option) { return option.first == key; });
    if (enable) {
        m_Options.emplace_back(key, value);
    }
}

// The value indexes the table unchecked, so it must be one of the ten in s_OptionNames, in the
// same order.
bool vPhysicalMaterialOptions::GetOption(Type option) const {
    return _GetOption(s_OptionNames[static_cast<uint32_t>(option)]);
}
void vPhysicalMaterialOptions::SetOption(Type option, bool enable) {
    _SetOption(s_OptionNames[static_cast<uint32_t>(option)], enable, 1);
}

bool vPhysicalMaterialOptions::GetMadOption(VPM::ParameterFloat3::Type parameter) const {
    return _GetOption(GetMadName(parameter));
}
bool vPhysicalMaterialOptions::GetMadOption(VPM::ParameterFloat::Type parameter) const {
    return _GetOption(GetMadName(parameter));
}
bool vPhysicalMaterialOptions::GetMadOption(VPM::ParameterMap::Type parameter) const {
    return _GetOption(GetMadName(parameter));
}
void vPhysicalMaterialOptions::SetMadOption(VPM::ParameterFloat3::Type parameter, bool enable) {
    _SetOption(GetMadName(parameter), enable, 1);
}
void vPhysicalMaterialOptions::SetMadOption(VPM::ParameterFloat::Type parameter, bool enable) {
    _SetOption(GetMadName(parameter), enable, 1);
}
void vPhysicalMaterialOptions::SetMadOption(VPM::ParameterMap::Type parameter, bool enable) {
    _SetOption(GetMadName(parameter), enable, 1);
}

bool vPhysicalMaterialOptions::GetTextureOption(VPM::ParameterFloat3::Type parameter) const {
    return _GetOption(GetTextureName(parameter));
}
bool vPhysicalMaterialOptions::GetTextureOption(VPM::ParameterFloat::Type parameter) const {
    return _GetOption(GetTextureName(parameter));
}
bool vPhysicalMaterialOptions::GetTextureOption(VPM::ParameterMap::Type parameter) const {
    return _GetOption(GetTextureName(parameter));
}
void vPhysicalMaterialOptions::SetTextureOption(VPM::ParameterFloat3::Type parameter, bool enable) {
    _SetOption(GetTextureName(parameter), enable, 1);
}
void vPhysicalMaterialOptions::SetTextureOption(VPM::ParameterFloat::Type parameter, bool enable) {
    _SetOption(GetTextureName(parameter), enable, 1);
}
void vPhysicalMaterialOptions::SetTextureOption(VPM::ParameterMap::Type parameter, bool enable) {
    _SetOption(GetTextureName(parameter), enable, 1);
}

// This option is stored even for None, as an entry with value 0; the operator is in the value, not
// in the presence.
void vPhysicalMaterialOptions::SetMappingOption(VPM::MappingOperator::Type mapping) {
    _SetOption("MappingOperator", true, static_cast<uint16_t>(mapping));
}

// The lock is held over the whole loop, so nothing in it may call GetName.
vShaderOptions::Options vPhysicalMaterialOptions::GetOptions() const {
    const std::scoped_lock lock(s_NamesMutex);
    vShaderOptions::Options options;
    for (const auto& [name, value] : m_Options) {
        options = vShaderOptions::EnableOption(options, name, value);
    }
    return options;
}
