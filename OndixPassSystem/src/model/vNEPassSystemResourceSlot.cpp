#include "model/vNEPassSystemResourceSlot.h"

#include "model/vNEEnumNames.h"
#include "model/vNEPassSystemJSONWriter.h"

vNEPassSystemResourceSlot::vNEPassSystemResourceSlot(std::string_view name, EType type, int32_t slot)
    : m_Type(type), m_Slot(slot) {
    m_Name.reserve(name.size());
    for (const char c : name) {
        if (c == '/' || c == '\\') {
            m_Name += "\\\\";
        } else {
            m_Name += c;
        }
    }
}

void vNEPassSystemResourceSlot::AppendName(std::vector<std::string>& names) const {
    if (!m_Name.empty()) {
        names.push_back(m_Name);
    }
}

void vNEPassSystemResourceSlot::Serialize(vNEPassSystemJSONWriter& writer) const {
    static constexpr std::array<std::string_view, 5> names = {"Texture", "RenderTarget", "UnorderedBuffer",
                                                              "TextureBuffer", "Image"};
    writer.AddString("Name", m_Name);
    AddEnumName(writer, "Type", names, m_Type);
    writer.AddInt("Slot", m_Slot);
}
