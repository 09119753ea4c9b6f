#pragma once
#include <Windows/HResult.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

// Bytes of the host that are meant for the GPU. Lives by its references; the creator holds the first one.
class RurRawBuffer {
public:
    enum Type : uint32_t {
        eVertexData = 1,
        eIndexData = 3,  // also instance, bone and indirect buffers
    };

    virtual int AddRef() = 0;
    virtual int Release() = 0;
    virtual HRESULT GetType(uint32_t& type) = 0;
    virtual uint64_t GetSize() = 0;
    // The address is good as long as a reference is held. Null for a buffer without bytes.
    virtual HRESULT GetData(uint64_t offset, void*& address) = 0;
    virtual void Unmap() = 0;
    virtual HRESULT OnUpdateEnd() = 0;

protected:
    virtual ~RurRawBuffer() = default;
};

// The one implementation of raw buffers.
class l_RurRawBuffer : public RurRawBuffer {
public:
    enum Usage : uint32_t {
        eOwnMemory = 0,
        eSharedBlob = 2,  // the bytes are read through GetDataBlob
    };

    // Copies the bytes; without data they are 0.
    l_RurRawBuffer(uint32_t type, const void* data, size_t size);
    template <class T>
    l_RurRawBuffer(uint32_t type, const std::vector<T>& values)
        : l_RurRawBuffer(type, values.data(), values.size() * sizeof(T)) {}

    int AddRef() override;
    int Release() override;
    HRESULT GetType(uint32_t& type) override;
    uint64_t GetSize() override { return m_Bytes->size(); }
    HRESULT GetData(uint64_t offset, void*& address) override;
    void Unmap() override {}
    HRESULT OnUpdateEnd() override { return S_OK; }

    // Handle of the GPU buffer that holds the bytes, shared by every stream over this buffer, whose
    // references keep it; 0 before there is one.
    uint32_t GetStorageID() const { return m_StorageID; }
    void SetStorageID(uint32_t id) { m_StorageID = id; }
    // Keeps the bytes alive beyond the buffer.
    std::shared_ptr<void> GetDataBlob() const { return {m_Bytes, m_Bytes->data()}; }
    // From any thread.
    void ReleaseTS() { Release(); }

    uint32_t m_Usage = eOwnMemory;

protected:
    ~l_RurRawBuffer() override;

private:
    std::atomic<int> m_References{1};
    std::atomic<uint32_t> m_StorageID{0};
    uint32_t m_Type;
    std::shared_ptr<std::vector<std::byte>> m_Bytes;
};
