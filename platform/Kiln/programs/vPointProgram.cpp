#include "Kiln/programs/vClippingPlanes.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>

using namespace vProgramMath;

namespace {

enum Attribute : size_t { ePosition, eColor };

struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_Color(inputs.GetFloats<4>("u_DiffuseColor", {1, 1, 1, 1})),
          m_Size(inputs.GetFloat("u_PointSize", 1)),
          m_HasVertexColors(inputs.HasOption(vShaderOptions::eVertexColors)),
          m_Clipping(inputs) {
        if (inputs.HasOption("MarkerTexture")) {
            m_Marker = inputs.GetTexture("markerTexture", "markerSampler");
        }
    }

    Float4 m_Color;
    float m_Size;
    bool m_HasVertexColors;
    vTextureSampler m_Marker;
    vClippingPlanes m_Clipping;
};

// Points of a size in pixels, with the shape of their marker texture.
class vPointProgram final : public vProgramOf<Constants> {
public:
    vPointProgram();
    uint32_t GetClipDistanceCount(const void* constants) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
};

}  // namespace

vPointProgram::vPointProgram() : vProgramOf({"_SBPosition", "_SBColor"}, 4) {}

uint32_t vPointProgram::GetClipDistanceCount(const void* constants) const {
    return vDrawValues::Of(constants).GetMaterial<Constants>().m_Clipping.GetCount();
}

void vPointProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const auto& material = draw.GetMaterial<Constants>();
    Float4 position = input.m_Attributes[ePosition];
    position[3] = 1;
    output.m_Position = Transform(draw.m_WorldViewProjection, position);
    output.m_PointSize = material.m_Size;
    material.m_Clipping.Clip(Transform(draw.m_WorldView, position), output);
    const bool hasColor = material.m_HasVertexColors && input.m_HasAttribute[eColor];
    std::ranges::copy(hasColor ? input.m_Attributes[eColor] : material.m_Color, output.m_Varyings.begin());
}

bool vPointProgram::RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    std::copy_n(input.m_Varyings, 4, output.m_Colors[0].begin());
    // The texture begins with the marker's upper row, and is dark where there is no marker.
    constexpr float kLimit = 0.5f;
    return !material.m_Marker.HasTexture() ||
           material.m_Marker.Sample({input.m_PointX, 1 - input.m_PointY, 0, 0})[3] >= kLimit;
}

const vMaterialProgram& GetPointProgram() {
    static const vPointProgram s_Program;
    return s_Program;
}
