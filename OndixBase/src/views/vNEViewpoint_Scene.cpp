/*
 * Brings one viewpoint's retained scene and its pass switches in line with the host's current
 * settings. _RefreshDirectScene creates the scene when it is due, then hands it quality, picking
 * IDs and draw order; _SuspendObservation tells a new scene which host states suspend its
 * observation. _RefreshHighlight turns the host's lists and view modes into passes to run and
 * calls _SelectScenePasses, which asks the scene itself and so sees it as the last refresh left
 * it.
 */
#include <Arbor/CustomPassManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/l_KelSupport.h>

#include <utility>

#include "frame/vVolCS.h"
#include "model/vNEPassSwitches.h"
#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNEViewpoint.h"

void vNEViewpoint::_RefreshDirectScene(const KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    if (!m_DirectScene) {
        // Creation is put off by one call for each count: with 2, two calls return without a scene
        // and the third creates it. If that yields none, the count stays at 0 and the next call
        // tries again.
        if (m_DirectSceneCountdown > 0) {
            --m_DirectSceneCountdown;
            return;
        }
        m_CullingServices = letter.GetCullingServicesHandler();
        _CreateDirectScene(false);
        if (!m_DirectScene) {
            return;
        }
        _SuspendObservation(support);
    }
    // What the scene is otherwise told only when it changes.
    if (std::exchange(m_IsDirectSceneNew, false)) {
        m_DirectScene->SetGlobalClipping(letter.GetGlobalClippingPlanesActivationFlag());
    }
    const RurQualityData& quality = letter.GetCurrentQuality(true);
    RurSGUniqueOccurrenceIDHandler* const ids =
        m_RenderData->m_GPUPickingActive ? letter.GetUniqueOccurrenceIDManager() : nullptr;
    const bool hasOtherIds = m_DirectScene->SetUniqueOccurrenceIDManager(ids);
    m_DirectScene->SetDrawOrder(letter.IsOptimizedRenderingForced() || quality.m_OptimizedRendering);
    m_DirectScene->SetPostProcessUpdate(letter.IsRayTracingActivated());
    m_VolatileCS->SetCompiledReps(!m_DirectScene->IsObservationSuspended());
    m_DirectScene->RefreshCompilableReps(m_RenderData->m_Appearance, -1);
    // The IDs are pushed only after the reps were refreshed, and only when the scene reported a
    // change of handler. With picking off the handler is null and there is nothing to push.
    if (hasOtherIds && ids != nullptr) {
        m_DirectScene->PushUniqueOccurrenceIDs();
    }
    m_DirectScene->SetRefreshDeferred(m_VolatileBusy);
    _SwitchOcclusion(quality);
}

void vNEViewpoint::_SuspendObservation(const KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    // A PLM view mode of 0 or more counts as styled. A custom rendering style counts only while
    // this viewpoint does not observe styles itself.
    const bool isStyled = m_HostViewpoint->GetPLMViewMode() >= 0 ||
                          (!_IsRenderingStyleObserved() && letter.GetCustomRenderingStyle() != nullptr);
    m_DirectScene->SuspendObservation(vDirectScene::eRenderingStyle, isStyled);
    m_DirectScene->SuspendObservation(vDirectScene::eClippingBox, support.GetBoxNbPlane() == 6);
    if (_Get3DViewpoint() != nullptr) {
        m_DirectScene->SuspendObservation(
            vDirectScene::e2DMode,
            m_IsMain3D && (letter.Get2DMode() != 0 || letter.HasViewModeContextualFilter()));
    }
}

void vNEViewpoint::_RefreshScene() {
    if (m_DirectScene) {
        m_DirectScene->RefreshScene(m_CurrentAppearance, *m_RenderData);
    }
}

void vNEViewpoint::_RefreshHighlight(const KelSupport& support) {
    Kel3DViewpoint* const viewpoint = _Get3DViewpoint();
    const bool hasHighlight =
        m_HostViewpoint->GetHighlightRepList()[0] != nullptr ||
        (viewpoint != nullptr && viewpoint->GetMultiColorHighlightRepList()[0] != nullptr);
    const bool hasPreHighlight = m_HostViewpoint->GetPrehighlightRepList()[0] != nullptr;

    using namespace vNEPassSwitches;
    m_RenderData->RunPasses(eHighlight, KelGetHighlightActivation() != 0 && hasHighlight);
    m_RenderData->RunPasses(ePreHighlight, KelGetPreSelectionMode() != 0 && hasPreHighlight);
    m_RenderData->RunPasses(eOnTop, m_HostViewpoint->GetOnTopRepList()[0] != nullptr);
    m_RenderData->RunPasses(eFurtive, m_HostViewpoint->GetFurtiveRepList()[0] != nullptr);
    m_RenderData->RunPasses(eOutlines, support.ViewMode(eKelViewOutlines) != 0);
    m_RenderData->RunPasses(
        eHiddenLines, support.ViewMode(eKelViewHiddenLines) != 0 || support.ViewMode(eKelViewByElement) != 0);
    _SelectScenePasses();

    if (const auto customPasses = support.GetLetter()->GetCustomPassManager(); m_IsMain3D && customPasses) {
        const std::bitset<64> own(UINT32_MAX);
        // The low 32 bits keep what was set above. The rest is cleared before the host's flags are
        // merged in, so that a flag which the host has withdrawn does not linger. The shift binds
        // tighter than the union.
        auto& skippedPasses = m_RenderData->m_SkippedPasses;
        skippedPasses = (skippedPasses & own) | std::bitset<64>(customPasses->GetSkipFlags()) << s_OwnCount;
    }
}

void vNEViewpoint::_SelectScenePasses() {
    using namespace vNEPassSwitches;
    // Only a retained scene can tell what is in it, while it observes it. Otherwise everything runs.
    std::array<bool, 4> flags;
    flags.fill(!m_DirectScene || m_DirectScene->IsObservationSuspended());
    if (m_DirectScene) {
        m_DirectScene->GetRenderFlags(flags);
    }
    // Needs both a clipping plane and the lowest bit of the mode: mode 3 qualifies, mode 2 does
    // not.
    const bool isClipped =
        m_RenderData->m_ClippingPlaneInfo >= 1 && (m_CurrentAppearance.m_ClippingPlaneMode & 1) != 0;
    // Capped and plain scene exclude each other, so exactly one of them is switched on. Without a
    // scene the first flag is true, which picks the capped one.
    const bool isCapped = flags[0] || isClipped;
    m_RenderData->RunPasses(eZMap, !m_DirectScene || m_DirectScene->IsRequiringZMap());
    m_RenderData->RunPasses(eCappedScene, isCapped);
    m_RenderData->RunPasses(ePlainScene, !isCapped);
    m_RenderData->RunPasses(eSectionProfiles, flags[1]);
    m_RenderData->RunPasses(eClippingVolumes, flags[2]);
    m_RenderData->RunPasses(eCurveClipping, flags[3]);
}
