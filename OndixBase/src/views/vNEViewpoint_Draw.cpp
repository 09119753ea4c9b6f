/*
 * Draws a frame of a viewpoint and tidies up after it. Draw builds a request from the render data
 * and the cameras, chooses the pass that suits the host's state, and gives the request to
 * vRenderManager. EndRenderRequest is its counterpart: it forgets the request, does the refreshes
 * that m_VolatileBusy calls for, lets go of volatile resources and counts the frame. The ids in
 * m_RenderStepPassIds link the two halves of Draw, as _ChoosePass picks one of them and
 * _StartRenderStep works out from it which step is running.
 */
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewpoint.h>
#include <Arbor/KelVizBasePathElementRep.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vRenderManager.h>
#include <Kiln/vRenderRequest.h>
#include <OndixKernel/vProfiler.h>

#include <utility>

#include "environment/vNEAmbiance.h"
#include "frame/vVolCS.h"
#include "model/vNEPassSwitches.h"
#include "viewdata/vNEShadows.h"
#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNEGPGPUComputeTask.h"
#include "views/vNEViewpoint.h"

namespace {

using vTechnique = vNEPassSystemFactory::vTechnique;

template <class Rep>
void RebuildPath(KelRep& rep) {
    // Elements of another type are passed over, so RebuildPaths can try both types on each rep.
    // Paths that are still valid are not touched.
    auto* const element = KelSysDynamicCast<Rep>(&rep);
    if (element == nullptr || element->GetPath().IsValid()) {
        return;
    }
    const KelReference<Rep> held(element);  // the host may drop its own while it rebuilds the path
    // Without a path the element has no place in the scene, so it is kept from being drawn.
    if (element->RebuildPath() == E_FAIL) {
        element->SetInvalidDraw();
    }
}

// Highlighted elements are found by their path through the scene, which the host's changes may have broken.
void RebuildPaths(const list<KelRep>& reps) {
    for (KelRep* const rep : reps) {
        RebuildPath<KelVizBasePathElementRep>(*rep);
        RebuildPath<KelVizBasePathElement2DRep>(*rep);
    }
}

void AddShadowMap(vRenderRequest& request, const vNEShadows& shadows) {
    // A single layer without point lights adds no entry; two layers, or one point light, are
    // enough for one.
    if (shadows.m_NonPointLayerCount > 1 || shadows.m_PointLightCount > 0) {
        request.m_ShadowMaps.push_back({shadows.m_MatrixBufferData, shadows.m_MatrixBufferName,
                                        static_cast<uint32_t>(shadows.m_MatrixBufferOffset),
                                        static_cast<uint32_t>(shadows.m_MatrixBufferSize)});
    }
}

void AddComputeTasks(vRenderRequest& request) {
    if (const RurGPGPUScheduler* const scheduler = RurGPGPUScheduler::GetInstance()) {
        for (const RurGPGPUScheduler::Job& job : scheduler->GetComputeList()) {
            // Jobs without a program have nothing to run and are left out.
            if (job.m_Program != nullptr) {
                request.m_ComputeTasks.push_back(std::make_unique<vNEGPGPUComputeTask>(job));
            }
        }
    }
}

}  // namespace

void vNEViewpoint::Draw(KelSupport& support, uint32_t device, bool showsEarlierScene) {
    if (!m_RenderData) {
        return;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::Draw");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    RebuildPaths(m_HostViewpoint->GetHighlightRepList());
    RebuildPaths(m_HostViewpoint->GetPrehighlightRepList());
    if (m_DirectScene) {
        m_DirectScene->NextVisibilityFrame();
    }

    vRenderRequest request = vRenderManager::CreateRequest();
    request.m_Scene = m_Scene;
    request.m_Runtime = m_PassSystemRuntime;
    request.m_Device = device;
    // The request gets a plain pointer and does not own the render data, which must therefore stay
    // alive while the request is in use.
    request.m_RenderData = m_RenderData.get();
    request.m_Owners = {this, m_HostViewpoint, &support};
    // Must come after the pass system and the scene are set above and needs cameras that
    // _UpdateCameras has brought up to date.
    _FillRenderRequestCameras(support, request);
    if (m_Shadows && m_Cameras.HasShadowCameras()) {
        AddShadowMap(request, *m_Shadows);
    }
    const ONK::vTVec3<float>& center = m_RenderData->m_SceneCenter;
    for (int axis = 0; axis < 3; ++axis) {
        request.m_SceneCenter[axis] = center[axis];
    }
    request.m_SceneRadius = m_RenderData->m_SceneRadius;
    request.m_PictureScale = support.GetPointToPixelScale();
    const float width = m_RenderData->m_ViewportSize[0];
    // Points shrink with a picture that is drawn smaller: with a picture scale of 2 and 960 pixels
    // drawn for a width of 1920, the point scale is 1. A width of 0 leaves the scale unchanged.
    request.m_PointScale = request.m_PictureScale * (width > 0 ? m_RenderData->m_RenderSize[0] / width : 1);

    if (m_Shadows) {
        m_LightSystem.SelectShadowPasses(*m_RenderData, support, *m_HostViewpoint, *m_Shadows,
                                         showsEarlierScene);
    }
    request.m_PassIndex = _ChoosePass(support);
    _StartRenderStep(support, request.m_PassIndex);
    const int32_t compute = m_RenderStepPassIds[vTechnique::eGPGPU];
    // The compute pass takes the place of the chosen one only after _StartRenderStep, so the step
    // flags still describe the ordinary pass.
    if (compute >= 0 && support.GetLetter()->IsGPGPUOnlyDrawActivated()) {
        AddComputeTasks(request);
        request.m_PassIndex = static_cast<uint32_t>(compute);
    }
    m_RequestId = vRenderManager::Render(std::move(request));
}

// The cases are tried by rank: composition of a large assembly, deferred drawing, sprites alone,
// motion. Pass 0 is the answer when none applies.
uint32_t vNEViewpoint::_ChoosePass(const KelSupport& support) const {
    const l_KelSupport& letter = *support.GetLetter();
    const auto getId = [this](vTechnique::EType step) {
        // An id of -1 for a missing pass turns into 4294967295, which is the index of no pass.
        return static_cast<uint32_t>(m_RenderStepPassIds[step]);
    };
    const auto getIdOrFirst = [this](vTechnique::EType step) {
        // Here a missing pass falls back to pass 0, so that something is drawn all the same.
        return static_cast<uint32_t>(std::max(m_RenderStepPassIds[step], 0));
    };

    const int composition = letter.GetLargeAsmRenderComposition();
    if (m_IsMain3D && composition != 0) {
        // Without such a pass nothing is drawn: an ordinary frame would spoil the composition.
        switch (composition == 1 ? letter.GetLargeAsmRenderStep() : -1) {
            case -1:
                return getId(vTechnique::eStatic);
            case l_KelSupport::eLargeAsmInit:
                return getId(vTechnique::eLargeAsmInit);
            case l_KelSupport::eLargeAsmDraw:
                return getId(vTechnique::eLargeAsmDraw);
            case l_KelSupport::eLargeAsmFinal:
                return getId(vTechnique::eLargeAsmFinal);
            default:
                return 0;
        }
    }
    if (_IsDrawingDeferred(support)) {
        // Outside step 1 the deferred drawing uses pass 0. In step 1 the host's flag for that
        // step, not its dynamic mode, decides between moving and static.
        if (letter.GetCurrentDeferredStep() != 1) {
            return 0;
        }
        return getIdOrFirst(letter.IsDynamicDeferredStep() ? vTechnique::eDynamic : vTechnique::eStatic);
    }
    if (_AreSpritesEnough(support)) {
        return getIdOrFirst(vTechnique::eSprite);
    }
    return letter.IsDynamicMode() ? getIdOrFirst(vTechnique::eDynamic) : 0;
}

bool vNEViewpoint::_IsDrawingDeferred(const KelSupport& support) const {
    const l_KelSupport& letter = *support.GetLetter();
    return letter.IsDeferredDrawRunning() && letter.IsDrawingDeferredDraw() && m_Desc.m_DeferredDraw;
}

// Both this viewpoint's own flag and that of the host must say that the sprites are up to date;
// otherwise a full picture is drawn.
bool vNEViewpoint::_AreSpritesEnough(const KelSupport& support) const {
    const l_KelSupport& letter = *support.GetLetter();
    return letter.AreSpritesActivated() && letter.GetStayReadyForSpriteFlag() && m_AreSpritesUpToDate &&
           m_HostViewpoint->GetSpriteUpToDateFlag() == 1;
}

void vNEViewpoint::_StartRenderStep(const KelSupport& support, uint32_t pass) {
    const auto isStep = [&](vTechnique::EType step) {
        // Ids are cast as in _ChoosePass. If the dynamic pass is missing and pass 0 stands in for
        // it, 0 is compared with 4294967295 and the step does not count as dynamic.
        return pass == static_cast<uint32_t>(m_RenderStepPassIds[step]);
    };
    m_RenderData->m_IsDynamicStep = isStep(vTechnique::eDynamic);
    m_RenderData->m_IsSpriteStep = isStep(vTechnique::eSprite);
    // Sprite frames leave the picture below as it is, so they must not change what is known of it.
    // _HasComeToRest relies on this.
    if (!m_RenderData->m_IsSpriteStep) {
        m_IsPictureMoving = m_RenderData->m_IsDynamicStep;
    }
    if (m_IsMain3D && (isStep(vTechnique::eStatic) || isStep(vTechnique::eDynamic))) {
        auto& skippedPasses = m_RenderData->m_SkippedPasses;
        // The flags for skipped passes are updated first, because the sky's light below gets them
        // too.
        m_RenderData->m_InitPass = m_PassSystemUpdater.UpdateAmbianceFlag(skippedPasses);
        m_PassSystemUpdater.UpdateProceduralIBL(m_RenderData->m_DataSources, skippedPasses,
                                                m_RenderData->m_FrameIndex, support, m_Desc.m_DeferredDraw);
    } else if (m_IsMain3D && isStep(vTechnique::eLargeAsmInit)) {
        // A large assembly begins once a picture: the sky's light must be whole at once.
        m_PassSystemUpdater.UpdateProceduralIBL(m_RenderData->m_DataSources, m_RenderData->m_SkippedPasses,
                                                m_RenderData->m_FrameIndex, support, false);
    }
}

void vNEViewpoint::EndRenderRequest(KelSupport& support) {
    if (!m_RenderData) {
        return;
    }
    m_RequestId = s_NoRequest;
    // The flag is read and cleared at once, so the refreshes below run once for each time it was
    // set.
    const bool wasVolatileBusy = std::exchange(m_VolatileBusy, false);
    if (wasVolatileBusy) {
        {
            static const auto s_Scope = ONK::Profiler::RegisterName("Refresh Material Pool");
            const ONK::Profiler::vProfiler2 scope(s_Scope);
            // The inner braces end the profiler's scope here, so that the ambiance is not counted
            // as time spent on materials.
            m_MaterialCache.Update(*m_RenderData);
        }
        RefreshAmbiance(support);
    }
    m_VolatileCS->FlushDeferredReleases();
    m_VolatileCS->ResetDisplayLists(support.GetLetter()->GetViewpointPersistence() != 1);
    if (wasVolatileBusy) {
        // Comes after the deferred releases have been flushed and the display lists reset.
        _RefreshScene();
    }
    if (m_IsMain3D) {
        _CountFrame(support);
    }
}

void vNEViewpoint::_CountFrame(const KelSupport& support) {
    // Frames that show only sprites are not counted. Deferred drawing is asked first, as in
    // _ChoosePass, where it goes before sprites.
    if (_IsDrawingDeferred(support) || !_AreSpritesEnough(support)) {
        // The lower half counts from 1 and never comes back to 0, which is the restart.
        uint32_t& index = m_RenderData->m_HRTAOFrameIndex;
        // The upper 16 bits stay as they are: 0x00010005 becomes 0x00010006, and 0x0001FFFF
        // becomes 0x00010001.
        const uint32_t frame = index & 0xFFFF;
        index = (index & 0xFFFF0000) | (frame == 0xFFFF ? 1 : frame + 1);
    }
    // Once a frame has ended, the passes meant for the first one are switched off, also after a
    // sprite frame.
    m_RenderData->RunPasses(vNEPassSwitches::eFirstFrame, false);
}

void vNEViewpoint::RefreshAmbiance(KelSupport& support) {
    if (m_Ambiance) {
        static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::RefreshAmbiance (End)");
        const ONK::Profiler::vProfiler2 scope(s_Scope);
        // The shadows go in as a plain pointer, which is null if this viewpoint has none.
        m_Ambiance->RefreshBackgroundAndGround(support, *m_HostViewpoint, m_Shadows.get(), *m_RenderData,
                                               m_Desc.m_DirectMode, *m_NullCS);
    }
}
