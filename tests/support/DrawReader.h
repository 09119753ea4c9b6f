/*
 * Works out on the CPU what a draw would fetch, so that a test can compare plain numbers. The
 * constructor prepares both streams, records their buffer bindings and expands the index buffer
 * into one list. Each attribute query then walks that list and computes addresses from the
 * recorded offsets and strides. Later changes to the streams' bindings don't show up here, while
 * vertex data is read from the buffers at the time of the query.
 */
#pragma once
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vIndexStream.h>
#include <Kiln/vVertexStream.h>

#include <cstring>
#include <string_view>
#include <vector>

// Reads the GPU's buffers as a draw does that binds a vertex stream and an index stream.
class DrawReader {
public:
    // Prepares the streams. Without indices the vertices are read in their own order.
    DrawReader(vVertexStream& vertices, vIndexStream* indices) {
        vertices.Prepare();
        vertices.Record(m_Layout, m_Buffers, m_BufferCount);
        m_BaseVertex = vertices._StartVertexOffset();
        if (!indices) {
            for (uint32_t i = 0; i < vertices.GetVertexCount(); ++i) {
                m_Indices.push_back(i);
            }
            return;
        }
        indices->Prepare();
        indices->Record(m_IndexCommand);
        const uint32_t size = m_IndexCommand.m_ElementSize;
        for (uint32_t i = 0; i < indices->GetIndexCount(); ++i) {
            // Has to start at zero: Read fills just the low bytes of a short index and none when
            // the place is out of range.
            uint32_t index = 0;
            const uint64_t place =
                m_IndexCommand.m_Offset + uint64_t{indices->_StartIndexOffset() + i} * size;
            Read(m_IndexCommand.m_Buffer, place, &index, size);
            // The restart mark is all ones in the stored width: 0xFFFF for 2 bytes, as the shift
            // is then 16. It is compared before the start offset is added, and dropped from the
            // list, so strips run together there.
            const bool endsStrip = index == 0xFFFFFFFF >> (32 - 8 * size);
            if (!endsStrip) {
                m_Indices.push_back(index + m_IndexCommand.m_StartOffset);
            }
        }
    }

    const std::vector<uint32_t>& GetIndices() const { return m_Indices; }
    uint32_t GetStoredIndexSize() const { return m_IndexCommand.m_ElementSize; }

    // The floats of an attribute for each index; empty when the draw doesn't have it.
    std::vector<float> GetFloats(std::string_view name) const {
        std::vector<float> values;
        for (uint32_t a = 0; a < m_Layout.m_Count; ++a) {
            const vCommandData_Layout::Attribute& attribute = m_Layout.m_Attributes[a];
            // Relies on the float formats being ordered up to Float4; other formats count as
            // absent.
            if (attribute.m_Name != name || attribute.m_Format > vAttribFormat::Float4) {
                continue;
            }
            for (uint32_t b = 0; b < m_BufferCount; ++b) {
                // Buffers are found by slot, not by their position in the array.
                if (m_Buffers[b].m_Slot == attribute.m_Stream) {
                    ReadAttribute(attribute, m_Buffers[b], values);
                }
            }
            break;
        }
        return values;
    }

private:
    static void Read(uint32_t buffer, uint64_t offset, void* value, size_t size) {
        // Out of range nothing is copied, so the caller's initial value stays.
        if (offset + size <= vGraphicsCore::GetBufferSize(buffer)) {
            std::memcpy(value, vGraphicsCore::GetBufferData(buffer) + offset, size);
        }
    }

    void ReadAttribute(const vCommandData_Layout::Attribute& attribute,
                       const vCommandData_VertexBuffer& buffer, std::vector<float>& values) const {
        for (const uint32_t index : m_Indices) {
            // A vertex outside the buffer thus yields -1 for each component.
            float vertex[4] = {-1, -1, -1, -1};
            // With attribute offset 12, stride 32, base vertex 2 and index 3, this is 12 + 5 * 32
            // = 172 bytes past the buffer's offset.
            const uint64_t place =
                buffer.m_Offset + attribute.m_Offset + (uint64_t{m_BaseVertex} + index) * buffer.m_Stride;
            const uint32_t count = vAttribFormat::GetComponents(attribute.m_Format);
            Read(buffer.m_Buffer, place, vertex, count * sizeof(float));
            values.insert(values.end(), vertex, vertex + count);
        }
    }

    vCommandData_Layout m_Layout;
    vCommandData_VertexBuffer m_Buffers[vVertexDeclaration::kMaxStreams];
    uint32_t m_BufferCount = 0;
    uint32_t m_BaseVertex = 0;
    vCommandData_IndexBuffer m_IndexCommand;
    std::vector<uint32_t> m_Indices;
};
