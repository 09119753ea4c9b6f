#pragma once
#include <Anvil/vMemoryBlock.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <span>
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
    // The same for those who write to them: from now on these bytes may change at any time.
    uint8_t* MapForWriting(uint64_t offset, uint64_t size);
    uint64_t GetSize() const;

    // Goes on with each change of any buffer.
    static uint64_t GetTime();
    // Whether some of the bytes, which Map gave before that time, may have changed since. Changes close to
    // them count, too.
    bool HasChanged(uint64_t time, std::span<const uint8_t> bytes) const;

private:
    uint8_t* _GetRange(uint64_t offset, uint64_t size) const;
    // After the bytes were written, under m_Mutex. Gives the time.
    uint64_t _NoteChange(uint64_t offset, uint64_t size, bool isLasting = false);

    // Writers share it: many streams are written into one buffer at the same time, each to its own part.
    mutable std::shared_mutex m_Mutex;
    vMemoryBlock m_Bytes;
    uint64_t m_Size = 0;

    // When each block of bytes changed last, and the latest of these.
    mutable std::mutex m_ChangesMutex;
    std::vector<uint64_t> m_Changes;
    std::atomic<uint64_t> m_LastChange = 0;

    // With what the whole buffer was last filled; blocks that have changed since may have something else.
    uint32_t m_FillValue = 0;
    uint64_t m_FillTime = 0;
};
