#include <Anvil/vDrawRaster.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <utility>

namespace {

constexpr int32_t kTexel = vDrawChunk::kTexel;
constexpr uint32_t kNone = 0xFFFFFFFF;

float Limit(float depth, float farthest) {
    return depth > 0 ? std::min(depth, farthest) : 0.0f;  // 0 for a NaN
}

// One side of a triangle: positive on its inner half, by twice the area up to the side, in square subpixels.
struct Side {
    using Vertex = vDrawChunk::Vertex;

    Side(const Vertex& from, const Vertex& to, int32_t x, int32_t y)
        : m_StepX(-int64_t{to.m_Y - from.m_Y} * kTexel), m_StepY(int64_t{to.m_X - from.m_X} * kTexel) {
        const int64_t centerX = int64_t{x} * kTexel + kTexel / 2;
        const int64_t centerY = int64_t{y} * kTexel + kTexel / 2;
        m_Value = int64_t{to.m_X - from.m_X} * (centerY - from.m_Y) -
                  int64_t{to.m_Y - from.m_Y} * (centerX - from.m_X);
        // A centre on the side belongs to one of the two triangles there: the one right of it or below it.
        const bool isOwner = to.m_Y < from.m_Y || (to.m_Y == from.m_Y && to.m_X > from.m_X);
        m_Smallest = isOwner ? 0 : 1;
    }

    // Takes off [first, end) of a row, which starts with m_Value, what lies outside.
    void Narrow(int32_t& first, int32_t& end) const {
        const int64_t value = m_Value - m_Smallest;
        const int64_t last = value + m_StepX * (end - 1);
        if (value >= 0 && last >= 0) {
            return;
        }
        if (value < 0 && last < 0) {
            end = 0;
        } else if (value < 0) {
            first = std::max(first, static_cast<int32_t>((m_StepX - 1 - value) / m_StepX));
        } else {
            end = static_cast<int32_t>(value / -m_StepX) + 1;
        }
    }

    int64_t m_StepX;
    int64_t m_StepY;
    int64_t m_Value;
    int64_t m_Smallest;
};

}  // namespace

vDrawRaster::vDrawRaster(const vSoftwareDevice::Rectangle& tile, const vDrawTargets& targets) : m_Tile(tile) {
    m_Surfaces = targets.m_Surfaces;
    if (m_Surfaces.m_First == nullptr && targets.m_HasSurfaces) {
        const int32_t width = tile.m_Right - tile.m_Left;
        const int32_t height = tile.m_Bottom - tile.m_Top;
        m_OwnSurfaces.resize(static_cast<size_t>(width) * height);
        m_Surfaces = {m_OwnSurfaces.data(), tile.m_Left, tile.m_Top, width, height};
    }
}

void vDrawRaster::Draw(const vDrawChunk& chunk, const vDrawChunk::Primitive& primitive) {
    m_Chunk = &chunk;
    m_Primitive = &primitive;
    m_State = primitive.m_State;
    if (!m_State->m_IsSorted && !m_SortedTexels.empty()) {
        WriteSorted();  // its place is after them
    }
    m_Texels = {std::max(primitive.m_Texels.m_Left, m_Tile.m_Left),
                std::max(primitive.m_Texels.m_Top, m_Tile.m_Top),
                std::min(primitive.m_Texels.m_Right, m_Tile.m_Right),
                std::min(primitive.m_Texels.m_Bottom, m_Tile.m_Bottom)};
    const vDrawOutput& output = m_State->m_Output;
    m_Farthest = output.IsSurface() ? output.GetFarthestDepth() : 1;
    m_DepthBias = 0;
    m_Input.m_IsFrontFace = primitive.m_IsFrontFace;
    std::ranges::transform(primitive.m_Vertices, m_Face.m_Corners.begin(),
                           [&](uint32_t vertex) { return &chunk.GetVertex(vertex).m_Position; });
    m_Face.m_Normal.reset();
    m_Input.m_Face = &m_Face;
    m_Input.m_PointX = m_Input.m_PointY = 0;
    switch (primitive.m_Kind) {
        case vDrawChunk::Kind::Point:
            _DrawPoint();
            break;
        case vDrawChunk::Kind::Line:
            _DrawLine();
            break;
        case vDrawChunk::Kind::Triangle:
            _DrawTriangle();
    }
}

inline void vDrawRaster::_DrawTexel(int32_t x, int32_t y, const Shares& shares, float acrossX,
                                    float acrossY) {
    const vDrawOutput& output = m_State->m_Output;
    const double place = m_Depths[0] + shares.m_Second * m_Depths[1] + shares.m_Third * m_Depths[2];
    const double seen = place + std::min(m_DepthBias, 0.0f);
    const vDrawOutput::Depth depth = {Limit(static_cast<float>(place + m_DepthBias), m_Farthest),
                                      seen,
                                      seen - m_MostRounding,
                                      acrossX,
                                      acrossY,
                                      m_Slopes};
    if (!output.IsTestedFirst() || !output.IsHidden(x, y, depth, m_Surfaces, [&] {
            return _GetTestTolerance(place, shares, _GetSlope());
        })) {
        _RunTexel(x, y, shares, place, depth);
    }
}

void vDrawRaster::_SetCorners(const Vertex& a, const Vertex& b, const Vertex& c) {
    m_CornerValues = {m_Chunk->GetValues(a), m_Chunk->GetValues(b), m_Chunk->GetValues(c)};
    m_InverseW = {a.m_InverseW, b.m_InverseW, c.m_InverseW};
    m_Depths = {a.m_Depth, b.m_Depth - a.m_Depth, c.m_Depth - a.m_Depth};
    m_Rounding = std::max({a.m_Rounding, b.m_Rounding, c.m_Rounding});
    const float nearest = std::max({a.m_InverseW, b.m_InverseW, c.m_InverseW});
    m_MostRounding = 2 * m_Rounding * nearest * nearest + 2 * vSurfaceTexel::GetUnseenWay(0.5, false);
    m_IsFlat = a.m_InverseW == b.m_InverseW && a.m_InverseW == c.m_InverseW;
}

void vDrawRaster::_DrawTriangle() {
    const Vertex& a = m_Chunk->GetVertex(m_Primitive->m_Vertices[0]);
    const Vertex& b = m_Chunk->GetVertex(m_Primitive->m_Vertices[1]);
    const Vertex& c = m_Chunk->GetVertex(m_Primitive->m_Vertices[2]);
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
        if (begin < end && !isPrepared) {
            isPrepared = true;
            const int64_t area =
                int64_t{b.m_X - a.m_X} * (c.m_Y - a.m_Y) - int64_t{c.m_X - a.m_X} * (b.m_Y - a.m_Y);
            scale = 1.0 / static_cast<double>(area);
            _SetCorners(a, b, c);
            m_StepRight = {static_cast<double>(second.m_StepX) * scale,
                           static_cast<double>(third.m_StepX) * scale};
            m_StepDown = {static_cast<double>(second.m_StepY) * scale,
                          static_cast<double>(third.m_StepY) * scale};
            if (m_State->m_HasDepthBias || m_State->m_Output.IsSurface()) {
                _PushBack(a, b, c);
            }
        }
        const auto getShares = [&](int32_t x) -> Shares {
            return {static_cast<double>(second.m_Value + second.m_StepX * x) * scale,
                    static_cast<double>(third.m_Value + third.m_StepX * x) * scale};
        };
        if (m_State->m_RunsRows && m_IsFlat && !m_Primitive->m_IsCut) {
            _DrawRow(begin, end, y, getShares);
            begin = end;
        }
        for (int32_t x = begin; x < end; ++x) {
            _DrawTexel(m_Texels.m_Left + x, y, getShares(x));
        }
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
    const double area = bx * cy - cx * by;
    const auto slopeX = static_cast<float>((bz * cy - cz * by) / area);
    const auto slopeY = static_cast<float>((cz * bx - bz * cx) / area);
    const float slope = std::max(std::fabs(slopeX), std::fabs(slopeY));
    m_Slopes = {slopeX, slopeY, m_State->m_Output.GetRule() == vDrawOutput::Rule::BareSurface};

    const vRasterizerState::Desc& rasterizer = m_State->m_Draw->m_Rasterizer;
    const float step =
        m_State->m_Output.GetDepthStep(static_cast<float>(std::max({a.m_Depth, b.m_Depth, c.m_Depth})));
    const float bias = slope * rasterizer.m_SlopeBias + step * rasterizer.m_DepthBias;
    const float clamp = rasterizer.m_DepthBiasClamp;
    const float limited = clamp > 0 ? std::min(bias, clamp) : clamp < 0 ? std::max(bias, clamp) : bias;
    m_DepthBias = std::isfinite(limited) ? limited : 0;
}

template <class GetShares>
void vDrawRaster::_DrawRow(int32_t begin, int32_t end, int32_t y, const GetShares& getShares) {
    constexpr int32_t kCount = 64;  // of texels at a time
    std::array<vDrawProgram::Float4, kCount> colors;
    std::array<float, size_t{kCount} * vDrawProgram::kMaxVaryings> varyings;
    const vSoftwareDevice::Draw& draw = *m_State->m_Draw;
    for (int32_t first = begin; first < end; first += kCount) {
        const int32_t count = std::min(end - first, kCount);
        float* values = varyings.data();
        for (int32_t x = first; x < first + count; ++x) {
            const Shares shares = getShares(x);
            _Mix(static_cast<float>(shares.m_Second), static_cast<float>(shares.m_Third), values);
            values += m_State->m_VaryingCount;
        }
        draw.m_Program->RunRow(draw.m_Constants.get(), {static_cast<uint32_t>(count), varyings.data()},
                               colors.data());
        m_State->m_Output.WriteRow(m_Texels.m_Left + first, y, static_cast<size_t>(count), colors.data());
    }
}

// One texel, or as many as the line is wide, for each step along its longer direction.
void vDrawRaster::_DrawLine() {
    const Vertex& a = m_Chunk->GetVertex(m_Primitive->m_Vertices[0]);
    const Vertex& b = m_Chunk->GetVertex(m_Primitive->m_Vertices[1]);
    const int32_t lengthX = b.m_X - a.m_X;
    const int32_t lengthY = b.m_Y - a.m_Y;
    const bool isSteep = std::abs(lengthY) > std::abs(lengthX);
    const int32_t length = isSteep ? lengthY : lengthX;
    _SetCorners(a, b, b);
    const double start = isSteep ? a.m_Y : a.m_X;
    const double step = double{kTexel} / length;
    (isSteep ? m_StepDown : m_StepRight) = {step, 0};
    (isSteep ? m_StepRight : m_StepDown) = {};
    m_MostRounding += _GetSlope() / kTexel;  // lines aren't pushed back

    const int32_t firstStep = isSteep ? m_Texels.m_Top : m_Texels.m_Left;
    const int32_t endStep = isSteep ? m_Texels.m_Bottom : m_Texels.m_Right;
    const int32_t firstSide = isSteep ? m_Texels.m_Left : m_Texels.m_Top;
    const int32_t endSide = isSteep ? m_Texels.m_Right : m_Texels.m_Bottom;
    const int32_t width = m_State->m_LineWidth;
    // From the centre of the first texel of all
    const double startX = static_cast<double>(a.m_X) / kTexel - 0.5;
    const double startY = static_cast<double>(a.m_Y) / kTexel - 0.5;
    const double wayX = static_cast<double>(lengthX) / kTexel;
    const double wayY = static_cast<double>(lengthY) / kTexel;
    for (int32_t i = firstStep; i < endStep; ++i) {
        // Below 0, or above 1, where an end of the line lies in the texel.
        const double share = (static_cast<double>(i) * kTexel + kTexel / 2 - start) / length;
        if (m_State->m_StippleFactor != 0) {
            // Half a subpixel further than the texel's middle, which may lie between two steps of the
            // pattern.
            constexpr double kAside = 0.5 / kTexel;
            const double way = share * std::abs(static_cast<double>(length) / kTexel) + kAside;
            const auto place = static_cast<uint64_t>(std::max(0.0, m_Primitive->m_StippleStart + way));
            if ((m_State->m_StipplePattern >> (place / m_State->m_StippleFactor % 16) & 1) == 0) {
                continue;
            }
        }
        const double center = vDrawChunk::GetLineSide(a, b, isSteep, i);
        // Where the line's depth is taken
        const double limited = std::clamp(share, 0.0, 1.0);
        const auto x = static_cast<float>(startX + limited * wayX);
        const auto y = static_cast<float>(startY + limited * wayY);
        const auto first = static_cast<int32_t>(std::floor(center - (width - 1) / 2.0));
        for (int32_t j = std::max(first, firstSide); j < std::min(first + width, endSide); ++j) {
            const int32_t column = isSteep ? j : i;
            const int32_t row = isSteep ? i : j;
            _DrawTexel(column, row, {limited, 0}, x - static_cast<float>(column),
                       y - static_cast<float>(row));
        }
    }
}

void vDrawRaster::_DrawPoint() {
    const Vertex& a = m_Chunk->GetVertex(m_Primitive->m_Vertices[0]);
    _SetCorners(a, a, a);
    m_StepRight = m_StepDown = {};
    const float scale = 1 / (a.m_PointSize * kTexel);
    // Half a step further than the texel's middle, which may lie between two texels of the point's texture.
    const auto getPlace = [scale](int32_t texel, int32_t center) {
        return (static_cast<float>(texel * kTexel + kTexel / 2 - center) + 0.5f) * scale + 0.5f;
    };
    const auto getWay = [](int32_t texel, int32_t center) {
        return static_cast<float>(center - kTexel / 2 - texel * kTexel) / kTexel;
    };
    for (int32_t y = m_Texels.m_Top; y < m_Texels.m_Bottom; ++y) {
        m_Input.m_PointY = getPlace(y, a.m_Y);
        for (int32_t x = m_Texels.m_Left; x < m_Texels.m_Right; ++x) {
            m_Input.m_PointX = getPlace(x, a.m_X);
            _DrawTexel(x, y, {}, getWay(x, a.m_X), getWay(y, a.m_Y));
        }
    }
}

void vDrawRaster::_RunTexel(int32_t x, int32_t y, const Shares& shares, double place,
                            const vDrawOutput::Depth& depth) {
    const vDrawOutput& output = m_State->m_Output;
    if (!_GetValues(shares, m_Values)) {
        return;
    }
    if (m_Primitive->m_IsCut) {
        for (uint32_t i = m_State->m_VaryingCount; i < m_State->m_ValueCount; ++i) {
            if (!(m_Values[i] >= 0)) {
                return;
            }
        }
    }
    m_Input.m_Varyings = m_Values.data();
    m_Input.m_ClipDistances = m_Values.data() + m_State->m_VaryingCount;
    m_Input.m_VaryingsRight = m_Input.m_VaryingsNext = m_Values.data();
    if (m_State->m_UsesNeighbours) {
        if (_GetValues({shares.m_Second + m_StepRight.m_Second, shares.m_Third + m_StepRight.m_Third},
                       m_ValuesRight)) {
            m_Input.m_VaryingsRight = m_ValuesRight.data();
        }
        if (_GetValues({shares.m_Second + m_StepDown.m_Second, shares.m_Third + m_StepDown.m_Third},
                       m_ValuesNext)) {
            m_Input.m_VaryingsNext = m_ValuesNext.data();
        }
    }
    m_Input.m_X = x;
    m_Input.m_Y = y;
    m_Input.m_Depth = static_cast<float>(place);
    vDrawProgram::TexelOutput texel;
    std::fill_n(texel.m_Colors.begin(), output.GetUsedColors(), vDrawProgram::Float4{});
    texel.m_Depth = depth.m_Stored;
    texel.m_Unbiased = place;
    texel.m_Slopes = m_Slopes;
    const vSoftwareDevice::Draw& draw = *m_State->m_Draw;
    if (!draw.m_Program->RunTexel(draw.m_Constants.get(), m_Input, texel)) {
        return;
    }
    texel.m_Depth = Limit(texel.m_Depth, m_Farthest);
    // A cap is seen in place of a back face. It lies exactly where it is given, in another plane.
    const bool isCap = texel.m_Unbiased != place;
    const auto getSlope = [&] {
        return isCap ? std::fabs(texel.m_Slopes.GetX()) + std::fabs(texel.m_Slopes.GetY()) : _GetSlope();
    };
    if (m_State->m_IsSorted) {
        const double tolerance = _GetTolerance(texel.m_Unbiased, shares, getSlope());
        if (!std::isfinite(texel.m_Unbiased) || !std::isfinite(tolerance)) {
            return;  // it has no place among the others
        }
        _AddSorted({m_State, x, y, texel.m_Unbiased - tolerance, texel.m_Unbiased + tolerance, texel.m_Depth,
                    kNone, m_Primitive->m_IsFrontFace, texel.m_Colors[0], texel.m_SecondColor});
        return;
    }
    if (!output.IsTestedFirst()) {
        vDrawOutput::Depth moved = depth;
        moved.m_Stored = texel.m_Depth;
        moved.m_Place += texel.m_Unbiased - place;
        moved.m_Nearest += texel.m_Unbiased - place;
        moved.m_Slopes = texel.m_Slopes;
        const double tolerance = _GetTestTolerance(texel.m_Unbiased, shares, getSlope());
        if (!output.Test(x, y, m_Primitive->m_IsFrontFace, moved, tolerance, m_Surfaces)) {
            return;
        }
    }
    output.Write(x, y, texel, m_Surfaces);
}

double vDrawRaster::_GetSlope() const {
    const auto get = [this](const Shares& step) {
        return std::fabs(step.m_Second * m_Depths[1] + step.m_Third * m_Depths[2]);
    };
    return get(m_StepRight) + get(m_StepDown);
}

double vDrawRaster::_GetTestTolerance(double place, const Shares& shares, double slope) const {
    // Of both. Labels come from elsewhere than the faces that they lie on, and are rounded on their way.
    const bool isParallel = m_IsFlat && m_InverseW[0] == 1;
    return 2 * _GetTolerance(place, shares, slope) +
           (isParallel ? 0 : vSurfaceTexel::GetUnseenWay(place, false));
}

double vDrawRaster::_GetTolerance(double place, const Shares& shares, double slope) const {
    // Corners are moved to the nearest subpixel in both directions, from places that are rounded, too.
    constexpr double kMove = 0.5 / kTexel;
    constexpr double kRounding = std::numeric_limits<float>::epsilon() / 2;
    const double inverseW =
        _GetInverseW(static_cast<float>(shares.m_Second), static_cast<float>(shares.m_Third));
    return slope * kMove + std::min(place, 1 - place) * kRounding + m_Rounding * inverseW * inverseW;
}

void vDrawRaster::_AddSorted(const SortedTexel& texel) {
    if (m_LastSorted.empty()) {
        m_LastSorted.assign(
            static_cast<size_t>(m_Tile.m_Right - m_Tile.m_Left) * (m_Tile.m_Bottom - m_Tile.m_Top), kNone);
    }
    const auto number = static_cast<uint32_t>(m_SortedTexels.size());
    m_SortedTexels.push_back(texel);
    m_SortedTexels.back().m_Previous = std::exchange(_GetLastSorted(texel), number);
}

uint32_t& vDrawRaster::_GetLastSorted(const SortedTexel& texel) {
    const int32_t width = m_Tile.m_Right - m_Tile.m_Left;
    return m_LastSorted[static_cast<size_t>((texel.m_Y - m_Tile.m_Top) * width + texel.m_X - m_Tile.m_Left)];
}

void vDrawRaster::WriteSorted() {
    vDrawProgram::TexelOutput output = {};  // further targets get 0
    for (const SortedTexel& first : m_SortedTexels) {
        m_Layers.clear();
        for (uint32_t i = std::exchange(_GetLastSorted(first), kNone); i != kNone;
             i = m_SortedTexels[i].m_Previous) {
            const SortedTexel& texel = m_SortedTexels[i];
            m_Layers.push_back({texel.m_Nearest, texel.m_Farthest, !texel.m_IsFrontFace, i});
        }
        _SortLayers();
        for (const Layer& layer : m_Layers) {
            const SortedTexel& texel = m_SortedTexels[layer.m_Texel];
            output.m_Colors[0] = texel.m_Color;
            output.m_SecondColor = texel.m_SecondColor;
            output.m_Depth = texel.m_Depth;
            output.m_Unbiased = (texel.m_Nearest + texel.m_Farthest) / 2;
            const vDrawOutput& target = texel.m_State->m_Output;
            if (target.IsTestedFirst() || target.Test(texel.m_X, texel.m_Y, texel.m_IsFrontFace,
                                                      {texel.m_Depth, output.m_Unbiased, 0, 0, 0, {}},
                                                      texel.m_Farthest - texel.m_Nearest, m_Surfaces)) {
                target.Write(texel.m_X, texel.m_Y, output, m_Surfaces);
            }
        }
    }
    m_SortedTexels.clear();
}

// At the outline of a part its front meets its back. They share the corners there, so that the depths tell
// them apart wherever these were moved to. `layers` have the order of _SortLayers.
bool vDrawRaster::_IsFrontBehindItsBack(std::span<const Layer> layers) const {
    const auto getState = [&](size_t i) { return m_SortedTexels[layers[i].m_Texel].m_State; };
    const auto getDepth = [&](size_t i) { return layers[i].m_Nearest + layers[i].m_Farthest; };
    return layers.size() == 2 && !layers[0].m_IsBackFace && layers[1].m_IsBackFace &&
           getState(0) == getState(1) && !getState(0)->m_IsWireframe && getDepth(0) <= getDepth(1);
}

// Of two other layers that can't be told apart, a back face is the nearer one, because the sight leaves a
// part before it enters the next; then the later draw is. Both hold on the whole face, unlike the last bits
// of depths. As the first may be told from the third where neither can be told from the second, pairs alone
// give no order: each time the first by these rules comes next, of those that no other one has to come
// before.
void vDrawRaster::_SortLayers() {
    std::ranges::sort(m_Layers, std::greater(), &Layer::m_Farthest);
    const auto getRank = [](const Layer& layer) { return std::pair(layer.m_IsBackFace, layer.m_Texel); };
    size_t begin = 0;
    for (size_t end = 0; begin < m_Layers.size();) {
        double limit = m_Layers[begin].m_Nearest;
        for (size_t i = begin; i < m_Layers.size() && (i < end || m_Layers[i].m_Farthest >= limit); ++i) {
            limit = std::max(limit, m_Layers[i].m_Nearest);
            end = std::max(end, i + 1);
        }
        const std::span group(m_Layers.begin() + begin, end - begin);
        std::ranges::sort(group, {}, getRank);
        if (_IsFrontBehindItsBack(group)) {
            std::swap(group[0], group[1]);
        }
        // Others can't come before the last one that keeps them back.
        begin = end;
        while (m_Layers[begin - 1].m_Nearest < limit) {
            --begin;
        }
    }
}

void vDrawRaster::_Mix(float second, float third, float* values) const {
    const auto& [a, b, c] = m_CornerValues;
    for (uint32_t i = 0; i < m_State->m_ValueCount; ++i) {
        values[i] = a[i] + (b[i] - a[i]) * second + (c[i] - a[i]) * third;
    }
}

bool vDrawRaster::_GetValues(const Shares& shares, Values& values) const {
    auto second = static_cast<float>(shares.m_Second);
    auto third = static_cast<float>(shares.m_Third);
    if (!m_IsFlat) {
        const float inverseW = _GetInverseW(second, third);
        if (!(inverseW > 0)) {
            return false;
        }
        second *= m_InverseW[1] / inverseW;
        third *= m_InverseW[2] / inverseW;
    }
    _Mix(second, third, values.data());
    return true;
}
