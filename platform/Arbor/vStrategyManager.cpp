/*
 * Passes each copy request for a stream on to KelCopyMeshIndices or KelCopyMeshVertices, together
 * with the part of the mesh that is meant: faces, lines, edges or markers. That part is all that
 * sets the strategies apart. vStrategyManager hands out one shared object of each kind.
 */
#include <Arbor/KelMeshDataStrategy.h>
#include <Arbor/KelReps.h>
#include <Arbor/vStrategyManager.h>

void vFaceStrategy::CopyIndex(const KelMeshRep& rep, vDrawInformation&, void* begin, void* end, uint32_t,
                              uint32_t, vIDrawInfoStream& stream) const {
    // Slot and flags are dropped here: they matter only for vertices. The draw information isn't
    // used either.
    KelCopyMeshIndices(rep, vIDrawInfoStream::eFaces, begin, end, stream);
}

void vFaceStrategy::CopyVertex(const KelMeshRep& rep, vDrawInformation&, void* begin, void* end,
                               uint32_t slot, uint32_t flags, vIDrawInfoStream& stream) const {
    // Unlike the index copy, this needs the slot, to tell which of the stream's memories is to be
    // filled, and the flags, for the set of texture coordinates.
    KelCopyMeshVertices(rep, vIDrawInfoStream::eFaces, begin, end, slot, flags, stream);
}

void vLineStrategy::CopyIndex(const KelMeshRep& rep, vDrawInformation&, void* begin, void* end, uint32_t,
                              uint32_t, vIDrawInfoStream& stream) const {
    KelCopyMeshIndices(rep, vIDrawInfoStream::eLines, begin, end, stream);
}

void vLineStrategy::CopyVertex(const KelMeshRep& rep, vDrawInformation&, void* begin, void* end,
                               uint32_t slot, uint32_t flags, vIDrawInfoStream& stream) const {
    KelCopyMeshVertices(rep, vIDrawInfoStream::eLines, begin, end, slot, flags, stream);
}

void vEdgeStrategy::CopyIndex(const KelMeshRep& rep, vDrawInformation&, void* begin, void* end, uint32_t,
                              uint32_t, vIDrawInfoStream& stream) const {
    KelCopyMeshIndices(rep, vIDrawInfoStream::eEdges, begin, end, stream);
}

void vImplDrawable_MarkerGPStrategy::CopyVertex(const KelMeshRep& rep, vDrawInformation&, void* begin,
                                                void* end, uint32_t slot, uint32_t flags,
                                                vIDrawInfoStream& stream) const {
    KelCopyMeshVertices(rep, vIDrawInfoStream::eMarkers, begin, end, slot, flags, stream);
}

void vImplDrawable_MarkerGPStrategy::_CopyVertex(const KelSurfacicRep& rep, vDrawInformation& drawInfo,
                                                 void* begin, void* end, uint32_t slot, uint32_t flags,
                                                 vIDrawInfoStream& stream) const {
    // Works without a cast because a KelSurfacicRep is passed as the KelMeshRep that CopyVertex
    // expects, so both entry points write the same bytes.
    CopyVertex(rep, drawInfo, begin, end, slot, flags, stream);
}

const vFaceStrategy& vStrategyManager::GetFaceStrategy(bool) {
    // Shared by all callers, which is possible because the strategy has no fields. Being
    // constexpr, it needs no set-up at the first call, and the reference stays valid after the
    // function returns.
    static constexpr vFaceStrategy strategy;
    return strategy;
}

const vLineStrategy& vStrategyManager::GetLineStrategy(bool) {
    static constexpr vLineStrategy strategy;
    return strategy;
}

const vEdgeStrategy& vStrategyManager::GetEdgeStrategy(bool) {
    static constexpr vEdgeStrategy strategy;
    return strategy;
}

const vImplDrawable_MarkerGPStrategy& vStrategyManager::GetMarkerStrategy() {
    static constexpr vImplDrawable_MarkerGPStrategy strategy;
    return strategy;
}
