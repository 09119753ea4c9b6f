#pragma once
#include <Arbor/Kel3DViewpoint.h>
#include <Kiln/vCamera.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTMatrix44.h>

#include <cstdint>

#include "model/vNEPassSystemCamera.h"

// One camera of a camera set: how it is derived, and what came out. The renderer's camera points at the
// record's build data, so a record is neither copied nor moved.
struct vNECameraEntry {
    using EType = vNEPassSystemCamera::EType;

    vNECameraEntry() = default;
    vNECameraEntry(const vNECameraEntry&) = delete;
    vNECameraEntry& operator=(const vNECameraEntry&) = delete;
    // Requests may hold the camera for longer.
    ~vNECameraEntry();

    ONK::vTMatrix44<double> m_Matrix;  // acts before the father's view
    vCameraBuildData m_BuildData;
    ONK::vRefPtr<vCamera> m_Camera;  // null until the first computation
    Kel3DViewpoint m_Viewpoint;      // what the camera was computed from
    // Positions in the set, as the text gave them: anything may stand here.
    int32_t m_FatherIndex = 0;
    int32_t m_CullingIndex = -1;
    int32_t m_LeftReplaceIndex = -1;
    int32_t m_RightReplaceIndex = -1;
    uint32_t m_SwapchainId = 0;
    uint32_t m_CustomCameraId = UINT32_MAX;
    EType m_Type = EType::Viewpoint;
};
