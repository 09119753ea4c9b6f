/*
 * Reads the values of one pass out of parsed JSON text. A getter finds the key's entry among the
 * values of this pass and has the parser read it, and a key that isn't there leaves the default
 * which the getter set beforehand. Parameters, states, bound resources and shader options are
 * objects whose members are looked up by name.
 */
#include "Kiln/vPassDesc.h"

#include "Kiln/vJSONChecks.h"
#include "Kiln/vPassKeys.h"

#include <bit>

std::string_view vPassDesc::GetText(vPassKey key) const {
    // A literal, so that data() points to a terminated text without the key, too.
    std::string_view value = "";
    m_Text->Read(_Find(key), value);
    return value;
}

bool vPassDesc::GetBool(vPassKey key) const {
    bool value = false;
    m_Text->Read(_Find(key), value);
    return value;
}

uint32_t vPassDesc::GetWord(vPassKey key, uint32_t missing) const {
    return vJSONChecks::GetWord(*m_Text, _Find(key)).value_or(missing);
}

float vPassDesc::GetFloat(vPassKey key, float missing) const {
    m_Text->Read(_Find(key), missing);
    return missing;
}

bool vPassDesc::GetFloats(vPassKey key, std::span<float> out) const {
    return m_Text->Read(_Find(key), out.data(), static_cast<uint32_t>(out.size()));
}

std::string_view vPassDesc::GetText(vPassKey key, uint32_t i) const {
    std::string_view value = "";
    m_Text->Read(m_Text->GetChild(_Find(key), i), value);
    return value;
}

uint32_t vPassDesc::GetWord(vPassKey key, uint32_t i, uint32_t missing) const {
    return vJSONChecks::GetWord(*m_Text, m_Text->GetChild(_Find(key), i)).value_or(missing);
}

vPassParameter vPassDesc::GetParameter(uint32_t i) const {
    const uint32_t entry = m_Text->GetChild(_Find(vPassKey::MaterialParameters), i);
    const uint32_t value = m_Text->Find(entry, "Value");
    vPassParameter parameter;
    std::string_view type;
    m_Text->Read(m_Text->Find(entry, "Name"), parameter.m_Name);
    m_Text->Read(m_Text->Find(entry, "Type"), type);
    m_Text->Read(m_Text->Find(entry, "DataSource"), parameter.m_DataSource);
    // A type that is missing or unknown counts as Float.
    parameter.m_Type = vPassKeys::FindParameterType(type).value_or(vPassParameter::Type::Float);
    // Tells a value of 0 in the text from no value at all, as both leave zeros in the words.
    parameter.m_HasValue = m_Text->GetType(value) != ONK::vJSONParser::eNone;

    std::array<float, 4> numbers = {};
    bool flag = false;
    switch (parameter.m_Type) {
        case vPassParameter::Type::Texture:
            m_Text->Read(value, parameter.m_Texture);
            return parameter;
        case vPassParameter::Type::Int:
            // Kept as the whole number itself: an Int of 1 gives the word 1, a Float of 1 the bits
            // 0x3F800000.
            parameter.m_Words[0] = vJSONChecks::GetWord(*m_Text, value).value_or(0);
            return parameter;
        case vPassParameter::Type::Bool:
            m_Text->Read(value, flag);
            parameter.m_Words[0] = flag ? 1 : 0;
            return parameter;
        case vPassParameter::Type::Float:
            m_Text->Read(value, numbers[0]);
            break;
        default:
            // For Float2 to Float4. The list's own count decides how much is read, so it may have
            // four numbers at most; [0.5, 2] gives 0.5, 2, 0, 0.
            m_Text->Read(value, numbers.data(), m_Text->GetCount(value));
    }
    parameter.m_Words = std::bit_cast<std::array<uint32_t, 4>>(numbers);
    return parameter;
}

std::string_view vPassDesc::GetBoundResource(uint32_t slot) const {
    const uint32_t list = _Find(vPassKey::ResourcesBinding);
    std::string_view name;
    for (uint32_t i = 0; i < m_Text->GetCount(list); ++i) {
        const uint32_t entry = m_Text->GetChild(list, i);
        // An entry without a slot matches none. The search goes on after a match, so of two
        // entries for a slot the later name counts.
        if (vJSONChecks::GetWord(*m_Text, m_Text->Find(entry, "Slot")) == slot) {
            m_Text->Read(m_Text->Find(entry, "Name"), name);
        }
    }
    return name;
}

vPassStates vPassDesc::GetStates() const {
    const uint32_t entry = _Find(vPassKey::PassStates);
    vPassStates states;
    m_Text->Read(m_Text->Find(entry, "Effect"), states.m_Effect);
    m_Text->Read(m_Text->Find(entry, "Technique"), states.m_Technique);
    m_Text->Read(m_Text->Find(entry, "Pass"), states.m_Pass);
    return states;
}

vShaderOptions::Options vPassDesc::GetShaderOptions() const {
    const uint32_t list = _Find(vPassKey::ShaderOptions);
    vShaderOptions::Options options;
    for (uint32_t i = 0; i < m_Text->GetCount(list); ++i) {
        const uint32_t entry = m_Text->GetChild(list, i);
        std::string_view name;
        m_Text->Read(m_Text->Find(entry, "Name"), name);
        const uint32_t value = vJSONChecks::GetWord(*m_Text, m_Text->Find(entry, "Value")).value_or(0);
        // An option's value has 16 bits: the cast keeps the low half of the word.
        options = vShaderOptions::EnableOption(options, name.data(), static_cast<uint16_t>(value));
    }
    return options;
}

uint32_t vPassDesc::_Find(vPassKey key) const {
    // All passes share one array, of which this pass has a stretch. The first value with the key
    // counts.
    const Value* const values = m_Values->data() + m_FirstValue;
    for (uint32_t i = 0; i < m_ValueCount; ++i) {
        if (values[i].m_Key == key) {
            return values[i].m_Entry;
        }
    }
    return kNone;
}
