#include <Anvil/vDrawChunk.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <utility>

namespace {

using Float4 = vDrawProgram::Float4;
using Double4 = vDrawProgram::Double4;
using Rectangle = vSoftwareDevice::Rectangle;

constexpr double kSmallestW = 1e-10;

// To the nearest integer of 32 bits, without a call.
int32_t Round(double value) {
    constexpr double kShift = 6755399441055744.0;  // the last bit of its sum with a small number is 1
    return static_cast<int32_t>(std::bit_cast<uint64_t>(value + kShift));
}

bool IsFinite(const Double4& position) {
    constexpr double kLargest = 1e30;
    return std::all_of(position.begin(), position.end(),
                       [](double value) { return std::fabs(value) < kLargest; });
}

// The first texel whose centre isn't before a place in subpixels, or that of the first such pixel, which has
// so many samples side by side.
int32_t GetFirstTexel(int32_t place, int32_t samples = 1) {
    const int32_t texel = (place + samples * vDrawChunk::kTexel / 2 - 1) >> vDrawChunk::kSubpixelBits;
    const int32_t rest = texel % samples;
    return texel - rest - (rest < 0 ? samples : 0);
}

// How far a place is from the centre of its texel.
int32_t GetOffset(int32_t place) {
    return (place & (vDrawChunk::kTexel - 1)) - vDrawChunk::kTexel / 2;
}

// |x| + |y| < half a texel around the centre. On the border a vertex counts as if it lay a trace higher.
bool IsInDiamond(const vDrawChunk::Vertex& vertex) {
    const int32_t y = GetOffset(vertex.m_Y);
    return std::abs(GetOffset(vertex.m_X)) + std::abs(y) < vDrawChunk::kTexel / 2 + (y < 0);
}

// From one vertex to another, on the screen.
struct Way {
    Way(const vDrawChunk::Vertex& from, const vDrawChunk::Vertex& to)
        : m_X(to.m_X - from.m_X), m_Y(to.m_Y - from.m_Y) {}

    bool IsSteep() const { return std::fabs(m_Y) > std::fabs(m_X); }
    double GetLength() const { return std::sqrt(m_X * m_X + m_Y * m_Y); }
    // What a corner lacks, as a share of half the width of its lines: up to 90 degrees it becomes whole, a
    // more pointed one is cut off, and where a line turns back nothing is missing.
    double GetTurn(const Way& next) const {
        const double sum = GetLength() * next.GetLength() + std::fabs(m_X * next.m_X + m_Y * next.m_Y);
        return sum > 0 ? std::fabs(m_X * next.m_Y - m_Y * next.m_X) / sum : 0;
    }

    double m_X;
    double m_Y;
};

}  // namespace

vScreenTiles::vScreenTiles(const Rectangle& bounds) {
    constexpr uint64_t kMostTiles = 1024;
    const auto count = [&](int32_t side) { return ((side - 1) >> m_Shift) + 1; };
    do {
        m_Columns = static_cast<uint32_t>(count(bounds.m_Right));
        m_Rows = static_cast<uint32_t>(count(bounds.m_Bottom));
    } while (uint64_t{m_Columns} * m_Rows > kMostTiles && ++m_Shift < 31);
}

Rectangle vScreenTiles::GetRectangle(uint32_t tile) const {
    const auto left = static_cast<int32_t>(tile % m_Columns << m_Shift);
    const auto top = static_cast<int32_t>(tile / m_Columns << m_Shift);
    return {left, top, left + (1 << m_Shift), top + (1 << m_Shift)};
}

void vDrawChunk::Clear() {
    m_Sections.clear();
    m_SectionPrimitives = 0;
    m_Vertices.clear();
    m_Values.clear();
    m_Primitives.clear();
    ++m_Section;
}

void vDrawChunk::Run(const vScreenTiles& tiles) {
    const Section* last = nullptr;
    for (const Section& section : m_Sections) {
        m_Section += last == nullptr || last->m_State != section.m_State;
        last = &section;
        _RunSection(section);
    }
    _SortIntoTiles(tiles);
}

void vDrawChunk::_RunSection(const Section& section) {
    const vDrawState& state = *section.m_State;
    const vGeometryTopology::Type topology = state.m_Mesh->GetTopology();
    const auto get = [&](uint32_t place) { return _GetVertex(section, place); };
    const auto addLine = [&](uint32_t line, uint32_t first, uint32_t second) {
        const uint32_t a = get(first);
        const uint32_t b = get(second);
        if (state.m_HasWideLines) {
            _AddLine(state, a, b, true, kNone, _FindNeighbours(section, line));
        } else {
            _AddLine(state, a, b, true);
        }
    };
    m_Attributes.fill({0, 0, 0, 1});
    // The pattern goes on along a stroke, as far as one thread draws it.
    m_Stroke = {};
    for (uint32_t i = section.m_First; i < section.m_First + section.m_Count; ++i) {
        switch (topology) {
            case vGeometryTopology::Points:
                _AddPoint(state, get(i));
                break;
            case vGeometryTopology::LineList:
                addLine(i, 2 * i, 2 * i + 1);
                break;
            case vGeometryTopology::LineStrip:
            case vGeometryTopology::LineLoop:
                addLine(i, i, i + 1 < section.m_Run->m_Count ? i + 1 : 0);
                break;
            case vGeometryTopology::TriangleList:
            case vGeometryTopology::TriangleStrip:
            case vGeometryTopology::TriangleFan: {
                const auto [first, second, third] = vDrawMesh::GetCorners(topology, i);
                _AddTriangle(state, get(first), get(second), get(third));
                break;
            }
            default:
                break;
        }
    }
}

uint32_t vDrawChunk::_GetVertex(const Section& section, uint32_t place) {
    const uint32_t number = section.m_State->m_Mesh->GetVertex(*section.m_Run, place);
    if (number == vDrawMesh::kNoVertex) {
        return kNone;
    }
    CachedVertex& cached = m_Cache[number % m_Cache.size()];
    if (cached.m_Section != m_Section || cached.m_Number != number) {
        cached = {m_Section, number, _RunVertex(*section.m_State, number)};
    }
    return cached.m_Vertex;
}

uint32_t vDrawChunk::_RunVertex(const vDrawState& state, uint32_t number) {
    state.m_Mesh->ReadAttributes(number, m_Attributes.data());
    vDrawProgram::VertexOutput output;
    state.m_Draw->m_Program->RunVertex(
        state.m_Draw->m_Constants.get(),
        {m_Attributes.data(), state.m_Mesh->GetHasAttribute(),
         state.m_IsSorted || state.m_Depths.GetRule() != vDrawDepths::Rule::Stored,
         state.m_VaryingCount != 0},
        output);
    if (!IsFinite(output.m_Position)) {
        return kNone;
    }
    const uint32_t vertex = _AddVertex(state, output.m_Position, output.m_PointSize);
    m_Vertices[vertex].m_Rounding = output.m_Rounding;
    float* const values = m_Values.data() + m_Vertices[vertex].m_FirstValue;
    std::copy_n(output.m_Varyings.data(), state.m_VaryingCount, values);
    std::copy_n(output.m_ClipDistances.data(), state.m_ValueCount - state.m_VaryingCount,
                values + state.m_VaryingCount);
    return vertex;
}

uint32_t vDrawChunk::_AddVertex(const vDrawState& state, const Double4& position, float pointSize) {
    Vertex& vertex = m_Vertices.emplace_back();
    vertex.m_Position = position;
    vertex.m_PointSize = pointSize;
    vertex.m_FirstValue = static_cast<uint32_t>(m_Values.size());
    m_Values.resize(m_Values.size() + state.m_ValueCount);
    _Place(state, vertex);
    return static_cast<uint32_t>(m_Vertices.size() - 1);
}

void vDrawChunk::_Place(const vDrawState& state, Vertex& vertex) const {
    const auto& [x, y, z, w] = vertex.m_Position;
    const vDrawViewport& viewport = state.m_Viewport;
    const std::pair<bool, uint32_t> edges[] = {{x < -w, eLeft}, {x > w, eRight}, {y < -w, eBelow},
                                               {y > w, eAbove}, {z < -w, eNear}, {z > w, eFar}};
    vertex.m_Outside = 0;
    for (const auto& [isOutside, bit] : edges) {
        vertex.m_Outside |= isOutside ? bit : 0;
    }
    const bool isPlaced = (vertex.m_Outside & (eNear | eFar)) == 0 && w >= kSmallestW &&
                          std::fabs(x) <= w * viewport.m_Guard[0] && std::fabs(y) <= w * viewport.m_Guard[1];
    if (!isPlaced) {
        vertex.m_Outside |= eUnplaced;
        return;
    }
    const double inverseW = 1 / w;
    vertex.m_InverseW = static_cast<float>(inverseW);
    vertex.m_X = Round((viewport.m_Center[0] + viewport.m_HalfSize[0] * (x * inverseW)) * kTexel);
    vertex.m_Y = Round((viewport.m_Center[1] + viewport.m_HalfSize[1] * (y * inverseW)) * kTexel);
    vertex.m_Depth = viewport.m_DepthCenter + viewport.m_DepthHalfSize * (z * inverseW);
}

inline bool vDrawChunk::_IsHidden(const vDrawState& state, std::span<const uint32_t> vertices,
                                  bool& isCut) const {
    isCut = false;
    // Points and lines reach beyond their vertices: there their texels decide.
    uint32_t outside = vertices.size() > 2 && !state.m_IsWireframe ? eAnywhere : eNear | eFar;
    for (const uint32_t vertex : vertices) {
        outside &= m_Vertices[vertex].m_Outside;
    }
    if (outside != 0) {
        return true;
    }
    for (uint32_t value = state.m_VaryingCount; value < state.m_ValueCount; ++value) {
        const auto cut = std::count_if(vertices.begin(), vertices.end(), [&](uint32_t vertex) {
            return !(GetValues(m_Vertices[vertex])[value] >= 0);
        });
        if (cut == static_cast<ptrdiff_t>(vertices.size())) {
            return true;
        }
        isCut |= cut != 0;
    }
    return false;
}

void vDrawChunk::_AddPoint(const vDrawState& state, uint32_t a) {
    bool isCut = false;
    if (a == kNone || _IsHidden(state, {&a, 1}, isCut) || (m_Vertices[a].m_Outside & eUnplaced) != 0) {
        return;
    }
    constexpr float kLargest = 4096;
    Vertex& vertex = m_Vertices[a];
    const int32_t pixels = Round(vertex.m_PointSize > 1 ? std::min(vertex.m_PointSize, kLargest) : 1);
    vertex.m_PointSize = static_cast<float>(pixels);
    const int32_t size = pixels * state.m_Samples;
    const int32_t left = GetFirstTexel(vertex.m_X - size * kTexel / 2, state.m_Samples);
    const int32_t top = GetFirstTexel(vertex.m_Y - size * kTexel / 2, state.m_Samples);
    Primitive* const point = _AddPrimitive(state, left, top, left + size, top + size);
    if (point != nullptr) {
        point->m_Vertices = {a, a, a};
        point->m_Ends = {static_cast<float>(left), static_cast<float>(top)};
        point->m_Kind = Kind::Point;
        point->m_IsFrontFace = true;
    }
}

// The lines of closed outlines, too, as rectangles are drawn: short strips come as lists. Hosts may repeat
// points, so that lines without length stand in a corner.
vDrawChunk::Neighbours vDrawChunk::_FindNeighbours(const Section& section, uint32_t line) {
    constexpr uint32_t kLongest = 32;
    const vGeometryTopology::Type topology = section.m_State->m_Mesh->GetTopology();
    const bool isList = topology == vGeometryTopology::LineList;
    const uint32_t count = section.m_Run->GetPrimitiveCount(topology);
    const auto getBegin = [&](uint32_t i) { return _GetVertex(section, isList ? 2 * i : i); };
    const auto getEnd = [&](uint32_t i) {
        return _GetVertex(section, isList ? 2 * i + 1 : (i + 1) % section.m_Run->m_Count);
    };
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
            if (begin == kNone || end == kNone || Way(m_Vertices[begin], m_Vertices[end]).GetLength() > 0) {
                return getOtherEnd(neighbour);
            }
            neighbour = getNeighbour(neighbour);
        }
        return kNone;
    };
    return {find(getLast, getBegin), find(getNext, getEnd)};
}

void vDrawChunk::_AddLine(const vDrawState& state, uint32_t a, uint32_t b, bool isFrontFace, uint32_t third,
                          Neighbours neighbours) {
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
    const Vertex& from = m_Vertices[a];
    const Vertex& to = m_Vertices[b];
    const auto [left, right] = std::minmax(from.m_X, to.m_X);
    const auto [top, bottom] = std::minmax(from.m_Y, to.m_Y);
    const bool isSteep = bottom - top > right - left;
    const bool isForwards = isSteep ? to.m_Y > from.m_Y : to.m_X > from.m_X;
    const bool isMixed = _IsMixed(state, to);
    const int32_t square = GetSquare(from, to, state.m_Samples);
    const auto [begin, end] = _GetSteps(from, to, isSteep, isForwards ? 1 : -1, isMixed, square);
    LineArea area = {isForwards ? begin : end + 1,
                     isForwards ? end : begin + 1,
                     (state.m_LineWidth + 1) * kTexel / 2,
                     {m_Stroke.m_Length, 0}};
    const bool isWide = state.m_HasWideLines && !isMixed && (left != right || top != bottom);
    if (isWide) {
        _Widen(from, to, neighbours, state.m_LineWidth, square, isSteep, area);
    }
    if (square > 1) {
        // Outwards: the next line may have none, and go on in the middle of one.
        area.m_FirstStep = std::max(area.m_FirstStep, 0) / square * square;
        area.m_EndStep = (std::max(area.m_EndStep, 0) + square - 1) / square * square;
        area.m_Reach += (square - 1) * kTexel;
    }
    const auto& [firstStep, endStep, reach, ends] = area;
    Primitive* const line = isSteep ? _AddPrimitive(state, GetFirstTexel(left - reach), firstStep,
                                                    GetFirstTexel(right + reach) + 1, endStep)
                                    : _AddPrimitive(state, firstStep, GetFirstTexel(top - reach), endStep,
                                                    GetFirstTexel(bottom + reach) + 1);
    if (line != nullptr) {
        line->m_Vertices = {a, b, third != kNone ? third : b};
        line->m_Ends = ends;
        line->m_Kind = isWide ? Kind::WideLine : Kind::Line;
        line->m_IsFrontFace = isFrontFace;
        line->m_IsCut = isCut;
    }
    m_Stroke.m_Length += static_cast<float>(std::max(right - left, bottom - top)) / kTexel;
}

// Both ends get a right angle, further out by what the corner with the next line lacks. Curves hardly turn
// from line to line: there a line ends with its last step, and the next one goes on.
void vDrawChunk::_Widen(const Vertex& from, const Vertex& to, const Neighbours& neighbours, int32_t width,
                        int32_t square, bool isSteep, LineArea& area) const {
    constexpr double kLeastCorner = 0.5;  // in texels
    const std::array corners = {&from, &to};
    const double halfWidth = width / 2.0;
    const Way line(from, to);
    const double longer = std::fabs(isSteep ? line.m_Y : line.m_X);
    const double shorter = std::fabs(isSteep ? line.m_X : line.m_Y);
    const double length = line.GetLength();
    double largest = 0;
    for (size_t i = 0; i < corners.size(); ++i) {
        const auto getPlace = [&](size_t end) {
            return static_cast<double>(isSteep ? corners[end]->m_Y : corners[end]->m_X) / kTexel;
        };
        const bool isFirst = getPlace(i) < getPlace(1 - i);
        const int32_t outwards = isFirst ? -1 : 1;
        int32_t& step = isFirst ? area.m_FirstStep : area.m_EndStep;
        // Lists may have the lines of a curve in any order: this closes it.
        double missing = halfWidth / 16;
        const bool isMet = neighbours[i] != kNone && (m_Vertices[neighbours[i]].m_Outside & eUnplaced) == 0;
        if (isMet) {
            const Way next(*corners[i], m_Vertices[neighbours[i]]);
            missing = halfWidth * line.GetTurn(next);
            if (missing < kLeastCorner && next.IsSteep() == isSteep) {
                area.m_Ends[i] = static_cast<float>(outwards) * std::numeric_limits<float>::infinity();
                continue;
            }
        } else if (shorter == 0) {
            area.m_Ends[i] = static_cast<float>(step);
            continue;
        }
        const double place = getPlace(i) + outwards * missing * longer / length;
        area.m_Ends[i] = static_cast<float>(place);
        // At a corner it ends where the squares of the next line do.
        const int32_t size = missing > halfWidth / 2 ? square : 1;
        const double last = place + outwards * halfWidth * shorter / length;
        step = static_cast<int32_t>(std::floor(last / size + 0.5)) * size;
        largest = std::max(largest, missing);
    }
    area.m_Reach = (GetWidthOfStep(from, to, width) + 1) * kTexel / 2 + Round(largest * kTexel);
}

// The first step of a line along its longer direction, and the one after its last. It draws the texels whose
// diamonds it leaves, so that there is no hole where the next line goes on.
std::pair<int32_t, int32_t> vDrawChunk::_GetSteps(const Vertex& from, const Vertex& to, bool isSteep,
                                                  int32_t way, bool isMixed, int32_t square) {
    if (isMixed && square > 1) {
        // In whole pixels: those that it has in common with the next line are left out.
        std::array ends = {from, to};
        for (Vertex& vertex : ends) {
            vertex.m_X /= square;
            vertex.m_Y /= square;
        }
        const auto [begin, end] = _GetSteps(ends[0], ends[1], isSteep, way, true, 1);
        const int32_t last = way < 0 ? square - 1 : 0;
        return {begin * square + last, end * square + last};
    }
    const auto getStep = [&](const Vertex& vertex) {
        const int32_t place = isSteep ? vertex.m_Y : vertex.m_X;
        return (place >> kSubpixelBits) + (IsInDiamond(vertex) ? 0 : (GetOffset(place) >= 0) - (way < 0));
    };
    int32_t begin = getStep(from);
    int32_t end = getStep(to);
    if (!isMixed && IsInDiamond(to)) {
        // Edges come in any order and direction: where one ends, others may end, too, and none go on. So it
        // also draws the texel whose centre it passes last.
        const bool isPast = GetOffset(to.m_X) * int64_t{to.m_X - from.m_X} > 0 ||
                            GetOffset(to.m_Y) * int64_t{to.m_Y - from.m_Y} > 0;
        end += isPast ? way : 0;
    }
    if (isMixed && begin != end) {
        _LeaveOutCommonTexels(from, to, isSteep, begin, end);
    }
    return {begin, end};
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
    if (state.m_Place != vDrawProgram::kNone) {
        for (uint32_t i = 0; i < 2; ++i) {
            texel.m_PlacesRight[i][0] = texel.m_PlacesNext[i][0] = values[state.m_Place + i];
        }
    }
    state.m_Draw->m_Program->RunTexels(state.m_Draw->m_Constants.get(), texel);
    return blend.m_DstColor != vBlendFactor::InverseSourceAlpha || texel.m_IsDrawn[0] == 0 ||
           !(texel.m_Colors[0][3][0] >= 1);
}

// Lines that meet beside a diamond may both leave it: a dot, were it blended twice.
void vDrawChunk::_LeaveOutCommonTexels(const Vertex& from, const Vertex& to, bool isSteep, int32_t& begin,
                                       int32_t& end) {
    const int32_t way = begin < end ? 1 : -1;
    const auto getTexel = [&](int32_t step) {
        const auto side = static_cast<int32_t>(std::floor(GetLineSide(from, to, isSteep, step)));
        return isSteep ? std::pair(side, step) : std::pair(step, side);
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

void vDrawChunk::_AddTriangle(const vDrawState& state, uint32_t a, uint32_t b, uint32_t c) {
    bool isCut = false;
    if (a == kNone || b == kNone || c == kNone || _IsHidden(state, std::array{a, b, c}, isCut)) {
        return;
    }
    if (state.m_IsWireframe) {
        _AddWireframe(state, {a, b, c});
        return;
    }
    if (((m_Vertices[a].m_Outside | m_Vertices[b].m_Outside | m_Vertices[c].m_Outside) & eUnplaced) == 0) {
        _AddPlacedTriangle(state, a, b, c, isCut);
        return;
    }
    m_Polygon.assign({a, b, c});
    _Clip(state, m_Polygon);
    for (size_t i = 2; i < m_Polygon.size(); ++i) {
        _AddPlacedTriangle(state, m_Polygon[0], m_Polygon[i - 1], m_Polygon[i], isCut);
    }
}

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
                 vertices[(i + 2) % vertices.size()]);
    }
}

void vDrawChunk::_AddPlacedTriangle(const vDrawState& state, uint32_t first, uint32_t second, uint32_t third,
                                    bool isCut) {
    const Vertex& a = m_Vertices[first];
    const Vertex& b = m_Vertices[second];
    const Vertex& c = m_Vertices[third];
    const int64_t area = int64_t{b.m_X - a.m_X} * (c.m_Y - a.m_Y) - int64_t{c.m_X - a.m_X} * (b.m_Y - a.m_Y);
    const bool isFrontFace = (area > 0) == state.m_IsFrontCounterClockwise;
    if (area == 0 || (isFrontFace ? state.m_IsFrontCulled : state.m_IsBackCulled)) {
        return;
    }
    Primitive* const triangle = _AddPrimitive(state, GetFirstTexel(std::min({a.m_X, b.m_X, c.m_X})),
                                              GetFirstTexel(std::min({a.m_Y, b.m_Y, c.m_Y})),
                                              GetFirstTexel(std::max({a.m_X, b.m_X, c.m_X}) + 1),
                                              GetFirstTexel(std::max({a.m_Y, b.m_Y, c.m_Y}) + 1));
    if (triangle != nullptr) {
        triangle->m_Vertices = {first, area > 0 ? second : third, area > 0 ? third : second};
        triangle->m_Kind = Kind::Triangle;
        triangle->m_IsFrontFace = isFrontFace;
        triangle->m_IsCut = isCut;
    }
}

vDrawChunk::Primitive* vDrawChunk::_AddPrimitive(const vDrawState& state, int32_t left, int32_t top,
                                                 int32_t right, int32_t bottom) {
    const Rectangle& bounds = state.m_Bounds;
    left = std::max(left, bounds.m_Left);
    top = std::max(top, bounds.m_Top);
    right = std::min(right, bounds.m_Right);
    bottom = std::min(bottom, bounds.m_Bottom);
    if (left >= right || top >= bottom) {
        return nullptr;
    }
    Primitive& primitive = m_Primitives.emplace_back();
    primitive.m_State = &state;
    primitive.m_Texels = {left, top, right, bottom};
    return &primitive;
}

void vDrawChunk::_Clip(const vDrawState& state, std::vector<uint32_t>& polygon) {
    const double guardX = state.m_Viewport.m_Guard[0];
    const double guardY = state.m_Viewport.m_Guard[1];
    // How far inside a position is, by its x, y, z, w and 1.
    const double edges[][5] = {
        {0, 0, 0, 1, -2 * kSmallestW}, {0, 0, 1, 1, 0},      {0, 0, -1, 1, 0},      {1, 0, 0, guardX, 0},
        {-1, 0, 0, guardX, 0},         {0, 1, 0, guardY, 0}, {0, -1, 0, guardY, 0},
    };
    const bool isClosed = polygon.size() > 2;
    for (const auto& edge : edges) {
        const auto measure = [&](uint32_t vertex) {
            const Double4& p = m_Vertices[vertex].m_Position;
            return edge[0] * p[0] + edge[1] * p[1] + edge[2] * p[2] + edge[3] * p[3] + edge[4];
        };
        m_ClippedPolygon.clear();
        for (size_t i = 0; i < polygon.size(); ++i) {
            const uint32_t current = polygon[i];
            const uint32_t next = polygon[(i + 1) % polygon.size()];
            const double inside = measure(current);
            const double nextInside = measure(next);
            if (inside >= 0) {
                m_ClippedPolygon.push_back(current);
            }
            const bool isLast = i + 1 == polygon.size();
            if ((inside >= 0) != (nextInside >= 0) && (isClosed || !isLast)) {
                // Always from the inner end, so that triangles on both sides of an edge get the same place.
                m_ClippedPolygon.push_back(
                    inside >= 0 ? _Mix(state, current, next, inside / (inside - nextInside))
                                : _Mix(state, next, current, nextInside / (nextInside - inside)));
            }
        }
        polygon.swap(m_ClippedPolygon);
    }
    // Rounding may leave a vertex just outside.
    for (const uint32_t number : polygon) {
        Vertex& vertex = m_Vertices[number];
        if ((vertex.m_Outside & eUnplaced) != 0) {
            auto& [x, y, z, w] = vertex.m_Position;
            w = std::max(w, 2 * kSmallestW);
            z = std::clamp(z, -w, w);
            const double limitX = w * state.m_Viewport.m_Guard[0];
            const double limitY = w * state.m_Viewport.m_Guard[1];
            x = std::clamp(x, -limitX, limitX);
            y = std::clamp(y, -limitY, limitY);
            _Place(state, vertex);
        }
    }
}

uint32_t vDrawChunk::_Mix(const vDrawState& state, uint32_t from, uint32_t to, double weight) {
    const auto mix = [weight](double a, double b) { return a + (b - a) * weight; };
    Double4 position;
    for (size_t i = 0; i < position.size(); ++i) {
        position[i] = mix(m_Vertices[from].m_Position[i], m_Vertices[to].m_Position[i]);
    }
    const uint32_t vertex = _AddVertex(state, position, 1);
    m_Vertices[vertex].m_Rounding = std::max(m_Vertices[from].m_Rounding, m_Vertices[to].m_Rounding);
    float* const values = m_Values.data() + m_Vertices[vertex].m_FirstValue;
    for (uint32_t i = 0; i < state.m_ValueCount; ++i) {
        values[i] = static_cast<float>(mix(GetValues(m_Vertices[from])[i], GetValues(m_Vertices[to])[i]));
    }
    return vertex;
}

void vDrawChunk::_SortIntoTiles(const vScreenTiles& tiles) {
    const auto getTiles = [&](const Rectangle& texels) {
        return Rectangle{texels.m_Left >> tiles.m_Shift, texels.m_Top >> tiles.m_Shift,
                         ((texels.m_Right - 1) >> tiles.m_Shift) + 1,
                         ((texels.m_Bottom - 1) >> tiles.m_Shift) + 1};
    };
    if (m_Primitives.empty()) {
        m_Tiles = {};
        return;
    }
    Rectangle texels = m_Primitives.front().m_Texels;
    for (const Primitive& primitive : m_Primitives) {
        texels = texels.Join(primitive.m_Texels);
    }
    m_Tiles = getTiles(texels);
    const int32_t columns = m_Tiles.m_Right - m_Tiles.m_Left;
    const auto visit = [&](const auto& touch) {
        for (uint32_t i = 0; i < m_Primitives.size(); ++i) {
            const Rectangle touched = getTiles(m_Primitives[i].m_Texels);
            for (int32_t row = touched.m_Top; row < touched.m_Bottom; ++row) {
                for (int32_t column = touched.m_Left; column < touched.m_Right; ++column) {
                    touch(static_cast<size_t>((row - m_Tiles.m_Top) * columns + column - m_Tiles.m_Left), i);
                }
            }
        }
    };
    // Counted first; then each tile's start moves to its end while its part fills, which is where the next
    // tile's part begins.
    m_TileStarts.assign(static_cast<size_t>(columns * (m_Tiles.m_Bottom - m_Tiles.m_Top)) + 1, 0);
    visit([&](size_t tile, uint32_t) { ++m_TileStarts[tile + 1]; });
    for (size_t i = 1; i < m_TileStarts.size(); ++i) {
        m_TileStarts[i] += m_TileStarts[i - 1];
    }
    m_TilePrimitives.resize(m_TileStarts.back());
    visit([&](size_t tile, uint32_t i) { m_TilePrimitives[m_TileStarts[tile]++] = i; });
}

int64_t vDrawChunk::CountTexels() const {
    int64_t count = 0;
    for (const Primitive& primitive : m_Primitives) {
        if (primitive.m_Kind != Kind::Line && primitive.m_Kind != Kind::WideLine) {
            const Rectangle& texels = primitive.m_Texels;
            count += int64_t{texels.m_Right - texels.m_Left} * (texels.m_Bottom - texels.m_Top);
        }
    }
    return count;
}

std::span<const uint32_t> vDrawChunk::GetPrimitives(uint32_t column, uint32_t row) const {
    const int32_t x = static_cast<int32_t>(column) - m_Tiles.m_Left;
    const int32_t y = static_cast<int32_t>(row) - m_Tiles.m_Top;
    const int32_t columns = m_Tiles.m_Right - m_Tiles.m_Left;
    if (x < 0 || y < 0 || x >= columns || y >= m_Tiles.m_Bottom - m_Tiles.m_Top) {
        return {};
    }
    const auto tile = static_cast<size_t>(y * columns + x);
    const uint32_t first = tile > 0 ? m_TileStarts[tile - 1] : 0;
    return {m_TilePrimitives.data() + first, m_TileStarts[tile] - first};
}
