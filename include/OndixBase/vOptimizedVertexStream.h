#pragma once
#include <Anvil/vMemoryBlock.h>
#include <Kiln/vBufferAlloc_v2.h>
#include <Kiln/vVertexStream.h>
#include <OndixBase/Export.h>

#include <array>
#include <cstdint>

// Vertices that live in a part of the engine's shared vertex buffers, so that thousands of small streams need
// only a few GPU buffers. There they have one or two streams; the attributes of a declaration with more are
// interleaved into one. The CPU copy ends with the upload. Not locked: the stream's users take turns.
class ONDIXBASE_API vOptimizedVertexStream : public vVertexStream {
public:
    // baseVertex: draws address the stream by its first vertex, so that it shares its mesh with others.
    static vOptimizedVertexStream* CreateInstance(bool baseVertex) {
        return new vOptimizedVertexStream(baseVertex);
    }

    ~vOptimizedVertexStream() override;
    // A copy has the CPU data, but its own place on the GPU, which it gets when it is prepared.
    vOptimizedVertexStream(const vOptimizedVertexStream& other);
    vOptimizedVertexStream& operator=(const vOptimizedVertexStream& other);

    std::uint64_t ComputeBufferSize() override { return GetStreamSize(0) + GetStreamSize(1); }
    std::uint64_t GetObjectSizeInBytes() override;
    // The next preparation needs new data.
    void UnloadFromGPU() override { ClearStreamData(); }
    std::uint32_t _StartVertexOffset() override { return GetBaseVertex(); }

    // Position in the shared buffer, in vertices; 0 when the draw's byte offsets say it. Asked for each draw:
    // chunks may move between frames.
    std::uint32_t GetBaseVertex() const;
    // Before the stream is first prepared.
    void SetBaseVertexAddressing(bool on) { m_WantsBaseVertex = on; }
    // 0 before the first upload.
    std::uint32_t GetHardwareBuffer() const { return m_Streams[0].m_Chunk.GetBuffer(); }
    bool IsValid() const { return static_cast<bool>(m_Streams[0].m_Chunk); }

    std::uint32_t GetStreamCount() const { return m_Streams[1].m_Size != 0 ? 2 : 1; }
    // In bytes.
    std::uint64_t GetStreamSize(std::uint32_t stream) const {
        return stream < m_Streams.size() ? m_Streams[stream].m_Size : 0;
    }
    std::uint16_t GetHint() const { return m_Streams[0].m_Hint; }
    // What the stream was created with: the layout in which _Lock gives its memory out.
    vVertexDeclaration* GetOriginalVertexDeclaration() const { return m_SourceDeclaration.Get(); }

    // Where a draw finds the vertices of a stream. The offset is 0 when the draw's base vertex says it.
    struct Place {
        std::uint32_t m_Buffer = 0;
        std::uint64_t m_Offset = 0;

        bool operator==(const Place&) const = default;
    };
    Place GetPlace(std::uint32_t stream) const;

    // Frees the data on both sides.
    void ClearStreamData();

protected:
    explicit vOptimizedVertexStream(bool baseVertex = false) : m_WantsBaseVertex(baseVertex) {}

    bool _Create(std::uint32_t count, vVertexDeclaration* declaration) override;
    // Whoever locks all vertices writes all of them. What is left out of a part is zero.
    void* _Lock(std::uint32_t first, std::uint32_t count, std::uint32_t stream) override;
    void _Unlock(std::uint32_t /*stream*/) override { m_IsDirty = true; }
    bool _Prepare() override;
    void _Record(vCommandData_Layout& layout, vCommandData_VertexBuffer* buffers,
                 std::uint32_t& count) override;
    std::uint64_t _GetSizeInBytes() override { return m_Streams[0].m_Data ? ComputeBufferSize() : 0; }

private:
    struct Stream {
        vMemoryBlock m_Data;
        vBufferChunk::handle m_Chunk;
        std::uint64_t m_Size = 0;
        std::uint16_t m_Hint = 0;
    };

    bool _HasSourceLayout() const;
    bool _UsesBaseVertex() const;
    // Of the source, in the shared buffers; null when there is none. Also tells the streams' hints.
    vVertexDeclaration* _TakeLayout(vBufferAlloc_v2& allocator);
    bool _PrepareInSameGPUBuffer(vBufferAlloc_v2& allocator);
    bool _PrepareInSeperateGPUBuffer(vBufferAlloc_v2& allocator);
    bool _Upload(Stream& stream, const vBufferChunk::handle& chunk, std::uint64_t offset);
    void* _InterleaveData() const;

    ONK::vRefPtr<vVertexDeclaration> m_SourceDeclaration;
    std::array<Stream, 2> m_Streams;
    bool m_WantsBaseVertex;
    bool m_IsDirty = false;
};
