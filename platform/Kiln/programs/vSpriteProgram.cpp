/*
 * Draws unlit triangles from vertices that bring their own colour. RunVertex hands coordinates and
 * colour on as varyings, and RunTexels multiplies that colour by an image and then its alpha by a
 * glyph texture. Constants reads both samplers from the inputs once, and later steps reach them
 * through the constants pointer. GetCoordinates says whether neighbouring coordinates are wanted,
 * and RunTexels asks it again so that the two agree.
 */
#include "Kiln/programs/vPrograms.h"

#include <algorithm>

using namespace vProgramMath;

namespace {

// In the order of the names that the constructor passes to its base.
enum Attribute : size_t { ePosition, eColor, eTexCoord };
// The coordinates take three places, u, v and a layer, so the colour starts at 3 and ends the 7
// varyings.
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
    uint32_t GetCoordinates(const void* constants) const override;
    bool IsUnlit(const void*) const override { return true; }
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;
};

}  // namespace

vSpriteProgram::vSpriteProgram() : vProgramOf({"_SBPosition", "_SBColor", "_SBTexCoord0"}, 7) {}

void vSpriteProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    Float4 position = input.m_Attributes[ePosition];
    // Whatever the attribute holds, w has to be 1 for the matrix to shift the point in full.
    position[3] = 1;
    output.m_Position = Transform(vDrawValues::Of(constants).m_WorldViewProjection, position);
    std::copy_n(input.m_Attributes[eTexCoord].begin(), 3, output.m_Varyings.begin() + eUV);
    std::copy_n(input.m_Attributes[eColor].begin(), 4, output.m_Varyings.begin() + eVertexColor);
}

uint32_t vSpriteProgram::GetCoordinates(const void* constants) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    // Both textures share one set of coordinates, so levels in either are enough to ask for
    // neighbours.
    return material.m_Image.HasLevels() || material.m_Glyphs.HasLevels() ? uint32_t{eUV} : kNone;
}

void vSpriteProgram::RunTexels(const void* constants, Texels& texels) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    const bool hasNeighbours = GetCoordinates(constants) != kNone;
    const auto getLayer = [&](uint32_t i) {
        constexpr float kMostLayers = 65536;
        const float layer = texels.m_Varyings[eUV + 2][i];
        // The limit comes before the cast, as a float beyond the range of uint32_t has no defined
        // conversion. 2.7 gives layer 2.
        return layer > 0 ? static_cast<uint32_t>(std::min(layer, kMostLayers)) : 0;  // 0 for a NaN
    };
    vTextureSampler::Colors samples;
    const auto sample = [&](const vTextureSampler& texture) {
        // Samples each run of equal layers in one call. Layers 2, 2, 5 give the runs 0 to 1 and 2
        // to 2; the test for the end comes first, so getLayer never reads past the last texel.
        for (uint32_t first = 0, end = 1; first < texels.m_Count; ++end) {
            if (end == texels.m_Count || getLayer(end) != getLayer(first)) {
                const auto get = [&](const auto& values) { return values.data() + first; };
                vTextureSampler::Places places = {get(texels.m_Varyings[eUV]),
                                                  get(texels.m_Varyings[eUV + 1])};
                if (hasNeighbours) {
                    places.m_RightU = get(texels.m_CoordinatesRight[0]);
                    places.m_RightV = get(texels.m_CoordinatesRight[1]);
                    places.m_NextU = get(texels.m_CoordinatesNext[0]);
                    places.m_NextV = get(texels.m_CoordinatesNext[1]);
                }
                texture.SampleGroup(places, getLayer(first), end - first, samples, first);
                first = end;
            }
        }
    };
    const auto multiply = [&](size_t channel, const Texels::Each<float>& factors) {
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            texels.m_Colors[0][channel][i] *= factors[i];
        }
    };
    std::copy_n(texels.m_Varyings.begin() + eVertexColor, 4, texels.m_Colors[0].begin());
    if (material.m_Image.HasTexture()) {
        sample(material.m_Image);
        for (size_t c = 0; c < (material.m_TakesAlpha ? 4 : 3); ++c) {
            multiply(c, samples[c]);
        }
    }
    if (material.m_Glyphs.HasTexture()) {
        sample(material.m_Glyphs);
        // The first channel is the coverage; it thins alpha and leaves the colour alone.
        multiply(3, samples[0]);
    }
}

const vMaterialProgram& GetSpriteProgram() {
    static const vSpriteProgram s_Program;
    return s_Program;
}
