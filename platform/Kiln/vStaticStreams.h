#pragma once
#include <Anvil/vMemoryBlock.h>
#include <Kiln/vIndexStream.h>
#include <Kiln/vVertexStream.h>

#include <array>
#include <cstdint>

// Bytes that the CPU writes and the GPU reads: a copy on each side, and what the second one still misses.
class vStaticBuffer {
public:
    vStaticBuffer() = default;
    ~vStaticBuffer();
    vStaticBuffer(const vStaticBuffer&) = delete;
    vStaticBuffer& operator=(const vStaticBuffer&) = delete;

    // Zeroed. False when memory runs out.
    bool Allocate(uint64_t size);
    uint8_t* Lock(uint64_t offset, uint64_t size);
    void Unlock();
    // kind: that of vBuffer::Desc.
    bool Upload(uint32_t kind);
    // What was unlocked need not reach the GPU any more.
    void Forget() { m_Changed = {}; }
    void DeleteBuffer();
    void Clear();

    const uint8_t* GetData() const { return m_Data.get(); }
    uint64_t GetSize() const { return m_Size; }
    uint32_t GetBuffer() const { return m_Buffer; }

private:
    struct Range {
        uint64_t m_Begin = 0;
        uint64_t m_End = 0;
    };

    vMemoryBlock m_Data;
    uint64_t m_Size = 0;
    uint32_t m_Buffer = 0;
    Range m_Locked;
    Range m_Changed;
};

// Indices with a GPU buffer of their own. Keeps the CPU data, so that parts can be written anew.
class vStaticIndexStream : public vIndexStream {
public:
    uint64_t GetObjectSizeInBytes() override;
    // Until the next preparation.
    void UnloadFromGPU() override { m_Buffer.DeleteBuffer(); }

    uint32_t GetCapacity() const { return m_IndexCount; }
    // Frees the data on both sides. The next Lock begins with zeros.
    void ClearStreamData() { m_Buffer.Clear(); }

protected:
    // Keeps the data when nothing changes.
    bool _Create(uint32_t count, vIndexFormat::Type format) override;
    void* _Lock(uint32_t first, uint32_t count) override;
    void _Unlock() override { m_Buffer.Unlock(); }
    bool _Prepare() override;
    void _Record(vCommandData_IndexBuffer& command) override;
    uint64_t _GetSizeInBytes() override { return m_Buffer.GetSize(); }

    vStaticBuffer m_Buffer;
};

// Vertices with a GPU buffer for each stream of their declaration. Keeps the CPU data, so that parts can be
// written anew.
class vStaticVertexStream : public vVertexStream {
public:
    uint64_t GetObjectSizeInBytes() override;
    // Until the next preparation.
    void UnloadFromGPU() override;

    uint32_t GetCapacity() const { return m_VertexCount; }
    // Frees the data on both sides. The next Lock begins with zeros.
    void ClearStreamData();

protected:
    // Keeps the data when nothing changes.
    bool _Create(uint32_t count, vVertexDeclaration* declaration) override;
    // From vertex 0 on, a count above the stream's means all of it: callers give the size in bytes.
    void* _Lock(uint32_t first, uint32_t count, uint32_t stream) override;
    void _Unlock(uint32_t stream) override;
    bool _Prepare() override;
    void _Record(vCommandData_Layout& layout, vCommandData_VertexBuffer* buffers, uint32_t& count) override;
    uint64_t _GetSizeInBytes() override;

    std::array<vStaticBuffer, vVertexDeclaration::kMaxStreams> m_Buffers;
};

// Streams whose owner fills them once: nobody would upload them again, so they stay drawable when told to
// leave the GPU.
class vDisposableIndexStream : public vStaticIndexStream {
public:
    void UnloadFromGPU() override {}
};
class vDisposableVertexStream : public vStaticVertexStream {
public:
    void UnloadFromGPU() override {}
};

// The name under which the engine's shapes know it.
class vMultiVertexStream : public vStaticVertexStream {};

// Vertices that live for one frame and are written from the start again in the next one.
class vVolatileVertexStream : public vStaticVertexStream {
public:
    // Once per GPU frame.
    void Flush();
};
