/*
 * Finds where a solid that planes cut open shows its inside, and how deep the cap there lies. A
 * first draw of its faces shows nothing, but sorts each texel into a record by its place before or
 * behind the section. FindCap, asked at a back face, then has Take judge that record and FindEntry
 * work out the section's depth. A solid's faces must all be added before that. Solids share one
 * record per texel, told apart by their number alone.
 */
#include "Kiln/programs/vCutSolid.h"

#include "Kiln/programs/vMaterialProgram.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

class vFirstFacesProgram final : public vDrawProgram {
public:
    const std::vector<std::string_view>& GetAttributes() const override {
        static const std::vector<std::string_view> s_Attributes = {"_SBPosition"};
        return s_Attributes;
    }
    // The distances: what is cut off counts, too.
    uint32_t GetVaryingCount(const void*) const override { return kMaxClipDistances; }
    uint32_t GetClipDistanceCount(const void*) const override { return 0; }

    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override {
        const vDrawValues& draw = vDrawValues::Of(constants);
        Float4 position = input.m_Attributes[0];
        position[3] = 1;
        output.m_Position = vProgramMath::Transform(draw.m_WorldViewProjection, position);
        vClippingPlanes::Clip(draw.m_Cut->m_Planes, draw.m_Cut->m_EntryShifts,
                              vProgramMath::Transform(draw.m_WorldView, position), output);
        std::ranges::copy(output.m_ClipDistances, output.m_Varyings.begin());
    }

    void RunTexels(const void* constants, Texels& texels) const override {
        const vCutDraw& cut = *vDrawValues::Of(constants).m_Cut;
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            cut.m_Faces.Add(cut.m_Solid, vCutTexel(texels, i), IsBehindSection(cut, texels, i));
        }
        texels.m_IsDrawn.fill(0);
    }

private:
    // A front face in the section stays. A back face there belongs to what is cut off.
    static bool IsBehindSection(const vCutDraw& cut, const Texels& texels, uint32_t number) {
        for (size_t i = 0; i < cut.m_Planes.size(); ++i) {
            const float shift = cut.m_EntryShifts[i];
            // With a shift of 0.01, a distance of 0.01 counts as behind the section on a front
            // face, which needs 0, but not on a back face, which needs 0.02.
            const float least = texels.m_Faces[number]->m_IsFront ? 0 : 2 * shift;
            if (shift != vClippingPlanes::kFarBack && texels.m_Varyings[i][number] < least) {
                return false;
            }
        }
        return true;
    }
};

}  // namespace

// Each plane bounds the depths that stay on the line of sight: the farthest bound from the front
// is the entry, the nearest from the back the exit.
std::optional<vSectionInView::Entry> vSectionInView::FindEntry(int32_t x, int32_t y) const {
    constexpr double kNear = -1;
    const double right = (x + 0.5 - m_Viewport.m_Center[0]) / m_Viewport.m_HalfSize[0];
    const double up = (y + 0.5 - m_Viewport.m_Center[1]) / m_Viewport.m_HalfSize[1];
    double entry = kNear;
    double exit = std::numeric_limits<double>::infinity();
    std::array<double, 2> slopes = {};
    float brightness = 1;
    for (const auto& [plane, ofPlane] : m_Planes) {
        const double start = plane[0] * right + plane[1] * up + plane[3];
        // Infinite or NaN for a plane along the line of sight. Then only start is read: below 0,
        // the whole line is cut off.
        const double place = -start / plane[2];
        if (plane[2] > 0) {
            if (place > entry) {
                entry = place;
                slopes = {-plane[0] / m_Viewport.m_HalfSize[0] / plane[2],
                          -plane[1] / m_Viewport.m_HalfSize[1] / plane[2]};
                brightness = ofPlane;
            }
        } else if (plane[2] < 0) {
            exit = std::min(exit, place);
        } else if (start < 0) {
            return std::nullopt;
        }
    }
    // An entry no farther than the near plane means that the line starts in what stays. An exit at
    // or before the entry leaves nothing to see.
    if (entry <= kNear || entry >= exit) {
        return std::nullopt;
    }
    return Entry{m_Viewport.m_DepthCenter + m_Viewport.m_DepthHalfSize * entry,
                 {m_Viewport.m_DepthHalfSize * slopes[0], m_Viewport.m_DepthHalfSize * slopes[1]},
                 brightness};
}

std::optional<vCutDraw::Cap> vCutDraw::FindCap(const vCutTexel& texel) const {
    // Take comes first, and uses up the record even where FindEntry then finds nothing.
    const auto entry =
        m_Faces.Take(m_Solid, texel, m_ReachesEye) ? m_Section.FindEntry(texel.m_X, texel.m_Y) : std::nullopt;
    if (!entry) {
        return std::nullopt;
    }
    constexpr double kDepthStep = 1.0 / (1 << 24);
    const auto [slopeX, slopeY] = entry->m_Slopes;
    // The steeper way counts: slopes of 0.001 and -0.004 give 0.004, which a slope bias of 2 turns
    // into 0.008 of depth.
    const double slope = std::max(std::abs(slopeX), std::abs(slopeY));
    // Behind faces that lie in the section, whose corners are rounded to subpixels.
    const double behind =
        m_IsGlass ? slope / 16 + 2 * vSurfaceTexel::GetUnseenWay(entry->m_Depth, m_Section.IsParallel()) : 0;
    const double depth = entry->m_Depth + behind;
    return Cap{
        static_cast<float>(depth + slope * m_SlopeBias + kDepthStep * m_DepthBias), depth,
        vSurfaceTexel::Slopes(static_cast<float>(slopeX), static_cast<float>(slopeY), m_SlopeBias == 0),
        entry->m_Brightness};
}

void vFirstFaces::Add(uint32_t solid, const vCutTexel& texel, bool isBehindSection) {
    Face& face = m_Faces[_GetPlace(texel)];
    // A solid's first texel wipes what another one left, so nothing is cleared in between.
    // Returning to an earlier solid would lose its counts.
    if (face.m_Solid != solid) {
        constexpr float kNowhere = std::numeric_limits<float>::infinity();
        face = {solid, 0, 0, kNowhere, kNowhere};
    }
    if (!isBehindSection) {
        face.m_Before += texel.m_IsFrontFace ? 1 : -1;
        return;
    }
    // Signs are the other way round here: a back face closes a body around the section, while a
    // body wholly behind it adds -1 and 1, thus 0.
    face.m_Behind += texel.m_IsFrontFace ? -1 : 1;
    float& first = texel.m_IsFrontFace ? face.m_Front : face.m_Back;
    first = std::min(first, texel.m_Depth);
}

bool vFirstFaces::Take(uint32_t solid, const vCutTexel& texel, bool reachesEye) {
    Face& face = m_Faces[_GetPlace(texel)];
    // For a closed solid the second would do. Others may lack faces or have some twice: most signs decide.
    const int signs = (reachesEye || face.m_Before > 0) + (face.m_Behind > 0) + (face.m_Back < face.m_Front);
    // Compared exactly, so both draws must come to the same depth for the same face.
    if (face.m_Solid != solid || face.m_Back != texel.m_Depth || signs < 2) {
        return false;
    }
    // Solids count from 1, so 0 turns away a second face at this depth.
    face.m_Solid = 0;
    return true;
}

const vDrawProgram& GetFirstFacesProgram() {
    static const vFirstFacesProgram s_Program;
    return s_Program;
}
