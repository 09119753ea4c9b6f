/*
 * Places the points of a section's outline, paints its texels in one colour and reports the
 * outline's reach as extra rounding of its points. The methods that use their constants cast them
 * to vOutlineValues, so a draw must pass that type. One shared object without state of its own
 * serves the callers.
 */
#include "Kiln/programs/vOutlineProgram.h"

namespace {

class vOutlineProgram final : public vDrawProgram {
public:
    const std::vector<std::string_view>& GetAttributes() const override {
        static const std::vector<std::string_view> s_Attributes = {"_SBPosition"};
        return s_Attributes;
    }
    uint32_t GetVaryingCount(const void*) const override { return 0; }
    // 1 with a ground, 0 without: RunVertex writes m_ClipDistances[0] under the same condition,
    // and the two must agree.
    uint32_t GetClipDistanceCount(const void* constants) const override {
        return static_cast<const vOutlineValues*>(constants)->m_Ground.has_value();
    }
    bool HasHoles(const void*) const override { return false; }

    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override {
        const auto& outline = *static_cast<const vOutlineValues*>(constants);
        Float4 position = input.m_Attributes[0];
        position[3] = 1;
        if (outline.m_Ground) {
            output.m_ClipDistances[0] =
                static_cast<float>(outline.m_Ground->GetDistance({position[0], position[1], position[2]}));
        }
        output.m_Position = vProgramMath::Transform(outline.m_WorldViewProjection, position);
        // As if they had been rounded by so much more.
        constexpr float kSteps = 4 / std::numeric_limits<float>::epsilon();
        // An epsilon times kSteps is 4, so an error in proportion to these magnitudes grows by 4
        // times the reach. This overwrites the position, which is why it follows the transform.
        for (size_t i = 0; i < 3; ++i) {
            position[i] = std::fabs(position[i]) + kSteps * static_cast<float>(outline.m_Reach);
        }
        output.m_Rounding =
            vProgramMath::GetRounding(outline.m_WorldViewProjection, position, output.m_Position);
    }

    void RunTexels(const void* constants, Texels& texels) const override {
        const auto& outline = *static_cast<const vOutlineValues*>(constants);
        for (size_t c = 0; c < outline.m_Color.size(); ++c) {
            texels.m_Colors[0][c].fill(outline.m_Color[c]);
        }
    }
};

}  // namespace

const vDrawProgram& GetOutlineProgram() {
    static const vOutlineProgram s_Program;
    return s_Program;
}
