#include <Anvil/vDrawState.h>
#include <Anvil/vSortedTexels.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <utility>

namespace {

constexpr uint32_t kNone = 0xFFFFFFFF;

}  // namespace

void vSortedTexels::Add(const vDrawState& state, const Texels& group,
                        const Texels::Each<double>& tolerances) {
    if (state.WritesNothing()) {
        return;  // its program keeps what it finds
    }
    const auto [left, top, right, bottom] = m_Tile;
    if (m_Last.empty()) {
        m_Last.assign(static_cast<size_t>(right - left) * (bottom - top), kNone);
        m_Texels.reserve(2 * m_Last.size());
    }
    const bool usesSecondColor = state.m_Colors.UsesSecondColor();
    const bool isEdge = state.m_Mesh->LiesOnFaces();
    if (m_Draws.empty()) {
        m_Draws.push_back({&state, 0});
    } else if (const auto [last, mixing] = m_Draws.back(); last != &state) {
        m_Draws.push_back({&state, mixing + !state.m_Colors.MixesLike(last->m_Colors)});
    }
    const auto draw = static_cast<uint32_t>(m_Draws.size() - 1);
    for (uint32_t i = 0, count = group.m_Count; i < count; ++i) {
        const double place = group.m_Places[i];
        const auto tolerance = static_cast<float>(tolerances[i]);
        if (group.m_IsDrawn[i] == 0 || !std::isfinite(place) || !std::isfinite(tolerance)) {
            continue;  // it has no place among the others
        }
        const auto number = static_cast<uint32_t>(m_Texels.size());
        const auto x = static_cast<uint32_t>(group.m_X[i] - left);
        const auto y = static_cast<uint32_t>(group.m_Y[i] - top);
        // Made where it stays: a copy would read as a whole what was just written in parts, for which
        // processors wait.
        m_Texels.emplace_back(place, tolerance, group.m_Depths[i], x, y, group.m_Faces[i]->m_IsFront, isEdge,
                              std::exchange(_GetLast(x, y), number), draw, group.m_Slopes[i],
                              group.GetColor(i));
        if (usesSecondColor) {
            m_SecondColors.resize(number + 1);
            m_SecondColors[number] = group.GetSecondColor(i);
        }
    }
}

// Place by place, but many at once: a group has the farthest texel of each that isn't written yet.
void vSortedTexels::Write(const vSurfaceTexels& surfaces, Texels& room) {
    if (m_Texels.empty()) {
        return;
    }
    for (size_t i = 1; i < room.m_Colors.size(); ++i) {
        room.m_Colors[i] = {};
    }
    room.m_IsDrawn.fill(1);
    std::array<uint32_t, Texels::kMost> texels;
    size_t count = 0;
    for (size_t i = 0; count > 0 || i < m_Texels.size();) {
        for (; count < texels.size() && i < m_Texels.size(); ++i) {
            const uint32_t last = std::exchange(_GetLast(m_Texels[i].m_X, m_Texels[i].m_Y), kNone);
            if (last != kNone) {
                texels[count++] = _PutInOrder(last);
            }
        }
        count = _WriteFarthest({texels.data(), count}, surfaces, room);
    }
    m_Texels.clear();
    m_Draws.clear();
    m_SecondColors.clear();
}

size_t vSortedTexels::_WriteFarthest(std::span<uint32_t> texels, const vSurfaceTexels& surfaces,
                                     Texels& room) const {
    size_t left = 0;
    const vDrawState* state = nullptr;    // that `depths` belong to
    vDrawDepths depths;                   // a copy, which most glass does without
    const vDrawColors* colors = nullptr;  // of those in the group
    uint32_t mixing = kNone;              // theirs
    const auto writeColors = [&] {
        if (room.m_Count > 0) {
            colors->Write(room);
            room.m_Count = 0;
        }
    };
    for (const uint32_t number : texels) {
        const Texel& texel = m_Texels[number];
        const int32_t x = m_Tile.m_Left + static_cast<int32_t>(texel.m_X);
        const int32_t y = m_Tile.m_Top + static_cast<int32_t>(texel.m_Y);
        if (texel.m_Next != kNone) {
            texels[left++] = texel.m_Next;
        }
        const auto [own, ownMixing] = m_Draws[texel.m_Draw];
        const vDrawDepths& ofDraw = own->m_Depths;
        if (own != state && (ofDraw.IsTestedLast() || ofDraw.WritesDepth())) {
            state = own;
            depths = vDrawDepths(ofDraw, surfaces);
        }
        if (ofDraw.IsTestedLast() &&
            !depths.Test(x, y, texel.m_IsFrontFace != 0, {texel.m_Depth, texel.m_Place, 0, 0, 0, {}},
                         2 * double{texel.m_Tolerance})) {
            continue;
        }
        if (ofDraw.WritesDepth()) {
            depths.WriteDepth(x, y, texel.m_Depth, texel.m_Place, {});
        }
        if (ownMixing != mixing) {
            writeColors();
            colors = &own->m_Colors;
            mixing = ownMixing;
        }
        const uint32_t i = room.m_Count++;
        room.m_X[i] = x;
        room.m_Y[i] = y;
        room.SetColor(i, texel.m_Color);
        if (colors->UsesSecondColor()) {
            for (size_t c = 0; c < texel.m_Color.size(); ++c) {
                room.m_SecondColor[c][i] = m_SecondColors[number][c];
            }
        }
    }
    writeColors();
    return left;
}

uint32_t vSortedTexels::_PutInOrder(uint32_t last) {
    if (m_Texels[last].m_Next == kNone) {
        return last;
    }
    m_Layers.clear();
    m_Edges.clear();
    for (uint32_t i = last; i != kNone; i = m_Texels[i].m_Next) {
        const Texel& texel = m_Texels[i];
        (texel.m_IsEdge != 0 ? m_Edges : m_Layers)
            .push_back({texel.m_Place - texel.m_Tolerance, texel.m_Place + texel.m_Tolerance,
                        texel.m_IsFrontFace == 0, i});
    }
    _SortLayers(m_Layers);
    _SortLayers(m_Edges);
    uint32_t next = kNone;
    const auto put = [&](const Layer& layer) {
        m_Texels[layer.m_Texel].m_Next = next;
        next = layer.m_Texel;
    };
    auto edge = m_Edges.rbegin();
    for (auto face = m_Layers.rbegin(); face != m_Layers.rend(); ++face) {
        for (; edge != m_Edges.rend() && _IsBefore(*edge, *face); ++edge) {
            put(*edge);
        }
        put(*face);
    }
    std::for_each(edge, m_Edges.rend(), put);
    return next;
}

// An edge may lie behind its own faces by as much as surfaces are pushed back, and further when it is wide,
// as all its texels have the depth of its middle.
bool vSortedTexels::_IsBefore(const Layer& edge, const Layer& face) const {
    const float width = static_cast<float>(m_Draws[m_Texels[edge.m_Texel].m_Draw].m_State->m_LineWidth);
    return edge.m_Nearest <= face.m_Farthest + vDrawDepths::kUsualSlopeBias * width *
                                                   m_Texels[face.m_Texel].m_Slopes.GetLarger();
}

// At the outline of a part its front meets its back. They share the corners there, so that the depths tell
// them apart wherever these were moved to. `layers` have the order of _SortLayers.
bool vSortedTexels::_IsFrontBehindItsBack(std::span<const Layer> layers) const {
    const auto getState = [&](size_t i) { return m_Draws[m_Texels[layers[i].m_Texel].m_Draw].m_State; };
    const auto getSurface = [&](size_t i) {
        const vSoftwareDevice::Draw* const draw = getState(i)->m_Draw;
        return draw->m_Surface != nullptr ? draw->m_Surface : draw;
    };
    const auto getDepth = [&](size_t i) { return layers[i].m_Nearest + layers[i].m_Farthest; };
    return layers.size() == 2 && !layers[0].m_IsBackFace && layers[1].m_IsBackFace &&
           getSurface(0) == getSurface(1) && !getState(0)->m_IsWireframe && getDepth(0) <= getDepth(1);
}

// Of two other layers that can't be told apart, a back face is the nearer one, because the sight leaves a
// part before it enters the next; then the later draw is. Both hold on the whole face, unlike the last bits
// of depths. As the first may be told from the third where neither can be told from the second, pairs alone
// give no order: each time the first by these rules comes next, of those that no other one has to come
// before.
void vSortedTexels::_SortLayers(std::vector<Layer>& layers) const {
    std::ranges::sort(layers, std::greater(), &Layer::m_Farthest);
    const auto getRank = [](const Layer& layer) { return std::pair(layer.m_IsBackFace, layer.m_Texel); };
    size_t begin = 0;
    for (size_t end = 0; begin < layers.size();) {
        double limit = layers[begin].m_Nearest;
        const size_t next = begin + 1;
        if (end <= next && (next == layers.size() || layers[next].m_Farthest < limit)) {
            begin = next;  // nothing lies close to it, as usual
            continue;
        }
        for (size_t i = begin; i < layers.size() && (i < end || layers[i].m_Farthest >= limit); ++i) {
            limit = std::max(limit, layers[i].m_Nearest);
            end = std::max(end, i + 1);
        }
        const std::span group(layers.begin() + begin, end - begin);
        std::ranges::sort(group, {}, getRank);
        if (_IsFrontBehindItsBack(group)) {
            std::swap(group[0], group[1]);
        }
        // Others can't come before the last one that keeps them back.
        begin = end;
        while (layers[begin - 1].m_Nearest < limit) {
            --begin;
        }
    }
}
