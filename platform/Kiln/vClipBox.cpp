/*
 * Projects the corners of a box and collects their bounds after the division by w, which GetTexels
 * turns into a rectangle of the picture. Callers have to tell an empty result, where nothing can
 * show, from none, where the bounds can't be known.
 */
#include "Kiln/vClipBox.h"

#include <algorithm>
#include <cmath>

std::optional<vClipBox> vClipBox::Find(const vGraphicsMesh::Box& box, const vProgramMath::Double16& matrix) {
    constexpr double kBeside = 1.05;  // lines and points are wider than their places
    vClipBox result;
    size_t behindCount = 0;
    std::array<size_t, 4> besideCounts = {};
    double leastW = kInfinite;
    for (size_t corner = 0; corner < 8; ++corner) {
        vProgramMath::Float4 vertex = {0, 0, 0, 1};
        for (size_t i = 0; i < 3; ++i) {
            // Each bit of the number picks a side of one axis: corner 5, binary 101, has the
            // greatest x and z and the least y.
            vertex[i] = (corner >> i & 1 ? box.m_Greatest : box.m_Least)[i];
        }
        const std::array<double, 4> place = vProgramMath::Transform(matrix, vertex);
        const double w = place[3];
        for (size_t i = 0; i < 2; ++i) {
            // Compared without dividing, so it also holds for corners behind the eye. With w = 2
            // the limit is 2.1.
            besideCounts[2 * i] += place[i] > kBeside * w;
            besideCounts[2 * i + 1] += -place[i] > kBeside * w;
        }
        // Written this way round so that a w that is NaN counts as behind too.
        if (!(w > 0)) {
            ++behindCount;
            continue;
        }
        leastW = std::min(leastW, w);
        result.m_Rounding = std::max(result.m_Rounding, vProgramMath::GetRounding(matrix, vertex, place));
        for (size_t i = 0; i < 3; ++i) {
            result.m_Least[i] = std::min(result.m_Least[i], place[i] / w);
            result.m_Greatest[i] = std::max(result.m_Greatest[i], place[i] / w);
        }
    }
    if (std::ranges::find(besideCounts, size_t{8}) != besideCounts.end()) {
        return vClipBox();
    }
    // Lets 0 and 8 pass. With 8 the bounds are still the initial, empty ones.
    if (behindCount % 8 != 0) {
        return std::nullopt;
    }
    // The least w gives the largest bound. If all corners are behind, this is 0 / infinity and
    // stays 0.
    result.m_Rounding /= leastW * leastW;
    return result;
}

vSoftwareDevice::Rectangle vClipBox::GetTexels(const vDrawViewport& viewport, double margin) const {
    const auto toTexel = [&](size_t axis, double value) {
        constexpr double kFarthest = 1 << 20;
        // Keeps infinite bounds within what int32_t can hold, as converting anything larger is
        // undefined.
        return std::clamp(viewport.m_Center[axis] + viewport.m_HalfSize[axis] * value, -kFarthest, kFarthest);
    };
    const auto getFirst = [&](size_t axis) {
        return static_cast<int32_t>(std::floor(toTexel(axis, m_Least[axis]) - margin));
    };
    const auto getEnd = [&](size_t axis) {
        return static_cast<int32_t>(std::ceil(toTexel(axis, m_Greatest[axis]) + margin));
    };
    return {getFirst(0), getFirst(1), getEnd(0), getEnd(1)};
}
