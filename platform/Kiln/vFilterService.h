#pragma once
#include <array>
#include <cstdint>
#include <vector>

// Prepares the curves that clip a drawing for the table in which the renderer looks them up.
class vFilterService {
public:
    using Curve = std::vector<std::array<double, 3>>;
    using Points = std::vector<std::array<float, 4>>;

    // The points of all curves, one after the other, placed by the matrix.
    static void ComputeCurvesForCurveClipping(const std::vector<Curve>& curves, const double matrix[16],
                                              Points& points);
    // Gives a slot its points. The table begins with one record a slot, {first point's record, number of
    // points, 0, 0}, and grows as needed.
    static constexpr uint32_t kSlotCount = 8;
    static void UpdateCurveClippingBuffer(Points& table, uint32_t slot, const Points& points);
};
