/*
 * Cuts a few GPU buffers into chunks of one hint, with the bookkeeping in CPU memory. The blocks
 * of a buffer cover it without gaps and are linked by address; the free ones also hang in lists by
 * size class, with a bitmap of the filled lists. Alloc splits a free block, and a freed one joins
 * its free neighbours, at once or, if parked, at the next commit. Defragmenting copies the used
 * blocks side by side into new buffers. Handles survive that, because they point at the block and
 * not at its place.
 */
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vBufferHeap.h>

#include <algorithm>
#include <bit>
#include <iterator>
#include <mutex>
#include <numeric>
#include <utility>

namespace {

// Moving chunks is worth it from this part of a heap on.
constexpr std::uint64_t kWorthwhilePart = 8;

// A heap that is nearly empty only keeps its empty buffers up to so many times its chunk size. Hosts that
// replace a part again and again would otherwise pay for new ones each time.
constexpr std::uint64_t kKeptChunkSizes = 8;

// Of its own class a request only looks at the first few blocks; every block of a higher class fits.
constexpr int kTriedBlocks = 4;

// Guards the spare pages, which all heaps share, so that a heap's own mutex isn't enough.
// _CreateBlock takes it while it holds that one, so nobody may lock a heap while holding this.
std::mutex s_SparePagesMutex;

}  // namespace

// Pages outlive their heap, because handles still point into them.
std::vector<vBufferHeap::Page>& vBufferHeap::_GetSparePages() {
    // Never deleted, so that the pages are still there for handles that are read while static
    // objects are being destroyed.
    static std::vector<Page>& s_Pages = *new std::vector<Page>;
    return s_Pages;
}

vBufferHeap::~vBufferHeap() {
    for (const Buffer& buffer : m_Buffers) {
        vGraphicsCore::DeleteBuffer(nullptr, buffer.m_Handle);
    }
    // A raised generation makes the handles that are left read as no chunk. This has to happen
    // before the pages are handed over, as another heap may take them at once.
    for (const Page& page : m_Pages) {
        for (std::uint32_t i = 0; i < kBlocksPerPage; ++i) {
            page[i].m_Generation = page[i].m_Generation + 1;
        }
    }
    const std::lock_guard lock(s_SparePagesMutex);
    std::move(m_Pages.begin(), m_Pages.end(), std::back_inserter(_GetSparePages()));
}

vBufferChunk::handle vBufferHeap::Alloc(std::uint64_t size, vBufferChunk::info& out) {
    out = {};
    if (size == 0 || size > m_Config.m_Limit) {
        return vBufferChunk::handle();
    }
    // Rounded up to whole units, which keeps every offset a multiple of the unit. With a unit of
    // 12, 100 bytes take 9 units, so 108. The limit is tested again afterwards: 1000 bytes under a
    // limit of 1000 would become 1008 and are refused.
    const std::uint64_t units = (size + m_Config.m_Unit - 1) / m_Config.m_Unit;
    if (units * m_Config.m_Unit > m_Config.m_Limit) {
        return vBufferChunk::handle();
    }
    const auto capacity = static_cast<std::uint32_t>(units * m_Config.m_Unit);

    const std::lock_guard lock(m_Mutex);
    vBufferBlock* block = _FindFree(capacity);
    if (!block) {
        if (!_AddBuffer(capacity)) {
            return vBufferChunk::handle();
        }
        // Can't fail: the new buffer is one free block of at least this capacity, at the front of
        // its class list.
        block = _FindFree(capacity);
    }
    _RemoveFree(block);
    if (block->m_Capacity > capacity) {
        // The remainder becomes a free block of its own: 108 taken from 996 at offset 0 leave 888
        // at offset 108. It is linked in before _AddFree, which looks at its successor.
        vBufferBlock* rest = _CreateBlock();
        rest->m_Offset = block->m_Offset + capacity;
        rest->m_Buffer = static_cast<std::uint32_t>(block->m_Buffer);
        rest->m_Capacity = block->m_Capacity - capacity;
        rest->m_Previous = block;
        rest->m_Next = block->m_Next;
        if (rest->m_Next) {
            rest->m_Next->m_Previous = rest;
        }
        block->m_Next = rest;
        block->m_Capacity = capacity;
        _AddFree(rest);
    }
    block->m_State = vBufferBlock::State::Used;
    // The handle reports the size as asked for, whereas m_UsedSize counts the rounded capacity,
    // here and in Free.
    block->m_Size = static_cast<std::uint32_t>(size);
    block->m_Hint = m_Config.m_Hint;
    block->m_HeapNumber = m_Config.m_Number;
    m_UsedSize += capacity;
    out = {block->m_Offset, size, block->m_Buffer};
    return vBufferChunk::handle(block, block->m_Generation);
}

void vBufferHeap::Free(const vBufferChunk::handle& chunk, bool park) {
    std::unique_lock lock(m_Mutex);
    vBufferBlock* block = chunk.m_Block;
    // Tested under the lock, since another thread may have freed the same chunk after the caller
    // looked, or the page may belong to another heap by now.
    if (block->m_Generation != chunk.m_Generation || block->m_Heap != this) {
        return;
    }
    block->m_Generation = block->m_Generation + 1;
    m_UsedSize -= block->m_Capacity;
    // A parked block is in no class list and isn't Free, so neither _FindFree nor a neighbour that
    // is given back can take its room. m_NextFree links the parked ones meanwhile.
    if (park) {
        block->m_State = vBufferBlock::State::Parked;
        block->m_NextFree = m_Parked;
        m_Parked = block;
    } else {
        _GiveBack(block);
        _DeleteUnneededBuffers(lock);
    }
}

void vBufferHeap::CommitParked() {
    std::unique_lock lock(m_Mutex);
    _CommitParked();
    _DeleteUnneededBuffers(lock);
}

// Nobody reads them any more, or their room couldn't be given out again either. Unlocks: it takes long.
void vBufferHeap::_DeleteUnneededBuffers(std::unique_lock<tbb::spin_mutex>& lock) {
    // With a chunk size of 1 MB, a heap of 12 MB drops its empty buffers once less than 3 MB are
    // used, while one of 8 MB keeps them.
    constexpr std::uint64_t nearlyEmpty = 4;
    if (m_AllocatedSize > kKeptChunkSizes * m_Config.m_ChunkSize &&
        m_UsedSize < m_AllocatedSize / nearlyEmpty) {
        std::vector<std::uint32_t> unneeded;
        _DropEmptyBuffers(unneeded);
        lock.unlock();
        vGraphicsCore::DeleteBuffers(nullptr, unneeded);
    }
}

void vBufferHeap::_CommitParked() {
    while (m_Parked) {
        vBufferBlock* block = m_Parked;
        m_Parked = block->m_NextFree;
        _GiveBack(block);
    }
}

// Joins the block with free neighbours. The front one stays.
void vBufferHeap::_GiveBack(vBufferBlock* block) {
    const auto absorbNext = [this](vBufferBlock* front) {
        vBufferBlock* next = front->m_Next;
        front->m_Capacity += next->m_Capacity;
        front->m_Next = next->m_Next;
        if (front->m_Next) {
            front->m_Next->m_Previous = front;
        }
        _RecycleBlock(next);
    };
    // A neighbour leaves its list before its capacity changes. If 20 come back between 10 and 30
    // free ones, the block first grows to 50, then the front one to 60. Free blocks never lie side
    // by side afterwards, so one step each way is enough.
    if (block->m_Next && block->m_Next->m_State == vBufferBlock::State::Free) {
        _RemoveFree(block->m_Next);
        absorbNext(block);
    }
    if (block->m_Previous && block->m_Previous->m_State == vBufferBlock::State::Free) {
        block = block->m_Previous;
        _RemoveFree(block);
        absorbNext(block);
    }
    _AddFree(block);
}

// Below 16 units each size has its own class; from there on each power of two is split into 16.
// For 100 units the exponent is 6 and the next four bits are 9, which gives 3 * 16 + 9 = 57, the
// class of 100 to 103. Classes grow with the size, so that any block of a higher one is large
// enough.
std::uint32_t vBufferHeap::_GetClass(std::uint32_t units) {
    if (units < 16) {
        return units;
    }
    const std::uint32_t exponent = std::bit_width(units) - 1;
    return (exponent - 3) * 16 + ((units >> (exponent - 4)) & 15);
}

vBufferBlock* vBufferHeap::_FindFree(std::uint32_t capacity) const {
    const std::uint32_t own = _GetClass(capacity / m_Config.m_Unit);
    // Blocks of the same class can still be too small: a request for 102 units may meet one of 100
    // here.
    vBufferBlock* block = m_FreeBlocks[own];
    for (int i = 0; block && i < kTriedBlocks; ++i, block = block->m_NextFree) {
        if (block->m_Capacity >= capacity) {
            return block;
        }
    }
    // Looks for the lowest filled class above the own one. For class 57 the shift is 58; if class
    // 60 is the next filled one, bit 2 is the lowest left, and 57 + 1 + 2 leads back to 60. Class
    // 63 goes on with bit 0 of the next word.
    std::uint32_t word = (own + 1) / 64;
    std::uint64_t bits = word < m_FilledClasses.size() ? m_FilledClasses[word] >> ((own + 1) % 64) : 0;
    if (bits != 0) {
        return m_FreeBlocks[own + 1 + std::countr_zero(bits)];
    }
    while (++word < m_FilledClasses.size()) {
        if (m_FilledClasses[word] != 0) {
            return m_FreeBlocks[word * 64 + std::countr_zero(m_FilledClasses[word])];
        }
    }
    return nullptr;
}

void vBufferHeap::_AddFree(vBufferBlock* block) {
    const std::uint32_t index = _GetClass(block->m_Capacity / m_Config.m_Unit);
    block->m_State = vBufferBlock::State::Free;
    block->m_PreviousFree = nullptr;
    block->m_NextFree = m_FreeBlocks[index];
    if (block->m_NextFree) {
        block->m_NextFree->m_PreviousFree = block;
    }
    m_FreeBlocks[index] = block;
    m_FilledClasses[index / 64] |= std::uint64_t{1} << (index % 64);
    // Whether something follows a free block can't change while it is free.
    if (block->m_Next) {
        // Free room at the end of a buffer isn't counted, as no chunk lies behind it.
        m_ScatteredSize += block->m_Capacity;
    }
}

// Capacity and successor must still be those from _AddFree, because they select the list and the
// sum to correct. Change them only after this call.
void vBufferHeap::_RemoveFree(vBufferBlock* block) {
    const std::uint32_t index = _GetClass(block->m_Capacity / m_Config.m_Unit);
    if (block->m_NextFree) {
        block->m_NextFree->m_PreviousFree = block->m_PreviousFree;
    }
    if (block->m_PreviousFree) {
        block->m_PreviousFree->m_NextFree = block->m_NextFree;
    } else {
        m_FreeBlocks[index] = block->m_NextFree;
        // An empty list must clear its bit, or _FindFree would take its null head for a block.
        if (!block->m_NextFree) {
            m_FilledClasses[index / 64] &= ~(std::uint64_t{1} << (index % 64));
        }
    }
    if (block->m_Next) {
        m_ScatteredSize -= block->m_Capacity;
    }
}

vBufferBlock* vBufferHeap::_CreateBlock() {
    if (!m_SpareBlocks) {
        Page page;
        {
            const std::lock_guard lock(s_SparePagesMutex);
            std::vector<Page>& pages = _GetSparePages();
            if (!pages.empty()) {
                page = std::move(pages.back());
                pages.pop_back();
            }
        }
        if (!page) {
            page = std::make_unique<vBufferBlock[]>(kBlocksPerPage);
        }
        const Page& added = m_Pages.emplace_back(std::move(page));
        // Runs backwards, so that the blocks are handed out in ascending order. The owner is set
        // anew because a spare page still names its former heap. The generations go on from their
        // old values, otherwise handles from that heap could match again.
        for (std::uint32_t i = kBlocksPerPage; i-- > 0;) {
            added[i].m_Heap = this;
            _RecycleBlock(&added[i]);
        }
    }
    vBufferBlock* block = m_SpareBlocks;
    m_SpareBlocks = block->m_NextFree;
    return block;
}

// The spare list uses m_NextFree too, so the block must have left its class list before.
void vBufferHeap::_RecycleBlock(vBufferBlock* block) {
    block->m_NextFree = m_SpareBlocks;
    m_SpareBlocks = block;
}

// Each further buffer is as large as all before it, so that even millions of chunks lie in a few.
std::uint32_t vBufferHeap::_GetPreferredSize(std::uint32_t needed) const {
    // With a chunk size of 1000 and a unit of 12, the first two buffers have 996 bytes and the
    // third 1992. A chunk larger than that gets a buffer of exactly its own capacity.
    const std::uint64_t size = std::min<std::uint64_t>(
        std::max<std::uint64_t>(m_Config.m_ChunkSize, m_AllocatedSize), m_Config.m_Limit);
    return std::max(static_cast<std::uint32_t>(size - size % m_Config.m_Unit), needed);
}

std::uint32_t vBufferHeap::_CreateBuffer(std::uint32_t size) const {
    vBuffer::Desc desc;
    desc.m_Size = size;
    if (m_Config.m_Type != 0) {
        desc.m_Kind = 3;
        desc.m_Usage = 2;
    }
    std::uint32_t handle = 0;
    return vGraphicsCore::CreateBuffer(nullptr, desc, handle) ? handle : 0;
}

bool vBufferHeap::_AddBuffer(std::uint32_t capacity) {
    std::uint32_t size = _GetPreferredSize(capacity);
    std::uint32_t handle = _CreateBuffer(size);
    // When memory is short, a buffer for just this chunk may still succeed where the preferred
    // size didn't.
    if (handle == 0 && size > capacity) {
        size = capacity;
        handle = _CreateBuffer(size);
    }
    if (handle == 0) {
        return false;
    }
    vBufferBlock* block = _CreateBlock();
    block->m_Offset = 0;
    block->m_Buffer = handle;
    block->m_Capacity = size;
    block->m_Previous = nullptr;
    block->m_Next = nullptr;
    _AddFree(block);
    m_Buffers.push_back({handle, size, block});
    m_AllocatedSize += size;
    return true;
}

void vBufferHeap::Defragment(std::vector<std::uint32_t>& replaced) {
    const std::lock_guard lock(m_Mutex);
    // Parked blocks are given back first, so that only used and free ones are left for the steps
    // below.
    _CommitParked();
    _DropEmptyBuffers(replaced);
    const std::vector<std::uint32_t> plan = _PlanCompactBuffers();
    if (!_IsWorthMoving(plan)) {
        return;
    }
    std::vector<Buffer> target;
    for (const std::uint32_t size : plan) {
        const std::uint32_t handle = _CreateBuffer(size);
        // All new buffers are created before a chunk moves, so a failure can still be undone by
        // deleting them, and the chunks stay where they are.
        if (handle == 0) {
            for (const Buffer& buffer : target) {
                vGraphicsCore::DeleteBuffer(nullptr, buffer.m_Handle);
            }
            return;
        }
        target.push_back({handle, size, nullptr});
    }
    // Noted before _MoveInto exchanges m_Buffers. The old buffers stay alive, since their content
    // is yet to be copied.
    for (const Buffer& buffer : m_Buffers) {
        replaced.push_back(buffer.m_Handle);
    }
    _MoveInto(target);
}

void vBufferHeap::_DropEmptyBuffers(std::vector<std::uint32_t>& replaced) {
    std::erase_if(m_Buffers, [&](const Buffer& buffer) {
        // Free neighbours are always joined, so an empty buffer is a single free block. A parked
        // block isn't Free and keeps its buffer.
        if (buffer.m_First->m_State != vBufferBlock::State::Free || buffer.m_First->m_Next) {
            return false;
        }
        _RemoveFree(buffer.m_First);
        _RecycleBlock(buffer.m_First);
        m_AllocatedSize -= buffer.m_Size;
        replaced.push_back(buffer.m_Handle);
        return true;
    });
}

// Sizes of the buffers that hold all chunks side by side, in their present order.
std::vector<std::uint32_t> vBufferHeap::_PlanCompactBuffers() const {
    std::vector<std::uint32_t> plan;
    for (const Buffer& buffer : m_Buffers) {
        for (const vBufferBlock* block = buffer.m_First; block; block = block->m_Next) {
            if (block->m_State != vBufferBlock::State::Used) {
                continue;
            }
            // Under a limit of 100, chunks of 60, 30 and 20 give buffers of 90 and 20, since 90 +
            // 20 would exceed it. A chunk size of 50 then raises the second to 50.
            if (plan.empty() || std::uint64_t{plan.back()} + block->m_Capacity > m_Config.m_Limit) {
                plan.push_back(0);
            }
            plan.back() += block->m_Capacity;
        }
    }
    const std::uint32_t smallest = m_Config.m_ChunkSize - m_Config.m_ChunkSize % m_Config.m_Unit;
    for (std::uint32_t& size : plan) {
        size = std::max(size, smallest);
    }
    return plan;
}

// The second condition also sees room at the ends of buffers. Of 800 allocated bytes, a plan of
// 699 is worth it and one of 700 isn't. A heap without buffers fails both conditions, so _MoveInto
// gets at least one target.
bool vBufferHeap::_IsWorthMoving(const std::vector<std::uint32_t>& plan) const {
    const std::uint64_t compactSize = std::accumulate(plan.begin(), plan.end(), std::uint64_t{0});
    return m_ScatteredSize > m_UsedSize / kWorthwhilePart ||
           compactSize + m_AllocatedSize / kWorthwhilePart < m_AllocatedSize;
}

void vBufferHeap::_MoveInto(const std::vector<Buffer>& target) {
    const std::vector<Buffer> source = std::exchange(m_Buffers, target);
    // The lists can be dropped as a whole: the old free blocks are recycled below, and
    // finishBuffer adds the new ones. m_UsedSize stays, as the same chunks remain in use.
    m_FreeBlocks = {};
    m_FilledClasses = {};
    m_ScatteredSize = 0;
    m_AllocatedSize = 0;

    auto buffer = m_Buffers.begin();
    std::uint32_t offset = 0;
    vBufferBlock* last = nullptr;
    const auto finishBuffer = [&] {
        // Whatever the chunks don't fill becomes one free block at the end. There is a last chunk
        // to link it to, because the plan has no buffer without one.
        if (offset < buffer->m_Size) {
            vBufferBlock* rest = _CreateBlock();
            rest->m_Offset = offset;
            rest->m_Buffer = buffer->m_Handle;
            rest->m_Capacity = buffer->m_Size - offset;
            rest->m_Previous = last;
            rest->m_Next = nullptr;
            last->m_Next = rest;
            _AddFree(rest);
        }
        m_AllocatedSize += buffer->m_Size;
        ++buffer;
        offset = 0;
        last = nullptr;
    };

    for (const Buffer& old : source) {
        const std::uint8_t* from = vGraphicsCore::GetBufferData(old.m_Handle);
        vBufferBlock* next = nullptr;
        for (vBufferBlock* block = old.m_First; block; block = next) {
            // Read first, because recycling or relinking the block changes its links.
            next = block->m_Next;
            if (block->m_State != vBufferBlock::State::Used) {
                _RecycleBlock(block);
                continue;
            }
            // The same rule as in the plan.
            if (std::uint64_t{offset} + block->m_Capacity > m_Config.m_Limit) {
                finishBuffer();
            }
            vGraphicsCore::UpdateBuffer(nullptr, buffer->m_Handle, from + block->m_Offset, offset,
                                        block->m_Capacity, 0, 0, 0, 0xFFFFFFFF);
            // The block itself is kept and its generation unchanged, so existing handles now give
            // the new place.
            block->m_Buffer = buffer->m_Handle;
            block->m_Offset = offset;
            block->m_Previous = last;
            block->m_Next = nullptr;
            (last ? last->m_Next : buffer->m_First) = block;
            last = block;
            offset += block->m_Capacity;
        }
    }
    // The loop finishes a buffer only when the next chunk doesn't fit, so the last one is still
    // open here.
    finishBuffer();
}
