#include "Kiln/programs/vPrograms.h"

#include <algorithm>

using namespace vProgramMath;

namespace {

enum Attribute : size_t { ePosition, eColor, eTexCoord };
enum Varying : size_t { eUV = 0, eVertexColor = 3 };

struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_TakesAlpha(inputs.GetInt("u_TextureAlphaOnOff") != 0) {
        if (inputs.GetInt("u_TexturingOnOff") != 0) {
            m_Image = inputs.GetTexture("vidTexture", "vidTextureSampler");
            m_Glyphs = inputs.GetTexture("vidFreeTypeTexture", "vidFreeTypeTextureSampler");
        }
    }

    vTextureSampler m_Image;
    vTextureSampler m_Glyphs;
    bool m_TakesAlpha;
};

// Coloured vertices times an image and the coverage of a glyph, for hosts that fill their vertices
// themselves.
class vSpriteProgram final : public vProgramOf<Constants> {
public:
    vSpriteProgram();
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;
};

}  // namespace

vSpriteProgram::vSpriteProgram() : vProgramOf({"_SBPosition", "_SBColor", "_SBTexCoord0"}, 7) {}

void vSpriteProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    Float4 position = input.m_Attributes[ePosition];
    position[3] = 1;
    output.m_Position = Transform(vDrawValues::Of(constants).m_WorldViewProjection, position);
    std::copy_n(input.m_Attributes[eTexCoord].begin(), 3, output.m_Varyings.begin() + eUV);
    std::copy_n(input.m_Attributes[eColor].begin(), 4, output.m_Varyings.begin() + eVertexColor);
}

void vSpriteProgram::RunTexels(const void* constants, Texels& texels) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    RunEach(texels, [&](const TexelInput& input, TexelOutput& output) {
        Float4& color = output.m_Color;
        std::copy_n(input.m_Varyings + eVertexColor, 4, color.begin());
        const float* const uv = input.m_Varyings + eUV;
        constexpr float kMostLayers = 65536;
        const float layer = uv[2] > 0 ? std::min(uv[2], kMostLayers) : 0;  // 0 for a NaN
        const vTextureSampler::Place place = {uv[0], uv[1], 0, static_cast<uint32_t>(layer)};
        if (material.m_Image.HasTexture()) {
            const Float4 texel = material.m_Image.Sample(place);
            for (size_t i = 0; i < (material.m_TakesAlpha ? 4 : 3); ++i) {
                color[i] *= texel[i];
            }
        }
        if (material.m_Glyphs.HasTexture()) {
            color[3] *= material.m_Glyphs.Sample(place)[0];
        }
        return true;
    });
}

const vMaterialProgram& GetSpriteProgram() {
    static const vSpriteProgram s_Program;
    return s_Program;
}
