#include "engine/vNEDecalPrimitive.h"

#include <Kiln/vPrimitive.h>
#include <Kiln/vStaticStreams.h>

#include <cstring>

namespace {

constexpr float s_BoxVertices[][3] = {{-0.5f, -0.5f, -0.5f}, {-0.5f, -0.5f, 0.5f}, {-0.5f, 0.5f, 0.5f},
                                      {-0.5f, 0.5f, -0.5f},  {0.5f, -0.5f, -0.5f}, {0.5f, -0.5f, 0.5f},
                                      {0.5f, 0.5f, 0.5f},    {0.5f, 0.5f, -0.5f}};
constexpr uint16_t s_BoxTriangles[][3] = {{1, 6, 2}, {1, 5, 6}, {2, 7, 3}, {2, 6, 7}, {5, 7, 6}, {5, 4, 7},
                                          {4, 3, 7}, {4, 0, 3}, {0, 5, 1}, {0, 4, 5}, {0, 2, 3}, {0, 1, 2}};
constexpr uint32_t s_VertexCount = std::size(s_BoxVertices);
constexpr uint32_t s_IndexCount = 3 * std::size(s_BoxTriangles);

bool FillBox(vVertexStream& vertices, vIndexStream& indices) {
    void* vertexData = vertices.Lock(0, s_VertexCount, 0);
    if (vertexData == nullptr) {
        return false;
    }
    std::memcpy(vertexData, s_BoxVertices, sizeof(s_BoxVertices));
    vertices.Unlock(0);
    void* indexData = indices.Lock(0, s_IndexCount);
    if (indexData == nullptr) {
        return false;
    }
    std::memcpy(indexData, s_BoxTriangles, sizeof(s_BoxTriangles));
    indices.Unlock();
    return true;
}

}  // namespace

std::unique_ptr<vPrimitive> vNECreateDecalPrimitive(uint32_t shape) {
    vVertexDeclaration::Desc layout;
    layout.m_Count = 1;
    layout.m_Attributes[0].m_Name = "_SBPosition";
    layout.m_Attributes[0].m_Format = vAttribFormat::Float3;
    const ONK::vRefPtr<vVertexDeclaration> declaration = vVertexDeclaration::CreateInstance(layout);

    const bool isBox = shape == 0;
    const ONK::vRefPtr<vVertexStream> vertices = new vMultiVertexStream;
    const ONK::vRefPtr<vIndexStream> indices = new vStaticIndexStream;
    if (!vertices->Create(isBox ? s_VertexCount : 0, declaration.Get()) ||
        !indices->Create(isBox ? s_IndexCount : 0, vIndexFormat::UInt16) ||
        (isBox && !FillBox(*vertices, *indices))) {
        return nullptr;
    }
    auto primitive = std::make_unique<vPrimitive>(vertices.Get(), indices.Get(), 0, indices->GetIndexCount(),
                                                  vGeometryTopology::TriangleList);
    primitive->Prepare(true);
    return primitive;
}
