#include "Kiln/programs/vCutSolid.h"

#include "Kiln/programs/vMaterialProgram.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

double Measure(const vSectionInView::Plane& plane, double x, double y, double z, double w) {
    return plane[0] * x + plane[1] * y + plane[2] * z + plane[3] * w;
}

class vFirstFacesProgram final : public vDrawProgram {
public:
    const std::vector<std::string_view>& GetAttributes() const override {
        static const std::vector<std::string_view> s_Attributes = {"_SBPosition"};
        return s_Attributes;
    }
    uint32_t GetVaryingCount() const override { return 0; }
    uint32_t GetClipDistanceCount(const void*) const override { return 0; }
    bool UsesNeighbours(const void*) const override { return false; }

    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override {
        const vDrawValues& draw = vDrawValues::Of(constants);
        Float4 position = input.m_Attributes[0];
        position[3] = 1;
        output.m_Position = vProgramMath::Transform(draw.m_WorldViewProjection, position);
        if (draw.m_Cut->m_Section.Cuts(output.m_Position)) {
            draw.m_Cut->m_Solid.m_IsCut.store(true, std::memory_order_relaxed);
        }
    }

    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput&) const override {
        // A face in the plane counts as cut off, whatever rounding makes of it.
        constexpr float kTolerance = 4.0f / (1 << 24);
        const vCutDraw& cut = *vDrawValues::Of(constants).m_Cut;
        const std::optional<float> entry = cut.m_Section.FindEntry(input.m_X, input.m_Y);
        if (entry && input.m_Depth > *entry + kTolerance) {
            cut.m_Solid.m_Faces.Add(cut.m_Solid.m_Number, input);
        }
        return false;
    }
};

}  // namespace

bool vSectionInView::Cuts(const vDrawProgram::Float4& p) const {
    return std::ranges::any_of(
        m_Planes, [&](const Plane& plane) { return Measure(plane, p[0], p[1], p[2], p[3]) < 0; });
}

std::optional<float> vSectionInView::FindEntry(int32_t x, int32_t y) const {
    constexpr double kNear = -1;
    const double right = (x + 0.5 - m_Viewport.m_Center[0]) / m_Viewport.m_HalfSize[0];
    const double up = (y + 0.5 - m_Viewport.m_Center[1]) / m_Viewport.m_HalfSize[1];
    double entry = kNear;
    double exit = std::numeric_limits<double>::infinity();
    for (const Plane& plane : m_Planes) {
        const double start = Measure(plane, right, up, 0, 1);
        const double place = -start / plane[2];
        if (plane[2] > 0) {
            entry = std::max(entry, place);
        } else if (plane[2] < 0) {
            exit = std::min(exit, place);
        } else if (start < 0) {
            return std::nullopt;
        }
    }
    if (entry <= kNear || entry >= exit) {
        return std::nullopt;
    }
    return static_cast<float>(m_Viewport.m_DepthCenter + m_Viewport.m_DepthHalfSize * entry);
}

float vCutDraw::GetCapDepth(const vDrawProgram::TexelInput& texel) const {
    // Nearly in the section: of solids within each other the inner one is seen, and lines that lie in it are.
    constexpr float kLag = 1.0f / 4096;
    const float entry = m_Section.FindEntry(texel.m_X, texel.m_Y).value_or(texel.m_Depth);
    return entry + (texel.m_Depth - entry) * kLag;
}

void vFirstFaces::Add(uint32_t solid, const vDrawProgram::TexelInput& texel) {
    Face& face = m_Faces[_GetPlace(texel)];
    const float depth = std::abs(face.m_Depth);
    if (face.m_Solid != solid || texel.m_Depth < depth || (texel.m_Depth == depth && texel.m_IsFrontFace)) {
        face = {solid, texel.m_IsFrontFace ? texel.m_Depth : -texel.m_Depth};
    }
}

bool vFirstFaces::IsFirst(uint32_t solid, const vDrawProgram::TexelInput& texel) const {
    const Face& face = m_Faces[_GetPlace(texel)];
    return face.m_Solid == solid && face.m_Depth == (texel.m_IsFrontFace ? texel.m_Depth : -texel.m_Depth);
}

const vDrawProgram& GetFirstFacesProgram() {
    static const vFirstFacesProgram s_Program;
    return s_Program;
}
