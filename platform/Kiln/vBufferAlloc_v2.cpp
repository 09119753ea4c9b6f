#include <Anvil/vGraphicsCore.h>
#include <Kiln/vBufferAlloc_v2.h>
#include <Kiln/vBufferHeap.h>

#include <bit>
#include <limits>
#include <utility>

namespace {

constexpr std::uint32_t kHintCount = std::numeric_limits<std::uint16_t>::max() + 1;

// Of chunks whose vertex size nobody declared, and of indices.
constexpr std::uint32_t kDefaultUnit = 4;

// Chunks from this size on lie in one heap, whichever thread asks: with time, all heaps would come to have
// room for the largest ones. To fill such a chunk takes far longer than to wait for the heap.
constexpr std::uint64_t kSharedSize = 0x10000;

// Hints of a layout: both streams in one chunk, stream 0, stream 1. Callers who keep the streams apart add 1
// to the hint that they were given, so all three must differ from those of the next layout.
constexpr std::uint32_t kHintsPerLayout = 3;

// The lowest number that no other thread has, so that a few threads each have a heap of their own: two in one
// would keep taking its memory from each other's caches. Threads beyond the 64th share the first one.
class ThreadNumber {
public:
    ThreadNumber() {
        std::uint64_t taken = s_Taken;
        while (~taken != 0 && !s_Taken.compare_exchange_weak(taken, taken | (taken + 1))) {
        }
        m_Bit = ~taken & (taken + 1);
    }
    ~ThreadNumber() { s_Taken &= ~m_Bit; }
    ThreadNumber(const ThreadNumber&) = delete;
    ThreadNumber& operator=(const ThreadNumber&) = delete;

    std::uint32_t Get() const { return std::countr_zero(m_Bit); }

private:
    static inline std::atomic<std::uint64_t> s_Taken{0};  // one bit a number
    std::uint64_t m_Bit;                                  // 0 for those who share
};

// A value of the chunk that a handle names, or 0. It may end while it is being read.
template <class T>
T Read(const vBufferBlock* block, std::uint32_t generation, vPublished<T> vBufferBlock::*member) {
    if (!block || block->m_Generation != generation) {
        return 0;
    }
    const T value = block->*member;
    return block->m_Generation == generation ? value : 0;
}

// One or two streams stay apart. The attributes of more follow each other in one.
vVertexDeclaration::Desc Interleave(const vVertexDeclaration& declaration) {
    vVertexDeclaration::Desc desc = declaration.GetDesc();
    if (declaration.GetStreamCount() <= 2) {
        return desc;
    }
    std::uint32_t offsets[vVertexDeclaration::kMaxStreams] = {};
    for (std::uint32_t stream = 1; stream < declaration.GetStreamCount(); ++stream) {
        offsets[stream] = offsets[stream - 1] + declaration.GetVertexSize(stream - 1);
    }
    for (std::uint32_t i = 0; i < desc.m_Count; ++i) {
        vVertexDeclaration::Attribute& attribute = desc.m_Attributes[i];
        attribute.m_Offset += offsets[attribute.m_Stream];
        attribute.m_Stream = 0;
    }
    return desc;
}

}  // namespace

vBufferChunk::handle::operator bool() const {
    return m_Block && m_Block->m_Generation == m_Generation;
}

std::uint64_t vBufferChunk::handle::GetOffset() const {
    return Read(m_Block, m_Generation, &vBufferBlock::m_Offset);
}

std::uint32_t vBufferChunk::handle::GetBuffer() const {
    return Read(m_Block, m_Generation, &vBufferBlock::m_Buffer);
}

std::uint64_t vBufferChunk::handle::GetSize() const {
    return Read(m_Block, m_Generation, &vBufferBlock::m_Size);
}

std::uint16_t vBufferChunk::handle::GetHint() const {
    return Read(m_Block, m_Generation, &vBufferBlock::m_Hint);
}

std::uint8_t vBufferChunk::handle::_GetHeapNumber() const {
    return Read(m_Block, m_Generation, &vBufferBlock::m_HeapNumber);
}

vBufferAlloc_v2::vBufferAlloc_v2(std::uint32_t type, std::uint32_t chunkSize, std::uint32_t limit)
    : m_Type(type), m_ChunkSize(chunkSize), m_Limit(limit), m_HeapsByHint(kHintCount) {}

vBufferAlloc_v2::~vBufferAlloc_v2() {
    vGraphicsCore::DeleteBuffers(nullptr, m_BuffersToFree);
}

vBufferChunk::handle vBufferAlloc_v2::Alloc(std::uint16_t hint, std::uint64_t size, vBufferChunk::info& out) {
    const Heaps* heaps = m_HeapsByHint[hint];
    if (!heaps) {
        const std::lock_guard lock(m_Mutex);
        heaps = m_HeapsByHint[hint];
        if (!heaps) {
            heaps = _CreateHeaps(hint, kDefaultUnit);
        }
    }
    thread_local const ThreadNumber s_Thread;
    const std::size_t number = size < kSharedSize ? s_Thread.Get() % heaps->size() : 0;
    return (*heaps)[number]->Alloc(size, out);
}

void vBufferAlloc_v2::Free(const vBufferChunk::handle& chunk) {
    if (!chunk) {
        return;
    }
    if (const Heaps* heaps = m_HeapsByHint[chunk.GetHint()]) {
        (*heaps)[chunk._GetHeapNumber()]->Free(chunk, m_UseCount > 0);
    }
}

vBufferAlloc_v2::Heaps* vBufferAlloc_v2::_CreateHeaps(std::uint16_t hint, std::uint32_t unit) {
    Heaps& heaps = m_Heaps.emplace_back();
    for (std::uint8_t i = 0; i < heaps.size(); ++i) {
        // The further ones together begin with less than the first.
        const auto chunkSize = static_cast<std::uint32_t>(i == 0 ? m_ChunkSize : m_ChunkSize / heaps.size());
        heaps[i] = std::make_unique<vBufferHeap>(
            vBufferHeap::Config{m_Type, hint, i, unit > 0 ? unit : kDefaultUnit, chunkSize, m_Limit});
    }
    m_HeapsByHint[hint] = &heaps;
    return &heaps;
}

vVertexDeclaration* vBufferAlloc_v2::GetInterleavedDeclaration(vVertexDeclaration* declaration,
                                                               std::uint16_t& hint) {
    hint = 0;
    if (!declaration) {
        return nullptr;
    }
    vVertexDeclaration::Desc desc = Interleave(*declaration);
    const std::lock_guard lock(m_Mutex);
    auto found = m_Layouts.find(desc);
    if (found == m_Layouts.end()) {
        // Chunks of undeclared hints may be in the way.
        const auto isTaken = [this](std::uint32_t first) {
            for (std::uint32_t i = 0; i < kHintsPerLayout; ++i) {
                if (m_HeapsByHint[first + i]) {
                    return true;
                }
            }
            return false;
        };
        while (m_NextLayoutHint + kHintsPerLayout <= kHintCount && isTaken(m_NextLayoutHint)) {
            m_NextLayoutHint += kHintsPerLayout;
        }
        if (m_NextLayoutHint + kHintsPerLayout > kHintCount) {
            return nullptr;
        }
        const auto first = static_cast<std::uint16_t>(m_NextLayoutHint);
        ONK::vRefPtr<vVertexDeclaration> layout = vVertexDeclaration::CreateInstance(desc);
        const std::uint32_t sizes[] = {layout->GetVertexSize(0), layout->GetVertexSize(1)};
        _CreateHeaps(first, sizes[0] + sizes[1]);
        _CreateHeaps(first + 1, sizes[0]);
        _CreateHeaps(first + 2, sizes[1]);
        found = m_Layouts.emplace(std::move(desc), Layout{std::move(layout), first}).first;
    }
    hint = found->second.m_Hint;
    return found->second.m_Declaration.Get();
}

void vBufferAlloc_v2::AddUse() {
    ++m_UseCount;
}

void vBufferAlloc_v2::ReleaseUse() {
    if (--m_UseCount == 0) {
        CommitFreedChunks();
    }
}

void vBufferAlloc_v2::CommitFreedChunks() {
    if (m_UseCount > 1) {
        return;
    }
    const std::lock_guard lock(m_Mutex);
    for (const Heaps& heaps : m_Heaps) {
        for (const auto& heap : heaps) {
            heap->CommitParked();
        }
    }
}

std::uint32_t vBufferAlloc_v2::Defragment() {
    if (m_UseCount > 1) {
        return 0;
    }
    const std::lock_guard lock(m_Mutex);
    const std::size_t before = m_BuffersToFree.size();
    for (const Heaps& heaps : m_Heaps) {
        for (const auto& heap : heaps) {
            heap->Defragment(m_BuffersToFree);
        }
    }
    return static_cast<std::uint32_t>(m_BuffersToFree.size() - before);
}

std::vector<std::uint32_t> vBufferAlloc_v2::GetBuffersToFree() {
    const std::lock_guard lock(m_Mutex);
    return std::exchange(m_BuffersToFree, {});
}

std::uint64_t vBufferAlloc_v2::_Sum(std::uint64_t (vBufferHeap::*getter)() const) const {
    const std::lock_guard lock(m_Mutex);
    std::uint64_t sum = 0;
    for (const Heaps& heaps : m_Heaps) {
        for (const auto& heap : heaps) {
            sum += (*heap.*getter)();
        }
    }
    return sum;
}

std::uint64_t vBufferAlloc_v2::GetUsedSize() const {
    return _Sum(&vBufferHeap::GetUsedSize);
}

std::uint64_t vBufferAlloc_v2::GetAllocatedSize() const {
    return _Sum(&vBufferHeap::GetAllocatedSize);
}

std::uint32_t vBufferAlloc_v2::GetNumLayouts() const {
    const std::lock_guard lock(m_Mutex);
    return static_cast<std::uint32_t>(m_Layouts.size());
}

float vBufferAlloc_v2::GetFragmentation() const {
    const std::uint64_t used = GetUsedSize();
    const std::uint64_t allocated = GetAllocatedSize();
    if (allocated <= used) {
        return 0;
    }
    const double part = double(_Sum(&vBufferHeap::GetScatteredSize)) / double(allocated - used);
    return static_cast<float>(part < 1 ? part : 1);
}
