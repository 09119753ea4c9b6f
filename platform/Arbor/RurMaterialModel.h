#pragma once
#include <Arbor/RurMaterialBuilder.h>
#include <Spindle/KelUnicodeString.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <mutex>
#include <vector>

class KelIShader;

// What a material model says about one of its parameters. "MaterialUID" and "PLMID" are identifiers, not
// data.
struct RurMaterialParameter {
    enum Kind : uint32_t {
        eFloat = 1,
        eColor = 2,
        eTexture = 3,
        eInteger = 4,
        eKindMask = 15,
        eMultiplyAdd = 32,  // flag: has modifiers
    };

    KelUnicodeString m_Name;
    uint32_t m_ComponentCount = 1;
    uint32_t m_Kind = eFloat;
};

// The part of a material model that only the visualization knows.
class l_RurMaterialModel {
public:
    const RurMaterialTypeDesc& GetTypeDesc() const { return m_TypeDesc; }

    RurMaterialTypeDesc m_TypeDesc;
};

// A kind of scene material: its parameters, and the builder that makes renderer materials of it. Outlives its
// materials.
class RurMaterialModel {
public:
    using BuilderFactory = RurMaterialBuilder* (*)(const RurMaterialTypeDesc*);

    explicit RurMaterialModel(RurMaterialTypeDesc type, std::vector<RurMaterialParameter> parameters = {})
        : m_TypeDesc(type), m_Parameters(std::move(parameters)), m_Letter{type} {}
    RurMaterialModel(const RurMaterialModel&) = delete;
    RurMaterialModel& operator=(const RurMaterialModel&) = delete;

    // In a model with an effect of its own, index 0 stands for the effect.
    uint32_t GetParameterCount() const { return static_cast<uint32_t>(m_Parameters.size()); }
    HRESULT GetParameter(int index, RurMaterialParameter& parameter) const;
    // -1 for an unknown name.
    int GetParameterIndex(const KelUnicodeString& name) const;

    // Made on first use and kept to the end of the process. Null for a type without builder, and without
    // engine.
    RurMaterialBuilder* GetMaterialBuilder();
    // Set by the host once the engine is loaded.
    static void SetBuilderFactory(BuilderFactory factory);
    static bool HasBuilderFactory();

    KelIShader* GetShader() const { return m_Shader; }
    const RurMaterialTypeDesc& GetTypeDesc() const { return m_TypeDesc; }
    l_RurMaterialModel* GetLetter() { return &m_Letter; }

    KelIShader* m_Shader = nullptr;  // not owned

private:
    RurMaterialTypeDesc m_TypeDesc;
    std::vector<RurMaterialParameter> m_Parameters;
    l_RurMaterialModel m_Letter;
    std::mutex m_BuilderMutex;
    RurMaterialBuilder* m_Builder = nullptr;
};
