#include "Kiln/programs/vPictureProgram.h"
#include "Kiln/programs/vPrograms.h"

#include <Anvil/vGraphicsCore.h>

#include <algorithm>
#include <array>
#include <functional>
#include <memory>
#include <span>
#include <vector>

using namespace vProgramMath;

namespace {

// Makes the picture of the highlighted elements from their map: the scan colour over them, an outline around
// them and a halo around that. Lines alone have the colour of the outline, which would run along both sides
// of them. Where the map's red is 1 there is no element; else it tells the colour, its green the kind and its
// blue which elements have an outline together. A texture of its own tells where glass lies before others.
//
// The map of polite marks has other things around them: nothing, which has the alpha 0, or with depths of its
// own the picture. Those depths tell which parts of the marks lie behind others.
struct Constants : vPictureConstants {
    explicit Constants(const vProgramInputs& inputs);
    void Draw(vDrawProgram::Texels& texels) const;

private:
    static constexpr uint32_t kFarthest = 64;

    // What is known of the element in a texel; 0: there is none. From kLook on the bits tell which mark it
    // belongs to. Where several meet, the outline of the greatest lies over the others: that of lines alone,
    // which are too thin for those of parts, or else that of the greatest number.
    using Mark = uint16_t;
    enum : Mark { eIsLine = 1, eIsOverScene = 2 };
    enum Bit : uint32_t { kLook = 2, kOutline = 7, kHasOnlyLines = 15 };

    // The transparent parts in a texel, which are seen together with its mark: a bit for each.
    using Glass = uint32_t;
    static constexpr size_t kMostParts = 1 << (kHasOnlyLines - kLook);

    struct Texel {
        Mark m_Mark;      // of what fills it
        Mark m_Outlined;  // of what has its outline there; 0: nothing has
    };
    struct Look {
        Float4 m_Outline;
        Float4 m_Scan;
    };

    // color, outline: as vMark has them
    static Mark _GetMark(uint32_t color, uint32_t outline, uint32_t kind) {
        return static_cast<Mark>(outline << kOutline | (color + 1) << kLook | kind);
    }
    static Mark _GetMark(const Float4& texel) {
        const auto toNumber = [](float value) { return static_cast<uint32_t>(value * 255 + 0.5f); };
        const auto [red, green, blue, alpha] = texel;
        if (red >= 0.5f) {
            return 0;
        }
        const uint32_t kind = green < 0.375f ? eIsLine : green < 0.75f ? eIsOverScene : 0;
        const uint32_t hasOnlyLines = kind == eIsLine && green > 0.125f;
        return _GetMark(toNumber(red), toNumber(blue), hasOnlyLines << kHasOnlyLines | kind);
    }
    static Mark _GetMark(const vGlassMark& glass) {
        const vMark& mark = glass.m_Mark;
        return _GetMark(mark.m_Color, mark.m_Outline, mark.m_IsOverScene ? eIsOverScene : 0);
    }
    const Look& _GetLook(Mark mark) const {
        constexpr size_t kMost = (1 << (kOutline - kLook)) - 1;
        return m_Looks[std::min(mark >> kLook & kMost, m_Looks.size() - 1)];
    }
    // That of the last one of the transparent parts in a texel, or around it; 0 without any.
    Mark _FindMark(Glass glass, uint32_t x, uint32_t y) const;
    // The bit of the transparent part that has one outline with the mark; 0: there is none.
    Glass _GetGlass(Mark mark) const { return m_GlassOfMarks[mark >> kLook & (kMostParts - 1)]; }
    // Leaves the marks alone in a row of their map.
    void _TakeMarks(uint32_t y, std::vector<Float4>& texels);
    std::vector<float> _GetDepths(uint32_t y) const;
    void _FindMarks(uint32_t y, const std::vector<Float4>& texels);
    void _FindGlass(uint32_t y);
    // Null: there are none in the row.
    const Mark* _GetRow(uint32_t y) const {
        return m_IsUsed[y] != 0 ? &m_Marks[size_t{y} * m_Width] : nullptr;
    }
    // Of `count` texels from (x, y) on: all within the outline's reach, combined. False: there are none.
    template <class Value, class Combine>
    bool _FindAround(const Value* all, uint32_t x, uint32_t y, uint32_t count, const Combine& combine,
                     Value* around) const;
    // A usual edge lies half on the face that it belongs to. getOwner: of the texel in a column and a row
    template <class GetOwner>
    bool _IsOnEdge(uint32_t x, uint32_t y, const GetOwner& getOwner) const;
    // Of the glass around a texel, that which covers the same mark nearby, and so ends before it. The rest
    // goes on behind the mark.
    Glass _FindEnding(uint32_t x, uint32_t y, Mark mark, Glass around) const;
    // What a texel shows with the glass in it and around it; texel: what it would show without.
    Texel _AddGlass(uint32_t x, uint32_t y, Glass around, Texel texel) const;
    // Of those texels from `first` on that lie at (x, y) and right of it. hasGlass: marks without it, as most
    // are, needn't look for it.
    template <bool hasGlass>
    void _DrawMarks(uint32_t x, uint32_t y, uint32_t first, uint32_t count,
                    vDrawProgram::Texels& texels) const;
    void _DrawHalo(uint32_t x, uint32_t y, uint32_t first, uint32_t count,
                   vDrawProgram::Texels& texels) const;

    vTextureSampler m_Glow;
    vTextureSampler m_MarkDepths;  // of polite marks
    vTextureSampler m_Depths;      // of the picture
    vTextureSampler m_Map;
    uint32_t m_Width = m_Map.GetWidth();
    uint32_t m_Height = m_Map.GetHeight();
    std::vector<Look> m_Looks;  // the second one is that of marks without a colour of their own
    Float4 m_Halo;
    uint32_t m_Far;   // the outline's thickness
    uint32_t m_Near;  // half of it, and of a usual edge
    std::unique_ptr<Mark[]> m_Marks = std::make_unique_for_overwrite<Mark[]>(size_t{m_Width} * m_Height);
    std::vector<uint8_t> m_IsUsed = std::vector<uint8_t>(m_Height);  // rows with marks
    std::vector<uint8_t> m_IsHidden;                                 // empty where it doesn't matter
    float m_HiddenAlpha;                                             // of what lies behind others

    std::span<const vGlassMark> m_GlassMarks;
    const Glass* m_Glass = nullptr;                                      // of each texel; null without any
    std::vector<Glass> m_GlassOfMarks = std::vector<Glass>(kMostParts);  // by the marks' bits from kLook on
};

Constants::Constants(const vProgramInputs& inputs)
    : vPictureConstants(inputs),
      m_Glow(inputs.GetTexture("s_HaloTex", "s_HaloTex")),
      m_MarkDepths(inputs.GetTexture("s_ZMapHL", "s_ZMapHL")),
      m_Depths(inputs.GetTexture("s_ZMap", "s_ZMap")),
      m_Map(inputs.GetTexture(m_MarkDepths.HasTexture() ? "s_EyeMapHL" : "s_EyeMap", "s_EyeMap")),
      m_Halo(inputs.GetFloats<4>("u_HaloColor")),
      m_Far(inputs.GetTexels(2, kFarthest)),
      m_Near(inputs.GetTexels(1, kFarthest)),
      m_HiddenAlpha(inputs.GetFloat("u_OccludedAlpha")),
      m_GlassMarks(inputs.m_GlassMarks) {
    constexpr float kPolite = 0.6f;
    const bool isPolite = inputs.HasOption("HLSecondPolite");
    Look look = {inputs.GetFloats<4>("u_OutlineColor"), inputs.GetFloats<4>("u_ScanEffectColor")};
    look.m_Scan[3] = inputs.GetFloat("u_ScanEffectIntensity");
    if (m_MarkDepths.HasTexture()) {
        look.m_Scan = inputs.GetFloats<4>("u_PolitnessColor");
        look.m_Scan[3] = inputs.GetFloat("u_VisibleFaceAlpha");
    }
    m_Looks = {{}, look};
    if (isPolite || inputs.HasOption("MultiColorHighlight")) {
        for (const auto& [red, green, blue, alpha] : inputs.m_MarkColors) {
            const float outline = isPolite ? kPolite : look.m_Outline[3] > 0 ? alpha : 0;
            m_Looks.push_back(
                {{red, green, blue, outline}, {red, green, blue, isPolite ? alpha : look.m_Scan[3]}});
        }
    }
    if (m_MarkDepths.HasTexture() && m_Depths.HasTexture()) {
        m_IsHidden.resize(size_t{m_Width} * m_Height);
    }
    m_Halo[3] *= inputs.GetFloat("u_HaloIntensity");
    const vTexture::ResourceDesc* const bits = vGraphicsCore::GetTextureDesc(inputs.m_GlassBits);
    if (bits != nullptr && bits->m_Width == m_Width && bits->m_Height == m_Height) {
        m_Glass = reinterpret_cast<const Glass*>(
            vGraphicsCore::GetTextureData(inputs.m_GlassBits, 0, inputs.GetView()));
    }
    for (const vGlassMark& glass : m_GlassMarks) {
        m_GlassOfMarks[_GetMark(glass) >> kLook] = glass.m_Mark.m_Glass;
    }
    ReadRows(m_Map, [&](uint32_t y, std::vector<Float4>& texels) {
        if (isPolite || m_MarkDepths.HasTexture()) {
            _TakeMarks(y, texels);
        }
        _FindMarks(y, texels);
        if (m_Glass != nullptr) {
            _FindGlass(y);
        }
    });
}

// The picture may have more texels than the marks, or fewer. Of those around a place the farthest counts, as
// surfaces are inclined.
std::vector<float> Constants::_GetDepths(uint32_t y) const {
    const auto getRange = [](uint32_t place, uint32_t size, uint32_t otherSize) {
        const uint32_t middle = (2 * place + 1) * otherSize / size;  // in halves of a texel
        const uint32_t reach = otherSize < size ? 2 : 1;             // to both sides of lines, too
        const uint32_t next = (middle + 1) / 2;
        return std::pair(next - std::min(next, reach), std::min(middle / 2 + reach, otherSize));
    };
    std::vector<float> result(m_Width);
    std::vector<Float4> row(m_Depths.GetWidth());
    const auto [firstRow, endRow] = getRange(y, m_Height, m_Depths.GetHeight());
    for (uint32_t i = firstRow; i < endRow; ++i) {
        m_Depths.LoadRow(0, i, row.size(), row.data());
        for (uint32_t x = 0; x < m_Width; ++x) {
            const auto [first, end] = getRange(x, m_Width, m_Depths.GetWidth());
            for (uint32_t k = first; k < end; ++k) {
                result[x] = std::max(result[x], row[k][0]);
            }
        }
    }
    return result;
}

void Constants::_TakeMarks(uint32_t y, std::vector<Float4>& texels) {
    constexpr float kTolerance = 1e-6f;  // of depths
    std::vector<Float4> markDepths(m_MarkDepths.HasTexture() ? m_Width : 0);
    if (!markDepths.empty()) {
        m_MarkDepths.LoadRow(0, y, m_Width, markDepths.data());
    }
    const std::vector<float> depths = m_IsHidden.empty() ? std::vector<float>() : _GetDepths(y);
    for (uint32_t x = 0; x < m_Width; ++x) {
        if (markDepths.empty() ? texels[x][3] == 0 : markDepths[x][0] >= 1) {
            texels[x] = {1, 0, 0, 1};
        }
        if (!depths.empty()) {
            m_IsHidden[size_t{y} * m_Width + x] = markDepths[x][0] > depths[x] + kTolerance;
        }
    }
}

void Constants::_FindMarks(uint32_t y, const std::vector<Float4>& texels) {
    m_IsUsed[y] = std::ranges::any_of(texels, [](const Float4& texel) { return texel[0] < 0.5f; });
    Float4 last = {1};
    Mark mark = 0;
    for (uint32_t x = 0; m_IsUsed[y] != 0 && x < m_Width; ++x) {
        if (texels[x] != last) {
            last = texels[x];
            mark = _GetMark(last);
        }
        m_Marks[size_t{y} * m_Width + x] = mark;
    }
}

void Constants::_FindGlass(uint32_t y) {
    for (uint32_t x = 0; m_IsUsed[y] != 0 && x < m_Width; ++x) {
        const size_t place = size_t{y} * m_Width + x;
        if ((m_Glass[place] & _GetGlass(m_Marks[place])) != 0) {
            m_Marks[place] = 0;  // it says no more
        }
    }
}

template <class Value, class Combine>
bool Constants::_FindAround(const Value* all, uint32_t x, uint32_t y, uint32_t count, const Combine& combine,
                            Value* around) const {
    std::array<Value, vDrawProgram::Texels::kMost + 2 * kFarthest> values = {};  // begins at the reach
    const uint32_t first = x - std::min(x, m_Far);
    const uint32_t end = std::min(x + count + m_Far, m_Width);
    bool isUsed = false;
    for (uint32_t i = y - std::min(y, m_Far); i < std::min(y + m_Far + 1, m_Height); ++i) {
        if (m_IsUsed[i] != 0) {
            const Value* const row = all + size_t{i} * m_Width;
            Value* const target = &values[first + m_Far - x];
            std::transform(row + first, row + end, target, target, combine);
            isUsed = true;
        }
    }
    // Each has those from it on, ever more of them.
    for (uint32_t known = 1, step = 0; isUsed && known < 2 * m_Far + 1; known += step) {
        step = std::min(known, 2 * m_Far + 1 - known);
        for (uint32_t i = 0; i + step < count + 2 * m_Far; ++i) {
            values[i] = combine(values[i], values[i + step]);
        }
    }
    std::copy_n(values.begin(), count, around);
    return std::any_of(around, around + count, [](Value value) { return value != 0; });
}

template <class GetOwner>
bool Constants::_IsOnEdge(uint32_t x, uint32_t y, const GetOwner& getOwner) const {
    const auto owner = getOwner(x, y);
    for (uint32_t i = 1; i <= m_Near; ++i) {
        // The picture's border is none of theirs.
        if ((x >= i && getOwner(x - i, y) != owner) || (x + i < m_Width && getOwner(x + i, y) != owner) ||
            (y >= i && getOwner(x, y - i) != owner) || (y + i < m_Height && getOwner(x, y + i) != owner)) {
            return true;
        }
    }
    return false;
}

Constants::Mark Constants::_FindMark(Glass glass, uint32_t x, uint32_t y) const {
    const auto column = static_cast<int32_t>(x);
    const auto row = static_cast<int32_t>(y);
    Mark found = 0;
    for (size_t i = m_GlassMarks.size(); glass != 0 && i-- > 0;) {
        const auto& [mark, place] = m_GlassMarks[i];
        if ((mark.m_Glass & glass) == 0) {
            continue;
        }
        found = _GetMark(m_GlassMarks[i]);
        if (place.Overlaps({column, row, column + 1, row + 1})) {
            break;  // else it may be that of the other eye
        }
    }
    return found;
}

Constants::Glass Constants::_FindEnding(uint32_t x, uint32_t y, Mark mark, Glass around) const {
    if (mark == 0 || around == 0) {
        return around;
    }
    Glass before = 0;
    for (uint32_t row = y - std::min(y, m_Far); row < std::min(y + m_Far + 1, m_Height); ++row) {
        for (uint32_t column = x - std::min(x, m_Far); column < std::min(x + m_Far + 1, m_Width); ++column) {
            const size_t place = size_t{row} * m_Width + column;
            if (m_IsUsed[row] != 0 && m_Marks[place] >> kLook == mark >> kLook) {
                before |= m_Glass[place];
            }
        }
    }
    return before & around;
}

Constants::Texel Constants::_AddGlass(uint32_t x, uint32_t y, Glass around, Texel texel) const {
    const Glass glass = m_Glass[size_t{y} * m_Width + x];
    const Mark first = _FindMark(glass, x, y);
    if ((glass & _GetGlass(texel.m_Outlined)) != 0) {
        texel.m_Outlined = 0;  // both are one part
    }
    if (texel.m_Outlined == 0) {
        const Glass others = around & ~(glass | _GetGlass(texel.m_Mark));
        texel.m_Outlined = _FindMark(_FindEnding(x, y, texel.m_Mark, others), x, y);
    }
    const auto getOwner = [&](uint32_t column, uint32_t row) {
        return m_Glass[size_t{row} * m_Width + column] & _GetGlass(first);
    };
    if (texel.m_Outlined == 0 && (first & eIsOverScene) != 0 && _IsOnEdge(x, y, getOwner)) {
        texel.m_Outlined = first;
    }
    texel.m_Mark = texel.m_Mark != 0 ? texel.m_Mark : first;
    return texel;
}

void Constants::Draw(vDrawProgram::Texels& texels) const {
    texels.m_Colors[0] = {};
    vDrawProgram::RunRowsOfTexture(texels, m_Width, m_Height,
                                   [&](uint32_t first, uint32_t count, uint32_t x, uint32_t y) {
                                       if (m_Halo[3] > 0 && m_Glow.HasTexture()) {
                                           _DrawHalo(x, y, first, count, texels);
                                       }
                                       if (m_Glass == nullptr) {
                                           _DrawMarks<false>(x, y, first, count, texels);
                                       } else {
                                           _DrawMarks<true>(x, y, first, count, texels);
                                       }
                                   });
}

template <bool hasGlass>
void Constants::_DrawMarks(uint32_t x, uint32_t y, uint32_t first, uint32_t count,
                           vDrawProgram::Texels& texels) const {
    std::array<Mark, vDrawProgram::Texels::kMost> around;
    std::array<Glass, vDrawProgram::Texels::kMost> glassAround;
    bool isUsed = _FindAround(
        m_Marks.get(), x, y, count, [](Mark a, Mark b) { return std::max(a, b); }, around.data());
    if constexpr (hasGlass) {
        isUsed |= _FindAround(m_Glass, x, y, count, std::bit_or<Glass>(), glassAround.data());
    }
    if (!isUsed) {
        return;  // most of a picture is far from marks
    }
    const Mark* const row = _GetRow(y);
    const auto getOwner = [this](uint32_t column, uint32_t line) {
        const Mark* const marks = _GetRow(line);
        return marks != nullptr ? marks[column] >> kLook : 0;
    };
    for (uint32_t i = 0; i < count; ++i) {
        const Mark own = row != nullptr ? row[x + i] : 0;
        const bool isOutline = around[i] >> kLook != own >> kLook || (own & eIsLine) != 0 ||
                               ((own & eIsOverScene) != 0 && _IsOnEdge(x + i, y, getOwner));
        Texel texel = {own, isOutline ? around[i] : Mark{0}};
        if constexpr (hasGlass) {
            texel = _AddGlass(x + i, y, glassAround[i], texel);
        }
        if (const Float4& outline = _GetLook(texel.m_Outlined).m_Outline; outline[3] > 0) {
            texels.SetColor(first + i, outline);
        } else if (texel.m_Mark != 0) {
            Float4 color = _GetLook(texel.m_Mark).m_Scan;
            const bool isHidden = !m_IsHidden.empty() && m_IsHidden[size_t{y} * m_Width + x + i] != 0;
            color[3] = isHidden ? m_HiddenAlpha : color[3];
            texels.SetColor(first + i, color);
        }
    }
}

// It begins with all of its colour at the mark.
void Constants::_DrawHalo(uint32_t x, uint32_t y, uint32_t first, uint32_t count,
                          vDrawProgram::Texels& texels) const {
    std::array<Float4, vDrawProgram::Texels::kMost> glow;
    m_Glow.LoadRow(x, y, count, glow.data());
    for (uint32_t i = 0; i < count; ++i) {
        const float alpha = glow[i][3];
        Float4 color = m_Halo;
        for (size_t c = 0; c < 3 && glow[i][c] > 0; ++c) {  // one of its own
            color[c] = std::max(2 * glow[i][c] / alpha - 1, 0.0f);
        }
        color[3] *= std::min(2 * alpha, 1.0f);
        texels.SetColor(first + i, color);
    }
}

}  // namespace

const vMaterialProgram& GetHighlightProgram() {
    static const vPictureProgram<Constants> s_Program;
    return s_Program;
}
