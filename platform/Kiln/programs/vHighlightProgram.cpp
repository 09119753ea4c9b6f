#include "Kiln/programs/vHighlightProgram.h"

#include "Kiln/programs/vMapProgram.h"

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
        const auto isInside = [](int place, uint32_t size) {
            return place >= 0 && static_cast<uint32_t>(place) < size;
        };
        return isInside(x, m_Map.GetWidth()) && isInside(y, m_Map.GetHeight()) &&
               m_Map.Load(static_cast<uint32_t>(x), static_cast<uint32_t>(y))[0] < 0.5f;
    }
    bool HasElementNear(int x, int y) const {
        constexpr int kThickness = 2;
        for (const int i : {-kThickness, 0, kThickness}) {
            for (const int j : {-kThickness, 0, kThickness}) {
                if (HasElement(x + i, y + j)) {
                    return true;
                }
            }
        }
        return false;
    }

    vTextureSampler m_Map;
    Float4 m_Outline;
    Float4 m_Scan;
    bool m_IsUpsideDown;
};

}  // namespace

const std::vector<std::string_view>& vHighlightProgram::GetAttributes() const {
    static const std::vector<std::string_view> s_Attributes = {"_SBPosition"};
    return s_Attributes;
}

std::shared_ptr<const void> vHighlightProgram::Bind(const vProgramInputs& inputs) const {
    return std::make_shared<Constants>(inputs);
}

void vHighlightProgram::RunVertex(const void* constants, const VertexInput& input,
                                  VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    vMapProgram::PlaceCorner(draw, draw.GetMaterial<Constants>().m_IsUpsideDown, input, output);
}

bool vHighlightProgram::RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    const int x = static_cast<int>(input.m_Varyings[0] * static_cast<float>(material.m_Map.GetWidth()));
    const int y = static_cast<int>(input.m_Varyings[1] * static_cast<float>(material.m_Map.GetHeight()));
    if (material.HasElement(x, y)) {
        output.m_Colors[0] = material.m_Scan;
    } else {
        output.m_Colors[0] = material.HasElementNear(x, y) ? material.m_Outline : Float4{};
    }
    return true;
}
