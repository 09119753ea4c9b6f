#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/RurRawBuffer.h>

#include <atomic>
#include <cstdint>
#include <vector>

// Base of the descriptions and primitives. They live by their references; the creator holds the first one.
class RurCountedObject {
public:
    RurCountedObject() = default;
    RurCountedObject(const RurCountedObject&) = delete;
    RurCountedObject& operator=(const RurCountedObject&) = delete;

    virtual int AddRef() { return ++m_References; }
    virtual int Release();

protected:
    virtual ~RurCountedObject() = default;

private:
    std::atomic<int> m_References{1};
};

// The attributes of a primitive's vertices.
class RurVerticesDescription : public RurCountedObject {
public:
    static constexpr uint32_t kColor = 2;  // semantic

    struct Attribute {
        uint32_t m_Semantic = 0;
        KelReference<RurRawBuffer> m_Data;  // may be empty
        uint32_t m_Format = 0;              // size and number of the components, as a code
        uint32_t m_ElementCount = 0;
        bool m_Constant = false;  // all vertices share the element m_ElementIndex
        uint32_t m_ElementIndex = 0;
    };

    struct Component {
        RurRawBuffer* m_RawBuffer = nullptr;  // belongs to the description
        uint32_t m_VertexComponent = 0;       // the attribute's semantic
    };

    void Add(Attribute attribute) { m_Attributes.push_back(std::move(attribute)); }

    HRESULT GetCount(uint32_t& count) const;
    // The data comes with a reference for the caller, or is null.
    HRESULT GetAttribute(uint32_t index, uint32_t& semantic, RurRawBuffer*& data, uint32_t& format,
                         uint32_t& elementCount, bool& constant, uint32_t& elementIndex) const;
    // Without a raw buffer for an index that doesn't exist.
    Component GetComponent(uint32_t index) const;

private:
    std::vector<Attribute> m_Attributes;
};

// The indices of one part of a primitive.
class RurIndicesDescription : public RurCountedObject {
public:
    // Takes a reference; null is allowed.
    explicit RurIndicesDescription(RurRawBuffer* buffer) : m_RawBuffer(buffer) {}
    // Belongs to the description.
    RurRawBuffer* GetRawBuffer() const { return m_RawBuffer.Get(); }

private:
    KelReference<RurRawBuffer> m_RawBuffer;
};

// Geometry described by raw buffers.
class RurPrimitive : public RurCountedObject {
public:
    // Each takes a reference.
    void SetVerticesDescription(RurVerticesDescription* vertices) {
        m_Vertices = KelReference<RurVerticesDescription>(vertices);
    }
    void AddIndicesDescription(RurIndicesDescription* indices) { m_Indices.emplace_back(indices); }

    // With a reference for the caller. Fails when there is none.
    HRESULT GetVerticesDescription(RurVerticesDescription*& vertices) const;
    HRESULT GetNumberOfIndicesDescription(uint32_t& count) const;
    // With a reference for the caller, or null.
    RurIndicesDescription* RetrieveIndicesDescription(uint32_t index) const;

private:
    KelReference<RurVerticesDescription> m_Vertices;
    std::vector<KelReference<RurIndicesDescription>> m_Indices;
};

// A primitive whose data the GPU computes.
class RurGPGPUPrimitive : public RurPrimitive {
public:
    enum Flag : uint8_t { eCompute = 1, eBuffersDone = 2 };

    // What the engine made of the raw buffers.
    struct VertexBuffer {
        uint32_t m_StorageID;
        uint32_t m_VertexComponent;
    };

    HRESULT SetVBOID(uint32_t storageId, uint32_t vertexComponent);
    HRESULT SetIBOID(uint32_t storageId);
    const std::vector<VertexBuffer>& GetVertexBuffers() const { return m_VertexBuffers; }
    const std::vector<uint32_t>& GetIndexBuffers() const { return m_IndexBuffers; }

    virtual void Prepare(void* /*prepareContext*/, void* /*executionContext*/) {}
    virtual void Compute() {}

    uint8_t m_Flags = 0;
    // Set by the engine around Compute, in the order of its arguments 2, 1, 3.
    void* m_FirstContext = nullptr;
    void* m_SecondContext = nullptr;
    void* m_ThirdContext = nullptr;

private:
    std::vector<VertexBuffer> m_VertexBuffers;
    std::vector<uint32_t> m_IndexBuffers;
};
