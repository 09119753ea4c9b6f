/*
 * Carries a viewpoint through one frame. Refresh runs the steps in a fixed order, and they hand
 * results on through m_RenderData and through flags that mark passes, lights, cameras or sprites
 * as out of date. Scene bounds, sizes and appearance come first, then shadows, environment and ray
 * tracing, which can all influence the pass system refreshed after them. Cameras, lights and
 * clipping follow. Materials, ambiance and scene come last and are left out while m_VolatileBusy
 * is set.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRep.h>
#include <Arbor/KelSceneGraph.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <OndixKernel/vProfiler.h>
#include <OndixMath/vTConstants.h>
#include <Plinth/KelGraphicWindow.h>

#include <algorithm>
#include <string>
#include <utility>

#include "environment/vNEAmbiance.h"
#include "model/vNEPassSwitches.h"
#include "vNEScope.h"
#include "viewdata/vNEShadows.h"
#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNEViewpoint.h"
#include "views/vNEVoxelAO.h"

void vNEViewpoint::Refresh(KelSupport& support, uint32_t renderBuffer, vTextureResource* target,
                           uint32_t frameIndex) {
    if (!m_RenderData) {
        return;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::Refresh");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // The host may let go of its viewpoint when it is asked for a camera.
    const KelReference<KelViewpoint> held(m_HostViewpoint);
    // The scope object lowers the count again on leaving. It is declared after the held reference
    // and so is destroyed before it, which means the count drops while the viewpoint is still
    // alive.
    ++m_RunningRefreshes;
    const vNEScope refresh([this] { --m_RunningRefreshes; });

    // The order matters: most steps read what earlier ones wrote or raised.
    _StartFrame(support, frameIndex);
    // Needs m_DeferredFrameIndex, which _StartFrame has just written.
    _RestartAccumulation(support);
    _RefreshSceneBoundingElements(support);
    // Only adds to the flag; a value already raised is kept.
    m_VolatileBusy |= NeedsVolatileCull();

    _RefreshSize(support);
    _RefreshResolution(support);
    if (m_DirectScene) {
        m_DirectScene->FindRoot(*m_HostViewpoint);
        _SuspendObservation(support);  // before the appearance asks whether there are decals
    }
    _RefreshAppearance(support);
    _RefreshGPUPicking(support);
    // Copied after both steps above, so that the later steps that are given m_RenderData find this
    // frame's appearance.
    m_RenderData->m_Appearance = m_CurrentAppearance;

    // Goes before the environment and ray tracing, which both read m_Shadows.
    _RefreshShadows(support);
    _RefreshSupportSettings(support);
    _RefreshEnvironment(support);
    _RefreshVoxelAO(support);
    _RefreshRayTracing(support);
    // Placed after the shadow and ray tracing steps because both may invalidate the pass system.
    // An invalidation raised later would wait for the next frame.
    _RefreshPassSytem(KelGraphicWindow::GetEffectiveSupport(support), support, renderBuffer, target);
    _StartClipping(support);
    _RefreshPassParameters(support);

    _UpdateCameras(support);
    _RefreshDirectScene(support);
    _RefreshHighlight(support);
    // Follows _UpdateCameras because the light system is given the main camera.
    RefreshLighting(support);
    if (m_VoxelAO) {
        m_VoxelAO->Apply(*m_RenderData);
    }
    _RefreshShadowCameras(support);
    _RefreshClippingShapes();

    // Comes after the lighting, which may have marked the material lighting as out of date. While
    // the flag is up, the materials, ambiance and scene keep their earlier state.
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
    // A negative step count is raised to 0 before the cast, since -1 would otherwise become
    // 4294967295.
    m_RenderData->m_DeferredFrameIndex =
        static_cast<uint32_t>(std::max(support.GetLetter()->GetCurrentDeferredStepCount(true), 0));
    // Cleared each frame, so that it can only be raised by a pass system renewed during this
    // refresh.
    m_VolatileBusyAfterGeneration = false;
}

void vNEViewpoint::_RestartAccumulation(const KelSupport& support) {
    RurRTAOInfo occlusion;
    support.GetLetter()->GetRTAOSettings(occlusion);
    float& motion = m_RenderData->m_HRTAOMotionFactor;
    // Starts at 1 on deferred frame 0 and then loses the decay at each refresh, never going below
    // 0. With a decay of 0.25 it runs 1, 0.75, 0.5, 0.25, 0 and stays there.
    motion =
        m_RenderData->m_DeferredFrameIndex == 0 ? 1.0f : std::max(motion - occlusion.m_MotionDecay, 0.0f);

    if (!support.GetLetter()->GetUpToDateFlag(l_KelSupport::eScene)) {
        InvalidateScene();
    }
    // The exchange stands first, so that m_FullRefresh is used up even when the settings restart
    // every frame. The other way round, || would skip it and leave the flag up for a later frame.
    const bool restarts =
        std::exchange(m_FullRefresh, false) || (occlusion.m_Flags & RurRTAOInfo::eRestartEveryFrame);
    // Called with false too, so that the switch follows the current frame, while the restart below
    // happens only on true.
    m_RenderData->RunPasses(vNEPassSwitches::eAccumulationStart, restarts);
    if (restarts) {
        m_RenderData->RestartHRTAO();
    }
}

// Fills two separate bounds: the box for the main 3D view and the sphere for a viewpoint that
// _Get3DViewpoint accepts. When a condition fails, the values of the last refresh remain.
void vNEViewpoint::_RefreshSceneBoundingElements(const KelSupport& support) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::_RefreshSceneBoundingElements");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (m_IsMain3D) {
        KelMathPoint minimum;
        KelMathPoint maximum;
        support.GetLetter()->GetBoundingBox(minimum, maximum);
        const ONK::vTVec3<double> scale = _GetWorldScale();
        // A NaN, and an infinity on the wrong side, becomes the limit.
        constexpr double kMax = ONK::vTConstants<double>::kMax;
        // For plus infinity the comparison is false and the result is kMax, while minus infinity
        // passes through unchanged. A NaN fails every comparison and so takes the limit as well.
        const auto limitMinimum = [](double value) { return value < kMax ? value : kMax; };
        // The mirror case: minus infinity becomes -kMax. A box whose minimum is plus and maximum
        // minus infinity therefore stays inverted, with finite numbers.
        const auto limitMaximum = [](double value) { return value > -kMax ? value : -kMax; };
        m_RenderData->m_SceneBoxMin = {limitMinimum(minimum.x * scale.x), limitMinimum(minimum.y * scale.y),
                                       limitMinimum(minimum.z * scale.z)};
        m_RenderData->m_SceneBoxMax = {limitMaximum(maximum.x * scale.x), limitMaximum(maximum.y * scale.y),
                                       limitMaximum(maximum.z * scale.z)};
    }
    if (const Kel3DViewpoint* const viewpoint = _Get3DViewpoint()) {
        const KelRep* root = m_HostViewpoint->GetRootRep();
        KelSceneGraph* const graph = m_HostViewpoint->GetSceneGraph();
        // The scene graph's root wins over the viewpoint's own, but only if the graph has one.
        if (graph != nullptr && graph->GetRootRep() != nullptr) {
            graph->m_ShowSpace = m_HostViewpoint->IsShowSpace() != 0;
            root = graph->GetRootRep();
        }
        // Without a root the default sphere is used, so the centre and radius are still written.
        const Kel3DBoundingSphere sphere =
            root != nullptr ? root->GetPlacedBoundingSphere().GetMoved(viewpoint->GetWorldScaleMatrix())
                            : Kel3DBoundingSphere();
        const KelMathPointf center(sphere.GetCenter());
        m_RenderData->m_SceneCenter = {center.x, center.y, center.z};
        m_RenderData->m_SceneRadius = sphere.GetRadius();
    }
}

void vNEViewpoint::_RefreshGPUPicking(const KelSupport& support) {
    m_RenderData->m_HostViewpoint = m_HostViewpoint;
    m_RenderData->m_GPUPickingActive = support.GetLetter()->IsGPUPickingActivated();
}

// The pass system depends on the shadows, so a true result from Update invalidates the main one
// before _RefreshPassSytem runs in the same frame.
void vNEViewpoint::_RefreshShadows(KelSupport& support) {
    if (!m_Shadows) {
        return;
    }
    // Remembered before Update, which may change it.
    const uint32_t groundShadowCount = m_Shadows->m_GroundShadowCount;
    if (m_Shadows->Update(support, m_HostViewpoint)) {
        InvalidatePassSystemOfKind(vNEPassSystemFactory::EType::eMain);
    }
    if (!m_Ambiance) {
        return;
    }
    // Ground shadows are renewed at every refresh while there are any, but ground lighting only
    // when their number changes. Going from 2 to 0 without ground point lights skips the first and
    // still triggers the second.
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
    // Takes one byte out of the 32-bit flags, counted from the lowest. For 0x00000100, byte 0 is 0
    // and byte 1 is 1, so only m_ExportMainCamera is set.
    const auto getByte = [exports](int byte) { return static_cast<uint8_t>(exports >> (8 * byte)); };
    m_RenderData->m_ExportShadowCameras = getByte(0);
    m_RenderData->m_ExportMainCamera = getByte(1);
    m_RenderData->m_SupportFlag2 = getByte(2);
    m_RenderData->m_SupportFlag3 = getByte(3);

    const RurShadowSettings& settings = letter.GetShadowSettings();
    vShadowOptions& shadow = m_RenderData->m_Shadow;
    std::ranges::copy(settings.m_RenderWords, shadow.m_ShadowSettings.m_Words.begin());
    for (size_t i = 0; i < shadow.m_ShadowSettings.m_Blocks.size(); ++i) {
        std::ranges::copy(settings.m_RenderBlocks[i], shadow.m_ShadowSettings.m_Blocks[i].begin());
    }
    shadow.m_ShadowFlagA = settings.m_RenderFlags[0];
    // The second flag is passed on only outside the steps of a large assembly, and is 0 during
    // them.
    shadow.m_ShadowFlagB =
        letter.GetLargeAsmRenderStep() == l_KelSupport::eNoLargeAsm ? settings.m_RenderFlags[1] : 0;

    if (const KelRurInfiniteEnvironment* const environment = letter.GetResultInfEnv()) {
        static const KelString s_CloudSpeed("GLOBE_CloudSpeed");
        float speed = 0;
        // A negative result means that no value was read, and m_CloudSpeed then keeps its earlier
        // one. The same holds without an environment.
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
    // A copy taken before SaveSupportAmbiance, which may move the ground. Sprites and lights are
    // marked only if it did.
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
        // The box is compared by value around the update, so the cameras are invalidated only when
        // the bounds really changed.
        const auto box = m_RenderData->m_VoxelAOBox;
        m_VoxelAO->UpdateBounds(support, *m_RenderData);
        if (m_RenderData->m_VoxelAOBox != box) {
            m_Cameras.Invalidate();
        }
    }
}

void vNEViewpoint::_StartClipping(const KelSupport& support) {
    if (m_DirectScene) {
        m_DirectScene->SetStatsActivation(support.GetLetter()->GetDebugObserverMode());
    }
    // Emptied before the later steps of the frame, so that nothing from the frame before is
    // carried over.
    m_SectionProfiles.Reset();
    m_ClippingVolumes.Reset();
    // The cache moves on only in dynamic mode, so repeated still frames don't advance it.
    if (support.GetLetter()->IsDynamicMode()) {
        m_ClippingVolumeCache.NextFrame();
    }
}

void vNEViewpoint::_RefreshPassParameters(KelSupport& support) {
    l_KelSupport& letter = *support.GetLetter();
    // Computes at once only while the main 3D view is moving and its sprites are out of date. It
    // precedes UpdateRayTracing below, which can then work with the new result.
    if (m_IsMain3D && letter.IsRayTracingActivated() && letter.IsDynamicMode() &&
        m_HostViewpoint->GetSpriteUpToDateFlag() == 0) {
        static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::ComputeRayTracing (Dynamic)");
        const ONK::Profiler::vProfiler2 scope(s_Scope);
        letter.ComputeRayTracing(false);
    }
    // The sources are left as they are when the sprites are enough for this frame, unless a
    // deferred draw is running. This follows _RefreshPassSytem, which may have refilled the same
    // store.
    if (!_AreSpritesEnough(support) || letter.IsDeferredDrawRunning()) {
        vNEPassSystemDataSources& store = m_RenderData->m_DataSources;
        m_PassSystemUpdater.UpdateRayTracing(store, support, m_HostViewpoint, m_IsMain3D);
        m_PassSystemUpdater.UpdateParameters(store, support, m_IsMain3D);
    }
}

// Updates the lights and compares list sizes and profile map before and after. A light that only
// moves changes neither, so shader options and materials stay valid; going from 3 to 4 point
// lights renews them.
void vNEViewpoint::RefreshLighting(const KelSupport& support) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::RefreshLighting");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // Captures the data by reference, so that the second call sees the sizes after the update.
    const auto getCounts = [&data = *m_RenderData] {
        return std::array{data.m_PointLights.size(), data.m_DirectionalLights.size(),
                          data.m_SpotLights.size(),  data.m_ProfileLights.size(),
                          data.m_AreaLights.size(),  data.m_ProfileMapIndices.size()};
    };
    const auto counts = getCounts();
    // Held, so that a new map can't take its address.
    const ONK::vSmartPtr<vTextureResource> profileMap = m_RenderData->m_ClipAndProbes.m_LightProfileMap;
    if (!m_DirectScene) {
        m_LightSystem.DirtifyLightsAndSprites();  // nobody tells what has moved
    }
    m_LightSystem.Update(*m_RenderData, support, *m_HostViewpoint, m_Ambiance.get(),
                         *m_Cameras.GetMainCamera(), m_Shadows.get());
    // Both have to match for an early return, because a new map can come with unchanged counts.
    if (getCounts() == counts && m_RenderData->m_ClipAndProbes.m_LightProfileMap == profileMap) {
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
    // During the draw and final steps of a large assembly the shadow cameras stay as they were
    // last set.
    if (m_Shadows && step != l_KelSupport::eLargeAsmDraw && step != l_KelSupport::eLargeAsmFinal) {
        m_Cameras.UpdateShadowCameras(support, *m_RenderData, *m_Shadows);
    }
}

void vNEViewpoint::_RefreshClippingShapes() {
    // Cleared before the test below, so that no matrices of an earlier frame remain when there is
    // no direct scene.
    m_RenderData->m_ClipAndProbes.m_ClipVolumeMatrices.Clear();
    if (!m_DirectScene) {
        // With no scene to name the volumes in use, the cache is purged against an empty list.
        m_ClippingVolumeCache.Purge({});
        return;
    }
    m_DirectScene->CollectClippingPlanes(*m_RenderData);
    m_DirectScene->CollectClippingSpheres(*m_RenderData);
    // The cache is purged before the volumes' matrices are collected.
    m_DirectScene->PurgeClippingVolumes(m_ClippingVolumeCache);
    m_DirectScene->CollectClippingVolumes(m_RenderData->m_ClipAndProbes.m_ClipVolumeMatrices);
    m_DirectScene->CollectClippingCurves(*m_RenderData);
}
