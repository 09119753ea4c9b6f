#include "Kiln/programs/vMapProgram.h"

#include <algorithm>

using namespace vProgramMath;

namespace {

vSampler::Desc GetSampler(std::string_view technique) {
    vSampler::Desc sampler;
    if (technique == "ReplaceNearest") {
        sampler.MagFilter = sampler.MinFilter = sampler.MipFilter = vFilter::Nearest;
    }
    return sampler;
}

struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_Map(inputs.GetTexture("s_SourceTex", "s_SourceTex", GetSampler(inputs.GetTechnique()))),
          m_Color(inputs.GetFloats<4>("u_Color", {1, 1, 1, 1})),
          m_Layer(static_cast<uint32_t>(std::max(inputs.GetOption("SOURCE_ARRAY_ID"), 0)) + inputs.GetView()),
          m_IsUpsideDown(inputs.HasOption("POSTEFFECT_INVERTY")) {}

    vTextureSampler m_Map;
    Float4 m_Color;
    uint32_t m_Layer;  // each view has its own, as far as there are some
    bool m_IsUpsideDown;
};

}  // namespace

vMapProgram::vMapProgram() : vMaterialProgram({"_SBPosition"}, 2) {}

std::shared_ptr<const void> vMapProgram::Bind(const vProgramInputs& inputs) const {
    return std::make_shared<Constants>(inputs);
}

void vMapProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    PlaceCorner(draw, draw.GetMaterial<Constants>().m_IsUpsideDown, input, output);
}

void vMapProgram::PlaceCorner(const vDrawValues& draw, bool isUpsideDown, const VertexInput& input,
                              VertexOutput& output) {
    const Float4& corner = input.m_Attributes[0];
    output.m_Position = Transform(draw.m_World, {corner[0], corner[1], 0, 1});
    output.m_Varyings[0] = corner[0];
    output.m_Varyings[1] = isUpsideDown ? 1 - corner[1] : corner[1];
}

bool vMapProgram::RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    Float4& color = output.m_Colors[0];
    color = material.m_Color;
    if (material.m_Map.HasTexture()) {
        const Float4 texel =
            material.m_Map.Sample({input.m_Varyings[0], input.m_Varyings[1], 0, material.m_Layer});
        std::transform(color.begin(), color.end(), texel.begin(), color.begin(), std::multiplies());
    }
    return true;
}
