#include "Kiln/programs/vMapCorner.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <array>

using namespace vProgramMath;

namespace {

struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_Map(inputs.GetTexture("s_EyeMap", "s_EyeMap")),
          m_Outline(inputs.GetFloats<4>("u_OutlineColor")),
          m_Scan(inputs.GetFloats<4>("u_ScanEffectColor")),
          m_Far(inputs.GetTexels(2, kFarthest)),
          m_IsUpsideDown(inputs.HasOption("POSTEFFECT_INVERTY")) {
        m_Scan[3] = inputs.GetFloat("u_ScanEffectIntensity");
    }

    // Colours those texels from `first` on that have something to show. They lie at (x, y) and right of it.
    void DrawPart(int x, int y, uint32_t first, uint32_t count, vDrawProgram::Texels& texels) const {
        std::array<Row<bool>, 3> rows;
        const auto far = static_cast<int>(m_Far);
        bool hasElements = false;
        for (int i = 0; i < 3; ++i) {
            hasElements |= _FindElements(x - far, y + (i - 1) * far, count + 2 * m_Far, rows[i].data());
        }
        for (uint32_t i = 0; i < count && hasElements; ++i) {
            const auto isBeside = [this, i](const auto& row) {
                return row[i] || row[i + m_Far] || row[i + 2 * m_Far];
            };
            if (rows[1][i + m_Far]) {
                texels.SetColor(first + i, m_Scan);
            } else if (std::ranges::any_of(rows, isBeside)) {
                texels.SetColor(first + i, m_Outline);
            }
        }
    }

    static constexpr size_t kPart = vDrawProgram::Texels::kMost;

    vTextureSampler m_Map;
    int m_Width = static_cast<int>(m_Map.GetWidth());
    int m_Height = static_cast<int>(m_Map.GetHeight());
    Float4 m_Outline;
    Float4 m_Scan;
    uint32_t m_Far;  // the outline's thickness
    bool m_IsUpsideDown;

private:
    static constexpr uint32_t kFarthest = 64;
    template <class Texel>
    using Row = std::array<Texel, kPart + 2 * kFarthest>;

    // False when there is none.
    bool _FindElements(int x, int y, size_t count, bool* found) const {
        std::fill_n(found, count, false);
        const int first = std::max(x, 0);
        const int end = std::min(x + static_cast<int>(count), m_Width);
        if (y < 0 || y >= m_Height || first >= end) {
            return false;
        }
        Row<Float4> texels;
        m_Map.LoadRow(static_cast<uint32_t>(first), static_cast<uint32_t>(y),
                      static_cast<size_t>(end - first), texels.data());
        bool hasElements = false;
        for (int i = first; i < end; ++i) {
            found[i - x] = texels[i - first][0] < 0.5f;
            hasElements |= found[i - x];
        }
        return hasElements;
    }
};

// Makes the picture of the highlighted elements from their map: the scan colour over them and an outline
// around them. Where the map's red is 1 there is none.
class vHighlightProgram final : public vProgramOf<Constants> {
public:
    vHighlightProgram();
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;
};

}  // namespace

vHighlightProgram::vHighlightProgram() : vProgramOf({"_SBPosition"}, 2) {}

void vHighlightProgram::RunVertex(const void* constants, const VertexInput& input,
                                  VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    PlaceMapCorner(draw, draw.GetMaterial<Constants>().m_IsUpsideDown, input, output);
}

void vHighlightProgram::RunTexels(const void* constants, Texels& texels) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    texels.m_Colors[0] = {};
    RunRowsOfTexture(texels, material.m_Map.GetWidth(), material.m_Map.GetHeight(),
                     [&](uint32_t first, uint32_t count, uint32_t x, uint32_t y) {
                         material.DrawPart(static_cast<int>(x), static_cast<int>(y), first, count, texels);
                     });
}

const vMaterialProgram& GetHighlightProgram() {
    static const vHighlightProgram s_Program;
    return s_Program;
}
