#pragma once
#include <Arbor/RurRawBuffer.h>
#include <Arbor/vIDrawInfoStream.h>

#include <cstdint>
#include <span>
#include <vector>

// Geometry that already lies in raw buffers, which the renderer uses as they are. Part of a rep. The way to
// colours at vertices: samples/coloured_part.cpp shows all that it needs to be seen. What is written into a
// buffer later is seen once RurRawBufferManager::Push has it, in the list eUpdates; while m_SpritesActivated
// is on, after l_KelSupport::ClearUpToDateFlags.
class KelRawGeometry {
public:
    // One attribute in a raw buffer of its own, without gaps.
    void AddAttribute(vIDrawInfoStream::AttributeRole role, uint8_t componentCount,
                      const std::vector<float>& values);
    // One attribute somewhere in a raw buffer. Takes a reference on the buffer. Positions may leave their
    // stride at 0 when they lie without gaps.
    void AddAttribute(vIDrawInfoStream::VBDesc::Attribute attribute, RurRawBuffer& buffer);
    void SetIndices(const std::vector<uint16_t>& indices);
    void SetIndices(const std::vector<uint32_t>& indices);

    // The application data of each attribute is its raw buffer.
    const vIDrawInfoStream::VBDesc& GetVertices() const { return m_Vertices; }
    // For primitive groups: the application data of each attribute is a new RawSource with the renderer's
    // name for it: "_SBPosition", "_SBNormal", "_SBColor" or "_SBTexCoord0". The factory that gets the
    // description frees them. The names, one an attribute, must outlive the factory.
    vIDrawInfoStream::VBDesc MakeSourcedVertices(std::span<const char* const> names) const;
    // Null without indices.
    RurRawBuffer* GetIndexBuffer() const { return m_Indices.Get(); }
    uint32_t GetIndexCount() const { return m_IndexCount; }
    vIDrawInfoStream::AttributeType GetIndexType() const { return m_IndexType; }

private:
    vIDrawInfoStream::VBDesc m_Vertices;
    std::vector<KelReference<RurRawBuffer>> m_Buffers;
    KelReference<RurRawBuffer> m_Indices;
    uint32_t m_IndexCount = 0;
    vIDrawInfoStream::AttributeType m_IndexType = vIDrawInfoStream::eUInt16;
};
