/*
 * Turns an occurrence's chain of filters into the node's clip properties: lists of planes, spheres
 * and curves, and at most one volume. The chain is gathered and reversed, then each list is filled
 * in that order until its fixed room is used up. The filters hold only collection ids, which the
 * observer's tables resolve to shapes.
 */
#include <Arbor/KelDrawnSection.h>
#include <Arbor/KelRurClipVolOctreeDataComputer.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <vector>

#include "culling/vDirectCS.h"
#include "scene/vDirectNode.h"

namespace {

using Collection = RurSGFilterFeature::Collection;
using Filters = std::vector<const RurSGFilterFeature*>;

// Lists the shapes that the filters name, as many as there is room for. shapes: the observer's, maybe null.
template <class ClipIds, class Shapes>
void ListShapes(ClipIds& list, const Filters& filters, Collection RurSGFilterFeature::*member,
                const Shapes* shapes) {
    // The list may stem from an earlier update, so the old mark has to go first.
    list.m_Any = 0;
    uint32_t count = 0;
    for (const RurSGFilterFeature* const filter : filters) {
        if (count == ClipIds::kCount) {
            return;
        }
        const Collection& collection = filter->*member;
        const auto section = KelDrawnSection::Of(collection);
        // Without a table or a known collection the filter adds no shapes, but its m_Any still
        // counts below.
        const std::vector<uint32_t>* const ids =
            shapes != nullptr ? shapes->GetCollectionIdentifiers(collection.m_Id) : nullptr;
        for (size_t i = 0; ids != nullptr && i < ids->size() && count < ClipIds::kCount; ++i, ++count) {
            list.m_Ids[count] = (*ids)[i];
            list.m_Kinds[count] = section.m_Kinds;
            list.m_Flags[count] = section.m_SparesUncut;
        }
        if (filter->m_Any != 0) {
            list.m_Any = 1;
        }
    }
    // With two shapes listed, kEnd goes to index 2. A full list has no end mark, so readers must
    // also stop at kCount.
    if (count < ClipIds::kCount) {
        list.m_Ids[count] = ClipIds::kEnd;
    }
}

}  // namespace

void vDirectNode::_UpdateClipping(const RurSGFilterFeature* feature,
                                  const RurSGOccurrenceObserver& observer) {
    if (feature == nullptr) {
        Check_Pointer_Failed__("feat");
        return;
    }
    // What clips the whole scene must find room: the filter furthest up comes first.
    Filters filters;
    for (; feature != nullptr; feature = feature->m_Next) {
        filters.push_back(feature);
    }
    std::ranges::reverse(filters);

    // Runs even if no filter names a plane: kEnd at index 0 then hides what an earlier update left
    // in the list.
    ListShapes(m_Properties.GetOrCreate<vDirectClipPlanes>(), filters, &RurSGFilterFeature::m_Planes,
               observer.GetClippingPlanes());
    auto* const spheres = m_Properties.TryGetOrCreate<vDirectClipSpheres>();
    if (spheres == nullptr) {
        Check_Pointer_Failed__("spheresdata");
        return;
    }
    ListShapes(*spheres, filters, &RurSGFilterFeature::m_Spheres, observer.GetClippingSpheres());
    auto* const curves = m_Properties.TryGetOrCreate<vDirectClipCurves>();
    if (curves == nullptr) {
        Check_Pointer_Failed__("curvesdata");
        return;
    }
    ListShapes(*curves, filters, &RurSGFilterFeature::m_Curves, observer.GetClippingCurves());

    // Only one volume can clip a node.
    const RurSGClippingVolumes* const volumes = observer.GetClippingVolumes();
    for (const RurSGFilterFeature* const filter : filters) {
        const Collection& collection = filter->m_Volumes;
        const auto* const found = volumes != nullptr ? volumes->GetCollection(collection.m_Id) : nullptr;
        // A collection counts only with both its data and its computer; otherwise the next filter
        // gets its chance.
        if (found != nullptr && found->m_VolumeData != nullptr && found->m_Computer != nullptr) {
            const auto section = KelDrawnSection::Of(collection);
            auto& volume = m_Properties.GetOrCreate<vDirectClipVolume>();
            volume.m_VolumeData = found->m_VolumeData;
            volume.m_Computer = found->m_Computer;
            volume.m_VolumeId = collection.m_Id;
            volume.m_Value = found->m_Value;
            volume.m_Kinds = section.m_Kinds;
            // Signed distances give mode 2, all others mode 1.
            volume.m_DistanceMode = found->m_Computer->IsSignedDistances() ? 2 : 1;
            volume.m_Debug = found->m_Computer->IsInDebugMode();
            volume.m_Flag = section.m_SparesUncut;
            return;
        }
    }
    // Reached only when no filter has a usable volume; without this the node would keep the one
    // from an earlier update.
    m_Properties.Remove<vDirectClipVolume>();
}

// Returns a copy, default-constructed for a node without planes, so callers need no null test.
vDirectClipPlanes vDirectNode::_GetClipPlanes() const {
    const auto* const planes = m_Properties.Get<vDirectClipPlanes>();
    return planes != nullptr ? *planes : vDirectClipPlanes();
}

// A build tells the culling the node's planes, but what they hide is never built: it must be seen once more.
void vDirectNode::ForgetCulledPlanes() {
    // Only the culling system's planes are emptied; those in the node's properties stay. A node
    // outside any system has nothing to forget.
    if (m_CullingSystem != nullptr) {
        m_CullingSystem->SetNodeClipPlanes(this, {});
    }
}
