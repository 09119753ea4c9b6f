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
    for (uint32_t i = 0, count = group.m_Count; i < count; ++i) {
        const double place = group.m_Places[i];
        const auto tolerance = static_cast<float>(tolerances[i]);
        if (group.m_IsDrawn[i] == 0 || !std::isfinite(place) || !std::isfinite(tolerance)) {
            continue;  // it has no place among the others
        }
        const auto number = static_cast<uint32_t>(m_Texels.size());
        const auto x = static_cast<uint32_t>(group.m_X[i] - left);
        const auto y = static_cast<uint32_t>(group.m_Y[i] - top);
        m_Texels.push_back({&state, place, tolerance, group.m_Depths[i], x & 0xFFFF, y & 0x7FFF,
                            group.m_Faces[i]->m_IsFront, std::exchange(_GetLast(x, y), number),
                            group.GetColor(i)});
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
    m_SecondColors.clear();
}

size_t vSortedTexels::_WriteFarthest(std::span<uint32_t> texels, const vSurfaceTexels& surfaces,
                                     Texels& room) const {
    size_t left = 0;
    const vDrawState* state = nullptr;    // that `depths` belong to
    vDrawDepths depths;                   // a copy, which most glass does without
    const vDrawColors* colors = nullptr;  // of those in the group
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
        const vDrawDepths& ofDraw = texel.m_State->m_Depths;
        if (texel.m_State != state && (ofDraw.IsTestedLast() || ofDraw.WritesDepth())) {
            state = texel.m_State;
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
        if (const vDrawColors* const own = &texel.m_State->m_Colors; own != colors) {
            if (colors != nullptr && !own->MixesLike(*colors)) {
                writeColors();
            }
            colors = own;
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
    for (uint32_t i = last; i != kNone; i = m_Texels[i].m_Next) {
        const Texel& texel = m_Texels[i];
        m_Layers.push_back({texel.m_Place - texel.m_Tolerance, texel.m_Place + texel.m_Tolerance,
                            texel.m_IsFrontFace == 0, i});
    }
    _SortLayers();
    uint32_t next = kNone;
    for (size_t i = m_Layers.size(); i-- > 0;) {
        m_Texels[m_Layers[i].m_Texel].m_Next = next;
        next = m_Layers[i].m_Texel;
    }
    return next;
}

// At the outline of a part its front meets its back. They share the corners there, so that the depths tell
// them apart wherever these were moved to. `layers` have the order of _SortLayers.
bool vSortedTexels::_IsFrontBehindItsBack(std::span<const Layer> layers) const {
    const auto getState = [&](size_t i) { return m_Texels[layers[i].m_Texel].m_State; };
    const auto getDepth = [&](size_t i) { return layers[i].m_Nearest + layers[i].m_Farthest; };
    return layers.size() == 2 && !layers[0].m_IsBackFace && layers[1].m_IsBackFace &&
           getState(0) == getState(1) && !getState(0)->m_IsWireframe && getDepth(0) <= getDepth(1);
}

// Of two other layers that can't be told apart, a back face is the nearer one, because the sight leaves a
// part before it enters the next; then the later draw is. Both hold on the whole face, unlike the last bits
// of depths. As the first may be told from the third where neither can be told from the second, pairs alone
// give no order: each time the first by these rules comes next, of those that no other one has to come
// before.
void vSortedTexels::_SortLayers() {
    std::ranges::sort(m_Layers, std::greater(), &Layer::m_Farthest);
    const auto getRank = [](const Layer& layer) { return std::pair(layer.m_IsBackFace, layer.m_Texel); };
    size_t begin = 0;
    for (size_t end = 0; begin < m_Layers.size();) {
        double limit = m_Layers[begin].m_Nearest;
        const size_t next = begin + 1;
        if (end <= next && (next == m_Layers.size() || m_Layers[next].m_Farthest < limit)) {
            begin = next;  // nothing lies close to it, as usual
            continue;
        }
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
