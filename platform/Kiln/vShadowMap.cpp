/*
 * Turns a layer of a depth texture into a grid of small planes, and darkens the places that a lamp
 * can't reach. Read stores the surface of each texel with a bound taken from the texels around it,
 * so that Shade can settle most places with one look-up, eight at a time. Shade has two steps that
 * share a Group: _FindLight projects the places, darkens the sure ones and notes the texel of each
 * doubtful one, then _FindSoftLight weighs nine texels for those alone. Shade relies on what Read
 * stored, so the two must not run at once.
 */
#include "Kiln/vShadowMap.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vTextureOperations.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace {

// The square that counts for a place is two texels wide, so that it touches three by three.
constexpr float kWidth = 2;
constexpr int32_t kTouched = 3;

// Eight values at once.
constexpr uint32_t kLanes = 8;
using Floats [[gnu::vector_size(4 * kLanes)]] = float;
using Ints [[gnu::vector_size(4 * kLanes)]] = int32_t;

// Comparisons of vectors give -1 or 0 in each lane, so a bit set anywhere is enough. The four
// terms fit eight lanes only: another kLanes needs changes here and in the lane numbers and
// shuffles of _FindLight.
bool IsAny(const Ints& conditions) {
    std::array<uint64_t, kLanes / 2> pairs;
    std::memcpy(pairs.data(), &conditions, sizeof(conditions));
    return (pairs[0] | pairs[1] | pairs[2] | pairs[3]) != 0;
}

// Of surfaces that have these places in the map, from there on in each array.
void FindSlopes(const vShadowMap::Placement& m, const std::array<Floats, 3>& place,
                const vShadowMap::Each<float>* normals, int32_t first,
                std::array<vShadowMap::Each<float>, 2>& slopes) {
    std::array<Floats, 3> normal;
    // By how much each axis of the space leads to the next column, row and depth, but for a common scale
    std::array<std::array<Floats, 3>, 3> steps;
    // The quotient rule: a projected value v = a / w changes by (a' - v * w') / w along an axis.
    // The division by w is left out, as it is the same for column, row and depth and cancels in
    // the quotients at the end.
    for (size_t axis = 0; axis < 3; ++axis) {
        std::memcpy(&normal[axis], &normals[axis][first], sizeof(normal[axis]));
        for (size_t i = 0; i < 3; ++i) {
            steps[i][axis] = m[4 * axis + i] - place[i] * m[4 * axis + 3];
        }
    }
    const auto& [column, row, depth] = steps;
    Floats area = {};
    Floats inX = {};
    Floats inY = {};
    for (size_t i = 0; i < 3; ++i) {
        const size_t j = (i + 1) % 3;
        const size_t k = (i + 2) % 3;
        // The cross product of row and normal is the way along the surface on which the row stays
        // the same; that of normal and column keeps the column. The change of depth on each,
        // divided by area, is the slope, and one area serves both as the triple products are
        // equal. With axes like the map's and a normal of (1, 0, 1), alongRow is (1, 0, -1), area
        // is 1 and the slope to the next column -1.
        const Floats alongRow = row[j] * normal[k] - row[k] * normal[j];
        const Floats alongColumn = normal[j] * column[k] - normal[k] * column[j];
        area += column[i] * alongRow;
        inX += depth[i] * alongRow;
        inY += depth[i] * alongColumn;
    }
    inX /= area;
    inY /= area;
    std::memcpy(&slopes[0][first], &inX, sizeof(inX));
    std::memcpy(&slopes[1][first], &inY, sizeof(inY));
}

}  // namespace

// Texels outside the rectangle keep what an earlier call stored, so it must cover the whole map
// after a change of size, when the new array holds no values yet. As each bound depends on the
// neighbours, it also has to reach one texel beyond what was drawn anew.
void vShadowMap::Read(uint32_t lamp, uint32_t texture, uint32_t layer, const vCamera& camera,
                      const vSoftwareDevice::Rectangle& changed) {
    const vTexture::ResourceDesc* const desc = vGraphicsCore::GetTextureDesc(texture);
    const uint32_t size = desc != nullptr ? std::min(desc->m_Width, desc->m_Height) : 0;
    m_Lamp = lamp;
    if (m_Size != size) {
        m_Size = size;
        m_Texels = std::make_unique_for_overwrite<Texel[]>(size_t{size} * size);
    }
    if (size < kTouched) {
        return;
    }
    // Clip space from -1 to 1 becomes 0 to size for columns and rows, and 0 to 1 for depth. With
    // 1024 texels, 0 leads to 512.
    const double half = size / 2.0;
    const vCamera::Matrix toTexels(half, 0, 0, 0, 0, half, 0, 0, 0, 0, 0.5, 0, half, half, 0.5, 1);
    vCamera::Matrix::MultiplyAB(m_Placement, toTexels, camera.m_ViewProjection);
    const vCamera::Matrix& projection = camera.m_Projection;
    m_IsPerspective = projection[11] != 0;
    // Where w is 1, a texel is 2 / (projection[0] * size) wide, and depth changes by half of entry
    // 14, or 10 without perspective, per unit of length; the twos cancel. With perspective a texel
    // widens with w while depth changes with 1 / w², so _FindLight just divides by w.
    m_TexelDepth =
        static_cast<float>(std::fabs(projection[m_IsPerspective ? 14 : 10] / projection[0]) / size);
    // This is the distance of the far plane: with planes at 1 and 100, the entries 10 and 14 are
    // -101/99 and -200/99, which gives 100. The tolerance is a quarter of a texel's length in
    // depth there, where it is smallest.
    const double farthest = m_IsPerspective ? projection[14] / (projection[10] + 1) : 1;
    _ReadTexels(texture, layer, m_TexelDepth / static_cast<float>(4 * farthest), changed);
}

// One comparison tells for most places what else takes nine.
void vShadowMap::_ReadTexels(uint32_t texture, uint32_t layer, float tolerance,
                             const vSoftwareDevice::Rectangle& changed) {
    using Row = vTextureOperations::SurfaceRow;
    const auto compare = [](std::array<Row, 3> rows, uint32_t first, uint32_t end, float tolerance,
                            Texel* __restrict texels) {
        constexpr float kRounded = 1.0f / 64;
        const auto [depths, slopesX, slopesY] = rows[1];
        for (uint32_t i = first; i < end; ++i) {
            const float slopeX = slopesX[i];
            const float slopeY = slopesY[i];
            // The limit grows with the steepness: slopes of 0.2 and 0.12 add 0.32 / 64 = 0.005.
            const float limit = tolerance + (std::fabs(slopeX) + std::fabs(slopeY)) * kRounded;
            float nearest = 0;
            float farthest = 0;
#pragma GCC unroll 3
            for (int32_t y = -1; y <= 1; ++y) {
                const Row& row = rows[static_cast<size_t>(y + 1)];
#pragma GCC unroll 3
                for (int32_t x = -1; x <= 1; ++x) {
                    const size_t other = i + static_cast<size_t>(x);
                    const auto wayX = static_cast<float>(x);
                    const auto wayY = static_cast<float>(y);
                    const float depth = row.m_Depths[other];
                    // Negative where the neighbour lies before this texel's plane, carried on to
                    // the neighbour's centre. So a slanted face isn't an edge to itself.
                    const float behind = depth - (depths[i] + slopeX * wayX + slopeY * wayY);
                    nearest = behind < nearest ? behind : nearest;
                    // Where its plane lies in this texel, at most
                    const float otherX = row.m_SlopesX[other];
                    const float otherY = row.m_SlopesY[other];
                    // Carried back to this texel, the plane is deepest at a corner, half a texel
                    // from the centre on both axes. With a slope of 0.02 by column and none by
                    // row, the left neighbour adds 0.01 + 0.02 = 0.03; the right one gives 0.01 -
                    // 0.02, which counts as 0.
                    const float rise =
                        (std::fabs(otherX) + std::fabs(otherY)) / 2 - otherX * wayX - otherY * wayY;
                    const float most = depth + (rise > 0 ? rise : 0);
                    farthest = most > farthest ? most : farthest;
                }
            }
            // The sign is a flag beside the bound. If all lie flat at 0.5 but one neighbour at
            // 0.3, nearest is -0.2 and -0.5 is stored. A place at 0.6 is still surely dark, but
            // one at 0.45 needs all nine texels, as that neighbour may shade part of it.
            texels[i] = {depths[i], slopeX, slopeY, nearest >= -limit ? farthest : -farthest};
        }
    };
    const auto left = static_cast<uint32_t>(changed.m_Left);
    const auto right = static_cast<uint32_t>(changed.m_Right);
    const auto take = [&](uint32_t y, const std::array<Row, 3>& rows) {
        Texel* const texels = &m_Texels[size_t{y} * m_Size];
        const uint32_t last = m_Size - 1;
        // The comparison looks one column to each side, so the first and the last column are left
        // to the loop below.
        KelRunWideLoop(compare, rows, std::max(left, 1u), std::min(right, last), tolerance, texels);
        // Nothing is known of what lies beside the map.
        const uint32_t step = y == 0 || y == last ? 1 : last;
        // The greatest float as the bound makes nothing surely dark, and its sign makes nothing
        // surely lit, so places in the outermost texels go to _FindSoftLight. The first and last
        // rows are replaced as a whole, the others at their two ends.
        for (uint32_t x = 0; x < m_Size; x += step) {
            if (x >= left && x < right) {
                texels[x] = {rows[1].m_Depths[x], rows[1].m_SlopesX[x], rows[1].m_SlopesY[x],
                             -std::numeric_limits<float>::max()};
            }
        }
    };
    if (!vTextureOperations::ReadSurfaces(texture, layer, m_Size, changed.m_Top, changed.m_Bottom, take)) {
        // Shade then leaves the light as it is, and a later Read with a real size makes a new
        // array.
        m_Size = 0;
    }
}

bool vShadowMap::Shade(const Placement& placement, Places& places) const {
    // True keeps the places open for further maps, their light untouched.
    if (m_Size < kTouched) {
        return true;
    }
    Group group;
    _FindLight(placement, places, group);
    if (group.m_HasEdges) {
        _FindSoftLight(places, group);
    }
    return group.m_IsAnyOpen;
}

void vShadowMap::_FindLight(const Placement& placement, Places& places, Group& group) const {
    KelRunWideLoop(
        [](const vShadowMap* map, const Placement* placement, Places* places, Group* group) {
            const Placement m = *placement;
            const auto* const texels = reinterpret_cast<const char*>(map->m_Texels.get());
            const auto size = static_cast<int32_t>(map->m_Size);
            const auto end = static_cast<float>(size);
            const auto count = static_cast<int32_t>(places->m_Count);
            const Floats zero = {};
            Ints isAnyOpen = {};
            group->m_HasEdges = false;
            for (int32_t i = 0; i < count; i += kLanes) {
                Floats px, py, pz, light;
                Ints isOpen;
                std::memcpy(&px, &places->m_Positions[0][i], sizeof(px));
                std::memcpy(&py, &places->m_Positions[1][i], sizeof(py));
                std::memcpy(&pz, &places->m_Positions[2][i], sizeof(pz));
                std::memcpy(&isOpen, &places->m_IsOpen[i], sizeof(isOpen));
                std::memcpy(&light, &places->m_Light[i], sizeof(light));

                Floats x = m[0] * px + m[4] * py + m[8] * pz + m[12];
                Floats y = m[1] * px + m[5] * py + m[9] * pz + m[13];
                Floats depth = m[2] * px + m[6] * py + m[10] * pz + m[14];
                Floats texelDepth = zero + map->m_TexelDepth;
                // Lanes beyond the count are closed: with 13 places the second round starts at 8
                // and keeps the lanes 0 to 4.
                isOpen &= Ints{0, 1, 2, 3, 4, 5, 6, 7} < count - i;
                Ints isInside = isOpen;
                if (map->m_IsPerspective) {
                    const Floats w = m[3] * px + m[7] * py + m[11] * pz + m[15];
                    const Floats scale = 1 / w;
                    x *= scale;
                    y *= scale;
                    depth *= scale;
                    texelDepth *= scale;
                    // Behind the lamp w is negative, and the division could mirror a place into
                    // the map.
                    isInside &= w > 0;
                }
                isInside &= (x >= 0) & (y >= 0) & (x < end) & (y < end);
                // The ground may lie farther away than all that the lamp sees, in the shadow of all of it.
                const Ints isLeft = isOpen & ~(isInside & (depth <= 1));
                isAnyOpen |= isLeft;
                // Most places lie beside most of the maps around a lamp.
                if (map->m_IsPerspective && !IsAny(isInside)) {
                    // Without this mark _FindSoftLight would read edges that were never written.
                    // Light and m_IsOpen can stay, as a map changes neither for places outside it.
                    const Ints none = ~isInside;
                    std::memcpy(&group->m_Edges[i], &none, sizeof(none));
                    continue;
                }
                // Moves the place by a texel's length towards the lamp, as a margin against a
                // surface shading itself. The test against 1 above uses the depth before that.
                depth -= texelDepth;

                // Lanes outside take texel 0, so that each address stays within the array.
                // isInside masks out what they read.
                x = isInside ? x : zero;
                y = isInside ? y : zero;
                const Ints column = __builtin_convertvector(x, Ints);
                const Ints row = __builtin_convertvector(y, Ints);
                const Ints number = row * size + column;
                // From the texels of all lanes to the values of each kind
                using Four [[gnu::vector_size(16)]] = float;
                // A texel is four floats, 16 bytes: number 5 gives place 10 and begins at byte 80.
                const Ints place = 2 * number;  // in halves of a texel, which addresses can scale
                Floats pairs[4];
                for (int32_t k = 0; k < 4; ++k) {
                    Four low, high;
                    std::memcpy(&low, texels + 8 * size_t{static_cast<uint32_t>(place[k])}, sizeof(low));
                    std::memcpy(&high, texels + 8 * size_t{static_cast<uint32_t>(place[k + 4])},
                                sizeof(high));
                    pairs[k] = __builtin_shufflevector(low, high, 0, 1, 2, 3, 4, 5, 6, 7);
                }
                const auto& [a, b, c, d] = pairs;
                // The shuffles turn eight texels into one vector per member, so they depend on the
                // order of the members in Texel. They work within halves, which is why lane k + 4
                // was loaded above lane k: ab begins with a0 b0 a1 b1, and with cd that gives the
                // depths a0 b0 c0 d0.
                const Floats ab = __builtin_shufflevector(a, b, 0, 8, 1, 9, 4, 12, 5, 13);
                const Floats cd = __builtin_shufflevector(c, d, 0, 8, 1, 9, 4, 12, 5, 13);
                const Floats nextAB = __builtin_shufflevector(a, b, 2, 10, 3, 11, 6, 14, 7, 15);
                const Floats nextCD = __builtin_shufflevector(c, d, 2, 10, 3, 11, 6, 14, 7, 15);
                const Floats surface = __builtin_shufflevector(ab, cd, 0, 1, 8, 9, 4, 5, 12, 13);
                const Floats slopeX = __builtin_shufflevector(ab, cd, 2, 3, 10, 11, 6, 7, 14, 15);
                const Floats slopeY = __builtin_shufflevector(nextAB, nextCD, 0, 1, 8, 9, 4, 5, 12, 13);
                const Floats farthest = __builtin_shufflevector(nextAB, nextCD, 2, 3, 10, 11, 6, 7, 14, 15);

                // The stored depth holds at the texel's centre: x = 10.25 is in column 10, so inX
                // is -0.25.
                const Floats inX = x - __builtin_convertvector(column, Floats) - 0.5f;
                const Floats inY = y - __builtin_convertvector(row, Floats) - 0.5f;
                const Floats behind = slopeX * inX + slopeY * inY;
                const Floats plane = surface + behind;
                const Ints isDark = depth > (plane > surface ? plane : surface);
                const auto most = reinterpret_cast<Floats>(reinterpret_cast<Ints>(farthest) & 0x7FFFFFFF);
                const Ints isAllDark = depth > most;
                // Sure are the places behind the bound, and those not behind this surface where
                // the sign tells that no neighbour lies before it.
                const Ints isSure = isAllDark | (~isDark & (farthest > zero));
                light = reinterpret_cast<Floats>(reinterpret_cast<Ints>(light) & ~(isInside & isAllDark));
                // A mask of -1 sets all bits, so only doubtful lanes keep their texel's number,
                // which isn't negative.
                const Ints edge = number | ~isInside | isSure;
                if (IsAny(edge >= 0)) {
                    group->m_HasEdges = true;
                    FindSlopes(m, {x, y, depth}, places->m_Normals, i, group->m_Slopes);
                }
                std::memcpy(&places->m_IsOpen[i], &isLeft, sizeof(isLeft));
                std::memcpy(&places->m_Light[i], &light, sizeof(light));
                std::memcpy(&group->m_X[i], &x, sizeof(x));
                std::memcpy(&group->m_Y[i], &y, sizeof(y));
                std::memcpy(&group->m_Depth[i], &depth, sizeof(depth));
                std::memcpy(&group->m_Edges[i], &edge, sizeof(edge));
            }
            group->m_IsAnyOpen = IsAny(isAnyOpen);
        },
        this, &placement, &places, &group);
}

// Places beside each other often lie in one texel of the map.
void vShadowMap::_FindSoftLight(Places& places, Group& group) const {
    KelRunWideLoop(
        [](const vShadowMap* map, Places* places, Group* group) {
            // The last column or row from which three texels still fit: 5 for a size of 8.
            const auto last = static_cast<int32_t>(map->m_Size) - kTouched;
            const Floats zero = {};
            const Floats one = zero + 1;
            for (uint32_t i = 0; i < places->m_Count; ++i) {
                if (group->m_Edges[i] < 0) {
                    continue;
                }
                // Near the end of the arrays the last eight lanes are taken, which still contain
                // this place.
                const uint32_t first = std::min(i, vDrawProgram::Texels::kMost - kLanes);
                Floats x, y, depth, slopeX, slopeY, light;
                Ints edges;
                std::memcpy(&x, &group->m_X[first], sizeof(x));
                std::memcpy(&y, &group->m_Y[first], sizeof(y));
                std::memcpy(&depth, &group->m_Depth[first], sizeof(depth));
                std::memcpy(&slopeX, &group->m_Slopes[0][first], sizeof(slopeX));
                std::memcpy(&slopeY, &group->m_Slopes[1][first], sizeof(slopeY));
                std::memcpy(&edges, &group->m_Edges[first], sizeof(edges));
                std::memcpy(&light, &places->m_Light[first], sizeof(light));

                // At the map's edge the last texels count.
                const int32_t column = std::clamp(static_cast<int32_t>(group->m_X[i]) - 1, 0, last);
                const int32_t row = std::clamp(static_cast<int32_t>(group->m_Y[i]) - 1, 0, last);
                x -= static_cast<float>(column);
                y -= static_cast<float>(row);
                const Ints isHere = edges == group->m_Edges[i];
                const Floats fromX = x - 1;
                const Floats fromY = y - 1;
                // How far the square reaches into the third texel. x = 10.25 has column 9 and is
                // 1.25 from there, so the weights are 0.75, 1 and 0.25: the parts of the texels
                // between 9.25 and 11.25. In the map's first column partX is 0, which leaves out
                // the third texel.
                const Floats partX = fromX < zero ? zero : fromX > one ? one : fromX;
                const Floats partY = fromY < zero ? zero : fromY > one ? one : fromY;
                const Floats weightsX[kTouched] = {one - partX, one, partX};
                const Floats weightsY[kTouched] = {one - partY, one, partY};
                const Texel* texel = &map->m_Texels[static_cast<size_t>(row) * map->m_Size];
                texel += column;
                Floats sum = zero;
#pragma GCC unroll 3
                for (int32_t r = 0; r < kTouched; ++r) {
                    const Floats wayY = y - (static_cast<float>(r) + 0.5f);
                    Floats ofRow = zero;
#pragma GCC unroll 3
                    for (int32_t c = 0; c < kTouched; ++c) {
                        const Floats wayX = x - (static_cast<float>(c) + 0.5f);
                        // What lies behind a surface is in its shadow, unless it lies before the surface's
                        // plane, or the surface behind its own: so lit faces meet.
                        const Floats inPlane = texel[c].m_SlopeX * wayX + texel[c].m_SlopeY * wayY;
                        const Floats inOwn = slopeX * wayX + slopeY * wayY;
                        const Floats behind = inOwn > inPlane ? inOwn : inPlane;
                        // With a stored depth of 0.5 and a plane that leads to 0.52, a place at
                        // 0.51 is lit. A plane that leads to 0.48 doesn't shade one at 0.49.
                        const Floats most = texel[c].m_Depth + (behind > zero ? behind : zero);
                        ofRow += depth > most ? zero : weightsX[c];
                    }
                    sum += ofRow * weightsY[r];
                    texel += map->m_Size;
                }
                // The weights of each axis add up to 2, so the sum is 4 where all is lit.
                const Floats soft = sum / (kWidth * kWidth);
                // The smaller value stays, not the product, so a shadow that two maps of a lamp
                // both show isn't darkened twice.
                light = isHere & (soft < light) ? soft : light;
                // Marks all lanes of this texel as done, so the loop passes over them later.
                edges |= isHere;
                std::memcpy(&places->m_Light[first], &light, sizeof(light));
                std::memcpy(&group->m_Edges[first], &edges, sizeof(edges));
            }
        },
        this, &places, &group);
}
