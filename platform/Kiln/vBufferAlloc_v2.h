#pragma once
#include <Kiln/vVertexDeclaration.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

class vBufferHeap;
struct vBufferBlock;

// A part of a shared GPU buffer.
struct vBufferChunk {
    // Names a chunk, wherever it lies now. A copy names the same chunk; once that is freed or its allocator
    // deleted, all of them read as "no chunk": every value 0. Readable from any thread.
    class handle {
    public:
        handle() = default;
        handle(std::nullptr_t) {}

        explicit operator bool() const;
        bool operator==(const handle&) const = default;

        std::uint64_t GetOffset() const;  // bytes from the start of the buffer
        std::uint32_t GetBuffer() const;
        std::uint64_t GetSize() const;  // as it was asked for
        std::uint16_t GetHint() const;

    private:
        friend class vBufferAlloc_v2;
        friend class vBufferHeap;
        handle(vBufferBlock* block, std::uint32_t generation) : m_Block(block), m_Generation(generation) {}

        std::uint8_t _GetHeapNumber() const;

        vBufferBlock* m_Block = nullptr;
        std::uint32_t m_Generation = 0;
    };

    // Where a new chunk lies. Not kept up to date when it moves.
    struct info {
        std::uint64_t m_Offset = 0;
        std::uint64_t m_Size = 0;
        std::uint32_t m_Buffer = 0;
    };
};

// Places many streams in a few GPU buffers. The engine owns one for vertices and one for indices. A buffer
// holds chunks of one hint only, which stands for one vertex size: every offset is a multiple of it, so that
// a draw can address its chunk by a base vertex. From any thread, except for the deletion.
class vBufferAlloc_v2 {
public:
    // type: 0 vertices, 1 indices. chunkSize: bytes of the first buffer of a hint; later ones grow up to
    // limit. Threads that allocate small chunks at the same time get further, smaller ones.
    vBufferAlloc_v2(std::uint32_t type, std::uint32_t chunkSize, std::uint32_t limit);
    // Also ends the buffers that nobody took over.
    ~vBufferAlloc_v2();
    vBufferAlloc_v2(const vBufferAlloc_v2&) = delete;
    vBufferAlloc_v2& operator=(const vBufferAlloc_v2&) = delete;

    // Null for size 0, a size above the limit, or when memory runs out.
    vBufferChunk::handle Alloc(std::uint16_t hint, std::uint64_t size, vBufferChunk::info& out);
    void Free(const vBufferChunk::handle& chunk);

    // The layout in which vertices of the declaration lie in the shared buffers: the same for one or two
    // streams; more are interleaved into one. hint receives that of the layout's stream 0, stream 1 has the
    // next one. The allocator keeps the result; null without a declaration or a free hint.
    vVertexDeclaration* GetInterleavedDeclaration(vVertexDeclaration* declaration, std::uint16_t& hint);

    // While in use, the room of freed chunks isn't given out again. Whoever calls the two operations below
    // may hold one use itself; they do nothing while somebody else holds one.
    void AddUse();
    void ReleaseUse();
    void CommitFreedChunks();
    // Moves the chunks of fragmented hints together in new buffers. Only between frames. Gives the number of
    // buffers that it replaced.
    std::uint32_t Defragment();
    // The replaced buffers, which frames in flight may still read. The caller deletes them.
    std::vector<std::uint32_t> GetBuffersToFree();

    std::uint64_t GetUsedSize() const;
    std::uint64_t GetAllocatedSize() const;
    std::uint32_t GetNumLayouts() const;
    // Part of the free room that lies between chunks, 0 to 1.
    float GetFragmentation() const;

private:
    // Of one hint. Threads that allocate at the same time use different ones.
    using Heaps = std::array<std::unique_ptr<vBufferHeap>, 8>;

    Heaps* _CreateHeaps(std::uint16_t hint, std::uint32_t unit);
    std::uint64_t _Sum(std::uint64_t (vBufferHeap::*getter)() const) const;

    struct Layout {
        ONK::vRefPtr<vVertexDeclaration> m_Declaration;
        std::uint16_t m_Hint;
    };

    const std::uint32_t m_Type;
    const std::uint32_t m_ChunkSize;
    const std::uint32_t m_Limit;
    std::atomic<std::uint32_t> m_UseCount{0};

    // Heaps are found without a lock and end with the allocator.
    std::vector<std::atomic<Heaps*>> m_HeapsByHint;

    mutable std::mutex m_Mutex;  // for all below
    std::deque<Heaps> m_Heaps;
    std::map<vVertexDeclaration::Desc, Layout> m_Layouts;
    std::uint32_t m_NextLayoutHint = 0;
    std::vector<std::uint32_t> m_BuffersToFree;
};
