#pragma once
#include <cstdint>
#include <memory>

// Bytes with an owner. Copies share them, so a queued update keeps its bytes alive through its blob.
class vDataBlob {
public:
    vDataBlob() = default;
    // An own block, zeroed.
    explicit vDataBlob(uint64_t size);
    // An own copy.
    vDataBlob(const void* data, uint64_t size);
    // Shares the owner's bytes.
    vDataBlob(std::shared_ptr<const void> data, uint64_t size);

    // Bytes that the caller owns and keeps alive; for calls that are done with them when they return.
    static vDataBlob Wrap(void* data, uint64_t size);

    uint8_t* GetData() const { return m_Data.get(); }
    uint64_t GetSize() const { return m_Size; }

private:
    std::shared_ptr<uint8_t[]> m_Data;
    uint64_t m_Size = 0;
};
