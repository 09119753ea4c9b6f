/*
 * Walks the shadow entries of the camera set in step with the lights' layers, lets vShadowCamera
 * place each camera, and collects matrices, ranges and light values. UpdateShadowCameras clears
 * the matrix records of the last call, fills them through _PlaceShadowCamera and, where a buffer
 * is needed, copies them and points the shadow data at the copy. The main camera has to be
 * computed before, as each record starts from its view space.
 */
#include <Kiln/vShadowCamera.h>

#include <algorithm>

#include "cameras/vNECameraSet.h"
#include "viewdata/vNEShadows.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// The layer is counted within the light: its cascades, or the faces of the cube around it.
vShadowCamera::ShadowParameters MakeParameters(const vNEViewpointRenderData& data, const vNEShadows& shadows,
                                               const vNEShadowLight& light, uint32_t layer) {
    const bool isCube = light.m_Kind == vNEShadowLight::eOmni;
    const ONK::vTVec3<float>& center = data.m_SceneCenter;
    // The layer goes into just one of the two indices: layer 4 of an omni light becomes cascade 0
    // and face 4.
    return {.m_Center = {center.x, center.y, center.z},
            .m_Radius = data.m_SceneRadius,
            .m_CascadeCount = light.m_CascadeCount,
            .m_CascadeIndex = isCube ? 0 : layer,
            .m_MapSize = shadows.m_ShadowMapSize,
            .m_FaceIndex = isCube ? layer : 0};
}

vNECameraSet::vShadowMatrixRecord MakeMatrixRecord(const vCamera& main, const vCamera& camera,
                                                   const std::array<float, 2>& range, float lightValue) {
    vNECameraSet::vMatrix matrix;
    // Leads from the main camera's view space through the world to the shadow camera's clip space.
    // The product is formed in doubles and rounded to float afterwards, so large world offsets can
    // cancel out first.
    vNECameraSet::vMatrix::MultiplyAB(matrix, camera.m_ViewProjection, main.m_InverseView);
    vNECameraSet::vShadowMatrixRecord record{{}, range, lightValue, 0};
    std::copy_n(ONK::vTMatrix44<float>(matrix).Data(), 16, record.m_Matrix.begin());
    return record;
}

}  // namespace

void vNECameraSet::UpdateShadowCameras(const KelSupport&, vNEViewpointRenderData& data, vNEShadows& shadows) {
    if (data.m_ExportShadowCameras == 1) {
        data.m_ShadowCameraRecords.clear();
    }
    m_ShadowMatrixRecords.clear();

    // The records follow the lights' layers. A text may hold more of them than there are layers.
    size_t lightIndex = 0;
    uint32_t layerIndex = 0;
    for (const vNECameraEntry& entry : m_Entries) {
        if (lightIndex == shadows.m_Lights.size()) {
            break;
        }
        const vNEShadowLight& light = shadows.m_Lights[lightIndex];
        if (entry.m_Type != vNECameraEntry::EType::Shadow || !entry.m_Camera || !light.m_RenderLight) {
            continue;
        }
        // Relies on lights that are sorted by first layer, without gaps. If light 0 has three
        // cascades and light 1 starts at layer 3, layerIndex 3 gives layer 0 of light 1.
        const uint32_t layer = layerIndex - light.m_FirstLayer;
        _PlaceShadowCamera(*entry.m_Camera, data, shadows, light, layer);
        if (layer + 1 >= light.GetLayerCount()) {
            ++lightIndex;
        }
        ++layerIndex;
    }

    // A single layer needs no buffer: its values are in the render data.
    if (!m_ShadowMatrixRecords.empty() &&
        (shadows.m_NonPointLayerCount > 1 || shadows.m_PointLightCount >= 1)) {
        // The copy stays when the next call clears the records. Its address is taken after the
        // assignment, which may move the storage.
        m_ShadowMatrixBuffer = m_ShadowMatrixRecords;
        shadows.m_MatrixBufferData = m_ShadowMatrixBuffer.data();
        shadows.m_MatrixBufferName = shadows.m_ShadowBufferName;
        shadows.m_MatrixBufferOffset = 0;
        shadows.m_MatrixBufferSize = m_ShadowMatrixBuffer.size() * sizeof(vShadowMatrixRecord);
    }
}

void vNECameraSet::_PlaceShadowCamera(vCamera& camera, vNEViewpointRenderData& data,
                                      const vNEShadows& shadows, const vNEShadowLight& light,
                                      uint32_t layer) {
    const vCamera& main = *m_MainCamera;
    const vShadowCamera::ShadowParameters parameters = MakeParameters(data, shadows, light, layer);
    const vShadowCamera::ShadowCameraInfo info =
        vShadowCamera::ComputeCamera(*light.m_RenderLight, main, data, parameters, camera);
    const std::array<float, 2> range = {static_cast<float>(info.m_Range[0]),
                                        static_cast<float>(info.m_Range[1])};
    const float lightValue = light.m_RenderLight->m_LightValue;

    if (shadows.m_NonPointLayerCount == 1) {
        data.m_Shadow.m_SingleShadowRange = range;
        data.m_Shadow.m_SingleShadowLightValue = lightValue;
    }
    if (data.m_ExportShadowCameras == 1) {
        // The faces of a cube all get cascade index 0 here.
        data.m_ShadowCameraRecords.push_back({camera.m_View, camera.m_Projection, parameters.m_CascadeIndex});
    }
    if (data.m_ExportMainCamera == 1) {
        data.m_MainCameraView = main.m_View;
        data.m_MainCameraProjection = main.m_Projection;
    }
    if (shadows.m_TotalLayerCount != 0) {
        // The matrix records start from this view space, so they go together with this view.
        data.m_Shadow.m_ShadowReferenceView = main.m_View;
        m_ShadowMatrixRecords.push_back(MakeMatrixRecord(main, camera, range, lightValue));
    }
}
