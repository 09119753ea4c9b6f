#include "Kiln/programs/vMapCorner.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <utility>

using namespace vProgramMath;

namespace {

struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_Map(inputs.GetTexture("s_EyeMap", "s_EyeMap")),
          m_Outline(inputs.GetFloats<4>("u_OutlineColor")),
          m_Scan(inputs.GetFloats<4>("u_ScanEffectColor")),
          m_IsUpsideDown(inputs.HasOption("POSTEFFECT_INVERTY")) {
        m_Scan[3] = inputs.GetFloat("u_ScanEffectIntensity");
    }

    bool HasElement(int x, int y) const {
        return x >= 0 && x < m_Width && y >= 0 && y < m_Height &&
               m_Map.Load(static_cast<uint32_t>(x), static_cast<uint32_t>(y))[0] < 0.5f;
    }
    // For a place without one.
    bool HasElementNear(int x, int y) const {
        constexpr int kFar = 2;  // the outline's thickness
        constexpr std::pair<int, int> kSteps[] = {{-kFar, -kFar}, {0, -kFar},    {kFar, -kFar}, {-kFar, 0},
                                                  {kFar, 0},      {-kFar, kFar}, {0, kFar},     {kFar, kFar}};
        return std::ranges::any_of(
            kSteps, [&](const auto& step) { return HasElement(x + step.first, y + step.second); });
    }

    vTextureSampler m_Map;
    int m_Width = static_cast<int>(m_Map.GetWidth());
    int m_Height = static_cast<int>(m_Map.GetHeight());
    Float4 m_Outline;
    Float4 m_Scan;
    bool m_IsUpsideDown;
};

// Makes the picture of the highlighted elements from their map: the scan colour over them and an outline
// around them. Where the map's red is 1 there is none.
class vHighlightProgram final : public vProgramOf<Constants> {
public:
    vHighlightProgram();
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
};

}  // namespace

vHighlightProgram::vHighlightProgram() : vProgramOf({"_SBPosition"}, 2) {}

void vHighlightProgram::RunVertex(const void* constants, const VertexInput& input,
                                  VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    PlaceMapCorner(draw, draw.GetMaterial<Constants>().m_IsUpsideDown, input, output);
}

bool vHighlightProgram::RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    const int x = static_cast<int>(input.m_Varyings[0] * static_cast<float>(material.m_Width));
    const int y = static_cast<int>(input.m_Varyings[1] * static_cast<float>(material.m_Height));
    if (material.HasElement(x, y)) {
        output.m_Colors[0] = material.m_Scan;
    } else {
        output.m_Colors[0] = material.HasElementNear(x, y) ? material.m_Outline : Float4{};
    }
    return true;
}

const vMaterialProgram& GetHighlightProgram() {
    static const vHighlightProgram s_Program;
    return s_Program;
}
