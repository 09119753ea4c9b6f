#pragma once
#include <OndixKernel/vPointers.h>

#include <cstdint>

// One light of the scene, in world space. The engine owns and refills it; passes and shadow cameras read it.
// Lights are told apart by their address.
class vLight : public ONK::vSmartPtrObject {
public:
    enum Kind : uint32_t { ePoint, eDirectional, eSpot, eProfile, eArea };
    enum AreaShape : uint32_t { eSphere, eTube, eDisk, eRectangle };

    // The fillers set the kind and what belongs to it; all else stays. Angles are in radians, positions in
    // world units, three components each.

    static void PointLight(vLight& light, const double* position, const float* color, float power,
                           bool physical, uint32_t shadowType, uint32_t frequency);
    static void DirectionalLight(vLight& light, const float* direction, const float* color, float power,
                                 uint32_t cascadeCount, uint32_t shadow, float angularSize);
    static void SpotLight(vLight& light, const double* position, const float* direction, const float* color,
                          float power, float inner, float outer, bool physical, uint32_t shadowType,
                          uint32_t frequency);
    // The profile is the address of the image or texture that holds it and is never dereferenced. The same
    // profile gives the same index.
    static void ProfileLight(vLight& light, const double* position, const float* direction, const float* up,
                             const void* profile, const float* color, float power, uint32_t shadowType,
                             uint32_t frequency);
    static void SphereLight(vLight& light, const double* position, float radius, const float* color,
                            float power, uint32_t shadowType, uint32_t frequency);
    static void TubeLight(vLight& light, const double* position, const float* up, float size1, float size2,
                          const float* color, float power, uint32_t shadowType, uint32_t frequency);
    static void DiskLight(vLight& light, const double* position, const float* direction, float radius,
                          const float* color, float power, uint32_t shadowType, uint32_t frequency);
    static void RectangleLight(vLight& light, const double* position, const float* direction, const float* up,
                               const float* size, const float* color, float power, uint32_t shadowType,
                               uint32_t frequency);

    double m_Position[3] = {};
    float m_Direction[3] = {};  // of shadow casters: from the lit scene towards the light
    float m_Up[3] = {};         // second direction
    float m_Color[3] = {};
    float m_Power = 0;
    uint8_t m_Physical = 0;  // the power is a flux
    uint32_t m_Kind = ePoint;
    uint32_t m_On = 1;
    float m_Theta = 0;  // spot: inner and full outer angle
    float m_Phi = 0;
    uint32_t m_ShadowType = 0;  // 3: area light with shadow
    uint32_t m_UpdateFrequency = 0;
    uint32_t m_CascadeCount = 0;
    uint32_t m_Shadow = 0;
    int32_t m_ProfileIndex = -1;
    uint32_t m_AreaShape = eSphere;
    float m_AreaSize[2] = {};
    float m_LightValue = 0;  // angular size of a directional light, first size of an area light
    uint8_t m_Changed = 0;   // written since the last frame
};
