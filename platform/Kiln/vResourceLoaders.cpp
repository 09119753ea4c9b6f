/*
 * Builds effects, constant buffer descriptions and materials from JSON files. Each Load parses its
 * file, and object readers fill a description from the root object; they share one valid flag,
 * which can go from true to false but not back. When reading is done, Load looks at the flag and
 * gives null for a spoiled file. A material also names an effect, which LoadEffect finds through
 * the resource manager under one of three types. Parser, flag and description live on the stack of
 * one call, so the loaders keep no state.
 */
#include <Anvil/vSampler.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vResourceLoaders.h>
#include <Kiln/vResourceManager.h>
#include <OndixKernel/vJSON.h>
#include <Windows/HResult.h>

#include <array>
#include <bit>
#include <iterator>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

// Reads members of one object. A member that is missing keeps the value that was there; one of the wrong type
// spoils the whole file.
class ObjectReader {
public:
    ObjectReader(const ONK::vJSONParser& json, uint32_t object, bool& valid)
        : m_Json(json), m_Object(object), m_Valid(valid) {
        m_Valid &= json.GetType(object) == ONK::vJSONParser::eObject;
    }

    template <class T>
    void Read(const char* key, T& out) {
        const uint32_t entry = m_Json.Find(m_Object, key);
        // A missing member stops at the first test, so the value isn't touched and the flag stays.
        // The value is read just when the entry is there, and then a failed read spoils the file.
        m_Valid &= m_Json.GetType(entry) == ONK::vJSONParser::eNone || _ReadValue(entry, out);
    }

    bool Has(const char* key) const {
        return m_Json.GetType(m_Json.Find(m_Object, key)) != ONK::vJSONParser::eNone;
    }

    void ReadName(const char* key, std::string& out) {
        Read(key, out);
        // The name is required: when the member is missing, a text that was empty stays empty and
        // spoils the file too.
        m_Valid &= !out.empty();
    }

    // One of the first `count` numbers.
    template <class Enum>
    void ReadNumber(const char* key, Enum& out, int count) {
        // Goes through an int so that enums and plain integers share the check. When the member is
        // missing, the old value is checked instead. With count 3, the numbers 0 to 2 pass, and 3
        // or -1 spoils the file.
        int value = static_cast<int>(out);
        Read(key, value);
        m_Valid &= value >= 0 && value < count;
        out = static_cast<Enum>(value);
    }

    // Calls read(element, item) for every element of an array.
    template <class T, class Function>
    void ReadList(const char* key, std::vector<T>& out, Function read) {
        const uint32_t list = m_Json.Find(m_Object, key);
        const ONK::vJSONParser::EType type = m_Json.GetType(list);
        m_Valid &= type == ONK::vJSONParser::eNone || type == ONK::vJSONParser::eArray;
        // The first bad element ends the loop. Each item is added with its defaults and then
        // filled in place, so read must not keep the reference: the next item can move the list's
        // memory.
        for (uint32_t i = 0; m_Valid && i < m_Json.GetCount(list); ++i) {
            read(m_Json.GetChild(list, i), out.emplace_back());
        }
    }

    template <class T, class Function>
    void ReadObjects(const char* key, std::vector<T>& out, Function read) {
        ReadList(key, out, [&](uint32_t element, T& item) {
            // The element gets its own reader on the same flag, so a bad member deep inside also
            // ends the list outside.
            ObjectReader object(m_Json, element, m_Valid);
            read(object, item);
        });
    }

    // Chosen for lists of texts because a plain function wins over an equally good template. An
    // empty text spoils the file.
    void Read(const char* key, std::vector<std::string>& out) {
        ReadList(key, out, [this](uint32_t element, std::string& text) {
            m_Valid &= m_Json.Read(element, text) && !text.empty();
        });
    }

    // A number, a boolean or an array of numbers, as the parameter's type asks for.
    void ReadDefault(const char* key, vEffectParameter& parameter) {
        const uint32_t entry = m_Json.Find(m_Object, key);
        if (m_Json.GetType(entry) == ONK::vJSONParser::eNone) {
            return;
        }
        if (parameter.m_Type == vEffectParameter::eInt) {
            int value = 0;
            bool flag = false;
            // A boolean is tried first, and true is stored as 1. A number keeps its bits, so -1
            // becomes 0xFFFFFFFF.
            if (m_Json.Read(entry, flag)) {
                value = flag;
            } else {
                m_Valid &= m_Json.Read(entry, value);
            }
            parameter.m_Default = {std::bit_cast<uint32_t>(value)};
            return;
        }
        const uint32_t count = _GetFloatCount(parameter.m_Type);
        std::vector<float> values(count);
        // One value is a plain number, several are an array, and a type with a count of 0 can't
        // have a default. Values are stored as bits: 1.0 becomes 0x3F800000.
        m_Valid &= count == 1   ? m_Json.Read(entry, values[0])
                   : count != 0 ? m_Json.Read(entry, values.data(), count)
                                : false;
        for (const float value : values) {
            parameter.m_Default.push_back(std::bit_cast<uint32_t>(value));
        }
    }

private:
    static uint32_t _GetFloatCount(vEffectParameter::Type type) {
        // Indexed by the type's number: type 3 gives 2 floats and type 6 gives 16, while numbers
        // from 7 on give 0. A changed order of the enum must be followed here.
        constexpr uint32_t kCounts[] = {1, 1, 1, 2, 3, 4, 16};
        return type < std::size(kCounts) ? kCounts[type] : 0;
    }

    template <class T>
    bool _ReadValue(uint32_t entry, T& out) const {
        return m_Json.Read(entry, out);
    }
    bool _ReadValue(uint32_t entry, std::array<float, 4>& out) const {
        return m_Json.Read(entry, out.data(), 4);
    }

    const ONK::vJSONParser& m_Json;
    uint32_t m_Object;
    bool& m_Valid;
};

// An exclusive bound for ReadNumber: 65535 is the largest size that passes.
constexpr int kMaxVariableSize = 0x10000;
constexpr int kParameterTypeCount = vEffectParameter::eHidden + 1;

void ReadParameter(ObjectReader& object, vEffectParameter& parameter) {
    object.ReadName("Name", parameter.m_Name);
    object.ReadNumber("Type", parameter.m_Type, kParameterTypeCount);
    // Read after the type, which decides how the value is read and how many numbers it needs.
    object.ReadDefault("Value", parameter);
}

void ReadSampler(ObjectReader& object, vEffect::Sampler& sampler) {
    vSampler::Desc& desc = sampler.m_Desc;
    object.ReadName("Name", sampler.m_Name);
    object.Read("BorderColor", desc.BorderColor);
    // Each name is paired with the address of its field, so one range check serves the three
    // directions. A missing member keeps the description's default.
    for (const auto& [key, mode] : {std::pair("WrapU", &desc.WrapU), std::pair("WrapV", &desc.WrapV),
                                    std::pair("WrapW", &desc.WrapW)}) {
        object.ReadNumber(key, *mode, vWrapMode::MirrorOnce + 1);
    }
    for (const auto& [key, filter] :
         {std::pair("MagFilter", &desc.MagFilter), std::pair("MinFilter", &desc.MinFilter),
          std::pair("MipFilter", &desc.MipFilter)}) {
        object.ReadNumber(key, *filter, vFilter::None + 1);
    }
    object.Read("LODBias", desc.LODBias);
    object.Read("MinLOD", desc.MinLOD);
    object.Read("MaxLOD", desc.MaxLOD);
    object.Read("MaxAnisotropy", desc.MaxAnisotropy);
}

// Reads members that claim a field of a state when they are there.
class StatesReader {
public:
    StatesReader(ObjectReader& object, vEffect::States& states) : m_Object(object), m_States(states) {}

    void Read() {
        using Rasterizer = vRasterizerState;
        using DepthStencil = vDepthStencilState;
        m_Object.Read("Technique", m_States.m_Technique);
        _ReadRasterizer("Solid", Rasterizer::eFieldFill, Rasterizer::eSolidFill);
        _ReadRasterizer("CullBackFaces", Rasterizer::eFieldCull, vRasterizerState::eCullBack);
        _ReadRasterizer("CounterClockwise", Rasterizer::eFieldFrontFace, Rasterizer::eFrontFace);
        _ReadNumber("DepthBias", Rasterizer::eFieldDepthBias, m_States.m_Rasterizer.m_DepthBias);
        _ReadNumber("SlopeBias", Rasterizer::eFieldSlopeBias, m_States.m_Rasterizer.m_SlopeBias);
        _ReadDepthStencil("DepthTest", DepthStencil::eFieldDepthTest, &DepthStencil::Desc::m_DepthTest);
        _ReadDepthStencil("DepthWrite", DepthStencil::eFieldDepthWrite, &DepthStencil::Desc::m_DepthWrite);
        _ReadBlend();
    }

private:
    std::optional<bool> _ReadFlag(const char* key) {
        const bool isThere = m_Object.Has(key);
        bool value = false;
        m_Object.Read(key, value);
        // Missing and false must differ: with CullBackFaces false the state claims the cull field
        // and adds no flag, while without the member it claims nothing.
        return isThere ? std::optional(value) : std::nullopt;
    }

    void _ReadRasterizer(const char* key, vRasterizerState::Field field, uint32_t flags) {
        if (const std::optional<bool> value = _ReadFlag(key)) {
            m_States.m_Rasterizer.m_FieldMask |= field;
            m_States.m_Rasterizer.m_Flags |= *value ? flags : 0;
        }
    }

    void _ReadNumber(const char* key, vRasterizerState::Field field, float& out) {
        if (m_Object.Has(key)) {
            m_States.m_Rasterizer.m_FieldMask |= field;
            m_Object.Read(key, out);
        }
    }

    void _ReadDepthStencil(const char* key, vDepthStencilState::Field field,
                           uint8_t vDepthStencilState::Desc::*member) {
        if (const std::optional<bool> value = _ReadFlag(key)) {
            m_States.m_DepthStencil.m_FieldMask |= field;
            m_States.m_DepthStencil.*member = *value;
        }
    }

    void _ReadBlend() {
        if (!m_Object.Has("Blend")) {
            return;
        }
        vEffect::BlendMode mode = vEffect::BlendMode::Replace;
        m_Object.ReadNumber("Blend", mode, static_cast<int>(vEffect::BlendMode::Count));
        vBlendState::Target& target = m_States.m_Blend.m_Targets[0];
        // Inverting what is stored is a logic operation and needs no blend factors. Here all
        // fields are claimed, the write mask too, so that its 7 counts.
        if (mode == vEffect::BlendMode::Invert) {
            constexpr uint32_t kInverseOfStored = 5;
            target.m_Logic = 1;
            target.m_LogicOp = kInverseOfStored;
            target.m_WriteMask = 7;  // without alpha
            target.m_FieldMask = vBlendState::Target::eFieldAll;
            return;
        }
        target.m_WriteMask = 15;
        target.m_Blend = mode != vEffect::BlendMode::Replace;
        const bool isBackground = mode == vEffect::BlendMode::Background;
        const bool isByAlpha = mode == vEffect::BlendMode::Alpha || isBackground;
        // Alpha and Background weigh the colour by its alpha: at alpha 0.25 the source has factor
        // 0.25 and the stored colour 0.75. The other modes give the source colour factor One.
        target.m_SrcColor = isByAlpha ? vBlendFactor::SourceAlpha : vBlendFactor::One;
        const bool isEffect = mode == vEffect::BlendMode::Effect;
        // For the alpha channel, Effect keeps what is stored, with factors 0 and 1. Background
        // drops the new alpha and scales the stored one, by 0.75 at alpha 0.25. The other modes
        // use the new alpha whole.
        target.m_SrcAlpha = isBackground || isEffect ? vBlendFactor::Zero : vBlendFactor::One;
        target.m_DstColor = vBlendFactor::InverseSourceAlpha;
        target.m_DstAlpha = isEffect ? vBlendFactor::One : vBlendFactor::InverseSourceAlpha;
        target.m_FieldMask = vBlendState::Target::eFieldAll & ~uint32_t{vBlendState::Target::eFieldWriteMask};
    }

    ObjectReader& m_Object;
    vEffect::States& m_States;
};

}  // namespace

int32_t vKilnResourceLoader::Unload(vResource* resource) const {
    return resource ? S_OK : E_INVALIDARG;  // the reference count ends it
}

vResource* vEffectXMLLoader::Load(const char* path) const {
    ONK::vJSONParser json;
    bool valid = path && json.ReadFile(path);
    vEffect::Desc desc;
    ObjectReader root(json, 0, valid);
    root.Read("Techniques", desc.m_Techniques);
    root.Read("Options", desc.m_Options);
    root.Read("Textures", desc.m_Textures);
    root.Read("ConstantBuffers", desc.m_ConstantBuffers);
    root.Read("Inherits", desc.m_Inherits);
    root.ReadObjects("Parameters", desc.m_Parameters, ReadParameter);
    root.ReadObjects("Samplers", desc.m_Samplers, ReadSampler);
    root.ReadObjects("DepthBias", desc.m_DepthBiases, [](ObjectReader& object, vEffect::DepthBias& bias) {
        object.Read("Units", bias.m_Units);
        object.Read("Slope", bias.m_Slope);
    });
    // The elements are plain booleans, not objects, so they are read here directly and report to
    // the same flag as the root reader.
    root.ReadList("DepthTest", desc.m_DepthModes, [&](uint32_t element, vEffect::DepthMode& mode) {
        bool test = true;
        valid &= json.Read(element, test);
        mode.m_DepthTest = test;
    });
    root.ReadObjects("States", desc.m_States, [](ObjectReader& object, vEffect::States& states) {
        StatesReader(object, states).Read();
    });
    root.Read("Program", desc.m_Program);
    root.Read("Transparent", desc.m_Transparent);
    root.Read("AlphaTest", desc.m_AlphaTest);
    return valid ? vEffect::CreateInstance(std::move(desc)) : nullptr;
}

vResource* vConstantBufferXMLLoader::Load(const char* path) const {
    ONK::vJSONParser json;
    bool valid = path && json.ReadFile(path);
    bool material = false;
    std::vector<vConstantBufferDesc::Variable> variables;
    ObjectReader root(json, 0, valid);
    root.Read("Material", material);
    root.ReadObjects("Variables", variables,
                     [](ObjectReader& object, vConstantBufferDesc::Variable& variable) {
                         object.ReadName("Name", variable.m_Name);
                         object.ReadNumber("Type", variable.m_Type, kParameterTypeCount);
                         object.Read("Min", variable.m_Minimum);
                         object.Read("Max", variable.m_Maximum);
                         object.Read("Step", variable.m_Step);
                         object.Read("Semantic", variable.m_Semantic);
                         // Read through an int, so a negative size is seen as such and spoils the
                         // file instead of wrapping to a large one.
                         object.ReadNumber("Size", variable.m_Size, kMaxVariableSize);
                     });
    return valid ? vConstantBufferDesc::CreateInstance(material, std::move(variables)) : nullptr;
}

vResource* vMaterialLoader::Load(const char* path) const {
    ONK::vJSONParser json;
    bool valid = path && json.ReadFile(path);
    std::string effect;
    std::string technique;
    std::vector<std::string> samplers;
    ObjectReader root(json, 0, valid);
    root.ReadName("Effect", effect);
    root.Read("Technique", technique);
    root.Read("Samplers", samplers);
    // Checked before the effect is looked up, so a spoiled file loads nothing else.
    if (!valid) {
        return nullptr;
    }
    constexpr uint32_t kAllFormats = vZEFXLoader::eEffect | vZEFXLoader::ePZEFX0 | vZEFXLoader::ePZEFX1;
    const ONK::vSmartPtr<vEffect> loaded = vZEFXLoader::LoadEffect(kAllFormats, effect.c_str(), true);
    vMaterial* const material = vMaterial::CreateInstance(loaded.Get());
    if (material && !technique.empty() && FAILED(material->SetTechnique(technique.c_str()))) {
        // The fresh material has count 0 and no owner yet. This pointer takes it and, at the end
        // of the block, destroys it.
        const ONK::vSmartPtr<vMaterial> dropped = material;
        return nullptr;
    }
    if (material) {
        material->SetSamplerNames(std::move(samplers));
    }
    return material;
}

vEffect* vZEFXLoader::LoadEffect(uint32_t formats, const char* name, bool load) {
    vResourceManager* const manager = vResourceManager::GetInstance();
    if (!manager) {
        return nullptr;
    }
    const auto find = [&](const auto& get) -> vEffect* {
        for (const auto& [format, type] :
             {std::pair(eEffect, "Effect"), std::pair(ePZEFX0, "PZEFX_0"), std::pair(ePZEFX1, "PZEFX_1")}) {
            if (formats & format) {
                // A resource of another class counts as not found, and the next format is tried.
                // The order is fixed as Effect, PZEFX_0, PZEFX_1; the bits just leave formats out.
                if (auto* const effect = dynamic_cast<vEffect*>(get(type))) {
                    return effect;
                }
            }
        }
        return nullptr;
    };
    if (!load) {
        return find([&](const char* type) { return manager->Access(type, name); });
    }
    // The log names the formats that it isn't there in only when it has none of them.
    vEffect* const effect = find([&](const char* type) { return manager->GetIfThere(type, name); });
    // For an effect that is there just as PZEFX_1, the first round misses twice and then finds it,
    // so Get isn't called. Get runs when the first round found nothing.
    return effect ? effect : find([&](const char* type) { return manager->Get(type, name); });
}
