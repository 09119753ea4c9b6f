#pragma once
#include <Kiln/programs/vMaterialProgram.h>
#include <Kiln/vLightRecords.h>

// The lights of a pass in the camera's space, as its constant buffers give them.
class vLighting {
public:
    using Float3 = vProgramMath::Float3;

    struct Surface {
        Float3 m_Position;
        Float3 m_Normal;  // towards the lit side, length 1
        Float3 m_ToEye;   // GetWayToEye of the position
        Float3 m_Ambient;
        Float3 m_Diffuse;
        Float3 m_Specular;
        float m_Shininess = 0;
    };

    explicit vLighting(const vProgramInputs& inputs);

    // The eye lies at the origin or, for parallel views, far behind it. Length 1
    Float3 GetWayToEye(const Float3& position) const {
        return m_IsPerspective ? vProgramMath::Normalize(vProgramMath::Scale(position, -1)) : Float3{0, 0, 1};
    }
    // What the surface sends to the eye.
    Float3 Light(const Surface& surface) const;

private:
    std::vector<vLightRecords::PointLight> m_Points;
    std::vector<vLightRecords::DirectionalLight> m_Directionals;
    std::vector<vLightRecords::SpotLight> m_Spots;
    Float3 m_Ambient;
    bool m_IsPerspective;
};
