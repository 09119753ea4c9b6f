#include "Kiln/vShadowCamera.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Kiln/vCamera.h"
#include "Kiln/vLight.h"

namespace {

using Vector = ONK::vTVec3<double>;
using Matrix = vCamera::Matrix;

struct Sphere {
    Vector m_Center;
    double m_Radius;
};

Vector Normalize(const Vector& vector, const Vector& fallback) {
    const double length = vector.Length();
    return length > 0 && std::isfinite(length) ? vector * (1 / length) : fallback;
}

// View from a point along a unit direction. Any up vector serves that isn't parallel to it.
Matrix LookAlong(const Vector& eye, const Vector& forward, const Vector& up) {
    const Vector side = Normalize(forward.Cross(up), {1, 0, 0});
    const Vector top = side.Cross(forward);
    return {side.x,         top.x,         -forward.x,       0, side.y, top.y, -forward.y, 0,
            side.z,         top.z,         -forward.z,       0,  //
            -side.Dot(eye), -top.Dot(eye), forward.Dot(eye), 1};
}

Vector PickUp(const Vector& forward) {
    return std::abs(forward.z) < 0.9 ? Vector(0, 0, 1) : Vector(0, 1, 0);
}

Matrix MakeOrthographic(double halfSize, double nearPlane, double farPlane) {
    const double depth = farPlane - nearPlane;
    return {1 / halfSize,
            0,
            0,
            0,
            0,
            1 / halfSize,
            0,
            0,
            0,
            0,
            -2 / depth,
            0,
            0,
            0,
            -(farPlane + nearPlane) / depth,
            1};
}

Matrix MakePerspective(double angle, double nearPlane, double farPlane) {
    const double scale = 1 / std::tan(angle / 2);
    const double depth = farPlane - nearPlane;
    return {scale,
            0,
            0,
            0,
            0,
            scale,
            0,
            0,
            0,
            0,
            -(farPlane + nearPlane) / depth,
            -1,
            0,
            0,
            -2 * farPlane * nearPlane / depth,
            0};
}

void SetCamera(vCamera& camera, const Matrix& view, const Matrix& projection) {
    camera.SetViewAndProjMatrix(view, projection);
    camera.SetUnjitteredProjMatrix(projection);
    // The planes where a clip coordinate reaches -w or w: near, far, left, right, bottom, top.
    static constexpr struct {
        int m_Row;
        double m_Sign;
    } s_Planes[6] = {{2, 1}, {2, -1}, {0, 1}, {0, -1}, {1, 1}, {1, -1}};
    const Matrix& m = camera.m_ViewProjection;
    double planes[6][4];
    for (int i = 0; i < 6; ++i) {
        const auto [row, sign] = s_Planes[i];
        for (int c = 0; c < 4; ++c) {
            planes[i][c] = m[c * 4 + 3] + sign * m[c * 4 + row];
        }
        const double length = Vector(planes[i][0], planes[i][1], planes[i][2]).Length();
        for (double& value : planes[i]) {
            value /= length;
        }
    }
    camera.SetFrustumForCulling(planes);
}

// The next one of some sizes: a map stays as it is while the scene changes a little. count: up to the double
// size
double RoundUp(double size, uint32_t count = 8) {
    return size > 0 ? std::exp2(std::ceil(std::log2(size) * count) / count) : 0;
}

// The sphere around one cascade's part of the main frustum. Cascades get longer with the distance: half way
// between equal lengths and equal ratios of their ends.
Sphere GetCascade(const vCamera& main, const vShadowCamera::ShadowParameters& parameters,
                  const Sphere& scene) {
    Matrix inverse;
    if (!Matrix::Invert(inverse, main.m_ViewProjection)) {
        return scene;
    }
    const auto unproject = [&inverse](double x, double y, double z) {
        const double w = x * inverse[3] + y * inverse[7] + z * inverse[11] + inverse[15];
        return inverse.TransformPoint({x, y, z}) * (1 / w);
    };

    const double* eye = main.GetPosition();
    const double* axis = main.GetDirection();
    const auto getDepth = [eye, axis](const Vector& point) {
        return (point - Vector(eye[0], eye[1], eye[2])).Dot({axis[0], axis[1], axis[2]});
    };
    const double nearDepth = getDepth(unproject(0, 0, -1));
    const double farDepth = getDepth(unproject(0, 0, 1));
    const auto getSplit = [&](uint32_t index) {
        const double part = static_cast<double>(index) / parameters.m_CascadeCount;
        if (main.m_ProjectionMode == 1 || !(nearDepth > 0)) {
            return part;
        }
        const double byRatio = nearDepth * std::pow(farDepth / nearDepth, part);
        return (part + (byRatio - nearDepth) / (farDepth - nearDepth)) / 2;
    };
    const uint32_t index = std::min(parameters.m_CascadeIndex, parameters.m_CascadeCount - 1);
    const double begin = getSplit(index);
    const double end = getSplit(index + 1);

    std::array<Vector, 8> corners;
    Vector center;
    for (int i = 0; i < 4; ++i) {
        const double x = (i & 1) != 0 ? 1 : -1;
        const double y = (i & 2) != 0 ? 1 : -1;
        const Vector first = unproject(x, y, -1);
        const Vector edge = unproject(x, y, 1) - first;
        corners[i * 2] = first + edge * begin;
        corners[i * 2 + 1] = first + edge * end;
        center = center + (corners[i * 2] + corners[i * 2 + 1]) * 0.125;
    }
    double radius = 0;
    for (const Vector& corner : corners) {
        radius = std::max(radius, (corner - center).Length());
    }
    // Nothing outside the scene receives a shadow, so the scene's sphere is never worth exceeding.
    return radius > 0 && radius < scene.m_Radius ? Sphere{center, radius} : scene;
}

// What a map covers, in steps: a map needn't be drawn again while the scene and the main camera change a
// little. Steps of whole texels keep the shadows' edges from flickering. count: of them across the map, and
// of sizes up to the double one
Sphere MoveToStep(const Sphere& sphere, const Matrix& axes, uint32_t mapSize, uint32_t count) {
    const uint32_t texels = std::max(mapSize / count, 1u);
    const double step = static_cast<double>(texels) / mapSize;
    // It still covers all when it has moved by half a step.
    const double radius = RoundUp(sphere.m_Radius, count) / (1 - step);
    const double length = 2 * radius * step;
    const Vector place = axes.TransformPoint(sphere.m_Center) * (1 / length);
    Matrix back;
    Matrix::Transpose(back, axes);
    return {
        back.TransformPoint(Vector(std::round(place.x), std::round(place.y), std::round(place.z)) * length),
        radius};
}

vShadowCamera::ShadowCameraInfo ComputeDirectional(const vLight& light, const vCamera& main,
                                                   const vShadowCamera::ShadowParameters& parameters,
                                                   const Sphere& scene, vCamera& out) {
    const Vector toLight =
        Normalize({light.m_Direction[0], light.m_Direction[1], light.m_Direction[2]}, {0, 0, 1});
    const Vector forward = toLight * -1;
    const bool isCascade = parameters.m_CascadeCount > 1;
    Sphere covered = isCascade ? GetCascade(main, parameters, scene) : scene;
    if (parameters.m_MapSize > 1) {
        covered = MoveToStep(covered, LookAlong({}, forward, PickUp(forward)), parameters.m_MapSize,
                             isCascade ? 8 : 32);
    }

    const double alongLight = (scene.m_Center - covered.m_Center).Dot(toLight);
    const double above = std::max(covered.m_Radius, RoundUp(alongLight + scene.m_Radius));
    const double below = covered.m_Radius;
    SetCamera(out, LookAlong(covered.m_Center + toLight * above, forward, PickUp(forward)),
              MakeOrthographic(covered.m_Radius, 0, above + below));
    return {{0, above + below}};
}

vShadowCamera::ShadowCameraInfo ComputePositional(const vLight& light,
                                                  const vShadowCamera::ShadowParameters& parameters,
                                                  const Sphere& scene, vCamera& out) {
    static constexpr double s_Pi = ONK::vTConstants<double>::kPI;
    // Directions and ups of a cube map's faces, as the hardware samples them
    static constexpr struct {
        Vector m_Forward;
        Vector m_Up;
    } s_Faces[6] = {{{1, 0, 0}, {0, -1, 0}},  {{-1, 0, 0}, {0, -1, 0}}, {{0, 1, 0}, {0, 0, 1}},
                    {{0, -1, 0}, {0, 0, -1}}, {{0, 0, 1}, {0, -1, 0}},  {{0, 0, -1}, {0, -1, 0}}};

    const Vector eye(light.m_Position[0], light.m_Position[1], light.m_Position[2]);
    const double distance = (scene.m_Center - eye).Length();
    const double farPlane = RoundUp(distance + scene.m_Radius);
    const double nearPlane = std::max(RoundUp(distance - scene.m_Radius) / 2, farPlane * 1e-3);

    if (light.m_Kind == vLight::ePoint) {
        const auto& face = s_Faces[std::min(parameters.m_FaceIndex, 5u)];
        // Faces look sideways too, so the near plane can't keep the distance to the scene's sphere.
        SetCamera(out, LookAlong(eye, face.m_Forward, face.m_Up),
                  MakePerspective(s_Pi / 2, farPlane * 1e-3, farPlane));
        return {{farPlane * 1e-3, farPlane}};
    }
    const Vector forward =
        Normalize({-light.m_Direction[0], -light.m_Direction[1], -light.m_Direction[2]}, {0, 0, -1});
    // The light reaches so far to all sides. One picture can't show a half space; lights without a cone get a
    // right angle.
    const double angle = light.m_Phi > 0 ? std::min<double>(2 * light.m_Phi, s_Pi * 0.95) : s_Pi / 2;
    SetCamera(out, LookAlong(eye, forward, PickUp(forward)), MakePerspective(angle, nearPlane, farPlane));
    return {{nearPlane, farPlane}};
}

}  // namespace

vShadowCamera::ShadowCameraInfo vShadowCamera::ComputeCamera(const vLight& light, const vCamera& main,
                                                             vRenderingOptions&,
                                                             const ShadowParameters& parameters,
                                                             vCamera& out) {
    const float* center = parameters.m_Center;
    // An empty scene still needs a camera that can be inverted.
    const Sphere scene{{center[0], center[1], center[2]},
                       parameters.m_Radius > 0 ? parameters.m_Radius : 1.0};
    out.m_IsOfLamp = true;
    out.m_SagPrecision = main.m_SagPrecision;
    out.m_ScaledSagPrecision = main.m_ScaledSagPrecision;
    return light.m_Kind == vLight::eDirectional ? ComputeDirectional(light, main, parameters, scene, out)
                                                : ComputePositional(light, parameters, scene, out);
}
