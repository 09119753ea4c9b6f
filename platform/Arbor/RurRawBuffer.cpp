/*
 * Keeps a copy of the host's bytes, counts references to it and deletes the GPU buffer along with
 * the last one. The bytes sit in a shared vector, so a blob from GetDataBlob can outlive the
 * object.
 */
#include <Anvil/vGraphicsCore.h>
#include <Arbor/RurRawBuffer.h>

#include <cstring>

l_RurRawBuffer::l_RurRawBuffer(uint32_t type, const void* data, size_t size)
    : m_Type(type), m_Bytes(std::make_shared<std::vector<std::byte>>(size)) {
    if (data != nullptr && size != 0) {
        std::memcpy(m_Bytes->data(), data, size);
    }
}

l_RurRawBuffer::~l_RurRawBuffer() {
    // 0 means that no GPU buffer was ever attached.
    if (m_StorageID != 0) {
        vGraphicsCore::DeleteBuffer(nullptr, m_StorageID);
    }
}

int l_RurRawBuffer::AddRef() {
    return ++m_References;
}

int l_RurRawBuffer::Release() {
    const int remaining = --m_References;
    if (remaining == 0) {
        delete this;
    }
    return remaining;
}

HRESULT l_RurRawBuffer::GetType(uint32_t& type) {
    type = m_Type;
    return S_OK;
}

HRESULT l_RurRawBuffer::GetData(uint64_t offset, void*& address) {
    address = nullptr;
    if (offset > m_Bytes->size()) {
        return E_INVALIDARG;
    }
    // An offset equal to the size succeeds, but with a null address.
    if (offset < m_Bytes->size()) {
        address = m_Bytes->data() + offset;
    }
    return S_OK;
}
