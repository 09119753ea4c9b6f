/*
 * Turns a frustum, or a finished view and projection, into the state of a renderer camera.
 * SetCameraFromFrustum narrows the picture, builds both matrices and hands them to
 * SetCameraFromViewProj, which also derives the culling planes. ComputeBackgroundProjection sets
 * no camera but returns a matrix for its caller to pass on.
 */
#include "cameras/vNECameraFrustum.h"

#include <Kiln/vCamera.h>

#include "cameras/vNECameraSet.h"
#include "vNEMath.h"

using vMatrix = ONK::vTMatrix44<double>;

void SetCameraFromFrustum(vCamera& camera, const vNECameraViewInfo& info, vNECameraFrustum frustum) {
    // The projection needs some depth: near and far both at 10 become 10 and 11.
    if (frustum.m_Near == frustum.m_Far) {
        frustum.m_Far *= 1.1;
    }
    info.NarrowToSubViewport(frustum.m_Left, frustum.m_Right, frustum.m_Bottom, frustum.m_Top);
    vMatrix projection;
    if (frustum.m_ProjectionType <= 1) {
        const auto compute = frustum.m_ProjectionType == 1 ? vNECameraSet::ComputePerspectiveProjection
                                                           : vNECameraSet::ComputeOrthographicProjection;
        compute(projection, frustum.m_Left, frustum.m_Right, frustum.m_Bottom, frustum.m_Top, frustum.m_Near,
                frustum.m_Far);
        // The oblique matrix stands on the right, so it acts on eye space before the projection.
        // Types above 1 skip it too.
        vMatrix::MultiplyAB(projection, projection, frustum.m_ObliqueMatrix);
    }
    vMatrix view;
    vMatrix::Invert(view, frustum.m_WorldMatrix);
    SetCameraFromViewProj(camera, view, projection);
}

void SetCameraFromViewProj(vCamera& camera, const vMatrix& view, const vMatrix& projection) {
    camera.SetViewAndProjMatrix(view, projection);
    camera.SetUnjitteredProjMatrix(projection);
    double planes[6][4];
    // Needs the product that SetViewAndProjMatrix has just updated, so the planes come from
    // matrices without jitter.
    ExtractFrustumPlanes(planes, camera.m_ViewProjection.Data());
    camera.SetFrustumForCulling(planes);
}

vMatrix ComputeBackgroundProjection(const vMatrix& view, const vMatrix& projection, const double* eye,
                                    double nearDistance) {
    vMatrix viewProjection;
    vMatrix::MultiplyAB(viewProjection, projection, view);
    double planes[6][4];
    ExtractFrustumPlanes(planes, viewProjection.Data());
    const auto getDistance = [&](int i) {
        const double* const plane = planes[i];
        return plane[0] * eye[0] + plane[1] * eye[1] + plane[2] * eye[2] + plane[3];
    };
    vMatrix background;
    // The far plane only has to lie behind the near one: a distance of 10 gives 21. An eye 4 units
    // from both side planes gets the sides -4 and 4.
    vNECameraSet::ComputePerspectiveProjection(background, -getDistance(2), getDistance(3), -getDistance(4),
                                               getDistance(5), nearDistance, 2 * nearDistance + 1);
    return background;
}
