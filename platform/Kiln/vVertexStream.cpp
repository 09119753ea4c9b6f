/*
 * Describes a vertex stream as a ray tracing mesh and supplies the defaults for a stream without
 * data. The public Record first asks the virtual _Record for layout and buffers, then joins each
 * attribute to the buffer of its stream.
 */
#include <Kiln/vVertexStream.h>

#include <algorithm>

void vVertexStream::Record(vRTMesh::Desc& mesh) {
    vCommandData_VertexBuffer buffers[vVertexDeclaration::kMaxStreams];
    uint32_t count = 0;
    _Record(mesh.m_Layout, buffers, count);
    mesh.m_Attributes = {};
    mesh.m_AttributeCount = 0;
    mesh.m_PositionAttribute = 0;
    for (uint32_t i = 0; i < mesh.m_Layout.m_Count; ++i) {
        const vCommandData_Layout::Attribute& attribute = mesh.m_Layout.m_Attributes[i];
        // Matched by slot, so the buffers may come in another order than their streams. An
        // attribute without a buffer leaves its mesh entry at the default.
        const auto* buffer = std::find_if(buffers, buffers + count, [&](const vCommandData_VertexBuffer& b) {
            return b.m_Slot == attribute.m_Stream;
        });
        if (buffer != buffers + count) {
            // Widened first, as the product may exceed 32 bits. Start vertex 100, stride 32,
            // buffer offset 256 and attribute offset 12 give 256 + 3200 + 12 = 3468.
            const uint64_t start = uint64_t{_StartVertexOffset()} * buffer->m_Stride;
            mesh.m_Attributes[i] = {buffer->m_Buffer, buffer->m_Offset + start + attribute.m_Offset,
                                    m_VertexCount,    buffer->m_Stride,
                                    buffer->m_Slot,   attribute.m_Format};
            ++mesh.m_AttributeCount;
        }
        // The index stays 0 when no attribute has this name.
        if (attribute.m_Name == "_SBPosition") {
            mesh.m_PositionAttribute = i;
        }
    }
}

uint64_t vVertexStream::ComputeBufferSize() {
    uint64_t size = 0;
    // Without a declaration the loop doesn't run and the size is 0.
    for (uint32_t i = 0; m_Declaration && i < m_Declaration->GetStreamCount(); ++i) {
        size += uint64_t{m_VertexCount} * m_Declaration->GetVertexSize(i);
    }
    return size;
}

uint64_t vVertexStream::GetObjectSizeInBytes() {
    return sizeof(vVertexStream);
}

bool vVertexStream::_Create(uint32_t count, vVertexDeclaration* declaration) {
    m_VertexCount = count;
    m_Declaration = declaration;
    return true;
}

void vVertexStream::_Record(vCommandData_Layout& layout, vCommandData_VertexBuffer*, uint32_t& count) {
    layout.Clear();
    count = 0;
}
