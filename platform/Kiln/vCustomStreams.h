#pragma once
#include <Kiln/vIndexStream.h>
#include <Kiln/vVertexStream.h>

#include <array>
#include <cstdint>

// Indices in a GPU buffer of somebody else, which a subclass names.
class vCustomIndexStream : public vIndexStream {
protected:
    void _Record(vCommandData_IndexBuffer& command) override;

    uint32_t m_Buffer = 0;
};

// Vertices in GPU buffers of somebody else, one a stream, which a subclass names.
class vCustomVertexStream : public vVertexStream {
public:
    // They set the slot's value: streams with several attributes give it once for each. Slots that don't
    // exist are ignored. Stride 0 is that of the declaration.
    void AddOffset(uint32_t slot, uint32_t offset);
    void AddStride(uint32_t slot, uint32_t stride);
    // In the next free slot.
    void AddBuffer(uint32_t handle, uint32_t stride);

protected:
    void _Record(vCommandData_Layout& layout, vCommandData_VertexBuffer* buffers, uint32_t& count) override;

    std::array<uint32_t, vVertexDeclaration::kMaxStreams> m_Buffers = {};
    std::array<uint32_t, vVertexDeclaration::kMaxStreams> m_Offsets = {};
    std::array<uint32_t, vVertexDeclaration::kMaxStreams> m_Strides = {};
};
