#pragma once
#include <Kiln/programs/vMaterialProgram.h>
#include <Kiln/vLightRecords.h>

// The lights of a pass in the camera's space, as its constant buffers give them.
class vLighting {
public:
    using Float3 = vProgramMath::Float3;
    template <class Value>
    using Each = vDrawProgram::Texels::Each<Value>;
    using Each3 = std::array<Each<float>, 3>;

    // A group of texels.
    struct alignas(64) Surfaces {
        uint32_t m_Count;
        Each3 m_Positions;
        Each3 m_Normals;  // towards the lit side, length 1
        Each3 m_ToEye;    // as FindWaysToEye has it
        Each3 m_Ambient;
        Each3 m_Diffuse;
        Float3 m_Specular;
        float m_Shininess = 0;
    };

    explicit vLighting(const vProgramInputs& inputs);

    // The eye lies at the origin or, for parallel views, far behind it. Length 1
    void FindWaysToEye(Surfaces& surfaces) const;
    // What the surfaces send to the eye.
    void Light(const Surfaces& surfaces, Each3& colors) const;

private:
    void _Light(const Surfaces& surfaces, Each3& colors) const;

    std::vector<vLightRecords::PointLight> m_Points;
    std::vector<vLightRecords::DirectionalLight> m_Directionals;
    std::vector<vLightRecords::SpotLight> m_Spots;
    Float3 m_Ambient;
    bool m_IsPerspective;
};
