/*
 * Collects the handles, offsets and strides of other owners' GPU buffers by slot and turns them
 * into the commands that bind them.
 */
#include <Kiln/vCustomStreams.h>

#include <algorithm>

void vCustomIndexStream::_Record(vCommandData_IndexBuffer& command) {
    command = {m_Buffer, 0, m_ElementSize, 0};
}

void vCustomVertexStream::AddOffset(uint32_t slot, uint32_t offset) {
    if (slot < m_Offsets.size()) {
        m_Offsets[slot] = offset;
    }
}

void vCustomVertexStream::AddStride(uint32_t slot, uint32_t stride) {
    if (slot < m_Strides.size()) {
        m_Strides[slot] = stride;
    }
}

// A handle of 0 marks a free slot, and once all are taken a further buffer is ignored. The stride
// given here replaces one that AddStride set earlier.
void vCustomVertexStream::AddBuffer(uint32_t handle, uint32_t stride) {
    const auto free = std::find(m_Buffers.begin(), m_Buffers.end(), 0);
    if (free != m_Buffers.end()) {
        *free = handle;
        m_Strides[free - m_Buffers.begin()] = stride;
    }
}

void vCustomVertexStream::_Record(vCommandData_Layout& layout, vCommandData_VertexBuffer* buffers,
                                  uint32_t& count) {
    layout.Clear();
    count = 0;
    if (!m_Declaration) {
        return;
    }
    m_Declaration->Record(layout);
    // Entries are packed, but each keeps its slot: buffers in 0 and 2 give a count of 2.
    for (uint32_t slot = 0; slot < m_Buffers.size(); ++slot) {
        if (m_Buffers[slot] != 0) {
            const uint32_t stride =
                m_Strides[slot] != 0 ? m_Strides[slot] : m_Declaration->GetVertexSize(slot);
            buffers[count++] = {m_Buffers[slot], m_Offsets[slot], stride, slot};
        }
    }
}
