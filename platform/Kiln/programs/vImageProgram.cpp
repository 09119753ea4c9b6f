#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <cmath>

using namespace vProgramMath;

namespace {

using Float2 = std::array<float, 2>;

// Comparisons of a texel's alpha with the limit.
enum AlphaFunction : int32_t { eGreater = 4, eGreaterOrEqual = 6, eAlways = 7 };

// The images of 2D and 3D drawing name their values apart; offsets of the first ones point down.
struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_Image(inputs.GetTexture("imageTexture", "sampler")),
          m_Size(inputs.GetFloats<2>("Image_Size", inputs.GetFloats<2>("u_ImageSize"))),
          m_Offset(inputs.GetFloats<2>("u_ImageOffset")),
          m_Viewport(
              inputs.GetFloats<2>("Image_Viewport", inputs.GetVariable<Float2>("ViewportSize", {1, 1}))),
          m_AlphaFunction(
              inputs.GetInt("Image_AlphaFunc", inputs.GetInt("u_ImageAlpha") != 0 ? eGreater : eAlways)),
          m_AlphaLimit(inputs.GetFloat("Image_AlphaLimit")) {
        const Float2 offset = inputs.GetFloats<2>("Image_Offset");
        m_Offset = {m_Offset[0] + offset[0], m_Offset[1] - offset[1]};
    }

    bool Passes(float alpha) const {
        return m_AlphaFunction == eGreater          ? alpha > m_AlphaLimit
               : m_AlphaFunction == eGreaterOrEqual ? alpha >= m_AlphaLimit
                                                    : true;
    }

    vTextureSampler m_Image;
    Float2 m_Size;
    Float2 m_Offset;
    Float2 m_Viewport;
    int32_t m_AlphaFunction;
    float m_AlphaLimit;
};

// Pictures that lie flat on the screen. All vertices stand at the anchor; their texture coordinates move them
// apart by the picture's size in pixels.
class vImageProgram final : public vProgramOf<Constants> {
public:
    vImageProgram();
    bool HasBack() const override { return false; }
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;
};

// The nearest one. A mix of several would blur icons, and give them a rim of the colour below their
// transparent texels.
uint32_t GetTexel(float coordinate, uint32_t count) {
    const float place = coordinate * static_cast<float>(count);
    return place > 0 ? std::min(static_cast<uint32_t>(place), count - 1) : 0;
}

}  // namespace

vImageProgram::vImageProgram() : vProgramOf({"_SBPosition", "_SBTexCoord0"}, 2) {}

void vImageProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const auto& material = draw.GetMaterial<Constants>();
    Float4 anchor = input.m_Attributes[0];
    anchor[3] = 1;
    _PutIntoView(draw.m_WorldViewProjection, anchor, input, output);
    const Float4& uv = input.m_Attributes[1];
    const double w = output.m_Position[3];
    for (size_t i = 0; i < 2; ++i) {
        // They begin at a whole pixel: the nearest one, where rounding doesn't decide in the middle of a
        // pixel.
        constexpr double kHalf = 0.51;
        const double pixel = 2 * w / material.m_Viewport[i];
        const double begin = (output.m_Position[i] + w) / pixel + material.m_Offset[i];
        output.m_Position[i] = (std::floor(begin + kHalf) + uv[i] * material.m_Size[i]) * pixel - w;
        output.m_Varyings[i] = uv[i];
    }
}

void vImageProgram::RunTexels(const void* constants, Texels& texels) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    const vTextureSampler& image = material.m_Image;
    if (!image.HasTexture()) {
        texels.m_IsDrawn.fill(0);
        return;
    }
    const auto getX = [&](uint32_t i) { return GetTexel(texels.m_Varyings[0][i], image.GetWidth()); };
    const auto getY = [&](uint32_t i) { return GetTexel(texels.m_Varyings[1][i], image.GetHeight()); };
    RunRows(texels, [&](uint32_t first, uint32_t count) {
        // In a supersampled view several texels in a row show the same one.
        const uint32_t last = first + count - 1;
        const bool isSideBySide = getX(last) - getX(first) == count - 1 && getY(first) == getY(last);
        const uint32_t part = isSideBySide ? count : 1;
        std::array<Float4, Texels::kMost> colors;
        for (uint32_t i = first; i <= last; i += part) {
            image.LoadRow(getX(i), getY(i), part, colors.data() + i);
        }
        for (uint32_t i = first; i <= last; ++i) {
            texels.SetColor(i, colors[i]);
            texels.m_IsDrawn[i] = material.Passes(colors[i][3]);
        }
    });
}

const vMaterialProgram& GetImageProgram() {
    static const vImageProgram s_Program;
    return s_Program;
}
