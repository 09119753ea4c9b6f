/*
 * Counts references for descriptions and primitives and answers queries about a primitive's
 * buffers. A primitive holds its descriptions and these hold the raw buffers, so the last release
 * of a primitive lets go of its share in the whole chain. GetAttribute, GetVerticesDescription and
 * RetrieveIndicesDescription add a reference that the caller must release, whereas GetComponent
 * only lends its pointer.
 */
#include <Arbor/RurPrimitive.h>

int RurCountedObject::Release() {
    // Kept in a local, since the member is gone after the delete and other threads may change it
    // before.
    const int remaining = --m_References;
    if (remaining == 0) {
        delete this;
    }
    return remaining;
}

HRESULT RurVerticesDescription::GetCount(uint32_t& count) const {
    count = static_cast<uint32_t>(m_Attributes.size());
    return S_OK;
}

HRESULT RurVerticesDescription::GetAttribute(uint32_t index, uint32_t& semantic, RurRawBuffer*& data,
                                             uint32_t& format, uint32_t& elementCount, bool& constant,
                                             uint32_t& elementIndex) const {
    // Cleared first, so that a bad index leaves null here; the other outputs then keep their old
    // values.
    data = nullptr;
    if (index >= m_Attributes.size()) {
        return E_INVALIDARG;
    }
    const Attribute& attribute = m_Attributes[index];
    semantic = attribute.m_Semantic;
    format = attribute.m_Format;
    elementCount = attribute.m_ElementCount;
    constant = attribute.m_Constant;
    elementIndex = attribute.m_ElementIndex;
    data = attribute.m_Data.Get();
    if (data) {
        data->AddRef();
    }
    return S_OK;
}

RurVerticesDescription::Component RurVerticesDescription::GetComponent(uint32_t index) const {
    if (index >= m_Attributes.size()) {
        return {};
    }
    return {m_Attributes[index].m_Data.Get(), m_Attributes[index].m_Semantic};
}

HRESULT RurPrimitive::GetVerticesDescription(RurVerticesDescription*& vertices) const {
    vertices = m_Vertices.Get();
    if (!vertices) {
        return E_FAIL;
    }
    vertices->AddRef();
    return S_OK;
}

HRESULT RurPrimitive::GetNumberOfIndicesDescription(uint32_t& count) const {
    count = static_cast<uint32_t>(m_Indices.size());
    return S_OK;
}

RurIndicesDescription* RurPrimitive::RetrieveIndicesDescription(uint32_t index) const {
    // A bad index and an entry added as null look the same to the caller.
    if (index >= m_Indices.size() || !m_Indices[index]) {
        return nullptr;
    }
    m_Indices[index]->AddRef();
    return m_Indices[index].Get();
}

HRESULT RurGPGPUPrimitive::SetVBOID(uint32_t storageId, uint32_t vertexComponent) {
    // Appends, so a second call with the same component adds another entry.
    m_VertexBuffers.push_back({storageId, vertexComponent});
    return S_OK;
}

HRESULT RurGPGPUPrimitive::SetIBOID(uint32_t storageId) {
    m_IndexBuffers.push_back(storageId);
    return S_OK;
}
