#include "frame/vVolMarkOrder.h"

#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelMeshRep.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelVizBasePathElementRep.h>
#include <Arbor/RurSGOccurrenceObserver.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <compare>
#include <utility>
#include <vector>

namespace {

// Adds a way from the top down to the rep, one in the scene if there is any. Of several places one is enough:
// the rep is as large in all of them.
bool FindWay(const KelRep& rep, const KelViewpoint& viewpoint, std::vector<const KelRep*>& way) {
    bool isInScene = viewpoint.IsTop(rep);
    if (!isInScene) {
        rep.ForEachParent([&](const KelRep& parent) {
            if (!isInScene) {
                way.clear();
                isInScene = FindWay(parent, viewpoint, way);
            }
        });
    }
    way.push_back(&rep);
    return isInScene;
}

// The share of its sphere's radius by which a rep counts: a shaft is smaller than a disc of its length. 1 for
// assemblies, which are larger than their parts, and for meshes whose vertices the host doesn't keep.
double MeasureShape(const KelRep& rep) {
    const list<KelRep>& children = rep.GetChildren();
    const auto* const mesh = dynamic_cast<const KelMeshRep*>(&rep);
    if (mesh == nullptr) {
        return children.GetCount() == 1 ? MeasureShape(*children[0]) : 1;
    }
    const KelMathPoint& half = mesh->GetPositionBox().GetHalfSize();
    const double largestSide = std::max({half.x * half.y, half.y * half.z, half.z * half.x});
    return children.IsEmpty() && rep.GetInstances().m_Matrices.empty() && half.Length() > 0
               ? std::sqrt(largestSide) / half.Length()
               : 1;
}

// What comes first counts first; smaller ranks are culled earlier.
using Rank = std::array<double, 7>;

Rank FindRank(const KelRep& rep, const Kel3DViewpoint& viewpoint) {
    constexpr double kSteps = 64;  // to twice the size. Equal parts differ by the rounding of their places.
    std::vector<const KelRep*> way;
    const auto* const element = KelSysDynamicCast<KelVizBasePathElementRep>(&rep);
    if (element == nullptr) {
        FindWay(rep, viewpoint, way);
    } else if (!element->IsInvalidDraw()) {
        way.assign(element->GetPath().m_Reps.begin(), element->GetPath().m_Reps.end());
    }
    if (way.empty()) {
        return {};
    }
    Kel3DBoundingSphere sphere = way.back()->GetPlacedBoundingSphere();
    for (size_t i = way.size() - 1; i-- > 0;) {
        if (const RurSGOccurrenceHook* const hook = way[i]->GetObserverHook()) {
            sphere = sphere.GetMoved(hook->GetMatrix());
        }
    }
    const KelMathPoint& center = sphere.GetCenter();
    return {viewpoint.IsTop(*way.front()) ? 0.0 : 1.0,
            -std::floor(kSteps * std::log2(sphere.GetRadius() * MeasureShape(*way.back()))),
            static_cast<double>(way.size()),
            -KelMathPoint(viewpoint.GetSightDirection()).Dot(center),
            center.x,
            center.y,
            center.z};
}

}  // namespace

list<KelRep> SortMarks(const list<KelRep>& reps, const KelViewpoint& viewpoint) {
    const auto* const viewpoint3D = KelSysDynamicCast<Kel3DViewpoint>(&viewpoint);
    if (viewpoint3D == nullptr || reps.GetCount() < 2 || reps.GetCount() > KelMark::kMostOutlines) {
        return reps;
    }
    std::vector<std::pair<Rank, KelRep*>> ranked;
    for (KelRep* const rep : reps) {
        ranked.emplace_back(FindRank(*rep, *viewpoint3D), rep);
    }
    std::ranges::stable_sort(ranked, [](const auto& a, const auto& b) {
        // Matrices of the host may have led to NaNs, which have an order here, too.
        return std::lexicographical_compare_three_way(a.first.begin(), a.first.end(), b.first.begin(),
                                                      b.first.end(), std::strong_order) < 0;
    });
    list<KelRep> sorted;
    for (const auto& [rank, rep] : ranked) {
        sorted.Append(rep);
    }
    return sorted;
}
