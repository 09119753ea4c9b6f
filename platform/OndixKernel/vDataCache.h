#pragma once

#include <OndixKernel/vPointers.h>

#include <cstddef>
#include <cstdint>
#include <memory>

namespace ONK {

// Bytes kept out of the way until they are mapped again, such as the index data of a disposable stream.
class vCacheData : public vSmartPtrObject {
public:
    explicit vCacheData(size_t size) : m_Size(size), m_Bytes(std::make_unique<std::byte[]>(size)) {}

    size_t GetSize() const { return m_Size; }

    // Readable and writable until Unmap. There is one way to map: all bytes, whatever the arguments.
    void* Map(uint32_t, uint32_t, uint32_t) { return m_Bytes.get(); }
    void Unmap() {}

private:
    const size_t m_Size;
    const std::unique_ptr<std::byte[]> m_Bytes;
};

// Makes the cache's entries, which belong to whoever holds them.
class vDataCacheManager {
public:
    static vDataCacheManager& GetInstance();

    // From any thread. Throws std::bad_alloc.
    vSmartPtr<vCacheData> Open(size_t size) { return new vCacheData(size); }
};

}  // namespace ONK
