/*
 * Reads a pass's lights from its inputs as three lists of records, and keeps the shadows that
 * findShadow returns for their layers.
 */
#include "Kiln/programs/vLighting.h"

#include <utility>

using vLightRecords::DirectionalLight;
using vLightRecords::PointLight;
using vLightRecords::SpotLight;

vLighting::vLighting(const vProgramInputs& inputs, const FindShadow& findShadow)
    : m_Points(inputs.GetRecords<PointLight>("PointLights", inputs.GetVariable<uint32_t>("PointLightCount"))),
      m_Directionals(inputs.GetRecords<DirectionalLight>(
          "DirectionalLights", inputs.GetVariable<uint32_t>("DirectionalLightCount"))),
      m_Spots(inputs.GetRecords<SpotLight>("SpotLights", inputs.GetVariable<uint32_t>("SpotLightCount"))),
      m_Ambient(inputs.GetVariable<Float3>("AmbientLighting")),
      m_IsPerspective(inputs.GetVariable<uint32_t>("ProjectionMode") != 0) {
    // Without the callback the lights are still read, but this adds no shadows.
    if (!findShadow) {
        return;
    }
    const auto addShadows = [&](const auto& lights) {
        for (const auto& light : lights) {
            // Empty shadows are left out, so each one kept has a first side, which GetLamp() reads
            // without a check.
            if (vLampShadow shadow = findShadow(light.m_ShadowLayer); !shadow.IsEmpty()) {
                m_Shadows.push_back({light.m_ShadowLayer, std::move(shadow)});
            }
        }
    };
    addShadows(m_Points);
    addShadows(m_Directionals);
    addShadows(m_Spots);
}
