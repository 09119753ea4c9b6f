#include "Kiln/programs/vLighting.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using namespace vProgramMath;
using vLightRecords::DirectionalLight;
using vLightRecords::PointLight;
using vLightRecords::SpotLight;

namespace {

Float3 Multiply(const Float3& a, const Float3& b) {
    return {a[0] * b[0], a[1] * b[1], a[2] * b[2]};
}

float GetAttenuation(const Float3& factors, float distance) {
    const float value = factors[0] + factors[1] * distance + factors[2] * distance * distance;
    return value > 0 ? 1 / value : 0;
}

}  // namespace

vLighting::vLighting(const vProgramInputs& inputs)
    : m_Points(inputs.GetRecords<PointLight>("PointLights", inputs.GetVariable<uint32_t>("PointLightCount"))),
      m_Directionals(inputs.GetRecords<DirectionalLight>(
          "DirectionalLights", inputs.GetVariable<uint32_t>("DirectionalLightCount"))),
      m_Spots(inputs.GetRecords<SpotLight>("SpotLights", inputs.GetVariable<uint32_t>("SpotLightCount"))),
      m_Ambient(inputs.GetVariable<Float3>("AmbientLighting")),
      m_IsPerspective(inputs.GetVariable<uint32_t>("ProjectionMode") != 0) {}

vLighting::Float3 vLighting::Light(const Surface& surface) const {
    Float3 result = Multiply(surface.m_Ambient, m_Ambient);
    const auto add = [&](const Float3& toLight, const Float3& color, float power) {
        const float cosine = Dot(surface.m_Normal, toLight);
        if (!(cosine > 0)) {
            return;
        }
        // A surface sends what it gets evenly into the half space.
        const float received = power * cosine * std::numbers::inv_pi_v<float>;
        result = Add(result, Scale(Multiply(surface.m_Diffuse, color), received));
        const float highlight = Dot(surface.m_Normal, Normalize(Add(toLight, surface.m_ToEye)));
        if (highlight > 0 && surface.m_Shininess > 0) {
            const float strength = received * std::pow(highlight, surface.m_Shininess);
            result = Add(result, Scale(Multiply(surface.m_Specular, color), strength));
        }
    };
    for (const DirectionalLight& light : m_Directionals) {
        add(light.m_Direction, light.m_Color, light.m_Power);
    }
    for (const PointLight& light : m_Points) {
        const Float3 way = Subtract(light.m_Position, surface.m_Position);
        const float distance = std::sqrt(Dot(way, way));
        const float power = light.m_Intensity * GetAttenuation(light.m_Attenuation, distance);
        // One that reaches everywhere alike has a strength of 1 where the other kinds of lights have pi.
        const bool declines = light.m_Attenuation != Float3{1, 0, 0};
        add(Normalize(way), light.m_Color, declines ? power : power * std::numbers::pi_v<float>);
    }
    for (const SpotLight& light : m_Spots) {
        const Float3 way = Subtract(light.m_Position, surface.m_Position);
        const float distance = std::sqrt(Dot(way, way));
        const Float3 toLight = Normalize(way);
        const float range = std::max(light.m_CosTheta - light.m_CosPhi, 1e-4f);
        const float cone = std::clamp((Dot(toLight, light.m_Direction) - light.m_CosPhi) / range, 0.0f, 1.0f);
        add(toLight, light.m_Color, cone * light.m_Intensity * GetAttenuation(light.m_Attenuation, distance));
    }
    return result;
}
