/*
 * Gathers vertex attributes and indices that lie in raw buffers, for a renderer to use in place.
 * An attribute in m_Vertices and the reference on its buffer in m_Buffers share one position;
 * MakeSourcedVertices relies on that pairing when it swaps the bare buffer pointers for new
 * RawSource records.
 */
#include <Arbor/KelRawGeometry.h>

#include <cstdlib>
#include <new>

void KelRawGeometry::AddAttribute(vIDrawInfoStream::AttributeRole role, uint8_t componentCount,
                                  const std::vector<float>& values) {
    vIDrawInfoStream::VBDesc::Attribute attribute;
    attribute.Role = role;
    attribute.DataType = vIDrawInfoStream::eFloat32;
    attribute.ComponentCount = componentCount;
    // Three components give a stride of 12 bytes.
    attribute.Stride = componentCount * sizeof(float);
    const auto buffer =
        KelReference<RurRawBuffer>::Adopt(new l_RurRawBuffer(RurRawBuffer::eVertexData, values));
    // The overload takes a reference of its own, so the buffer outlives the local one that ends
    // here.
    AddAttribute(attribute, *buffer.Get());
}

void KelRawGeometry::AddAttribute(vIDrawInfoStream::VBDesc::Attribute attribute, RurRawBuffer& buffer) {
    attribute.ApplicationData = &buffer;
    if (attribute.Role == vIDrawInfoStream::ePosition && attribute.Stride == 0) {
        attribute.Stride = attribute.ComponentCount * vIDrawInfoStream::GetAttributeSize(attribute.DataType);
    }
    if (attribute.Role == vIDrawInfoStream::ePosition && attribute.Stride != 0) {
        // The count comes from the positions alone: 1200 bytes with a stride of 12 make 100
        // vertices.
        m_Vertices.vertexCount = static_cast<uint32_t>(buffer.GetSize() / attribute.Stride);
    }
    m_Vertices.m_attribs.push_back(attribute);
    m_Buffers.emplace_back(&buffer);
}

void KelRawGeometry::SetIndices(const std::vector<uint16_t>& indices) {
    m_Indices = KelReference<RurRawBuffer>::Adopt(new l_RurRawBuffer(RurRawBuffer::eIndexData, indices));
    m_IndexCount = static_cast<uint32_t>(indices.size());
    m_IndexType = vIDrawInfoStream::eUInt16;
}

void KelRawGeometry::SetIndices(const std::vector<uint32_t>& indices) {
    m_Indices = KelReference<RurRawBuffer>::Adopt(new l_RurRawBuffer(RurRawBuffer::eIndexData, indices));
    m_IndexCount = static_cast<uint32_t>(indices.size());
    m_IndexType = vIDrawInfoStream::eUInt32;
}

vIDrawInfoStream::VBDesc KelRawGeometry::MakeSourcedVertices(std::span<const char* const> names) const {
    using Source = vIDrawInfoStream::VBDesc::RawSource;
    vIDrawInfoStream::VBDesc desc = m_Vertices;
    for (size_t i = 0; i < desc.m_attribs.size(); ++i) {
        // Comes from malloc, so whoever frees the record has to use free, not delete.
        void* const memory = std::malloc(sizeof(Source));
        if (!memory) {
            throw std::bad_alloc();
        }
        // Names may be fewer than the attributes; the test keeps the index inside the span.
        desc.m_attribs[i].ApplicationData =
            new (memory) Source{m_Buffers[i].Get(), i < names.size() ? names[i] : ""};
    }
    return desc;
}
