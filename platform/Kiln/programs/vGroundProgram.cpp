#include "Kiln/programs/vFading.h"
#include "Kiln/programs/vGroundMirror.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <cmath>

using namespace vProgramMath;

namespace {

struct Constants {
    explicit Constants(const vProgramInputs& inputs)
        : m_Color(inputs.GetFloats<4>("u_GroundColor", {1, 1, 1, 1})),
          m_Radius(inputs.GetFloat("u_Radius")),
          m_Mirror(inputs),
          m_Fading(vFading::Find(inputs, "RADIUS_FADING")) {
        const auto ratios = inputs.GetFloats<4>("u_RadiusRatio", {1, 1, 1, 1});
        m_FadeStart = ratios[0];
        m_FadeEnd = ratios[1];
    }

    Float4 m_Color;
    float m_Radius;     // in the world; 0: that of the mesh
    float m_FadeStart;  // these two as a part of the radius
    float m_FadeEnd;
    vGroundMirror m_Mirror;
    vFading m_Fading;
};

// A plain ground, or the lines of its grid, which end in a circle.
class vGroundProgram final : public vProgramOf<Constants> {
public:
    vGroundProgram();
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;
};

}  // namespace

vGroundProgram::vGroundProgram() : vProgramOf({"_SBPosition"}, 3) {}

void vGroundProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const float radius = draw.GetMaterial<Constants>().m_Radius;
    Float4 position = input.m_Attributes[0];
    position[3] = 0;
    std::copy_n(position.begin(), 3, output.m_Varyings.begin());
    if (radius > 0) {
        const auto fromCenter = Transform(draw.m_World, position);
        std::transform(fromCenter.begin(), fromCenter.begin() + 3, output.m_Varyings.begin(),
                       [radius](double value) { return static_cast<float>(value / radius); });
    }
    position[3] = 1;
    _PutIntoView(draw.m_WorldViewProjection, position, input, output);
}

void vGroundProgram::RunTexels(const void* constants, Texels& texels) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    RunEach(texels, [&](const TexelInput& input, TexelOutput& output) {
        const float distance = std::hypot(input.m_Varyings[0], input.m_Varyings[1], input.m_Varyings[2]);
        output.m_Color = material.m_Color;
        material.m_Mirror.Cover(texels.m_X[input.m_Number], texels.m_Y[input.m_Number], material.m_Color[3],
                                output.m_Color);
        if (distance > material.m_FadeStart) {
            output.m_Color[3] *= material.m_Fading.Get((material.m_FadeEnd - distance) /
                                                       (material.m_FadeEnd - material.m_FadeStart));
        }
        // What isn't seen hides nothing either.
        return distance < material.m_FadeEnd && material.m_Color[3] > 0;
    });
}

const vMaterialProgram& GetGroundProgram() {
    static const vGroundProgram s_Program;
    return s_Program;
}
