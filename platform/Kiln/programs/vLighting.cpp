#include "Kiln/programs/vLighting.h"

#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

using namespace vProgramMath;
using vLightRecords::DirectionalLight;
using vLightRecords::PointLight;
using vLightRecords::SpotLight;

namespace {

// The standard's functions look at one number at a time.
float GetPower(float base, float exponent) {
    // base = m * 2^e, with m near 1
    const auto bits = std::bit_cast<int32_t>(base);
    const int32_t e = (bits - std::bit_cast<int32_t>(std::numbers::sqrt2_v<float> / 2)) >> 23;
    const float m = std::bit_cast<float>(bits - (e << 23));
    const float s = (m - 1) / (m + 1);
    const float t = s * s;
    const float logarithm =
        static_cast<float>(e) + s * (2.8853901f + t * (0.9617967f + t * (0.5770780f + t * 0.4121986f)));
    // 2^x = 2^n * 2^f, with f from -0.5 to 0.5
    constexpr float kToInteger = 12582912;  // the last bits of its sum with a small number are an integer
    const float x = std::clamp(logarithm * exponent, -126.0f, 126.0f);
    const float n = x + kToInteger;
    const float f = x - (n - kToInteger);
    const float power =
        1 + f * (0.6931472f + f * (0.2402265f + f * (0.0555041f + f * (0.0096181f + f * 0.0013334f))));
    return std::bit_cast<float>(std::bit_cast<int32_t>(power) + (std::bit_cast<int32_t>(n) << 23));
}

float GetAttenuation(const Float3& factors, float distance) {
    const float value = factors[0] + factors[1] * distance + factors[2] * distance * distance;
    return value > 0 ? 1 / value : 0;
}

Float3 Get(const vLighting::Each3& values, uint32_t i) {
    return {values[0][i], values[1][i], values[2][i]};
}

struct Ray {
    Float3 m_ToLight;
    float m_Power;
};

// Adds a light, of which getRay(i) tells what comes to a texel.
template <class GetRay>
void AddLight(const vLighting::Surfaces& surfaces, const Float3& color, const GetRay& getRay,
              vLighting::Each3& colors) {
    const bool isShiny = surfaces.m_Shininess > 0 && surfaces.m_Specular != Float3{};
    vLighting::Each<float> received;
    vLighting::Each<float> reflected;
    for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
        const Ray ray = getRay(i);
        const Float3 normal = Get(surfaces.m_Normals, i);
        const float cosine = Dot(normal, ray.m_ToLight);
        // A surface sends what it gets evenly into the half space.
        received[i] = cosine > 0 ? ray.m_Power * cosine * std::numbers::inv_pi_v<float> : 0;
        const Float3 middle = Add(ray.m_ToLight, Get(surfaces.m_ToEye, i));
        const float square = Dot(middle, middle);
        reflected[i] = Dot(normal, middle) / std::sqrt(square > 0 ? square : 1);
    }
    for (uint32_t i = 0; i < surfaces.m_Count && isShiny; ++i) {
        const float highlight = reflected[i];
        reflected[i] = highlight > 0 ? received[i] * GetPower(highlight, surfaces.m_Shininess) : 0;
    }
    for (size_t c = 0; c < colors.size(); ++c) {
        const float specular = surfaces.m_Specular[c] * color[c];
        for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
            colors[c][i] += surfaces.m_Diffuse[c][i] * color[c] * received[i];
        }
        for (uint32_t i = 0; i < surfaces.m_Count && isShiny; ++i) {
            colors[c][i] += specular * reflected[i];
        }
    }
}

}  // namespace

vLighting::vLighting(const vProgramInputs& inputs)
    : m_Points(inputs.GetRecords<PointLight>("PointLights", inputs.GetVariable<uint32_t>("PointLightCount"))),
      m_Directionals(inputs.GetRecords<DirectionalLight>(
          "DirectionalLights", inputs.GetVariable<uint32_t>("DirectionalLightCount"))),
      m_Spots(inputs.GetRecords<SpotLight>("SpotLights", inputs.GetVariable<uint32_t>("SpotLightCount"))),
      m_Ambient(inputs.GetVariable<Float3>("AmbientLighting")),
      m_IsPerspective(inputs.GetVariable<uint32_t>("ProjectionMode") != 0) {}

void vLighting::FindWaysToEye(Surfaces& surfaces) const {
    for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
        const Float3 position = Get(surfaces.m_Positions, i);
        const float square = Dot(position, position);
        const float scale = -1 / std::sqrt(square > 0 ? square : 1);
        surfaces.m_ToEye[0][i] = m_IsPerspective ? position[0] * scale : 0;
        surfaces.m_ToEye[1][i] = m_IsPerspective ? position[1] * scale : 0;
        surfaces.m_ToEye[2][i] = m_IsPerspective ? position[2] * scale : 1;
    }
}

void vLighting::Light(const Surfaces& surfaces, Each3& colors) const {
    KelRunWideLoop(
        [](const vLighting* lighting, const Surfaces* from, Each3* to) { lighting->_Light(*from, *to); },
        this, &surfaces, &colors);
}

void vLighting::_Light(const Surfaces& surfaces, Each3& colors) const {
    for (size_t c = 0; c < colors.size(); ++c) {
        for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
            colors[c][i] = surfaces.m_Ambient[c][i] * m_Ambient[c];
        }
    }
    for (const DirectionalLight& light : m_Directionals) {
        const Ray ray = {light.m_Direction, light.m_Power};
        AddLight(
            surfaces, light.m_Color, [&](uint32_t) { return ray; }, colors);
    }
    const auto getWay = [&](const Float3& light, uint32_t i) {
        return Subtract(light, Get(surfaces.m_Positions, i));
    };
    for (const PointLight& light : m_Points) {
        // One that reaches everywhere alike has a strength of 1 where the other kinds of lights have pi.
        const bool declines = light.m_Attenuation != Float3{1, 0, 0};
        const float intensity = declines ? light.m_Intensity : light.m_Intensity * std::numbers::pi_v<float>;
        const auto getRay = [&](uint32_t i) {
            const Float3 way = getWay(light.m_Position, i);
            const float distance = std::sqrt(Dot(way, way));
            return Ray{Scale(way, distance > 0 ? 1 / distance : 1),
                       intensity * GetAttenuation(light.m_Attenuation, distance)};
        };
        AddLight(surfaces, light.m_Color, getRay, colors);
    }
    for (const SpotLight& light : m_Spots) {
        const float range = std::max(light.m_CosTheta - light.m_CosPhi, 1e-4f);
        const auto getRay = [&](uint32_t i) {
            const Float3 way = getWay(light.m_Position, i);
            const float distance = std::sqrt(Dot(way, way));
            const Float3 toLight = Scale(way, distance > 0 ? 1 / distance : 1);
            const float cone =
                std::clamp((Dot(toLight, light.m_Direction) - light.m_CosPhi) / range, 0.0f, 1.0f);
            return Ray{toLight, cone * light.m_Intensity * GetAttenuation(light.m_Attenuation, distance)};
        };
        AddLight(surfaces, light.m_Color, getRay, colors);
    }
}
