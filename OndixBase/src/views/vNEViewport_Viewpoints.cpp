/*
 * Brings the viewport's list of viewpoints in line with the host's list when that list is dirty or
 * a rebuild is asked for. The former list is set aside, and each wanted viewpoint then moves its
 * entry back from there or gets a new one: first the background, then the host's viewpoints, with
 * the logo put among them by priority. What is still in the former list at the end is released.
 * The free functions turn viewer type and force mode into the description from which a new entry
 * is made.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "vNEScope.h"
#include "views/vNEViewport.h"

// How the viewport follows the host's list of viewpoints.

namespace {

using EKind = vNEPassSystemFactory::EType;

// Host viewpoints above this priority lie over the engine's logo.
constexpr int kLogoPriority = 7;

bool ShowsEnvironment(int viewer) {
    return viewer == eKelViewerEnvironment || viewer == eKelViewerEnvironment2;
}

// Nothing for a mode in which viewpoints aren't drawn.
std::optional<uint32_t> GetDirectMode(uint32_t forceMode, const l_KelSupport& letter) {
    switch (forceMode) {
        case vNEViewport::eHostCulling:
            return vNEViewpointDesc::eNoDirectScene;
        case vNEViewport::eDirectScene:
            // The host's veto takes the direct scene away, but the viewpoint keeps its entry;
            // eDirectSceneOnly below ignores the veto.
            return letter.IsForceDisableDirectMode() ? vNEViewpointDesc::eNoDirectScene
                                                     : vNEViewpointDesc::eDirectScene;
        case vNEViewport::eDirectSceneOnly:
            return vNEViewpointDesc::eDirectSceneOnly;
        default:
            return {};
    }
}

EKind GetKind(KelViewpoint& viewpoint, bool isMain, int viewer) {
    // The order of the tests decides. With a viewer that is neither plain nor an environment, even
    // the main viewpoint or a 2D one ends here as eDefault3D.
    if (viewer != eKelViewerPlain && !ShowsEnvironment(viewer)) {
        return EKind::eDefault3D;
    }
    if (isMain) {
        return EKind::eMain;
    }
    if (viewer != eKelViewerPlain) {
        // These kinds have the names of each other's purpose.
        if (viewpoint.IsV3DViewpoint()) {
            return EKind::eCID3D;
        }
        if (viewpoint.IsMainDialogViewpoint()) {
            return EKind::e2DWithDepth;
        }
        const auto* const viewpoint2D = KelSysDynamicCast<Kel2DViewpoint>(&viewpoint);
        if (viewpoint2D != nullptr && viewpoint2D->GetDepth() != 0) {
            return EKind::eMainCID;
        }
    }
    return viewpoint.Is3D() ? EKind::eDefault3D : EKind::eDefault2D;
}

}  // namespace

void vNEViewport::_SynchronizeViewpoints(KelSupport& support) {
    if (!m_IsListDirty && !m_MustRebuild) {
        return;
    }
    m_IsListDirty = false;
    vNEScope interrupted([this] { m_IsListDirty = true; });  // memory may run out before the list is complete
    if (std::exchange(m_MustRebuild, false)) {
        // Leaves nothing to take over below, so entries are made anew with fresh descriptions.
        _Release(std::exchange(m_Viewpoints, {}));
    }
    vViewpoints former = std::exchange(m_Viewpoints, {});

    const l_KelSupport& letter = *support.GetLetter();
    const int type = letter.GetCIDSupportType();
    if (type == 0 || type == 1) {
        _AddOwnViewpoint(support, m_BackgroundViewpoint, former, EKind::eBackground);
    }
    bool isLogoWaiting = type == 0 && letter.IsEngineWatermarkVisible(0);
    for (KelViewpoint* const viewpoint : support.GetListOfViewpoint()) {
        // The logo goes in before the first host viewpoint above the limit: with priorities 0, 7
        // and 9 it lies between 7 and 9. If none is above, it follows after the loop.
        if (isLogoWaiting && viewpoint->GetPriority() > kLogoPriority) {
            _AddOwnViewpoint(support, m_LogoViewpoint, former, EKind::eLogo);
            isLogoWaiting = false;
        }
        _AddHostViewpoint(support, *viewpoint, former);
    }
    if (isLogoWaiting) {
        _AddOwnViewpoint(support, m_LogoViewpoint, former, EKind::eLogo);
    }
    _Release(std::move(former));
    RefreshVolatileOnly();
    interrupted.Keep();
}

void vNEViewport::_AddOwnViewpoint(KelSupport& support, KelReference<Kel2DViewpoint>& viewpoint,
                                   vViewpoints& former, EKind kind) {
    if (!viewpoint) {
        viewpoint = KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint);
    }
    vNEViewpointDesc desc;
    desc.m_Kind = kind;
    desc.m_LazyDirectScene = m_HasLazyDirectScenes;
    _Add(support, *viewpoint, former, desc);
}

void vNEViewport::_AddHostViewpoint(KelSupport& support, KelViewpoint& viewpoint, vViewpoints& former) {
    const l_KelSupport& letter = *support.GetLetter();
    const bool isMain = Kel3DViewpoint::IsMain3D(&viewpoint);
    const std::optional<uint32_t> mode =
        GetDirectMode(isMain ? m_ForceModes.m_Main : m_ForceModes.m_Other, letter);
    // Skipping a viewpoint that had an entry also ends that entry, because it stays in the former
    // list.
    if (!mode || (letter.GetCIDSupportType() != 0 && !viewpoint.IsMainDialogViewpoint())) {
        return;
    }
    const int viewer = letter.GetViewerType();
    vNEViewpointDesc desc;
    desc.m_DirectMode = *mode;
    desc.m_ViewportFlag = m_ViewpointFlag;
    desc.m_Kind = GetKind(viewpoint, isMain, viewer);
    desc.m_HasAmbiance = isMain && ShowsEnvironment(viewer);
    desc.m_LazyDirectScene = m_HasLazyDirectScenes;
    desc.m_DeferredDraw = m_HasDeferredDraw;
    _Add(support, viewpoint, former, desc);
}

void vNEViewport::_Add(KelSupport& support, KelViewpoint& viewpoint, vViewpoints& former,
                       const vNEViewpointDesc& desc) {
    const auto found =
        std::ranges::find_if(former, [&](const auto& each) { return each->IsForViewpoint(&viewpoint); });
    if (found != former.end()) {
        // A reused entry keeps the description it was created with; desc is ignored here, so
        // changed modes or flags need a rebuild to take effect through this path.
        m_Viewpoints.push_back(std::move(*found));
        // The emptied reference has to leave the list, or the next search would call through it.
        former.erase(found);
    } else if (vNEViewpoint* const created = vNEViewpoint::Create(support, &viewpoint, desc)) {
        // When Create gives null, the viewpoint has no entry for now and a later synchronization
        // tries again.
        m_Viewpoints.push_back(KelReference<vNEViewpoint>::Adopt(created));
    }
}
