#pragma once
#include <Arbor/KelMeshRep.h>

// A set of texture coordinates that a mesh has under a name.
struct KelMeshCoordinates {
    const KelUnicodeString* m_Name = nullptr;
    uint32_t m_Dimension = 0;  // 1 to 4
    const float* m_Values = nullptr;
    uint32_t m_Count = 0;  // of vertices
    uint32_t m_Step = 0;   // from one vertex to the next
};
// Set 0 are the mesh's own coordinates. Each may be empty.
uint32_t KelGetMeshCoordinateSetCount(const KelMeshRep& rep);
KelMeshCoordinates KelGetMeshCoordinates(const KelMeshRep& rep, uint32_t set);

// Copies the indices of a primitive kind into the memory from `begin` to `end`, in the width that the stream
// reports. What the mesh doesn't fill becomes 0.
void KelCopyMeshIndices(const KelMeshRep& rep, vIDrawInfoStream::PrimitiveKind kind, void* begin, void* end,
                        vIDrawInfoStream& stream);

// The same for the attributes that the stream keeps in the memory `slot`. Attributes that the mesh doesn't
// have are 0. Markers take their vertices in their own order. Texture coordinates are those of the set.
void KelCopyMeshVertices(const KelMeshRep& rep, vIDrawInfoStream::PrimitiveKind kind, void* begin, void* end,
                         uint32_t slot, uint32_t coordinateSet, vIDrawInfoStream& stream);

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
