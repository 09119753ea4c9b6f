#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

using namespace vProgramMath;

namespace {

// In place of normals, which texts don't have, stands what the floats of their anchor leave out.
enum Attribute : size_t { ePosition, eTexCoord, eAnchor, eAnchorRest };

struct Constants {
    Constants(const vProgramInputs& inputs, bool hasField)
        : m_IsOnScreen(inputs.HasOption(kOnScreen)),
          // The coverage of a letter on the screen has one texel for each pixel of the picture, also where
          // that is drawn larger than it is shown: nothing between two texels is part of it.
          m_Atlas(inputs.GetTexture("atlasTexture", "atlasSampler",
                                    m_IsOnScreen && !hasField ? vSampler::GetNearest() : vSampler::Desc{})),
          m_Color(inputs.GetFloats<4>("u_Color", {0, 0, 0, 1})),
          m_OutlineColor(inputs.GetFloats<4>("u_OutlineColor")),
          m_OutlineThreshold(inputs.GetFloat("u_OutlineThreshold")),
          m_Gamma(std::max(inputs.GetFloat("u_Gamma", 1), 0.01f)),
          m_Filter(inputs.GetFloats<16>("u_Filter")),
          m_HasDepthOfAnchor(inputs.GetTechnique() == "ZTest") {}

    // The draw's matrix leads to clip space by itself.
    static constexpr uint32_t kOnScreen = 22;

    bool m_IsOnScreen;
    vTextureSampler m_Atlas;
    Float4 m_Color;
    Float4 m_OutlineColor;
    float m_OutlineThreshold;  // of the field, below its edge
    float m_Gamma;
    std::array<float, 16>
        m_Filter;  // of a subpixel: its own weight, that of the next ones, and at 3 of those after
    bool m_HasDepthOfAnchor;
};

float ApplyGamma(const Constants& material, float coverage) {
    return material.m_Gamma == 1 ? coverage : std::pow(coverage, 1 / material.m_Gamma);
}

// How much of a texel lies inside the line where the field has the value.
float GetInside(float field, float edge, float softness) {
    return std::clamp((field - edge) / softness + 0.5f, 0.0f, 1.0f);
}

// What the field changes by from one texel of the picture to the next.
float GetSoftness(const Constants& material, const vDrawProgram::Texels& texels, uint32_t number) {
    constexpr float kFieldStep = 16.0f / 255.0f;  // from one texel of the atlas to the next
    const auto getWay = [&](const auto& to) {
        const float u = to[0][number] - texels.m_Varyings[0][number];
        const float v = to[1][number] - texels.m_Varyings[1][number];
        return std::hypot(u * static_cast<float>(material.m_Atlas.GetWidth()),
                          v * static_cast<float>(material.m_Atlas.GetHeight()));
    };
    return std::max(
        kFieldStep * std::max(getWay(texels.m_CoordinatesRight), getWay(texels.m_CoordinatesNext)), 1e-4f);
}

// Glyphs from a texture that holds their coverage, or the distance to their outline.
class vTextProgram final : public vMaterialProgram {
public:
    enum class Kind {
        Coverage,
        Subpixels,  // three coverages a pixel, side by side
        DistanceField,
    };

    explicit vTextProgram(Kind kind);

    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override {
        return std::make_shared<Constants>(inputs, m_Kind == Kind::DistanceField);
    }
    bool HasBack() const override { return false; }
    uint32_t GetCoordinates(const void*) const override { return m_Kind == Kind::DistanceField ? 0 : kNone; }
    bool IsUnlit(const void*) const override { return true; }
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;

private:
    static void _Cover(const Constants& material, Texels& texels);
    static bool _BlendSubpixels(const Constants& material, const float* uv, TexelOutput& output);
    static bool _BlendField(const Constants& material, const Texels& texels, const TexelInput& input,
                            TexelOutput& output);

    const Kind m_Kind;
};

}  // namespace

vTextProgram::vTextProgram(Kind kind)
    : vMaterialProgram({"_SBPosition", "_SBTexCoord0", "_SBAnchorPosition", "_SBNormal"}, 2), m_Kind(kind) {}

void vTextProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const auto& material = draw.GetMaterial<Constants>();
    Float4 position = input.m_Attributes[ePosition];
    position[3] = 1;
    _PutIntoView(material.m_IsOnScreen ? draw.m_World : draw.m_WorldViewProjection, position, input, output);
    if (material.m_HasDepthOfAnchor && input.m_HasAttribute[eAnchor]) {
        // Letters lie before the box that is drawn around them, but not before the near plane.
        constexpr double kBeforeBox = 2 * std::numeric_limits<float>::epsilon();
        vDrawProgram::Double4 anchor = {0, 0, 0, 1};
        for (size_t i = 0; i < 3; ++i) {
            anchor[i] = double{input.m_Attributes[eAnchor][i]} + input.m_Attributes[eAnchorRest][i];
        }
        anchor = Transform(draw.m_ViewProjection, anchor);
        const double depth = anchor[2] / anchor[3];
        output.m_Position[2] = (depth - (depth + 1) * kBeforeBox) * output.m_Position[3];
    }
    std::copy_n(input.m_Attributes[eTexCoord].begin(), 2, output.m_Varyings.begin());
}

// Each colour channel is blended by the coverage of its own subpixel.
bool vTextProgram::_BlendSubpixels(const Constants& material, const float* uv, TexelOutput& output) {
    const float weights[] = {material.m_Filter[3], material.m_Filter[1], material.m_Filter[0],
                             material.m_Filter[1], material.m_Filter[3]};
    const float step = 1 / static_cast<float>(material.m_Atlas.GetWidth());
    std::array<float, 7> coverages;
    for (size_t i = 0; i < coverages.size(); ++i) {
        coverages[i] = material.m_Atlas.Sample({uv[0] + (static_cast<float>(i) - 3) * step, uv[1], 0, 0})[0];
    }
    output.m_Color = material.m_Color;
    float most = 0;
    for (size_t channel = 0; channel < 3; ++channel) {
        const float coverage =
            std::inner_product(std::begin(weights), std::end(weights),
                               coverages.begin() + static_cast<std::ptrdiff_t>(channel), 0.0f);
        output.m_SecondColor[channel] = ApplyGamma(material, coverage) * material.m_Color[3];
        most = std::max(most, output.m_SecondColor[channel]);
    }
    output.m_Color[3] = output.m_SecondColor[3] = most;
    return most > 0;
}

void vTextProgram::RunTexels(const void* constants, Texels& texels) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    if (m_Kind == Kind::Coverage) {
        _Cover(material, texels);
        return;
    }
    RunEach(texels, [&](const TexelInput& input, TexelOutput& output) {
        return m_Kind == Kind::Subpixels ? _BlendSubpixels(material, input.m_Varyings, output)
                                         : _BlendField(material, texels, input, output);
    });
}

void vTextProgram::_Cover(const Constants& material, Texels& texels) {
    auto& colors = texels.m_Colors[0];
    material.m_Atlas.SampleGroup({texels.m_Varyings[0].data(), texels.m_Varyings[1].data()}, 0,
                                 texels.m_Count, colors);
    colors[3] = colors[0];  // the first channel is the coverage
    for (size_t c = 0; c < 3; ++c) {
        std::fill_n(colors[c].begin(), texels.m_Count, material.m_Color[c]);
    }
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        colors[3][i] = ApplyGamma(material, colors[3][i]) * material.m_Color[3];
        texels.m_IsDrawn[i] = colors[3][i] > 0;
    }
}

bool vTextProgram::_BlendField(const Constants& material, const Texels& texels, const TexelInput& input,
                               TexelOutput& output) {
    Float4& color = output.m_Color;
    color = material.m_Color;
    const float sample = material.m_Atlas.Sample({input.m_Varyings[0], input.m_Varyings[1]})[0];
    constexpr float kEdge = 0.5f;
    const float softness = GetSoftness(material, texels, input.m_Number);
    const float inside = GetInside(sample, kEdge, softness);
    if (material.m_OutlineThreshold > 0) {
        for (size_t i = 0; i < 4; ++i) {
            color[i] = std::lerp(material.m_OutlineColor[i], color[i], inside);
        }
        color[3] *= GetInside(sample, kEdge - material.m_OutlineThreshold, softness);
    } else {
        color[3] *= inside;
    }
    return color[3] > 0;
}

const vMaterialProgram& GetTextProgram() {
    static const vTextProgram s_Program(vTextProgram::Kind::Coverage);
    return s_Program;
}

const vMaterialProgram& GetSubpixelTextProgram() {
    static const vTextProgram s_Program(vTextProgram::Kind::Subpixels);
    return s_Program;
}

const vMaterialProgram& GetDistanceFieldTextProgram() {
    static const vTextProgram s_Program(vTextProgram::Kind::DistanceField);
    return s_Program;
}
