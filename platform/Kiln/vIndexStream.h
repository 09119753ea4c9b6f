#pragma once
#include <Anvil/vRstMesh.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <memory>

struct vCommandData_RTIndexBuffer;

// How wide the indices of a stream are.
struct vIndexFormat {
    // Any other value also means 32 bits.
    enum Type : uint32_t { UInt16 = 0, UInt32 = 1 };
};

// Access to the indices of a stream whose data belong to somebody else.
class vIndexStreamDataReader {
public:
    virtual ~vIndexStreamDataReader() = default;
    // Address of the first index, valid as long as the reader.
    virtual const void* Read() = 0;
};

// Base of all index streams. The public operations call the virtual ones that a kind of stream fills in; here
// they describe a stream that has no data. Not locked: the stream's users take turns.
class vIndexStream : public ONK::vRefPtrObject {
public:
    using ONK::vRefPtrObject::vRefPtrObject;
    ~vIndexStream() override = default;

    virtual void Record(vCommandData_RTIndexBuffer& command);
    // Of the object with everything that it holds in memory.
    virtual uint64_t GetObjectSizeInBytes();
    // Of all indices in their declared size.
    virtual uint64_t ComputeBufferSize();
    // Null when the stream keeps no readable data.
    virtual std::unique_ptr<vIndexStreamDataReader> GetDataReader();
    virtual void UnloadFromGPU() {}
    // Of the first index in its GPU buffer, in indices.
    virtual uint32_t _StartIndexOffset() { return 0; }

    bool Create(uint32_t count, vIndexFormat::Type format) { return _Create(count, format); }
    // Memory to write the indices into, until Unlock; null when there is none.
    void* Lock(uint32_t first, uint32_t count) { return _Lock(first, count); }
    void Unlock() { _Unlock(); }
    // Brings the data to the GPU.
    bool Prepare() { return _Prepare(); }
    void Record(vCommandData_IndexBuffer& command) { _Record(command); }
    uint64_t GetSizeInBytes() { return _GetSizeInBytes(); }

    uint32_t GetIndexCount() const { return m_IndexCount; }
    uint32_t GetElementSize() const { return m_ElementSize; }

protected:
    virtual bool _Create(uint32_t count, vIndexFormat::Type format);
    virtual void* _Lock(uint32_t /*first*/, uint32_t /*count*/) { return nullptr; }
    virtual void _Unlock() {}
    virtual bool _Prepare() { return true; }
    virtual void _Record(vCommandData_IndexBuffer& command) { command = {}; }
    virtual uint64_t _GetSizeInBytes() { return 0; }

    uint32_t m_IndexCount = 0;
    uint32_t m_ElementSize = 2;  // as declared: 2 or 4
};
