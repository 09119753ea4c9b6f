/*
 * Brings the render data of one viewpoint into step with its host support, once per refresh.
 * Refresh first settles the frame number, sizes, render resolution and appearance, then shadows,
 * environment and ray tracing, since these can raise the dirty flag that the pass system
 * generation reads. Cameras, retained scene, lighting and clipping follow, and material and scene
 * work comes last. The steps talk to one another through m_RenderData and the dirty flags, so
 * moving a step can delay its effect by a frame. Most steps compare new values with those of the
 * last refresh and invalidate just what depends on a difference.
 */
#include <Anvil/vBackendManager.h>
#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRep.h>
#include <Arbor/KelSceneGraph.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <OndixKernel/vProfiler.h>
#include <OndixMath/vTConstants.h>
#include <Plinth/KelGraphicWindow.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "culling/vVolCS.h"
#include "environment/vNEAmbiance.h"
#include "views/vNEShadows.h"
#include "views/vNEViewpoint.h"
#include "views/vNEViewpointFilters.h"
#include "views/vNEViewpointRenderData.h"
#include "views/vNEVoxelAO.h"

namespace {

// A slave window is drawn by the window that shows all slaves as one picture.
KelSupport& GetEffectiveSupport(KelSupport& support) {
    // A support that isn't a graphic window, or a window without a virtual window, stands for
    // itself, so the result always refers to an existing support.
    const auto* const window = KelSysDynamicCast<KelGraphicWindow>(&support);
    KelGraphicWindow* const shown = window != nullptr ? window->GetVirtualWindow() : nullptr;
    return shown != nullptr ? *shown : support;
}

// The size at which DLSS wants a picture rendered, and the mode that the host chose for it.
void ApplyDLSS(const RurDownsamplingInfo& info, float& width, float& height) {
    // Of the host's mode values, these two need handling of their own: automatic is first replaced
    // by a mode computed from the size, and custom leaves the size as the caller passed it.
    enum EMode : uint32_t { eAutomatic = 1, eCustom = 6 };
    auto wantedWidth = static_cast<uint32_t>(width);
    auto wantedHeight = static_cast<uint32_t>(height);
    uint32_t mode = info.GetDLSSMode();
    if (mode == eAutomatic) {
        mode = RurDownsamplingInfo::ComputeDLSSAutoMode(wantedWidth, wantedHeight);
    }
    const vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance();
    // Tested after the automatic mode is resolved, so a computed mode is treated like a chosen
    // one. Without a capabilities manager the size stays as it was.
    if (mode == eCustom || capabilities == nullptr) {
        return;
    }
    // Translates the host's mode, used as index, to the back end's numbering: mode 2 gives 2, mode
    // 4 gives 0 and mode 5 gives 3. A mode past the end falls back to 1 instead of reading outside
    // the table.
    constexpr std::array<uint32_t, 6> kPerformanceByMode = {1, 1, 2, 1, 0, 3};
    capabilities->GetDLSSResolution(mode < kPerformanceByMode.size() ? kPerformanceByMode[mode] : 1, 1,
                                    wantedWidth, wantedHeight);
    width = static_cast<float>(wantedWidth);
    height = static_cast<float>(wantedHeight);
}

}  // namespace

void vNEViewpoint::Refresh(KelSupport& support, uint32_t renderBuffer, vTextureResource* target,
                           uint32_t frameIndex) {
    // The render data are gone after _Clean, and the steps below use them and the host viewpoint
    // without checks of their own.
    if (!m_RenderData) {
        return;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::Refresh");
    const ONK::Profiler::vProfiler2 scope(s_Scope);

    // The order matters: most steps read what earlier ones wrote or raised.
    _StartFrame(support, frameIndex);
    _RestartAccumulation(support);
    _RefreshSceneBoundingElements(support);
    // Accumulates with or, so a cull that was already pending from an earlier refresh isn't
    // forgotten when no new one is needed.
    m_VolatileBusy |= NeedsVolatileCull();

    _RefreshSize(support);
    _RefreshResolution(support);
    _RefreshAppearance(support);
    const bool hasGPUPickingChanged = _RefreshGPUPicking(support);
    // Published before the shadow, environment and pass system steps, which are handed the render
    // data or run after them and should see this frame's appearance.
    m_RenderData->m_Appearance = m_CurrentAppearance;

    _RefreshShadows(support);
    _RefreshSupportSettings(support);
    _RefreshEnvironment(support);
    _RefreshVoxelAO(support);
    _RefreshRayTracing(support);
    // Must come after the steps that raise m_PassSystemDirty, such as a changed size, resolution
    // or shadow setup. Otherwise the passes would still be those of the old state in this frame.
    _RefreshPassSytem(GetEffectiveSupport(support), support, renderBuffer, target);
    _StartClipping(support);
    _RefreshPassParameters(support);

    // Needs the sizes and the voxel box from above, and must precede RefreshLighting, which
    // dereferences the main camera.
    _UpdateCameras(support);
    _RefreshDirectScene(support, hasGPUPickingChanged);
    _RefreshHighlight(support);
    RefreshLighting(support);
    if (m_VoxelAO) {
        m_VoxelAO->Apply(*m_RenderData);
    }
    _RefreshShadowCameras(support);
    _RefreshClippingShapes();

    // Materials come before the ambiance and the scene, and after RefreshLighting, so lighting
    // that was dirtied there is already marked when the cache is updated. While culling is busy
    // the mark stays for a later update.
    if (!m_VolatileBusy) {
        m_MaterialCache.Update(*m_RenderData);
        RefreshAmbiance(support);
        _RefreshScene();
    }
    m_RenderData->m_OcclusionValue = support.GetLetter()->GetOcclusionInfo().m_Value;
}

void vNEViewpoint::_StartFrame(const KelSupport& support, uint32_t frameIndex) {
    m_RenderData->m_FrameIndex = frameIndex;
    m_RenderData->m_FrameIndexText = std::to_string(frameIndex);
    // A negative step count becomes 0, as the target is unsigned and would otherwise turn it into
    // a huge number.
    m_RenderData->m_DeferredFrameIndex =
        static_cast<uint32_t>(std::max(support.GetLetter()->GetCurrentDeferredStepCount(true), 0));
    m_VolatileBusyAfterGeneration = false;
}

void vNEViewpoint::_RestartAccumulation(const KelSupport& support) {
    RurRTAOInfo occlusion;
    support.GetLetter()->GetRTAOSettings(occlusion);
    float& motion = m_RenderData->m_HRTAOMotionFactor;
    // Starts at 1 on deferred step 0 and falls by the decay in each later refresh, down to 0. With
    // a decay of 0.25 it runs 1, 0.75, 0.5, 0.25, 0.
    motion =
        m_RenderData->m_DeferredFrameIndex == 0 ? 1.0f : std::max(motion - occlusion.m_MotionDecay, 0.0f);

    if (m_IsMain3D && !support.GetLetter()->GetUpToDateFlag(9)) {
        InvalidateScene();
    }
    // The exchange stands first in the condition so that the request is consumed even when the
    // settings ask for a restart in every frame.
    if (std::exchange(m_FullRefresh, false) || (occlusion.m_Flags & RurRTAOInfo::eRestartEveryFrame)) {
        m_RenderData->DisableFilter(vNEViewpointFilters::eAccumulationStart);
        // The upper half counts the restarts, the lower one the frames since.
        uint32_t& index = m_RenderData->m_HRTAOFrameIndex;
        // Clears the lower half while raising the upper one: 0x00030007 becomes 0x00040000. After
        // 0xFFFF restarts the upper half wraps to 0, which is well defined for an unsigned value.
        index = ((index >> 16) + 1) << 16;
    } else {
        m_RenderData->EnableFilter(vNEViewpointFilters::eAccumulationStart);
    }
}

void vNEViewpoint::_RefreshSceneBoundingElements(const KelSupport& support) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::_RefreshSceneBoundingElements");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (m_IsMain3D) {
        KelMathPoint minimum;
        KelMathPoint maximum;
        support.GetLetter()->GetBoundingBox(minimum, maximum);
        // A NaN, and an infinity on the wrong side, becomes the limit.
        constexpr double kMax = ONK::vTConstants<double>::kMax;
        // Written as a plain comparison because a NaN fails it and so selects the limit. A box of
        // +infinity to -infinity becomes kMax to -kMax, finite but still inverted, so it can be
        // told from a real one.
        const auto limitMinimum = [](double value) { return value < kMax ? value : kMax; };
        const auto limitMaximum = [](double value) { return value > -kMax ? value : -kMax; };
        m_RenderData->m_SceneBoxMin = {limitMinimum(minimum.x), limitMinimum(minimum.y),
                                       limitMinimum(minimum.z)};
        m_RenderData->m_SceneBoxMax = {limitMaximum(maximum.x), limitMaximum(maximum.y),
                                       limitMaximum(maximum.z)};
    }
    if (_Get3DViewpoint() != nullptr) {
        // Without a scene graph or root rep, the centre and radius published below are those of a
        // default sphere. For a 2D viewpoint this block is skipped and the earlier values stay.
        Kel3DBoundingSphere sphere;
        KelSceneGraph* const graph = m_HostViewpoint->GetSceneGraph();
        if (graph != nullptr && graph->GetRootRep() != nullptr) {
            // Set before the sphere is requested, so that a graph that takes the flag into account
            // measures with this viewpoint's setting.
            graph->m_ShowSpace = m_HostViewpoint->IsShowSpace() != 0;
            sphere = graph->GetRootRep()->GetBoundingSphere();
        }
        const KelMathPointf center(sphere.GetCenter());
        m_RenderData->m_SceneCenter = {center.x, center.y, center.z};
        m_RenderData->m_SceneRadius = sphere.GetRadius();
    }
}

// Reads where the viewpoint lies in the support, raises the camera and pass system flags on a
// change, then publishes two rectangles: the whole viewpoint, and the part of it inside the
// sub-support.
void vNEViewpoint::_RefreshSize(const KelSupport& support) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::_RefreshSize");
    const ONK::Profiler::vProfiler2 scope(s_Scope);

    float x = 0;
    float y = 0;
    float width = 0;
    float height = 0;
    support.GetWidthAndHeight(width, height);
    vPlace place;
    place.m_Support = {static_cast<int32_t>(width), static_cast<int32_t>(height)};
    // For a whole support the position stays 0, 0 and the size is that of the support, so the
    // clipping below works the same in both cases.
    if (support.GetLetter()->IsSubSupport()) {
        support.GetLetter()->GetSubSupportPositionAndSize(x, y, width, height);
    }
    place.m_SubSupport = {static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(width),
                          static_cast<int32_t>(height)};
    vRect& viewport = place.m_Viewport;
    m_HostViewpoint->GetGLViewport(viewport.m_X, viewport.m_Y, viewport.m_Width, viewport.m_Height);
    // A width or height of 0 from the host stands for the full extent of the support, each axis on
    // its own.
    if (viewport.m_Width == 0) {
        viewport.m_Width = place.m_Support.m_Width;
    }
    if (viewport.m_Height == 0) {
        viewport.m_Height = place.m_Support.m_Height;
    }
    if (place != m_Place) {
        m_CamerasDirty = true;
        m_PassSystemDirty = true;
        m_Place = place;
    }

    const vRect& sub = place.m_SubSupport;
    // The upper bound is kept at 0 or more because std::clamp requires that it isn't below the
    // lower one.
    const auto clip = [](int64_t value, int32_t size) {
        return static_cast<int32_t>(std::clamp<int64_t>(value, 0, std::max(size, 0)));
    };
    // Widened to 64 bits so that differences and sums of 32-bit values can't overflow before they
    // are clamped. With a viewport of 0, 0, 1920, 1080 and a sub-support of 960, 0, 960, 1080,
    // left is -960. The x range -960 to 960 is clipped to 0 to 960.
    const int64_t left = int64_t{viewport.m_X} - sub.m_X;
    const int64_t bottom = int64_t{viewport.m_Y} - sub.m_Y;
    m_ClippedViewport = {clip(left, sub.m_Width), clip(bottom, sub.m_Height),
                         clip(left + viewport.m_Width, sub.m_Width),
                         clip(bottom + viewport.m_Height, sub.m_Height)};

    const auto [x0, y0, x1, y1] = m_ClippedViewport;
    const auto toFloats = [](int32_t a, int32_t b) {
        return std::array{static_cast<float>(a), static_cast<float>(b)};
    };
    m_RenderData->m_ViewportSize = toFloats(x1 - x0, y1 - y0);
    // Adds the sub-support's position back, as the clipped corners are relative to it and the
    // shaders get support coordinates. In the example above the origin is 960, 0 and the size 960
    // by 1080.
    m_RenderData->m_ViewportOrigin = toFloats(x0 + sub.m_X, y0 + sub.m_Y);
    m_RenderData->m_ViewpointSize = toFloats(viewport.m_Width, viewport.m_Height);
    m_RenderData->m_ViewpointOrigin = toFloats(viewport.m_X, viewport.m_Y);
    _Refresh2DClipping(support);
}

// Follows the clipped part of a 2D viewpoint and has the cameras rebuilt when its state or corners
// differ from the last refresh. Other viewpoints leave at once.
void vNEViewpoint::_Refresh2DClipping(const KelSupport& support) {
    const auto* const viewpoint = KelSysDynamicCast<Kel2DViewpoint>(m_HostViewpoint);
    if (viewpoint == nullptr) {
        return;
    }
    std::array<KelMathPoint2D, 2> corners;
    const int state = viewpoint->GetClippedViewport(corners[0], corners[1]);
    if (state != Kel2DViewpoint::eEmpty) {
        float width = 0;
        float height = 0;
        support.GetWidthAndHeight(width, height);
        m_HostViewpoint->CreateViewport(width, height, support.GetMMInSupportUnit(), support.GetRatioWH());
    }
    if (state == Kel2DViewpoint::eToBeTiled) {
        // Read again because CreateViewport has run since the first call. Comparing the earlier
        // corners could miss what it changed.
        viewpoint->GetClippedViewport(corners[0], corners[1]);
    }
    if (state != m_2DClippingState || corners != m_2DClippedViewport) {
        m_CamerasDirty = true;
        m_2DClippingState = state;
        m_2DClippedViewport = corners;
    }
}

void vNEViewpoint::_RefreshResolution(const KelSupport& support) {
    // A copy of the two values, so the scaling below leaves the published viewport size alone.
    auto [width, height] = m_RenderData->m_ViewportSize;
    // Other viewpoints render at viewport size without scaling. No flag is needed here, since
    // _RefreshSize has already raised both when the place changed.
    if (!m_IsMain3D) {
        m_RenderResolution = {static_cast<int32_t>(width), static_cast<int32_t>(height)};
        m_RenderData->m_RenderSize = m_RenderData->m_ViewportSize;
        return;
    }
    const l_KelSupport& letter = *support.GetLetter();
    const RurDownsamplingInfo info = letter.GetDownsamplingInfo();
    const bool isDLSSActive = info.m_Mode == s_DLSSDownsampling && _IsSupported(eDLSS);
    // Storing and comparing in one step makes requests and releases of the feature alternate: one
    // call per switch, none while the state stays the same.
    if (isDLSSActive != std::exchange(m_DLSSActive, isDLSSActive)) {
        isDLSSActive ? vBackendManager::RequestFeature(s_DLSSFeature)
                     : vBackendManager::UnrequestFeature(s_DLSSFeature);
    }
    // Downsampling comes first and supersampling multiplies its result: 1920 by 1080 with a factor
    // of 0.5 gives 960 by 540, and supersampling mode 1 then doubles that to 1920 by 1080.
    if (info.m_Mode >= 1 && info.m_Mode <= 3) {
        width *= info.m_ScaleFactor;
        height *= info.m_ScaleFactor;
    } else if (isDLSSActive) {
        ApplyDLSS(info, width, height);
        m_RenderData->m_DLSSMode = info.m_DLSSValue;
    }

    constexpr std::array kScaleBySupersampling = {1.0f, 2.0f, 4.0f};
    // The argument selects the quality by mode: true when the support is at rest, false in dynamic
    // mode. The resolution may therefore change when a movement starts or ends, which regenerates
    // the passes.
    const uint32_t supersampling = letter.GetCurrentQuality(!letter.IsDynamicMode()).m_SupersamplingMode;
    if (supersampling < kScaleBySupersampling.size()) {
        m_RenderData->m_RenderScale = kScaleBySupersampling[supersampling];
        width *= m_RenderData->m_RenderScale;
        height *= m_RenderData->m_RenderScale;
    }

    // Rounded rather than cut off: 1919 pixels at a factor of 0.5 are 959.5 and give 960. The
    // comparison uses these whole pixels, so tiny changes of a factor cost no new pass system.
    const vSize resolution = {static_cast<int32_t>(std::round(width)),
                              static_cast<int32_t>(std::round(height))};
    if (resolution != m_RenderResolution) {
        m_CamerasDirty = true;
        m_PassSystemDirty = true;
        m_RenderResolution = resolution;
    }
    m_RenderData->m_RenderSize = {static_cast<float>(resolution.m_Width),
                                  static_cast<float>(resolution.m_Height)};
}

// Lighting is held in two places, the retained scene and the material cache, so both must be told.
// The scene may not exist yet; the cache is a member and is marked in either case.
void vNEViewpoint::_DirtifyMaterialLighting() {
    if (m_DirectScene) {
        m_DirectScene->DirtifyMaterialLighting();
    }
    m_MaterialCache.m_LightingDirty = true;
}

bool vNEViewpoint::_RefreshGPUPicking(const KelSupport& support) {
    const uint8_t isActive = support.GetLetter()->IsGPUPickingActivated();
    m_RenderData->m_HostViewpoint = m_HostViewpoint;
    // Stores the new state and reports whether it differs from the last one. Refresh hands the
    // answer on to _RefreshDirectScene.
    return isActive != std::exchange(m_RenderData->m_GPUPickingActive, isActive);
}

void vNEViewpoint::_RefreshShadows(KelSupport& support) {
    if (!m_Shadows) {
        return;
    }
    // Taken before Update, which may change the count, so that the two can be compared below.
    const uint32_t groundShadowCount = m_Shadows->m_GroundShadowCount;
    if (m_Shadows->Update(support)) {
        InvalidatePassSystemOfKind(vNEPassSystemFactory::EType::eMain);
    }
    if (!m_Ambiance) {
        return;
    }
    // Ground shadows are renewed in each refresh as long as something casts them, the ground
    // lighting just when the count changes. From 2 to 2 shadows only the first happens; from 2 to
    // 0, without ground point lights, only the second.
    if (m_Shadows->m_GroundPointLightCount != 0 || m_Shadows->m_GroundShadowCount != 0) {
        m_Ambiance->DirtifyGroundShadows();
    }
    if (m_Shadows->m_GroundShadowCount != groundShadowCount) {
        m_Ambiance->DirtifyGroundLighting();
    }
}

void vNEViewpoint::_RefreshSupportSettings(const KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    const uint32_t exports = letter.GetShadowExportFlags();
    // Four settings are packed into one word, the lowest byte first: 0x00000100 switches on the
    // main camera's export and nothing else.
    const auto getByte = [exports](int byte) { return static_cast<uint8_t>(exports >> (8 * byte)); };
    m_RenderData->m_ExportShadowCameras = getByte(0);
    m_RenderData->m_ExportMainCamera = getByte(1);
    m_RenderData->m_SupportFlag2 = getByte(2);
    m_RenderData->m_SupportFlag3 = getByte(3);

    const RurShadowSettings& settings = letter.GetShadowSettings();
    vShadowOptions& shadow = m_RenderData->m_Shadow;
    // The copies don't check sizes: the destination must hold at least as many words as the
    // source, and the source must have a block for each one looped over.
    std::ranges::copy(settings.m_RenderWords, shadow.m_ShadowSettings.m_Words.begin());
    for (size_t i = 0; i < shadow.m_ShadowSettings.m_Blocks.size(); ++i) {
        std::ranges::copy(settings.m_RenderBlocks[i], shadow.m_ShadowSettings.m_Blocks[i].begin());
    }
    shadow.m_ShadowFlagA = settings.m_RenderFlags[0];
    // Passed on just in large assembly step 0; in other steps it is forced to 0.
    shadow.m_ShadowFlagB = letter.GetLargeAsmRenderStep() == 0 ? settings.m_RenderFlags[1] : 0;

    if (const KelRurInfiniteEnvironment* const environment = letter.GetResultInfEnv()) {
        static const KelString s_CloudSpeed("GLOBE_CloudSpeed");
        float speed = 0;
        // A negative result means that no value was obtained, and the last speed stays in use
        // instead of the local 0.
        if (environment->GetGenericParameter().GetParamValue(s_CloudSpeed, speed) >= 0) {
            m_RenderData->m_CloudSpeed = speed;
        }
    }
}

void vNEViewpoint::_RefreshEnvironment(const KelSupport& support) {
    if (!m_Ambiance) {
        return;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("PassSystem::RefreshAmbiance (Begin)");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // A copy, since SaveSupportAmbiance receives the render data and may move the ground. A moved
    // ground puts sprites out of date and dirties the lights, in time for RefreshLighting in the
    // same refresh.
    const auto groundPosition = m_RenderData->m_GroundPosition;
    m_Ambiance->SaveSupportAmbiance(support, m_Shadows.get(), *m_RenderData, m_PassSystemUpdater,
                                    m_MaterialCache.m_HasAuthoringMaterial);
    if (m_RenderData->m_GroundPosition != groundPosition) {
        _MarkSpritesOutOfDate();
        m_LightSystem.DirtifyLights();
    }
}

void vNEViewpoint::_RefreshVoxelAO(const KelSupport& support) {
    if (m_VoxelAO) {
        const auto box = m_RenderData->m_VoxelAOBox;
        m_VoxelAO->UpdateBounds(support, *m_RenderData);
        // The cameras are invalidated when the bounds change, which has to happen before
        // _UpdateCameras. Apply is left to Refresh, after cameras and lighting.
        if (m_RenderData->m_VoxelAOBox != box) {
            m_Cameras.Invalidate();
        }
    }
}

void vNEViewpoint::_StartClipping(const KelSupport& support) {
    if (m_DirectScene) {
        m_DirectScene->SetStatsActivation(support.GetLetter()->GetDebugObserverMode());
    }
    // Both layer sets start empty in each refresh, before the scene and clipping steps that
    // follow, so layers of an earlier frame don't pile up.
    m_SectionProfiles.Reset();
    m_ClippingVolumes.Reset();
    // The cache's frame advances in dynamic mode alone; refreshes of a resting view don't count.
    if (support.GetLetter()->IsDynamicMode()) {
        m_ClippingVolumeCache.NextFrame();
    }
}

void vNEViewpoint::_RefreshPassParameters(KelSupport& support) {
    l_KelSupport& letter = *support.GetLetter();
    // Read once, so that both decisions below rest on the same state even if the ray tracing in
    // between affects the flag.
    const bool areSpritesUpToDate = m_HostViewpoint->GetSpriteUpToDateFlag() != 0;
    if (m_IsMain3D && letter.IsRayTracingActivated() && letter.IsDynamicMode() && !areSpritesUpToDate) {
        static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::ComputeRayTracing (Dynamic)");
        const ONK::Profiler::vProfiler2 scope(s_Scope);
        letter.ComputeRayTracing(false);
    }
    // With current sprites and no deferred drawing the data sources keep their last values. A
    // running deferred draw needs them renewed nevertheless, as its steps go on while the sprites
    // count as current.
    if (!areSpritesUpToDate || letter.IsDeferredDrawRunning()) {
        vNEPassSystemDataSources& store = m_RenderData->m_DataSources;
        m_PassSystemUpdater.UpdateRayTracing(store, support, m_HostViewpoint, m_IsMain3D);
        m_PassSystemUpdater.UpdateParameters(store, support, m_IsMain3D);
    }
}

void vNEViewpoint::RefreshLighting(const KelSupport& support) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::RefreshLighting");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // Counts are compared kind by kind, not as a sum: going from 2 point and 1 spot light to 1 and
    // 2 is a change. A light that merely moves or changes colour leaves the counts equal and
    // spares the shader options and material lighting.
    const auto getCounts = [&data = *m_RenderData] {
        return std::array{data.m_PointLights.size(), data.m_DirectionalLights.size(),
                          data.m_SpotLights.size(),  data.m_ProfileLights.size(),
                          data.m_AreaLights.size(),  data.m_ProfileMapIndices.size()};
    };
    // Must be taken before Update, which refills the lists that are counted.
    const auto counts = getCounts();
    m_LightSystem.Update(*m_RenderData, support, *m_HostViewpoint, m_Ambiance.get(),
                         *m_Cameras.GetMainCamera(), m_Shadows.get());
    if (getCounts() == counts) {
        return;
    }
    m_RenderData->UpdateLightShaderOptions();
    _DirtifyMaterialLighting();
    if (m_Ambiance) {
        m_Ambiance->DirtifyGroundLighting();
    }
}

void vNEViewpoint::_RefreshShadowCameras(const KelSupport& support) {
    const int step = support.GetLetter()->GetLargeAsmRenderStep();
    // In large assembly steps 3 and 4 the shadow cameras stay as an earlier refresh left them.
    if (m_Shadows && step != 3 && step != 4) {
        m_Cameras.UpdateShadowCameras(support, *m_RenderData, *m_Shadows);
    }
}

void vNEViewpoint::_RefreshClippingShapes() {
    // Cleared ahead of the early return, so matrices of a scene that has been released don't stay
    // behind in the render data.
    m_RenderData->m_ClipAndProbes.m_ClipVolumeMatrices.Clear();
    if (!m_DirectScene) {
        // Without a retained scene nothing refers to cached volumes, so an empty set of users is
        // passed.
        m_ClippingVolumeCache.Purge({});
        return;
    }
    m_DirectScene->CollectClippingPlanes(*m_RenderData);
    m_DirectScene->CollectClippingSpheres(*m_RenderData);
    // The cache is purged before the volumes are collected, so that collecting works on what is
    // left and entries it adds aren't dropped again at once.
    m_DirectScene->PurgeClippingVolumes(m_ClippingVolumeCache);
    m_DirectScene->CollectClippingVolumes(*m_RenderData);
    m_DirectScene->CollectClippingCurves(*m_RenderData);
}
