/*
 * Forwards preparing and recording to its parts and merges their vertex buffers into one list.
 * Slots are renumbered so that the parts follow each other, and the layout comes from the
 * composite's own declaration. The order of AddStream calls therefore has to match that
 * declaration.
 */
#include <Kiln/vCompositeVertexStream.h>

#include <algorithm>

vCompositeVertexStream* vCompositeVertexStream::CreateInstance(uint32_t count,
                                                               vVertexDeclaration* declaration) {
    if (!declaration) {
        return nullptr;
    }
    auto* composite = new vCompositeVertexStream;
    composite->Create(count, declaration);
    return composite;
}

void vCompositeVertexStream::AddStream(vVertexStream* stream) {
    if (stream) {
        m_Parts.emplace_back(stream);
    }
}

uint64_t vCompositeVertexStream::GetObjectSizeInBytes() {
    // Counts only the object and its list of references; the parts' data is in _GetSizeInBytes.
    return sizeof(vCompositeVertexStream) + m_Parts.capacity() * sizeof(m_Parts[0]);
}

// A part may answer false because it has nothing new to upload.
bool vCompositeVertexStream::_Prepare() {
    for (const auto& part : m_Parts) {
        part->Prepare();
    }
    return true;
}

void vCompositeVertexStream::_Record(vCommandData_Layout& layout, vCommandData_VertexBuffer* buffers,
                                     uint32_t& count) {
    count = 0;
    uint32_t firstSlot = 0;
    for (const auto& part : m_Parts) {
        vCommandData_VertexBuffer own[vVertexDeclaration::kMaxStreams];
        uint32_t ownCount = 0;
        part->Record(layout, own, ownCount);
        for (uint32_t i = 0; i < ownCount; ++i) {
            // If the first part declares two streams, slot 0 of the second part becomes slot 2.
            own[i].m_Slot += firstSlot;
            if (own[i].m_Slot < vVertexDeclaration::kMaxStreams) {
                // Each part may begin at another vertex of its buffer, but a draw has one base vertex for
                // all.
                own[i].m_Offset += uint64_t{part->_StartVertexOffset()} * own[i].m_Stride;
                // A part that starts at vertex 100 with a stride of 12 moves its offset by 1200
                // bytes.
                buffers[count++] = own[i];
            }
        }
        const vVertexDeclaration* declaration = part->GetVertexDeclaration();
        // A part without a declaration, or with an empty one, still takes up one slot.
        firstSlot += declaration ? std::max(declaration->GetStreamCount(), 1u) : 1;
    }
    // The parts were handed the same layout, so whatever they recorded there must go first.
    layout.Clear();
    m_Declaration->Record(layout);
}

uint64_t vCompositeVertexStream::_GetSizeInBytes() {
    uint64_t size = 0;
    for (const auto& part : m_Parts) {
        // A part that belongs to several composites is counted in each of them.
        size += part->GetSizeInBytes();
    }
    return size;
}
