#pragma once
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTMatrix44.h>
#include <OndixMath/vVolumes.h>

#include <cstdint>

struct vNECameraEntry;
struct vNECameraViewInfo;
class vNEViewpointRenderData;

// What a camera was computed from. Belongs to the camera's record; the camera only points at it.
struct vCameraBuildData {
    uint32_t m_Type = 2;
    vNECameraViewInfo* m_ViewInfo = nullptr;
    vNEViewpointRenderData* m_RenderData = nullptr;
    vNECameraEntry* m_Entry = nullptr;
    vNECameraEntry* m_FatherEntry = nullptr;  // null without a father
};

// One view: its matrices, culling planes and place among the other cameras of the request. A copy has its own
// reference count.
class vCamera : public ONK::vRefPtrObject {
public:
    using Matrix = ONK::vTMatrix44<double>;

    static vCamera* CreateInstance() { return new vCamera; }

    // 16 values each. They keep the inverse view, the view-projection and the projection mode in step.
    void SetViewMatrix(const double* view);
    void SetViewMatrix(const Matrix& view) { SetViewMatrix(view.Data()); }
    void SetProjMatrix(const double* projection);
    void SetProjMatrix(const Matrix& projection) { SetProjMatrix(projection.Data()); }
    void SetViewAndProjMatrix(const double* view, const double* projection);
    void SetViewAndProjMatrix(const Matrix& view, const Matrix& projection) {
        SetViewAndProjMatrix(view.Data(), projection.Data());
    }
    void SetUnjitteredProjMatrix(const double* projection) { m_UnjitteredProjection = Matrix(projection); }
    void SetUnjitteredProjMatrix(const Matrix& projection) { m_UnjitteredProjection = projection; }
    void SetPreviousViewMatrix(const double* view) { m_PreviousView = Matrix(view); }
    void SetPreviousViewMatrix(const Matrix& view) { m_PreviousView = view; }

    // near, far, left, right, bottom, top; normals inwards
    void SetFrustumForCulling(const double planes[6][4]);
    const ONK::vTFrustum<double>& GetFrustumForCulling() const { return m_Frustum; }

    void SetSwapchainId(uint8_t id) { m_SwapchainId = id; }
    uint8_t GetSwapchainId() const { return m_SwapchainId; }

    // Eye point and normalised viewing direction in world space, three values each.
    const double* GetPosition() const { return m_InverseView.Data() + 12; }
    const double* GetDirection() const { return m_Direction; }

    // Keeps the father for a pass that maps its picture onto this one; null without a father.
    void ComputeScreenSpaceOffsetMatrix(const vCamera* father) { m_ScreenSpaceFather = father; }
    const vCamera* GetScreenSpaceFather() const { return m_ScreenSpaceFather; }

    vCameraBuildData* m_BuildData = nullptr;
    int32_t m_FatherIndex = -1;
    int32_t m_CullingIndex = -1;
    int32_t m_LeftReplaceIndex = -1;
    int32_t m_RightReplaceIndex = -1;
    float m_SagPrecision = 0;
    float m_ScaledSagPrecision = 0;
    uint8_t m_ProjectionMode = 1;  // 0 perspective, 1 orthographic
    uint8_t m_Eye = 0;             // 0 none, 1 to 4 eyes
    bool m_IsOfLamp = false;       // what it sees throws shadows

    Matrix m_ReferenceMatrix;  // comes before the view matrix
    Matrix m_View;
    Matrix m_InverseView;
    Matrix m_Projection;
    Matrix m_UnjitteredProjection;
    Matrix m_ViewProjection;
    Matrix m_PreviousView;

private:
    vCamera() = default;

    void _UpdateView();
    void _UpdateProjection();

    ONK::vTFrustum<double> m_Frustum;
    double m_Direction[3] = {0, 0, -1};
    const vCamera* m_ScreenSpaceFather = nullptr;  // only compared
    uint8_t m_SwapchainId = 0;
};
