/*
 * Works out where a ground plane lies, how large it is and how far it has faded, and hands this to
 * its nodes, its materials and the frame's data. UpdatePlacement comes first in a frame, since the
 * later steps read the origin, axes and sizes it stores. Refresh then runs the remaining steps in
 * order. A step tests and clears its own dirty flag, and may raise those of later steps: a new
 * placement marks the transform and the colour, and sometimes the geometry.
 */
#include "environment/vNEGround.h"

#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vNullCS.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>
#include <cmath>

#include "viewdata/vNEShadows.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using vPoint = ONK::vTVec3<double>;

// The placement in which the host places not only the ground, but also its grid.
constexpr uint32_t s_FixedWithGrid = 4;

// Two groups of four, as the intensities and the blur are handed on in pairs of four-component
// values.
constexpr size_t s_MaxShadowLights = 8;

template <class Tuple>
vPoint ToPoint(const Tuple& tuple) {
    return {tuple.x, tuple.y, tuple.z};
}

// Takes (x, y, z) to origin + scale * (x u + y v + z normal).
ONK::vTMatrix44<double> MakeFrame(const vPoint& origin, const vPoint& u, const vPoint& v,
                                  const vPoint& normal, double scale) {
    const vPoint x = u * scale, y = v * scale, z = normal * scale;
    // The three scaled axes come first and the origin last, each filled up to four values.
    return {x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, origin.x, origin.y, origin.z, 1};
}

bool IsEmpty(const std::array<double, 6>& box) {
    // The minimum is in 0 to 2 and the maximum in 3 to 5. A flat box is not empty: one axis with
    // an extent is enough.
    return !(box[0] < box[3] || box[1] < box[4] || box[2] < box[5]);
}

// Into [-period, period], whose ends stay what they are.
double Wrap(double value, double period) {
    if (std::abs(value) <= period) {
        return value;
    }
    const double rest = std::fmod(value, period);
    // With period 1, 2.5 gives 0.5. A whole multiple such as -3 gives -1 and not 0, in keeping
    // with the ends being left alone above.
    return rest != 0 ? rest : std::copysign(period, value);
}

// The host wants the ground to stay as it is while the scene changes.
bool IsFrozen(const l_KelSupport& letter) {
    return letter.IsGroundUpdateLocked() ||
           (letter.IsDynamicMode() && (letter.GetCurrentQuality(false).m_Flags & 1) != 0);
}

void SetOption(vMaterial& material, const char* name, size_t value) {
    // A count of 0 switches the option off instead of setting it to 0.
    if (value != 0) {
        material.EnableOption(name, static_cast<uint16_t>(value));
    } else {
        material.DisableOption(name);
    }
}

}  // namespace

vNEGround::vNEGround() = default;
vNEGround::~vNEGround() = default;

void vNEGround::SetIndex(uint32_t index) {
    if (m_Index != index) {
        m_Index = index;
        DirtifyAll();
    }
}

void vNEGround::UpdatePlacement(const KelRurPlaneEnvExtendedData& plane, const vNEShadows* shadows,
                                const KelSupport& support, vNEViewpointRenderData& data) {
    // Has to come before the loop, which tests the lights against the new origin and normal.
    _ComputePlacement(plane, support, data);
    if (shadows == nullptr) {
        return;
    }
    // Lights after the eighth are passed over; with fewer lights, the remaining values in the data
    // are left as they were.
    const size_t count = std::min(shadows->m_Lights.size(), s_MaxShadowLights);
    for (size_t i = 0; i < count; ++i) {
        const vNEShadowLight& light = shadows->m_Lights[i];
        // A light in the plane or behind it cannot shade the ground's front, so its intensity
        // becomes 0. Directional lights are exempt from this test of position.
        const bool isBelow =
            light.m_Kind != vNEShadowLight::eDirectional && (light.m_Position - m_Origin).Dot(m_Normal) <= 0;
        (i < 4 ? data.m_GroundShadowIntensity : data.m_GroundShadowIntensity2)[i % 4] =
            isBelow ? 0 : light.m_Intensity;
        data.m_GroundShadowMasks[i] = light.m_DualQualityExcluded;
    }
}

void vNEGround::_ComputePlacement(const KelRurPlaneEnvExtendedData& plane, const KelSupport& support,
                                  const vNEViewpointRenderData& data) {
    // Also a frozen ground needs a size to begin with.
    if (IsEmpty(m_Box) || !IsFrozen(*support.GetLetter())) {
        const vPoint &minimum = data.m_SceneBoxMin, &maximum = data.m_SceneBoxMax;
        const ONK::vTVec3<float>& center = data.m_SceneCenter;
        std::array<double, 6> box;
        plane.ComputeBoundingBox({minimum.x, minimum.y, minimum.z}, {maximum.x, maximum.y, maximum.z},
                                 Kel3DBoundingSphere({center.x, center.y, center.z}, data.m_SceneRadius),
                                 box.data());
        if (box != m_Box) {
            m_Box = box;
            m_Dirty.m_Placement = true;
        }
    }
    if (!std::exchange(m_Dirty.m_Placement, false)) {
        return;
    }
    m_Dirty.m_Transform = true;
    m_Dirty.m_Color = true;  // the ground fades with its place

    // Saved here because ComputePosition overwrites m_Radius.
    const float oldRadius = m_Radius;
    KelMathPoint origin;
    KelMathDirection normal, u, v;
    plane.ComputePosition(m_Box.data(), origin, normal, u, v, m_Radius);
    m_Origin = ToPoint(origin);
    m_Normal = ToPoint(normal);
    m_U = ToPoint(u);
    m_V = ToPoint(v);

    m_Extent = plane.m_ExtentFactor * m_Radius;
    // The surface is scaled by the extent and the grid by the radius: with radius 10 and factor 3,
    // by 30 and 10. An extent of 0 is replaced by 1, which keeps the matrix invertible.
    m_SurfaceTransform = MakeFrame(m_Origin, m_U, m_V, m_Normal, m_Extent > 0 ? m_Extent : 1);
    m_GridTransform = MakeFrame(m_Origin, m_U, m_V, m_Normal, m_Radius);
    _ForEachPart([this](const Part& part) { part.m_Material->SetParameterFloat("u_Radius", m_Extent); });

    _ComputeGridOffset(plane);
    // Its lines were built for the old radius.
    if (plane.m_GridSpacing > 0 && m_Radius != oldRadius) {
        m_Dirty.m_Geometry = true;
    }
}

// Lines at a spacing go through the plane's origin, wherever the ground lies.
void vNEGround::_ComputeGridOffset(const KelRurPlaneEnvExtendedData& plane) {
    m_GridOffset = {};
    if (!(plane.m_GridSpacing > 0) || !(m_Radius > 0)) {
        return;
    }
    const vPoint fromPlane = m_Origin - ToPoint(plane.m_PlaneOrigin);
    const bool isFixed = plane.m_PlacementMode == s_FixedWithGrid;
    // Unless the host fixes the grid, the offset is the way from the plane's origin to the
    // ground's origin, measured along u and v.
    const double offsets[] = {isFixed ? plane.m_GridOffset[0] : fromPlane.Dot(m_U),
                              isFixed ? plane.m_GridOffset[1] : fromPlane.Dot(m_V)};
    for (size_t i = 0; i < m_GridOffset.size(); ++i) {
        // Leaving out whole spacings does not change the pattern. The division matches the grid's
        // transform, which scales by the radius: offset 2.5, spacing 1 and radius 10 give -0.05.
        m_GridOffset[i] = static_cast<float>(-Wrap(offsets[i], plane.m_GridSpacing) / m_Radius);
    }
}

void vNEGround::WritePlacement(vNEViewpointRenderData& data) const {
    data.m_GroundWorldMatrix = MakeFrame(m_Origin, m_U, m_V, m_Normal, 1);
    data.m_GroundPosition = m_Origin;
    data.m_GroundNormal = ONK::vTVec3<float>(m_Normal);
    // The data get the extent of the whole surface here, not m_Radius.
    data.m_GroundRadius = m_Extent;
}

KelFlatBounds vNEGround::GetBounds() const {
    // Both are squares; the grid's lines are twice as long as the ground is wide.
    constexpr float s_Diagonal = 1.42f;
    // A square's corner lies at half its side times the root of 2, rounded up here to 1.42. Radius
    // 10 and extent 30 give 42.6; with extent 15 the grid decides, and the result is 28.4.
    return {{{m_Origin.x, m_Origin.y, m_Origin.z}, s_Diagonal * std::max(2 * m_Radius, m_Extent)},
            {m_Normal.x, m_Normal.y, m_Normal.z}};
}

void vNEGround::Refresh(const KelRurPlaneEnvExtendedData& plane,
                        const KelRurInfiniteEnvironmentExtendedData& environment,
                        const KelViewpoint& viewpoint, const vNEShadows* shadows,
                        vNEViewpointRenderData& data, vNullCS& cullingSystem) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEGround::Refresh");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // The steps after this one write to the nodes and materials of the parts, so the geometry goes
    // first.
    RefreshGeometry(plane, environment, cullingSystem);
    RefreshColor(plane, viewpoint, data, cullingSystem);
    _RefreshTransform();
    RefreshLighting(data);
    if (shadows != nullptr) {
        _RefreshShadowBlur(*shadows);
    }
}

void vNEGround::Hide(vNullCS& cullingSystem) {
    // The nodes must be taken out while the parts still hold them, because _RemoveNodes finds them
    // through the parts. The flag keeps nodes that were not added from being removed.
    if (std::exchange(m_IsInScene, false)) {
        _RemoveNodes(cullingSystem);
    }
    m_Surface = {};
    m_Grid = {};
}

void vNEGround::_AddNodes(vNullCS& cullingSystem) const {
    _ForEachPart([&](const Part& part) { cullingSystem.AddNode3D(part.m_Node.Get()); });
}

void vNEGround::_RemoveNodes(vNullCS& cullingSystem) const {
    _ForEachPart([&](const Part& part) { cullingSystem.RemoveNode3D(part.m_Node.Get()); });
}

void vNEGround::RefreshColor(const KelRurPlaneEnvExtendedData& plane, const KelViewpoint& viewpoint,
                             vNEViewpointRenderData& data, vNullCS& cullingSystem) {
    if (!std::exchange(m_Dirty.m_Color, false)) {
        return;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEGround::RefreshColor");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    const float fade = _ComputeFade(plane, viewpoint);
    // Takes the colour by value, as the brightness is multiplied into it. The fade acts on alpha
    // alone.
    const auto setColor = [&](const Part& part, KelRurColorf color) {
        if (part.m_Material) {
            color.MultiplyRGB(plane.m_Brightness);
            part.m_Material->SetParameterFloat4("u_GroundColor", color.m_Red, color.m_Green, color.m_Blue,
                                                color.m_Alpha * fade);
        }
    };
    setColor(m_Surface, plane.m_Color);
    setColor(m_Grid[0], plane.m_GridColor);
    setColor(m_Grid[1], plane.m_GridSubLineColor);

    // A ground that has faded completely leaves the scene only if the plane asks for it; otherwise
    // its nodes stay, with alpha 0.
    const bool isVisible = fade > 0 || plane.m_HideWhenFaded == 0;
    // Returning here limits the restart below to frames in which the ground appears or disappears.
    if (isVisible == m_IsInScene) {
        return;
    }
    m_IsInScene = isVisible;
    if (isVisible) {
        _AddNodes(cullingSystem);
    } else {
        _RemoveNodes(cullingSystem);
    }
    // What was accumulated of the ray-traced occlusion shows the old scene.
    data.RestartHRTAO();
}

// How much of the ground is left when it is seen from the side, or from below.
float vNEGround::_ComputeFade(const KelRurPlaneEnvExtendedData& plane, const KelViewpoint& viewpoint) const {
    if (!viewpoint.Is3D()) {
        return 1;
    }
    const auto& camera = static_cast<const Kel3DViewpoint&>(viewpoint);
    // In a parallel projection the direction to the eye is the same everywhere, opposite to the
    // sight direction. A conic one takes it from the ground's origin.
    vPoint toEye = ToPoint(camera.GetSightDirection()) * -1;
    if (camera.GetProjectionType() == eKelProjectionConic) {
        toEye = ToPoint(camera.GetOrigin()) - m_Origin;
        // With the eye practically at the origin there is no direction to normalize; the tiny
        // vector stays as it is and gives a cosine near 0.
        if (toEye.SquaredLength() > ONK::vTConstants<double>::kZeroTolerance) {
            toEye = toEye * (1 / toEye.Length());
        }
    }
    double cosine = toEye.Dot(m_Normal);
    // Seen from below, a two-sided ground fades as it does from above, while a one-sided one gets
    // cosine 0.
    cosine = m_IsTwoSided ? std::abs(cosine) : std::max(cosine, 0.0);
    // Cosine 0.5 with exponent 2 leaves 1 - 0.25 = 0.75. The limit of 1 catches rounding, since a
    // negative base with a fractional exponent would give NaN.
    return static_cast<float>(1 - std::pow(1 - std::min(cosine, 1.0), plane.m_FadeExponent));
}

void vNEGround::_RefreshTransform() {
    if (!std::exchange(m_Dirty.m_Transform, false)) {
        return;
    }
    if (m_Surface.m_Node) {
        m_Surface.m_Node->SetWorldTransform(m_SurfaceTransform.Data());
    }
    for (const Part& lines : m_Grid) {
        if (lines.m_Node) {
            lines.m_Node->SetWorldTransform(m_GridTransform.Data());
            // The offset is in units of the radius, so it belongs with the grid's transform and is
            // sent in the same step.
            lines.m_Material->SetParameterFloat4("u_DeltaPosition", m_GridOffset[0], m_GridOffset[1], 0, 0);
        }
    }
}

void vNEGround::RefreshLighting(const vNEViewpointRenderData& data) {
    // The flag is tested last, so it stays raised while there is no lit surface, and the step runs
    // once there is one.
    if (!m_Surface.m_Material || !m_IsLit || !std::exchange(m_Dirty.m_Lighting, false)) {
        return;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEGround::RefreshLighting");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    vMaterial& material = *m_Surface.m_Material;
    SetOption(material, "NumberOfLightsWithProfile", data.m_ProfileLights.size());
    if (!data.m_ProfileLights.empty()) {
        // The map is treated as an array only from two profile maps on.
        SetOption(material, "LightProfileMapAsArray", data.m_ProfileMapIndices.size() >= 2 ? 1 : 0);
        material.SetParameterTexture("lightProfileMap", data.m_ClipAndProbes.m_LightProfileMap.Get());
    }
    SetOption(material, "NumberOfAreaLights", data.m_AreaLights.size());
}

void vNEGround::_RefreshShadowBlur(const vNEShadows& shadows) {
    // As with the lighting, the flag is cleared only when there is a material to receive the
    // values.
    if (!m_Surface.m_Material || !std::exchange(m_Dirty.m_ShadowBlur, false)) {
        return;
    }
    std::array<float, s_MaxShadowLights> blur = {};
    for (size_t i = 0; i < std::min(shadows.m_Lights.size(), blur.size()); ++i) {
        // A ratio of 0 gives 1, 0.5 gives 0.5 and 2 gives 0.2. Places without a light stay 0.
        blur[i] = 1 / (2 * shadows.m_Lights[i].m_GroundBlurRatio + 1);
    }
    m_Surface.m_Material->SetParameterFloat4("u_ShadowsBlurDelta", &blur[0]);
    // Lights 4 to 7, the second half of the array.
    m_Surface.m_Material->SetParameterFloat4("u_ShadowsBlurDelta2", &blur[4]);
}
