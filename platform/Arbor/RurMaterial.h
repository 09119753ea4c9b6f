#pragma once
#include <Arbor/IRurTexture.h>
#include <Arbor/RurMaterialTextureSampler.h>
#include <Spindle/KelUnicodeString.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

class RurMaterialModel;

// A scene material: values for the parameters of its model. The host fills it; it belongs to the host. A read
// that finds no value of that kind and count fails and leaves its outputs alone.
class RurMaterial {
public:
    explicit RurMaterial(RurMaterialModel* model = nullptr) : m_Model(model) {}

    // What the host stored for one parameter.
    struct Value {
        struct MultiplyAdd {
            float m_Multiplier[3] = {1.0f, 1.0f, 1.0f};
            float m_Addend[3] = {};
        };

        std::vector<float> m_Floats;
        std::vector<int32_t> m_Integers;
        std::optional<IRurTexturePtr> m_PerformanceTexture;
        std::optional<IRurTexturePtr> m_Texture;
        std::optional<RurMaterialTextureSampler> m_Sampler;
        std::optional<MultiplyAdd> m_MultiplyAdd;
    };
    // Makes the value when there is none yet.
    Value& EditValue(int index) { return m_Values[index]; }
    // By the name in the model, which must have it.
    Value& EditValue(const KelUnicodeString& name) { return m_Values[GetParameterIndex(name)]; }

    RurMaterialModel* GetMaterialModel() const { return m_Model; }
    // -1 for an unknown name.
    int GetParameterIndex(const KelUnicodeString& name) const;
    // Fails without an active technique.
    HRESULT GetActiveTechnique(KelUnicodeString& name) const;
    void SetActiveTechnique(const KelUnicodeString& name) { m_Technique = name; }

    HRESULT GetParameterValue1i(int index, int32_t& value) const;
    HRESULT GetParameterValue1f(int index, float& value) const;
    HRESULT GetParameterValue2f(int index, float& x, float& y) const;
    HRESULT GetParameterValue3f(int index, float& x, float& y, float& z) const;
    HRESULT GetParameterValue4f(int index, float& x, float& y, float& z, float& w) const;
    HRESULT GetParameterValuesf(int index, float out[16]) const;
    HRESULT GetParameterValuesi(int index, int32_t out[64]) const;

    // Either may succeed with an empty pointer.
    HRESULT GetParameterPerformanceTexture(int index, IRurTexturePtr& texture) const;
    HRESULT GetParameterTexture(int index, IRurTexturePtr& texture) const;
    HRESULT GetParameterSampler(int index, RurMaterialTextureSampler& sampler) const;

    HRESULT IsMADSupported(int index, bool& supported) const;
    HRESULT GetParameterMADModifier1f(int index, float& multiplier, float& addend) const;
    HRESULT GetParameterMADModifier3f(int index, float& multiplierX, float& multiplierY, float& multiplierZ,
                                      float& addendX, float& addendY, float& addendZ) const;

private:
    const Value* _Find(int index) const;

    RurMaterialModel* m_Model;
    KelUnicodeString m_Technique;
    std::map<int, Value> m_Values;
};
