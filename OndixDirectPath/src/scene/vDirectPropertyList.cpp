/*
 * Stores a node's rare properties as a singly linked chain of records, with a bit mask that tells
 * which ids are present. Lookups trust the mask, so each change has to keep mask and chain in
 * step. The list owns the values behind its untyped pointers and deletes them by id in
 * DestroyValue. A single matrix id is the exception: it has a bit but no record.
 */
#include "scene/vDirectPropertyList.h"

#include <Kiln/vCoalescentAllocator.h>
#include <Kiln/vTextureResource.h>

#include <utility>

namespace {

// Never destroyed: scenes may end during exit.
AllocInjection::vCoalescentAllocator& GetProbeSlots() {
    static auto& s_Slots = *new AllocInjection::vCoalescentAllocator;
    return s_Slots;
}

}  // namespace

vDirectIBL::vDirectIBL() : m_Slot(GetProbeSlots().Alloc(1)) {}

vDirectIBL::~vDirectIBL() {
    GetProbeSlots().Free(m_Slot);
}

void* vDirectPropertyList::_Get(uint32_t id) const {
    if (!Has(id)) {
        return nullptr;
    }
    const Entry* entry = m_Head;
    // Needs no test for the end of the chain, because a set bit guarantees a record.
    while (entry->m_Id != id) {
        entry = entry->m_Next;
    }
    return entry->m_Value;
}

bool vDirectPropertyList::_Set(uint32_t id, void* value) {
    // Allocated before anything changes, so on failure the list is intact and the caller still
    // owns the value.
    auto* const entry = new (std::nothrow) Entry{m_Head, id, value};
    if (entry == nullptr) {
        return false;
    }
    m_Head = entry;
    // Id 3 sets bit 8, for example; ids must stay below 32.
    m_Mask |= 1u << id;
    return true;
}

bool vDirectPropertyList::_Remove(uint32_t id) {
    if (!Has(id)) {
        return false;
    }
    // Follows the pointers that lead to the records, so the head is no special case: removing B
    // from A, B, C ends at A's m_Next, which then gets C.
    Entry** link = &m_Head;
    while ((*link)->m_Id != id) {
        link = &(*link)->m_Next;
    }
    const std::unique_ptr<Entry> entry(std::exchange(*link, (*link)->m_Next));
    DestroyValue(*entry);
    m_Mask &= ~(1u << id);
    return true;
}

void vDirectPropertyList::SetMatrixId(uint32_t id) {
    Remove<vDirectMatrixIds>();
    m_Mask |= 1u << kMatrixId;
    m_MatrixId = id;
}

void vDirectPropertyList::SetMatrixIdPair(const vDirectMatrixIds& ids) {
    m_Mask &= ~(1u << kMatrixId);
    m_MatrixId = 0xFFFFFFFF;
    // Reuses an existing pair and overwrites it, so that there is never a second record with this
    // id.
    GetOrCreate<vDirectMatrixIds>() = ids;
}

void vDirectPropertyList::Clear() {
    while (const std::unique_ptr<Entry> entry{m_Head}) {
        m_Head = entry->m_Next;
        DestroyValue(*entry);
    }
    m_Mask = 0;
    m_MatrixId = 0xFFFFFFFF;
}

void vDirectPropertyList::DestroyValue(const Entry& entry) {
    const auto destroyIf = [&]<class... Property>(std::type_identity<Property>...) {
        ((entry.m_Id == Property::kId ? delete static_cast<Property*>(entry.m_Value) : void()), ...);
    };
    // The cast back to the real type makes the right destructor run, which for vDirectIBL returns
    // its slot. A new property type must be added here, or its values leak.
    destroyIf(std::type_identity<vDirectTextureMatrix>(), std::type_identity<vDirectIBL>(),
              std::type_identity<vDirectLightMap>(), std::type_identity<vDirectGeometryIds>(),
              std::type_identity<vDirectMapping>(), std::type_identity<vDirectMatrixIds>(),
              std::type_identity<vDirectLayerPriority>(), std::type_identity<vDirectRenderOverrides>(),
              std::type_identity<vDirectClipPlanes>(), std::type_identity<vDirectClipSpheres>(),
              std::type_identity<vDirectClipCurves>(), std::type_identity<vDirectClipVolume>(),
              std::type_identity<vDirectCustomPassFilters>(), std::type_identity<vDirectAnnotation>(),
              std::type_identity<vDirectDetailScale>());
}
