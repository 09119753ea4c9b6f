/*
 * Builds static vertex and index streams from arrays in memory and joins them into a primitive.
 * Positions become a stream with a single Float3 attribute, while indices of either width go
 * through the templates in the anonymous namespace, which the two public overloads merely select.
 * The vertex stream comes first and can be passed on unchecked, because a null one gives a null
 * primitive.
 */
#include "geometry/vNEShapePrimitive.h"

#include <Kiln/vStaticStreams.h>

#include <cstring>

namespace {

template <class Index>
ONK::vRefPtr<vIndexStream> CreateIndices(std::span<const Index> indices) {
    ONK::vRefPtr<vIndexStream> stream = new vStaticIndexStream;
    const auto count = static_cast<uint32_t>(indices.size());
    if (!stream->Create(count, sizeof(Index) == 2 ? vIndexFormat::UInt16 : vIndexFormat::UInt32)) {
        return nullptr;
    }
    // An empty span skips the lock and the copy but still yields a stream, so the primitive exists
    // with an index count of 0.
    if (count != 0) {
        void* const data = stream->Lock(0, count);
        if (data == nullptr) {
            return nullptr;
        }
        std::memcpy(data, indices.data(), indices.size_bytes());
        stream->Unlock();
    }
    return stream;
}

template <class Index>
std::unique_ptr<vPrimitive> CreatePrimitive(const ONK::vRefPtr<vVertexStream>& vertices,
                                            std::span<const Index> indices,
                                            vGeometryTopology::Type topology) {
    // Missing vertices and a failed index stream both end in the null return below, so no
    // primitive is ever made with half of its data.
    const auto stream = vertices ? CreateIndices(indices) : nullptr;
    return stream ? std::make_unique<vPrimitive>(vertices.Get(), stream.Get(), 0, stream->GetIndexCount(),
                                                 topology)
                  : nullptr;
}

}  // namespace

ONK::vRefPtr<vVertexStream> vNECreateShapeVertices(std::span<const vNEShapePosition> positions) {
    vVertexDeclaration::Desc layout;
    layout.m_Count = 1;
    layout.m_Attributes[0].m_Name = "_SBPosition";
    // Must match the memory layout of vNEShapePosition, since the positions are copied below
    // without conversion: 4 positions are 4 * 12 = 48 bytes.
    layout.m_Attributes[0].m_Format = vAttribFormat::Float3;
    const ONK::vRefPtr<vVertexDeclaration> declaration = vVertexDeclaration::CreateInstance(layout);

    ONK::vRefPtr<vVertexStream> stream = new vMultiVertexStream;
    const auto count = static_cast<uint32_t>(positions.size());
    if (!stream->Create(count, declaration.Get())) {
        return nullptr;
    }
    if (count != 0) {
        void* const data = stream->Lock(0, count, 0);
        if (data == nullptr) {
            return nullptr;
        }
        std::memcpy(data, positions.data(), positions.size_bytes());
        stream->Unlock(0);
    }
    return stream;
}

std::unique_ptr<vPrimitive> vNECreateShapePrimitive(const ONK::vRefPtr<vVertexStream>& vertices,
                                                    std::span<const uint16_t> indices,
                                                    vGeometryTopology::Type topology) {
    return CreatePrimitive(vertices, indices, topology);
}

std::unique_ptr<vPrimitive> vNECreateShapePrimitive(const ONK::vRefPtr<vVertexStream>& vertices,
                                                    std::span<const uint32_t> indices,
                                                    vGeometryTopology::Type topology) {
    return CreatePrimitive(vertices, indices, topology);
}
