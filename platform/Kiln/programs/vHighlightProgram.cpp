#include "Kiln/programs/vPictureProgram.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <array>
#include <vector>

using namespace vProgramMath;

namespace {

// Makes the picture of the highlighted elements from their map: the scan colour over them, an outline around
// them and a halo around that. Lines alone have the colour of the outline, which would run along both sides
// of them. Where the map's red is 1 there is no element; its green tells the kind, its blue the colour.
//
// The map of polite marks has other things around them: nothing, which has the alpha 0, or with depths of its
// own the picture. Those depths tell which parts of the marks lie behind others.
struct Constants : vPictureConstants {
    explicit Constants(const vProgramInputs& inputs);
    void Draw(vDrawProgram::Texels& texels) const;

private:
    static constexpr uint32_t kFarthest = 64;

    // What m_Found has for each texel: what is there, and in the upper half the greatest number of the marks
    // within reach of the outline in its row.
    enum : uint8_t {
        eLine = 1,
        eOther = 2,
        eOverScene = 3,
        eKind = 3,
        eIsInside = 4,
        eIsElement = 8,
        kOwn = 15
    };
    static constexpr uint32_t kNumberShift = 4;

    struct Look {
        Float4 m_Outline;
        Float4 m_Scan;
    };

    // Of the mark: 0 where there is none, 1 for those without a colour of their own.
    static uint8_t _GetNumber(const Float4& texel) {
        return texel[0] < 0.5f ? static_cast<uint8_t>(texel[2] * 255 + 1.5f) : 0;
    }
    static uint8_t _GetKind(const Float4& texel) {
        return texel[1] < 0.25f ? eLine : texel[1] < 0.75f ? eOverScene : eOther;
    }
    const Look& _GetLook(uint8_t number) const {
        return m_Looks[std::min<size_t>(number, m_Looks.size() - 1)];
    }
    // Leaves the marks alone in a row of their map.
    void _TakeMarks(uint32_t y, std::vector<Float4>& texels);
    std::vector<float> _GetDepths(uint32_t y) const;
    void _FindElements(uint32_t y, const std::vector<Float4>& texels);
    // Of a row: as many elements as the outline reaches over a face lie on both sides.
    void _FindInside(uint8_t* found) const;
    // Of those texels from `first` on that lie at (x, y) and right of it.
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
    std::vector<Look> m_Looks;  // by the number of the mark
    Float4 m_Halo;
    uint32_t m_Far;   // the outline's thickness
    uint32_t m_Near;  // half of it, and of a usual edge
    std::vector<uint8_t> m_Found = std::vector<uint8_t>(size_t{m_Width} * m_Height);
    std::vector<uint8_t> m_Numbers;   // of the elements themselves; empty when all are alike
    std::vector<uint8_t> m_IsHidden;  // empty where it doesn't matter
    float m_HiddenAlpha;              // of what lies behind others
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
      m_HiddenAlpha(inputs.GetFloat("u_OccludedAlpha")) {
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
        m_Numbers.resize(m_Found.size());
    }
    if (m_MarkDepths.HasTexture() && m_Depths.HasTexture()) {
        m_IsHidden.resize(m_Found.size());
    }
    m_Halo[3] *= inputs.GetFloat("u_HaloIntensity");
    ReadRows(m_Map, [&](uint32_t y, std::vector<Float4>& texels) {
        if (isPolite || m_MarkDepths.HasTexture()) {
            _TakeMarks(y, texels);
        }
        _FindElements(y, texels);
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

void Constants::_FindElements(uint32_t y, const std::vector<Float4>& texels) {
    uint8_t* const found = &m_Found[size_t{y} * m_Width];
    bool isOverScene = false;
    for (uint32_t x = 0, end = 0; x < m_Width; x = end) {
        const uint8_t number = _GetNumber(texels[x]);
        for (end = x; end < m_Width && _GetNumber(texels[end]) == number; ++end) {
            if (number != 0) {
                const uint8_t kind = _GetKind(texels[end]);
                found[end] |= kind | eIsElement;
                isOverScene |= kind == eOverScene;
            }
        }
        if (number != 0) {
            const uint32_t last = std::min(end + m_Far, m_Width);
            for (uint32_t i = x - std::min(x, m_Far); i < last; ++i) {
                const auto greatest = std::max<uint8_t>(found[i] >> kNumberShift, number);
                found[i] = static_cast<uint8_t>(greatest << kNumberShift | (found[i] & kOwn));
            }
            if (!m_Numbers.empty()) {
                std::fill_n(&m_Numbers[size_t{y} * m_Width + x], end - x, number);
            }
        }
    }
    if (isOverScene) {
        _FindInside(found);
    }
}

void Constants::_FindInside(uint8_t* found) const {
    uint8_t* const rowEnd = found + m_Width;
    const auto isElement = [](uint8_t texel) { return (texel & eIsElement) != 0; };
    for (uint8_t* first = found; first != rowEnd;) {
        first = std::find_if(first, rowEnd, isElement);
        uint8_t* const end = std::find_if_not(first, rowEnd, isElement);
        // The picture's border is none of theirs.
        const ptrdiff_t left = first == found ? 0 : m_Near;
        const ptrdiff_t right = end == rowEnd ? 0 : m_Near;
        for (ptrdiff_t i = left; i < end - first - right; ++i) {
            first[i] |= eIsInside;
        }
        first = end;
    }
}

void Constants::Draw(vDrawProgram::Texels& texels) const {
    texels.m_Colors[0] = {};
    vDrawProgram::RunRowsOfTexture(texels, m_Width, m_Height,
                                   [&](uint32_t first, uint32_t count, uint32_t x, uint32_t y) {
                                       if (m_Halo[3] > 0 && m_Glow.HasTexture()) {
                                           _DrawHalo(x, y, first, count, texels);
                                       }
                                       _DrawMarks(x, y, first, count, texels);
                                   });
}

void Constants::_DrawMarks(uint32_t x, uint32_t y, uint32_t first, uint32_t count,
                           vDrawProgram::Texels& texels) const {
    using Row = std::array<uint8_t, vDrawProgram::Texels::kMost>;
    const uint8_t* const own = &m_Found[size_t{y} * m_Width + x];
    const auto combine = [&](uint32_t reach, Row& row, const auto& operation) {
        for (uint32_t i = y - std::min(y, reach); i < std::min(y + reach + 1, m_Height); ++i) {
            const uint8_t* const other = &m_Found[size_t{i} * m_Width + x];
            std::transform(other, other + count, row.begin(), row.begin(), operation);
        }
    };
    Row greatest = {};
    combine(m_Far, greatest, [](uint8_t a, uint8_t b) { return std::max(a, b); });
    if (std::ranges::max(greatest) >> kNumberShift == 0) {
        return;  // most of a picture is far from marks
    }
    Row inside = {};
    if (std::any_of(own, own + count, [](uint8_t texel) { return (texel & eKind) == eOverScene; })) {
        std::copy_n(own, count, inside.begin());
        combine(m_Near, inside, [](uint8_t a, uint8_t b) -> uint8_t { return b & (a | ~eIsElement); });
    }
    for (uint32_t i = 0; i < count; ++i) {
        const size_t place = size_t{y} * m_Width + x + i;
        const uint8_t kind = own[i] & eKind;
        const uint8_t number = m_Numbers.empty() ? kind != 0 : m_Numbers[place];
        const uint8_t around = greatest[i] >> kNumberShift;
        // A usual edge lies half on the face that it belongs to.
        const bool isOnEdge =
            kind == eOverScene && (inside[i] & (eIsInside | eIsElement)) != (eIsInside | eIsElement);
        const bool isOutline = around != number || kind == eLine || isOnEdge;
        if (const Float4& outline = _GetLook(around).m_Outline; isOutline && outline[3] > 0) {
            texels.SetColor(first + i, outline);
        } else if (number != 0) {
            Float4 color = _GetLook(number).m_Scan;
            color[3] = !m_IsHidden.empty() && m_IsHidden[place] != 0 ? m_HiddenAlpha : color[3];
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
