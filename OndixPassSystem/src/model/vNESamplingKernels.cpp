#include "model/vNESamplingKernels.h"

#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>

namespace {

using Direction = vNESamplingKernels::vDirection;

float Dot(const Direction& a, const Direction& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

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
    const float scale = 1.0f / static_cast<float>(directions.size());
    return {mean[0] * scale, mean[1] * scale, mean[2] * scale};
}

}  // namespace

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
    while (points.size() < count) {
        const float x = _Draw();
        const float y = _Draw();
        const bool isFree = std::none_of(points.begin(), points.end(), [&](const vPoint& point) {
            const float dx = x - point[0];
            const float dy = y - point[1];
            return dx * dx + dy * dy < distance * distance;
        });
        if (isFree) {
            points.push_back({x, y});
            rejections = 0;
        } else if (++rejections > maxRejections) {
            distance *= 0.95f;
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
        const float z = _Draw();
        const float y = _Draw();
        const float x = _Draw();
        Normalize(directions.emplace_back(vDirection{x, y, z}));
    }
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
        Normalize(direction);
    }
    const vDirection rest = GetMean(directions);
    return std::sqrt(Dot(rest, rest));
}
