/*
 * Turns sections of draws into screen primitives, listed by tile. Run takes the sections in order:
 * _FindCorners runs the vertices that aren't cached yet, _Place brings them to the screen, and the
 * _Add methods drop, clip or cull what they form. _SortIntoTiles then builds the lists that
 * GetPrimitives reads, so that one is of use only after Run. Vertices, values and primitives refer
 * to each other by index, because their vectors move while they grow.
 */
#include <Anvil/vDrawChunk.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace {

using Float4 = vDrawProgram::Float4;
using Double4 = vDrawProgram::Double4;
using Rectangle = vSoftwareDevice::Rectangle;

// The least w that _Place divides by, which keeps 1 / w at or below 1e10.
constexpr double kSmallestW = 1e-10;

// To the nearest integer of 32 bits, without a call.
int32_t Round(double value) {
    // This is 1.5 * 2^52, where doubles are whole numbers, so the addition itself rounds, with
    // halves going to the even neighbour. The low 32 bits of the sum are the result in two's
    // complement: -3 gives 0xFFFFFFFD.
    constexpr double kShift = 6755399441055744.0;  // the last bit of its sum with a small number is 1
    return static_cast<int32_t>(std::bit_cast<uint64_t>(value + kShift));
}

// NaN fails the comparison as well, so it counts as not finite, like infinity and anything from
// 1e30 on.
bool IsFinite(const Double4& position) {
    constexpr double kLargest = 1e30;
    return std::all_of(position.begin(), position.end(),
                       [](double value) { return std::fabs(value) < kLargest; });
}

}  // namespace

// Doubles the side of the tiles until there are at most 1024. With a shift of 6, bounds of 4096 x
// 4096 would need 64 x 64 tiles; a shift of 7 gives 32 x 32, which is enough. The count rounds up:
// at a shift of 6, a side of 64 takes one tile and 65 takes two.
vScreenTiles::vScreenTiles(const Rectangle& bounds) {
    constexpr uint64_t kMostTiles = 1024;
    const auto count = [&](int32_t side) { return ((side - 1) >> m_Shift) + 1; };
    do {
        m_Columns = static_cast<uint32_t>(count(bounds.m_Right));
        m_Rows = static_cast<uint32_t>(count(bounds.m_Bottom));
    } while (uint64_t{m_Columns} * m_Rows > kMostTiles && ++m_Shift < 31);
}

// Tiles are numbered row by row. Those at the right and bottom may reach beyond the bounds.
Rectangle vScreenTiles::GetRectangle(uint32_t tile) const {
    const auto left = static_cast<int32_t>(tile % m_Columns << m_Shift);
    const auto top = static_cast<int32_t>(tile / m_Columns << m_Shift);
    return {left, top, left + (1 << m_Shift), top + (1 << m_Shift)};
}

// The tile lists stay as they are until the next Run builds them anew.
void vDrawChunk::Clear() {
    m_Sections.clear();
    m_SectionPrimitives = 0;
    m_Vertices.clear();
    m_HasNowhere = false;
    m_Values.clear();
    m_Primitives.clear();
}

void vDrawChunk::Run(const vScreenTiles& tiles) {
    static thread_local Scratch s_Scratch;
    m_Scratch = &s_Scratch;
    const vDrawState* last = nullptr;
    for (const Section& section : m_Sections) {
        // A new number for each change of state makes all older cache entries miss. The first
        // section counts as a change too, which matters because the scratch outlives the chunk and
        // its entries may hold indices into another chunk's vertices.
        m_Scratch->m_Draw += std::exchange(last, section.m_State) != section.m_State;
        _RunSection(section);
    }
    _SortIntoTiles(tiles);
}

void vDrawChunk::_RunSection(const Section& section) {
    const vDrawState& state = *section.m_State;
    const vGeometryTopology::Type topology = state.m_Mesh->GetTopology();
    const std::vector<uint64_t>* const leftOut = state.m_Draw->m_LeftOut.get();
    _FindCorners(section, {m_Scratch->m_Corners.data(), section.m_Count});
    std::fill_n(m_Scratch->m_AreInSquares.begin(), section.m_Count, std::nullopt);
    // The pattern goes on along a stroke, as far as one thread draws it.
    m_Stroke = {};
    for (uint32_t i = section.m_First; i < section.m_First + section.m_Count; ++i) {
        // The search needs m_LeftOut in ascending order. Its numbers count from the start of the
        // draw, hence the run's first primitive is added.
        if (leftOut != nullptr && std::ranges::binary_search(*leftOut, section.m_Run->m_FirstPrimitive + i)) {
            continue;
        }
        const auto [first, second, third] = m_Scratch->m_Corners[i - section.m_First];
        const LineOfRun line = {&section, i};
        switch (topology) {
            case vGeometryTopology::Points:
                _AddPoint(state, first);
                break;
            case vGeometryTopology::LineList:
            case vGeometryTopology::LineStrip:
            case vGeometryTopology::LineLoop:
                _AddLine(state, first, second, true, kNone, &line);
                break;
            case vGeometryTopology::TriangleList:
            case vGeometryTopology::TriangleStrip:
            case vGeometryTopology::TriangleFan:
                _AddTriangle(state, first, second, third);
                break;
            default:
                break;
        }
    }
}

// Fetches the corners as vertex numbers of the mesh and replaces them with indices into
// m_Vertices. Missing vertices get their index first and are run together afterwards. The buffer
// for them limits a call to kPrimitives primitives.
void vDrawChunk::_FindCorners(const Section& section, std::span<Corners> corners) {
    section.m_State->m_Mesh->GetCorners(*section.m_Run, section.m_First, corners);
    const std::span all(corners.data()->data(), 3 * corners.size());
    std::array<uint32_t, 3 * kPrimitives> missing;
    const auto first = static_cast<uint32_t>(m_Vertices.size());
    uint32_t end = first;
    // Numbers in the mesh become places in m_Vertices.
    for (uint32_t& corner : all) {
        if (corner != kNone) {
            // Without a branch for missing ones: the processor couldn't foresee it.
            Scratch::CachedVertex& cached = m_Scratch->m_Cache[corner % m_Scratch->m_Cache.size()];
            // The draw is part of the key, as the same number means another vertex in another
            // draw. Two numbers that share a slot push each other out, which only costs another
            // run of the vertex.
            const uint64_t key = uint64_t{m_Scratch->m_Draw} << 32 | corner;
            const uint32_t isMissing = cached.m_Key != key;
            // Written for hits too, but then end stays and the next corner overwrites the entry.
            missing[end - first] = corner;
            // Picks end for a miss and the cached index for a hit. With a cached 7 and an end of
            // 12, a miss has a mask of all ones and gives 7 ^ (7 ^ 12) = 12; a hit has a mask of 0
            // and gives 7.
            corner = cached.m_Vertex ^ ((cached.m_Vertex ^ end) & (0 - isMissing));
            cached = {key, corner};
            end += isMissing;
        }
    }
    // Has to append exactly one vertex per number, in this order, since the corners already hold
    // the indices from first on.
    _RunVertices(*section.m_State, {missing.data(), end - first});
    // The flag stays set until Clear, because a later section can get such a vertex from the
    // cache. Its corners become kNone, and the _Add methods drop primitives with one of those.
    if (m_HasNowhere) {
        std::ranges::replace_if(
            all,
            [&](uint32_t corner) {
                return corner != kNone && (m_Vertices[corner].m_Outside & eNowhere) != 0;
            },
            kNone);
    }
}

vDrawChunk::Corners vDrawChunk::_GetCorners(const Section& section, uint32_t number) {
    // One unsigned comparison tests both ends: with a first of 100, number 99 wraps to 0xFFFFFFFF
    // and fails.
    if (number - section.m_First < section.m_Count) {
        return m_Scratch->m_Corners[number - section.m_First];
    }
    Corners corners;
    // A primitive outside the section is fetched as a section of one. This may append vertices, so
    // references into m_Vertices don't outlast the call.
    _FindCorners({section.m_State, section.m_Run, number, 1}, {&corners, 1});
    return corners;
}

void vDrawChunk::_RunVertices(const vDrawState& state, std::span<const uint32_t> numbers) {
    std::array<Float4, vDrawMesh::kMaxAttributes> attributes;
    attributes.fill({0, 0, 0, 1});
    // Serves all the vertices: it points at the attributes, which are read anew for each number.
    const vDrawProgram::VertexInput input = {
        attributes.data(), state.m_Mesh->GetHasAttribute(),
        state.m_IsSorted || state.m_Depths.GetRule() != vDrawDepths::Rule::Stored, state.m_VaryingCount != 0};
    for (const uint32_t number : numbers) {
        state.m_Mesh->ReadAttributes(number, attributes.data());
        vDrawProgram::VertexOutput output;
        state.m_Draw->m_Program->RunVertex(state.m_Draw->m_Constants.get(), input, output);
        Vertex& vertex = m_Vertices[_AddVertex(state, output.m_Position, output.m_PointSize)];
        vertex.m_Rounding = output.m_Rounding;
        // Must follow _AddVertex, whose call of _Place sets m_Outside back to 0 and would lose the
        // bit.
        if (!IsFinite(output.m_Position)) {
            vertex.m_Outside |= eNowhere;
            m_HasNowhere = true;
        }
        // Varyings come first, then clip distances; m_ValueCount is the sum of both. The pointer
        // is taken only now because _AddVertex may have moved m_Values.
        float* const values = m_Values.data() + vertex.m_FirstValue;
        std::copy_n(output.m_Varyings.data(), state.m_VaryingCount, values);
        std::copy_n(output.m_ClipDistances.data(), state.m_ValueCount - state.m_VaryingCount,
                    values + state.m_VaryingCount);
    }
}

// Appends a vertex with room for its values, which the caller fills in. Earlier references into
// m_Vertices and pointers into m_Values may be invalid afterwards.
uint32_t vDrawChunk::_AddVertex(const vDrawState& state, const Double4& position, float pointSize) {
    Vertex& vertex = m_Vertices.emplace_back();
    vertex.m_Position = position;
    vertex.m_PointSize = pointSize;
    vertex.m_FirstValue = static_cast<uint32_t>(m_Values.size());
    m_Values.resize(m_Values.size() + state.m_ValueCount);
    _Place(state, vertex);
    return static_cast<uint32_t>(m_Vertices.size() - 1);
}

// Notes which sides of the view volume the vertex lies beyond and, when it can be divided by w,
// computes its place on the screen. Otherwise it gets eUnplaced, and the screen fields must not be
// used until _Clip has dealt with it.
void vDrawChunk::_Place(const vDrawState& state, Vertex& vertex) const {
    const auto& [x, y, z, w] = vertex.m_Position;
    const vDrawViewport& viewport = state.m_Viewport;
    const std::pair<bool, uint32_t> edges[] = {{x < -w, eLeft}, {x > w, eRight}, {y < -w, eBelow},
                                               {y > w, eAbove}, {z < -w, eNear}, {z > w, eFar}};
    vertex.m_Outside = 0;
    for (const auto& [isOutside, bit] : edges) {
        vertex.m_Outside |= isOutside ? bit : 0;
    }
    // The guard lets x and y reach beyond the viewport, so that triangles across its edge mostly
    // need no clipping; _AddPrimitive cuts their texels to the bounds. Near and far have no such
    // margin.
    const bool isPlaced = (vertex.m_Outside & (eNear | eFar)) == 0 && w >= kSmallestW &&
                          std::fabs(x) <= w * viewport.m_Guard[0] && std::fabs(y) <= w * viewport.m_Guard[1];
    if (!isPlaced) {
        vertex.m_Outside |= eUnplaced;
        return;
    }
    const double inverseW = 1 / w;
    vertex.m_InverseW = static_cast<float>(inverseW);
    // Screen places are integers in steps of 1 / kTexel texel. With a center and half size of 320,
    // an x / w of 0.5 lands on texel 480, stored as 480 * kTexel.
    vertex.m_X = Round((viewport.m_Center[0] + viewport.m_HalfSize[0] * (x * inverseW)) * kTexel);
    vertex.m_Y = Round((viewport.m_Center[1] + viewport.m_HalfSize[1] * (y * inverseW)) * kTexel);
    vertex.m_Depth = viewport.m_DepthCenter + viewport.m_DepthHalfSize * (z * inverseW);
}

void vDrawChunk::_AddPoint(const vDrawState& state, uint32_t a) {
    bool isCut = false;
    if (a == kNone || _IsHidden(state, {&a, 1}, isCut) || (m_Vertices[a].m_Outside & eUnplaced) != 0) {
        return;
    }
    constexpr float kLargest = 4096;
    Vertex& vertex = m_Vertices[a];
    // The size is a whole number of pixels from 1 to 4096; NaN fails the comparison and gives 1. A
    // size of 2.6 becomes 3 pixels, which at an m_Samples of 2 is a square of 6 x 6 texels.
    const int32_t pixels = Round(vertex.m_PointSize > 1 ? std::min(vertex.m_PointSize, kLargest) : 1);
    vertex.m_PointSize = static_cast<float>(pixels);
    const int32_t size = pixels * state.m_Samples;
    const int32_t left = _GetFirstTexel(vertex.m_X - size * kTexel / 2, state.m_Samples);
    const int32_t top = _GetFirstTexel(vertex.m_Y - size * kTexel / 2, state.m_Samples);
    Primitive* const point = _AddPrimitive(state, left, top, left + size, top + size);
    if (point != nullptr) {
        point->m_Vertices = {a, a, a};
        // The corner before the cut to the bounds, as m_Texels no longer tells it for a point that
        // is partly outside.
        point->m_Ends = {static_cast<float>(left), static_cast<float>(top)};
        point->m_Kind = Kind::Point;
        point->m_IsFrontFace = true;
    }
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
    // Without an unplaced corner the triangle goes on as it is, even if it reaches beyond the
    // viewport.
    if (((m_Vertices[a].m_Outside | m_Vertices[b].m_Outside | m_Vertices[c].m_Outside) & eUnplaced) == 0) {
        _AddPlacedTriangle(state, a, b, c, isCut);
        return;
    }
    m_Polygon.assign({a, b, c});
    _Clip(state, m_Polygon);
    // Clipping a triangle leaves a convex polygon, so a fan from its first vertex covers it: five
    // vertices give 0 1 2, 0 2 3 and 0 3 4. Fewer than three give nothing.
    for (size_t i = 2; i < m_Polygon.size(); ++i) {
        _AddPlacedTriangle(state, m_Polygon[0], m_Polygon[i - 1], m_Polygon[i], isCut);
    }
}

void vDrawChunk::_AddPlacedTriangle(const vDrawState& state, uint32_t first, uint32_t second, uint32_t third,
                                    bool isCut) {
    const Vertex& a = m_Vertices[first];
    const Vertex& b = m_Vertices[second];
    const Vertex& c = m_Vertices[third];
    // Twice the signed area, with products in 64 bits. Corners (0, 0), (10, 0) and (0, 10) give
    // 100; swapping the last two gives -100.
    const int64_t area = int64_t{b.m_X - a.m_X} * (c.m_Y - a.m_Y) - int64_t{c.m_X - a.m_X} * (b.m_Y - a.m_Y);
    const bool isFrontFace = (area > 0) == state.m_IsFrontCounterClockwise;
    if (area == 0 || (isFrontFace ? state.m_IsFrontCulled : state.m_IsBackCulled)) {
        return;
    }
    // Right and bottom are exclusive, so they are taken one step past the largest coordinate.
    Primitive* const triangle = _AddPrimitive(state, _GetFirstTexel(std::min({a.m_X, b.m_X, c.m_X})),
                                              _GetFirstTexel(std::min({a.m_Y, b.m_Y, c.m_Y})),
                                              _GetFirstTexel(std::max({a.m_X, b.m_X, c.m_X}) + 1),
                                              _GetFirstTexel(std::max({a.m_Y, b.m_Y, c.m_Y}) + 1));
    if (triangle != nullptr) {
        // Swaps two corners when the area is negative, so that stored triangles all have a
        // positive one. The side they show is kept in m_IsFrontFace.
        triangle->m_Vertices = {first, area > 0 ? second : third, area > 0 ? third : second};
        triangle->m_Kind = Kind::Triangle;
        triangle->m_IsFrontFace = isFrontFace;
        triangle->m_IsCut = isCut;
    }
}

// Null when nothing is left within the bounds. The pointer holds only until the next primitive is
// added, and the state has to outlive the primitives that point to it.
vDrawChunk::Primitive* vDrawChunk::_AddPrimitive(const vDrawState& state, int32_t left, int32_t top,
                                                 int32_t right, int32_t bottom) {
    const Rectangle texels = state.m_Bounds.Intersect({left, top, right, bottom});
    if (texels.IsEmpty()) {
        return nullptr;
    }
    Primitive& primitive = m_Primitives.emplace_back();
    primitive.m_State = &state;
    primitive.m_Texels = texels;
    return &primitive;
}

// Cuts the polygon, or a line of two vertices, by one plane after the other; each pass works on
// the result of the last one. It may end up empty.
void vDrawChunk::_Clip(const vDrawState& state, std::vector<uint32_t>& polygon) {
    const double guardX = state.m_Viewport.m_Guard[0];
    const double guardY = state.m_Viewport.m_Guard[1];
    // How far inside a position is, by its x, y, z, w and 1.
    const double edges[][5] = {
        {0, 0, 0, 1, -2 * kSmallestW}, {0, 0, 1, 1, 0},      {0, 0, -1, 1, 0},      {1, 0, 0, guardX, 0},
        {-1, 0, 0, guardX, 0},         {0, 1, 0, guardY, 0}, {0, -1, 0, guardY, 0},
    };
    // A line has no edge from its last vertex back to the first, so that crossing is left out for
    // it.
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
            // The ends lie on different sides, so a new vertex goes where the distance is 0. With
            // 3 at the current vertex and -1 at the next, the weight is 3 / (3 + 1) = 0.75 of the
            // way to the next.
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
            // First w, since the limits of z, x and y depend on it. Then _Place can give the
            // vertex its place on the screen.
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

// Mixes before the division by w, where positions and values change linearly along an edge, so
// varyings stay right in perspective.
uint32_t vDrawChunk::_Mix(const vDrawState& state, uint32_t from, uint32_t to, double weight) {
    const auto mix = [weight](double a, double b) { return a + (b - a) * weight; };
    Double4 position;
    for (size_t i = 0; i < position.size(); ++i) {
        position[i] = mix(m_Vertices[from].m_Position[i], m_Vertices[to].m_Position[i]);
    }
    // May move both vectors, hence from and to are indices and are looked up again below.
    const uint32_t vertex = _AddVertex(state, position, 1);
    m_Vertices[vertex].m_Rounding = std::max(m_Vertices[from].m_Rounding, m_Vertices[to].m_Rounding);
    float* const values = m_Values.data() + m_Vertices[vertex].m_FirstValue;
    for (uint32_t i = 0; i < state.m_ValueCount; ++i) {
        values[i] = static_cast<float>(mix(GetValues(m_Vertices[from])[i], GetValues(m_Vertices[to])[i]));
    }
    return vertex;
}

// Sorts by counting: one visit counts the primitives of each tile, sums turn the counts into
// starts, and a second visit fills the lists. Both follow the order of m_Primitives, so each
// tile's list keeps the drawing order.
void vDrawChunk::_SortIntoTiles(const vScreenTiles& tiles) {
    const auto getTiles = [&](const Rectangle& texels) {
        return Rectangle{texels.m_Left >> tiles.m_Shift, texels.m_Top >> tiles.m_Shift,
                         ((texels.m_Right - 1) >> tiles.m_Shift) + 1,
                         ((texels.m_Bottom - 1) >> tiles.m_Shift) + 1};
    };
    // Resetting m_Tiles is enough, as GetPrimitives checks it before it reads the lists.
    if (m_Primitives.empty()) {
        m_Tiles = {};
        return;
    }
    // The table covers only the tiles between the outermost primitives, not the whole screen.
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
    // Counts go one entry further on, so that the sums become starts. Three tiles with 2, 0 and 1
    // primitives give 0 2 0 1, summed 0 2 2 3, and after filling 2 2 3 3: the end of each tile.
    visit([&](size_t tile, uint32_t) { ++m_TileStarts[tile + 1]; });
    for (size_t i = 1; i < m_TileStarts.size(); ++i) {
        m_TileStarts[i] += m_TileStarts[i - 1];
    }
    m_TilePrimitives.resize(m_TileStarts.back());
    visit([&](size_t tile, uint32_t i) { m_TilePrimitives[m_TileStarts[tile]++] = i; });
}

// Adds up whole bounding rectangles, so triangles count for more than they cover and overlaps
// count repeatedly. Lines are left out.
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

// Column and row count over the whole screen; a tile outside this chunk's part has no primitives.
// The span is valid until the lists are built again.
std::span<const uint32_t> vDrawChunk::GetPrimitives(uint32_t column, uint32_t row) const {
    const int32_t x = static_cast<int32_t>(column) - m_Tiles.m_Left;
    const int32_t y = static_cast<int32_t>(row) - m_Tiles.m_Top;
    const int32_t columns = m_Tiles.m_Right - m_Tiles.m_Left;
    if (x < 0 || y < 0 || x >= columns || y >= m_Tiles.m_Bottom - m_Tiles.m_Top) {
        return {};
    }
    const auto tile = static_cast<size_t>(y * columns + x);
    // After filling, the entry before a tile holds the end of the previous list, which is where
    // this one begins.
    const uint32_t first = tile > 0 ? m_TileStarts[tile - 1] : 0;
    return {m_TilePrimitives.data() + first, m_TileStarts[tile] - first};
}
