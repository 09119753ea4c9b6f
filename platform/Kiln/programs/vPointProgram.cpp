#include "Kiln/programs/vClippingPlanes.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <cmath>

using namespace vProgramMath;

namespace {

enum Attribute : size_t { ePosition, eColor };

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

// Which pixels of a marker are drawn, row by row from the lowest one on. Empty: all of them.
std::vector<uint8_t> FindMarks(const vTextureSampler& marker, uint32_t size) {
    // The texture begins with the marker's upper row, and is dark where there is no marker.
    constexpr float kLimit = 0.5f;
    constexpr float kLeastShare = 0.38f;  // at one half, diagonals that are a texel wide would have gaps
    std::vector<uint8_t> marks;
    if (!marker.HasTexture()) {
        return marks;
    }
    marks.reserve(size_t{size} * size);
    for (uint32_t pixel = 0; pixel < size * size; ++pixel) {
        const MarkerTexels columns(pixel % size, size, marker.GetWidth());
        const MarkerTexels rows(size - 1 - pixel / size, size, marker.GetHeight());
        float share = 0;
        for (uint32_t row = rows.m_Begin; row < rows.m_End; ++row) {
            for (uint32_t column = columns.m_Begin; column < columns.m_End; ++column) {
                if (marker.Load(column, row)[3] >= kLimit) {
                    share += columns.GetShare(column) * rows.GetShare(row);
                }
            }
        }
        marks.push_back(share > kLeastShare);
    }
    if (std::ranges::find(marks, 0) == marks.end()) {
        marks.clear();
    }
    return marks;
}

struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_Color(inputs.GetFloats<4>("u_DiffuseColor", {1, 1, 1, 1})),
          m_Size(inputs.GetTexels(inputs.GetFloat("u_PointSize", 1) / static_cast<float>(inputs.m_Samples),
                                  kLargest)),
          m_HasVertexColors(inputs.HasOption(vShaderOptions::eVertexColors)),
          m_Clipping(inputs) {
        if (inputs.HasOption("MarkerTexture")) {
            m_Marks = FindMarks(inputs.GetTexture("markerTexture", "markerSampler"), m_Size);
        }
    }

    static constexpr uint32_t kLargest = 4096;

    Float4 m_Color;
    uint32_t m_Size;  // in pixels of the picture, also where these have several texels
    bool m_HasVertexColors;
    std::vector<uint8_t> m_Marks;
    vClippingPlanes m_Clipping;
};

// Points of a size in pixels, with the shape of their marker texture.
class vPointProgram final : public vProgramOf<Constants> {
public:
    vPointProgram();
    uint32_t GetClipDistanceCount(const void* constants) const override;
    std::optional<Surface> GetSurface(const void* material) const override;
    bool HasHoles(const vDrawValues& draw, bool isMark) const override;
    bool IsUnlit(const void*) const override { return true; }
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;
};

}  // namespace

vPointProgram::vPointProgram() : vProgramOf({"_SBPosition", "_SBColor"}, 4) {}

uint32_t vPointProgram::GetClipDistanceCount(const void* constants) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    return draw.GetMaterial<Constants>().m_Clipping.GetCount(draw);
}

std::optional<vMaterialProgram::Surface> vPointProgram::GetSurface(const void* material) const {
    return Surface{static_cast<const Constants*>(material)->m_Clipping.Get()};
}

bool vPointProgram::HasHoles(const vDrawValues& draw, bool isMark) const {
    const auto& material = draw.GetMaterial<Constants>();
    return !material.m_Marks.empty() ||
           (isMark && (material.m_HasVertexColors || !(material.m_Color[3] > 0)));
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
    if (material.m_Marks.empty()) {
        return;
    }
    const uint32_t size = material.m_Size;
    const auto getPixel = [size](float place) {
        return std::min(static_cast<uint32_t>(place * static_cast<float>(size)), size - 1);
    };
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        texels.m_IsDrawn[i] =
            material.m_Marks[getPixel(texels.m_PointY[i]) * size + getPixel(texels.m_PointX[i])];
    }
}

const vMaterialProgram& GetPointProgram() {
    static const vPointProgram s_Program;
    return s_Program;
}
