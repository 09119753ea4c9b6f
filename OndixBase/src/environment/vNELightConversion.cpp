// How each of the host's three kinds of lights becomes a light of the renderer.
#include <Arbor/Kel3DLightSourceRep.h>
#include <Arbor/KelRurLight.h>
#include <Arbor/KelRurLightEnvData.h>
#include <Kiln/vCamera.h>
#include <OndixMath/vTConstants.h>

#include <cmath>

#include "environment/vNESceneLightSystem.h"
#include "textures/vNETexture.h"
#include "vNEMath.h"

namespace {

using Constants = ONK::vTConstants<float>;
using Float3 = vNELightRecord::Float3;
using Matrix = vNELightRecord::Matrix;

constexpr uint32_t kAreaShadow = 3;

// The host's positions and directions as a light source gives them.
struct RepValues {
    // The ambient and specular colors and the right vector are read only because the host's
    // getters hand them out together with values that are needed; they are dropped. The position
    // arrives as floats and is widened to doubles, which the vLight functions take.
    explicit RepValues(const Kel3DLightSourceRep& rep)
        : m_IsPhysical(rep.IsPhysical()), m_Shadow(rep.GetShadowFlag()), m_Power(rep.GetPhysicalPower()) {
        float ambient[3];
        float specular[3];
        rep.GetColorParameters(ambient, m_Color, specular);
        float position[3];
        rep.GetLocationParameters(position, m_Direction);
        std::copy_n(position, 3, m_Position);
        float right[3];
        rep.GetUpAndRightParameters(m_Up, right);
    }

    // The strength of a light without a physical power is in the length of its direction.
    float GetDirectedPower() const {
        // For example, a direction of (0, 0, 2) on a light without a physical power gives a
        // strength of 2 times pi, about 6.28. The direction must therefore be used here as the
        // host gave it, before any normalizing.
        return m_IsPhysical
                   ? m_Power
                   : Float3(m_Direction[0], m_Direction[1], m_Direction[2]).Length() * Constants::kPI;
    }

    bool m_IsPhysical;
    uint32_t m_Shadow;
    float m_Power;
    float m_Color[3];
    double m_Position[3];
    float m_Direction[3];
    float m_Up[3];
};

// A cut-off of exactly 180 degrees means that there is no cone, so the light becomes a point
// light. That is also the value set before the host is asked. A point light without a physical
// power gets a strength of 1, not the length of its direction. Otherwise the host's angles are
// turned from degrees into radians: a cut-off of 45 becomes about 0.785.
void FillSpot(const Kel3DLightSourceRep& rep, const RepValues& v, vLight& light) {
    float inner = 0;
    rep.GetSpotLightInnerParameters(inner);
    float exponent = 0;
    float cutOff = 180;
    rep.GetSpotLightParameters(exponent, cutOff);
    if (cutOff == 180) {
        vLight::PointLight(light, v.m_Position, v.m_Color, v.m_IsPhysical ? v.m_Power : 1.0f, v.m_IsPhysical,
                           v.m_Shadow, v.m_Shadow);
    } else {
        vLight::SpotLight(light, v.m_Position, v.m_Direction, v.m_Color, v.GetDirectedPower(),
                          inner * Constants::kDegToRad, cutOff * Constants::kDegToRad, v.m_IsPhysical,
                          v.m_Shadow, v.m_Shadow);
    }
}

// Adopt takes over the reference that GetProfile hands out, so it is released on return. The image
// goes into the map under the index that the light has after ProfileLight, which is why the map
// comes second. Without an image the light stays as MakeLight gave it.
void FillProfile(const Kel3DLightSourceRep& rep, const RepValues& v, vNELightProfileMap& profiles,
                 vLight& light) {
    const auto profile = KelReference<KelTexturePixelImage>::Adopt(rep.GetProfile());
    if (profile) {
        vLight::ProfileLight(light, v.m_Position, v.m_Direction, v.m_Up, profile.Get(), v.m_Color, v.m_Power,
                             v.m_Shadow, v.m_Shadow);
        profiles.AddProfile(profile.Get(), static_cast<uint32_t>(light.m_ProfileIndex));
    }
}

// Spheres and disks fill only the first size, their radius; tubes and rectangles fill both. An
// area type not listed here leaves the light untouched.
void FillArea(const Kel3DLightSourceRep& rep, const RepValues& v, vLight& light) {
    const uint32_t shadow = v.m_Shadow ? kAreaShadow : 0;
    float size[2] = {};
    switch (rep.GetAreaType()) {
        case Kel3DLightSourceRep::eSphere:
            rep.GetSphereAreaSize(size[0]);
            vLight::SphereLight(light, v.m_Position, size[0], v.m_Color, v.m_Power, shadow, 0);
            break;
        case Kel3DLightSourceRep::eTube:
            rep.GetTubeAreaSize(size[0], size[1]);
            vLight::TubeLight(light, v.m_Position, v.m_Up, size[0], size[1], v.m_Color, v.m_Power, v.m_Shadow,
                              0);
            break;
        case Kel3DLightSourceRep::eDisk:
            rep.GetDiskAreaSize(size[0]);
            vLight::DiskLight(light, v.m_Position, v.m_Direction, size[0], v.m_Color, v.m_Power, shadow, 0);
            break;
        case Kel3DLightSourceRep::eRectangle:
            rep.GetRectangleAreaSize(size[0], size[1]);
            vLight::RectangleLight(light, v.m_Position, v.m_Direction, v.m_Up, size, v.m_Color, v.m_Power,
                                   shadow, 0);
            break;
    }
}

void ConvertRep(const Kel3DLightSourceRep& rep, vNELightProfileMap& profiles, vNELightRecord& record) {
    // Writes the host's values to the record and the light. The caller must run Place afterwards,
    // because the light's final position and directions come from the record.
    const RepValues v(rep);
    const auto& [x, y, z] = v.m_Direction;
    record.m_MovesWithViewer = rep.GetMode() == 0;
    record.m_Position = Float3(static_cast<float>(v.m_Position[0]), static_cast<float>(v.m_Position[1]),
                               static_cast<float>(v.m_Position[2]));
    // Spot and directional lights keep the reversed direction in the record: (0, 0, -1) becomes
    // (0, 0, 1). The vLight functions get the host's own direction, but Place overwrites that with
    // the record's, so the sign stored here is the one that lasts.
    record.m_Direction = {-x, -y, -z};
    vLight& light = record.MakeLight();
    switch (rep.GetType()) {
        case Kel3DLightSourceRep::eSpot:
            FillSpot(rep, v, light);
            break;
        case Kel3DLightSourceRep::eProfile:
        case Kel3DLightSourceRep::eArea:
            // These shine along their direction.
            record.m_Direction = {x, y, z};
            record.m_Up = {v.m_Up[0], v.m_Up[1], v.m_Up[2]};
            if (rep.GetType() == Kel3DLightSourceRep::eProfile) {
                FillProfile(rep, v, profiles, light);
            } else {
                FillArea(rep, v, light);
            }
            break;
        default:
            vLight::DirectionalLight(light, v.m_Direction, v.m_Color, v.GetDirectedPower(), v.m_Shadow,
                                     v.m_Shadow, 0);
            break;
    }
}

// Leaves the output alone for a direction without a length.
void PlaceDirection(const Matrix& placement, const Float3& direction, float* output) {
    Float3 placed(placement.TransformDirection(ONK::vTVec3<double>(direction)));
    NormalizeVector3f(&placed.x);
    constexpr float kEpsilon = Constants::kEpsilon;
    // The largest component of a unit vector is at least about 0.577, so a normalized direction
    // passes this test whichever way it points.
    if (std::abs(placed.x) > kEpsilon || std::abs(placed.y) > kEpsilon || std::abs(placed.z) > kEpsilon) {
        std::copy_n(&placed.x, 3, output);
    }
}

// Reads the geometry from the record and writes it only to the light. The record keeps its
// unplaced values, so a light that moves with the viewer can be placed again each time without its
// movements adding up.
void Place(const vNELightRecord& record, const vCamera& mainCamera, vLight& light) {
    Matrix placement;
    // The inverse of the view matrix leads from the viewer's space to the world, in which such a
    // light is needed. When the view can't be inverted the identity stands in, so that no
    // half-computed matrix is used.
    if (record.m_MovesWithViewer && !InvertAffineMatrix4d(mainCamera.m_View.Data(), placement.Data())) {
        placement = Matrix::kIdentity;
    }
    if (record.m_Matrix) {
        Matrix::MultiplyAB(placement, placement, *record.m_Matrix);
    }
    const auto position = placement.TransformPoint(ONK::vTVec3<double>(record.m_Position));
    std::copy_n(&position.x, 3, light.m_Position);
    PlaceDirection(placement, record.m_Direction, light.m_Direction);
    PlaceDirection(placement, record.m_Up, light.m_Up);
    light.m_Changed = 1;
}

// Only the parts whose bit is set are taken over. The others keep what the record had, for example
// the former up vector when only a position was given.
void TakeGeometry(const KelRurLightSettings& source, vNELightRecord& record) {
    const auto take = [&](uint32_t bit, const auto& from, Float3& to) {
        if (source.m_GeometryBits & bit) {
            to = {static_cast<float>(from.x), static_cast<float>(from.y), static_cast<float>(from.z)};
        }
    };
    take(source.ePosition, source.m_Position, record.m_Position);
    take(source.eDirection, source.m_Direction, record.m_Direction);
    take(source.eUp, source.m_Up, record.m_Up);
}

// Keeps the map's user count right: a record holds one use of the profile that its light shows.
// With an index of 3 before and 5 after, the use of 3 is returned and one of 5 is taken; with -1
// before, one is only taken. An unchanged index returns early, since counting it again would keep
// the profile in the map after its last light is gone.
void FillSceneProfile(const KelRurLightSettings& source, const double* position, const vNELightRecord& record,
                      vNELightProfileMap& profiles, vLight& light) {
    // Must be read before ProfileLight, which may put another index in its place.
    const int32_t before = light.m_ProfileIndex;
    const auto texture = vNETexture_GetResource(source.m_ProfileTexture);
    vLight::ProfileLight(light, position, &record.m_Direction.x, &record.m_Up.x, texture.Get(),
                         source.m_Color.data(), source.m_Power, 0, 0);
    const int32_t now = light.m_ProfileIndex;
    if (now == before) {
        return;
    }
    if (before >= 0) {
        profiles.RemoveGPUProfile(static_cast<uint32_t>(before));
    }
    if (now >= 0) {
        profiles.AddGPUProfile(texture, static_cast<uint32_t>(now));
    }
}

}  // namespace

// A dirty record with a light source is converted first and placed second, since the placing works
// on what the conversion stored. Records without a light source have had their light filled
// elsewhere and are only placed.
void vNESceneLightSystem::_ConvertLight(vNELightRecord& record, const vCamera& mainCamera,
                                        vNELightProfileMap& profiles) {
    if (record.m_IsDirty) {
        if (const Kel3DLightSourceRep* const rep = record.GetRep()) {
            ConvertRep(*rep, profiles, record);
        }
    }
    // Lights that follow the viewer are placed on each call, as the camera may have moved; others
    // only when dirty. The flag is cleared inside this branch, so a record that has no light yet
    // stays dirty until it gets one.
    if (record.m_Light && (record.m_MovesWithViewer || record.m_IsDirty)) {
        Place(record, mainCamera, *record.m_Light);
        record.m_IsDirty = false;
    }
}

void vNESceneLightSystem::_ConvertRurLight(uint32_t code, const KelRurLight& source,
                                           vNELightProfileMap& profiles, vNELightRecord& record) {
    constexpr uint32_t kStateBit = 1;
    constexpr uint32_t kGeometryBit = 2;
    // Only the low eight bits tell what changed; a code of 0x102, for instance, counts as a change
    // of geometry alone.
    const uint32_t changes = code & 0xFF;
    const KelRurLightSettings& s = source.GetSettings();
    vLight& light = record.MakeLight();
    // This has to come before the light is filled, because the position and directions below are
    // read from the record and not from the source.
    if (changes & kGeometryBit) {
        TakeGeometry(s, record);
    }
    // Switching a light on or off alone (changes of 1) needs no new light. Any other value fills
    // it again: 3 does both, and so does 0 without touching the state. The shadow arguments are 0
    // for each type.
    if (changes != kStateBit) {
        const double position[3] = {record.m_Position.x, record.m_Position.y, record.m_Position.z};
        const float* const direction = &record.m_Direction.x;
        const float* const up = &record.m_Up.x;
        const float* const color = s.m_Color.data();
        const float power = s.m_Power;
        switch (s.m_Type) {
            case KelRurLightSettings::ePoint:
                vLight::PointLight(light, position, color, power, true, 0, 0);
                break;
            case KelRurLightSettings::eDirectional:
                vLight::DirectionalLight(light, direction, color, power, 0, 0, 0);
                break;
            case KelRurLightSettings::eSpot:
                vLight::SpotLight(light, position, direction, color, power, s.m_SpotAngles[0],
                                  s.m_SpotAngles[1], true, 0, 0);
                break;
            case KelRurLightSettings::eProfile:
                FillSceneProfile(s, position, record, profiles, light);
                break;
            case KelRurLightSettings::eSphere:
                vLight::SphereLight(light, position, s.m_Radius, color, power, 0, 0);
                break;
            case KelRurLightSettings::eDisk:
                vLight::DiskLight(light, position, direction, s.m_Radius, color, power, 0, 0);
                break;
            case KelRurLightSettings::eTube:
                // The scene names a tube's lengths the other way round.
                vLight::TubeLight(light, position, up, s.m_Size[1], s.m_Size[0], color, power, 0, 0);
                break;
            case KelRurLightSettings::eRectangle:
                vLight::RectangleLight(light, position, direction, up, s.m_Size.data(), color, power, 0, 0);
                break;
        }
    }
    if (changes & kStateBit) {
        light.m_On = s.m_State;
    }
    light.m_Changed = 1;
}

// Called with the current sun, it fills the light each time but marks the record dirty only for a
// new direction or a new way of moving. The answer tells whether the sun matters: it casts a
// shadow or its color isn't black.
bool vNESceneLightSystem::_BuildSunLight(vNELightRecord& record, const KelRurLightEnvExtendedData& source) {
    vLight& light = record.MakeLight();
    record.m_HostLight = static_cast<const KelRurLightEnvData*>(&source);
    const Float3 direction(source.m_Direction.x, source.m_Direction.y, source.m_Direction.z);
    // Compared as the host gave it, not normalized, because that is the form the record stores. A
    // mere change of length therefore also counts as a new direction.
    if (direction != record.m_Direction) {
        record.m_Position = {};
        record.m_Direction = direction;
        record.m_Up = {0, 1, 0};
        record.MarkDirty();
        light.m_Changed = 1;
    }
    const uint32_t shadow = source.m_Shadow != 0;
    // Gives 0 without a shadow, 1 for a plain shadow map and 2 when cascades are activated.
    const uint32_t cascadeCount = !shadow ? 0 : source.IsCascadedShadowMapActivated() ? 2 : 1;
    // The old values must be compared before DirectionalLight is called with the new ones;
    // afterwards the change could no longer be seen.
    if (light.m_CascadeCount != cascadeCount || light.m_Shadow != shadow) {
        light.m_Changed = 1;
    }
    // Only a dirty record is placed again, so the light must get here what the placing gives it.
    Float3 unit = direction;
    NormalizeVector3f(&unit.x);
    const KelRurColorf color = source.m_ColorOn ? KelRurColorf(source.m_Color) : KelRurColorf();
    const float rgb[3] = {color.m_Red, color.m_Green, color.m_Blue};
    // An intensity of 2 with a factor of 0.5 gives a strength of pi, about 3.14.
    vLight::DirectionalLight(light, &unit.x, rgb,
                             source.m_Intensity * source.m_IntensityFactor * Constants::kPI, cascadeCount,
                             shadow, source.m_Angle);
    // Type 2 follows the viewer. A switch in either direction makes the record dirty, so that the
    // next _ConvertLight places it under the new rule.
    const bool movesWithViewer = source.m_Type == 2;
    if (movesWithViewer != record.m_MovesWithViewer) {
        record.m_MovesWithViewer = movesWithViewer;
        record.MarkDirty();
    }
    return shadow || rgb[0] != 0 || rgb[1] != 0 || rgb[2] != 0;
}
