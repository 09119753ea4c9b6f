#pragma once
#include <Kiln/vBufferAlloc_v2.h>
#include <tbb/spin_mutex.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

// A value that handles read without a lock. A reader who sees a value of the next chunk also sees that the
// generation has grown before it.
template <class T>
class vPublished {
public:
    operator T() const { return m_Value.load(std::memory_order_acquire); }
    vPublished& operator=(T value) {
        m_Value.store(value, std::memory_order_release);
        return *this;
    }

private:
    std::atomic<T> m_Value{0};
};

// A piece of a shared buffer: a chunk, or room between chunks. Handles read it without a lock, also long
// after the chunk's end, so blocks are recycled but never freed. One cache line.
struct alignas(64) vBufferBlock {
    enum class State : std::uint8_t { Free, Used, Parked };

    // Grows with each end of a chunk, which makes its handles stale.
    vPublished<std::uint32_t> m_Generation;
    vPublished<std::uint32_t> m_Offset;
    vPublished<std::uint32_t> m_Size;
    vPublished<std::uint32_t> m_Buffer;
    vPublished<std::uint16_t> m_Hint;
    vPublished<std::uint8_t> m_HeapNumber;

    // Only for the heap, under its lock.
    State m_State = State::Free;
    std::uint32_t m_Capacity = 0;  // whole units, at least the size
    vBufferHeap* m_Heap = nullptr;
    vBufferBlock* m_Previous = nullptr;  // neighbours in the buffer
    vBufferBlock* m_Next = nullptr;
    vBufferBlock* m_PreviousFree = nullptr;
    vBufferBlock* m_NextFree = nullptr;
};

// Some buffers of one hint. Room is found through lists of free blocks by size class and given back by
// joining neighbours, so both take the same time however many chunks there are. Locks itself. Aligned, so
// that threads with a heap each don't share a cache line.
class alignas(64) vBufferHeap {
public:
    struct Config {
        std::uint32_t m_Type;  // that of vBufferAlloc_v2
        std::uint16_t m_Hint;
        std::uint8_t m_Number;  // among the heaps of the hint
        std::uint32_t m_Unit;   // every offset is a multiple of it
        std::uint32_t m_ChunkSize;
        std::uint32_t m_Limit;
    };

    explicit vBufferHeap(const Config& config) : m_Config(config) {}
    ~vBufferHeap();
    vBufferHeap(const vBufferHeap&) = delete;
    vBufferHeap& operator=(const vBufferHeap&) = delete;

    // Null when there can't be room.
    vBufferChunk::handle Alloc(std::uint64_t size, vBufferChunk::info& out);
    // park: keep the room until CommitParked. Ignores chunks that have ended or lie elsewhere.
    void Free(const vBufferChunk::handle& chunk, bool park);
    void CommitParked();
    // Adds the replaced buffers to the list.
    void Defragment(std::vector<std::uint32_t>& replaced);

    std::uint64_t GetUsedSize() const { return m_UsedSize; }
    std::uint64_t GetAllocatedSize() const { return m_AllocatedSize; }
    // Free room between chunks, which only fitting chunks can use.
    std::uint64_t GetScatteredSize() const { return m_ScatteredSize; }

private:
    // 16 classes for each power of two, in units.
    static constexpr std::uint32_t kClassCount = 29 * 16;
    static constexpr std::uint32_t kBlocksPerPage = 1024;
    using Page = std::unique_ptr<vBufferBlock[]>;

    struct Buffer {
        std::uint32_t m_Handle;
        std::uint32_t m_Size;
        vBufferBlock* m_First;  // stays the same: blocks join to the front and split to the back
    };

    static std::vector<Page>& _GetSparePages();
    static std::uint32_t _GetClass(std::uint32_t units);

    vBufferBlock* _CreateBlock();
    void _RecycleBlock(vBufferBlock* block);
    void _AddFree(vBufferBlock* block);
    void _RemoveFree(vBufferBlock* block);
    vBufferBlock* _FindFree(std::uint32_t capacity) const;
    void _GiveBack(vBufferBlock* block);
    void _CommitParked();
    void _DeleteUnneededBuffers(std::unique_lock<tbb::spin_mutex>& lock);

    std::uint32_t _GetPreferredSize(std::uint32_t needed) const;
    std::uint32_t _CreateBuffer(std::uint32_t size) const;
    bool _AddBuffer(std::uint32_t capacity);
    void _DropEmptyBuffers(std::vector<std::uint32_t>& replaced);
    std::vector<std::uint32_t> _PlanCompactBuffers() const;
    bool _IsWorthMoving(const std::vector<std::uint32_t>& plan) const;
    void _MoveInto(const std::vector<Buffer>& target);

    const Config m_Config;
    // Held for less than a thread takes to fall asleep, except while defragmenting.
    tbb::spin_mutex m_Mutex;
    std::vector<Buffer> m_Buffers;
    std::vector<Page> m_Pages;
    vBufferBlock* m_SpareBlocks = nullptr;  // linked by m_NextFree, as the lists below
    vBufferBlock* m_Parked = nullptr;
    std::array<vBufferBlock*, kClassCount> m_FreeBlocks = {};
    std::array<std::uint64_t, (kClassCount + 63) / 64> m_FilledClasses = {};  // one bit a class

    // Written under the lock.
    std::atomic<std::uint64_t> m_UsedSize{0};
    std::atomic<std::uint64_t> m_AllocatedSize{0};
    std::atomic<std::uint64_t> m_ScatteredSize{0};
};
