#pragma once
#include <Arbor/KelMeshRep.h>

// Copies the indices of a primitive kind into the memory from `begin` to `end`, in the width that the stream
// reports. What the mesh doesn't fill becomes 0.
void KelCopyMeshIndices(const KelMeshRep& rep, vIDrawInfoStream::PrimitiveKind kind, void* begin, void* end,
                        vIDrawInfoStream& stream);

// The same for the attributes that the stream keeps in the memory `slot`. Attributes that the mesh doesn't
// have are 0. Markers take their vertices in their own order.
void KelCopyMeshVertices(const KelMeshRep& rep, vIDrawInfoStream::PrimitiveKind kind, void* begin, void* end,
                         uint32_t slot, vIDrawInfoStream& stream);

// Fills any stream from a mesh. For reps whose streams want a strategy of the host: bags and graphic
// primitives.
class KelMeshDataStrategy : public vIDrawInfoDataStrategy {
public:
    // Keeps the mesh alive.
    KelMeshDataStrategy(const KelMeshRep& mesh, vIDrawInfoStream::PrimitiveKind kind)
        : m_Mesh(&mesh), m_Kind(kind) {}

    bool Copy(vIDrawInfoStream& stream, void* base, uint32_t begin, uint32_t end, uint32_t slot,
              uint64_t extra) override;

private:
    KelReference<const KelMeshRep> m_Mesh;
    vIDrawInfoStream::PrimitiveKind m_Kind;
};
