#include "Kiln/programs/vMapCorner.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <functional>

using namespace vProgramMath;

namespace {

vSampler::Desc GetSampler(std::string_view technique) {
    vSampler::Desc sampler;
    if (technique.ends_with("Nearest")) {
        sampler.MagFilter = sampler.MinFilter = sampler.MipFilter = vFilter::Nearest;
    }
    return sampler;
}

// An effect that has several textures, or another name for its map, declares which one is the map.
const char* GetMapName(const vProgramInputs& inputs) {
    const std::vector<std::string>& names = inputs.GetTextureNames();
    return names.empty() ? "s_SourceTex" : names.front().c_str();
}

struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_Map(inputs.GetTexture(GetMapName(inputs), "s_SourceTex", GetSampler(inputs.GetTechnique()))),
          m_Depths(inputs.GetTexture("s_SourceZMap", "s_SourceZMap", GetSampler("ReplaceNearest"))),
          m_Scale(static_cast<uint32_t>(std::max(inputs.GetOption("SSScale"), 1))),
          m_Color(inputs.GetFloats<4>("u_Color", {1, 1, 1, 1})),
          m_Layer(static_cast<uint32_t>(std::max(inputs.GetOption("SOURCE_ARRAY_ID"), 0)) + inputs.GetView()),
          m_IsUpsideDown(inputs.HasOption("POSTEFFECT_INVERTY")),
          m_IsAlphaMap(inputs.GetTechnique() == "AlphaMap") {}

    vTextureSampler m_Map;
    vTextureSampler m_Depths;  // of what the map shows; without, it lies in front of everything
    uint32_t m_Scale;          // of a supersampled map: so many of its texels side by side make one
    Float4 m_Color;
    uint32_t m_Layer;  // each view has its own, as far as there are some
    bool m_IsUpsideDown;
    bool m_IsAlphaMap;  // which tells only where the colour is
};

// Draws a map, a colour or a map times a colour over a rectangle of the targets. A map with depths is tested
// like a part.
class vMapProgram final : public vProgramOf<Constants> {
public:
    vMapProgram();
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    bool MovesTexels(const void* constants) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
    bool RunsRows(const void* constants) const override { return !MovesTexels(constants); }
    void RunRow(const void* constants, const RowInput& input, Float4* colors) const override;
};

// A sample lies between 2 x 2 texels and gives their mean. Larger squares take several.
void SampleMap(const Constants& material, const vDrawProgram::RowInput& input, Float4* colors) {
    const uint32_t side = (material.m_Scale + 1) / 2;
    if (side == 1) {
        material.m_Map.SampleRow(input.m_Varyings, material.m_Layer, input.m_Count, colors);
        return;
    }
    const auto getOffset = [&](uint32_t i, uint32_t texels) {
        const float place = (static_cast<float>(i) + 0.5f) / static_cast<float>(side) - 0.5f;
        return place * static_cast<float>(material.m_Scale) / static_cast<float>(texels);
    };
    const float weight = 1 / static_cast<float>(side * side);
    std::vector<float> places(size_t{2} * input.m_Count);
    std::vector<Float4> samples(input.m_Count);
    std::fill_n(colors, input.m_Count, Float4{});
    for (uint32_t i = 0; i < side * side; ++i) {
        const float u = getOffset(i % side, material.m_Map.GetWidth());
        const float v = getOffset(i / side, material.m_Map.GetHeight());
        for (size_t k = 0; k < places.size(); k += 2) {
            places[k] = input.m_Varyings[k] + u;
            places[k + 1] = input.m_Varyings[k + 1] + v;
        }
        material.m_Map.SampleRow(places.data(), material.m_Layer, samples.size(), samples.data());
        for (size_t k = 0; k < samples.size(); ++k) {
            for (size_t c = 0; c < 4; ++c) {
                colors[k][c] += samples[k][c] * weight;
            }
        }
    }
}

}  // namespace

vMapProgram::vMapProgram() : vProgramOf({"_SBPosition"}, 2) {}

std::shared_ptr<const void> vMapProgram::Bind(const vProgramInputs& inputs) const {
    const auto constants = std::make_shared<Constants>(inputs);
    // Without the map that it declares an effect has nothing to add.
    return inputs.GetTextureNames().empty() || constants->m_Map.HasTexture() ? constants : nullptr;
}

bool vMapProgram::MovesTexels(const void* constants) const {
    return vDrawValues::Of(constants).GetMaterial<Constants>().m_Depths.HasTexture();
}

void vMapProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    PlaceMapCorner(draw, draw.GetMaterial<Constants>().m_IsUpsideDown, input, output);
}

bool vMapProgram::RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const {
    RunRow(constants, {1, input.m_Varyings}, &output.m_Colors[0]);
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    if (material.m_Depths.HasTexture()) {
        output.m_Depth =
            material.m_Depths.Sample({input.m_Varyings[0], input.m_Varyings[1], 0, material.m_Layer})[0];
    }
    return true;
}

void vMapProgram::RunRow(const void* constants, const RowInput& input, Float4* colors) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    if (!material.m_Map.HasTexture()) {
        std::fill_n(colors, input.m_Count, material.m_Color);
        return;
    }
    SampleMap(material, input, colors);
    if (material.m_IsAlphaMap) {
        std::for_each_n(colors, input.m_Count, [](Float4& color) { std::fill_n(color.begin(), 3, 1.0f); });
    }
    if (material.m_Color != Float4{1, 1, 1, 1}) {
        std::for_each_n(colors, input.m_Count, [&](Float4& color) {
            std::transform(color.begin(), color.end(), material.m_Color.begin(), color.begin(),
                           std::multiplies());
        });
    }
}

const vMaterialProgram& GetMapProgram() {
    static const vMapProgram s_Program;
    return s_Program;
}
