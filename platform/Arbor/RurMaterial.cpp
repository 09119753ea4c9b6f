/*
 * Looks up what the host stored for a parameter and hands it out in the shape the caller asks for.
 * The value getters go the same way: _Find yields the stored value or null, and a reader template
 * checks it before it writes an output. Names turn into indexes through the model, which also
 * tells whether a parameter takes modifiers. The values live in the material, so a parameter can
 * exist in the model and still have no value here.
 */
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialModel.h>

#include <algorithm>

namespace {

// Copies the value into the outputs when it has as many components.
template <class T, class... Outputs>
HRESULT Read(const std::vector<T>* values, Outputs&... outputs) {
    // The count has to match exactly: three stored floats satisfy GetParameterValue3f, while
    // GetParameterValue2f and GetParameterValue4f fail on them rather than cut or pad.
    if (!values || values->size() != sizeof...(outputs)) {
        return E_FAIL;
    }
    const T* next = values->data();
    ((outputs = *next++), ...);
    return S_OK;
}

template <class T>
HRESULT ReadArray(const std::vector<T>* values, T* out, size_t count) {
    // A kind that was not filled is an empty vector, so it fails here as well, and copy_n never
    // reads past the end.
    if (!values || values->size() != count) {
        return E_FAIL;
    }
    std::copy_n(values->data(), count, out);
    return S_OK;
}

template <class T>
HRESULT ReadOptional(const std::optional<T>* value, T& out) {
    // Two levels can be missing: the parameter's value as a whole, or this member of it. An
    // optional that holds an empty pointer still counts as found.
    if (!value || !*value) {
        return E_FAIL;
    }
    out = **value;
    return S_OK;
}

}  // namespace

const RurMaterial::Value* RurMaterial::_Find(int index) const {
    // A negative index, such as the -1 of an unknown name, goes straight to not found. The
    // returned pointer stays good when further values are added, as map nodes do not move.
    const auto found = index >= 0 ? m_Values.find(index) : m_Values.end();
    return found != m_Values.end() ? &found->second : nullptr;
}

int RurMaterial::GetParameterIndex(const KelUnicodeString& name) const {
    return m_Model ? m_Model->GetParameterIndex(name) : -1;
}

HRESULT RurMaterial::GetActiveTechnique(KelUnicodeString& name) const {
    if (m_Technique.IsEmpty()) {
        return E_FAIL;
    }
    name = m_Technique;
    return S_OK;
}

HRESULT RurMaterial::GetParameterValue1i(int index, int32_t& value) const {
    const Value* const found = _Find(index);
    return Read(found ? &found->m_Integers : nullptr, value);
}

HRESULT RurMaterial::GetParameterValue1f(int index, float& value) const {
    const Value* const found = _Find(index);
    return Read(found ? &found->m_Floats : nullptr, value);
}

HRESULT RurMaterial::GetParameterValue2f(int index, float& x, float& y) const {
    const Value* const found = _Find(index);
    return Read(found ? &found->m_Floats : nullptr, x, y);
}

HRESULT RurMaterial::GetParameterValue3f(int index, float& x, float& y, float& z) const {
    const Value* const found = _Find(index);
    return Read(found ? &found->m_Floats : nullptr, x, y, z);
}

HRESULT RurMaterial::GetParameterValue4f(int index, float& x, float& y, float& z, float& w) const {
    const Value* const found = _Find(index);
    return Read(found ? &found->m_Floats : nullptr, x, y, z, w);
}

HRESULT RurMaterial::GetParameterValuesf(int index, float out[16]) const {
    const Value* const found = _Find(index);
    return ReadArray(found ? &found->m_Floats : nullptr, out, 16);
}

HRESULT RurMaterial::GetParameterValuesi(int index, int32_t out[64]) const {
    const Value* const found = _Find(index);
    return ReadArray(found ? &found->m_Integers : nullptr, out, 64);
}

HRESULT RurMaterial::GetParameterPerformanceTexture(int index, IRurTexturePtr& texture) const {
    const Value* const found = _Find(index);
    return ReadOptional(found ? &found->m_PerformanceTexture : nullptr, texture);
}

HRESULT RurMaterial::GetParameterTexture(int index, IRurTexturePtr& texture) const {
    const Value* const found = _Find(index);
    return ReadOptional(found ? &found->m_Texture : nullptr, texture);
}

HRESULT RurMaterial::GetParameterSampler(int index, RurMaterialTextureSampler& sampler) const {
    const Value* const found = _Find(index);
    return ReadOptional(found ? &found->m_Sampler : nullptr, sampler);
}

HRESULT RurMaterial::IsMADSupported(int index, bool& supported) const {
    RurMaterialParameter parameter;
    if (!m_Model || FAILED(m_Model->GetParameter(index, parameter))) {
        return E_FAIL;
    }
    // eMultiplyAdd is a flag above the kind bits: a float with modifiers has 1 | 32 = 33, and 33 &
    // 32 is not 0; a plain texture, 3, gives 0.
    supported = (parameter.m_Kind & RurMaterialParameter::eMultiplyAdd) != 0;
    return S_OK;
}

HRESULT RurMaterial::GetParameterMADModifier1f(int index, float& multiplier, float& addend) const {
    Value::MultiplyAdd modifier;
    const Value* const found = _Find(index);
    if (FAILED(ReadOptional(found ? &found->m_MultiplyAdd : nullptr, modifier))) {
        return E_FAIL;
    }
    // Only the first component counts here. A MultiplyAdd left at its defaults gives multiplier 1
    // and addend 0.
    multiplier = modifier.m_Multiplier[0];
    addend = modifier.m_Addend[0];
    return S_OK;
}

HRESULT RurMaterial::GetParameterMADModifier3f(int index, float& multiplierX, float& multiplierY,
                                               float& multiplierZ, float& addendX, float& addendY,
                                               float& addendZ) const {
    Value::MultiplyAdd modifier;
    const Value* const found = _Find(index);
    if (FAILED(ReadOptional(found ? &found->m_MultiplyAdd : nullptr, modifier))) {
        return E_FAIL;
    }
    multiplierX = modifier.m_Multiplier[0];
    multiplierY = modifier.m_Multiplier[1];
    multiplierZ = modifier.m_Multiplier[2];
    addendX = modifier.m_Addend[0];
    addendY = modifier.m_Addend[1];
    addendZ = modifier.m_Addend[2];
    return S_OK;
}
