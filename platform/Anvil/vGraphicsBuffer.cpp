/*
 * Holds a buffer's bytes behind range checks and stamps each block of 65536 bytes with the time of
 * its last change. The time is one counter for all buffers. Whatever changes bytes stamps them
 * through _NoteChange, and HasChanged compares the stamps with a time that the caller took from
 * GetTime before reading. Where both locks are needed, m_Mutex is taken before m_ChangesMutex.
 */
#include <Anvil/vGraphicsBuffer.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

namespace {

constexpr uint64_t kBlock = 1 << 16;

constinit std::atomic<uint64_t> s_Time = 0;

}  // namespace

bool vGraphicsBuffer::Reset(const void* data, uint64_t dataSize, uint64_t size) {
    if (data == nullptr) {
        dataSize = 0;
    }
    // Allocated and filled before the lock, so a failure leaves the old contents and others wait
    // only for the exchange.
    vMemoryBlock bytes = dataSize <= size ? vMemory::AllocateZeroed(size) : nullptr;
    if (!bytes) {
        return false;
    }
    if (dataSize > 0) {
        std::memcpy(bytes.get(), data, dataSize);
    }
    const std::lock_guard lock(m_Mutex);
    m_Bytes = std::move(bytes);
    m_Size = size;
    // One entry more than the full blocks, as _NoteChange includes the block of the end: 65536
    // bytes have entries 0 and 1.
    m_Changes.assign(size / kBlock + 1, 0);
    const uint64_t time = _NoteChange(0, size);
    m_FillValue = 0;
    // A zeroed buffer counts as filled with 0, so a first whole Fill with 0 skips its blocks. With
    // data, time 0 lies before every stamp and nothing is skipped.
    m_FillTime = dataSize == 0 ? time : 0;
    return true;
}

bool vGraphicsBuffer::Write(const void* data, uint64_t offset, uint64_t size) {
    const std::shared_lock lock(m_Mutex);
    uint8_t* range = _GetRange(offset, size);
    if (range == nullptr || (data == nullptr && size > 0)) {
        return false;
    }
    if (size > 0) {
        std::memcpy(range, data, size);
        _NoteChange(offset, size);
    }
    return true;
}

bool vGraphicsBuffer::Fill(uint32_t value, uint64_t offset, uint64_t size) {
    const std::lock_guard lock(m_Mutex);
    uint8_t* range = _GetRange(offset, size);
    if (range == nullptr) {
        return false;
    }
    const bool isWhole = size == m_Size;
    for (uint64_t block = 0; block < size; block += kBlock) {
        // Those that still have the value cost nothing, as in large buffers that are cleared for each frame.
        if (isWhole && value == m_FillValue && m_Changes[block / kBlock] <= m_FillTime) {
            continue;
        }
        // The last piece may be shorter than the value: 6 bytes get all four, then the first two.
        for (uint64_t i = block; i < std::min(block + kBlock, size); i += sizeof(value)) {
            std::memcpy(range + i, &value, std::min<uint64_t>(sizeof(value), size - i));
        }
    }
    const uint64_t time = _NoteChange(offset, size);
    if (isWhole) {
        m_FillValue = value;
        m_FillTime = time;
    }
    return true;
}

std::optional<std::vector<uint8_t>> vGraphicsBuffer::Read(uint64_t offset, uint64_t size) const {
    const std::lock_guard lock(m_Mutex);
    const uint8_t* range = _GetRange(offset, size);
    return range != nullptr ? std::optional(std::vector<uint8_t>(range, range + size)) : std::nullopt;
}

uint8_t* vGraphicsBuffer::Map(uint64_t offset, uint64_t size) const {
    const std::lock_guard lock(m_Mutex);
    return _GetRange(offset, size);
}

uint8_t* vGraphicsBuffer::MapForWriting(uint64_t offset, uint64_t size) {
    const std::lock_guard lock(m_Mutex);
    uint8_t* const range = _GetRange(offset, size);
    if (range != nullptr) {
        _NoteChange(offset, size, true);
    }
    return range;
}

uint64_t vGraphicsBuffer::GetSize() const {
    const std::lock_guard lock(m_Mutex);
    return m_Size;
}

uint8_t* vGraphicsBuffer::_GetRange(uint64_t offset, uint64_t size) const {
    // Subtracts instead of adding, so that huge arguments can't overflow. Of 100 bytes, offset 40
    // with size 61 fails (61 > 60), while offset 100 with size 0 passes.
    return offset <= m_Size && size <= m_Size - offset ? m_Bytes.get() + offset : nullptr;
}

uint64_t vGraphicsBuffer::GetTime() {
    return s_Time;
}

bool vGraphicsBuffer::HasChanged(uint64_t time, std::span<const uint8_t> bytes) const {
    // Answers without a lock in the usual case. This time never falls, not even on Reset, so it
    // may be later than all present stamps; then the blocks decide.
    if (m_LastChange <= time) {
        return false;
    }
    const std::shared_lock lock(m_Mutex);
    // Others than the present ones lie anywhere.
    const auto offset =
        reinterpret_cast<uintptr_t>(bytes.data()) - reinterpret_cast<uintptr_t>(m_Bytes.get());
    // An address below the buffer wraps round to a huge offset, so one comparison covers both
    // sides.
    if (offset >= m_Size) {
        return true;
    }
    const std::lock_guard changesLock(m_ChangesMutex);
    const uint64_t last = std::min<uint64_t>(offset + bytes.size(), m_Size) / kBlock;
    for (uint64_t block = offset / kBlock; block <= last; ++block) {
        if (m_Changes[block] > time) {
            return true;
        }
    }
    return false;
}

uint64_t vGraphicsBuffer::_NoteChange(uint64_t offset, uint64_t size, bool isLasting) {
    const std::lock_guard lock(m_ChangesMutex);
    // A lasting change gets the greatest time, which the maximum below keeps against later writes;
    // HasChanged then stays true for these blocks until Reset.
    const uint64_t time = isLasting ? std::numeric_limits<uint64_t>::max() : ++s_Time;
    for (uint64_t block = offset / kBlock; block <= (offset + size) / kBlock; ++block) {
        m_Changes[block] = std::max(m_Changes[block], time);
    }
    m_LastChange = std::max(m_LastChange.load(), time);
    return time;
}
