/*
 * Holds what an effect declares and resolves it on request. Construction looks nothing up:
 * constant buffers are fetched by name from the resource manager when asked for, and the table of
 * declared names is built from them and from the effect's own textures, samplers and parameters.
 * Both results are cached under one mutex, but only once every named buffer was found, so that
 * buffers which turn up late still count. Fixed-function states are merged anew for each request
 * from the words of a technique's name.
 */
#include <Bedrock/KelReports.h>
#include <Kiln/vEffect.h>
#include <Kiln/vResourceManager.h>

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

namespace {

vParameterTable::Type GetValueType(vEffectParameter::Type type) {
    using Type = vParameterTable::Type;
    // Indexed by the number of the effect's type, so the order must follow that enum: eColor is 5
    // and gives Float4. Numbers past the end, such as eHidden, become Any.
    constexpr Type kTypes[] = {Type::Float,  Type::Float,  Type::Float,  Type::Float2,
                               Type::Float3, Type::Float4, Type::Matrix, Type::Int};
    return type < std::size(kTypes) ? kTypes[type] : Type::Any;
}

void Declare(vParameterTable& table, const std::string& name, vEffectParameter::Type type,
             std::span<const uint32_t> value) {
    using Slot = vParameterTable::Slot;
    if (type == vEffectParameter::eTexture) {
        table.Set({Slot::Texture, name}, vParameterTable::Type::Handle, {});
    } else {
        table.Set({Slot::Value, name}, GetValueType(type), value);
    }
}

}  // namespace

vConstantBufferDesc::vConstantBufferDesc(bool material, std::vector<Variable> variables)
    : m_Material(material), m_Variables(std::move(variables)) {
    for (Variable& variable : m_Variables) {
        if (variable.m_Size == 0) {
            variable.m_Size = variable.m_Type == vEffectParameter::eMatrix ? 64 : 16;
        }
        variable.m_Offset = m_Size;
        // Rounds each size up to 16 bytes, so that every offset is a multiple of 16. Sizes of 4,
        // 64 and 20 give the offsets 0, 16 and 80 and a total of 112.
        m_Size += (variable.m_Size + 15) / 16 * 16;
    }
}

vConstantBufferDesc* vConstantBufferDesc::CreateInstance(bool material, std::vector<Variable> variables) {
    return new vConstantBufferDesc(material, std::move(variables));
}

vEffect::vEffect(Desc desc) : m_Desc(std::move(desc)) {
    for (const Sampler& sampler : m_Desc.m_Samplers) {
        m_SamplerNames.push_back(sampler.m_Name);
    }
}

vEffect* vEffect::CreateInstance() {
    return CreateInstance(Desc());
}

vEffect* vEffect::CreateInstance(Desc desc) {
    return new vEffect(std::move(desc));
}

uint32_t vEffect::GetTechniqueCount() const {
    return static_cast<uint32_t>(m_Desc.m_Techniques.size());
}

const char* vEffect::GetTechniqueName(uint32_t index) const {
    return index < m_Desc.m_Techniques.size() ? m_Desc.m_Techniques[index].c_str() : nullptr;
}

uint32_t vEffect::GetTechniqueIndex(const vEffect* effect, const char* name) {
    if (!effect || !name) {
        return 0;
    }
    const std::vector<std::string>& names = effect->m_Desc.m_Techniques;
    const auto found = std::find(names.begin(), names.end(), name);
    return found != names.end() ? static_cast<uint32_t>(found - names.begin()) : 0;
}

vEffect::States vEffect::GetStates(std::string_view technique) const {
    States states;
    const auto add = [&](std::string_view word) {
        for (const States& entry : m_Desc.m_States) {
            if (entry.m_Technique == word) {
                vRasterizerStructs_Override::ResolveInPlace(states.m_Rasterizer, entry.m_Rasterizer, 2, 2);
                vRasterizerStructs_Override::ResolveInPlace(states.m_DepthStencil, entry.m_DepthStencil, 2,
                                                            2);
                vRasterizerStructs_Override::ResolveInPlace(states.m_Blend, entry.m_Blend, 2, 2);
            }
        }
    };
    add({});
    while (!technique.empty()) {
        // Without a further dot, find returns npos and the minimum takes the rest. "A.B" yields
        // "A", drops two characters, then yields "B" and ends.
        const size_t length = std::min(technique.find('.'), technique.size());
        // An empty word, as between two dots, would match the nameless entries and apply them
        // again over the states of earlier words.
        if (length != 0) {
            add(technique.substr(0, length));
        }
        technique.remove_prefix(std::min(length + 1, technique.size()));
    }
    return states;
}

std::vector<ONK::vSmartPtr<vConstantBufferDesc>> vEffect::GetConstantBuffers() const {
    const std::lock_guard lock(m_Mutex);
    // Equal counts mean that nothing is missing; an effect that names no buffers returns here at
    // once, even without a resource manager.
    if (m_ConstantBuffers.size() == m_Desc.m_ConstantBuffers.size()) {
        return m_ConstantBuffers;
    }
    std::vector<ONK::vSmartPtr<vConstantBufferDesc>> buffers;
    vResourceManager* const manager = vResourceManager::GetInstance();
    for (const std::string& name : m_Desc.m_ConstantBuffers) {
        const ONK::vSmartPtr<vResource> resource =
            manager ? manager->Get("ConstantBuffer", name.c_str()) : nullptr;
        // A resource that is missing or of another class is left out, which keeps the count short
        // and makes the next call search again.
        if (auto* const buffer = dynamic_cast<vConstantBufferDesc*>(resource.Get())) {
            buffers.emplace_back(buffer);
        }
    }
    m_ConstantBuffers = buffers;
    return buffers;
}

std::shared_ptr<const vParameterTable> vEffect::GetDeclaredParameters() const {
    // Must come before the lock: GetConstantBuffers takes the same mutex, which isn't recursive.
    const std::vector<ONK::vSmartPtr<vConstantBufferDesc>> buffers = GetConstantBuffers();
    const std::lock_guard lock(m_Mutex);
    if (m_Declared) {
        return m_Declared;
    }
    auto table = std::make_shared<vParameterTable>();
    const bool complete = buffers.size() == m_Desc.m_ConstantBuffers.size();
    for (const ONK::vSmartPtr<vConstantBufferDesc>& buffer : buffers) {
        if (buffer->IsMaterialConstBuffer()) {
            for (const vConstantBufferDesc::Variable& variable : buffer->GetVariables()) {
                Declare(*table, variable.m_Name, variable.m_Type, {});
            }
        }
    }
    for (const std::string& name : m_Desc.m_Textures) {
        Declare(*table, name, vEffectParameter::eTexture, {});
    }
    for (const Sampler& sampler : m_Desc.m_Samplers) {
        table->Set({vParameterTable::Slot::Sampler, sampler.m_Name}, vParameterTable::Type::Handle, {});
    }
    // Last: these carry the defaults of variables that a constant buffer declares too.
    for (const vEffectParameter& parameter : m_Desc.m_Parameters) {
        Declare(*table, parameter.m_Name, parameter.m_Type, parameter.m_Default);
    }
    // A table that lacks some buffer's variables is handed out but not kept, so a later call can
    // build the full one.
    if (complete) {
        m_Declared = table;
    }
    return table;
}

bool vEffect::IsOptionDeclared(const char* name) const {
    return std::find(m_Desc.m_Options.begin(), m_Desc.m_Options.end(), name) != m_Desc.m_Options.end();
}

void vEffect::ClearRuntimeShaders() {
    KelReports::Add({.kind = KelReport::Kind::Call, .channel = "vEffect::ClearRuntimeShaders"});
}
