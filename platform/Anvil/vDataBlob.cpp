/*
 * Makes blobs from a zeroed block, a copy or shared bytes, all held by one shared pointer. A
 * failed allocation throws std::bad_alloc.
 */
#include <Anvil/vDataBlob.h>
#include <Anvil/vMemoryBlock.h>

#include <cstring>
#include <new>
#include <utility>

vDataBlob::vDataBlob(uint64_t size) : m_Data(vMemory::AllocateZeroed(size)), m_Size(size) {
    if (!m_Data) {
        throw std::bad_alloc();
    }
}

// Null data leaves the blob empty with size 0, whatever size was passed.
vDataBlob::vDataBlob(const void* data, uint64_t size) {
    if (data != nullptr) {
        vMemoryBlock copy = vMemory::AllocateUnset(size);
        if (!copy) {
            throw std::bad_alloc();
        }
        std::memcpy(copy.get(), data, size);
        m_Data = std::move(copy);
        m_Size = size;
    }
}

vDataBlob::vDataBlob(std::shared_ptr<const void> data, uint64_t size) {
    if (data != nullptr) {
        // Images are flipped in place before their upload, so shared bytes are writable as well.
        auto* bytes = static_cast<uint8_t*>(const_cast<void*>(data.get()));
        // Points at the bytes but shares the count of the original owner, whose deleter frees
        // them.
        m_Data = std::shared_ptr<uint8_t[]>(std::move(data), bytes);
        m_Size = size;
    }
}

vDataBlob vDataBlob::Wrap(void* data, uint64_t size) {
    // An empty owner means no count: nothing is freed.
    return vDataBlob(std::shared_ptr<const void>(std::shared_ptr<const void>(), data), size);
}
