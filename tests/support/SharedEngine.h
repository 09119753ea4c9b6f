#pragma once
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vMeshCache.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixBase/vOptimizedIndexStream.h>
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

// A render engine with its shared buffers, for tests of the streams that live there.
class SharedEngine : public testing::Test {
protected:
    SharedEngine() {
        vResourceManager::CreateInstance();
        Start();
    }
    ~SharedEngine() override { vNERenderEngine::DestroyInstance(); }

    static void Start() {
        vNERenderEngine::CreateInstance();
        vNERenderEngine::GetInstance()->Init();
    }
};

// The value of type T that a draw of the streams finds for each index, as the GPU would read it: through the
// mesh, the start index and the base vertex. Attribute: its number in the declaration.
template <class T>
std::vector<T> ReadDrawnVertices(vMeshCache& cache, vOptimizedVertexStream& vertices,
                                 vOptimizedIndexStream& indices, uint32_t attribute = 0) {
    const vRstMesh::Desc* const mesh = vGraphicsCore::GetMeshDesc(
        cache.GetAssemblyHandle(vGeometryTopology::TriangleList, &vertices, &indices));
    if (!mesh) {
        return {};
    }
    const vCommandData_Layout::Attribute& element = mesh->m_Layout.m_Attributes[attribute];
    const vCommandData_VertexBuffer& buffer = mesh->m_VertexBuffers[element.m_Stream];
    const uint8_t* const vertexData = vGraphicsCore::GetBufferData(buffer.m_Buffer) + buffer.m_Offset;
    const vCommandData_IndexBuffer& stored = mesh->m_StoredIndices;
    const uint8_t* indexData = vGraphicsCore::GetBufferData(stored.m_Buffer) +
                               uint64_t{indices.GetStartIndex()} * stored.m_ElementSize;
    std::vector<T> result;
    for (uint32_t i = 0; i < indices.GetIndexCount(); ++i, indexData += stored.m_ElementSize) {
        uint32_t index = 0;
        std::memcpy(&index, indexData, stored.m_ElementSize);
        const uint64_t vertex = uint64_t{index} + stored.m_StartOffset + vertices.GetBaseVertex();
        T value;
        std::memcpy(&value, vertexData + vertex * buffer.m_Stride + element.m_Offset, sizeof(T));
        result.push_back(value);
    }
    return result;
}
