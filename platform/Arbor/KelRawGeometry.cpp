#include <Arbor/KelRawGeometry.h>

void KelRawGeometry::AddAttribute(vIDrawInfoStream::AttributeRole role, std::uint8_t componentCount,
                                  const std::vector<float>& values) {
    vIDrawInfoStream::VBDesc::Attribute attribute;
    attribute.Role = role;
    attribute.DataType = vIDrawInfoStream::eFloat32;
    attribute.ComponentCount = componentCount;
    attribute.Stride = componentCount * sizeof(float);
    const auto buffer =
        KelReference<RurRawBuffer>::Adopt(new l_RurRawBuffer(RurRawBuffer::eVertexData, values));
    AddAttribute(attribute, *buffer.Get());
}

void KelRawGeometry::AddAttribute(vIDrawInfoStream::VBDesc::Attribute attribute, RurRawBuffer& buffer) {
    attribute.ApplicationData = &buffer;
    if (attribute.Role == vIDrawInfoStream::ePosition && attribute.Stride != 0) {
        m_Vertices.vertexCount = static_cast<std::uint32_t>(buffer.GetSize() / attribute.Stride);
    }
    m_Vertices.m_attribs.push_back(attribute);
    m_Buffers.emplace_back(&buffer);
}

void KelRawGeometry::SetIndices(const std::vector<std::uint16_t>& indices) {
    m_Indices = KelReference<RurRawBuffer>::Adopt(new l_RurRawBuffer(RurRawBuffer::eIndexData, indices));
    m_IndexCount = static_cast<std::uint32_t>(indices.size());
    m_IndexType = vIDrawInfoStream::eUInt16;
}

void KelRawGeometry::SetIndices(const std::vector<std::uint32_t>& indices) {
    m_Indices = KelReference<RurRawBuffer>::Adopt(new l_RurRawBuffer(RurRawBuffer::eIndexData, indices));
    m_IndexCount = static_cast<std::uint32_t>(indices.size());
    m_IndexType = vIDrawInfoStream::eUInt32;
}
