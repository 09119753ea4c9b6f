#pragma once
#include <Arbor/KelBoundingElement.h>

#include <array>
#include <deque>
#include <string_view>
#include <vector>

#include "cameras/vNECameraEntry.h"
#include "cameras/vNECameraViewInfo.h"

class KelSupport;
class KelViewpoint;
class vNECameraComputer;
class vNEShadows;
class vNEViewpointRenderData;
struct vNEShadowLight;

// The cameras of one viewpoint: the list comes from the pass system's "Cameras" text, the matrices from the
// host's viewpoint. Owned by the viewpoint, which updates it once a frame on the main thread and hands the
// cameras to the render request.
class vNECameraSet {
public:
    using vMatrix = ONK::vTMatrix44<double>;
    using vVector = ONK::vTVec3<double>;

    // Matrix and range of one layer of the shadow maps, as shaders read them.
    struct vShadowMatrixRecord {
        std::array<float, 16> m_Matrix;  // from the main camera's eye space to the layer's clip space
        std::array<float, 2> m_Range;
        float m_LightValue;
        uint32_t m_Padding;
    };

    vNECameraSet();
    vNECameraSet(const vNECameraSet&) = delete;
    vNECameraSet& operator=(const vNECameraSet&) = delete;
    ~vNECameraSet();

    // Drops all cameras but the main one.
    void Reset();
    // Replaces the cameras by those of a "Cameras" text; a malformed one leaves none.
    void ReadCameras(std::string_view text);
    // To be called when something changed that Update doesn't see by itself.
    void Invalidate() { m_Dirty = true; }

    void SetViewportRect(int32_t x, int32_t y, int32_t width, int32_t height) {
        m_ViewInfo.m_ViewportRect = {x, y, width, height};
    }
    void SetSubViewportRect(int32_t x, int32_t y, int32_t width, int32_t height) {
        m_ViewInfo.m_SubViewportRect = {x, y, width, height};
    }
    void SetSupportSize(int32_t width, int32_t height) { m_ViewInfo.m_SupportSize = {width, height}; }
    void SetInnerSupportSize(int32_t width, int32_t height) {
        m_ViewInfo.m_InnerSupportSize = {width, height};
    }

    // Computes the cameras anew when the viewpoint, its scene or the ground has changed. True when it did:
    // then no picture that was drawn before shows what they see.
    bool Update(const KelSupport& support, vNEViewpointRenderData& data, KelViewpoint* viewpoint);
    // Shifts the pictures by parts of a pixel, given in clip space. To be called after Update.
    void ApplyJitter(double x, double y);
    // Places the shadow cameras and publishes their matrices in the description, which then points into
    // this set. To be called after Update.
    void UpdateShadowCameras(const KelSupport& support, vNEViewpointRenderData& data, vNEShadows& shadows);
    bool HasShadowCameras() const { return !m_ShadowMatrixRecords.empty(); }

    const std::deque<vNECameraEntry>& GetEntries() const { return m_Entries; }
    // Null past the end.
    vCamera* GetCamera(int32_t index) const;
    // The one of the first viewpoint record; never null.
    vCamera* GetMainCamera() const { return m_MainCamera.Get(); }
    const vNECameraViewInfo& GetViewInfo() const { return m_ViewInfo; }

    // Both before the viewpoint's world scale: what the host shows, and this with the grounds.
    static Kel3DBoundingSphere _ComputeSceneBounds(Kel3DViewpoint& viewpoint);
    static Kel3DBoundingSphere _ComputeViewpointBounds(Kel3DViewpoint& viewpoint,
                                                       const vNEViewpointRenderData& data);

    // Projections and views in the conventions of OpenGL. Planes are extracted in vNEMath.h.

    // Both give the zero matrix for a volume without an extent.
    static void ComputeOrthographicProjection(vMatrix& out, double left, double right, double bottom,
                                              double top, double nearPlane, double farPlane);
    static void ComputePerspectiveProjection(vMatrix& out, double left, double right, double bottom,
                                             double top, double nearPlane, double farPlane);
    // The zero matrix when there is no direction or the up vector doesn't stand off it.
    static void ComputeLookAtMatrix(vMatrix& out, const vVector& eye, const vVector& target,
                                    const vVector& up);

private:
    // Only earlier records can be fathers, so every chain of fathers ends. Null for a root.
    vNECameraEntry* _GetFather(size_t index);
    void _ComputeCameras(vNECameraComputer computer);
    // Places the camera of one layer of a light and records what others want to know of it.
    void _PlaceShadowCamera(vCamera& camera, vNEViewpointRenderData& data, const vNEShadows& shadows,
                            const vNEShadowLight& light, uint32_t layer);

    std::deque<vNECameraEntry> m_Entries;  // records never move
    std::vector<vShadowMatrixRecord> m_ShadowMatrixRecords;
    std::vector<vShadowMatrixRecord> m_ShadowMatrixBuffer;  // as last published
    ONK::vRefPtr<vCamera> m_MainCamera;

    // What the cameras were computed from.
    vMatrix m_LastGroundMatrix;
    int32_t m_LastClippingMode = 0;
    std::array<float, 8> m_LastViewpointKey = {};
    vNECameraViewInfo m_ViewInfo;
    bool m_Dirty = true;
};
