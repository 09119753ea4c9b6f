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
    : m_Material(material), m_Variables(std::move(variables)) {}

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

std::shared_ptr<const vParameterTable> vEffect::GetDeclaredParameters() const {
    const std::lock_guard lock(m_Mutex);
    if (m_Declared) {
        return m_Declared;
    }
    auto table = std::make_shared<vParameterTable>();
    bool complete = true;
    for (const std::string& name : m_Desc.m_ConstantBuffers) {
        vResourceManager* const manager = vResourceManager::GetInstance();
        const ONK::vSmartPtr<vResource> resource =
            manager ? manager->Get("ConstantBuffer", name.c_str()) : nullptr;
        const auto* const buffer = dynamic_cast<const vConstantBufferDesc*>(resource.Get());
        complete &= buffer != nullptr;
        if (buffer && buffer->IsMaterialConstBuffer()) {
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
