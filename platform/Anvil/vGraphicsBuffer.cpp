#include <Anvil/vGraphicsBuffer.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

bool vGraphicsBuffer::Reset(const void* data, uint64_t dataSize, uint64_t size) {
    if (data == nullptr) {
        dataSize = 0;
    }
    vMemoryBlock bytes = dataSize <= size ? AllocateZeroed(size) : nullptr;
    if (!bytes) {
        return false;
    }
    if (dataSize > 0) {
        std::memcpy(bytes.get(), data, dataSize);
    }
    const std::lock_guard lock(m_Mutex);
    m_Bytes = std::move(bytes);
    m_Size = size;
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
    }
    return true;
}

bool vGraphicsBuffer::Fill(uint32_t value, uint64_t offset, uint64_t size) {
    const std::lock_guard lock(m_Mutex);
    uint8_t* range = _GetRange(offset, size);
    if (range == nullptr) {
        return false;
    }
    for (uint64_t i = 0; i < size; i += sizeof(value)) {
        std::memcpy(range + i, &value, std::min<uint64_t>(sizeof(value), size - i));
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

uint64_t vGraphicsBuffer::GetSize() const {
    const std::lock_guard lock(m_Mutex);
    return m_Size;
}

uint8_t* vGraphicsBuffer::_GetRange(uint64_t offset, uint64_t size) const {
    return offset <= m_Size && size <= m_Size - offset ? m_Bytes.get() + offset : nullptr;
}
