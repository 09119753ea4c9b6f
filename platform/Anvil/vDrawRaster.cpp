/*
 * Turns the points, lines and triangles of chunks into texels within one tile, tests their depths
 * and has the draw's program colour them in groups. Draw is called for one primitive after
 * another. It finds the texels, whose shares of the corners and depths gather in m_Group, and
 * _EndPrimitive then adds the face and the varyings. _RunGroup runs the program, and hands the
 * result to the colours or, for sorted draws, to m_Sorted. State, corners, steps and slopes are
 * members that belong to the current primitive, so texels must be completed before the next one
 * replaces them. Finish has to follow the last Draw, as texels may still be waiting.
 */
#include <Anvil/vDrawLine.h>
#include <Anvil/vDrawRaster.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace {

// Subpixels along one edge of a texel, the unit of the vertices' m_X and m_Y. _SetCurve takes
// places apart with a mask and a shift, which needs a power of two.
constexpr int32_t kTexel = vDrawChunk::kTexel;

// Brings a depth into 0 to farthest. The comparison is written so that it fails for a NaN.
float Limit(float depth, float farthest) {
    return depth > 0 ? std::min(depth, farthest) : 0.0f;  // 0 for a NaN
}

// One side of a triangle: positive on its inner half, by twice the area up to the side, in square subpixels.
struct Side {
    using Vertex = vDrawChunk::Vertex;

    // Starts at the centre of texel (x, y). The value is a cross product, which is linear: one
    // texel to the right or down adds a constant, so that no further multiplication is needed from
    // row to row. Products are taken in 64 bits, as those of two subpixel distances can exceed 32.
    Side(const Vertex& from, const Vertex& to, int32_t x, int32_t y)
        : m_StepX(-int64_t{to.m_Y - from.m_Y} * kTexel), m_StepY(int64_t{to.m_X - from.m_X} * kTexel) {
        const int64_t centerX = int64_t{x} * kTexel + kTexel / 2;
        const int64_t centerY = int64_t{y} * kTexel + kTexel / 2;
        m_Value = int64_t{to.m_X - from.m_X} * (centerY - from.m_Y) -
                  int64_t{to.m_Y - from.m_Y} * (centerX - from.m_X);
        // A centre on the side belongs to one of the two triangles there: the one right of it or below it.
        const bool isOwner = to.m_Y < from.m_Y || (to.m_Y == from.m_Y && to.m_X > from.m_X);
        // Values are whole numbers, so "more than 0" is "at least 1". Two triangles with the same
        // winding run along their common side in opposite directions, and isOwner holds for one of
        // them: no centre is drawn twice or left out.
        m_Smallest = isOwner ? 0 : 1;
    }

    // Takes off [first, end) of a row, which starts with m_Value, what lies outside.
    void Narrow(int32_t& first, int32_t& end) const {
        // With m_Smallest taken off, inside is 0 or more for both sorts of sides. Expects first <
        // end, as it looks at the texel end - 1.
        const int64_t value = m_Value - m_Smallest;
        // The value is linear along the row: if both ends are inside, so is what lies between.
        const int64_t last = value + m_StepX * (end - 1);
        if (value >= 0 && last >= 0) {
            return;
        }
        if (value < 0 && last < 0) {
            // Empty, as first is never below 0. The caller must check that before it narrows by
            // the next side.
            end = 0;
        } else if (value < 0) {
            // Here the value rises, so m_StepX is positive, and this is -value / m_StepX rounded
            // up. With value -5 and step 3 it is (3 - 1 + 5) / 3 = 2: texel 1 has -2, texel 2 has
            // 1.
            first = std::max(first, static_cast<int32_t>((m_StepX - 1 - value) / m_StepX));
        } else {
            // Here the value falls, so m_StepX is negative. With value 7 and step -3 it is 7 / 3 +
            // 1 = 3: texels 0 to 2 have 7, 4 and 1, texel 3 would have -2.
            end = static_cast<int32_t>(value / -m_StepX) + 1;
        }
    }

    int64_t m_StepX;
    int64_t m_StepY;
    // At the first texel of the current row; _DrawTriangle moves it on by m_StepY.
    int64_t m_Value;
    int64_t m_Smallest;
};

}  // namespace

vDrawRaster::vDrawRaster(const vSoftwareDevice::Rectangle& tile, const vDrawTargets& targets)
    : m_Tile(tile), m_Sorted(tile) {
    m_Group.m_PointX.fill(0);
    m_Group.m_PointY.fill(0);
    m_Surfaces = targets.m_Surfaces;
    // Without surfaces that outlast the draws, the tile gets its own, which start at its left
    // upper corner. m_Surfaces then points into m_OwnSurfaces, which must not be resized
    // afterwards.
    if (!targets.KeepsSurfaces()) {
        const int32_t width = tile.m_Right - tile.m_Left;
        const int32_t height = tile.m_Bottom - tile.m_Top;
        m_OwnSurfaces.resize(static_cast<size_t>(width) * height);
        m_Surfaces = {m_OwnSurfaces.data(), tile.m_Left, tile.m_Top, width, height};
    }
}

// Primitives must come in the order in which they are to be drawn. Those with the same state share
// groups where the state allows it; a new state first completes what the old one has left.
void vDrawRaster::Draw(const vDrawChunk& chunk, const vDrawChunk::Primitive& primitive) {
    if (primitive.m_State != m_State) {
        // Must come before m_State and m_Depths change, as it reads both for the texels that are
        // waiting.
        _RunGroup();
        // Between two sorted draws nothing is written, so that their texels gather in m_Sorted
        // together.
        if (!primitive.m_State->m_IsSorted) {
            m_Sorted.Write(m_Surfaces, m_Group);  // its place is after them
        }
        m_State = primitive.m_State;
        m_Depths = vDrawDepths(m_State->m_Depths, m_Surfaces);
        m_Farthest = m_Depths.IsSurface() ? m_Depths.GetFarthestDepth() : 1;
    }
    m_Chunk = &chunk;
    m_Primitive = &primitive;
    m_Texels = primitive.m_Texels.Intersect(m_Tile);
    // Of the primitives' own steps only _PushBack sets these two, and it isn't called for lines,
    // points and some triangles. Without the reset they would inherit the bias of an earlier
    // triangle.
    m_DepthBias = 0;
    m_Slopes = {};
    switch (primitive.m_Kind) {
        case vDrawChunk::Kind::Point:
            _DrawPoint();
            break;
        case vDrawChunk::Kind::Line:
        case vDrawChunk::Kind::WideLine:
            _DrawLine();
            break;
        case vDrawChunk::Kind::Triangle:
            _DrawTriangle();
    }
    _EndPrimitive();
}

inline vDrawDepths::Depth vDrawRaster::_GetDepth(double place, float stored, float acrossX,
                                                 float acrossY) const {
    // A bias that brings the face nearer counts in tests, one that pushes it away doesn't: that
    // one is only in the stored depth. With place 0.5, a bias of 0.01 leaves 0.5 and one of -0.01
    // gives 0.49.
    const double seen = place + std::min(m_DepthBias, 0.0f);
    // Only lines and points pass beside a texel's centre: any of them may be seen at its middle.
    return {stored, seen, seen - m_MostRounding, acrossX, acrossY, m_Slopes, acrossX != 0 || acrossY != 0};
}

[[gnu::always_inline]] inline bool vDrawRaster::_IsHidden(int32_t x, int32_t y,
                                                          const vDrawDepths::Depth& depth, double place,
                                                          float second, float third) const {
    // By value, so that they stay in registers.
    return m_Depths.IsHidden(x, y, depth,
                             [=, this] { return _GetTestTolerance(place, second, third, _GetSlope()); });
}

[[gnu::always_inline]] inline void vDrawRaster::_AddTexel(int32_t x, int32_t y,
                                                          const vDrawDepths::Depth& depth, float second) {
    // For lines and points, which have no third corner of their own: its share is 0.
    const double place = depth.m_Place;
    if (m_Depths.IsTestedFirst() && _IsHidden(x, y, depth, place, second, 0)) {
        return;
    }
    // Only now, after the test: making room can run the whole group, which a hidden texel isn't
    // worth. The index is valid until the next call.
    const uint32_t i = _MakeRoom();
    ++m_Group.m_Count;
    m_Group.m_X[i] = x;
    m_Group.m_Y[i] = y;
    m_Group.m_Places[i] = place;
    m_Group.m_Depths[i] = depth.m_Stored;
    m_Group.m_Second[i] = second;
    m_Group.m_Third[i] = 0;
    m_Group.m_AcrossX[i] = depth.m_AcrossX;
    m_Group.m_AcrossY[i] = depth.m_AcrossY;
}

inline uint32_t vDrawRaster::_MakeRoom() {
    // A primitive may have more texels than a group. Those found so far are completed like a
    // primitive of their own, as the program needs their varyings and face; then it goes on in the
    // empty group. If _EndPrimitive has already run the group, _RunGroup finds nothing to do.
    if (m_Group.m_Count == Group::kMost) {
        _EndPrimitive();
        _RunGroup();
    }
    return m_Group.m_Count;
}

void vDrawRaster::_EndPrimitive() {
    // Before the values are found, so that none are computed for texels that are dropped. It may
    // leave nothing.
    if (m_Primitive->m_IsCut) {
        _LeaveOutCut();
    }
    if (m_First == m_Group.m_Count) {
        return;
    }
    // Each face added has at least one texel, so a group has no more faces than texels. The texels
    // point to it, so it has to stay in place until the group has run.
    vDrawProgram::Face& face = m_Group.m_FacesOfAll[m_Group.m_FaceCount++];
    // These point into the chunk, which therefore must live until the group has run, not just
    // until Draw returns.
    std::ranges::transform(m_Primitive->m_Vertices, face.m_Corners.begin(),
                           [&](uint32_t vertex) { return &m_Chunk->GetVertex(vertex).m_Position; });
    face.m_IsFront = m_Primitive->m_IsFrontFace;
    // Entries are used again by later groups, and the program would take the normal of an earlier
    // face for this one's.
    face.m_Normal.reset();
    if (m_State->m_Normal != vDrawProgram::kNone) {
        face.m_Turn = _FindTurn();
    }
    // Copies, which what is written can't change: they stay in registers.
    const vSurfaceTexel::Slopes slopes = m_Slopes;
    const uint32_t end = m_Group.m_Count;
    for (uint32_t i = m_First; i < end; ++i) {
        m_Group.m_IsDrawn[i] = 1;
        m_Group.m_Faces[i] = &face;
        m_Group.m_Slopes[i] = slopes;
    }
    KelRunWideLoop([](vDrawRaster* raster) { raster->_FindValues(); }, this);
    if (m_Primitive->m_Kind == vDrawChunk::Kind::Point) {
        _FindPointPlaces();
    }
    // Found now, because it depends on the corners of this primitive, and the group may run when
    // another one has replaced them.
    if (m_State->m_IsSorted) {
        const double slope = _GetSlope();
        for (uint32_t i = m_First; i < m_Group.m_Count; ++i) {
            m_Group.m_Tolerances[i] =
                _GetTolerance(m_Group.m_Places[i], m_Group.m_Second[i], m_Group.m_Third[i], slope);
        }
    }
    // Without m_FillsGroups a group holds one primitive, and _RunGroup writes its depths after the
    // program, which may leave out texels or move them. Otherwise depths are written here, before
    // the program has run.
    if (!m_State->m_FillsGroups) {
        _RunGroup();
    } else if (!m_State->m_IsSorted) {
        // Those that come after it are tested against them.
        m_Depths.WriteDepths(m_Group, m_First);
    }
    m_First = m_Group.m_Count;
}

// Clip distances decide texel by texel.
void vDrawRaster::_LeaveOutCut() {
    Group& group = m_Group;
    // The count goes back to where the primitive starts, and the texels that remain are moved up
    // to it one by one. It never overtakes i, so nothing is overwritten before it was looked at.
    const uint32_t end = std::exchange(group.m_Count, m_First);
    const auto& [a, b, c] = m_CornerValues;
    for (uint32_t i = m_First; i < end; ++i) {
        // Clip distances change evenly in space, not on the screen, so they need the
        // perspective-correct shares.
        const auto [second, third] = _GetSharesInSpace(group.m_Second[i], group.m_Third[i]);
        bool isCut = false;
        // The clip distances lie right behind the varyings in the corners' values.
        for (uint32_t k = m_State->m_VaryingCount; k < m_State->m_ValueCount; ++k) {
            // Written as a negation so that a NaN is cut, too.
            isCut |= !(a[k] + (b[k] - a[k]) * second + (c[k] - a[k]) * third >= 0);
        }
        if (!isCut) {
            group.Move(i, group.m_Count++);
        }
    }
}

inline void vDrawRaster::_FindValues() {
    if (m_State->m_VaryingCount == 0) {
        return;
    }
    Group& group = m_Group;
    const uint32_t first = m_First;
    const uint32_t end = group.m_Count;
    std::array<Group::Each<float>, 2> shares;
    // Fills shares for the texels' centres, moved by the given way. The way is added on the
    // screen, before perspective is applied: the neighbours' coordinates are thus as exact as the
    // texel's own.
    const auto findShares = [&](const Shares& way) {
        const auto toSecond = static_cast<float>(way.m_Second);
        const auto toThird = static_cast<float>(way.m_Third);
        for (uint32_t i = first; i < end; ++i) {
            const auto [second, third] =
                _GetSharesInSpace(group.m_Second[i] + toSecond, group.m_Third[i] + toThird);
            shares[0][i] = second;
            shares[1][i] = third;
        }
    };
    // Corner values 2, 6 and 10 with shares 0.25 and 0.5 give 2 + 4 * 0.25 + 8 * 0.5 = 7.
    const auto mix = [&](uint32_t number, Group::Each<float>& values) {
        const float start = m_CornerValues[0][number];
        const float toSecond = m_CornerValues[1][number] - start;
        const float toThird = m_CornerValues[2][number] - start;
        for (uint32_t i = first; i < end; ++i) {
            values[i] = start + toSecond * shares[0][i] + toThird * shares[1][i];
        }
    };
    // All varyings have to be mixed before the next findShares, which overwrites the shares.
    findShares({});
    for (uint32_t i = 0; i < m_State->m_VaryingCount; ++i) {
        mix(i, group.m_Varyings[i]);
    }
    if (const uint32_t count = m_State->m_CoordinateCount; count != 0) {
        const auto mixAll = [&](auto& coordinates) {
            for (uint32_t i = 0; i < count; ++i) {
                mix(m_State->m_Coordinates + i, coordinates[i]);
            }
        };
        findShares(m_StepRight);
        mixAll(group.m_CoordinatesRight);
        findShares(m_StepDown);
        mixAll(group.m_CoordinatesNext);
    }
}

// Without perspective, as nobody needs it exactly.
float vDrawRaster::_FindTurn() const {
    // Adds up the squares of how much the normal's three parts change with a step to the right and
    // one down, relative to the squared length at the first corner. If one part changes by 0.05 to
    // the right and nothing else does, a normal of length 1 gives 0.0025.
    const auto& [a, b, c] = m_CornerValues;
    double length = 0;
    double turn = 0;
    for (uint32_t i = m_State->m_Normal; i < m_State->m_Normal + 3; ++i) {
        const auto add = [&, toSecond = b[i] - a[i], toThird = c[i] - a[i]](const Shares& step) {
            const double change = toSecond * step.m_Second + toThird * step.m_Third;
            turn += change * change;
        };
        add(m_StepRight);
        add(m_StepDown);
        length += a[i] * a[i];
    }
    // Files have normals of length 0, and NaNs.
    const double square = turn / length;
    // Those count as not turning at all.
    return std::isfinite(square) ? static_cast<float>(square) : 0;
}

// The order matters: the program needs what is set before it, the last test needs the depths that
// the program gives, and writing needs the outcome of that test in m_IsDrawn.
void vDrawRaster::_RunGroup() {
    if (m_Group.m_Count == 0) {
        return;
    }
    const vSoftwareDevice::Draw& draw = *m_State->m_Draw;
    const vDrawColors& colors = m_State->m_Colors;
    colors.Fetch(m_Group);
    m_Group.m_VaryingCount = m_State->m_VaryingCount;
    colors.Clear(m_Group);
    if (m_Depths.IsTestedLast()) {
        // A copy, as the program may change m_Places, and _TestLast recognizes moved texels by the
        // difference.
        const Group::Each<double> places = m_Group.m_Places;
        draw.m_Program->RunTexels(draw.m_Constants.get(), m_Group);
        _TestLast(places);
    } else {
        draw.m_Program->RunTexels(draw.m_Constants.get(), m_Group);
    }
    if (m_State->m_IsSorted) {
        m_Sorted.Add(*m_State, m_Group, m_Group.m_Tolerances);
    } else {
        // Other groups have had their depths written in _EndPrimitive.
        if (!m_State->m_FillsGroups) {
            m_Depths.WriteDepths(m_Group, 0);
        }
        // What a program is given for each texel are its varyings: without them it has one colour.
        colors.Write(m_Group, m_State->m_VaryingCount == 0);
    }
    // m_First has to go back, too, or the next _EndPrimitive would take its first texels for
    // finished ones.
    m_Group.m_Count = m_Group.m_FaceCount = m_First = 0;
}

// places: those that the program was given
void vDrawRaster::_TestLast(const Group::Each<double>& places) {
    // Slope, tolerance and side of the face are those of the current primitive, so the group must
    // not hold texels of another one.
    for (uint32_t i = 0; i < m_Group.m_Count; ++i) {
        const double place = m_Group.m_Places[i];
        const vSurfaceTexel::Slopes& slopes = m_Group.m_Slopes[i];
        // A cap is seen in place of a back face. It lies exactly where it is given, in another plane.
        const bool isCap = place != places[i];
        const double slope = isCap ? std::fabs(slopes.GetX()) + std::fabs(slopes.GetY()) : _GetSlope();
        // The program may give any number, even a NaN.
        m_Group.m_Depths[i] = Limit(m_Group.m_Depths[i], m_Farthest);
        // Sorted texels aren't tested here. They just get a tolerance that fits the place where
        // the program has put them.
        if (m_State->m_IsSorted) {
            m_Group.m_Tolerances[i] = _GetTolerance(place, m_Group.m_Second[i], m_Group.m_Third[i], slope);
        } else if (m_Group.m_IsDrawn[i] != 0) {
            vDrawDepths::Depth depth =
                _GetDepth(place, m_Group.m_Depths[i], m_Group.m_AcrossX[i], m_Group.m_AcrossY[i]);
            // The program may have changed them along with the place, while _GetDepth fills in the
            // primitive's.
            depth.m_Slopes = slopes;
            const double tolerance = _GetTestTolerance(place, m_Group.m_Second[i], m_Group.m_Third[i], slope);
            m_Group.m_IsDrawn[i] =
                m_Depths.Test(m_Group.m_X[i], m_Group.m_Y[i], m_Primitive->m_IsFrontFace, depth, tolerance);
        }
    }
}

void vDrawRaster::_SetCorners(const Vertex& a, const Vertex& b, const Vertex& c) {
    m_CornerValues = {m_Chunk->GetValues(a), m_Chunk->GetValues(b), m_Chunk->GetValues(c)};
    m_InverseW = {a.m_InverseW, b.m_InverseW, c.m_InverseW};
    m_LeastInverseW = std::min({a.m_InverseW, b.m_InverseW, c.m_InverseW}) / 2;
    // As a start and two differences: a depth is start + second * toSecond + third * toThird.
    m_CornerDepths = {a.m_Depth, b.m_Depth - a.m_Depth, c.m_Depth - a.m_Depth};
    m_Rounding = std::max({a.m_Rounding, b.m_Rounding, c.m_Rounding});
    const float nearest = std::max({a.m_InverseW, b.m_InverseW, c.m_InverseW});
    // An upper limit for the whole primitive, for quick tests ahead of the exact tolerance.
    // m_Rounding is multiplied by the square of w, so the square of the largest 1 / w undoes that:
    // with 0.001 and 1 / w = 0.5 the first part is 2 * 0.001 * 0.25 = 0.0005.
    m_MostRounding = 2 * m_Rounding * nearest * nearest + 2 * vSurfaceTexel::GetUnseenWay(0.5, false);
    // Then shares on the screen and in space are the same.
    m_IsFlat = a.m_InverseW == b.m_InverseW && a.m_InverseW == c.m_InverseW;
}

void vDrawRaster::_DrawTriangle() {
    const Vertex& a = m_Chunk->GetVertex(m_Primitive->m_Vertices[0]);
    const Vertex& b = m_Chunk->GetVertex(m_Primitive->m_Vertices[1]);
    const Vertex& c = m_Chunk->GetVertex(m_Primitive->m_Vertices[2]);
    // The value of a side, divided by the area, is the share of the corner opposite: the second
    // side gives b's share, the third c's. The first is only needed to find the texels. Corners
    // must be wound so that the area is positive; others get no texels.
    Side first(b, c, m_Texels.m_Left, m_Texels.m_Top);
    Side second(c, a, m_Texels.m_Left, m_Texels.m_Top);
    Side third(a, b, m_Texels.m_Left, m_Texels.m_Top);
    bool isPrepared = false;
    double scale = 0;
    for (int32_t y = m_Texels.m_Top; y < m_Texels.m_Bottom; ++y) {
        int32_t begin = 0;
        int32_t end = m_Texels.m_Right - m_Texels.m_Left;
        for (const Side* side : {&first, &second, &third}) {
            if (begin < end) {
                side->Narrow(begin, end);
            }
        }
        // Put off until a row has texels, as a triangle may have none in this tile.
        if (begin < end && !isPrepared) {
            isPrepared = true;
            const int64_t area =
                int64_t{b.m_X - a.m_X} * (c.m_Y - a.m_Y) - int64_t{c.m_X - a.m_X} * (b.m_Y - a.m_Y);
            // Never divides by 0: the three values add up to the area, and as the sides can't all
            // own their centres, a texel inside means at least 1.
            scale = 1.0 / static_cast<double>(area);
            _SetCorners(a, b, c);
            // With corners at (0, 0), (4, 0) and (0, 4) in texels the area is 16 and the second
            // side rises by 4 for each texel: b's share grows by 0.25, c's stays.
            m_StepRight = {static_cast<double>(second.m_StepX) * scale,
                           static_cast<double>(third.m_StepX) * scale};
            m_StepDown = {static_cast<double>(second.m_StepY) * scale,
                          static_cast<double>(third.m_StepY) * scale};
            if (m_State->m_HasDepthBias || m_Depths.IsSurface() || m_State->m_IsSorted) {
                _PushBack(a, b, c);
            }
            if (m_Depths.GetRule() == vDrawDepths::Rule::BareSurface) {
                // The part of the tolerance that comes from moved corners: half a subpixel in
                // _GetTolerance, which _GetTestTolerance doubles.
                m_MostRounding += _GetSlope() / kTexel;  // it isn't pushed back
            }
        }
        if (begin < end) {
            const Shares shares = {static_cast<double>(second.m_Value + second.m_StepX * begin) * scale,
                                   static_cast<double>(third.m_Value + third.m_StepX * begin) * scale};
            // These rows go straight to the surface and never reach the program. Cut primitives
            // can't, as their clip distances are looked at in the group.
            if (m_State->m_FindsNearest && !m_Primitive->m_IsCut) {
                const auto [start, toSecond, toThird] = m_CornerDepths;
                m_Depths.WriteNearest(m_Texels.m_Left + begin, y, end - begin,
                                      start + shares.m_Second * toSecond + shares.m_Third * toThird,
                                      m_StepRight.m_Second * toSecond + m_StepRight.m_Third * toThird,
                                      m_Slopes);
            } else {
                _AddRow(m_Texels.m_Left + begin, y, end - begin, shares);
            }
        }
        // Also after rows without texels, or the values would no longer belong to y.
        first.m_Value += first.m_StepY;
        second.m_Value += second.m_StepY;
        third.m_Value += third.m_StepY;
    }
}

void vDrawRaster::_PushBack(const Vertex& a, const Vertex& b, const Vertex& c) {
    const double bx = double(b.m_X - a.m_X) / kTexel;
    const double by = double(b.m_Y - a.m_Y) / kTexel;
    const double cx = double(c.m_X - a.m_X) / kTexel;
    const double cy = double(c.m_Y - a.m_Y) / kTexel;
    const double bz = b.m_Depth - a.m_Depth;
    const double cz = c.m_Depth - a.m_Depth;
    // Not 0, as the triangle has texels. The slopes solve the plane through the corners: with b 4
    // texels to the right and 0.2 deeper, and c 4 down and equally deep, slopeX is 0.2 * 4 / 16 =
    // 0.05 and slopeY is 0.
    const double area = bx * cy - cx * by;
    const auto slopeX = static_cast<float>((bz * cy - cz * by) / area);
    const auto slopeY = static_cast<float>((cz * bx - bz * cx) / area);
    const float slope = std::max(std::fabs(slopeX), std::fabs(slopeY));
    m_Slopes = {slopeX, slopeY, m_Depths.GetRule() == vDrawDepths::Rule::BareSurface};

    const vRasterizerState::Desc& rasterizer = m_State->m_Draw->m_Rasterizer;
    const float step = m_Depths.GetDepthStep(static_cast<float>(std::max({a.m_Depth, b.m_Depth, c.m_Depth})));
    // The slope is per texel. A pixel is m_Samples texels wide, and the slope's bias counts by
    // pixels.
    const float bias = slope * rasterizer.m_SlopeBias * static_cast<float>(m_State->m_Samples) +
                       step * rasterizer.m_DepthBias;
    const float clamp = rasterizer.m_DepthBiasClamp;
    // A positive clamp limits from above, a negative one from below, 0 not at all: 0.003 with
    // clamp 0.001 becomes 0.001.
    const float limited = clamp > 0 ? std::min(bias, clamp) : clamp < 0 ? std::max(bias, clamp) : bias;
    m_DepthBias = std::isfinite(limited) ? limited : 0;
}

void vDrawRaster::_AddRow(int32_t x, int32_t y, int32_t count, const Shares& first) {
    const double nearer = std::min(m_DepthBias, 0.0f) - m_MostRounding;
    // Goes through the row in parts that fit into the group. With 60 texels waiting and 10 in the
    // row, the first part has 4; if all stay, the group is full, is run, and the other 6 start the
    // next one.
    for (int32_t begin = 0, end = 0; begin < count; begin = end) {
        const uint32_t to = _MakeRoom();
        end = std::min(count, begin + static_cast<int32_t>(Group::kMost - to));
        const uint32_t groupEnd = to + static_cast<uint32_t>(end - begin);
        const Row row = {x + begin, y, first.m_Second + m_StepRight.m_Second * begin,
                         first.m_Third + m_StepRight.m_Third * begin};
        // Writes behind m_Count, where texels don't count yet. They are accepted below, all at
        // once or one by one.
        KelRunWideLoop([](const vDrawRaster* raster, const Row* from, Group* group, uint32_t number,
                          uint32_t last) { raster->_PlaceRow(*from, *group, number, last); },
                       this, &row, &m_Group, to, groupEnd);
        if (!m_Depths.IsTestedFirst() || m_Depths.IsClear(x + begin, y, end - begin)) {
            m_Group.m_Count = groupEnd;
            continue;
        }
        for (uint32_t i = to; i < groupEnd; ++i) {
            const double place = m_Group.m_Places[i];
            const int32_t column = m_Group.m_X[i];
            // From quick to slow: far behind is dropped, clearly before is kept, and just the rest
            // needs the exact test.
            if (!m_Depths.IsFarBehind(column, y, place + nearer) &&
                (m_Depths.IsBefore(column, y, place) ||
                 !_IsHidden(column, y, _GetDepth(place, m_Group.m_Depths[i]), place, m_Group.m_Second[i],
                            m_Group.m_Third[i]))) {
                m_Group.Move(i, m_Group.m_Count++);
            }
        }
    }
}

inline void vDrawRaster::_PlaceRow(const Row& row, Group& group, uint32_t begin, uint32_t end) const {
    const auto [start, toSecond, toThird] = m_CornerDepths;
    const Shares step = m_StepRight;
    const float bias = m_DepthBias;
    const float farthest = m_Farthest;
    for (uint32_t i = begin; i < end; ++i) {
        // Computed from the number rather than added up, so that no texel depends on the one
        // before it and rounding doesn't accumulate.
        const auto way = static_cast<int32_t>(i - begin);
        const double second = row.m_Second + step.m_Second * way;
        const double third = row.m_Third + step.m_Third * way;
        const double place = start + second * toSecond + third * toThird;
        group.m_X[i] = row.m_X + way;
        group.m_Y[i] = row.m_Y;
        group.m_Places[i] = place;
        // The bias is only in the depth that is stored; m_Places keeps the place without it.
        group.m_Depths[i] = Limit(static_cast<float>(place + bias), farthest);
        group.m_Second[i] = static_cast<float>(second);
        group.m_Third[i] = static_cast<float>(third);
        group.m_AcrossX[i] = group.m_AcrossY[i] = 0;
    }
}

// One texel, or as many as the line is wide, for each step along its longer direction.
void vDrawRaster::_DrawLine() {
    const Vertex& a = m_Chunk->GetVertex(m_Primitive->m_Vertices[0]);
    const Vertex& b = m_Chunk->GetVertex(m_Primitive->m_Vertices[1]);
    const vDrawLine line(a, b);
    const bool isSteep = line.m_IsSteep;
    // In subpixels, and negative for a line that runs to the left or up. Divisions by it still
    // give shares from 0 at a to 1 at b.
    const double length = isSteep ? line.m_Y : line.m_X;
    // The second corner stands in for the third, whose share stays 0.
    _SetCorners(a, b, b);
    const double start = isSteep ? a.m_Y : a.m_X;
    const double step = kTexel / length;
    (isSteep ? m_StepDown : m_StepRight) = {step, 0};
    (isSteep ? m_StepRight : m_StepDown) = {};
    // Needs the corners and both steps, which must be set before.
    const double slope = _GetSlope();
    m_MostRounding += slope / kTexel;  // lines aren't pushed back
    m_Depths.SetLineSlope(slope, _IsParallel());
    if (m_Depths.HasCurves()) {
        _SetCurve(a, b);
    }

    const int32_t firstStep = isSteep ? m_Texels.m_Top : m_Texels.m_Left;
    const int32_t endStep = isSteep ? m_Texels.m_Bottom : m_Texels.m_Right;
    const int32_t firstSide = isSteep ? m_Texels.m_Left : m_Texels.m_Top;
    const int32_t endSide = isSteep ? m_Texels.m_Right : m_Texels.m_Bottom;
    const bool isWide = m_Primitive->m_Kind == vDrawChunk::Kind::WideLine;
    const int32_t width = isWide ? line.GetWidthOfStep(m_State->m_LineWidth) : m_State->m_LineWidth;
    const int32_t square = m_Primitive->m_IsInSquares ? m_State->m_LineSquare : 1;
    const double toSquares = 1.0 / square;
    const double toFirst = (width / square - 1) / 2.0;
    const vDrawLineEnds ends(m_Primitive->m_Ends, line);
    // From the centre of the first texel of all
    const double startX = static_cast<double>(a.m_X) / kTexel - 0.5;
    const double startY = static_cast<double>(a.m_Y) / kTexel - 0.5;
    const double wayX = line.m_X / kTexel;
    const double wayY = line.m_Y / kTexel;
    for (int32_t i = firstStep; i < endStep; ++i) {
        // Below 0, or above 1, where an end of the line lies in the texel.
        const double share = (static_cast<double>(i) * kTexel + kTexel / 2 - start) / length;
        if (m_State->m_StippleFactor != 0 && _IsInGap(i, start, length)) {
            continue;
        }
        const double center = line.GetSide(i);
        // Where the line's depth is taken
        const double limited = std::clamp(share, 0.0, 1.0);
        const auto x = static_cast<float>(startX + limited * wayX);
        const auto y = static_cast<float>(startY + limited * wayY);
        // The first texel across, aligned to squares. At center 10.4, width 3 and square 1 give
        // floor(10.4 - 1) = 9, so 9 to 11; width 4 and square 2 give floor(5.2 - 0.5) * 2 = 8, so
        // 8 to 11.
        const auto first = static_cast<int32_t>(std::floor(center * toSquares - toFirst)) * square;
        int32_t begin = std::max(first, firstSide);
        int32_t end = std::min(first + width, endSide);
        if (isWide) {
            ends.Narrow(i, center, begin, end);
        }
        const double place = m_CornerDepths[0] + limited * m_CornerDepths[1];
        vDrawDepths::Depth depth = {
            Limit(static_cast<float>(place), 1), place, place - m_MostRounding, 0, 0, {}};
        // Asked at most once for each step, as its texels share the point where the line passes.
        bool looksAtMiddle = m_Depths.IsTestedFirst() && m_Depths.IsWide();
        for (int32_t j = begin; j < end; ++j) {
            const int32_t column = isSteep ? j : i;
            const int32_t row = isSteep ? i : j;
            // Only asked where it would be hidden otherwise, as each look at a surface takes time.
            if (looksAtMiddle && m_Depths.IsFarBehind(column, row, depth.m_Nearest)) {
                looksAtMiddle = false;
                depth.m_MayBeSeenAtMiddle = m_Depths.MayBeSeenAtMiddle(x, y, depth.m_Nearest);
            }
            depth.m_AcrossX = x - static_cast<float>(column);
            depth.m_AcrossY = y - static_cast<float>(row);
            _AddTexel(column, row, depth, static_cast<float>(limited));
        }
    }
}

bool vDrawRaster::_IsInGap(int32_t step, double start, double length) const {
    // Half a subpixel further than the pixel's middle, which may lie between two steps of the pattern.
    constexpr double kAside = 0.5 / kTexel;
    const int32_t samples = m_State->m_Samples;
    // The middle of the whole pixel, so that all its texels get the same answer. With 4 samples,
    // step 6 belongs to texels 4 to 7, and the middle is at 6.
    const double middle = (step - step % samples) * double{kTexel} + samples * kTexel / 2;
    // In texels from the line's start, positive whichever way it runs.
    const double way = (middle - start) / length * std::fabs(length / kTexel) + kAside;
    const auto place = static_cast<uint64_t>(std::max(0.0, m_Primitive->m_Ends[0] + way) / samples);
    // Each of the 16 bits, lowest first, lasts for m_StippleFactor pixels. With pattern 0x00FF and
    // factor 2, pixel 15 takes bit 7 and is drawn, pixel 17 takes bit 8 and is a gap.
    return (m_State->m_StipplePattern >> (place / m_State->m_StippleFactor % 16) & 1) == 0;
}

void vDrawRaster::_SetCurve(const Vertex& a, const Vertex& b) {
    const auto getEnd = [this](const Vertex& vertex, float share) -> vDrawDepths::Curve::End {
        // From the texel's centre: -0.5 at its left or upper edge, 0 in the middle.
        const auto getAcross = [](int32_t place) { return (place & (kTexel - 1)) / double{kTexel} - 0.5; };
        return {vertex.m_X >> vDrawChunk::kSubpixelBits,
                vertex.m_Y >> vDrawChunk::kSubpixelBits,
                getAcross(vertex.m_X),
                getAcross(vertex.m_Y),
                vertex.m_Depth,
                _GetTestTolerance(vertex.m_Depth, share, 0, _GetSlope())};
    };
    m_Depths.SetCurve({{getEnd(a, 0), getEnd(b, 1)}});
}

void vDrawRaster::_DrawPoint() {
    const Vertex& a = m_Chunk->GetVertex(m_Primitive->m_Vertices[0]);
    // With one corner for all three there is no slope, and with steps of 0 the neighbours'
    // coordinates equal the texel's own.
    _SetCorners(a, a, a);
    m_StepRight = m_StepDown = {};
    const auto getWay = [](int32_t texel, int32_t center) {
        return static_cast<float>(center - kTexel / 2 - texel * kTexel) / kTexel;
    };
    const double place = m_CornerDepths[0];
    vDrawDepths::Depth depth = {Limit(static_cast<float>(place), 1), place, place - m_MostRounding, 0, 0, {}};
    // Counted from the centre of texel 0, this is where the point lies on the screen. One look
    // serves all its texels.
    depth.m_MayBeSeenAtMiddle =
        m_Depths.MayBeSeenAtMiddle(getWay(0, a.m_X), getWay(0, a.m_Y), depth.m_Nearest);
    for (int32_t y = m_Texels.m_Top; y < m_Texels.m_Bottom; ++y) {
        depth.m_AcrossY = getWay(y, a.m_Y);
        for (int32_t x = m_Texels.m_Left; x < m_Texels.m_Right; ++x) {
            depth.m_AcrossX = getWay(x, a.m_X);
            _AddTexel(x, y, depth, 0);
        }
    }
}

void vDrawRaster::_FindPointPlaces() {
    const auto [left, top] = m_Primitive->m_Ends;
    const float size =
        m_Chunk->GetVertex(m_Primitive->m_Vertices[0]).m_PointSize * static_cast<float>(m_State->m_Samples);
    // With left at 10 and a size of 4 texels, texel 10 gets 0.125 and texel 13 gets 0.875.
    for (uint32_t i = m_First; i < m_Group.m_Count; ++i) {
        m_Group.m_PointX[i] = (static_cast<float>(m_Group.m_X[i]) + 0.5f - left) / size;
        m_Group.m_PointY[i] = (static_cast<float>(m_Group.m_Y[i]) + 0.5f - top) / size;
    }
}

double vDrawRaster::_GetSlope() const {
    const auto get = [this](const Shares& step) {
        return std::fabs(step.m_Second * m_CornerDepths[1] + step.m_Third * m_CornerDepths[2]);
    };
    // The most that the depth changes when a place moves by up to a texel in both directions.
    return get(m_StepRight) + get(m_StepDown);
}

double vDrawRaster::_GetTestTolerance(double place, float second, float third, double slope) const {
    // Of both. Labels come from elsewhere than the faces that they lie on, and are rounded on their way.
    return 2 * _GetTolerance(place, second, third, slope) +
           (_IsParallel() ? 0 : vSurfaceTexel::GetUnseenWay(place, false));
}

double vDrawRaster::_GetTolerance(double place, float second, float third, double slope) const {
    // Corners are moved to the nearest subpixel in both directions, from places that are rounded, too.
    constexpr double kMove = 0.5 / kTexel;
    constexpr double kRounding = std::numeric_limits<float>::epsilon() / 2;
    const double inverseW = _GetInverseW(second, third);
    // Three parts: corners moved across the slope, the rounding of a float, which shrinks towards
    // 0 and 1, and the mesh's own rounding, brought from its scale of w squared to this texel.
    return slope * kMove + std::min(place, 1 - place) * kRounding + m_Rounding * inverseW * inverseW;
}

void vDrawRaster::Finish() {
    // First, as it may still add texels to m_Sorted, and the group must be empty when it is handed
    // to Write.
    _RunGroup();
    m_Sorted.Write(m_Surfaces, m_Group);
}
