#include "Kiln/vShadowMap.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vLanes.h>
#include <Anvil/vParallel.h>
#include <Anvil/vTextureOperations.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

namespace {

// A face beside another one may be steeper, and round ones are made of flat ones.
constexpr float kBend = 2;
// The square that counts for a place is two texels wide, so that it touches three by three.
constexpr float kWidth = 2;
constexpr int32_t kTouched = 3;

// Among the slopes, whose last bits are free: the texels around show the same surface, or none before it.
constexpr uint32_t kIsFlat = 1u << 16;
constexpr uint32_t kIsFront = 1;

float GetSlopeX(uint32_t slopes) {
    return std::bit_cast<float>((slopes & ~kIsFront) << 16);
}
float GetSlopeY(uint32_t slopes) {
    return std::bit_cast<float>(slopes & ~(2 * kIsFlat - 1));
}

}  // namespace

vShadowMap::vShadowMap(uint32_t lamp, uint32_t texture, uint32_t layer, const vCamera& camera)
    : m_Lamp(lamp) {
    const vTexture::ResourceDesc* const desc = vGraphicsCore::GetTextureDesc(texture);
    if (desc == nullptr || std::min(desc->m_Width, desc->m_Height) < kTouched) {
        return;
    }
    m_Size = std::min(desc->m_Width, desc->m_Height);
    m_Depths.resize(size_t{m_Size} * m_Size + 1);  // four are read where three count
    m_Slopes.resize(m_Depths.size());
    vTextureOperations::ReadSurfaces(texture, layer, m_Size, m_Depths, m_Slopes);

    const double half = m_Size / 2.0;
    const vCamera::Matrix toTexels(half, 0, 0, 0, 0, half, 0, 0, 0, 0, 0.5, 0, half, half, 0.5, 1);
    vCamera::Matrix::MultiplyAB(m_Placement, toTexels, camera.m_ViewProjection);
    const vCamera::Matrix& projection = camera.m_Projection;
    const bool isPerspective = projection[11] != 0;
    m_TexelDepth =
        static_cast<float>(std::fabs(projection[isPerspective ? 14 : 10] / projection[0]) / m_Size);
    const double farthest = isPerspective ? projection[14] / (projection[10] + 1) : 1;
    _CompareTexels(m_TexelDepth / static_cast<float>(4 * farthest));
}

// So that one comparison tells for most places what else takes nine.
void vShadowMap::_CompareTexels(float tolerance) {
    const auto size = static_cast<int32_t>(m_Size);
    const auto compareRow = [](const float* __restrict depths, uint32_t* __restrict slopes, int32_t width,
                               float most) {
        constexpr float kRounded = 1.0f / 64;
        for (int32_t i = 1; i < width - 1; ++i) {
            const float slopeX = GetSlopeX(slopes[i]);
            const float slopeY = GetSlopeY(slopes[i]);
            const float limit = most + (std::fabs(slopeX) + std::fabs(slopeY)) * kRounded;
            float nearest = 0;
            float farthest = 0;
            for (int32_t y = -1; y <= 1; ++y) {
                for (int32_t x = -1; x <= 1; ++x) {
                    const float onPlane =
                        depths[i] + slopeX * static_cast<float>(x) + slopeY * static_cast<float>(y);
                    const float behind = depths[i + y * width + x] - onPlane;
                    nearest = behind < nearest ? behind : nearest;
                    farthest = behind > farthest ? behind : farthest;
                }
            }
            const uint32_t isFront = nearest >= -limit ? kIsFront : 0;
            slopes[i] |= isFront | (farthest <= limit ? isFront * kIsFlat : 0);
        }
    };
    vParallel::RunRows(m_Size, m_Size - 2, [&](uint32_t first, uint32_t end) {
        for (size_t y = first + 1; y <= end; ++y) {
            KelRunWideLoop(compareRow, &m_Depths[y * m_Size], &m_Slopes[y * m_Size], size, tolerance);
        }
    });
}

void vShadowMap::Shade(const Placement& placement, Places& places) const {
    if (m_Size == 0) {
        return;
    }
    Group group;
    _FindPlaces(placement, places, group);
    _FindLight(places.m_Count, group);
    for (uint32_t i = 0; i < places.m_Count; ++i) {
        if (group.m_IsInside[i] != 0) {
            const float light = group.m_IsAtEdge[i] != 0
                                    ? _GetSoftLight(group.m_X[i], group.m_Y[i], group.m_Depth[i])
                                    : group.m_Light[i];
            places.m_Light[i] = std::min(places.m_Light[i], light);
        }
    }
}

void vShadowMap::_FindPlaces(const Placement& placement, Places& places, Group& group) const {
    KelRunWideLoop(
        [](Placement m, float end, float texelDepth, Places* __restrict from, Group* __restrict to) {
            const Each<float>* const positions = from->m_Positions;
            for (uint32_t i = 0; i < from->m_Count; ++i) {
                const float px = positions[0][i];
                const float py = positions[1][i];
                const float pz = positions[2][i];
                const float w = m[3] * px + m[7] * py + m[11] * pz + m[15];
                const float scale = 1 / w;
                const float x = (m[0] * px + m[4] * py + m[8] * pz + m[12]) * scale;
                const float y = (m[1] * px + m[5] * py + m[9] * pz + m[13]) * scale;
                const float depth = (m[2] * px + m[6] * py + m[10] * pz + m[14]) * scale;
                const bool isInside = (w > 0) & (x >= 0) & (y >= 0) & (x < end) & (y < end);
                const int32_t isOpen = from->m_IsOpen[i];
                to->m_X[i] = x;
                to->m_Y[i] = y;
                to->m_Depth[i] = depth - texelDepth * scale;
                to->m_IsInside[i] = isInside ? isOpen : 0;
                // The ground may lie farther away than all that the lamp sees, in the shadow of all of it.
                from->m_IsOpen[i] = isInside & (depth <= 1) ? 0 : isOpen;
            }
        },
        placement, static_cast<float>(m_Size), m_TexelDepth, &places, &group);
}

void vShadowMap::_FindLight(uint32_t count, Group& group) const {
    KelRunWideLoop(
        [](const float* __restrict depths, const uint32_t* __restrict slopes, int32_t size, uint32_t end,
           Group* __restrict places) {
            for (uint32_t i = 0; i < end; ++i) {
                const int32_t isInside = places->m_IsInside[i];
                const float x = places->m_X[i];
                const float y = places->m_Y[i];
                const int32_t column = static_cast<int32_t>(x) & isInside;
                const int32_t row = static_cast<int32_t>(y) & isInside;
                const int32_t texel = row * size + column;
                const uint32_t slope = slopes[texel];
                const float behind = GetSlopeX(slope) * (x - static_cast<float>(column) - 0.5f) +
                                     GetSlopeY(slope) * (y - static_cast<float>(row) - 0.5f);
                const float surface = depths[texel] + kBend * (behind > 0 ? behind : 0);
                const bool isDark = places->m_Depth[i] > surface;
                places->m_Light[i] = isDark ? 0.0f : 1.0f;
                places->m_IsAtEdge[i] = (slope & (isDark ? kIsFlat : kIsFront)) != 0 ? 0 : isInside;
            }
        },
        m_Depths.data(), m_Slopes.data(), static_cast<int32_t>(m_Size), count, &group);
}

float vShadowMap::_GetSoftLight(float x, float y, float depth) const {
    using vLanes::Floats;
    using vLanes::Ints;

    // Beside the map the last texels count.
    const auto getFirst = [&](float place) {
        return std::clamp(static_cast<int32_t>(place) - 1, 0, static_cast<int32_t>(m_Size) - kTouched);
    };
    const int32_t column = getFirst(x);
    const int32_t row = getFirst(y);
    const auto getPart = [](float place, int32_t first) {
        return std::clamp(place - kWidth / 2 - static_cast<float>(first), 0.0f, 1.0f);
    };
    const float partX = getPart(x, column);
    const float partY = getPart(y, row);
    const Floats weightsX = {1 - partX, 1, partX, 0};
    const std::array<float, kTouched> weightsY = {1 - partY, 1, partY};
    const Floats wayX = vLanes::Splat(x - static_cast<float>(column) - 0.5f) - Floats{0, 1, 2, 3};
    Floats light = {};
    for (int32_t i = 0; i < kTouched; ++i) {
        const size_t first = static_cast<size_t>(row + i) * m_Size + static_cast<size_t>(column);
        Floats depths;
        Ints slopes;
        std::memcpy(&depths, &m_Depths[first], sizeof(depths));
        std::memcpy(&slopes, &m_Slopes[first], sizeof(slopes));
        const auto slopesX = std::bit_cast<Floats>((slopes & ~static_cast<int32_t>(kIsFront)) << 16);
        const auto slopesY = std::bit_cast<Floats>(slopes & ~static_cast<int32_t>(2 * kIsFlat - 1));
        const float wayY = y - static_cast<float>(row + i) - 0.5f;
        // What lies behind a surface is in its shadow, unless it lies before the surface's plane.
        const Floats behind = vLanes::Max(slopesX * wayX + slopesY * vLanes::Splat(wayY), Floats{});
        light += vLanes::Splat(depth) > depths + vLanes::Splat(kBend) * behind
                     ? Floats{}
                     : weightsX * vLanes::Splat(weightsY[static_cast<size_t>(i)]);
    }
    return (light[0] + light[1] + light[2]) / (kWidth * kWidth);
}
