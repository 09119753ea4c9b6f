/*
 * Draws a ground that ends in a circle, or only the shadows and mirror images on it. Constants
 * keeps a shadow only if there is one, which also settles how many varyings are passed on.
 * RunVertex gives the way from the centre and the place in the camera's space. RunTexels finds the
 * light for the whole group of texels first, then colours each one, lays the mirror over it and
 * fades it.
 */
#include "Kiln/programs/vFading.h"
#include "Kiln/programs/vGroundMirror.h"
#include "Kiln/programs/vGroundShadow.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <cmath>
#include <optional>

using namespace vProgramMath;

namespace {

// Places of the varyings.
enum Varying : size_t { eFromCenter = 0, eViewPosition = 3, eVaryingCount = 6 };

struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_Color(inputs.GetFloats<4>("u_GroundColor", {1, 1, 1, 1})),
          m_Radius(inputs.GetFloat("u_Radius")),
          m_Mirror(inputs),
          m_Fading(vFading::Find(inputs, "RADIUS_FADING")),
          m_CatchesShadow(inputs.HasOption("SHADOW_CATCHER")),
          m_CatchesMirror(inputs.HasOption("MIRROR_CATCHER")) {
        const auto ratios = inputs.GetFloats<4>("u_RadiusRatio", {1, 1, 1, 1});
        // By default both are 1, which makes a hard edge at the radius.
        m_FadeStart = ratios[0];
        m_FadeEnd = ratios[1];
        if (vGroundShadow shadow(inputs); !shadow.IsEmpty()) {
            m_Shadow.emplace(std::move(shadow));
        }
    }

    Float4 m_Color;
    float m_Radius;     // in the world; 0: that of the mesh
    float m_FadeStart;  // these two as a part of the radius
    float m_FadeEnd;
    vGroundMirror m_Mirror;
    vFading m_Fading;
    std::optional<vGroundShadow> m_Shadow;
    bool m_CatchesShadow;
    bool m_CatchesMirror;
};

// A plain ground, or the lines of its grid, which end in a circle. Of one that only catches what the scene
// throws on it, nothing else is seen.
class vGroundProgram final : public vProgramOf<Constants> {
public:
    explicit vGroundProgram(bool isCatcher)
        : vProgramOf({"_SBPosition"}, eVaryingCount), m_IsCatcher(isCatcher) {}
    uint32_t GetVaryingCount(const void* constants) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;

private:
    const bool m_IsCatcher;
};

}  // namespace

uint32_t vGroundProgram::GetVaryingCount(const void* constants) const {
    // eViewPosition is also the count of the varyings before it: 3 without a shadow, 6 with one,
    // as only the shadow reads the places in the camera's space.
    return vDrawValues::Of(constants).GetMaterial<Constants>().m_Shadow ? eVaryingCount : eViewPosition;
}

void vGroundProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const float radius = draw.GetMaterial<Constants>().m_Radius;
    Float4 position = input.m_Attributes[0];
    // With 0 the world's translation drops out, so the way is measured from the ground's own
    // origin wherever it stands.
    position[3] = 0;
    // The way is passed on in three parts, because its length doesn't change evenly across a
    // triangle.
    std::copy_n(position.begin(), 3, output.m_Varyings.begin());
    if (radius > 0) {
        const auto fromCenter = Transform(draw.m_World, position);
        // A point 5 from the centre, with a world scale of 2 and a radius of 20, comes to 0.5.
        std::transform(fromCenter.begin(), fromCenter.begin() + 3, output.m_Varyings.begin(),
                       [radius](double value) { return static_cast<float>(value / radius); });
    }
    position[3] = 1;
    const Float4 inView = Transform(draw.m_WorldView, position);
    std::copy_n(inView.begin(), 3, output.m_Varyings.begin() + eViewPosition);
    _PutIntoView(draw.m_WorldViewProjection, position, input, output);
}

void vGroundProgram::RunTexels(const void* constants, Texels& texels) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const auto& material = draw.GetMaterial<Constants>();
    vGroundShadow::Shares light;
    // Full light, which stays where the material has no shadow.
    light[0].fill(1);
    light[1].fill(1);
    light[2].fill(1);
    if (material.m_Shadow) {
        // One normal, along the ground's own z, serves all texels.
        const Float4 normal = Transform(draw.m_Normal, Float4{0, 0, 1, 0});
        material.m_Shadow->FindShares(&texels.m_Varyings[eViewPosition], texels.m_Count,
                                      Normalize({normal[0], normal[1], normal[2]}), light);
    }
    RunEach(texels, [&](const TexelInput& input, TexelOutput& output) {
        const float distance = std::hypot(input.m_Varyings[0], input.m_Varyings[1], input.m_Varyings[2]);
        const uint32_t i = input.m_Number;
        const auto [red, green, blue, alpha] = material.m_Color;
        output.m_Color = {red * light[0][i], green * light[1][i], blue * light[2][i], alpha};
        if (m_IsCatcher) {
            // Light of 0.4 in each channel makes a shade of 0.6, so a ground with an alpha of 1
            // becomes black with an alpha of 0.6.
            const float shade = 1 - (light[0][i] + light[1][i] + light[2][i]) / 3;
            output.m_Color = {0, 0, 0, material.m_CatchesShadow ? alpha * shade : 0};
        }
        if (!m_IsCatcher || material.m_CatchesMirror) {
            // Comes before the fading, so that the mirror image ends in the same circle.
            material.m_Mirror.Cover(texels.m_X[i], texels.m_Y[i], alpha, output.m_Color);
        }
        if (distance > material.m_FadeStart) {
            // Fading from 0.8 to 1, a distance of 0.95 has a share of 0.25, which eCubic turns
            // into about 0.16. If start and end are equal this divides by 0, but the test below
            // drops each such texel.
            output.m_Color[3] *= material.m_Fading.Get((material.m_FadeEnd - distance) /
                                                       (material.m_FadeEnd - material.m_FadeStart));
        }
        // What isn't seen hides nothing either.
        return distance < material.m_FadeEnd && output.m_Color[3] > 0;
    });
}

const vMaterialProgram& GetGroundProgram() {
    static const vGroundProgram s_Program(false);
    return s_Program;
}

const vMaterialProgram& GetGroundCatcherProgram() {
    static const vGroundProgram s_Program(true);
    return s_Program;
}
