#pragma once
#include <OndixMath/vTMatrix44.h>

#include <cstdint>

class vCamera;
struct vNECameraViewInfo;

// What a viewer sees: the sides of the picture on the near plane, and where the viewer stands.
struct vNECameraFrustum {
    double m_Left = 0;
    double m_Right = 0;
    double m_Bottom = 0;
    double m_Top = 0;
    double m_Near = 0;
    double m_Far = 0;
    uint32_t m_ProjectionType = 1;              // 0 orthographic, 1 perspective; others don't project
    ONK::vTMatrix44<double> m_WorldMatrix;      // from the viewer to the world
    ONK::vTMatrix44<double> m_ObliqueMatrix{};  // what the viewer sees leans by it before it is projected
};

// Sets matrices and culling planes. The camera shows the part of the picture that lies on the support.
void SetCameraFromFrustum(vCamera& camera, const vNECameraViewInfo& info, vNECameraFrustum frustum);
void SetCameraFromViewProj(vCamera& camera, const ONK::vTMatrix44<double>& view,
                           const ONK::vTMatrix44<double>& projection);

// A perspective projection for the background of an orthographic view, which has no horizon of its own: as
// wide at the near distance as the view is.
ONK::vTMatrix44<double> ComputeBackgroundProjection(const ONK::vTMatrix44<double>& view,
                                                    const ONK::vTMatrix44<double>& projection,
                                                    const double* eye, double nearDistance);
