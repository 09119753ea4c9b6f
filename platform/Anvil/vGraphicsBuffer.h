#pragma once
#include <Anvil/vMemoryBlock.h>

#include <cstdint>
#include <optional>
#include <shared_mutex>
#include <vector>

// The bytes of one GPU buffer; the graphics core's table owns it. Every range is checked here.
class vGraphicsBuffer {
public:
    // New size and contents; the part without data is zero. False when memory runs out or there are more data
    // than room.
    bool Reset(const void* data, uint64_t dataSize, uint64_t size);
    bool Write(const void* data, uint64_t offset, uint64_t size);
    // Repeats the value's four bytes.
    bool Fill(uint32_t value, uint64_t offset, uint64_t size);
    std::optional<std::vector<uint8_t>> Read(uint64_t offset, uint64_t size) const;

    // The bytes themselves, null outside the buffer; valid until the next Reset.
    uint8_t* Map(uint64_t offset, uint64_t size) const;
    uint64_t GetSize() const;

private:
    uint8_t* _GetRange(uint64_t offset, uint64_t size) const;

    // Writers share it: many streams are written into one buffer at the same time, each to its own part.
    mutable std::shared_mutex m_Mutex;
    vMemoryBlock m_Bytes;
    uint64_t m_Size = 0;
};
