/*
 * Fills lights in place: a public filler sets kind, colour and power through Begin or BeginArea,
 * then copies its own vectors and shadow settings. A light refilled as another kind still holds
 * values of the earlier one, so readers have to look at m_Kind, and for area lights at
 * m_AreaShape, before they use the rest. No filler writes m_On or m_Changed. The table of profile
 * indices is the one state shared between lights, and a mutex guards it.
 */
#include "Kiln/vLight.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace {

void Begin(vLight& light, vLight::Kind kind, const float* color, float power) {
    light.m_Kind = kind;
    light.m_Power = power;
    std::copy_n(color, 3, light.m_Color);
}

// Directional lights don't come through here: they take a cascade count and m_Shadow instead, and
// keep whatever type and frequency the light had.
void SetShadow(vLight& light, uint32_t shadowType, uint32_t frequency) {
    light.m_ShadowType = shadowType;
    light.m_UpdateFrequency = frequency;
}

// Shapes with a single size pass 0 as the second, which clears what an earlier shape left there.
void BeginArea(vLight& light, vLight::AreaShape shape, const double* position, const float* color,
               float power, float size1, float size2) {
    Begin(light, vLight::eArea, color, power);
    std::copy_n(position, 3, light.m_Position);
    light.m_AreaShape = shape;
    light.m_AreaSize[0] = size1;
    light.m_AreaSize[1] = size2;
    // Repeats the first size in the field that holds the angular size of directional lights: a
    // sphere of radius 0.5 has 0.5 both here and in m_AreaSize[0].
    light.m_LightValue = size1;
}

// Indices are never given out twice: maps made of them may outlive a profile.
int32_t GetProfileIndex(const void* profile) {
    // Made on the heap and never deleted, so both still exist when other static objects are
    // destroyed at exit.
    static std::mutex& s_Mutex = *new std::mutex;
    static auto& s_Indices = *new std::map<const void*, int32_t>;
    if (profile == nullptr) {
        return -1;
    }
    const std::lock_guard lock(s_Mutex);
    // The size is read before the insertion, so the first profile gets 0 and the next 1; a known
    // one keeps its number. Entries must never be erased, or the size would give out an index a
    // second time.
    return s_Indices.try_emplace(profile, static_cast<int32_t>(s_Indices.size())).first->second;
}

}  // namespace

void vLight::PointLight(vLight& light, const double* position, const float* color, float power, bool physical,
                        uint32_t shadowType, uint32_t frequency) {
    Begin(light, ePoint, color, power);
    std::copy_n(position, 3, light.m_Position);
    light.m_Physical = physical;
    SetShadow(light, shadowType, frequency);
}

void vLight::DirectionalLight(vLight& light, const float* direction, const float* color, float power,
                              uint32_t cascadeCount, uint32_t shadow, float angularSize) {
    Begin(light, eDirectional, color, power);
    std::copy_n(direction, 3, light.m_Direction);
    light.m_CascadeCount = cascadeCount;
    light.m_Shadow = shadow;
    light.m_LightValue = angularSize;
}

void vLight::SpotLight(vLight& light, const double* position, const float* direction, const float* color,
                       float power, float inner, float outer, bool physical, uint32_t shadowType,
                       uint32_t frequency) {
    Begin(light, eSpot, color, power);
    std::copy_n(position, 3, light.m_Position);
    std::copy_n(direction, 3, light.m_Direction);
    light.m_Theta = inner;
    light.m_Phi = outer;
    light.m_Physical = physical;
    SetShadow(light, shadowType, frequency);
}

// The direction alone leaves the turn around it open, so the second vector is needed too. A null
// profile gives the index -1.
void vLight::ProfileLight(vLight& light, const double* position, const float* direction, const float* up,
                          const void* profile, const float* color, float power, uint32_t shadowType,
                          uint32_t frequency) {
    Begin(light, eProfile, color, power);
    std::copy_n(position, 3, light.m_Position);
    std::copy_n(direction, 3, light.m_Direction);
    std::copy_n(up, 3, light.m_Up);
    light.m_ProfileIndex = GetProfileIndex(profile);
    SetShadow(light, shadowType, frequency);
}

void vLight::SphereLight(vLight& light, const double* position, float radius, const float* color, float power,
                         uint32_t shadowType, uint32_t frequency) {
    BeginArea(light, eSphere, position, color, power, radius, 0);
    SetShadow(light, shadowType, frequency);
}

void vLight::TubeLight(vLight& light, const double* position, const float* up, float size1, float size2,
                       const float* color, float power, uint32_t shadowType, uint32_t frequency) {
    BeginArea(light, eTube, position, color, power, size1, size2);
    std::copy_n(up, 3, light.m_Up);
    SetShadow(light, shadowType, frequency);
}

void vLight::DiskLight(vLight& light, const double* position, const float* direction, float radius,
                       const float* color, float power, uint32_t shadowType, uint32_t frequency) {
    BeginArea(light, eDisk, position, color, power, radius, 0);
    std::copy_n(direction, 3, light.m_Direction);
    SetShadow(light, shadowType, frequency);
}

void vLight::RectangleLight(vLight& light, const double* position, const float* direction, const float* up,
                            const float* size, const float* color, float power, uint32_t shadowType,
                            uint32_t frequency) {
    BeginArea(light, eRectangle, position, color, power, size[0], size[1]);
    std::copy_n(direction, 3, light.m_Direction);
    std::copy_n(up, 3, light.m_Up);
    SetShadow(light, shadowType, frequency);
}
