#include <Anvil/vDrawChunk.h>
#include <Anvil/vDrawLine.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <tuple>
#include <utility>

namespace {

// How far a place is from the centre of its texel.
int32_t GetOffset(int32_t place) {
    return (place & (vDrawChunk::kTexel - 1)) - vDrawChunk::kTexel / 2;
}

// |x| + |y| < half a texel around the centre. On the border a vertex counts as if it lay a trace higher.
bool IsInDiamond(const vDrawChunk::Vertex& vertex) {
    const int32_t y = GetOffset(vertex.m_Y);
    return std::abs(GetOffset(vertex.m_X)) + std::abs(y) < vDrawChunk::kTexel / 2 + (y < 0);
}

// The first step of a line along its longer direction, and the one after its last. It draws the texels whose
// diamonds it leaves, so that there is no hole where the next line goes on.
std::pair<int32_t, int32_t> GetSteps(const vDrawChunk::Vertex& from, const vDrawChunk::Vertex& to,
                                     const vDrawLine& line) {
    const bool isBackwards = !line.IsForwards();
    const auto getStep = [&](const vDrawChunk::Vertex& vertex) {
        const int32_t place = line.GetAlong(vertex);
        return (place >> vDrawChunk::kSubpixelBits) +
               (IsInDiamond(vertex) ? 0 : (GetOffset(place) >= 0) - isBackwards);
    };
    return {getStep(from), getStep(to)};
}

// The same for edges, which come in any order and direction: where one ends, others may end, too, and none go
// on. So it also draws the texel whose centre it passes last.
std::pair<int32_t, int32_t> GetStepsToEnd(const vDrawChunk::Vertex& from, const vDrawChunk::Vertex& to,
                                          const vDrawLine& line) {
    auto [begin, end] = GetSteps(from, to, line);
    if (IsInDiamond(to) && (GetOffset(to.m_X) * line.m_X > 0 || GetOffset(to.m_Y) * line.m_Y > 0)) {
        end += line.IsForwards() ? 1 : -1;
    }
    return {begin, end};
}

}  // namespace

// The edges are clipped one by one, so that no edge shows where the triangle is cut off.
void vDrawChunk::_AddWireframe(const vDrawState& state, const std::array<uint32_t, 3>& vertices) {
    const auto& [x0, y0, z0, w0] = m_Vertices[vertices[0]].m_Position;
    const auto& [x1, y1, z1, w1] = m_Vertices[vertices[1]].m_Position;
    const auto& [x2, y2, z2, w2] = m_Vertices[vertices[2]].m_Position;
    const double area = x0 * (y1 * w2 - y2 * w1) - y0 * (x1 * w2 - x2 * w1) + w0 * (x1 * y2 - x2 * y1);
    const bool isFrontFace = (area > 0) == state.m_IsFrontCounterClockwise;
    if (isFrontFace ? state.m_IsFrontCulled : state.m_IsBackCulled) {
        return;
    }
    for (size_t i = 0; i < vertices.size(); ++i) {
        m_Stroke.m_Length = 0;
        _AddLine(state, vertices[i], vertices[(i + 1) % vertices.size()], isFrontFace,
                 vertices[(i + 2) % vertices.size()], nullptr);
    }
}

// The lines of closed outlines, too, as rectangles are drawn: short strips come as lists. Hosts may repeat
// points, so that lines without length stand in a corner.
vDrawChunk::Neighbours vDrawChunk::_FindNeighbours(const Section& section, uint32_t line) {
    constexpr uint32_t kLongest = 32;
    const vGeometryTopology::Type topology = section.m_State->m_Mesh->GetTopology();
    const bool isList = topology == vGeometryTopology::LineList;
    const uint32_t count = section.m_Run->GetPrimitiveCount(topology);
    const auto getBegin = [&](uint32_t i) { return _GetCorners(section, i)[0]; };
    const auto getEnd = [&](uint32_t i) { return _GetCorners(section, i)[1]; };
    const auto meet = [&](uint32_t i, uint32_t next) {
        const uint32_t end = getEnd(i);
        return end != kNone && _IsSamePlace(end, getBegin(next));
    };
    const auto getLast = [&](uint32_t i) {
        if (i > 0 && meet(i - 1, i)) {
            return i - 1;
        }
        uint32_t last = isList ? i : count - 1;
        while (isList && last + 1 < count && last < i + kLongest && meet(last, last + 1)) {
            ++last;
        }
        return last != i && meet(last, i) ? last : kNone;
    };
    const auto getNext = [&](uint32_t i) {
        if (i + 1 < count && meet(i, i + 1)) {
            return i + 1;
        }
        uint32_t next = isList ? i : 0;
        while (isList && next > 0 && next + kLongest > i && meet(next - 1, next)) {
            --next;
        }
        return next != i && meet(i, next) ? next : kNone;
    };
    const auto find = [&](const auto& getNeighbour, const auto& getOtherEnd) {
        uint32_t neighbour = getNeighbour(line);
        for (uint32_t i = 0; i < kLongest && neighbour != kNone; ++i) {
            const uint32_t begin = getBegin(neighbour);
            const uint32_t end = getEnd(neighbour);
            if (begin == kNone || end == kNone ||
                vDrawLine(m_Vertices[begin], m_Vertices[end]).GetLength() > 0) {
                return getOtherEnd(neighbour);
            }
            neighbour = getNeighbour(neighbour);
        }
        return kNone;
    };
    return {find(getLast, getBegin), find(getNext, getEnd)};
}

// The line that goes on at an end of another, and where it leads. Lists may have edges in any order and
// direction, but mostly those that meet are near each other. isForwards: where it is looked for first
std::pair<uint32_t, uint32_t> vDrawChunk::_FindNext(const Section& section, uint32_t line, uint32_t end,
                                                    bool isForwards) {
    constexpr uint32_t kFarthest = 4;
    const uint32_t count = section.m_Run->GetPrimitiveCount(section.m_State->m_Mesh->GetTopology());
    for (uint32_t way = 1; way <= kFarthest && way < count; ++way) {
        for (const bool isAfter : {isForwards, !isForwards}) {
            uint32_t next = line + (isAfter ? way : count - way);
            next -= next < count ? 0 : count;
            const auto [a, b, last] = _GetCorners(section, next);
            if (a != kNone && b != kNone && _IsSamePlace(a, end) != _IsSamePlace(b, end)) {
                return {next, _IsSamePlace(a, end) ? b : a};
            }
        }
    }
    return {kNone, kNone};
}

// Level and upright lines are, as they would be grey and wider otherwise. Short ones aren't, nor are those in
// a curve, which would get notches. Lines that go straight on count as one, like those of a circle seen from
// its side.
bool vDrawChunk::_IsInSquares(const vDrawState& state, const vDrawLine& line, uint32_t a, uint32_t b,
                              const LineOfRun* place) {
    constexpr int32_t kShortest = 4;  // in pixels
    constexpr int32_t kLongestInCurve = 16;
    constexpr uint32_t kMostBeyond = 64;  // parts in other chunks, whose vertices run here once more
    const int32_t pixel = state.m_Samples * kTexel;
    const int32_t across = line.GetAcross(m_Vertices[a]);
    auto [first, last] = std::minmax({line.GetAlong(m_Vertices[a]), line.GetAlong(m_Vertices[b])});
    if (place == nullptr || first == last || last - first > kLongestInCurve * pixel) {
        return last - first >= kShortest * pixel;
    }
    const Section& section = *place->m_Section;
    auto& areInSquares = m_Scratch->m_AreInSquares;
    if (const std::optional<bool> known = areInSquares[place->m_Number - section.m_First]) {
        return *known;
    }
    std::vector<uint32_t>& parts = m_Scratch->m_Parts;
    parts.assign({place->m_Number - section.m_First});
    int halfBends = 0;  // one alone where the end is too far away to be seen
    for (const bool isForwards : {false, true}) {
        uint32_t number = place->m_Number;
        uint32_t end = isForwards ? b : a;
        auto length = static_cast<int32_t>(line.GetLonger());  // of the last part on this side
        for (uint32_t beyond = 0;; beyond += number - section.m_First >= section.m_Count) {
            if (beyond == kMostBeyond) {
                ++halfBends;
                break;
            }
            std::tie(number, end) = _FindNext(section, number, end, isForwards);
            if (number == kNone || (m_Vertices[end].m_Outside & eUnplaced) != 0) {
                break;
            }
            const int32_t along = line.GetAlong(m_Vertices[end]);
            const int32_t onwards = std::max(first - along, along - last);
            const int32_t aside = std::abs(line.GetAcross(m_Vertices[end]) - across);
            if (aside > 1 || onwards <= 0) {
                // Curves bend a little, into lines about as long.
                halfBends += 2 * aside < onwards && 2 * onwards > length ? 2 : 0;
                break;
            }
            length = onwards;
            first = std::min(first, along);
            last = std::max(last, along);
            const uint32_t part = number - section.m_First;
            if (part < section.m_Count &&
                line.GetAcross(m_Vertices[m_Scratch->m_Corners[part][0]]) == across) {
                parts.push_back(part);
            }
        }
    }
    const bool isInSquares = halfBends <= 2 && last - first >= kShortest * pixel;
    for (const uint32_t part : parts) {
        areInSquares[part] = isInSquares;
    }
    return isInSquares;
}

void vDrawChunk::_AddLine(const vDrawState& state, uint32_t a, uint32_t b, bool isFrontFace, uint32_t third,
                          const LineOfRun* place) {
    bool isCut = false;
    if (a == kNone || b == kNone) {
        return;
    }
    if (!_IsSamePlace(a, m_Stroke.m_End)) {
        m_Stroke = {};
    }
    m_Stroke.m_End = b;
    if (_IsHidden(state, std::array{a, b}, isCut)) {
        return;
    }
    Neighbours neighbours = {kNone, kNone};
    if (state.m_HasWideLines && place != nullptr) {
        neighbours = _FindNeighbours(*place->m_Section, place->m_Number);
    }
    if (((m_Vertices[a].m_Outside | m_Vertices[b].m_Outside) & eUnplaced) != 0) {
        m_Polygon.assign({a, b});
        _Clip(state, m_Polygon);
        if (m_Polygon.size() != 2) {
            return;
        }
        neighbours = {m_Polygon[0] == a ? neighbours[0] : kNone, m_Polygon[1] == b ? neighbours[1] : kNone};
        a = m_Polygon[0];
        b = m_Polygon[1];
    }
    const vDrawLine line(m_Vertices[a], m_Vertices[b]);
    const bool isInSquares =
        state.m_LineSquare > 1 && line.IsStraight() && _IsInSquares(state, line, a, b, place);
    const Vertex& from = m_Vertices[a];
    const Vertex& to = m_Vertices[b];
    const auto [left, right] = std::minmax(from.m_X, to.m_X);
    const auto [top, bottom] = std::minmax(from.m_Y, to.m_Y);
    const bool isForwards = line.IsForwards();
    const bool isMixed = _IsMixed(state, to);
    const int32_t square = isInSquares ? state.m_LineSquare : 1;
    const auto [begin, end] =
        isMixed ? _GoOnWithStroke(from, to, line, square) : GetStepsToEnd(from, to, line);
    LineArea area = {isForwards ? begin : end + 1,
                     isForwards ? end : begin + 1,
                     (state.m_LineWidth + 1) * kTexel / 2,
                     {m_Stroke.m_Length, 0}};
    const bool isWide = state.m_HasWideLines && !isMixed && (left != right || top != bottom);
    if (isWide) {
        _Widen(from, to, line, neighbours, state.m_LineWidth, square, area);
    }
    if (isInSquares && area.m_FirstStep < area.m_EndStep) {
        // Outwards: the next line may have none, and go on in the middle of one.
        area.m_FirstStep = std::max(area.m_FirstStep, 0) / square * square;
        area.m_EndStep = (std::max(area.m_EndStep, 0) + square - 1) / square * square;
        area.m_Reach += (square - 1) * kTexel;
    }
    const auto& [firstStep, endStep, reach, ends] = area;
    Primitive* const primitive = line.m_IsSteep
                                     ? _AddPrimitive(state, _GetFirstTexel(left - reach), firstStep,
                                                     _GetFirstTexel(right + reach) + 1, endStep)
                                     : _AddPrimitive(state, firstStep, _GetFirstTexel(top - reach), endStep,
                                                     _GetFirstTexel(bottom + reach) + 1);
    if (primitive != nullptr) {
        primitive->m_Vertices = {a, b, third != kNone ? third : b};
        primitive->m_Ends = ends;
        primitive->m_Kind = isWide ? Kind::WideLine : Kind::Line;
        primitive->m_IsInSquares = isInSquares;
        primitive->m_IsFrontFace = isFrontFace;
        primitive->m_IsCut = isCut;
    }
    m_Stroke.m_Length += static_cast<float>(std::max(right - left, bottom - top)) / kTexel;
}

// Both ends get a right angle, further out by what the corner with the next line lacks. Curves hardly turn
// from line to line: there a line ends with its last step, and the next one goes on.
void vDrawChunk::_Widen(const Vertex& from, const Vertex& to, const vDrawLine& line,
                        const Neighbours& neighbours, int32_t width, int32_t square, LineArea& area) const {
    constexpr double kLeastCorner = 0.5;  // in texels
    const std::array corners = {&from, &to};
    const double halfWidth = width / 2.0;
    const double shorter = line.GetShorter();
    const double length = line.GetLength();
    double largest = 0;
    for (size_t i = 0; i < corners.size(); ++i) {
        const auto getPlace = [&](size_t end) {
            return static_cast<double>(line.m_IsSteep ? corners[end]->m_Y : corners[end]->m_X) / kTexel;
        };
        const bool isFirst = getPlace(i) < getPlace(1 - i);
        const int32_t outwards = isFirst ? -1 : 1;
        int32_t& step = isFirst ? area.m_FirstStep : area.m_EndStep;
        // Lists may have the lines of a curve in any order: this closes it.
        double missing = halfWidth / 16;
        const bool isMet = neighbours[i] != kNone && (m_Vertices[neighbours[i]].m_Outside & eUnplaced) == 0;
        if (isMet) {
            const vDrawLine next(*corners[i], m_Vertices[neighbours[i]]);
            missing = halfWidth * line.GetTurn(next);
            if (missing < kLeastCorner && next.m_IsSteep == line.m_IsSteep) {
                area.m_Ends[i] = static_cast<float>(outwards) * std::numeric_limits<float>::infinity();
                continue;
            }
        } else if (shorter == 0) {
            area.m_Ends[i] = static_cast<float>(step);
            continue;
        }
        const double place = getPlace(i) + outwards * missing * line.GetLonger() / length;
        area.m_Ends[i] = static_cast<float>(place);
        // At a corner it ends where the squares of the next line do.
        const int32_t size = missing > halfWidth / 2 ? square : 1;
        const double last = place + outwards * halfWidth * shorter / length;
        step = static_cast<int32_t>(std::floor(last / size + 0.5)) * size;
        largest = std::max(largest, missing);
    }
    area.m_Reach =
        (line.GetWidthOfStep(width) + 1) * kTexel / 2 + static_cast<int32_t>(std::lrint(largest * kTexel));
}

// Whether a texel that is drawn twice differs from one that is drawn once.
bool vDrawChunk::_IsMixed(const vDrawState& state, const Vertex& vertex) const {
    const vBlendState::Target& blend = state.m_Draw->m_Blend.m_Targets[0];
    if (blend.m_Logic != 0 || blend.m_Blend == 0) {
        return blend.m_Logic != 0;
    }
    // An opaque colour replaces what was there. Only the program knows the colour.
    vDrawProgram::Face face = {{&vertex.m_Position, &vertex.m_Position, &vertex.m_Position}, true, {}};
    vDrawProgram::Texels texel;
    texel.m_Count = 1;
    texel.m_VaryingCount = state.m_VaryingCount;
    texel.m_X[0] = texel.m_Y[0] = 0;
    texel.m_PointX[0] = texel.m_PointY[0] = 0;
    texel.m_Places[0] = 0;
    texel.m_Depths[0] = 0;
    texel.m_Faces[0] = &face;
    texel.m_IsDrawn[0] = 1;
    const float* const values = GetValues(vertex);
    for (uint32_t i = 0; i < state.m_VaryingCount; ++i) {
        texel.m_Varyings[i][0] = values[i];
    }
    for (uint32_t i = 0; i < state.m_CoordinateCount; ++i) {
        texel.m_CoordinatesRight[i][0] = texel.m_CoordinatesNext[i][0] = values[state.m_Coordinates + i];
    }
    state.m_Draw->m_Program->RunTexels(state.m_Draw->m_Constants.get(), texel);
    return blend.m_DstColor != vBlendFactor::InverseSourceAlpha || texel.m_IsDrawn[0] == 0 ||
           !(texel.m_Colors[0][3][0] >= 1);
}

// The steps of a line that is mixed with what was drawn. It joins the stroke, and leaves out the texels that
// it has in common with that. square: the side of those that are drawn as one
std::pair<int32_t, int32_t> vDrawChunk::_GoOnWithStroke(const Vertex& from, const Vertex& to,
                                                        const vDrawLine& line, int32_t square) {
    std::array ends = {from, to};
    for (Vertex& vertex : ends) {
        vertex.m_X /= square;
        vertex.m_Y /= square;
    }
    const vDrawLine inSquares(ends[0], ends[1]);
    auto [begin, end] = GetSteps(ends[0], ends[1], inSquares);
    if (begin != end) {
        _LeaveOutCommonTexels(inSquares, begin, end);
    }
    const int32_t last = line.IsForwards() ? 0 : square - 1;
    return {begin * square + last, end * square + last};
}

// Lines that meet beside a diamond may both leave it: a dot, were it blended twice.
void vDrawChunk::_LeaveOutCommonTexels(const vDrawLine& line, int32_t& begin, int32_t& end) {
    const int32_t way = begin < end ? 1 : -1;
    const auto getTexel = [&](int32_t step) {
        const auto side = static_cast<int32_t>(std::floor(line.GetSide(step)));
        return line.m_IsSteep ? std::pair(side, step) : std::pair(step, side);
    };
    const auto first = getTexel(begin);
    const auto last = getTexel(end - way);
    if (!m_Stroke.m_FirstTexel) {
        m_Stroke.m_FirstTexel = first;
    } else if (last == m_Stroke.m_FirstTexel) {
        end -= way;
    }
    if (begin != end && first == m_Stroke.m_LastTexel) {
        begin += way;
    }
    m_Stroke.m_LastTexel = last;
}
