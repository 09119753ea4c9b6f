/*
 * Makes sets of sample points and directions from one seeded random generator. Points are drawn in
 * the unit square and kept if they lie far enough from those already taken, which a grid checks;
 * when too many in a row fail, the distance shrinks. Directions are drawn at random, then shifted
 * and normalized in steps until they nearly cancel out. Both sets use the same generator state, so
 * a result depends on the seed and on the calls made since.
 */
#include "model/vNESamplingKernels.h"

#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>

namespace {

using Direction = vNESamplingKernels::vDirection;

float Dot(const Direction& a, const Direction& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

// Leaves a vector as it is when its squared length is within the tolerance, so that a zero vector
// causes no division by zero.
void Normalize(Direction& direction) {
    const float square = Dot(direction, direction);
    if (square > ONK::vTConstants<float>::kZeroTolerance) {
        const float scale = 1.0f / std::sqrt(square);
        for (float& component : direction) {
            component *= scale;
        }
    }
}

Direction GetMean(std::span<const Direction> directions) {
    Direction mean = {};
    for (const Direction& direction : directions) {
        for (size_t i = 0; i < 3; ++i) {
            mean[i] += direction[i];
        }
    }
    // Needs at least one direction: with none, the scale is infinite and the mean NaN.
    const float scale = 1.0f / static_cast<float>(directions.size());
    return {mean[0] * scale, mean[1] * scale, mean[2] * scale};
}

// Points in square cells that are as wide as the distance they keep, so that only the nearest cells can hold
// one that is too near.
class vPointGrid {
public:
    using vPoint = vNESamplingKernels::vPoint;

    vPointGrid(float distance, std::span<const vPoint> points)
        : m_SquaredDistance(distance * distance),
          // A little wider, lest rounding puts two near points into cells that don't touch.
          m_CellCount(std::max(static_cast<int>(0.999f / distance), 1)),
          m_Cells(static_cast<size_t>(m_CellCount) * static_cast<size_t>(m_CellCount)) {
        for (const vPoint& point : points) {
            Add(point);
        }
    }

    void Add(const vPoint& point) { _GetCell(_GetIndex(point[0]), _GetIndex(point[1])).push_back(point); }

    bool IsFree(const vPoint& point) {
        const int column = _GetIndex(point[0]);
        const int row = _GetIndex(point[1]);
        const auto isNear = [&](const vPoint& other) {
            const float dx = point[0] - other[0];
            const float dy = point[1] - other[1];
            return dx * dx + dy * dy < m_SquaredDistance;
        };
        // A cell is at least as wide as the distance, so a point that is too near is at most one
        // column and one row away.
        for (int y = std::max(row - 1, 0); y <= std::min(row + 1, m_CellCount - 1); ++y) {
            for (int x = std::max(column - 1, 0); x <= std::min(column + 1, m_CellCount - 1); ++x) {
                if (std::ranges::any_of(_GetCell(x, y), isNear)) {
                    return false;
                }
            }
        }
        return true;
    }

private:
    // A coordinate can be exactly 1, which lies past the last cell: with 2 cells it gives 2 and is
    // cut to 1.
    int _GetIndex(float coordinate) const {
        return std::min(static_cast<int>(coordinate * static_cast<float>(m_CellCount)), m_CellCount - 1);
    }
    std::vector<vPoint>& _GetCell(int x, int y) {
        return m_Cells[static_cast<size_t>(y) * static_cast<size_t>(m_CellCount) + static_cast<size_t>(x)];
    }

    float m_SquaredDistance;
    // Must stay declared before m_Cells, whose size is computed from it.
    int m_CellCount;  // along each side of the unit square
    std::vector<std::vector<vPoint>> m_Cells;
};

}  // namespace

// The generator gives 1 to 2147483646, so the shift leaves 0 to 32767, and both 0 and 1 can come
// out.
float vNESamplingKernels::_Draw() {
    // The upper bits: the lower ones of such a generator repeat soon.
    return static_cast<float>(m_Generator() >> 16) / 32767.0f;
}

std::vector<vNESamplingKernels::vPoint> vNESamplingKernels::PoissonDisk2D(uint32_t count) {
    constexpr int maxRejections = 1000;

    std::vector<vPoint> points;
    points.reserve(count);
    float distance = 0.5f;
    int rejections = 0;
    // Starts with one cell, as 0.999 / 0.5 is cut to 1. The first shrink, to 0.475, gives 2 cells
    // a side, each 0.5 wide.
    vPointGrid grid(distance, points);
    while (points.size() < count) {
        const float x = _Draw();
        const float y = _Draw();
        if (grid.IsFree({x, y})) {
            grid.Add(points.emplace_back(vPoint{x, y}));
            rejections = 0;
        } else if (++rejections > maxRejections) {
            // The points taken so far stay, since they also keep the smaller distance. The grid is
            // built anew because its cells depend on the distance.
            distance *= 0.95f;
            grid = vPointGrid(distance, points);
            rejections = 0;
        }
    }
    return points;
}

std::vector<vNESamplingKernels::vDirection> vNESamplingKernels::RelaxedDirections(uint32_t count) {
    constexpr int maxSteps = 101;

    if (count < 4) {
        return {};
    }
    std::vector<vDirection> directions = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    directions.reserve(count);
    while (directions.size() < count) {
        // Draws lie between 0 and 1, so no direction starts with a negative component; the
        // relaxation spreads them around the origin.
        const float z = _Draw();
        const float y = _Draw();
        const float x = _Draw();
        Normalize(directions.emplace_back(vDirection{x, y, z}));
    }
    // The condition does the work: one relaxation per test, at most 101, until the mean is no
    // longer than 0.1.
    for (int step = 0; step < maxSteps && RelaxDirections(directions) > 0.1f; ++step) {
    }
    return directions;
}

float vNESamplingKernels::RelaxDirections(std::span<vDirection> directions) {
    const vDirection mean = GetMean(directions);
    for (vDirection& direction : directions) {
        for (size_t i = 0; i < 3; ++i) {
            direction[i] -= mean[i];
        }
        // Normalizing can move the mean off zero again, so one step may not be enough. The three
        // axes balance at once: (1, 0, 0) becomes (2/3, -1/3, -1/3), then about (0.82, -0.41,
        // -0.41), and the three results add up to zero.
        Normalize(direction);
    }
    const vDirection rest = GetMean(directions);
    return std::sqrt(Dot(rest, rest));
}
