#pragma once
#include <Arbor/KelBoundingElement.h>

class Kel3DViewpoint;
class KelSupport;
class KelViewpoint;
class vCamera;
class vNEViewpointRenderData;
struct vNECameraEntry;
struct vNECameraViewInfo;

// Computes the cameras of a camera set from the host's viewpoint, one record after the other: fathers come
// first. Lives for one update.
class vNECameraComputer {
public:
    // The bounds are what near and far plane of a 3D view must enclose beside the grounds, before its world
    // scale.
    vNECameraComputer(const KelSupport& support, vNEViewpointRenderData& data, KelViewpoint& viewpoint,
                      const Kel3DBoundingSphere& bounds, vNECameraViewInfo& info)
        : m_Support(support), m_Data(data), m_Viewpoint(viewpoint), m_Bounds(bounds), m_Info(info) {}

    vNEViewpointRenderData& GetRenderData() const { return m_Data; }

    // The record's build data must be up to date. Without the father that its type needs, the camera stays
    // as it was.
    void Compute(vNECameraEntry& entry);

private:
    void _ComputeViewpoint(vNECameraEntry& entry);
    void _ComputeMirror(vNECameraEntry& entry, const vNECameraEntry& father);
    void _ComputeStereoEye(vNECameraEntry& entry, const vNECameraEntry& father);
    void _ComputeWidened(vNECameraEntry& entry, const vNECameraEntry& father);
    void _ComputeVoxel(vCamera& camera) const;
    void _ComputeCustom(vNECameraEntry& entry);
    void _ComputeDerived(vNECameraEntry& entry, const vNECameraEntry& father);

    void _Compute3DCamera(vCamera& camera, const Kel3DViewpoint& viewpoint) const;
    void _Compute2DCamera(vCamera& camera) const;
    // The viewpoint as the ground would reflect it.
    void _Mirror(Kel3DViewpoint& out, const Kel3DViewpoint& viewpoint) const;

    const KelSupport& m_Support;
    vNEViewpointRenderData& m_Data;
    KelViewpoint& m_Viewpoint;
    Kel3DBoundingSphere m_Bounds;
    vNECameraViewInfo& m_Info;
};
