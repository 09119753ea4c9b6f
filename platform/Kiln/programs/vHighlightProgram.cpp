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

    // Colours of `count` texels from (x, y) on, at most kPart.
    void DrawPart(int x, int y, size_t count, Float4* colors) const {
        std::array<Row<bool>, 3> rows;
        const auto far = static_cast<int>(m_Far);
        bool hasElements = false;
        for (int i = 0; i < 3; ++i) {
            hasElements |= _FindElements(x - far, y + (i - 1) * far, count + 2 * m_Far, rows[i].data());
        }
        std::fill_n(colors, count, Float4{});
        for (size_t i = 0; i < count && hasElements; ++i) {
            const auto isBeside = [this, i](const auto& row) {
                return row[i] || row[i + m_Far] || row[i + 2 * m_Far];
            };
            if (rows[1][i + m_Far]) {
                colors[i] = m_Scan;
            } else if (std::ranges::any_of(rows, isBeside)) {
                colors[i] = m_Outline;
            }
        }
    }

    static constexpr size_t kPart = 64;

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
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
    bool RunsRows(const void*) const override { return true; }
    void RunRow(const void* constants, const RowInput& input, Float4* colors) const override;
};

}  // namespace

vHighlightProgram::vHighlightProgram() : vProgramOf({"_SBPosition"}, 2) {}

void vHighlightProgram::RunVertex(const void* constants, const VertexInput& input,
                                  VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    PlaceMapCorner(draw, draw.GetMaterial<Constants>().m_IsUpsideDown, input, output);
}

bool vHighlightProgram::RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const {
    RunRow(constants, {1, input.m_Varyings}, &output.m_Colors[0]);
    return true;
}

void vHighlightProgram::RunRow(const void* constants, const RowInput& input, Float4* colors) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    const auto getX = [&](size_t i) {
        return static_cast<int>(input.m_Varyings[2 * i] * static_cast<float>(material.m_Width));
    };
    const auto getY = [&](size_t i) {
        return static_cast<int>(input.m_Varyings[2 * i + 1] * static_cast<float>(material.m_Height));
    };
    // A picture of another size than the map has texels that aren't side by side there.
    const size_t last = input.m_Count - 1;
    const bool isSideBySide = getX(last) - getX(0) == static_cast<int>(last) && getY(0) == getY(last);
    const size_t part = isSideBySide ? Constants::kPart : 1;
    for (size_t i = 0; i < input.m_Count; i += part) {
        material.DrawPart(getX(i), getY(i), std::min(input.m_Count - i, part), colors + i);
    }
}

const vMaterialProgram& GetHighlightProgram() {
    static const vHighlightProgram s_Program;
    return s_Program;
}
