#pragma once
#include <Bedrock/KelBaseUnknown.h>
#include <Bedrock/KelCallbacks.h>
#include <Kiln/vPassSystemDesc.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "cameras/vNECameraSet.h"
#include "environment/vNEClipMapLayers.h"
#include "environment/vNEClippingVolumeCache.h"
#include "environment/vNEIBLRecords.h"
#include "environment/vNESceneLightSystem.h"
#include "materials/vNEMaterialCache.h"
#include "model/vNEPassSystemUpdater.h"
#include "scene/vDirectScene.h"
#include "viewdata/vNEAppearance.h"
#include "views/vNEViewpointDesc.h"

class Kel3DViewpoint;
class KelRep;
class KelRurSensorEmul;
class vNEAmbiance;
class vNEShadows;
class vNEVoxelAO;
class vNEViewpointRenderData;
class vNullCS;
class vPassSystemRuntime;
class vPassThroughContext;
class vPassThroughPrevMatrices;
class vRenderRequest;
class vTextureResource;
class vVolCS;

// What the engine keeps to render one viewpoint of the host on one support: cameras, pass system, scene,
// lights, environment. Owned by the support's viewport, which has every viewpoint refreshed, then drawn,
// then ended in each frame. Main thread.
class vNEViewpoint final : public KelBaseUnknown, public KelEventSubscriber {
public:
    // With one reference for the caller. Null without a host viewpoint.
    static vNEViewpoint* Create(KelSupport& support, KelViewpoint* viewpoint, const vNEViewpointDesc& desc);
    ~vNEViewpoint() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // A frame

    // Brings everything into step with the support. The target is the texture that is attached to the
    // window, or null.
    void Refresh(KelSupport& support, uint32_t renderBuffer, vTextureResource* target, uint32_t frameIndex);
    // Records the frame's request. What it borrows from this viewpoint must stay until EndRenderRequest.
    // showsEarlierScene: it isn't the scene of the last refresh that is drawn.
    void Draw(KelSupport& support, uint32_t device, bool showsEarlierScene = false);
    // To be called once the request has run.
    void EndRenderRequest(KelSupport& support);
    // Draws to this buffer from now on.
    void SetRenderBuffer(uint32_t renderBuffer);
    // Forgets the culled frames that wait to be drawn.
    void RefreshVolatileOnly();

    // The life of the engine and of the host's viewpoint

    void ReleaseGPUResources();
    void RestoreGPUResources();
    // Has the host's reps forget what there is to draw of them. Without a predicate all do. All scenes that
    // show them must build them anew.
    void DropDrawableData(bool (*accepts)(const KelRep&) = nullptr);
    // Lets go of the host's viewpoint and all that was made for it; from then on every call does nothing.
    // Runs by itself when the host destroys its viewpoint.
    void _Clean();

    // What has changed

    // hasNewShadows: not when only colours have changed
    void InvalidateScene(bool hasNewShadows = true);
    void InvalidateAmbiance();
    void InvalidatePassSystemOfKind(vNEPassSystemFactory::EType kind);
    void SetGlobalClippingPlanesActivation(bool isActive);
    void SetSpritesUpToDate();
    // Has the host's scene culled anew.
    void InvalidateVolatile();
    // The next request culls the host's scene and draws it at once, instead of what was culled before.
    void DrawVolatileInSameFrame();

    bool IsForViewpoint(const KelViewpoint* viewpoint) const { return m_HostViewpoint == viewpoint; }
    bool IsPassSystemDirty() const { return m_PassSystemDirty; }
    bool NeedsVolatileCull() const;
    bool HasQueuedVolatileFrames() const;
    // The pass system was made anew while culled frames waited for the old one.
    bool IsVolatileBusyAfterGeneration() const { return m_VolatileBusyAfterGeneration; }
    void GetStats(vDirectStats& stats) const;
    void GetMemoryUsage(uint64_t (&sizes)[6]) const;

    // Null after _Clean.
    vNEViewpointRenderData* GetRenderData() const { return m_RenderData.get(); }
    const vNEAppearance& GetCurrentAppearance() const { return m_CurrentAppearance; }
    bool IsMain3D() const { return m_IsMain3D; }

private:
    using RTXAlgoProperties = vNEPassSystemFactory::RTXAlgoProperties;
    using vRect = vNECameraViewInfo::vRect;
    using vSize = vNECameraViewInfo::vSize;

    static constexpr uint32_t s_NoRequest = UINT32_MAX;
    static constexpr uint32_t s_DLSSFeature = 0;  // of the back end

    // Where the viewpoint draws, in pixels with y up.
    struct vPlace {
        bool operator==(const vPlace&) const = default;

        vSize m_Support;
        vRect m_Viewport;
        vRect m_SubSupport;  // the part of the support that there is; viewports may reach out of it
    };

    // What a context that follows an emulated sensor is made for.
    struct vSensorSetup {
        bool operator==(const vSensorSetup&) const = default;

        KelRurSensorEmul* m_Sensor = nullptr;
        uint32_t m_Views = 0;
        bool m_IsSinglePass = false;
        uint8_t m_ModeFlag = 0;
    };

    // The groups of passes that a frame chooses from, by the factory's techniques.
    using vRenderSteps = std::array<int32_t, vNEPassSystemFactory::vTechnique::eCount>;
    // "Pass", "Textures" and "Cameras".
    using vTexts = std::array<std::string_view, 3>;

    vNEViewpoint(KelViewpoint& viewpoint, const vNEViewpointDesc& desc);
    void Init(KelSupport& support);

    // vNEViewpoint.cpp
    void _CreateFirstDirectScene(const KelSupport& support);
    void _CreateDirectScene(bool drawOrder);
    void _DirtifyMaterialLighting();
    void _SwitchOcclusion(const RurQualityData& quality);
    void _ReleaseDirectScene();
    // Nothing of this viewpoint is culled or drawn any more. False when it is drawn just now.
    bool _AbortRequest();
    void _OnViewpointModified(KelCallbackEvent, void*, void*);
    void _OnViewpointDestroyed(KelCallbackEvent, void*, void*);
    void _OnViewpointAlgoModified(KelCallbackEvent, void*, void*) { m_PassSystemDirty = true; }
    void _MarkSpritesOutOfDate();
    // The algorithm is one of vCapabilitiesManager's.
    static bool _IsSupported(uint32_t algorithm);
    // Null for a 2D viewpoint.
    Kel3DViewpoint* _Get3DViewpoint() const;
    static std::set<vNEViewpoint*>& _GetAll();
    // The rep and those below it.
    static void InvalidateRepDrawables(KelRep& rep, bool (*accepts)(const KelRep&));
    static bool IsSurfacicRepWithEdges(const KelRep& rep);

    // vNEViewpoint_Refresh.cpp: the steps of a refresh
    void _StartFrame(const KelSupport& support, uint32_t frameIndex);
    void _RestartAccumulation(const KelSupport& support);
    void _RefreshSceneBoundingElements(const KelSupport& support);
    void _RefreshGPUPicking(const KelSupport& support);
    void _RefreshShadows(KelSupport& support);
    void _RefreshSupportSettings(const KelSupport& support);
    void _RefreshEnvironment(const KelSupport& support);
    void _RefreshVoxelAO(const KelSupport& support);
    void _StartClipping(const KelSupport& support);
    void _RefreshPassParameters(KelSupport& support);
    void RefreshLighting(const KelSupport& support);
    void _RefreshShadowCameras(const KelSupport& support);
    void _RefreshClippingShapes();

    // vNEViewpoint_Size.cpp
    void _RefreshSize(const KelSupport& support);
    vPlace _ReadPlace(const KelSupport& support) const;
    // Tells the shaders, and clips the viewport to the sub-support.
    void _PublishPlace();
    void _Refresh2DClipping(const KelSupport& support);
    void _RefreshResolution(const KelSupport& support);

    // vNEViewpoint_RayTracing.cpp
    void _RefreshRayTracing(const KelSupport& support);
    void _RefreshRayTracingSettings(const KelSupport& support);
    RTXAlgoProperties _ComputeRTXAlgoProperties(const KelSupport& support, bool isStatic) const;

    // vNEViewpoint_PassSystem.cpp. The effective support is the window that really shows the picture.
    void _RefreshPassSytem(KelSupport& effectiveSupport, KelSupport& support, uint32_t renderBuffer,
                           vTextureResource* target);
    void _CheckPassSystemRequests(const KelSupport& support);
    vTexts _Generate(vNEPassSystemFactory& factory, KelSupport& effectiveSupport, const KelSupport& support);
    bool _ReadTexts(const vTexts& texts, const char* filters);
    void _UpdateRuntime(uint32_t renderBuffer);
    void _FollowNewPassSystem();

    // vNEViewpoint_Cameras.cpp
    void _UpdateCameras(const KelSupport& support);
    void _RefreshInteraction(const KelSupport& support);
    void _RefreshScales(const KelSupport& support);
    void _GivePlaceToCameras();
    void _RefreshLens(const Kel3DViewpoint& viewpoint);
    void _RefreshJitter(const KelSupport& support);
    void _FillRenderRequestCameras(const KelSupport& support, vRenderRequest& request);
    void _FillSinglePassStereo();
    std::shared_ptr<vPassThroughContext> _CreatePassThroughContext(const KelSupport& support,
                                                                   bool isSinglePass, uint32_t& views);
    std::shared_ptr<vPassThroughContext> _GetSensorContext(const vSensorSetup& setup);
    std::shared_ptr<vPassThroughContext> _CreateDisplayContext(const KelSupport& support, bool isSinglePass,
                                                               uint32_t& views, uint8_t modeFlag) const;
    std::shared_ptr<vPassThroughContext> _CreateWallContext(const KelSupport& support, bool isSinglePass,
                                                            uint32_t views, uint8_t modeFlag) const;

    // vNEViewpoint_Appearance.cpp
    void _RefreshAppearance(const KelSupport& support);
    void _ReadFirstAppearance(const KelSupport& support);
    void _ReadMainAppearance(vNEAppearance& out, const KelSupport& support) const;
    void _ReadOtherAppearance(vNEAppearance& out) const;
    void _ReadSharedAppearance(vNEAppearance& out, const KelSupport& support) const;
    void _ReadClippingPlanes(vNEAppearance& out, const KelSupport& support);
    void _FollowSceneSettings(const vNEAppearance& previous, const vNEAppearance& current);
    static void _FollowBorderEdges(const vNEAppearance& current);
    void _FollowMaterialSettings(const vNEAppearance& previous, const vNEAppearance& current);
    void _FollowFrameSettings(const vNEAppearance& previous, const vNEAppearance& current);
    // The last picture is one of a moving view, and a resting one looks different.
    bool _HasComeToRest(const KelSupport& support) const;
    ONK::vTVec3<double> _GetWorldScale() const;
    // Whether the retained scene shows the support's own rendering style, or leaves that to the host's
    // drawing.
    static bool _IsRenderingStyleObserved();

    // vNEViewpoint_Scene.cpp
    void _RefreshDirectScene(const KelSupport& support);
    void _SuspendObservation(const KelSupport& support);
    void _RefreshScene();
    void _RefreshHighlight(const KelSupport& support);
    void _SelectScenePasses();

    // vNEViewpoint_Draw.cpp
    // Number of a group of passes; one that doesn't exist draws nothing.
    uint32_t _ChoosePass(const KelSupport& support) const;
    bool _IsDrawingDeferred(const KelSupport& support) const;
    // Nothing has changed but what is drawn over the last picture.
    bool _AreSpritesEnough(const KelSupport& support) const;
    void _StartRenderStep(const KelSupport& support, uint32_t pass);
    void _CountFrame(const KelSupport& support);
    void RefreshAmbiance(KelSupport& support);

    const vNEViewpointDesc m_Desc;
    KelViewpoint* m_HostViewpoint;  // null after _Clean, as the render data
    const bool m_IsMain3D;          // this one has shadows and all that follows the support
    std::array<int, 3> m_CallbackIds = {};

    // Dirty flags: any step raises them, one step lowers them.
    bool m_CamerasDirty = true;
    bool m_PassSystemDirty = true;
    bool m_FullRefresh = true;  // restarts what is accumulated over frames
    bool m_FirstAppearance = true;
    bool m_AreSpritesUpToDate = false;  // the host's flag may be another window's, too
    bool m_IsPictureMoving = false;     // the dynamic passes drew the one below the sprites
    // The culling thread still works on an earlier frame, so the last steps of the refresh wait for the end
    // of the request.
    bool m_VolatileBusy = false;
    bool m_VolatileBusyAfterGeneration = false;
    uint32_t m_RunningRefreshes = 0;

    // Sizes
    vPlace m_Place;
    std::array<int32_t, 4> m_ClippedViewport = {};  // x0, y0, x1, y1 in the sub-support
    vSize m_RenderResolution;
    bool m_DLSSActive = false;
    int m_2DClippingState = 0;
    std::array<KelMathPoint2D, 2> m_2DClippedViewport;

    // Cameras
    vNECameraSet m_Cameras;
    ONK::vRefPtr<vPassThroughPrevMatrices> m_PreviousMatrices;
    vSensorSetup m_SensorSetup;
    std::shared_ptr<vPassThroughContext> m_SensorContext;  // goes on from frame to frame, as the sensor does

    // Pass system
    vPassSystemDesc m_PassSystemDesc;
    ONK::vSmartPtr<vPassSystemRuntime> m_PassSystemRuntime;
    uint32_t m_RenderBuffer = 0;  // of the runtime
    vNEPassSystemUpdater m_PassSystemUpdater;
    vPlace m_GeneratedPlace;  // that the passes were last generated for
    std::array<std::string, 3> m_LastTexts;
    vTextureResource* m_Output = nullptr;  // that takes both eyes; the updater holds it
    int m_IsPictureKept = 0;               // for highlights over it
    int m_LargeAsmComposition = 0;         // of the support that the passes were made for
    vNEPassSystemFactory::EDepths m_Depths = vNEPassSystemFactory::EDepths::eCommon;
    bool m_HasEyeLayers = false;  // of the render buffer that the passes were made for
    vRenderSteps m_RenderStepPassIds;
    RTXAlgoProperties m_StaticRTX;
    RTXAlgoProperties m_DynamicRTX;

    vNEAppearance m_CurrentAppearance;
    vNEAppearance m_NewAppearance;  // the one being read; outside of a refresh the same

    // What materials refer to; the render data point at it.
    vNEIBLRecords m_IBLRecords;
    vNEClipMapLayers m_SectionProfiles{"sectionProfileTex", "sectionProfileData"};
    vNEClipMapLayers m_ClippingVolumes{"clippingVolumeTex", "clippingVolumeData"};
    vNEClippingVolumeCache m_ClippingVolumeCache;
    vNEMaterialCache m_MaterialCache{m_ClippingVolumeCache};

    // Scene
    vNESceneLightSystem m_LightSystem;
    ONK::vRefPtr<vScene> m_Scene;
    ONK::vSmartPtr<vNullCS> m_NullCS;
    ONK::vSmartPtr<vVolCS> m_VolatileCS;
    std::unique_ptr<vDirectScene, vDirectScene::vReleaser> m_DirectScene;
    RurSGCullingServicesHandler* m_CullingServices = nullptr;  // the support's; may be null
    bool m_IsDirectSceneNew = false;                           // since the last refresh
    uint32_t m_DirectSceneCountdown = 0;  // refreshes that go by before the scene is created

    std::unique_ptr<vNEAmbiance> m_Ambiance;  // only when the descriptor asks for it
    std::unique_ptr<vNEVoxelAO> m_VoxelAO;    // these two only of the main 3D viewpoint
    std::unique_ptr<vNEShadows> m_Shadows;
    std::unique_ptr<vNEViewpointRenderData> m_RenderData;

    uint32_t m_RequestId = s_NoRequest;
};
