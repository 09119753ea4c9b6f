/*
 * Works out how much of a ground plane and its backdrop must be made again by comparing the host's
 * previous settings with the current ones. Compare first deals with a plane that is switched on or
 * off, then sets the flags group by group, and hands the surface to CompareSurfaces only when both
 * planes have one. Settings of a grid, mirror or backdrop that is switched off are left out, so
 * editing them causes no work.
 */
#include "environment/vNEPlaneChanges.h"

#include <Arbor/KelRurPlaneEnvData.h>

#include <tuple>

namespace {

using Plane = KelRurPlaneEnvExtendedData;

// The getters tie what belongs together, so that two planes compare in one expression.

auto GetPlacement(const Plane& plane) {
    // The tuple holds references to the plane's fields, so it must not outlive the plane.
    return std::tie(plane.m_PlacementMode, plane.m_PlaneOrigin, plane.m_PlaneNormal, plane.m_Orientation,
                    plane.m_PlacementValues, plane.m_PlacementSwitch, plane.m_HideWhenFaded, plane.m_Height,
                    plane.m_GridOffset);
}

auto GetGeometry(const Plane& plane) {
    return std::tie(plane.m_TwoSided, plane.m_FadeExponent, plane.m_RadiusRatio, plane.m_RadiusFading,
                    plane.m_SizeFactor);
}

auto GetSurface(const Plane& plane) {
    return std::tie(plane.m_ColorMode, plane.m_Color, plane.m_SecondColor, plane.m_Brightness,
                    plane.m_ExtentFactor, plane.m_Kind, plane.m_MirrorCoefficient, plane.m_TextureType);
}

auto GetMirror(const Plane& plane) {
    return std::tie(plane.m_Reflection, plane.m_MirrorRoughness, plane.m_MirrorScaleFactor,
                    plane.m_MirrorResolutionScale, plane.m_MirrorBlurSize, plane.m_MirrorBlurIterations,
                    plane.m_MirrorBlurAlpha);
}

// Its lines are as bright as the surface and end with it, also where no surface is drawn.
auto GetGrid(const Plane& plane) {
    return std::tie(plane.m_GridLineCount, plane.m_GridSubdivisions, plane.m_GridSpacing, plane.m_GridColor,
                    plane.m_GridSubLineColor, plane.m_Brightness, plane.m_ExtentFactor);
}

// The backdrop continues the ground to the horizon and takes its colours and direction.
auto GetBackground(const Plane& plane) {
    return std::tie(plane.m_BackgroundEffectName, plane.m_BackgroundParameters, plane.m_BackgroundShape,
                    plane.m_BackgroundRatio, plane.m_BackgroundValues, plane.m_ColorMode, plane.m_Color,
                    plane.m_SecondColor, plane.m_Brightness, plane.m_PlaneNormal);
}

// What a surface's own effect needs, without the switch that only matters for the bounds.
auto GetShader(const KelRurPlaneShaderData& shader) {
    return std::tie(shader.m_EffectName, shader.m_Parameters, shader.m_TessellationCount, shader.m_Lit);
}

void CompareSurfaces(const Plane& previous, const Plane& current, vNEPlaneChanges& changes) {
    // Mirror settings count only while there is a mirror. Going from a coefficient of 0.5 to 0 is
    // still noticed, as the coefficient itself belongs to the surface group.
    if (GetSurface(previous) != GetSurface(current) ||
        (current.m_MirrorCoefficient > 0 && GetMirror(previous) != GetMirror(current))) {
        changes.m_Ground = true;
        return;
    }
    changes.m_Lighting = previous.m_Lighting != current.m_Lighting;
    // Both planes have the same texture type here, since a different one has already returned
    // above. So the data of the current type can be compared on both sides.
    if (current.m_TextureType == Plane::eShader) {
        // Or-ed in, because Compare may have set the flag already for the geometry or the grid.
        changes.m_Ground |= GetShader(previous.m_ShaderData) != GetShader(current.m_ShaderData);
        changes.m_Placement |= previous.m_ShaderData.m_InBounds != current.m_ShaderData.m_InBounds;
    } else if (current.m_TextureType == Plane::eFacticeCatcher) {
        changes.m_Ground |= previous.m_FacticeCatcherData != current.m_FacticeCatcherData;
    }
}

}  // namespace

vNEPlaneChanges vNEPlaneChanges::Compare(const Plane& previous, const Plane& current) {
    vNEPlaneChanges changes;
    // The negations reduce each value to on or off, so two different values that both mean on are
    // no change.
    if (!previous.m_Active != !current.m_Active) {
        changes.m_Ground = changes.m_Backgrounds = true;
        return changes;
    }
    if (!current.m_Active) {
        return changes;
    }
    changes.m_Placement = GetPlacement(previous) != GetPlacement(current);
    changes.m_Ground = GetGeometry(previous) != GetGeometry(current) ||
                       !previous.m_Material != !current.m_Material || !previous.m_Grid != !current.m_Grid ||
                       (current.m_Grid && GetGrid(previous) != GetGrid(current));
    // A surface that comes or goes has already set m_Ground above.
    if (previous.m_Material && current.m_Material) {
        CompareSurfaces(previous, current, changes);
    }
    changes.m_Backgrounds = !previous.m_Background != !current.m_Background ||
                            (current.m_Background && GetBackground(previous) != GetBackground(current));
    return changes;
}
