#pragma once
#include <cstdint>

class KelMeshRep;
class KelSurfacicRep;
class vDrawInformation;
class vIDrawInfoStream;

// The strategies copy the stored mesh of a rep into the memory of a stream, in the layout that the stream
// reports. They hold no state, may be used from any thread and write exactly the range from `begin` to `end`;
// what the mesh doesn't fill becomes 0. `slot` tells which memory of a vertex stream is meant, 0 for indices.
// `flags` is the word that the host put into the stream's lazy-loading data: the set of texture coordinates
// that a vertex stream holds, as KelGetMeshCoordinates numbers them.

class vFaceStrategy {
public:
    void CopyIndex(const KelMeshRep& rep, vDrawInformation& drawInfo, void* begin, void* end, uint32_t slot,
                   uint32_t flags, vIDrawInfoStream& stream) const;
    void CopyVertex(const KelMeshRep& rep, vDrawInformation& drawInfo, void* begin, void* end, uint32_t slot,
                    uint32_t flags, vIDrawInfoStream& stream) const;
};

class vLineStrategy {
public:
    void CopyIndex(const KelMeshRep& rep, vDrawInformation& drawInfo, void* begin, void* end, uint32_t slot,
                   uint32_t flags, vIDrawInfoStream& stream) const;
    void CopyVertex(const KelMeshRep& rep, vDrawInformation& drawInfo, void* begin, void* end, uint32_t slot,
                    uint32_t flags, vIDrawInfoStream& stream) const;
};

// Edges use the vertices of the faces.
class vEdgeStrategy {
public:
    void CopyIndex(const KelMeshRep& rep, vDrawInformation& drawInfo, void* begin, void* end, uint32_t slot,
                   uint32_t flags, vIDrawInfoStream& stream) const;
};

// Markers are drawn without indices: their vertices are written one after the other.
class vImplDrawable_MarkerGPStrategy {
public:
    void CopyVertex(const KelMeshRep& rep, vDrawInformation& drawInfo, void* begin, void* end, uint32_t slot,
                    uint32_t flags, vIDrawInfoStream& stream) const;
    void _CopyVertex(const KelSurfacicRep& rep, vDrawInformation& drawInfo, void* begin, void* end,
                     uint32_t slot, uint32_t flags, vIDrawInfoStream& stream) const;
};

// Where the streams of the mesh reps get their strategies. `flag` is the strategy flag of the lazy-loading
// data; a stored mesh is copied the same way with and without it.
class vStrategyManager {
public:
    static const vFaceStrategy& GetFaceStrategy(bool flag);
    static const vLineStrategy& GetLineStrategy(bool flag);
    static const vEdgeStrategy& GetEdgeStrategy(bool flag);
    static const vImplDrawable_MarkerGPStrategy& GetMarkerStrategy();
};
