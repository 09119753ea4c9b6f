/*
 * Answers a program's questions about a draw by name: options, material parameters, textures and
 * the bytes of constant buffers. The constructor merges the options and collects the filled
 * buffers, which FindVariable searches later. Texture lookups and GetTexels also depend on public
 * members such as m_PassTextures, m_Targets and m_PointScale, so these must be set before a
 * program asks. The material is held by reference and must outlive the object.
 */
#include "Kiln/programs/vProgramInputs.h"

#include "Kiln/vConstantBuffers.h"
#include "Kiln/vMaterial.h"
#include "Kiln/vTextureResource.h"

#include <Anvil/vGraphicsCore.h>

#include <algorithm>

vProgramInputs::vProgramInputs(const vMaterial& material, vShaderOptions::Options passOptions,
                               const vConstantBuffers& constantBuffers, uint32_t pass, uint32_t view)
    : m_Material(material),
      m_Options(vShaderOptions::CombineOptions(passOptions, material.GetOptions())),
      m_View(view) {
    for (const ONK::vSmartPtr<vConstantBufferDesc>& buffer : material.GetEffect()->GetConstantBuffers()) {
        // A buffer without values is left out, so its variables count as not found and GetVariable
        // returns its default.
        if (const uint8_t* const values = constantBuffers.Find(pass, material, *buffer, view)) {
            m_Buffers.push_back({buffer, values});
        }
    }
}

std::string_view vProgramInputs::GetTechnique() const {
    return m_Material.GetTechniqueName();
}

// The default doubles as the output: the material overwrites it if it has the parameter.
float vProgramInputs::GetFloat(const char* name, float missing) const {
    m_Material.GetParameterFloat(name, missing);
    return missing;
}

int32_t vProgramInputs::GetInt(const char* name, int32_t missing) const {
    m_Material.GetParameterInt(name, missing);
    return missing;
}

// The array's length picks the overload, so GetFloats compiles only for 2, 3, 4 or 16 numbers.
void vProgramInputs::_GetFloats(const char* name, std::array<float, 2>& values) const {
    m_Material.GetParameterFloat2(name, values.data());
}
void vProgramInputs::_GetFloats(const char* name, std::array<float, 3>& values) const {
    m_Material.GetParameterFloat3(name, values.data());
}
void vProgramInputs::_GetFloats(const char* name, std::array<float, 4>& values) const {
    m_Material.GetParameterFloat4(name, values.data());
}
void vProgramInputs::_GetFloats(const char* name, std::array<float, 16>& values) const {
    m_Material.GetParameterMatrix(name, values.data());
}

const std::vector<std::string>& vProgramInputs::GetTextureNames() const {
    return m_Material.GetEffect()->GetTextureNames();
}

vTexturePart vProgramInputs::FindTexture(const char* name) const {
    const auto ofPass = std::ranges::find(m_PassTextures, name, &Texture::m_Name);
    if (ofPass != m_PassTextures.end()) {
        return ofPass->m_Part;
    }
    if (vTextureResource* texture = nullptr; m_Material.GetParameterTexture(name, texture) >= 0) {
        return vTexturePart::GetWhole(texture->GetHandle());
    }
    return m_FindBound ? m_FindBound(name) : vTexturePart();
}

vTextureSampler vProgramInputs::GetTexture(const char* name, const char* sampler,
                                           const vSampler::Desc& missing) const {
    const vTexturePart part = FindTexture(name);
    if (part.m_Texture == 0) {
        return {};
    }
    // Tells the sampler that the pass also draws into the texture it reads.
    const bool isTarget = std::ranges::find(m_Targets, part.m_Texture) != m_Targets.end();
    if (const vSampler::Desc* const desc =
            vGraphicsCore::GetSamplerDesc(m_Material.GetParameterSampler(sampler))) {
        return {part, *desc, isTarget};
    }
    // The material's own sampler goes first, then the effect's declaration, then the caller's
    // default.
    const std::vector<vEffect::Sampler>& declared = m_Material.GetEffect()->GetSamplers();
    const auto found = std::ranges::find(declared, sampler, &vEffect::Sampler::m_Name);
    return {part, found != declared.end() ? found->m_Desc : missing, isTarget};
}

uint32_t vProgramInputs::GetTexels(float length, uint32_t most) const {
    const float texels = length * m_PointScale;
    // Limited before the cast, as a float too large for the integer would be undefined. A length
    // of 1.3 at a scale of 2 gives 2.6, so 3 texels; 1 or less, or NaN, gives 1.
    return texels > 1 ? static_cast<uint32_t>(std::min(texels, static_cast<float>(most)) + 0.5f) : 1;
}

std::span<const uint8_t> vProgramInputs::FindVariable(std::string_view name) const {
    for (const Buffer& buffer : m_Buffers) {
        const std::vector<vConstantBufferDesc::Variable>& variables = buffer.m_Desc->GetVariables();
        const auto found = std::ranges::find(variables, name, &vConstantBufferDesc::Variable::m_Name);
        if (found != variables.end()) {
            // Points into the buffer's memory without copying, so it is valid only as long as that
            // is.
            return {buffer.m_Values + found->m_Offset, found->m_Size};
        }
    }
    return {};
}
