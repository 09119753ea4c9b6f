/*
 * Computes the view-dependent values that shaders ask for, each as a small function of the frame's
 * data, a camera or the context. Values about the projection go through Frustum, which takes the
 * six planes out of the projection matrix and intersects them with a chosen depth. The rest are
 * ratios of sizes and scales taken from the frame's data. Nothing is kept between calls, so the
 * functions can be called in any order.
 */
#include "engine/vNEViewSemantics.h"

#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>

#include "vNEMath.h"

namespace vNESemantics {

namespace {

// The planes that bound what a camera sees, in its own space. It looks along -z.
class Frustum {
public:
    explicit Frustum(const vCamera& camera) { ExtractFrustumPlanes(m_Planes, camera.m_Projection.Data()); }

    // The near plane reads -z - near = 0 and the far plane z + far = 0, hence the minus sign on
    // one of them only.
    double Near() const { return -m_Planes[0][3]; }
    double Far() const { return m_Planes[1][3]; }
    double Left(double depth) const { return _Cross(2, 0, depth); }
    double Right(double depth) const { return _Cross(3, 0, depth); }
    double Bottom(double depth) const { return _Cross(4, 1, depth); }
    double Top(double depth) const { return _Cross(5, 1, depth); }

    // Lower left corner in the first two components, width and height in the last two.
    Float4 Section(double depth) const {
        const double left = Left(depth);
        const double bottom = Bottom(depth);
        return {static_cast<float>(left), static_cast<float>(bottom), static_cast<float>(Right(depth) - left),
                static_cast<float>(Top(depth) - bottom)};
    }

private:
    // Where a plane crosses the x or y axis moved to the depth.
    double _Cross(int plane, int axis, double depth) const {
        const double* const p = m_Planes[plane];
        // Solves the plane's equation at z = -depth with the other axis at 0. A left plane (1, 0,
        // -1, 0) at depth 2 gives -(0 + 2) / 1 = -2. The plane's length cancels out, but its
        // component along the axis must not be 0.
        return -(p[3] - p[2] * depth) / p[axis];
    }

    double m_Planes[6][4];  // near, far, left, right, bottom, top
};

Float2 InverseSize(const std::array<float, 2>& size) {
    // An empty size gives 1 instead of a division by zero.
    return {size[0] > 0 ? 1 / size[0] : 1, size[1] > 0 ? 1 / size[1] : 1};
}

// Maps coordinates of one rectangle to those of another.
Float4 Rectangle(const std::array<float, 2>& origin, const std::array<float, 2>& size,
                 const std::array<float, 2>& otherOrigin, const std::array<float, 2>& otherSize) {
    // The first two components are the offset, the last two the scale. An origin of 100 and a size
    // of 400 against 0 and 800 give 0.125 and 0.5, so the middle, 0.5, lands on 0.5 * 0.5 + 0.125
    // = 0.375, which is 300 of 800.
    return {(origin[0] - otherOrigin[0]) / otherSize[0], (origin[1] - otherOrigin[1]) / otherSize[1],
            size[0] / otherSize[0], size[1] / otherSize[1]};
}

}  // namespace

Float2 PixelSize(const Data& data) {
    return InverseSize(data.m_ViewportSize);
}

Float2 RenderPixelSize(const Data& data) {
    return InverseSize(data.m_RenderSize);
}

Float4 ViewportToViewpointCoord(const Data& data) {
    return Rectangle(data.m_ViewportOrigin, data.m_ViewportSize, data.m_ViewpointOrigin,
                     data.m_ViewpointSize);
}

Float4 ViewpointToViewportCoord(const Data& data) {
    return Rectangle(data.m_ViewpointOrigin, data.m_ViewpointSize, data.m_ViewportOrigin,
                     data.m_ViewportSize);
}

Float2 ViewpointToViewportRatio(const Data& data) {
    return {data.m_ViewpointSize[0] / data.m_ViewportSize[0],
            data.m_ViewpointSize[1] / data.m_ViewportSize[1]};
}

Float2 ViewpointFixRatio(const Data& data) {
    const auto [width, height] = data.m_ViewpointSize;
    // The longer side gets the factor below 1: 1600 by 900 gives (0.5625, 1), and 900 by 1600
    // gives (1, 0.5625).
    return width > height ? Float2{height / width, 1} : Float2{1, width / height};
}

Float4 ViewpointSize(const Data& data) {
    const auto [width, height] = data.m_ViewpointSize;
    return {width, height, width / height, height / width};
}

UInt ProjectionMode(const vCamera& camera) {
    // Turns the camera's numbering round: its mode 0 becomes 1, every other mode 0.
    return camera.m_ProjectionMode == 0;
}

std::optional<UInt> MainProjectionMode(const Context& context) {
    if (context.m_MainCameras.empty() || context.m_MainCameras[0] == nullptr) {
        return std::nullopt;
    }
    return ProjectionMode(*context.m_MainCameras[0]);
}

Float4 NearFarExtended(const vCamera& camera) {
    const Frustum frustum(camera);
    const double n = frustum.Near();
    const double f = frustum.Far();
    // Element 11 takes the view depth into w. A parallel projection has 0 there, since it doesn't
    // divide by depth.
    const bool isOrthographic = std::abs(camera.m_Projection[11]) <= ONK::vTConstants<double>::kZeroTolerance;
    // For a near plane at 1 and a far plane at 5, a perspective gets 1.25 and 1.25, and b / (a -
    // d) leads from 1 at buffer depth 0 to 5 at depth 1. A parallel projection gets -4 and -1, and
    // a * d + b leads from -1 to -5, the z in camera space.
    const double a = isOrthographic ? n - f : f / (f - n);
    const double b = isOrthographic ? -n : -f * n / (n - f);
    return {static_cast<float>(n), static_cast<float>(f), static_cast<float>(a), static_cast<float>(b)};
}

Float4 NearFarLogZ(const vCamera& camera) {
    const Frustum frustum(camera);
    const double n = frustum.Near();
    // The logarithm needs the ratio of far to near, which a near plane at 0 doesn't have.
    if (n == 0) {
        return {};
    }
    // Planes at 0.1 and 1000 give ln(10000), about 9.21. Equal planes give 0, whose inverse is
    // written as 0 below.
    const double range = std::log(frustum.Far() / n);
    return {static_cast<float>(1 / n), static_cast<float>(range),
            range == 0 ? 0 : static_cast<float>(1 / range), 0};
}

Float NearPlane(const vCamera* camera) {
    // A parallel projection may have its near plane behind the camera, which makes the signed
    // distance negative.
    return camera ? static_cast<float>(std::abs(Frustum(*camera).Near())) : 0;
}

Float FarPlane(const vCamera* camera) {
    return camera ? static_cast<float>(std::abs(Frustum(*camera).Far())) : 0;
}

namespace {

// The member pointer picks the side, so the four functions below share the null check and the
// choice of depth.
Float AtNearPlane(const vCamera* camera, double (Frustum::*crossing)(double) const) {
    if (camera == nullptr) {
        return 0;
    }
    const Frustum frustum(*camera);
    return static_cast<float>((frustum.*crossing)(std::abs(frustum.Near())));
}

}  // namespace

Float LeftPlane(const vCamera* camera) {
    return AtNearPlane(camera, &Frustum::Left);
}

Float RightPlane(const vCamera* camera) {
    return AtNearPlane(camera, &Frustum::Right);
}

Float TopPlane(const vCamera* camera) {
    return AtNearPlane(camera, &Frustum::Top);
}

Float BottomPlane(const vCamera* camera) {
    return AtNearPlane(camera, &Frustum::Bottom);
}

Float4 BufferToViewNearPlane(const vCamera& camera) {
    const Frustum frustum(camera);
    return frustum.Section(std::abs(frustum.Near()));
}

Float4 BufferToViewUnitPlane(const vCamera& camera) {
    // When the side planes pass through the eye, as in a perspective, the section grows in step
    // with depth, so this one times a depth gives the section there.
    return Frustum(camera).Section(1);
}

Float2 ApertureFocalLength(const Data& data) {
    return {data.m_CameraFocalLength / data.m_CameraAperture, data.m_CameraFocalLength};
}

Float GammaCorrection(const Data& data, const Context& context) {
    // Just below 1 / 2.2, so that a gamma of 2.2 gives exactly 1.
    constexpr float kLinearFactor = 0.45454544f;
    // Without a configuration the gamma passes unchanged.
    const bool isLinear = context.m_Config != nullptr && context.m_Config->m_ColorSpace == 1;
    return isLinear ? data.m_Gamma * kLinearFactor : data.m_Gamma;
}

Float HRTAOPixelAngle(const Data& data) {
    const float width = data.m_RenderScale * data.m_ViewpointSize[0];
    const float height = data.m_RenderScale * data.m_ViewpointSize[1];
    // The field angle counts as half the opening: 22.5 makes 45 degrees, which over 900 rendered
    // rows is 0.05 degrees a pixel, or about 0.00087 radians.
    const float angle = 2 * data.m_FieldAngle;
    const float degrees = std::max(angle / height, width / height * angle / width);
    return degrees * ONK::vTConstants<float>::kPI / 180;
}

UInt InitPass(const Data& data) {
    return data.m_InitPass != 0;
}

Float FixedSizeScaleFactor(const Data& data) {
    return data.m_FixedSizeScale * data.m_MMPerUnit * 0.5f;
}

Float FixedSizeOrthographicProjectionScaleFactor(const Data& data, const vCamera& camera) {
    return camera.m_ProjectionMode == 0 ? 0 : data.m_FixedSizeOrthoScale;
}

Float3 FixedSizeWorldScaleInverse(const Data& data) {
    Float3 inverse;
    for (int i = 0; i < 3; ++i) {
        const double scale = data.m_Appearance.m_WorldScale[i];
        // A flattened axis gives 0 instead of infinity.
        inverse[i] = scale == 0 ? 0 : 1 / static_cast<float>(scale);
    }
    return inverse;
}

}  // namespace vNESemantics
