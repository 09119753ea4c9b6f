/*
 * Keeps parameters as 32-bit words in a table keyed by slot and name. The typed setters end in
 * _Set, which checks them against what the effect declares, and the getters in _Get, which falls
 * back to the declared values. Textures take a detour: the table holds an index into m_Textures,
 * where a binding has either the texture or the name of one that wasn't found yet. Prepare has to
 * run before drawing, as it looks for those again and makes the bind command. A setter that fails
 * leaves the material as it was.
 */
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vEffect.h>
#include <Kiln/vExecutionContext.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vHash.h>
#include <Windows/HResult.h>

#include <atomic>
#include <cstring>
#include <utility>

using Slot = vParameterTable::Slot;
using Type = vParameterTable::Type;

namespace {

constexpr uint32_t kMatrixWords = 16;
constexpr uint32_t kMostWords = 0x10000;  // more than any constant buffer holds

// Effects list whatever a shader reads through a view among their textures; those that the system fills
// itself may also be hidden parameters.
bool DeclaresResource(const vParameterTable& declared, std::string_view name) {
    const vParameterTable::Entry* const value = declared.Find({Slot::Value, name});
    return declared.Find({Slot::Texture, name}) || (value && value->m_Type == Type::Any);
}

// Null when there is no manager, when it has nothing of that name, or when what it has is no
// vTextureResource. Without load the manager is asked not to fetch what it lacks.
ONK::vSmartPtr<vTextureResource> FindTexture(const std::string& resource, bool load = true) {
    vResourceManager* const manager = vResourceManager::GetInstance();
    return manager ? dynamic_cast<vTextureResource*>(manager->Get("Texture", resource.c_str(), load))
                   : nullptr;
}

}  // namespace

// An effect that declares neither parameters nor options gives nothing to check against, so its
// materials accept any name. m_TakesEverything is computed from m_Declared, which therefore has to
// come first in the class. The effect is used at once and must not be null; CreateInstance sees to
// that.
vMaterial::vMaterial(vEffect* effect)
    : m_Effect(effect),
      m_Declared(effect->GetDeclaredParameters()),
      m_TakesEverything(m_Declared->IsEmpty() && effect->GetOptionNames().empty()) {}

vMaterial::~vMaterial() = default;

vMaterial* vMaterial::CreateInstance(vEffect* effect) {
    return effect ? new vMaterial(effect) : nullptr;
}

// Values and bindings have to go together, since the table holds indices into m_Textures: one that
// stayed behind would point past the end. The effect and the sampler names remain.
void vMaterial::Reset() {
    m_Values.Clear();
    m_Textures.clear();
    m_HasMissingTextures = false;
    m_Options = {};
    m_Technique = 0;
}

// The effect stays this material's own, and the values are taken over without a check against its
// declarations. Copying the table and the bindings as a pair keeps the indices right.
void vMaterial::CloneFrom(const vMaterial* source) {
    if (!source || source == this) {
        return;
    }
    m_Values = source->m_Values;
    m_Textures = source->m_Textures;
    m_HasMissingTextures = source->m_HasMissingTextures;
    for (TextureBinding& binding : m_Textures) {
        // Tries to load what the source was missing. m_HasMissingTextures may stay set though
        // everything was found; the next ResolveTextures corrects it.
        if (!binding.m_Missing.empty() && (binding.m_Texture = FindTexture(binding.m_Missing))) {
            binding.m_Missing.clear();
        }
    }
    m_SamplerNames = source->m_SamplerNames;
    m_Options = source->m_Options;
    // An index means something only within its own effect, so for another one the technique is
    // looked up by name.
    m_Technique = m_Effect == source->m_Effect
                      ? source->m_Technique
                      : vEffect::GetTechniqueIndex(m_Effect.Get(), source->GetTechniqueName());
}

uint64_t vMaterial::GetSizeInBytes() const {
    return sizeof(vMaterial) + m_Values.GetSizeInBytes() + m_Textures.capacity() * sizeof(TextureBinding);
}

// Nothing is stored unless all checks pass. Null pointers, a count of 0 and more than kMostWords
// are refused even when the material takes everything.
int32_t vMaterial::_Set(Slot slot, const char* name, Type type, const void* words, uint32_t count) {
    if (!name || !words || count == 0 || count > kMostWords) {
        return E_INVALIDARG;
    }
    const vParameterTable::Key key(slot, name);
    if (!m_TakesEverything) {
        const vParameterTable::Entry* const declared = m_Declared->Find(key);
        // Values and samplers need an entry in their own slot, of the same type or of Any: an Int
        // for a declared Float is refused. For textures, images and buffers the name alone
        // decides.
        const bool fits = slot == Slot::Value || slot == Slot::Sampler
                              ? declared && (declared->m_Type == Type::Any || declared->m_Type == type)
                              : DeclaresResource(*m_Declared, name);
        if (!fits) {
            return E_INVALIDARG;
        }
    }
    m_Values.Set(key, type, {static_cast<const uint32_t*>(words), count});
    return S_OK;
}

// Writes to words only on success, which the getters with defaults rely on. The material's own
// entry hides the declared one, even if it is too short for the count asked for. A longer entry is
// fine: its first words are copied.
int32_t vMaterial::_Get(Slot slot, const char* name, Type type, void* words, uint32_t count) const {
    if (!name || !words) {
        return E_INVALIDARG;
    }
    const vParameterTable::Key key(slot, name);
    const vParameterTable* table = &m_Values;
    const vParameterTable::Entry* entry = table->Find(key);
    if (!entry) {
        table = m_Declared.get();
        entry = table->Find(key);
    }
    if (!entry || entry->m_Count < count || (entry->m_Type != type && entry->m_Type != Type::Any)) {
        return E_FAIL;
    }
    std::memcpy(words, table->GetWords(*entry).data(), count * sizeof(uint32_t));
    return S_OK;
}

int32_t vMaterial::SetParameterInt(const char* name, int32_t value) {
    return _Set(Slot::Value, name, Type::Int, &value, 1);
}

// Stored as an Int of 0 or 1, so the effect has to declare it as Int or Any. The getter takes any
// number but 0 for true.
int32_t vMaterial::SetParameterBool(const char* name, bool value) {
    return SetParameterInt(name, value);
}

int32_t vMaterial::SetParameterFloat(const char* name, float value) {
    return _Set(Slot::Value, name, Type::Float, &value, 1);
}

int32_t vMaterial::SetParameterFloat2(const char* name, float x, float y) {
    const float values[] = {x, y};
    return SetParameterFloat2(name, values);
}

int32_t vMaterial::SetParameterFloat2(const char* name, const float* values) {
    return _Set(Slot::Value, name, Type::Float2, values, 2);
}

int32_t vMaterial::SetParameterFloat3(const char* name, float x, float y, float z) {
    const float values[] = {x, y, z};
    return SetParameterFloat3(name, values);
}

int32_t vMaterial::SetParameterFloat3(const char* name, const float* values) {
    return _Set(Slot::Value, name, Type::Float3, values, 3);
}

int32_t vMaterial::SetParameterFloat4(const char* name, float x, float y, float z, float w) {
    const float values[] = {x, y, z, w};
    return SetParameterFloat4(name, values);
}

int32_t vMaterial::SetParameterFloat4(const char* name, const float* values) {
    return _Set(Slot::Value, name, Type::Float4, values, 4);
}

int32_t vMaterial::SetParameterIntv(const char* name, const int32_t* values, uint32_t count) {
    return _Set(Slot::Value, name, Type::Int, values, count);
}

int32_t vMaterial::SetParameterMatrix(const char* name, const float* values) {
    return SetParameterMatrixv(name, values, 1);
}

int32_t vMaterial::SetParameterMatrixv(const char* name, const float* values, uint32_t count) {
    // Tested before the multiplication, which could wrap: 0x10000001 matrices times 16 words would
    // come out as 16. The most that pass are 0x10000 / 16 = 4096.
    return count <= kMostWords / kMatrixWords
               ? _Set(Slot::Value, name, Type::Matrix, values, count * kMatrixWords)
               : E_INVALIDARG;
}

// Null unbinds: the name keeps its index, but the binding there is empty and GetParameterTexture
// fails.
int32_t vMaterial::SetParameterTexture(const char* name, vTextureResource* texture) {
    return _BindTexture(name, {texture, {}});
}

// A texture that can't be found is no error: its name is kept in the binding and ResolveTextures
// asks for it again later. A null or empty resource name unbinds.
int32_t vMaterial::SetParameterTextureFromResourceName(const char* name, const char* resource) {
    if (!resource || !*resource) {
        return SetParameterTexture(name, nullptr);
    }
    TextureBinding binding{FindTexture(resource), {}};
    if (!binding.m_Texture) {
        binding.m_Missing = resource;
    }
    return _BindTexture(name, std::move(binding));
}

// A name keeps its index once it has one. With two bindings a new name gets 2, and setting it
// again replaces binding 2. _Set comes before the vector grows, so a refused name leaves no unused
// binding; it also turns down a null name.
int32_t vMaterial::_BindTexture(const char* name, TextureBinding binding) {
    uint32_t index = 0;
    if (!name || FAILED(_GetBindingIndex(name, index))) {
        index = static_cast<uint32_t>(m_Textures.size());
        if (const int32_t code = _Set(Slot::Texture, name, Type::Handle, &index, 1); FAILED(code)) {
            return code;
        }
        m_Textures.emplace_back();
    }
    // Only ever switched on here, because other bindings may still be missing theirs.
    m_HasMissingTextures |= !binding.m_Missing.empty();
    m_Textures[index] = std::move(binding);
    return S_OK;
}

int32_t vMaterial::SetParameterSampler(const char* name, handletd<vSampler> sampler) {
    const auto handle = static_cast<uint32_t>(sampler);
    return _Set(Slot::Sampler, name, Type::Handle, &handle, 1);
}

int32_t vMaterial::SetParameterImage(const char* name, uint32_t image) {
    return _Set(Slot::Image, name, Type::Handle, &image, 1);
}

int32_t vMaterial::SetParameterBuffer(const char* name, uint32_t buffer) {
    return _Set(Slot::Buffer, name, Type::Handle, &buffer, 1);
}

int32_t vMaterial::SetParameterUnorderedBuffer(const char* name, uint32_t buffer) {
    return _Set(Slot::UnorderedBuffer, name, Type::Handle, &buffer, 1);
}

int32_t vMaterial::GetParameterInt(const char* name, int32_t& value) const {
    return _Get(Slot::Value, name, Type::Int, &value, 1);
}

int32_t vMaterial::GetParameterBool(const char* name, bool& value) const {
    int32_t number = 0;
    const int32_t code = GetParameterInt(name, number);
    if (SUCCEEDED(code)) {
        value = number != 0;
    }
    return code;
}

int32_t vMaterial::GetParameterFloat(const char* name, float& value) const {
    return _Get(Slot::Value, name, Type::Float, &value, 1);
}

int32_t vMaterial::GetParameterFloat2(const char* name, float& x, float& y) const {
    // Starts from the caller's numbers, so that a failed read writes them back unchanged. The
    // versions with three and four components do the same.
    float values[] = {x, y};
    const int32_t code = GetParameterFloat2(name, values);
    x = values[0];
    y = values[1];
    return code;
}

int32_t vMaterial::GetParameterFloat2(const char* name, float* values) const {
    return _Get(Slot::Value, name, Type::Float2, values, 2);
}

int32_t vMaterial::GetParameterFloat3(const char* name, float& x, float& y, float& z) const {
    float values[] = {x, y, z};
    const int32_t code = GetParameterFloat3(name, values);
    x = values[0];
    y = values[1];
    z = values[2];
    return code;
}

int32_t vMaterial::GetParameterFloat3(const char* name, float* values) const {
    return _Get(Slot::Value, name, Type::Float3, values, 3);
}

int32_t vMaterial::GetParameterFloat4(const char* name, float& x, float& y, float& z, float& w) const {
    float values[] = {x, y, z, w};
    const int32_t code = GetParameterFloat4(name, values);
    x = values[0];
    y = values[1];
    z = values[2];
    w = values[3];
    return code;
}

int32_t vMaterial::GetParameterFloat4(const char* name, float* values) const {
    return _Get(Slot::Value, name, Type::Float4, values, 4);
}

int32_t vMaterial::GetParameterIntv(const char* name, int32_t* values, uint32_t count) const {
    return _Get(Slot::Value, name, Type::Int, values, count);
}

int32_t vMaterial::GetParameterMatrix(const char* name, float* values) const {
    return GetParameterMatrixv(name, values, 1);
}

int32_t vMaterial::GetParameterMatrixv(const char* name, float* values, uint32_t count) const {
    return count <= kMostWords / kMatrixWords
               ? _Get(Slot::Value, name, Type::Matrix, values, count * kMatrixWords)
               : E_INVALIDARG;
}

int32_t vMaterial::_GetBindingIndex(const char* name, uint32_t& index) const {
    return _Get(Slot::Texture, name, Type::Handle, &index, 1);
}

// Fails for an unknown name as well as for a binding that is empty or still missing its texture,
// and then leaves the argument alone.
int32_t vMaterial::GetParameterTexture(const char* name, vTextureResource*& texture) const {
    uint32_t index = 0;
    if (FAILED(_GetBindingIndex(name, index)) || !m_Textures[index].m_Texture) {
        return E_FAIL;
    }
    texture = m_Textures[index].m_Texture.Get();
    return S_OK;
}

// The result code is dropped: a handle of 0 comes back when nothing is set or declared.
handletd<vSampler> vMaterial::GetParameterSampler(const char* name) const {
    uint32_t handle = 0;
    _Get(Slot::Sampler, name, Type::Handle, &handle, 1);
    return handletd<vSampler>(handle);
}

int32_t vMaterial::GetParameterImage(const char* name, uint32_t& image) const {
    return _Get(Slot::Image, name, Type::Handle, &image, 1);
}

int32_t vMaterial::GetParameterBuffer(const char* name, uint32_t& buffer) const {
    return _Get(Slot::Buffer, name, Type::Handle, &buffer, 1);
}

int32_t vMaterial::GetParameterUnorderedBuffer(const char* name, uint32_t& buffer) const {
    return _Get(Slot::UnorderedBuffer, name, Type::Handle, &buffer, 1);
}

int32_t vMaterial::SetTechnique(const char* name) {
    const uint32_t index = vEffect::GetTechniqueIndex(m_Effect.Get(), name);
    const char* const found = m_Effect->GetTechniqueName(index);
    // An index alone doesn't prove that the name was found, so the name at that index is compared
    // with the one asked for.
    if (!name || !found || std::strcmp(found, name) != 0) {
        return E_INVALIDARG;
    }
    m_Technique = index;
    return S_OK;
}

const char* vMaterial::GetTechniqueName() const {
    const char* const name = m_Effect->GetTechniqueName(m_Technique);
    return name ? name : "";
}

// Names set here replace the effect's list as a whole; setting an empty list brings the effect's
// back. The reference is into the material or its effect, so it must not outlive them.
const std::vector<std::string>& vMaterial::GetSamplerNames() const {
    return m_SamplerNames.empty() ? m_Effect->GetSamplerNames() : m_SamplerNames;
}

void vMaterial::SetSamplerNames(std::vector<std::string> names) {
    m_SamplerNames = std::move(names);
}

int32_t vMaterial::EnableOption(const char* name, uint16_t value) {
    if (!_TakesOption(name)) {
        return E_INVALIDARG;
    }
    m_Options = vShaderOptions::EnableOption(m_Options, name, value);
    return S_OK;
}

int32_t vMaterial::DisableOption(const char* name) {
    if (!_TakesOption(name)) {
        return E_INVALIDARG;
    }
    m_Options = vShaderOptions::DisableOption(m_Options, name);
    return S_OK;
}

// The same rule as for parameters: the effect has to declare the option, unless the material takes
// everything. Null and empty names are refused in either case.
bool vMaterial::_TakesOption(const char* name) const {
    return name && *name && (m_TakesEverything || m_Effect->IsOptionDeclared(name));
}

// Changes with the values, with the texture a binding holds and with that texture's contents.
// Technique and options aren't in it; vLampSight adds them to its keys itself. Being const, it
// looks up missing textures without binding them, so the number already changes when one turns up.
uint64_t vMaterial::GetVersion() const {
    uint64_t version = m_Values.GetHash();
    for (const TextureBinding& binding : m_Textures) {
        // A missing one that is there by now will be bound before it is drawn.
        const ONK::vSmartPtr<vTextureResource> texture =
            binding.m_Missing.empty() ? binding.m_Texture : FindTexture(binding.m_Missing, false);
        const uint32_t handle = texture ? texture->GetHandle() : 0;
        version = ONK::Mix(ONK::Mix(version, handle), vGraphicsCore::GetTextureVersion(handle));
    }
    return version;
}

void vMaterial::ResolveTextures() {
    if (!m_HasMissingTextures) {
        return;
    }
    // Cleared first and set again for what is still missing, so once everything is bound later
    // calls return at once.
    m_HasMissingTextures = false;
    for (TextureBinding& binding : m_Textures) {
        if (binding.m_Missing.empty()) {
            continue;
        }
        // Without a look into the folders, as each pass asks.
        binding.m_Texture = FindTexture(binding.m_Missing, false);
        if (binding.m_Texture) {
            binding.m_Missing.clear();
        } else {
            m_HasMissingTextures = true;
        }
    }
}

// Textures are resolved first, so that one found just now is prepared in the same call.
void vMaterial::Prepare(uint32_t, const void*, uint32_t, vRuntimeMaterial& runtime, uint32_t, uint32_t) {
    // Sets are only names to the graphics core, which draws nothing with them.
    static std::atomic<uint32_t> s_LastSet = 0;

    ResolveTextures();
    for (const TextureBinding& binding : m_Textures) {
        if (binding.m_Texture) {
            binding.m_Texture->Prepare();
        }
    }
    // The counter is shared by all materials and atomic, so threads get different numbers, from 1
    // on. Another thread may count in between, so the second need not follow the first directly.
    runtime.m_DescriptorSet = ++s_LastSet;
    runtime.m_SamplerSet = ++s_LastSet;
    vCommandList bind;
    bind.Append({{}, vBindMaterialCommand{0, runtime.m_DescriptorSet, runtime.m_SamplerSet}});
    runtime.m_CommandGroup = vCmdGroupManager::CreateActionCommand(bind);
}
