#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class vNEPassSystemJSONWriter;

// A named resource bound to a shader slot. Effect passes hold them by value.
class vNEPassSystemResourceSlot {
public:
    enum class EType : uint32_t { Texture, RenderTarget, UnorderedBuffer, TextureBuffer, Image };

    vNEPassSystemResourceSlot(std::string_view name, EType type, int32_t slot)
        : m_Name(name), m_Type(type), m_Slot(slot) {}

    // Nothing for an empty name.
    void AppendName(std::vector<std::string>& names) const;
    // Writes the members into the inline object that the caller opened.
    void Serialize(vNEPassSystemJSONWriter& writer) const;

private:
    std::string m_Name;
    EType m_Type;
    int32_t m_Slot;
};
