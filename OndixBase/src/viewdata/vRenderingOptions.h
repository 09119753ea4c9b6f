#pragma once
#include <Kiln/vRenderDataRef.h>
#include <Kiln/vSinglePassStereoCB.h>

#include <bitset>
#include <string>

#include "model/vNEPassSystemDataSources.h"
#include "viewdata/vClipAndProbeData.h"
#include "viewdata/vShadowOptions.h"

class KelViewpoint;

// The part of a viewpoint's render data that the renderer and the cullings read. Written while the viewpoint
// is refreshed, only read while its request runs.
class vRenderingOptions : public vRenderDataReader {
public:
    using vMatrix = ONK::vTMatrix44<double>;
    using vLights = std::vector<ONK::vSmartPtr<vLight>>;

    struct vShadowCameraRecord {
        vMatrix m_View;
        vMatrix m_Projection;
        uint32_t m_CascadeIndex = 0;
    };

    bool IsPassSkipped(uint32_t bit) const override {
        return bit < m_SkippedPasses.size() && m_SkippedPasses[bit];
    }
    bool FindDataSource(uint32_t hash, uint32_t& type, const void*& value,
                        vTextureResource*& texture) const override {
        return m_DataSources.Find(hash, type, value, texture);
    }

    vNEPassSystemDataSources m_DataSources;

    // Culling. The first two are only set in the copy of a culled frame; 0 culls nothing.
    float m_CullingPixelSize = 0;
    float m_CullingPrecisionPerMM = 0;
    uint8_t m_CullingAllowed = 1;
    uint8_t m_RasterizerCounters = 0;

    vLights m_PointLights;
    vLights m_DirectionalLights;
    vLights m_SpotLights;
    vLights m_ProfileLights;
    vLights m_AreaLights;

    vClipAndProbeData m_ClipAndProbes;

    // The passes to leave out: bit n - 1 for those of the filter type n. RunPasses changes it.
    std::bitset<64> m_SkippedPasses;

    // Sky, in kilometres.
    float m_SkyPlanetRadius = 6370.0f;
    float m_SkyAtmosphereRadius = 6470.0f;
    float m_SkyParameter = 30.0f;
    ONK::vTVec3<float> m_SkySunDirection{0.70710677f, 0.0f, 0.70710677f};
    double m_CloudSpeed = 0;

    // Bounds of the support's scene and of its voxel ambient occlusion: minimum, then maximum.
    ONK::vTVec3<double> m_SceneBoxMin;
    ONK::vTVec3<double> m_SceneBoxMax;
    std::array<double, 6> m_VoxelAOBox = {};
    float m_OcclusionValue = 1.0f;

    vShadowOptions m_Shadow;
    // What the support wants to know of the shadow cameras. The first two ask for the records below.
    uint8_t m_ExportShadowCameras = 0;
    uint8_t m_ExportMainCamera = 0;
    uint8_t m_SupportFlag2 = 0;
    uint8_t m_SupportFlag3 = 0;
    std::vector<vShadowCameraRecord> m_ShadowCameraRecords;
    vMatrix m_MainCameraView;
    vMatrix m_MainCameraProjection;

    std::vector<vSinglePassStereoCB> m_SinglePassStereoBuffers;
    vMatrix m_InteractionMatrix;
    std::array<double, 4> m_Jitter = {};  // x, y in pixels, then in clip space

    KelViewpoint* m_HostViewpoint = nullptr;
    uint32_t m_FrameIndex = 0;
    std::string m_FrameIndexText;
    uint32_t m_DeferredFrameIndex = 0;
    uint32_t m_DLSSMode = 0;
    uint8_t m_GPUPickingActive = 0;
};
