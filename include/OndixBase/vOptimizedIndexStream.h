#pragma once
#include <Anvil/vMemoryBlock.h>
#include <Kiln/vBufferAlloc_v2.h>
#include <Kiln/vIndexStream.h>
#include <OndixBase/Export.h>

#include <cstdint>

// Indices that live in a part of the engine's shared index buffer, so that thousands of small streams need
// only a few GPU buffers. The CPU copy ends with the upload. 32-bit indices that lie close together become 16
// bits there. Not locked: the stream's users take turns.
class ONDIXBASE_API vOptimizedIndexStream : public vIndexStream {
public:
    static vOptimizedIndexStream* CreateInstance() { return new vOptimizedIndexStream; }

    ~vOptimizedIndexStream() override;
    // A copy has the CPU data, but its own place on the GPU, which it gets when it is prepared.
    vOptimizedIndexStream(const vOptimizedIndexStream& other);
    vOptimizedIndexStream& operator=(const vOptimizedIndexStream& other);

    std::uint64_t GetObjectSizeInBytes() override;
    // The next preparation needs new data.
    void UnloadFromGPU() override;
    std::uint32_t _StartIndexOffset() override { return GetStartIndex(); }

    // Position in the shared buffer, in indices. Asked for each draw: chunks may move between frames.
    std::uint32_t GetStartIndex() const;
    // 0 before the first upload.
    std::uint32_t GetHardwareBuffer() const { return m_Chunk.GetBuffer(); }

    // Streams with different hints lie in different buffers.
    void SetHint(std::uint16_t hint) { m_Hint = hint; }
    std::uint16_t GetHint() const { return m_Hint; }

    // Stores the CPU data in 16 bits when their range allows it. Preparing does it, too.
    void CompressIndexes();
    // Frees the data on both sides.
    void ClearStreamData();

protected:
    vOptimizedIndexStream() = default;

    bool _Create(std::uint32_t count, vIndexFormat::Type format) override;
    // Whoever locks all indices writes all of them. What is left out of a part is zero.
    void* _Lock(std::uint32_t first, std::uint32_t count) override;
    void _Unlock() override { m_IsDirty = true; }
    // False when there is nothing to upload.
    bool _Prepare() override;
    void _Record(vCommandData_IndexBuffer& command) override;
    std::uint64_t _GetSizeInBytes() override;

private:
    std::uint32_t _GetStoredSize() const {
        return m_CompressedElementSize != 0 ? m_CompressedElementSize : m_ElementSize;
    }
    std::uint64_t _GetNeededSize() const;
    void _AllocateData();
    void _WidenData();

    vMemoryBlock m_Data;
    vBufferChunk::handle m_Chunk;
    std::uint32_t m_StartOffset = 0;  // what the compression subtracted from every index
    std::uint16_t m_CompressedElementSize = 0;
    std::uint16_t m_Hint = 0;
    bool m_IsDirty = false;
};
