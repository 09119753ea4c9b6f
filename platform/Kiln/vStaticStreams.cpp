/*
 * Keeps vertex and index data on the CPU and brings the GPU buffers up to date before drawing.
 * Lock hands out a pointer into the CPU copy, Unlock adds the locked range to the changed one, and
 * Upload creates the GPU buffer from all the data or sends just the changed range. The streams
 * turn vertices and indices into byte ranges for this. Recording reads the buffer handles, so it
 * has to follow a successful preparation.
 */
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vRetiredHandles.h>
#include <Kiln/vStaticStreams.h>

#include <algorithm>

vStaticBuffer::~vStaticBuffer() {
    vRetiredHandles::AddBuffer(m_Buffer);
}

// Drops the GPU buffer as well, so that the next upload creates one of the new size. Size 0
// succeeds without data; when memory runs out, m_Size stays 0 and differs from the size asked for.
bool vStaticBuffer::Allocate(uint64_t size) {
    Clear();
    if (size > 0) {
        m_Data = vMemory::AllocateZeroed(size);
        m_Size = m_Data ? size : 0;
    }
    return m_Size == size;
}

uint8_t* vStaticBuffer::Lock(uint64_t offset, uint64_t size) {
    // Subtracting avoids an overflow of offset + size. Of 100 bytes, 20 from offset 90 on are
    // refused because only 10 are left.
    if (offset >= m_Size || size > m_Size - offset) {
        return nullptr;
    }
    // There is room for one range, so each Lock needs its Unlock before the next Lock.
    m_Locked = {offset, offset + size};
    return m_Data.get() + offset;
}

void vStaticBuffer::Unlock() {
    if (m_Locked.m_Begin == m_Locked.m_End) {
        return;
    }
    if (m_Changed.m_Begin == m_Changed.m_End) {
        m_Changed = m_Locked;
    } else {
        // One range covers both: 0 to 16 and 64 to 80 become 0 to 80, and the bytes between are
        // sent again unchanged.
        m_Changed.m_Begin = std::min(m_Changed.m_Begin, m_Locked.m_Begin);
        m_Changed.m_End = std::max(m_Changed.m_End, m_Locked.m_End);
    }
    m_Locked = {};
}

bool vStaticBuffer::Upload(uint32_t kind) {
    // Buffers of streams that the declaration doesn't use are empty and must not make the
    // preparation fail.
    if (!m_Data) {
        return true;
    }
    if (m_Buffer == 0) {
        vBuffer::Desc desc;
        desc.m_Size = m_Size;
        desc.m_Kind = kind;
        desc.m_Usage = kind != 0 ? 2 : 0;
        desc.m_Data = m_Data.get();
        desc.m_DataSize = m_Size;
        if (!vGraphicsCore::CreateBuffer(nullptr, desc, m_Buffer)) {
            return false;
        }
    } else if (m_Changed.m_Begin != m_Changed.m_End &&
               !vGraphicsCore::UpdateBuffer(nullptr, m_Buffer, m_Data.get() + m_Changed.m_Begin,
                                            m_Changed.m_Begin, m_Changed.m_End - m_Changed.m_Begin, 0, 0, 0,
                                            0xFFFFFFFF)) {
        return false;
    }
    // Reached only on success. After a failure the range is kept, and the next upload tries it
    // again.
    m_Changed = {};
    return true;
}

void vStaticBuffer::DeleteBuffer() {
    vGraphicsCore::DeleteBuffer(nullptr, m_Buffer);
    m_Buffer = 0;
}

void vStaticBuffer::Clear() {
    DeleteBuffer();
    m_Data.reset();
    m_Size = 0;
    m_Locked = {};
    m_Changed = {};
}

uint64_t vStaticIndexStream::GetObjectSizeInBytes() {
    return sizeof(vStaticIndexStream) + m_Buffer.GetSize();
}

bool vStaticIndexStream::_Create(uint32_t count, vIndexFormat::Type format) {
    // Read before the base class takes the new format: 6 indices of 2 bytes fill as many bytes as
    // 3 of 4, so the size alone wouldn't show the change.
    const uint32_t elementSize = m_ElementSize;
    vIndexStream::_Create(count, format);
    // Subclasses may have set count and size before, so the data themselves are asked.
    if (m_Buffer.GetData() && m_Buffer.GetSize() == ComputeBufferSize() && elementSize == m_ElementSize) {
        return true;
    }
    return m_Buffer.Allocate(ComputeBufferSize());
}

void* vStaticIndexStream::_Lock(uint32_t first, uint32_t count) {
    if (!m_Buffer.GetData() && !m_Buffer.Allocate(ComputeBufferSize())) {
        return nullptr;
    }
    return m_Buffer.Lock(uint64_t{first} * m_ElementSize, uint64_t{count} * m_ElementSize);
}

bool vStaticIndexStream::_Prepare() {
    return m_Buffer.Upload(3);
}

void vStaticIndexStream::_Record(vCommandData_IndexBuffer& command) {
    command = {m_Buffer.GetBuffer(), 0, m_ElementSize, 0};
}

uint64_t vStaticVertexStream::GetObjectSizeInBytes() {
    return sizeof(vStaticVertexStream) + _GetSizeInBytes();
}

void vStaticVertexStream::UnloadFromGPU() {
    for (vStaticBuffer& buffer : m_Buffers) {
        buffer.DeleteBuffer();
    }
}

void vStaticVertexStream::ClearStreamData() {
    for (vStaticBuffer& buffer : m_Buffers) {
        buffer.Clear();
    }
}

bool vStaticVertexStream::_Create(uint32_t count, vVertexDeclaration* declaration) {
    // Compared before the base class takes the new declaration. Two declaration objects with equal
    // descriptions count as the same layout.
    const bool hasSameLayout =
        declaration && m_Declaration && declaration->GetDesc() == m_Declaration->GetDesc();
    vVertexStream::_Create(count, declaration);
    if (hasSameLayout && _GetSizeInBytes() > 0 && _GetSizeInBytes() == ComputeBufferSize()) {
        return true;
    }
    // Clears all buffers, not just those about to be filled: streams that the new declaration
    // lacks would still be uploaded.
    ClearStreamData();
    for (uint32_t i = 0; declaration && i < declaration->GetStreamCount(); ++i) {
        if (!m_Buffers[i].Allocate(uint64_t{count} * declaration->GetVertexSize(i))) {
            ClearStreamData();
            return false;
        }
    }
    return declaration != nullptr;
}

void* vStaticVertexStream::_Lock(uint32_t first, uint32_t count, uint32_t stream) {
    if (!m_Declaration || stream >= m_Declaration->GetStreamCount()) {
        return nullptr;
    }
    const uint64_t vertexSize = m_Declaration->GetVertexSize(stream);
    vStaticBuffer& buffer = m_Buffers[stream];
    if (!buffer.GetData() && !buffer.Allocate(m_VertexCount * vertexSize)) {
        return nullptr;
    }
    // With 100 vertices of 32 bytes, a count of 3200 from vertex 0 on becomes 100. From any other
    // vertex on the count is taken as it is, and a range past the end gives null.
    if (first == 0) {
        count = std::min(count, m_VertexCount);
    }
    return buffer.Lock(first * vertexSize, count * vertexSize);
}

void vStaticVertexStream::_Unlock(uint32_t stream) {
    if (stream < m_Buffers.size()) {
        m_Buffers[stream].Unlock();
    }
}

bool vStaticVertexStream::_Prepare() {
    bool isComplete = true;
    for (vStaticBuffer& buffer : m_Buffers) {
        // Upload stands first so that the other buffers are still brought up to date after one has
        // failed.
        isComplete = buffer.Upload(0) && isComplete;
    }
    return isComplete;
}

void vStaticVertexStream::_Record(vCommandData_Layout& layout, vCommandData_VertexBuffer* buffers,
                                  uint32_t& count) {
    layout.Clear();
    count = 0;
    if (!m_Declaration) {
        return;
    }
    m_Declaration->Record(layout);
    for (uint32_t i = 0; i < m_Declaration->GetStreamCount(); ++i) {
        // Streams without a GPU buffer leave no gap: if only 0 and 2 have one, two entries are
        // written, which keep the stream numbers 0 and 2.
        if (const uint32_t buffer = m_Buffers[i].GetBuffer()) {
            buffers[count++] = {buffer, 0, m_Declaration->GetVertexSize(i), i};
        }
    }
}

uint64_t vStaticVertexStream::_GetSizeInBytes() {
    uint64_t size = 0;
    for (const vStaticBuffer& buffer : m_Buffers) {
        size += buffer.GetSize();
    }
    return size;
}

void vVolatileVertexStream::Flush() {
    // Drops ranges not yet uploaded, so that they don't widen those of the next frame. The bytes
    // and the GPU buffers stay.
    for (vStaticBuffer& buffer : m_Buffers) {
        buffer.Forget();
    }
}
