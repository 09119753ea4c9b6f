#include "Kiln/programs/vPictureProgram.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <array>
#include <functional>
#include <vector>

using namespace vProgramMath;

namespace {

// Makes the picture of the highlighted elements from their map: the scan colour over them and an outline
// around them. Lines alone have the colour of the outline, which would run along both sides of them. Where
// the map's red is 1 there is no element; where its green is 0 there are only lines.
struct Constants : vPictureConstants {
    explicit Constants(const vProgramInputs& inputs)
        : vPictureConstants(inputs),
          m_Map(inputs.GetTexture("s_EyeMap", "s_EyeMap")),
          m_Outline(inputs.GetFloats<4>("u_OutlineColor")),
          m_Scan(inputs.GetFloats<4>("u_ScanEffectColor")),
          m_Far(inputs.GetTexels(2, kFarthest)) {
        m_Scan[3] = inputs.GetFloat("u_ScanEffectIntensity");
        ReadRows(m_Map, [this](uint32_t y, const std::vector<Float4>& texels) {
            _FindElements(texels, &m_Found[size_t{y} * m_Width]);
        });
    }

    void Draw(vDrawProgram::Texels& texels) const {
        texels.m_Colors[0] = {};
        vDrawProgram::RunRowsOfTexture(texels, m_Width, m_Height,
                                       [&](uint32_t first, uint32_t count, uint32_t x, uint32_t y) {
                                           _DrawPart(x, y, first, count, texels);
                                       });
    }

private:
    // Colours those texels from `first` on that have something to show. They lie at (x, y) and right of it.
    void _DrawPart(uint32_t x, uint32_t y, uint32_t first, uint32_t count,
                   vDrawProgram::Texels& texels) const {
        const auto getRow = [&](uint32_t row) { return &m_Found[size_t{row} * m_Width + x]; };
        std::array<uint8_t, vDrawProgram::Texels::kMost> beside = {};
        for (uint32_t row = y - std::min(y, m_Far); row < std::min(y + m_Far + 1, m_Height); ++row) {
            std::transform(getRow(row), getRow(row) + count, beside.begin(), beside.begin(), std::bit_or());
        }
        for (uint32_t i = 0; i < count; ++i) {
            if (beside[i] != 0) {
                texels.SetColor(first + i, (getRow(y)[i] & m_Scanned) != 0 ? m_Scan : m_Outline);
            }
        }
    }

    static constexpr uint32_t kFarthest = 64;
    enum : uint8_t { eBeside = 1, eLine = 2, eOther = 4 };

    // What each texel of a row shows, and whether it lies beside such a texel.
    void _FindElements(const std::vector<Float4>& texels, uint8_t* found) const {
        uint32_t end = 0;  // of the texels beside the last element
        for (uint32_t x = 0; x < m_Width; ++x) {
            if (texels[x][0] < 0.5f) {
                const uint32_t first = std::max(end, x - std::min(x, m_Far));
                end = std::min(x + m_Far + 1, m_Width);
                std::fill(found + first, found + end, eBeside);
                found[x] |= texels[x][1] < 0.5f ? eLine : eOther;
            }
        }
    }

    vTextureSampler m_Map;
    uint32_t m_Width = m_Map.GetWidth();
    uint32_t m_Height = m_Map.GetHeight();
    Float4 m_Outline;
    Float4 m_Scan;
    uint32_t m_Far;  // the outline's thickness
    // What has the scan colour: lines only where there is no outline, whose colour they would have.
    uint8_t m_Scanned = m_Outline[3] > 0 ? eOther : eOther | eLine;
    std::vector<uint8_t> m_Found = std::vector<uint8_t>(size_t{m_Width} * m_Height);
};

}  // namespace

const vMaterialProgram& GetHighlightProgram() {
    static const vPictureProgram<Constants> s_Program;
    return s_Program;
}
