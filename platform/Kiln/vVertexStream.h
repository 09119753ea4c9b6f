#pragma once
#include <Anvil/vRstMesh.h>
#include <Kiln/vRayTracing.h>
#include <Kiln/vVertexDeclaration.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>

// Base of all vertex streams. The public operations call the virtual ones that a kind of stream fills in;
// here they describe a stream that has no data. Not locked: the stream's users take turns.
class vVertexStream : public ONK::vRefPtrObject {
public:
    using ONK::vRefPtrObject::vRefPtrObject;
    ~vVertexStream() override = default;

    virtual void Record(vRTMesh::Desc& mesh);
    // Of the vertices in all streams.
    virtual uint64_t ComputeBufferSize();
    // Of the object with everything that it holds in memory.
    virtual uint64_t GetObjectSizeInBytes();
    virtual void UnloadFromGPU() {}
    // Of the first vertex in its GPU buffer, in vertices.
    virtual uint32_t _StartVertexOffset() { return 0; }

    bool Create(uint32_t count, vVertexDeclaration* declaration) { return _Create(count, declaration); }
    // Memory to write the vertices of one stream into, until Unlock; null when there is none.
    void* Lock(uint32_t first, uint32_t count, uint32_t stream) { return _Lock(first, count, stream); }
    void Unlock(uint32_t stream) { _Unlock(stream); }
    // Brings the data to the GPU.
    bool Prepare() { return _Prepare(); }
    // buffers: room for one command a stream, kMaxStreams of them. count: how many were written.
    void Record(vCommandData_Layout& layout, vCommandData_VertexBuffer* buffers, uint32_t& count) {
        _Record(layout, buffers, count);
    }
    uint64_t GetSizeInBytes() { return _GetSizeInBytes(); }

    uint32_t GetVertexCount() const { return m_VertexCount; }
    vVertexDeclaration* GetVertexDeclaration() const { return m_Declaration.Get(); }

protected:
    virtual bool _Create(uint32_t count, vVertexDeclaration* declaration);
    virtual void* _Lock(uint32_t /*first*/, uint32_t /*count*/, uint32_t /*stream*/) { return nullptr; }
    virtual void _Unlock(uint32_t /*stream*/) {}
    virtual bool _Prepare() { return true; }
    virtual void _Record(vCommandData_Layout& layout, vCommandData_VertexBuffer* buffers, uint32_t& count);
    virtual uint64_t _GetSizeInBytes() { return 0; }

    uint32_t m_VertexCount = 0;
    ONK::vRefPtr<vVertexDeclaration> m_Declaration;
};
