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

// From the top down to what is drawn. Of several places one is enough: the rep is as large in all of them.
std::vector<const KelRep*> FindWay(const KelRep& rep) {
    std::vector<const KelRep*> way;
    if (const auto* const element = KelSysDynamicCast<KelVizBasePathElementRep>(&rep)) {
        if (!element->IsInvalidDraw()) {
            way.assign(element->GetPath().m_Reps.begin(), element->GetPath().m_Reps.end());
        }
        return way;
    }
    for (const KelRep* next = &rep; next != nullptr;) {
        way.push_back(std::exchange(next, nullptr));
        way.back()->ForEachParent([&](const KelRep& parent) { next = &parent; });
    }
    std::ranges::reverse(way);
    return way;
}

// The share of its sphere's radius by which a rep counts: a shaft is smaller than a disc of its length. 1 for
// assemblies, which are larger than their parts.
double MeasureShape(const KelRep& rep) {
    const list<KelRep>& children = rep.GetChildren();
    const auto* const mesh = dynamic_cast<const KelMeshRep*>(&rep);
    if (mesh == nullptr) {
        return children.GetCount() == 1 ? MeasureShape(*children[0]) : 1;
    }
    const KelMathPoint& half = mesh->GetPositionBox().GetHalfSize();
    const double largestSide = std::max({half.x * half.y, half.y * half.z, half.z * half.x});
    return children.IsEmpty() && rep.GetInstances().m_Matrices.empty()
               ? std::sqrt(largestSide) / half.Length()
               : 1;
}

// What comes first counts first; smaller ranks are culled earlier.
using Rank = std::array<double, 6>;

Rank FindRank(const KelRep& rep, const KelMathPoint& sight) {
    constexpr double kSteps = 64;  // to twice the size. Equal parts differ by the rounding of their places.
    const std::vector<const KelRep*> way = FindWay(rep);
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
    return {-std::floor(kSteps * std::log2(sphere.GetRadius() * MeasureShape(*way.back()))),
            static_cast<double>(way.size()),
            -sight.Dot(center),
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
    const KelMathPoint sight(viewpoint3D->GetSightDirection());
    std::vector<std::pair<Rank, KelRep*>> ranked;
    for (KelRep* const rep : reps) {
        ranked.emplace_back(FindRank(*rep, sight), rep);
    }
    std::ranges::stable_sort(ranked, [](const auto& a, const auto& b) {
        // A host's places may have made numbers impossible, which have an order here, too.
        return std::lexicographical_compare_three_way(a.first.begin(), a.first.end(), b.first.begin(),
                                                      b.first.end(), std::strong_order) < 0;
    });
    list<KelRep> sorted;
    for (const auto& [rank, rep] : ranked) {
        sorted.Append(rep);
    }
    return sorted;
}
