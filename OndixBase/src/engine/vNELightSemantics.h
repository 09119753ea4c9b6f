#pragma once
#include <Kiln/vLightRecords.h>

#include "engine/vNESemanticWriter.h"

// Shader values of the lights. "View" values are in the camera's space, all others in world space.
namespace vNESemantics {

using vLightRecords::DirectionalLight;
using vLightRecords::PointLight;
using vLightRecords::SpotLight;

PointLight ToPointLight(const vLight& light, const vCamera& camera, const Data& data, const Context& context);
DirectionalLight ToDirectionalLight(const vLight& light, const vCamera& camera, const Data& data,
                                    const Context& context);
SpotLight ToSpotLight(const vLight& light, const vCamera& camera, const Data& data, const Context& context);

template <auto List>
UInt LightCount(const Data* data) {
    return data ? static_cast<UInt>((data->*List).size()) : 0;
}

Float3 ViewPosition(const vLight& light, const vCamera& camera);
Float3 ViewDirection(const vLight& light, const vCamera& camera);
Float3 ViewUp(const vLight& light, const vCamera& camera);
// First layer in the shadow maps, -1 without shadow.
int32_t ShadowLayer(const vLight& light, const Data& data);
Float3 Attenuation(const vLight& light);
Float PointIntensity(const vLight& light);
Float SpotIntensity(const vLight& light);
Float CosPhi(const vLight& light);
Float CosTheta(const vLight& light);

Matrix ProfileMatrix(const vLight& light, const vCamera& camera);
std::optional<UInt> ProfileMapIndex(LightIndex index, const Data& data);
Float ProfilePowerFactor(const vLight& light);

// The shape. That of the first light also tells which lights cast shadows, from bit 8 on.
UInt AreaType(const vLight& light, LightIndex index, const Data& data);
Float AreaPowerPerAreaUnit(const vLight& light);

Float3 MainLightIntensity(const Data& data, const Context& context);

}  // namespace vNESemantics
