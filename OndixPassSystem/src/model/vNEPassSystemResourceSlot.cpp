/*
 * Collects the resource name of a shader binding and writes the binding as JSON members: name,
 * type and slot.
 */
#include "model/vNEPassSystemResourceSlot.h"

#include "model/vNEEnumNames.h"
#include "model/vNEPassSystemJSONWriter.h"

void vNEPassSystemResourceSlot::AppendName(std::vector<std::string>& names) const {
    if (!m_Name.empty()) {
        names.push_back(m_Name);
    }
}

void vNEPassSystemResourceSlot::Serialize(vNEPassSystemJSONWriter& writer) const {
    // Same order as EType: UnorderedBuffer is 2 and takes the third text.
    static constexpr std::array<std::string_view, 5> names = {"Texture", "RenderTarget", "UnorderedBuffer",
                                                              "TextureBuffer", "Image"};
    writer.AddPath("Name", m_Name);
    AddEnumName(writer, "Type", names, m_Type);
    writer.AddInt("Slot", m_Slot);
}
