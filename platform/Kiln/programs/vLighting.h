#pragma once
#include <Kiln/programs/vLampShadow.h>
#include <Kiln/programs/vMaterialProgram.h>
#include <Kiln/vLightRecords.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <numbers>

// The lights of a pass in the camera's space, as its constant buffers give them. What runs for texels is
// inline: its caller runs it with the widest registers.
class vLighting {
public:
    using Float3 = vProgramMath::Float3;
    template <class Value>
    using Each = vDrawProgram::Texels::Each<Value>;
    using Each3 = std::array<Each<float>, 3>;

    // Of a group of texels.
    struct Surfaces {
        uint32_t m_Count;
        const Each<float>* m_Positions;  // three arrays in a row
        const Each<float>* m_Ambient;
        Each3 m_Specular;
        Each<float> m_Shininess;
        bool m_HasHighlights;
        Each3 m_ToEye;    // as FindWaysToEye has it
        Each3 m_Normals;  // towards the lit side, length 1
    };

    // findShadow(layer): of the lamp whose record has it
    using FindShadow = std::function<vLampShadow(int32_t)>;

    explicit vLighting(const vProgramInputs& inputs)
        : vLighting(inputs,
                    inputs.HasOption("ShadowMap") && !inputs.HasOption(vShaderOptions::eNoReceivedShadows)
                        ? inputs.m_FindShadow
                        : FindShadow()) {}
    vLighting(const vProgramInputs& inputs, const FindShadow& findShadow);

    bool HasShadows() const { return !m_Shadows.empty(); }
    void RemoveShadows() { m_Shadows.clear(); }

    // What comes from all lights but the even one, to be multiplied with the surfaces' colours.
    struct Sums {
        Each3 m_Diffuse = {};
        Each3 m_Specular = {};
        bool m_HasHighlights = false;
    };

    const Float3& GetAmbient() const { return m_Ambient; }
    // The eye lies at the origin or, for parallel views, far behind it. Length 1
    void FindWaysToEye(Surfaces& surfaces) const;
    Sums AddUp(const Surfaces& surfaces) const;
    // colors: the surfaces' own, and what they send to the eye
    void Light(const Surfaces& surfaces, Each<float>* colors) const;

private:
    struct Shadow {
        int32_t m_Layer;  // as the lamp's record has it
        vLampShadow m_Shadow;
    };
    // Null for a lamp that throws none.
    const vLampShadow* _FindShadow(int32_t layer) const {
        const auto found = std::ranges::find(m_Shadows, layer, &Shadow::m_Layer);
        return found != m_Shadows.end() ? &found->m_Shadow : nullptr;
    }
    template <class GetRay>
    static void _Add(const Surfaces& surfaces, const Float3& color, const GetRay& getRay, Sums& sums);

    std::vector<vLightRecords::PointLight> m_Points;
    std::vector<vLightRecords::DirectionalLight> m_Directionals;
    std::vector<vLightRecords::SpotLight> m_Spots;
    std::vector<Shadow> m_Shadows;
    Float3 m_Ambient;
    bool m_IsPerspective;
};

namespace vLightMath {

using vProgramMath::Float3;

// Of a base above 0. The standard's functions look at one number at a time.
inline float GetPower(float base, float exponent) {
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

inline float GetAttenuation(const Float3& factors, float distance) {
    const float value = factors[0] + factors[1] * distance + factors[2] * distance * distance;
    return value > 0 ? 1 / value : 0;
}

inline Float3 Get(const vLighting::Each<float>* values, uint32_t i) {
    return {values[0][i], values[1][i], values[2][i]};
}

struct Ray {
    Float3 m_ToLight;
    float m_Power;
};

}  // namespace vLightMath

inline void vLighting::FindWaysToEye(Surfaces& surfaces) const {
    auto& [x, y, z] = surfaces.m_ToEye;
    if (!m_IsPerspective) {
        x.fill(0);
        y.fill(0);
        z.fill(1);
        return;
    }
    for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
        const Float3 position = vLightMath::Get(surfaces.m_Positions, i);
        const float square = vProgramMath::Dot(position, position);
        const float scale = -1 / std::sqrt(square > 0 ? square : 1);
        x[i] = position[0] * scale;
        y[i] = position[1] * scale;
        z[i] = position[2] * scale;
    }
}

// getRay(i) tells what comes from a light to a texel.
template <class GetRay>
void vLighting::_Add(const Surfaces& surfaces, const Float3& color, const GetRay& getRay, Sums& sums) {
    using namespace vProgramMath;
    Each<float> received;
    Each<float> reflected;
    for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
        const vLightMath::Ray ray = getRay(i);
        const Float3 normal = vLightMath::Get(surfaces.m_Normals.data(), i);
        const float cosine = Dot(normal, ray.m_ToLight);
        // A surface sends what it gets evenly into the half space.
        received[i] = cosine > 0 ? ray.m_Power * cosine * std::numbers::inv_pi_v<float> : 0;
        const Float3 middle = Add(ray.m_ToLight, vLightMath::Get(surfaces.m_ToEye.data(), i));
        const float square = Dot(middle, middle);
        reflected[i] = Dot(normal, middle) / std::sqrt(square > 0 ? square : 1);
    }
    for (uint32_t i = 0; i < surfaces.m_Count && sums.m_HasHighlights; ++i) {
        const bool isSeen = reflected[i] > 0;
        const float power = vLightMath::GetPower(isSeen ? reflected[i] : 1, surfaces.m_Shininess[i]);
        reflected[i] = isSeen ? received[i] * power : 0;
    }
    for (size_t c = 0; c < color.size(); ++c) {
        for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
            sums.m_Diffuse[c][i] += color[c] * received[i];
        }
        for (uint32_t i = 0; i < surfaces.m_Count && sums.m_HasHighlights; ++i) {
            sums.m_Specular[c][i] += color[c] * reflected[i];
        }
    }
}

inline vLighting::Sums vLighting::AddUp(const Surfaces& surfaces) const {
    using namespace vProgramMath;
    using vLightMath::Ray;
    Sums sums;
    sums.m_HasHighlights = surfaces.m_HasHighlights;
    const auto add = [&](const auto& light, const auto& getRay) {
        const vLampShadow* const shadow = _FindShadow(light.m_ShadowLayer);
        if (shadow == nullptr) {
            _Add(surfaces, light.m_Color, getRay, sums);
            return;
        }
        vShadowMap::Places places;
        places.m_Positions = surfaces.m_Positions;
        places.m_Normals = surfaces.m_Normals.data();
        places.m_Count = surfaces.m_Count;
        for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
            const float cosine = Dot(vLightMath::Get(surfaces.m_Normals.data(), i), getRay(i).m_ToLight);
            places.m_IsOpen[i] = cosine > 0 ? -1 : 0;
        }
        shadow->Shade(places);
        const auto getArriving = [&](uint32_t i) {
            const Ray ray = getRay(i);
            return Ray{ray.m_ToLight, ray.m_Power * places.m_Light[i]};
        };
        _Add(surfaces, light.m_Color, getArriving, sums);
    };
    for (const vLightRecords::DirectionalLight& light : m_Directionals) {
        const Ray ray = {light.m_Direction, light.m_Power};
        add(light, [&](uint32_t) { return ray; });
    }
    const auto getWay = [&](const Float3& light, uint32_t i) {
        return Subtract(light, vLightMath::Get(surfaces.m_Positions, i));
    };
    for (const vLightRecords::PointLight& light : m_Points) {
        // One that reaches everywhere alike has a strength of 1 where the other kinds of lights have pi.
        const bool declines = light.m_Attenuation != Float3{1, 0, 0};
        const float intensity = declines ? light.m_Intensity : light.m_Intensity * std::numbers::pi_v<float>;
        const auto getRay = [&](uint32_t i) {
            const Float3 way = getWay(light.m_Position, i);
            const float distance = std::sqrt(Dot(way, way));
            return Ray{Scale(way, distance > 0 ? 1 / distance : 1),
                       intensity * vLightMath::GetAttenuation(light.m_Attenuation, distance)};
        };
        add(light, getRay);
    }
    for (const vLightRecords::SpotLight& light : m_Spots) {
        const float range = std::max(light.m_CosTheta - light.m_CosPhi, 1e-4f);
        const auto getRay = [&](uint32_t i) {
            const Float3 way = getWay(light.m_Position, i);
            const float distance = std::sqrt(Dot(way, way));
            const Float3 toLight = Scale(way, distance > 0 ? 1 / distance : 1);
            const float cone =
                std::clamp((Dot(toLight, light.m_Direction) - light.m_CosPhi) / range, 0.0f, 1.0f);
            return Ray{toLight,
                       cone * light.m_Intensity * vLightMath::GetAttenuation(light.m_Attenuation, distance)};
        };
        add(light, getRay);
    }
    return sums;
}

inline void vLighting::Light(const Surfaces& surfaces, Each<float>* colors) const {
    const Sums sums = AddUp(surfaces);
    for (size_t c = 0; c < m_Ambient.size(); ++c) {
        for (uint32_t i = 0; i < surfaces.m_Count; ++i) {
            colors[c][i] = surfaces.m_Ambient[c][i] * m_Ambient[c] + colors[c][i] * sums.m_Diffuse[c][i] +
                           surfaces.m_Specular[c][i] * sums.m_Specular[c][i];
        }
    }
}
