#pragma once
#include <Arbor/KelBoundingElement.h>
#include <Arbor/KelRurColor.h>
#include <Kiln/vShaderOptions.h>
#include <OndixBase/vNEIBLApproxDirLightsInfo.h>
#include <OndixBase/vNEPassFilter.h>

#include "viewdata/vNEAppearance.h"
#include "viewdata/vRenderingOptions.h"

class vNEClipMapLayers;
class vNEClippingVolumeCache;

// Everything that the engine reads about a viewpoint while one of its frames is drawn. The viewpoint owns
// one and rewrites it at every refresh; each frame of the volatile path keeps a copy. Never written while a
// request runs, so that semantics may read it from any thread.
class vNEViewpointRenderData final : public vRenderingOptions {
public:
    vNEViewpointRenderData();
    vNEViewpointRenderData(const vNEViewpointRenderData&) = delete;
    vNEViewpointRenderData& operator=(const vNEViewpointRenderData&) = default;

    // Stores the light with those of its kind.
    void AddLight(const ONK::vSmartPtr<vLight>& light);
    // Makes the light known as a shadow caster.
    void AddIndexedLight(const ONK::vSmartPtr<vLight>& light, uint32_t firstLayer);
    // Drops the lights, the shadow casters and the light profiles.
    void ClearLights();
    // To be called when the lights are complete.
    void UpdateLightShaderOptions();

    // Whether the frame runs the filter's passes or leaves them out. Nothing for the type None.
    void RunPasses(vNEPassFilter::EType type, bool run);

    // By the index that a material carries: it tells whose records it is in, and where.
    const vNEIBLLocalRecord& GetLocalProbe(uint32_t index) const {
        return GetProbes(index).GetLocal(index / 2);
    }
    const vNEIBLRecords& GetProbes(uint32_t index) const;

    void RestartHRTAO() { m_HRTAOFrameIndex = ((m_HRTAOFrameIndex >> 16) + 1) << 16; }

    // Position of the frame's step in the pairs of values for the static and the dynamic one.
    int GetStep() const { return m_IsDynamicStep ? 1 : 0; }

    uint8_t m_IsDynamicStep = 0;
    bool m_IsSpriteStep = false;
    uint8_t m_InitPass = 1;

    // Lights
    uint32_t m_HasGlobalAmbient = 0;
    ONK::vTVec3<float> m_MainLightColor;
    float m_MainLightIntensity = 1.0f;
    ONK::vTVec3<float> m_MainLightDirection{0, 0, 1};
    ONK::vTVec3<float> m_AmbientLighting;
    ONK::vTVec3<float> m_Lowlighting;
    std::vector<uint32_t> m_ProfileMapIndices;  // one per profile light, or fewer
    vShaderOptions::Options m_LightShaderOptions;
    float m_Gamma = 1.0f;

    // Image-based lighting of the environment
    float m_IBLDiffuseScale = 1.0f;
    float m_IBLSpecularScale = 1.0f;
    ONK::vTMatrix44<float> m_IBLTransform;
    ONK::vTVec3<double> m_IBLPlacement;
    vNEIBLApproxDirLightsInfo m_IBLDirLights;
    // The viewpoint's own records, for odd probe indices, written by the retained scene; not owned, may be
    // null.
    vNEIBLRecords* m_AmbianceProbes = nullptr;

    // Scene
    ONK::vTVec3<float> m_SceneCenter;
    float m_SceneRadius = 0;
    float m_UnitRatio = 1.0f;

    // Ground
    uint8_t m_GroundActive = 0;
    vMatrix m_GroundWorldMatrix;
    vMatrix m_GroundPlanetMatrix;
    ONK::vTVec3<double> m_GroundPosition;
    ONK::vTVec3<float> m_GroundNormal{0, 0, 1};
    float m_GroundRadius = 1.0f;
    float m_GroundHeight = 6.371e9f;
    KelRurColorf m_GroundColor{1, 1, 1, 0};
    KelRurColorf m_GroundBackgroundColor{1, 1, 1, 0};
    std::vector<KelFlatBounds> m_GroundBounds;  // of the grounds that are drawn
    // Up to eight lights shade the ground. A mask silences its light while the step's quality is reduced.
    std::array<float, 4> m_GroundShadowIntensity = {1, 1, 1, 1};
    std::array<float, 4> m_GroundShadowIntensity2 = {1, 1, 1, 1};
    std::array<uint8_t, 8> m_GroundShadowMasks = {};
    std::array<uint8_t, 2> m_GroundShadowQuality = {};  // by GetStep()

    KelRurColorf m_BackgroundColor{1, 1, 1, 0};
    KelRurColorf m_ForegroundColor{0, 0, 0, 1};

    // Camera optics: a full-frame camera, lengths in millimetres, the angle in degrees
    float m_FocusDistance = 1.0f;
    float m_CameraAperture = 3.0f;
    float m_CameraFocalLength = 100.0f;
    std::array<float, 2> m_CameraSensorSize = {36, 24};
    float m_FieldAngle = 15.0f;

    // Sizes and places in pixels
    std::array<float, 2> m_ViewportSize = {1, 1};
    std::array<float, 2> m_ViewportOrigin = {};
    std::array<float, 2> m_ViewpointSize = {1, 1};
    std::array<float, 2> m_ViewpointOrigin = {};
    std::array<float, 2> m_RenderSize = {1, 1};
    float m_RenderScale = 1.0f;  // 1, 2 or 4

    // Things of fixed size on the screen
    float m_MMPerUnit = 0;
    float m_FixedSizeScale = 0;
    float m_FixedSizeOrthoScale = 0;

    // Clipping. The viewpoint owns what the pointers name.
    vNEClipMapLayers* m_SectionProfileLayers = nullptr;
    vNEClipMapLayers* m_ClippingVolumeLayers = nullptr;
    vNEClippingVolumeCache* m_ClippingVolumeCache = nullptr;
    uint32_t m_ClippingPlaneInfo = 0;  // number of ids in use
    std::array<uint32_t, 6> m_ClippingPlaneIds = {UINT32_MAX, UINT32_MAX, UINT32_MAX,
                                                  UINT32_MAX, UINT32_MAX, UINT32_MAX};

    vNEAppearance m_Appearance;

    // Ray-traced ambient occlusion. The upper half of the index counts the restarts of its accumulation, the
    // lower one the frames since.
    uint32_t m_HRTAOFrameIndex = 0;
    float m_HRTAOMotionFactor = 1.0f;
};
