/*
 * Turns host lights into the values that the shaders read. Each quantity has its own function, and
 * the three record builders put their records together from these, so a record and a single value
 * asked for separately agree. Positions and axes go through the camera's matrix in double and
 * become floats only at the end. No state is kept: results depend on the light, the camera, the
 * scene data and the context handed in.
 */
#include "engine/vNELightSemantics.h"

#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>

namespace vNESemantics {

namespace {

using Constants = ONK::vTConstants<float>;
using Double3 = ONK::vTVec3<double>;

// Unit of the shaders' physical powers; one float above the nearest to 1e-6.
constexpr float kPowerUnit = 1.0000001e-6f;

template <typename T>
Double3 ToDouble(const T (&v)[3]) {
    return {v[0], v[1], v[2]};
}

// A view matrix with a scale would change the length, so the direction is normalised again
// afterwards. A vector of almost no length is passed on as it is, which avoids a division by zero.
Float3 ToView(const float (&direction)[3], const vCamera& camera) {
    Double3 view = camera.m_View.TransformDirection(ToDouble(direction));
    const double squaredLength = view.SquaredLength();
    if (squaredLength > ONK::vTConstants<double>::kZeroTolerance) {
        const double length = std::sqrt(squaredLength);
        view = {view.x / length, view.y / length, view.z / length};
    }
    return ToFloats<Float3>(view);
}

}  // namespace

PointLight ToPointLight(const vLight& light, const vCamera& camera, const Data& data,
                        const Context& context) {
    // The braces fill the record by position, so this order has to follow the order of its fields.
    // The spot light's differs from this one.
    return {ViewPosition(light, camera), PointIntensity(light), ToOutputColor(context, light.m_Color),
            ShadowLayer(light, data), Attenuation(light)};
}

DirectionalLight ToDirectionalLight(const vLight& light, const vCamera& camera, const Data& data,
                                    const Context& context) {
    // The power goes in unscaled, physical or not, and there is no attenuation, since this record
    // has no position to measure a distance from.
    return {ViewDirection(light, camera), light.m_Power, ToOutputColor(context, light.m_Color),
            ShadowLayer(light, data)};
}

SpotLight ToSpotLight(const vLight& light, const vCamera& camera, const Data& data, const Context& context) {
    return {ToOutputColor(context, light.m_Color),
            SpotIntensity(light),
            ViewPosition(light, camera),
            CosPhi(light),
            ViewDirection(light, camera),
            CosTheta(light),
            Attenuation(light),
            ShadowLayer(light, data)};
}

Float3 ViewPosition(const vLight& light, const vCamera& camera) {
    // Far from the origin a float can't hold small offsets any more. Narrowing after the
    // transformation keeps them for lights near the camera.
    return ToFloats<Float3>(camera.m_View.TransformPoint(ToDouble(light.m_Position)));
}

Float3 ViewDirection(const vLight& light, const vCamera& camera) {
    return ToView(light.m_Direction, camera);
}

Float3 ViewUp(const vLight& light, const vCamera& camera) {
    return ToView(light.m_Up, camera);
}

int32_t ShadowLayer(const vLight& light, const Data& data) {
    constexpr int32_t kNone = -1;
    const auto find = [&](const std::vector<vShadowOptions::vShadowLight>& casters) {
        // Lights are matched by address, so a copy of a light finds no layer.
        const auto found = std::ranges::find(casters, &light, [](const auto& x) { return x.m_Light.Get(); });
        return found != casters.end() ? static_cast<int32_t>(found->m_FirstLayer) : kNone;
    };
    const int32_t layer = find(data.m_Shadow.m_ShadowLights);
    // The ground list is searched only when the ordinary one has no entry. Its layers are numbered
    // separately and have to be converted by GetGroundLayer.
    const int32_t onGround = layer == kNone ? find(data.m_Shadow.m_GroundLights) : kNone;
    return onGround != kNone ? vLightRecords::GetGroundLayer(onGround) : layer;
}

Float3 Attenuation(const vLight& light) {
    return light.m_Physical ? Float3{0, 0, kPowerUnit} : Float3{1, 0, 0};
}

Float PointIntensity(const vLight& light) {
    // Spreads the power over the full sphere of directions: 100 becomes about 7.96.
    return light.m_Physical ? light.m_Power / Constants::k4PI : light.m_Power;
}

Float SpotIntensity(const vLight& light) {
    // The divisor is the solid angle of a cone whose half angle is m_Phi / 2. With m_Phi at 90
    // degrees it is (1 - 0.7071) * 2 pi, about 1.84, so a power of 100 gives about 54.3.
    return light.m_Physical ? light.m_Power / ((1 - std::cos(light.m_Phi * 0.5f)) * Constants::k2PI)
                            : light.m_Power;
}

Float CosPhi(const vLight& light) {
    return std::cos(light.m_Phi);
}

Float CosTheta(const vLight& light) {
    return std::cos(light.m_Theta);
}

Matrix ProfileMatrix(const vLight& light, const vCamera& camera) {
    const Double3 direction = ToDouble(light.m_Direction);
    const Double3 up = ToDouble(light.m_Up);
    const Double3 side = direction.Cross(up);
    // One axis per row, in the order direction, up, side, and the position in the last row.
    const ONK::vTMatrix44<double> world(direction.x, direction.y, direction.z, 0, up.x, up.y, up.z, 0, side.x,
                                        side.y, side.z, 0, light.m_Position[0], light.m_Position[1],
                                        light.m_Position[2], 1);
    ONK::vTMatrix44<double> view;
    ONK::vTMatrix44<double>::MultiplyAB(view, camera.m_View, world);
    // The shaders take the axes' components row by row, the position as the last one.
    Matrix result = {};
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column) {
            // The upper 3x3 part is transposed: view[4], the first component of the second axis,
            // lands in result[1]. The position below is copied without transposing.
            result[row * 4 + column] = static_cast<float>(view[column * 4 + row]);
        }
        result[12 + row] = static_cast<float>(view[12 + row]);
    }
    result[15] = 1;
    return result;
}

std::optional<UInt> ProfileMapIndex(LightIndex index, const Data& data) {
    const auto i = static_cast<size_t>(index);
    // An index beyond the list means that the light has no profile map, which is not the same as
    // map 0.
    return i < data.m_ProfileMapIndices.size() ? std::optional(data.m_ProfileMapIndices[i]) : std::nullopt;
}

Float ProfilePowerFactor(const vLight& light) {
    // Expresses the power in multiples of the unit, so 1 becomes about a million.
    return light.m_Power / kPowerUnit;
}

UInt AreaType(const vLight& light, LightIndex index, const Data& data) {
    UInt type = light.m_AreaShape;
    if (index == LightIndex{0}) {
        for (size_t i = 0; i < data.m_AreaLights.size(); ++i) {
            if (data.m_AreaLights[i]->m_ShadowType == 3) {
                // The light's place in the list picks the bit: the light at index 2 sets bit 10,
                // which adds 0x400. The modulo keeps the shift below the width of the type, as a
                // longer one is undefined.
                type |= 1u << ((8 + i) % 32);
            }
        }
    }
    return type;
}

Float AreaPowerPerAreaUnit(const vLight& light) {
    const float s = light.m_AreaSize[0];
    const float t = light.m_AreaSize[1];
    float area;
    switch (light.m_AreaShape) {
        case vLight::eSphere:
            area = s * s * Constants::k4PI;
            break;
        case vLight::eTube:
            // Two half spheres at the ends, with s as radius, and the side wall of length t
            // between them.
            area = s * Constants::k4PI * s + s * Constants::k2PI * t;
            break;
        case vLight::eDisk:
            area = s * s * Constants::kPI;
            break;
        case vLight::eRectangle:
            area = s * t;
            break;
        default:
            return 0;
    }
    // Dividing by pi as well turns the power per area into the radiance of a surface that emits
    // evenly in all directions. A 2 by 0.5 rectangle of power 1 has area 1 and gives about 318310.
    return light.m_Power / (area * Constants::kPI) / kPowerUnit;
}

Float3 MainLightIntensity(const Data& data, const Context& context) {
    Float3 color = ToOutputColor(context, data.m_MainLightColor);
    for (float& component : color) {
        // Scaled after the conversion to the output colour space, so the intensity acts linearly
        // on the converted colour.
        component *= data.m_MainLightIntensity;
    }
    return color;
}

}  // namespace vNESemantics
