#pragma once
#include <Arbor/KelRurParameters.h>

#include <array>
#include <cstdint>
#include <string>
#include <vector>

// A full-screen effect, for vNEPostEffects::_ApplyPostEffect. Filled by the caller and not changed by it.
struct vNEPostEffectDesc {
    // The same one until the next generation.
    void SetTexture(const char* parameter, const std::string& name) {
        m_Parameters.SetParamTexture(parameter, name, KelRurParameters::s_Constant);
    }

    std::string m_MaterialName;
    std::string m_InstanceTechnique = "PostProcess";
    // A texture can be named by what it shows: "EyeMap", "ZMap", "NormalMap" and so on.
    KelRurParameters m_Parameters;
    uint32_t m_DOFBokehMode = 0;
    std::array<float, 4> m_Rectangle{0, 0, 1, 1};  // x0, y0, x1, y1 in fractions of the target
    std::vector<std::string> m_Options;            // shader options with the value 1

    // Only of a pass with a target of its own:
    float m_Scale = 1.0f;  // of the current colour target's size
    bool m_SingleSample = false;

    std::string m_DataSourceName;  // of the parameters, for the updater
    // In place of the material's own; all three or none.
    std::string m_Effect;
    std::string m_Technique;
    std::string m_EffectPass;
};
