#pragma once
#include <Abacus/KelMathTypes.h>
#include <Abacus/KelMatrices.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelRurColor.h>
#include <Arbor/KelRurHighlightRenderingData.h>
#include <Arbor/RurAppearance.h>
#include <Arbor/RurQualityData.h>
#include <Arbor/RurRayTracingInfo.h>
#include <Arbor/RurShadowSettings.h>

#include <array>
#include <bitset>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

class CustomPassManager;
class KelColorMap;
class KelGraphicMaterial;
class KelRurInfiniteEnvironment;
class KelRurRenderingStyleSet;
class KelRurSensorEmul;
class KelRurSupportRayTracer;
class KelSupport;
class KelVizDisplayContext;
class RurMaterialApplication;
class RurSGCullingServicesHandler;
class RurSGUniqueOccurrenceIDHandler;

// How the acceleration structure of the ray tracing is shown for debugging.
struct RurDebugBVHInfo {
    uint32_t m_On = 0;
    uint32_t m_Mode = 0;  // 0, 1, 2
    bool m_Dump = false;
};

// The line that shows where a section cuts the scene.
struct RurSectionProfileAttributes {
    uint32_t m_ThicknessIndex = 0;
    uint32_t m_LineTypeIndex = 0;
    KelRurColorf m_Color;
};

// Order-independent transparency.
struct RurOITSettings {
    uint32_t m_LayerCount = 0;
    uint32_t m_TailMode = 0;  // 1: weighted average
    uint32_t m_DebugLayer = 0;
    uint32_t m_DebugFlag = 0;
};

// How one texture is shown on the screen for debugging.
struct RurDebugTextureInfo {
    bool m_Enabled = false;
    bool m_FullScreen = false;
    bool m_WithAlpha = false;
    int32_t m_Layer = 0;  // -1 or out of range: all layers
    uint32_t m_Mip = 0;
    float m_Minimum = 0.0f;
    float m_Maximum = 0.0f;
    uint32_t m_DisplayMode = 0;  // 0: histogram, for one-dimensional textures
};

// Whether a support's main 3D viewpoint shows the environment: to be set before the first draw of that
// viewpoint. With any other value there is no main one.
enum KelViewerType : int {
    eKelViewerPlain = 0,         // only post effects, and those that it has when the passes are made
    eKelViewerEnvironment = 1,   // all of it, with its changes
    eKelViewerEnvironment2 = 2,  // the same
};

// What the host decided about a support beyond KelSupportSettings.
struct l_KelSupportSettings {
    // frame
    int m_ViewpointPersistence = 0;
    bool m_DynamicMode = false;
    bool m_SubSupport = false;
    std::array<float, 4> m_SubSupportRectangle = {};  // x, y, width, height
    void* m_SubSupportData = nullptr;
    bool m_DeferredDrawRunning = false;
    bool m_DrawingDeferredDraw = false;
    int m_DeferredStep = 0;
    int m_DeferredStepCount = 0;  // may be negative
    bool m_DynamicDeferredStep = false;
    // Draws highlights over the last whole picture, in place of the whole scene. To be set for frames in
    // which nothing but highlights changes, as while the pointer hovers: the host's own drawing isn't asked
    // again. A frame is whole all the same when the camera, a part, its material or a setting has changed,
    // when a view that moved stops, if m_StaticQuality isn't the same as m_DynamicQuality, and always with a
    // sun that has an m_CascadedShadowMap.
    // ClearUpToDateFlags is needed after changes of lamps, of 2D views below, of what a raw buffer or an
    // IRurTexture holds, and of reps in a further root or in a viewpoint's lists, but for those on top. A
    // support without a retained scene (Driver_RetainScene) needs it after changes of any part.
    bool m_SpritesActivated = false;
    // 1: whole pictures are kept for that.
    int m_StayReadyForSprite = 0;
    bool m_GPGPUOnlyDraw = false;
    // 0 none, 1, 2 composition. Parts throw no shadows on each other there, marks and outlines of sections
    // aren't seen, and exposure, tones and grading change labels and lines, too. Hide the parts of other
    // portions rather than take them out, as the scene's bounds must stay.
    int m_LargeAsmComposition = 0;
    int m_LargeAsmStep = 0;  // l_KelSupport::ELargeAsmStep

    // kind, which a viewpoint keeps from its first draw on until a frame is drawn without it, and switches
    int m_CIDSupportType = 0;            // 0 ordinary, 1, others
    int m_ViewerType = eKelViewerPlain;  // KelViewerType
    std::array<bool, 2> m_WatermarkVisible = {};
    bool m_ForceDisableDirectMode = false;
    bool m_OptimizedRenderingForced = false;
    int m_2DMode = 0;
    bool m_ViewModeContextualFilter = false;
    bool m_TechvizEnabled = false;
    bool m_CullingRenderEnabled = true;  // false: nothing of the scene is drawn
    bool m_GroundUpdateLocked = false;
    std::array<int, KelRurAlgo::eCount> m_Algos = {0, 0, 1};  // only lighting starts on
    int m_ZMode = 0;
    bool m_GraduatedBackground = false;  // behind main 3D views; paler towards the lower edge
    bool m_FogOn = false;
    int m_AmbientActivated = 1;
    bool m_RequestTranspInZMap = false;

    // debug
    std::array<int, 5> m_DebugModeFlags = {};
    std::string m_DebugVisuTextureFilter;
    std::map<std::string, RurDebugTextureInfo> m_DebugTextureInfos;
    int m_DebugObserverMode = 0;
    RurDebugBVHInfo m_DebugBVH;
    bool m_Profiling = false;
    uint32_t m_ShadowDebug = 0;  // highest or third byte equal to 1

    // scene and clipping
    // Around the scene. A ground without a place of its own lies below it; without a box, below the scene's
    // bounding sphere, which is low for flat scenes.
    KelMathPoint m_BoxMinimum;
    KelMathPoint m_BoxMaximum;
    KelMathTransformation m_InteractionContext;
    bool m_GlobalClippingPlanesChanged = false;
    int m_GlobalClippingPlanesActivation = 0;
    // See KelViewerType. Once a frame was drawn, changes of it are shown after
    // KelSupport::OnAmbianceModified.
    KelRurInfiniteEnvironment* m_Environment = nullptr;
    bool m_GPUPicking = false;
    // Taken away, the first one may end after the next draw, the second one only after a draw without the
    // viewpoints that had it.
    RurSGUniqueOccurrenceIDHandler* m_UniqueOccurrenceIDManager = nullptr;
    RurSGCullingServicesHandler* m_CullingServicesHandler = nullptr;
    std::array<uint32_t, 2> m_GroundPassSwitches = {};

    // display
    RurAppearance m_Appearance;
    int m_Background3DViewMode = 0;
    int m_HybridDiffVisu = 0;
    bool m_AlternateRepVisu = false;
    int m_JitteringSamples = 0;  // smooths nothing: see RurQualityData::m_SupersamplingMode
    bool m_MultiColorCapping = false;
    KelRurRenderingStyleSet* m_CustomRenderingStyle = nullptr;
    RurMaterialApplication* m_DefaultMaterialApplication = nullptr;
    KelGraphicMaterial* m_GASLookMaterial = nullptr;
    // Lines around what section planes cut, not in large assemblies. A view that has drawn follows them after
    // SetUpdatePassAlgoFlag(1).
    int m_GPUSectionProfile = 0;
    RurSectionProfileAttributes m_GPUSectionProfileAttributes;
    std::array<KelRurHighlightRenderingData, 2> m_HighlightRendering;  // highlight, pre-highlight

    // quality and ray tracing
    RurQualityData m_StaticQuality;
    RurQualityData m_DynamicQuality;
    RurDownsamplingInfo m_Downsampling;
    float m_OcclusionValue = 1.0f;
    bool m_OcclusionDebugBox = false;
    RurShadowSettings m_Shadows;  // see m_Technique
    uint32_t m_ShadowExportFlags = 0;
    std::optional<RurRTAOInfo> m_RTAO;
    std::optional<RurRTReflectionsInfo> m_RTReflections;
    bool m_RayTracing = false;
    bool m_RayTracingInCurrentMode = false;
    KelRurRayTracingProperties m_RayTracingProperties;
    KelRurSupportRayTracer* m_RayTracer = nullptr;
    float m_HRTAOCellSizeInPixels = 8.0f;
    float m_HRTAORayBudgetPerPixel = 1.0f;
    uint32_t m_HRTAOMaxSamplesPerCell = 1000;
    RurOITSettings m_OIT;

    // passes and virtual reality
    std::shared_ptr<CustomPassManager> m_CustomPassManager;
    uint8_t m_SensorMode = 0;  // 0 none, 1, 2
    uint8_t m_SinglePassStereoRequest = 0;
    KelRurSensorEmul* m_SensorData = nullptr;
    bool m_SensorUpdateWidensCulling = false;
};

// The private part of a support, reached through KelSupport::GetLetter and owned by the support. It only
// answers what the host side wrote into m_Settings: no getter has a side effect, so all answers agree during
// one frame. A missing environment, pass manager, ray tracer or handler is the normal case.
class l_KelSupport {
public:
    struct RurOcclusionInfo {
        float m_Value = 1.0f;
        bool m_DebugBox = false;
    };

    explicit l_KelSupport(const KelSupport& support) : m_Support(support) {}
    l_KelSupport(const l_KelSupport&) = delete;
    l_KelSupport& operator=(const l_KelSupport&) = delete;

    // Changed by the host side, between frames.
    l_KelSupportSettings m_Settings;

    // frame
    void RefreshFromScene() {}
    void DisableFastDrawRepPath() {}
    void CheckSprites(bool) {}
    void UpdateIntrospectionData() {}
    void ClearDebugTexture() {}
    // Which consumers have seen the latest change of the support; the host side lowers all flags with each
    // change.
    enum EConsumer : unsigned { eFrame = 0, eLights = 3, eViewpoints = 7, eScene = 9, eSprites = 10 };
    bool GetUpToDateFlag(unsigned flag) const { return flag < m_UpToDate.size() && m_UpToDate[flag]; }
    void SetUpToDateFlag(unsigned flag);
    // Also for a light that was changed; without it the view keeps the light as it was.
    void ClearUpToDateFlags() { m_UpToDate.reset(); }
    // 1: the live viewpoint is shared with the culling thread.
    int GetViewpointPersistence() const { return m_Settings.m_ViewpointPersistence; }
    void SetViewpointPersistence(int persistence) { m_Settings.m_ViewpointPersistence = persistence; }
    bool IsDynamicMode() const { return m_Settings.m_DynamicMode; }
    bool IsSubSupport() const { return m_Settings.m_SubSupport; }
    void GetSubSupportPositionAndSize(float& x, float& y, float& width, float& height) const;
    void* GetSubSupportData() const { return m_Settings.m_SubSupportData; }
    bool IsDeferredDrawRunning() const { return m_Settings.m_DeferredDrawRunning; }
    bool IsDrawingDeferredDraw() const { return m_Settings.m_DrawingDeferredDraw; }
    int GetCurrentDeferredStep() const { return m_Settings.m_DeferredStep; }
    int GetCurrentDeferredStepCount(bool) const { return m_Settings.m_DeferredStepCount; }
    bool IsDynamicDeferredStep() const { return m_Settings.m_DynamicDeferredStep; }
    bool AreSpritesActivated() const { return m_Settings.m_SpritesActivated; }
    int GetStayReadyForSpriteFlag() const { return m_Settings.m_StayReadyForSprite; }
    bool IsGPGPUOnlyDrawActivated() const { return m_Settings.m_GPGPUOnlyDraw; }
    int GetLargeAsmRenderComposition() const { return m_Settings.m_LargeAsmComposition; }
    // The pictures that a large assembly is drawn in, one after the other.
    enum ELargeAsmStep { eNoLargeAsm = 0, eLargeAsmInit = 2, eLargeAsmDraw = 3, eLargeAsmFinal = 4 };
    int GetLargeAsmRenderStep() const { return m_Settings.m_LargeAsmStep; }

    // kind and switches
    int GetCIDSupportType() const { return m_Settings.m_CIDSupportType; }
    int GetViewerType() const { return m_Settings.m_ViewerType; }
    bool IsEngineWatermarkVisible(int type) const { return m_Settings.m_WatermarkVisible[type == 1]; }
    bool IsForceDisableDirectMode() const { return m_Settings.m_ForceDisableDirectMode; }
    bool IsOptimizedRenderingForced() const { return m_Settings.m_OptimizedRenderingForced; }
    int Get2DMode() const { return m_Settings.m_2DMode; }
    bool HasViewModeContextualFilter() const { return m_Settings.m_ViewModeContextualFilter; }
    bool IsTechvizEnabled() const { return m_Settings.m_TechvizEnabled; }
    bool IsCullingRenderEnabled() const { return m_Settings.m_CullingRenderEnabled; }
    // Vetoes by clearing the flag; leaves it as it is otherwise.
    bool IsGPUStorageManagerAllowed(bool& allowed) const { return allowed; }
    bool IsGroundUpdateLocked() const { return m_Settings.m_GroundUpdateLocked; }
    int IsAlgoActivated(KelRurAlgo::Type algo) const;
    void ActivateAlgo(KelRurAlgo::Type algo, int on);
    void SetZMode(int mode) { m_Settings.m_ZMode = mode; }
    int GetZMode() const { return m_Settings.m_ZMode; }
    int GetAAFactor() const;
    void GetBackgroundColor(KelRurColorf& color, bool second = false) const;
    bool IsGraduatedBackground() const { return m_Settings.m_GraduatedBackground; }
    bool IsFogOn() const { return m_Settings.m_FogOn; }
    int IsAmbientActivated() const { return m_Settings.m_AmbientActivated; }
    bool GetRequestTranspInZMap() const { return m_Settings.m_RequestTranspInZMap; }
    KelColorMap* GetColorMap() const;
    KelVizDisplayContext* GetDisplayContext() const;

    // debug
    int GetDebugModeFlag(int flag) const;
    const char* GetDebugVisuTextureFilter() const { return m_Settings.m_DebugVisuTextureFilter.c_str(); }
    void AddDebugTexture(const char* name);
    const std::set<std::string>& GetDebugTextures() const { return m_DebugTextures; }
    const RurDebugTextureInfo* GetDebugTextureInfo(const char* name) const;
    int GetDebugObserverMode() const { return m_Settings.m_DebugObserverMode; }
    RurDebugBVHInfo GetDebugBVH() const { return m_Settings.m_DebugBVH; }
    bool IsProfilingOn() const { return m_Settings.m_Profiling; }
    uint32_t GetShadowDebug() const { return m_Settings.m_ShadowDebug; }

    // scene and clipping
    void GetBoundingBox(KelMathPoint& minimum, KelMathPoint& maximum) const;
    KelMathTransformation GetInteractionContextMatrix() const { return m_Settings.m_InteractionContext; }
    bool HaveGlobalClippingPlanesChanged() const { return m_Settings.m_GlobalClippingPlanesChanged; }
    void SetGlobalClippingPlanesChanged(int changed) {
        m_Settings.m_GlobalClippingPlanesChanged = changed != 0;
    }
    int GetGlobalClippingPlanesActivationFlag() const { return m_Settings.m_GlobalClippingPlanesActivation; }
    bool IsEnvironmentActivated(int) const { return m_Settings.m_Environment != nullptr; }
    KelRurInfiniteEnvironment* GetResultInfEnv() const { return m_Settings.m_Environment; }
    bool IsGPUPickingActivated() const { return m_Settings.m_GPUPicking; }
    RurSGUniqueOccurrenceIDHandler* GetUniqueOccurrenceIDManager() const {
        return m_Settings.m_UniqueOccurrenceIDManager;
    }
    RurSGCullingServicesHandler* GetCullingServicesHandler() const {
        return m_Settings.m_CullingServicesHandler;
    }
    // Non-zero leaves out the shadow and grid tests of ground 0.
    uint32_t GetGroundPassSwitch(int index) const { return m_Settings.m_GroundPassSwitches[index == 1]; }

    // display
    const RurAppearance& GetAppearance() const { return m_Settings.m_Appearance; }
    int GetBackground3DViewMode() const { return m_Settings.m_Background3DViewMode; }
    int GetHybridDiffVisu() const { return m_Settings.m_HybridDiffVisu; }
    bool IsAlternateRepVisuActivated() const { return m_Settings.m_AlternateRepVisu; }
    int GetNbJitteringSamples() const { return m_Settings.m_JitteringSamples; }
    bool IsMultiColorCappingOn() const { return m_Settings.m_MultiColorCapping; }
    KelRurRenderingStyleSet* GetCustomRenderingStyle() const { return m_Settings.m_CustomRenderingStyle; }
    RurMaterialApplication* GetDefaultMaterialApplication() const {
        return m_Settings.m_DefaultMaterialApplication;
    }
    KelGraphicMaterial* GetGASLookMaterial(int) const { return m_Settings.m_GASLookMaterial; }
    int GetGPUSectionProfileActivation() const { return m_Settings.m_GPUSectionProfile; }
    RurSectionProfileAttributes GetGPUSectionProfileAttributes() const {
        return m_Settings.m_GPUSectionProfileAttributes;
    }
    // 0 highlight, 1 pre-highlight
    KelRurHighlightRenderingData GetHighlightRendering(int kind) const {
        return m_Settings.m_HighlightRendering[kind == 1].GetComplete();
    }

    // quality and ray tracing
    const RurQualityData& GetCurrentQuality(bool isStatic) const {
        return isStatic ? m_Settings.m_StaticQuality : m_Settings.m_DynamicQuality;
    }
    RurDownsamplingInfo GetDownsamplingInfo() const { return m_Settings.m_Downsampling; }
    RurOcclusionInfo GetOcclusionInfo() const {
        return {m_Settings.m_OcclusionValue, m_Settings.m_OcclusionDebugBox};
    }
    const RurShadowSettings& GetShadowSettings() const { return m_Settings.m_Shadows; }
    // Four bytes: export shadow cameras, export main camera, two that are handed on.
    uint32_t GetShadowExportFlags() const { return m_Settings.m_ShadowExportFlags; }
    // Write only what the host set, so that the caller's defaults stay otherwise.
    void GetRTAOSettings(RurRTAOInfo& info) const { info = m_Settings.m_RTAO.value_or(info); }
    void GetRTReflectionsSettings(RurRTReflectionsInfo& info) const {
        info = m_Settings.m_RTReflections.value_or(info);
    }
    bool IsRayTracingActivated() const { return m_Settings.m_RayTracing; }
    bool IsRayTracingActivatedInCurrentMode() const { return m_Settings.m_RayTracingInCurrentMode; }
    void ComputeRayTracing(bool) {}
    const KelRurRayTracingProperties& GetRayTracingProperties() const {
        return m_Settings.m_RayTracingProperties;
    }
    KelRurSupportRayTracer* GiveSupportRayTracer() const { return m_Settings.m_RayTracer; }
    float ComputeHRTAOCellSizeInPixels(bool) const { return m_Settings.m_HRTAOCellSizeInPixels; }
    float ComputeHRTAORayBudgetPerPixel() const { return m_Settings.m_HRTAORayBudgetPerPixel; }
    uint32_t ComputeHRTAOMaxSamplesPerCell(bool) const { return m_Settings.m_HRTAOMaxSamplesPerCell; }
    RurOITSettings GetOITSettings() const { return m_Settings.m_OIT; }

    // passes and virtual reality
    std::shared_ptr<CustomPassManager> GetCustomPassManager() const { return m_Settings.m_CustomPassManager; }
    // 0 none, 1, 2
    uint8_t GetSensorMode() const { return m_Settings.m_SensorMode; }
    uint8_t GetSinglePassStereoRequest() const { return m_Settings.m_SinglePassStereoRequest; }
    KelRurSensorEmul* GetSensorData() const { return m_Settings.m_SensorData; }
    // The views of the sensor move while a frame is drawn, so its culling must be wider.
    bool GetSensorUpdateWidensCulling() const { return m_Settings.m_SensorUpdateWidensCulling; }

private:
    const KelSupport& m_Support;
    std::bitset<32> m_UpToDate;
    std::set<std::string> m_DebugTextures;
};
