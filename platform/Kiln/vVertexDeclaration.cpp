/*
 * Turns a checked vertex description into an immutable declaration and works out how large a
 * vertex is in each stream. CreateInstance is the gate: the constructor and Record index fixed
 * arrays by attribute count and stream number without testing them again. Sizes of the single
 * formats come from the vVertexFormat table.
 */
#include <Anvil/vVertexFormat.h>
#include <Kiln/vVertexDeclaration.h>

#include <algorithm>
#include <compare>

uint32_t vAttribFormat::GetSize(uint32_t format) {
    const vVertexFormat* const info = vVertexFormat::Find(format);
    return info != nullptr ? info->m_Size : 0;
}

uint32_t vAttribFormat::GetComponents(uint32_t format) {
    const vVertexFormat* const info = vVertexFormat::Find(format);
    return info != nullptr ? info->m_Components : 0;
}

// What lies behind the count doesn't matter.
std::strong_ordering vVertexDeclaration::Desc::operator<=>(const Desc& other) const {
    // A description that is the start of a longer one sorts before it. Both counts must be within
    // kMaxAttributes, since they set the ends of the ranges.
    return std::lexicographical_compare_three_way(m_Attributes, m_Attributes + m_Count, other.m_Attributes,
                                                  other.m_Attributes + other.m_Count);
}

vVertexDeclaration* vVertexDeclaration::CreateInstance(const Desc& desc) {
    // The count has to be tested first, because any_of would otherwise run past the end of the
    // array.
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
        // A 12-byte attribute at offset 0 and an 8-byte one at 12 give max(12, 20) = 20. Padding
        // behind the last attribute isn't included, and an unknown format adds nothing to its
        // offset.
        size = std::max(size, attribute.m_Offset + vAttribFormat::GetSize(attribute.m_Format));
        // Streams may have gaps: attributes in streams 0 and 3 give a count of 4, with size 0 for
        // streams 1 and 2.
        m_StreamCount = std::max(m_StreamCount, attribute.m_Stream + 1);
    }
}

const vVertexDeclaration::Attribute* vVertexDeclaration::FindAttribute(const char* name) const {
    const Attribute* end = m_Desc.m_Attributes + m_Desc.m_Count;
    // With repeated names the lowest index wins. The result points into this declaration and is
    // valid only as long as it lives.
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
        // The layout has room for all of them, as kMaxAttributes is taken from it. Entries behind
        // the count keep their old contents.
        layout.m_Attributes[i] = {attribute.m_Name, attribute.m_Format, attribute.m_Stream,
                                  attribute.m_Offset};
    }
}
