#include "Kiln/programs/vPictureProgram.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

using namespace vProgramMath;

namespace {

// A step of the halo around highlighted elements: the first one takes them from their map, the others what
// the one before has left. Each spreads it by the halo's size. The alpha says how much is there; the other
// channels have the colours of elements that don't look like all others, from 0.5 to 1.
struct Constants : vPictureConstants {
    explicit Constants(const vProgramInputs& inputs)
        : vPictureConstants(inputs),
          m_Source(inputs.GetTexture("s_EyeMap", "s_EyeMap")),
          m_Colors(inputs.m_MarkColors.begin(), inputs.m_MarkColors.end()),
          m_IsFirst(inputs.GetTechnique() == "FirstPass"),
          m_FirstChannel(inputs.HasOption("MultiColorHighlight") ? 0 : 3),
          m_Far(inputs.GetTexels(inputs.GetFloat("u_HaloSize"), kFarthest)) {
        for (size_t c = m_FirstChannel; c < 4; ++c) {
            m_Sums[c] = std::make_unique_for_overwrite<float[]>(size_t{m_Width} * m_Height);
        }
        ReadRows(m_Source, [this](uint32_t y, std::vector<Float4>& texels) { _AddRow(y, texels); });
    }

    void Draw(vDrawProgram::Texels& texels) const {
        texels.m_Colors[0] = {};
        const auto side = static_cast<float>(2 * m_Far + 1);
        vDrawProgram::RunRowsOfTexture(
            texels, m_Width, m_Height, [&](uint32_t first, uint32_t count, uint32_t x, uint32_t y) {
                for (uint32_t row = y - std::min(y, m_Far); row < std::min(y + m_Far + 1, m_Height); ++row) {
                    for (size_t c = m_FirstChannel; c < 4 && m_IsUsed[row]; ++c) {
                        const float* const sums = &m_Sums[c][size_t{row} * m_Width + x];
                        float* const colors = &texels.m_Colors[0][c][first];
                        for (uint32_t i = 0; i < count; ++i) {
                            colors[i] += sums[i] / (side * side);
                        }
                    }
                }
            });
    }

private:
    static constexpr uint32_t kFarthest = 64;

    Float4 _GetElement(const Float4& texel) const {
        if (!m_IsFirst) {
            return texel;
        }
        if (texel[0] >= 0.5f) {
            return {};
        }
        const auto number = static_cast<size_t>(texel[0] * 255 + 0.5f);
        if (number - 1 >= m_Colors.size()) {
            return {0, 0, 0, 1};
        }
        const Float4& color = m_Colors[number - 1];
        return {(1 + color[0]) / 2, (1 + color[1]) / 2, (1 + color[2]) / 2, 1};
    }

    // Each sum is that of the texels within reach in the row.
    void _AddRow(uint32_t y, std::vector<Float4>& texels) {
        std::ranges::transform(texels, texels.begin(),
                               [this](const Float4& texel) { return _GetElement(texel); });
        m_IsUsed[y] = std::ranges::any_of(texels, [](const Float4& texel) { return texel[3] > 0; });
        for (size_t c = m_FirstChannel; c < 4 && m_IsUsed[y]; ++c) {
            float* const sums = &m_Sums[c][size_t{y} * m_Width];
            double sum = 0;
            for (uint32_t x = 0; x < m_Width + m_Far; ++x) {
                sum += x < m_Width ? texels[x][c] : 0;
                sum -= x > 2 * m_Far ? texels[x - 2 * m_Far - 1][c] : 0;
                if (x >= m_Far) {
                    sums[x - m_Far] = static_cast<float>(sum);
                }
            }
        }
    }

    vTextureSampler m_Source;
    uint32_t m_Width = m_Source.GetWidth();
    uint32_t m_Height = m_Source.GetHeight();
    std::vector<Float4> m_Colors;  // of single elements
    bool m_IsFirst;
    size_t m_FirstChannel;
    uint32_t m_Far;
    std::array<std::unique_ptr<float[]>, 4> m_Sums;
    std::vector<uint8_t> m_IsUsed = std::vector<uint8_t>(m_Height);  // rows with something in them
};

}  // namespace

const vMaterialProgram& GetGlowProgram() {
    static const vPictureProgram<Constants> s_Program;
    return s_Program;
}
