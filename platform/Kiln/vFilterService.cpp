#include <Kiln/vFilterService.h>
#include <OndixMath/vTMatrix44.h>

#include <algorithm>

void vFilterService::ComputeCurvesForCurveClipping(const std::vector<Curve>& curves, const double matrix[16],
                                                   Points& points) {
    points.clear();
    const ONK::vTMatrix44<double> placement(matrix);
    for (const Curve& curve : curves) {
        for (const auto& point : curve) {
            const ONK::vTVec3<double> placed = placement.TransformPoint({point[0], point[1], point[2]});
            points.push_back({static_cast<float>(placed.x), static_cast<float>(placed.y),
                              static_cast<float>(placed.z), 1.0f});
        }
    }
}

void vFilterService::UpdateCurveClippingBuffer(Points& table, uint32_t slot, const Points& points) {
    if (slot >= kSlotCount) {
        return;
    }
    if (table.size() < kSlotCount) {
        table.resize(kSlotCount);
    }
    std::array<float, 4>& record = table[slot];
    // A slot that had at least as many points keeps its place. The host may have filled the table otherwise.
    const bool fits = static_cast<float>(points.size()) <= record[1] && record[0] >= kSlotCount &&
                      record[0] + record[1] <= static_cast<float>(table.size());
    if (!fits) {
        record[0] = static_cast<float>(table.size());
        record[1] = static_cast<float>(points.size());
        table.insert(table.end(), points.begin(), points.end());
    } else {
        record[1] = static_cast<float>(points.size());
        std::copy(points.begin(), points.end(), table.begin() + static_cast<std::ptrdiff_t>(record[0]));
    }
}
