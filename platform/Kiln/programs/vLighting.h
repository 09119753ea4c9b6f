#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// The lights of a pass in the camera's space, as its constant buffers give them.
class vLighting {
public:
    using Float3 = vProgramMath::Float3;

    struct Surface {
        Float3 m_Position;
        Float3 m_Normal;  // towards the lit side, length 1
        Float3 m_Ambient;
        Float3 m_Diffuse;
        Float3 m_Specular;
        float m_Shininess = 0;
    };

    explicit vLighting(const vProgramInputs& inputs);

    // What the surface sends to the eye, which lies at the origin or, for parallel views, far behind it.
    Float3 Light(const Surface& surface) const;

private:
    // Laid out as the engine writes them.
    struct PointLight {
        Float3 m_Position;
        float m_Intensity;
        Float3 m_Color;
        int32_t m_ShadowLayer;
        Float3 m_Attenuation;
        float m_Unused;
    };
    struct DirectionalLight {
        Float3 m_Direction;  // towards the light
        float m_Power;
        Float3 m_Color;
        int32_t m_ShadowLayer;
    };
    struct SpotLight {
        Float3 m_Color;
        float m_Intensity;
        Float3 m_Position;
        float m_CosPhi;
        Float3 m_Direction;  // towards the light
        float m_CosTheta;
        Float3 m_Attenuation;
        int32_t m_ShadowLayer;
    };
    static_assert(sizeof(PointLight) == 48 && sizeof(DirectionalLight) == 32 && sizeof(SpotLight) == 64);

    std::vector<PointLight> m_Points;
    std::vector<DirectionalLight> m_Directionals;
    std::vector<SpotLight> m_Spots;
    Float3 m_Ambient;
    bool m_IsPerspective;
};
