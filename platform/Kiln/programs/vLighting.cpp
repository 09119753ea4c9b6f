#include "Kiln/programs/vLighting.h"

using vLightRecords::DirectionalLight;
using vLightRecords::PointLight;
using vLightRecords::SpotLight;

vLighting::vLighting(const vProgramInputs& inputs)
    : m_Points(inputs.GetRecords<PointLight>("PointLights", inputs.GetVariable<uint32_t>("PointLightCount"))),
      m_Directionals(inputs.GetRecords<DirectionalLight>(
          "DirectionalLights", inputs.GetVariable<uint32_t>("DirectionalLightCount"))),
      m_Spots(inputs.GetRecords<SpotLight>("SpotLights", inputs.GetVariable<uint32_t>("SpotLightCount"))),
      m_Ambient(inputs.GetVariable<Float3>("AmbientLighting")),
      m_IsPerspective(inputs.GetVariable<uint32_t>("ProjectionMode") != 0) {}
