/*
 * Describes an index stream by its count and index width alone, and derives the ray tracing
 * command from what the virtual _Record fills in.
 */
#include <Kiln/vIndexStream.h>
#include <Kiln/vRayTracing.h>

void vIndexStream::Record(vCommandData_RTIndexBuffer& command) {
    vCommandData_IndexBuffer indices;
    _Record(indices);
    command = {};
    // Without a buffer the command stays zeroed.
    if (indices.m_Buffer != 0) {
        command.m_Buffer = indices.m_Buffer;
        // In bytes, and widened before multiplying: starting at index 100 with 16 bits adds 200.
        command.m_Offset = indices.m_Offset + uint64_t{_StartIndexOffset()} * indices.m_ElementSize;
        command.m_IndexCount = m_IndexCount;
        command.m_StartOffset = indices.m_StartOffset;
        command.m_Is32Bit = indices.m_ElementSize != 2;
    }
}

uint64_t vIndexStream::GetObjectSizeInBytes() {
    return sizeof(vIndexStream);
}

uint64_t vIndexStream::ComputeBufferSize() {
    return uint64_t{m_IndexCount} * m_ElementSize;
}

std::unique_ptr<vIndexStreamDataReader> vIndexStream::GetDataReader() {
    return nullptr;
}

bool vIndexStream::_Create(uint32_t count, vIndexFormat::Type format) {
    m_IndexCount = count;
    m_ElementSize = format == vIndexFormat::UInt16 ? 2 : 4;
    return true;
}
