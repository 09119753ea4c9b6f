/*
 * Stores the parameters in a vector with one entry per name. Each setter builds a key and a value
 * and passes them to _Set, which replaces the entry of that name or appends one. The typed getters
 * go through _Get, which wants both name and type to match, and report a miss as E_FAIL. The type
 * in the key and the alternative in the variant must agree, and the setters are what keeps them
 * so.
 */
#include <Arbor/KelRurParameters.h>

#include <algorithm>
#include <utility>

// A linear search. The pointer leads into m_Parameters, so it's good only until an entry is
// appended or the set is emptied.
const KelRurParameters::Parameter* KelRurParameters::_Find(const KelString& name) const {
    const auto found = std::find_if(m_Parameters.begin(), m_Parameters.end(),
                                    [&](const Parameter& p) { return p.m_Key.m_Name == name; });
    return found == m_Parameters.end() ? nullptr : &*found;
}

// The type in the key is checked because the variant alone can't tell all types apart: eColorRGBA
// and eColorRGB both hold a KelRurColorf, eUVTransfo and eMatrix both a Kel4x4Matrix.
template <class T>
const T* KelRurParameters::_Get(const KelString& name, EParamType type) const {
    const Parameter* const parameter = _Find(name);
    return parameter && parameter->m_Key.m_Type == type ? std::get_if<T>(&parameter->m_Value) : nullptr;
}

void KelRurParameters::_Set(Parameter parameter) {
    if (const Parameter* const known = _Find(parameter.m_Key.m_Name)) {
        // The distance from the start turns the const pointer into an index for writing. The whole
        // entry is replaced: with a, b and c set, setting b again as a bool leaves it at index 1
        // with the new type and attribute.
        m_Parameters[static_cast<size_t>(known - m_Parameters.data())] = std::move(parameter);
    } else {
        m_Parameters.push_back(std::move(parameter));
    }
}

// Names are unique within a set, so equal counts and a match for each option of this set suffice;
// the other direction needn't be searched. Without the counts, {A} would equal {A, B}. For {A, B}
// and {A, C} the counts agree, but B isn't found.
bool KelRurParameters::IsSameShaderOptions(const KelRurParameters& other) const {
    const auto isOption = [](const Parameter& p) { return p.m_Key.m_Type == eShaderOption; };
    return std::count_if(m_Parameters.begin(), m_Parameters.end(), isOption) ==
               std::count_if(other.m_Parameters.begin(), other.m_Parameters.end(), isOption) &&
           std::all_of(m_Parameters.begin(), m_Parameters.end(), [&](const Parameter& p) {
               // Parameters of other types mustn't spoil the result.
               if (!isOption(p)) {
                   return true;
               }
               const auto* const option = other._Get<ShaderOption>(p.m_Key.m_Name, eShaderOption);
               return option && *option == std::get<ShaderOption>(p.m_Value);
           });
}

bool KelRurParameters::HasSameConstants(const KelRurParameters& other) const {
    // Passes keep the 2D points that they were made with.
    const auto isConstant = [](const Key& key) {
        // A 2D position counts as constant whatever its attribute says.
        return key.m_Attribute == s_Constant || key.m_Type == ePosition2D;
    };
    // Compares index by index, so unlike in IsSameShaderOptions another order or length makes a
    // difference. A float that goes from 0.5 to 0.7 gives false with attribute 1 and true with
    // attribute 0; a changed attribute gives false because it is part of the key.
    return std::ranges::equal(m_Parameters, other.m_Parameters, [&](const Parameter& a, const Parameter& b) {
        return a.m_Key == b.m_Key && (!isConstant(a.m_Key) || a.m_Value == b.m_Value);
    });
}

// Names that only this set has stay as they are. Those that only the other set has are appended in
// its order.
void KelRurParameters::Update(const KelRurParameters& other, const std::string&, const std::string&) {
    if (&other != this) {
        for (const Parameter& parameter : other.m_Parameters) {
            _Set(parameter);
        }
    }
}

HRESULT KelRurParameters::GetParamName(uint32_t index, KelString& name, EParamType& type) const {
    uint32_t attribute = 0;
    return GetParamName(index, name, type, attribute);
}

HRESULT KelRurParameters::GetParamName(uint32_t index, KelString& name, EParamType& type,
                                       uint32_t& attribute) const {
    // On failure the outputs keep what the caller had in them.
    if (index >= m_Parameters.size()) {
        return E_FAIL;
    }
    const Key& key = m_Parameters[index].m_Key;
    name = key.m_Name;
    type = key.m_Type;
    attribute = key.m_Attribute;
    return S_OK;
}

namespace {

// T is deduced from both arguments, so a getter compiles only if the type it looks up is exactly
// that of its output. The caller gets a copy and may change the set afterwards.
template <class T>
HRESULT CopyTo(const T* value, T& out) {
    if (!value) {
        return E_FAIL;
    }
    out = *value;
    return S_OK;
}

}  // namespace

// No conversion takes place: a number stored by SetParamState isn't found here.
HRESULT KelRurParameters::GetParamValue(const KelString& name, float& value) const {
    return CopyTo(_Get<float>(name, eFloat), value);
}

HRESULT KelRurParameters::GetParamColor(const KelString& name, KelRurColorf& color) const {
    // A name has one type at a time, so at most one of the two lookups succeeds.
    const auto* const rgba = _Get<KelRurColorf>(name, eColorRGBA);
    return CopyTo(rgba ? rgba : _Get<KelRurColorf>(name, eColorRGB), color);
}

HRESULT KelRurParameters::GetParamDirection(const KelString& name, KelMathDirectionf& direction) const {
    return CopyTo(_Get<KelMathDirectionf>(name, eDirection), direction);
}

HRESULT KelRurParameters::GetParamVector(const KelString& name, KelMathVectorf& vector) const {
    return CopyTo(_Get<KelMathVectorf>(name, eVector), vector);
}

HRESULT KelRurParameters::GetParamPosition(const KelString& name, KelMathPoint& position) const {
    return CopyTo(_Get<KelMathPoint>(name, ePosition), position);
}

HRESULT KelRurParameters::GetParamVector2D(const KelString& name, KelMathVector2Df& vector) const {
    return CopyTo(_Get<KelMathVector2Df>(name, eVector2D), vector);
}

HRESULT KelRurParameters::GetParamPosition2D(const KelString& name, KelMathPoint2D& position) const {
    return CopyTo(_Get<KelMathPoint2D>(name, ePosition2D), position);
}

HRESULT KelRurParameters::GetParamState(const KelString& name, int32_t& state) const {
    return CopyTo(_Get<int32_t>(name, eState), state);
}

HRESULT KelRurParameters::GetParamBool(const KelString& name, bool& value) const {
    return CopyTo(_Get<bool>(name, eBool), value);
}

// Finds only a texture set by its name; one set as an object under the same parameter name is for
// the other overload.
HRESULT KelRurParameters::GetParamTexture(const KelString& name, KelString& textureName) const {
    return CopyTo(_Get<KelString>(name, eTextureName), textureName);
}

HRESULT KelRurParameters::GetParamTexture(const KelString& name, IRurTexturePtr& texture) const {
    return CopyTo(_Get<IRurTexturePtr>(name, eTexture), texture);
}

HRESULT KelRurParameters::GetParamShaderOption(const KelString& name, bool& enabled, uint32_t& value) const {
    // Read in one lookup, so both outputs are written or neither.
    const auto* const option = _Get<ShaderOption>(name, eShaderOption);
    if (!option) {
        return E_FAIL;
    }
    enabled = option->m_Enabled;
    value = option->m_Value;
    return S_OK;
}

// A matrix stored by SetParamMatrix isn't found here, nor the other way round.
HRESULT KelRurParameters::GetParamUVTransfo(const KelString& name, Kel4x4Matrix& matrix) const {
    return CopyTo(_Get<Kel4x4Matrix>(name, eUVTransfo), matrix);
}

HRESULT KelRurParameters::GetParamMatrix(const KelString& name, Kel4x4Matrix& matrix) const {
    return CopyTo(_Get<Kel4x4Matrix>(name, eMatrix), matrix);
}

// As in all setters below, the C++ type of the value picks the variant's alternative and must be
// the one that the getter for this type asks for.
void KelRurParameters::SetParamValue(const KelString& name, float value, uint32_t attribute) {
    _Set({{name, eFloat, attribute}, value});
}

// Two sets that differ only in range or step therefore compare equal.
void KelRurParameters::SetParamValue(const KelString& name, float value, float, float, float,
                                     uint32_t attribute) {
    SetParamValue(name, value, attribute);
}

void KelRurParameters::SetParamColorRGBA(const KelString& name, const KelRurColorf& color,
                                         uint32_t attribute) {
    _Set({{name, eColorRGBA, attribute}, color});
}

// The alpha is stored and GetParamColor returns it, but Visit passes on just three components.
void KelRurParameters::SetParamColorRGB(const KelString& name, const KelRurColorf& color,
                                        uint32_t attribute) {
    _Set({{name, eColorRGB, attribute}, color});
}

void KelRurParameters::SetParamDirection(const KelString& name, const KelMathDirectionf& direction,
                                         uint32_t attribute) {
    _Set({{name, eDirection, attribute}, direction});
}

void KelRurParameters::SetParamVector(const KelString& name, const KelMathVectorf& vector,
                                      uint32_t attribute) {
    _Set({{name, eVector, attribute}, vector});
}

void KelRurParameters::SetParamPosition(const KelString& name, const KelMathPoint& position,
                                        uint32_t attribute) {
    _Set({{name, ePosition, attribute}, position});
}

void KelRurParameters::SetParamVector2D(const KelString& name, const KelMathVector2Df& vector,
                                        uint32_t attribute) {
    _Set({{name, eVector2D, attribute}, vector});
}

// A new value here makes HasSameConstants fail, even if the attribute isn't s_Constant.
void KelRurParameters::SetParamPosition2D(const KelString& name, const KelMathPoint2D& position,
                                          uint32_t attribute) {
    _Set({{name, ePosition2D, attribute}, position});
}

void KelRurParameters::SetParamState(const KelString& name, int32_t state, uint32_t attribute) {
    _Set({{name, eState, attribute}, state});
}

void KelRurParameters::SetParamBool(const KelString& name, bool value, uint32_t attribute) {
    _Set({{name, eBool, attribute}, value});
}

void KelRurParameters::SetParamTexture(const KelString& name, const KelString& textureName,
                                       uint32_t attribute) {
    _Set({{name, eTextureName, attribute}, textureName});
}

// Shares the entry with a texture name set under the same parameter name: whichever is set last
// replaces the other.
void KelRurParameters::SetParamTexture(const KelString& name, const IRurTexturePtr& texture,
                                       uint32_t attribute) {
    _Set({{name, eTexture, attribute}, texture});
}

// A disabled option still takes an entry and is compared with its value: {false, 3} and {false, 5}
// aren't the same options.
void KelRurParameters::SetParamShaderOption(const KelString& name, bool enabled, uint32_t value,
                                            uint32_t attribute) {
    _Set({{name, eShaderOption, attribute}, ShaderOption{enabled, value}});
}

void KelRurParameters::SetParamUVTransfo(const KelString& name, const Kel4x4Matrix& matrix,
                                         uint32_t attribute) {
    _Set({{name, eUVTransfo, attribute}, matrix});
}

void KelRurParameters::SetParamMatrix(const KelString& name, const Kel4x4Matrix& matrix, uint32_t attribute) {
    _Set({{name, eMatrix, attribute}, matrix});
}
