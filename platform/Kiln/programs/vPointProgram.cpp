#include "Kiln/programs/vClippingPlanes.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <cmath>

using namespace vProgramMath;

namespace {

enum Attribute : size_t { ePosition, eColor };

struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_Color(inputs.GetFloats<4>("u_DiffuseColor", {1, 1, 1, 1})),
          m_Size(inputs.GetTexels(inputs.GetFloat("u_PointSize", 1), kLargest)),
          m_HasVertexColors(inputs.HasOption(vShaderOptions::eVertexColors)),
          m_Clipping(inputs) {
        if (inputs.HasOption("MarkerTexture")) {
            m_Marker = inputs.GetTexture("markerTexture", "markerSampler");
        }
    }

    static constexpr uint32_t kLargest = 4096;

    Float4 m_Color;
    uint32_t m_Size;
    bool m_HasVertexColors;
    vTextureSampler m_Marker;
    vClippingPlanes m_Clipping;
};

// Points of a size in pixels, with the shape of their marker texture.
class vPointProgram final : public vProgramOf<Constants> {
public:
    vPointProgram();
    uint32_t GetClipDistanceCount(const void* constants) const override;
    std::optional<Surface> GetSurface(const void* material) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;
};

// The texels of a row or column of `count` that a pixel of the marker shows. A marker that is larger than its
// texture mixes the two nearest ones; a smaller one takes all whose middle lies in the pixel, so that it
// loses none.
struct MarkerTexels {
    MarkerTexels(uint32_t pixel, uint32_t size, uint32_t count) : m_IsMixed(size >= count) {
        constexpr float kRounding = 0.001f;
        const float scale = static_cast<float>(count) / static_cast<float>(size);
        m_Place = std::clamp((static_cast<float>(pixel) + 0.5f) * scale - 0.5f, 0.0f,
                             static_cast<float>(count - 1));
        const float half = scale / 2;
        m_Begin = static_cast<uint32_t>(m_IsMixed ? m_Place : std::ceil(m_Place - half - kRounding));
        m_End = static_cast<uint32_t>(std::ceil(m_Place + (m_IsMixed ? 1 : half) - kRounding));
    }

    float GetShare(uint32_t texel) const {
        return m_IsMixed ? 1 - std::fabs(static_cast<float>(texel) - m_Place) : 1;
    }

    bool m_IsMixed;
    float m_Place;
    uint32_t m_Begin;
    uint32_t m_End;
};

// x, y: in the point, 0 to 1
bool HasMark(const Constants& material, float x, float y) {
    // The texture begins with the marker's upper row, and is dark where there is no marker.
    constexpr float kLimit = 0.5f;
    const uint32_t size = material.m_Size;
    const auto getPixel = [size](float place) {
        return std::min(static_cast<uint32_t>(place * static_cast<float>(size)), size - 1);
    };
    const MarkerTexels columns(getPixel(x), size, material.m_Marker.GetWidth());
    const MarkerTexels rows(size - 1 - getPixel(y), size, material.m_Marker.GetHeight());
    float share = 0;
    for (uint32_t row = rows.m_Begin; row < rows.m_End; ++row) {
        for (uint32_t column = columns.m_Begin; column < columns.m_End; ++column) {
            if (material.m_Marker.Load(column, row)[3] >= kLimit) {
                share += columns.GetShare(column) * rows.GetShare(row);
            }
        }
    }
    constexpr float kLeastShare = 0.38f;  // at one half, diagonals that are a texel wide would have gaps
    return share > kLeastShare;
}

}  // namespace

vPointProgram::vPointProgram() : vProgramOf({"_SBPosition", "_SBColor"}, 4) {}

uint32_t vPointProgram::GetClipDistanceCount(const void* constants) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    return draw.GetMaterial<Constants>().m_Clipping.GetCount(draw);
}

std::optional<vMaterialProgram::Surface> vPointProgram::GetSurface(const void* material) const {
    return Surface{static_cast<const Constants*>(material)->m_Clipping.Get()};
}

void vPointProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const auto& material = draw.GetMaterial<Constants>();
    Float4 position = input.m_Attributes[ePosition];
    position[3] = 1;
    _PutIntoView(draw.m_WorldViewProjection, position, input, output);
    output.m_PointSize = static_cast<float>(material.m_Size);
    vClippingPlanes::Clip(material.m_Clipping.Get(), draw.m_PlaneShifts,
                          Transform(draw.m_WorldView, position), output);
    Float4 color = material.m_Color;
    if (material.m_HasVertexColors && input.m_HasAttribute[eColor]) {
        color = input.m_Attributes[eColor];
        color[3] = std::min(color[3], material.m_Color[3]);
    }
    std::ranges::copy(color, output.m_Varyings.begin());
}

void vPointProgram::RunTexels(const void* constants, Texels& texels) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    std::copy_n(texels.m_Varyings.begin(), 4, texels.m_Colors[0].begin());
    for (uint32_t i = 0; i < texels.m_Count && material.m_Marker.HasTexture(); ++i) {
        texels.m_IsDrawn[i] = HasMark(material, texels.m_PointX[i], texels.m_PointY[i]);
    }
}

const vMaterialProgram& GetPointProgram() {
    static const vPointProgram s_Program;
    return s_Program;
}
