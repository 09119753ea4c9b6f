#pragma once
#include <Anvil/vRenderStates.h>
#include <Anvil/vSampler.h>
#include <Kiln/vParameterTable.h>
#include <Kiln/vResource.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

// What kind of value an effect's parameter takes.
struct vEffectParameter {
    enum Type : uint32_t {
        eFloat = 0,  // 1 and 2 are floats as well
        eFloat2 = 3,
        eFloat3 = 4,
        eColor = 5,
        eMatrix = 6,
        eInt = 7,
        eTexture = 8,
        eHidden = 12,  // set by the system, not offered to users; takes any value
    };

    std::string m_Name;
    Type m_Type = eFloat;
    // The default value: bits of 32-bit floats or integers in the type's number, empty when there is none.
    std::vector<uint32_t> m_Default;
};

// Variables of one constant buffer, as its file declares them.
class vConstantBufferDesc : public vResource {
public:
    struct Variable {
        std::string m_Name;
        vEffectParameter::Type m_Type = vEffectParameter::eFloat;
        float m_Minimum = 0;
        float m_Maximum = 0;
        float m_Step = 0;
        std::string m_Semantic{};  // what fills it; empty: nothing
        uint32_t m_Size = 0;       // bytes; 0: as the type asks for
        uint32_t m_Offset = 0;     // set when the buffer is made: a multiple of 16, in the order of the list
    };

    static vConstantBufferDesc* CreateInstance(bool material, std::vector<Variable> variables);

    bool IsMaterialConstBuffer() const { return m_Material; }  // filled from materials, not by semantics
    const std::vector<Variable>& GetVariables() const { return m_Variables; }
    uint32_t GetSize() const { return m_Size; }  // bytes

private:
    vConstantBufferDesc(bool material, std::vector<Variable> variables);

    bool m_Material;
    std::vector<Variable> m_Variables;
    uint32_t m_Size = 0;
};

// What a material can be filled with: techniques and the names that the effect's shaders read. Never changes
// once made, so that all threads may read it.
class vEffect : public vResource {
public:
    struct Sampler {
        std::string m_Name;
        vSampler::Desc m_Desc;
    };
    struct DepthBias {
        int32_t m_Units = 0;
        float m_Slope = 0;
    };
    struct DepthMode {
        uint8_t m_DepthTest = 1;
    };
    // Background: as Alpha, but with an alpha of 0 in the picture. Effect: as Premultiplied, but the picture
    // keeps its alpha.
    enum class BlendMode { Replace, Alpha, Premultiplied, Invert, Background, Effect, Count };
    // Fixed-function states. They claim only what they set.
    struct States {
        std::string m_Technique;
        vRasterizerState::Desc m_Rasterizer;
        vDepthStencilState::Desc m_DepthStencil;
        vBlendState::Desc m_Blend;
    };
    struct Desc {
        std::vector<std::string> m_Techniques;
        std::vector<std::string> m_Options;
        std::vector<std::string> m_Textures;
        std::vector<std::string> m_ConstantBuffers;
        std::vector<std::string> m_Inherits;
        std::vector<vEffectParameter> m_Parameters;
        std::vector<Sampler> m_Samplers;
        std::vector<DepthBias> m_DepthBiases;
        std::vector<DepthMode> m_DepthModes;
        std::vector<States> m_States;
        std::string m_Program;
        bool m_Transparent = false;
        bool m_AlphaTest = false;
    };

    static vEffect* CreateInstance();  // declares nothing
    static vEffect* CreateInstance(Desc desc);

    uint32_t GetTechniqueCount() const;
    const char* GetTechniqueName(uint32_t index) const;  // null past the last
    // 0 without effect, name or match.
    static uint32_t GetTechniqueIndex(const vEffect* effect, const char* name);

    bool IsTransparent() const { return m_Desc.m_Transparent; }
    bool IsAlphaTest() const { return m_Desc.m_AlphaTest; }

    const std::vector<std::string>& GetConstantBufferNames() const { return m_Desc.m_ConstantBuffers; }
    const std::vector<std::string>& GetTextureNames() const { return m_Desc.m_Textures; }
    const std::vector<std::string>& GetInheritanceNames() const { return m_Desc.m_Inherits; }
    const std::vector<std::string>& GetOptionNames() const { return m_Desc.m_Options; }
    const std::vector<vEffectParameter>& GetParameters() const { return m_Desc.m_Parameters; }
    const std::vector<Sampler>& GetSamplers() const { return m_Desc.m_Samplers; }
    const std::vector<std::string>& GetSamplerNames() const { return m_SamplerNames; }
    const std::vector<DepthBias>& GetDepthBiases() const { return m_Desc.m_DepthBiases; }
    const std::vector<DepthMode>& GetDepthModes() const { return m_Desc.m_DepthModes; }

    // The program of the software device that draws with this effect; empty when there is none.
    const std::string& GetProgramName() const { return m_Desc.m_Program; }
    // What a technique claims. Its name is words with dots between them, and each word brings the states that
    // stand under it; those without a name come first and belong to all.
    States GetStates(std::string_view technique) const;
    // The constant buffers that were found, as long as one is missing asked for again.
    std::vector<ONK::vSmartPtr<vConstantBufferDesc>> GetConstantBuffers() const;

    // Every name that materials may set, with its type and default: parameters, textures, samplers and the
    // variables of its material constant buffers. Empty when the effect declares nothing and so takes
    // everything.
    std::shared_ptr<const vParameterTable> GetDeclaredParameters() const;
    bool IsOptionDeclared(const char* name) const;

    // Compiled shaders are kept by the back end only; the call is recorded.
    static void ClearRuntimeShaders();

private:
    explicit vEffect(Desc desc);

    const Desc m_Desc;
    std::vector<std::string> m_SamplerNames;
    mutable std::mutex m_Mutex;  // guards the next one, which is built for the first material
    mutable std::shared_ptr<const vParameterTable> m_Declared;
    mutable std::vector<ONK::vSmartPtr<vConstantBufferDesc>> m_ConstantBuffers;
};
