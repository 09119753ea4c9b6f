#include <Kiln/vVertexDeclaration.h>

#include <algorithm>
#include <compare>

namespace {

struct FormatInfo {
    uint8_t m_Components;
    uint8_t m_Size;
};

constexpr FormatInfo s_Formats[] = {
    {1, 4}, {2, 8},  {3, 12}, {4, 16},                                    // Float
    {1, 2}, {2, 4},  {4, 8},                                              // Half
    {1, 8}, {2, 16}, {3, 24}, {4, 32},                                    // Double
    {4, 4}, {4, 4},  {4, 4},  {4, 4},                                     // bytes
    {2, 4}, {4, 8},  {2, 4},  {4, 8},  {2, 4}, {4, 8}, {2, 4},  {4, 8},   // shorts
    {1, 4}, {2, 8},  {3, 12}, {4, 16}, {1, 4}, {2, 8}, {3, 12}, {4, 16},  // Int, UInt
};

FormatInfo GetInfo(uint32_t format) {
    return format < std::size(s_Formats) ? s_Formats[format] : FormatInfo{};
}

}  // namespace

uint32_t vAttribFormat::GetSize(uint32_t format) {
    return GetInfo(format).m_Size;
}

uint32_t vAttribFormat::GetComponents(uint32_t format) {
    return GetInfo(format).m_Components;
}

// What lies behind the count doesn't matter.
std::strong_ordering vVertexDeclaration::Desc::operator<=>(const Desc& other) const {
    return std::lexicographical_compare_three_way(m_Attributes, m_Attributes + m_Count, other.m_Attributes,
                                                  other.m_Attributes + other.m_Count);
}

vVertexDeclaration* vVertexDeclaration::CreateInstance(const Desc& desc) {
    if (desc.m_Count > kMaxAttributes ||
        std::any_of(desc.m_Attributes, desc.m_Attributes + desc.m_Count,
                    [](const Attribute& attribute) { return attribute.m_Stream >= kMaxStreams; })) {
        return nullptr;
    }
    return new vVertexDeclaration(desc);
}

vVertexDeclaration::vVertexDeclaration(const Desc& desc) : m_Desc(desc) {
    for (uint32_t i = 0; i < m_Desc.m_Count; ++i) {
        const Attribute& attribute = m_Desc.m_Attributes[i];
        // Attributes may share their bytes, so sizes aren't summed up.
        uint32_t& size = m_VertexSizes[attribute.m_Stream];
        size = std::max(size, attribute.m_Offset + vAttribFormat::GetSize(attribute.m_Format));
        m_StreamCount = std::max(m_StreamCount, attribute.m_Stream + 1);
    }
}

const vVertexDeclaration::Attribute* vVertexDeclaration::FindAttribute(const char* name) const {
    const Attribute* end = m_Desc.m_Attributes + m_Desc.m_Count;
    const Attribute* found = std::find_if(
        m_Desc.m_Attributes, end, [name](const Attribute& attribute) { return attribute.m_Name == name; });
    return found != end ? found : nullptr;
}

uint32_t vVertexDeclaration::GetVertexSize(uint32_t stream) const {
    return stream < kMaxStreams ? m_VertexSizes[stream] : 0;
}

void vVertexDeclaration::Record(vCommandData_Layout& layout) const {
    layout.m_Count = m_Desc.m_Count;
    for (uint32_t i = 0; i < m_Desc.m_Count; ++i) {
        const Attribute& attribute = m_Desc.m_Attributes[i];
        layout.m_Attributes[i] = {attribute.m_Name, attribute.m_Format, attribute.m_Stream,
                                  attribute.m_Offset};
    }
}
