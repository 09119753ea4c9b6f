#include "Kiln/programs/vPictureProgram.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>

using namespace vProgramMath;

namespace {

// Where a pixel has several texels, all of them are that of the map: else the picture would be blurred.
vSampler::Desc GetSampler(const vProgramInputs& inputs) {
    const bool isNearest = inputs.m_Samples > 1 || inputs.GetTechnique().ends_with("Nearest");
    return isNearest ? vSampler::GetNearest() : vSampler::Desc{};
}

// An effect that has several textures, or another name for its map, declares which one is the map.
const char* GetMapName(const vProgramInputs& inputs) {
    const std::vector<std::string>& names = inputs.GetTextureNames();
    return names.empty() ? "s_SourceTex" : names.front().c_str();
}

using Texels = vDrawProgram::Texels;

struct Constants : vPictureConstants {
    explicit Constants(const vProgramInputs& inputs)
        : vPictureConstants(inputs),
          m_Part(inputs.FindTexture(GetMapName(inputs))),
          m_Map(inputs.GetTexture(GetMapName(inputs), "s_SourceTex", GetSampler(inputs))),
          m_Depths(inputs.GetTexture("s_SourceZMap", "s_SourceZMap", vSampler::GetNearest())),
          m_Scale(static_cast<uint32_t>(std::max(inputs.GetOption("SSScale"), 1))),
          m_Color(inputs.GetFloats<4>("u_Color", {1, 1, 1, 1})),
          m_Layer(static_cast<uint32_t>(std::max(inputs.GetOption("SOURCE_ARRAY_ID"), 0)) + inputs.GetView()),
          m_IsAlphaMap(inputs.GetTechnique() == "AlphaMap") {}

    void Draw(Texels& texels) const;
    bool IsColored() const { return m_IsAlphaMap || m_Color != Float4{1, 1, 1, 1}; }

    vTexturePart m_Part;  // that is the map
    vTextureSampler m_Map;
    vTextureSampler m_Depths;  // of what the map shows; without, it lies in front of everything
    uint32_t m_Scale;          // of a supersampled map: so many of its texels side by side make one
    Float4 m_Color;
    uint32_t m_Layer;   // each view has its own, as far as there are some
    bool m_IsAlphaMap;  // which tells only where the colour is

private:
    void _SampleMap(Texels& texels) const;
};

// Draws a map, a colour or a map times a colour over a rectangle of the targets. A map with depths is tested
// like a part.
class vMapProgram final : public vPictureProgram<Constants> {
public:
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    std::optional<vTexturePart> GetShownTexture(const void* material) const override;
    bool MovesTexels(const void* constants) const override;
};

// A sample lies between 2 x 2 texels and gives their mean. Larger squares take several.
void Constants::_SampleMap(Texels& texels) const {
    auto& colors = texels.m_Colors[0];
    const uint32_t side = (m_Scale + 1) / 2;
    const auto sample = [&](const float* u, const float* v, auto& samples) {
        m_Map.SampleGroup({u, v}, m_Layer, texels.m_Count, samples);
    };
    if (side == 1) {
        sample(texels.m_Varyings[0].data(), texels.m_Varyings[1].data(), colors);
        return;
    }
    const auto getOffset = [&](uint32_t i, uint32_t size) {
        const float place = (static_cast<float>(i) + 0.5f) / static_cast<float>(side) - 0.5f;
        return place * static_cast<float>(m_Scale) / static_cast<float>(size);
    };
    const float weight = 1 / static_cast<float>(side * side);
    colors = {};
    for (uint32_t i = 0; i < side * side; ++i) {
        const float offsetU = getOffset(i % side, m_Map.GetWidth());
        const float offsetV = getOffset(i / side, m_Map.GetHeight());
        Texels::Each<float> u;
        Texels::Each<float> v;
        for (uint32_t k = 0; k < texels.m_Count; ++k) {
            u[k] = texels.m_Varyings[0][k] + offsetU;
            v[k] = texels.m_Varyings[1][k] + offsetV;
        }
        vTextureSampler::Colors samples;
        sample(u.data(), v.data(), samples);
        for (size_t c = 0; c < colors.size(); ++c) {
            for (uint32_t k = 0; k < texels.m_Count; ++k) {
                colors[c][k] += samples[c][k] * weight;
            }
        }
    }
}

void Constants::Draw(Texels& texels) const {
    auto& colors = texels.m_Colors[0];
    if (!m_Map.HasTexture()) {
        for (size_t c = 0; c < colors.size(); ++c) {
            colors[c].fill(m_Color[c]);
        }
    } else {
        _SampleMap(texels);
        for (size_t c = 0; c < colors.size() && IsColored(); ++c) {
            for (uint32_t i = 0; i < texels.m_Count; ++i) {
                colors[c][i] = (m_IsAlphaMap && c < 3 ? 1 : colors[c][i]) * m_Color[c];
            }
        }
    }
    if (m_Depths.HasTexture()) {
        vTextureSampler::Colors depths;
        m_Depths.SampleGroup({texels.m_Varyings[0].data(), texels.m_Varyings[1].data()}, m_Layer,
                             texels.m_Count, depths);
        texels.m_Depths = depths[0];
    }
}

}  // namespace

std::shared_ptr<const void> vMapProgram::Bind(const vProgramInputs& inputs) const {
    const auto constants = std::make_shared<Constants>(inputs);
    // Without the map that it declares an effect has nothing to add.
    return inputs.GetTextureNames().empty() || constants->m_Map.HasTexture() ? constants : nullptr;
}

std::optional<vTexturePart> vMapProgram::GetShownTexture(const void* material) const {
    const auto& constants = *static_cast<const Constants*>(material);
    vTexturePart part = constants.m_Part;
    part.m_FirstLayer += constants.m_Layer;
    const bool isCopied = constants.m_Layer < part.m_LayerCount && constants.m_Scale == 1 &&
                          !constants.m_IsUpsideDown && !constants.IsColored() &&
                          !constants.m_Map.HasLevels() && !constants.m_Depths.HasTexture();
    return isCopied ? std::optional(part) : std::nullopt;
}

bool vMapProgram::MovesTexels(const void* constants) const {
    return vDrawValues::Of(constants).GetMaterial<Constants>().m_Depths.HasTexture();
}

const vMaterialProgram& GetMapProgram() {
    static const vMapProgram s_Program;
    return s_Program;
}
