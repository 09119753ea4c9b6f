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
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
    bool RunsRows(const void* constants) const override;
    void RunRow(const void* constants, const RowInput& input, Float4* colors) const override;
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

bool vImageProgram::RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    if (!material.m_Image.HasTexture()) {
        return false;
    }
    RunRow(constants, {1, input.m_Varyings}, &output.m_Colors[0]);
    return material.Passes(output.m_Colors[0][3]);
}

bool vImageProgram::RunsRows(const void* constants) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    return material.m_Image.HasTexture() && material.m_AlphaFunction == eAlways;
}

void vImageProgram::RunRow(const void* constants, const RowInput& input, Float4* colors) const {
    const vTextureSampler& image = vDrawValues::Of(constants).GetMaterial<Constants>().m_Image;
    const auto getX = [&](size_t i) { return GetTexel(input.m_Varyings[2 * i], image.GetWidth()); };
    const uint32_t y = GetTexel(input.m_Varyings[1], image.GetHeight());
    // In a supersampled view several texels in a row show the same one.
    const size_t count = input.m_Count;
    const bool isSideBySide = getX(count - 1) - getX(0) == count - 1;
    for (size_t i = 0; i < count; i += isSideBySide ? count : 1) {
        image.LoadRow(getX(i), y, isSideBySide ? count : 1, colors + i);
    }
}

const vMaterialProgram& GetImageProgram() {
    static const vImageProgram s_Program;
    return s_Program;
}
