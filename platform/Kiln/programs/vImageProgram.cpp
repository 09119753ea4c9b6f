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
        const Float2 sides = {static_cast<float>(m_Image.GetWidth()),
                              static_cast<float>(m_Image.GetHeight())};
        for (size_t i = 0; i < sides.size(); ++i) {
            const float scale = m_Size[i] * inputs.m_PixelScale / sides[i];
            m_Step[i] = std::min(sides[i], 1 / scale);  // also for a NaN
            m_IsMixed |= scale != std::round(scale);
        }
    }

    bool Passes(float alpha) const {
        return m_AlphaFunction == eGreater          ? alpha > m_AlphaLimit
               : m_AlphaFunction == eGreaterOrEqual ? alpha >= m_AlphaLimit
                                                    : true;
    }

    vTextureSampler m_Image;
    Float2 m_Size;
    Float2 m_Offset;
    Float2 m_Step;           // from one texel that is drawn to the next, in texels of the image
    bool m_IsMixed = false;  // otherwise each shows a single one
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
    bool IsUnlit(const void*) const override { return true; }
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;
};

// The texels of the image's rows or columns that one that is drawn covers, and how much of each. So borders
// are as wide everywhere, and nothing is blurred more than it has to be.
struct Covered {
    Covered(float coordinate, float step, uint32_t count) {
        const auto size = static_cast<float>(count);
        const float reach = step * 0.495f;  // rounding adds no further one
        const float center = std::clamp(coordinate * size, reach, size - reach);
        m_From = center - reach;
        m_To = center + reach;
        m_Scale = 1 / (2 * reach);
        m_Begin = static_cast<uint32_t>(m_From);
        m_End = std::min(static_cast<uint32_t>(m_To) + 1, count);
    }

    float GetShare(uint32_t texel) const {
        const auto place = static_cast<float>(texel);
        return (std::min(m_To, place + 1) - std::max(m_From, place)) * m_Scale;
    }

    float m_From;
    float m_To;
    float m_Scale;
    uint32_t m_Begin;
    uint32_t m_End;
};

// Of texels whose places follow each other in a row of the image. Colours count by their alpha, as what is
// transparent may have any.
void MixRow(const Constants& material, const float* u, float v, uint32_t count, Float4* colors) {
    constexpr float kLeast = 1e-4f;  // they are seen where the alpha isn't looked at
    const vTextureSampler& image = material.m_Image;
    const auto getColumns = [&](uint32_t i) { return Covered(u[i], material.m_Step[0], image.GetWidth()); };
    const uint32_t begin = getColumns(0).m_Begin;
    const uint32_t width = getColumns(count - 1).m_End - begin;
    thread_local std::vector<Float4> row;  // made once, as texels also come one by one
    thread_local std::vector<Float4> sums;
    row.resize(width);
    sums.assign(width, {});
    const Covered rows(v, material.m_Step[1], image.GetHeight());
    for (uint32_t y = rows.m_Begin; y < rows.m_End; ++y) {
        image.LoadRow(begin, y, width, row.data());
        const float share = rows.GetShare(y);
        for (uint32_t x = 0; x < width; ++x) {
            const float weight = (row[x][3] + kLeast) * share;
            const Float4 weights = {weight, weight, weight, share};
            for (size_t c = 0; c < weights.size(); ++c) {
                sums[x][c] += row[x][c] * weights[c];
            }
        }
    }
    for (uint32_t i = 0; i < count; ++i) {
        const Covered columns = getColumns(i);
        Float4 sum = {};
        for (uint32_t x = columns.m_Begin; x < columns.m_End; ++x) {
            const float share = columns.GetShare(x);
            for (size_t c = 0; c < sum.size(); ++c) {
                sum[c] += sums[x - begin][c] * share;
            }
        }
        const float scale = 1 / (sum[3] + kLeast);
        constexpr float kOpaque = 0.999f;  // stays so when it is rounded: it takes less time
        colors[i] = {sum[0] * scale, sum[1] * scale, sum[2] * scale, sum[3] > kOpaque ? 1 : sum[3]};
    }
}

// How many texels, from the first one on, follow each other in a row of the image: it may lie beside another.
uint32_t CountInRow(const Constants& material, const float* u, const float* v, uint32_t count) {
    const float stepU = material.m_Step[0] / static_cast<float>(material.m_Image.GetWidth());
    const float stepV = material.m_Step[1] / static_cast<float>(material.m_Image.GetHeight());
    uint32_t i = 1;
    while (i < count && std::fabs(u[i] - u[i - 1] - stepU) < stepU / 2 &&
           std::fabs(v[i] - v[0]) < stepV / 2) {
        ++i;
    }
    return i;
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
    std::array<Float4, Texels::kMost> colors;
    if (material.m_IsMixed) {
        const float* const u = texels.m_Varyings[0].data();
        const float* const v = texels.m_Varyings[1].data();
        RunRows(texels, [&](uint32_t first, uint32_t count) {
            for (uint32_t i = first, part = 0; i < first + count; i += part) {
                part = CountInRow(material, u + i, v + i, first + count - i);
                MixRow(material, u + i, v[i], part, &colors[i]);
            }
        });
    } else {
        RunRowsOfTexture(texels, image.GetWidth(), image.GetHeight(),
                         [&](uint32_t first, uint32_t count, uint32_t x, uint32_t y) {
                             image.LoadRow(x, y, count, &colors[first]);
                         });
    }
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        texels.SetColor(i, colors[i]);
        texels.m_IsDrawn[i] = material.Passes(colors[i][3]);
    }
}

const vMaterialProgram& GetImageProgram() {
    static const vImageProgram s_Program;
    return s_Program;
}
