#pragma once
#include <Arbor/KelIShader.h>
#include <Arbor/KelReference.h>
#include <Bedrock/KelBaseUnknown.h>
#include <Spindle/KelString.h>

#include <array>
#include <cstdint>
#include <vector>

// The effect inside a shader abstraction, by name. Owned by count.
class KelStreamShaderEffect : public KelBaseUnknown {
public:
    const KelString& GetName() const { return m_Name; }
    void SetName(const KelString& name) { m_Name = name; }

private:
    KelString m_Name;
};

class KelShaderEffectAbstraction {
public:
    // Keeps a reference.
    void SetEffect(KelStreamShaderEffect* effect) { m_Effect = KelReference<KelStreamShaderEffect>(effect); }
    // Null without effect.
    const char* GetEffectName() const { return m_Effect ? m_Effect->GetName().c_str() : nullptr; }

private:
    KelReference<KelStreamShaderEffect> m_Effect;
};

// What documents keep of a shader. As it comes from them, a reference index may lie outside.
class KelShaderAbstraction {
public:
    void AddParameter(uint32_t index, KelShaderParameterType type, const KelString& name,
                      const float values[4], const KelString& text);
    uint32_t GetNbParameters() const { return static_cast<uint32_t>(m_Parameters.size()); }
    // Answers 1; 0 for an unknown parameter, which leaves the outputs alone.
    int GetParameter(uint32_t i, uint32_t& referenceIndex, KelShaderParameterType& type, KelString& name,
                     float out[4], KelString& text) const;
    // Null for an unknown parameter.
    const char* GetParameterName(uint32_t i) const;

    void SetEffect(const KelShaderEffectAbstraction& effect) { m_Effect = effect; }
    const KelShaderEffectAbstraction& GetEffect() const { return m_Effect; }

private:
    struct Parameter {
        uint32_t m_ReferenceIndex;
        KelShaderParameterType m_Type;
        KelString m_Name;
        std::array<float, 4> m_Values;
        KelString m_Text;
    };

    std::vector<Parameter> m_Parameters;
    KelShaderEffectAbstraction m_Effect;
};
