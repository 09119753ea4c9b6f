#include "Kiln/vPassDesc.h"

#include "Kiln/vJSONChecks.h"

std::string_view vPassDesc::GetText(vPassKey key) const {
    std::string_view value;
    m_Text->Read(_Find(key), value);
    return value;
}

bool vPassDesc::GetBool(vPassKey key) const {
    bool value = false;
    m_Text->Read(_Find(key), value);
    return value;
}

std::uint32_t vPassDesc::GetWord(vPassKey key, std::uint32_t missing) const {
    return vJSONChecks::GetWord(*m_Text, _Find(key)).value_or(missing);
}

float vPassDesc::GetFloat(vPassKey key, float missing) const {
    m_Text->Read(_Find(key), missing);
    return missing;
}

bool vPassDesc::GetFloats(vPassKey key, std::span<float> out) const {
    return m_Text->Read(_Find(key), out.data(), static_cast<std::uint32_t>(out.size()));
}

std::string_view vPassDesc::GetText(vPassKey key, std::uint32_t i) const {
    std::string_view value;
    m_Text->Read(m_Text->GetChild(_Find(key), i), value);
    return value;
}

std::uint32_t vPassDesc::GetWord(vPassKey key, std::uint32_t i, std::uint32_t missing) const {
    return vJSONChecks::GetWord(*m_Text, m_Text->GetChild(_Find(key), i)).value_or(missing);
}

std::uint32_t vPassDesc::_Find(vPassKey key) const {
    const Value* const values = m_Values->data() + m_FirstValue;
    for (std::uint32_t i = 0; i < m_ValueCount; ++i) {
        if (values[i].m_Key == key) {
            return values[i].m_Entry;
        }
    }
    return kNone;
}
