/*
 * Turns one render request into a frame with render data, cameras and viewpoints of its own. Fill
 * takes the push context over, points it to the frame's copy of the render data and walks the
 * passes, where each camera is exchanged for a clone. A clone with a pass that fits the node's
 * filters also gets viewpoints: a main one, taken from the host's for the first camera or built
 * from the matrices for another, and further ones for highlighted, prehighlighted and on-top reps.
 * The context's camera lists change to the clones once all passes are done.
 */
#include "frame/vVolCullingFrame.h"

#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelProjection.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vNodeBase.h>

#include <algorithm>
#include <new>
#include <utility>

#include "frame/vVolMarkOrder.h"
#include "viewdata/vNEViewpointRenderData.h"

// s_NextId only grows, so each frame gets a new id, while s_LiveCount falls again in the
// destructor.
uint64_t vVolCullingFrame::s_NextId = 0;
uint64_t vVolCullingFrame::s_LiveCount = 0;

namespace {

ONK::vRefPtr<vCamera> CloneCamera(const vCamera& source) {
    const ONK::vRefPtr<vCamera> clone = vCamera::CreateInstance();
    *clone = source;
    clone->m_BuildData = nullptr;  // belongs to the source and may end before the clone
    return clone;
}

// Swaps the first match only; a list without the source camera stays as it is.
void Replace(std::vector<vCamera*>& cameras, const vCamera* source, vCamera* clone) {
    const auto found = std::ranges::find(cameras, source);
    if (found != cameras.end()) {
        *found = clone;
    }
}

void Fill3DViewpoint(Kel3DViewpoint& target, Kel3DViewpoint& source, const list<KelRep>& reps) {
    for (KelRep* const rep : reps) {
        if (rep->Is3D()) {
            target.AddRep(rep);
        }
    }
    Kel3DBoundingSphere bounds = source.GetBoundingSphere();
    // The first dialog rep, if it is 3D, widens the bounds although it isn't added to the target
    // here.
    const KelRep* const dialog = source.GetDialogRepList()[0];
    if (dialog != nullptr && dialog->Is3D()) {
        bounds += dialog->GetPlacedBoundingSphere();
    }
    const auto finalRep = KelReference<Kel3DFinalRep>::Adopt(Kel3DFinalRep::CreateRep());
    finalRep->SetBoundingSphere(bounds);
    target.AddRep(finalRep.Get());
    target.GetBag()->SetBoundingSphere(bounds);
}

// boundsFirst decides whether the final rep goes in ahead of the 2D reps or behind them.
void Fill2DViewpoint(KelViewpoint& target, const Kel2DViewpoint& source, const list<KelRep>& reps,
                     bool boundsFirst) {
    const auto finalRep = KelReference<Kel2DFinalRep>::Adopt(Kel2DFinalRep::CreateRep());
    finalRep->SetBoundingElement(source.GetBoundingBox());
    if (boundsFirst) {
        target.AddRep(finalRep.Get());
    }
    for (KelRep* const rep : reps) {
        if (!rep->Is3D()) {
            target.AddRep(rep);
        }
    }
    if (!boundsFirst) {
        target.AddRep(finalRep.Get());
    }
}

// A viewpoint with the reps and, in a final rep, the bounds of the source. None without reps.
KelReference<KelViewpoint> MakeListViewpoint(KelViewpoint& source, const list<KelRep>& reps,
                                             bool boundsFirstIn2D = false) {
    if (reps.begin() == reps.end()) {
        return {};
    }
    const auto viewpoint = KelReference<KelViewpoint>::Adopt(source.Clone());
    viewpoint->SetDisplayListPool(source.GetDisplayListPool());
    viewpoint->SetPLMViewMode(-1);
    // The casts of the clone rely on Clone giving the class of its source. A source that is
    // neither 3D nor 2D gives a clone to which no reps are added.
    if (auto* const source3D = KelSysDynamicCast<Kel3DViewpoint>(&source)) {
        Fill3DViewpoint(static_cast<Kel3DViewpoint&>(*viewpoint), *source3D, reps);
    } else if (const auto* const source2D = KelSysDynamicCast<Kel2DViewpoint>(&source)) {
        Fill2DViewpoint(*viewpoint, *source2D, reps, boundsFirstIn2D);
    }
    return viewpoint;
}

// A zero axis has no direction to keep. The length is tested after normalizing, in a way that NaN
// fails too, and the x axis steps in.
KelMathDirection Normalized(KelMathDirection axis) {
    axis.Normalize();
    return axis.Length() > 0 ? axis : KelMathDirection(1, 0, 0);
}

void PlaceLikeCamera(Kel3DViewpoint& viewpoint, const vCamera& camera) {
    // The camera's axes lie in the rows of the view matrix, four elements apart, and it looks
    // along its negative z axis. An identity view gives the sight (0, 0, -1) and the up direction
    // (0, 1, 0).
    const vCamera::Matrix& view = camera.m_View;
    const double* const eye = camera.GetPosition();
    const KelMathDirection sight(-view[2], -view[6], -view[10]);
    const KelMathDirection up(view[1], view[5], view[9]);
    // A negative determinant means that the view mirrors, which sight and up alone can't express.
    if (view.Determinant() < 0) {
        viewpoint.SetIndirectAxisMode();
    }
    viewpoint.Set({eye[0], eye[1], eye[2]}, Normalized(sight), Normalized(up));
}

// Leaves a viewpoint alone whose camera flattens the world.
void SetFrustumOfCamera(Kel3DViewpoint& viewpoint, const vCamera& camera) {
    vCamera::Matrix inverse;
    if (!vCamera::Matrix::Invert(inverse, camera.m_Projection)) {
        return;
    }
    const Kel4x4Matrix toView(inverse.Data());
    const auto get = [&](double x, double y, double z) {
        return KelProjection::Transform(toView, {x, y, z});
    };
    // Points on the faces of the projection's cube, from -1 to 1, are carried back into view
    // space: left, right, bottom and top at the near end, then both depths. These are negated
    // because the view looks along negative z. An orthographic camera of half width 5 that sees
    // depths 1 to 100 gives -5 and 5 for the sides, and its z values -1 and -100 become 1 and 100.
    viewpoint.SetFrustum(static_cast<float>(get(-1, 0, -1).x), static_cast<float>(get(1, 0, -1).x),
                         static_cast<float>(get(0, -1, -1).y), static_cast<float>(get(0, 1, -1).y),
                         static_cast<float>(-get(0, 0, -1).z), static_cast<float>(-get(0, 0, 1).z), 2);
}

// The host's viewpoint as a camera that the host doesn't know sees it: only what is shown of it.
KelReference<KelViewpoint> MakeViewpointOfCamera(KelViewpoint& source, const vDisplayList& pass,
                                                 const KelSupport* support,
                                                 const vNEViewpointRenderData& data) {
    // The cast needs a 3D source, which _CloneCamera checks before it calls.
    const auto& source3D = static_cast<const Kel3DViewpoint&>(source);
    double x, y, z;
    source3D.GetWorldScale(x, y, z);
    auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    viewpoint->SetMain3DViewpoint(source3D.IsMain3DViewpoint());
    viewpoint->SetWorldScale(x, y, z);
    viewpoint->_CopyRep(source);
    viewpoint->SetShowSpace(source.IsShowSpace());
    viewpoint->SetSpriteUpToDateFlag(source.GetSpriteUpToDateFlag());
    viewpoint->SetDisplayListPool(source.GetDisplayListPool());
    viewpoint->SetGLViewport(
        static_cast<int>(data.m_ViewportOrigin[0]), static_cast<int>(data.m_ViewportOrigin[1]),
        static_cast<int>(data.m_ViewportSize[0]), static_cast<int>(data.m_ViewportSize[1]));

    viewpoint->BeginModification();
    viewpoint->SetProjectionType(pass.m_Camera->m_ProjectionMode != 1 ? 1 : 0);
    PlaceLikeCamera(*viewpoint, *pass.m_Camera);
    SetFrustumOfCamera(*viewpoint, *pass.m_Camera);
    auto width = static_cast<float>(pass.m_Width);
    auto height = static_cast<float>(pass.m_Height);
    // A pass that lacks a width or height takes both from the support. Without a support,
    // SetNearFar is left out and the depths of the camera's frustum stand.
    if (support != nullptr) {
        if (pass.m_Width == 0 || pass.m_Height == 0) {
            support->GetWidthAndHeight(width, height);
        }
        viewpoint->SetNearFar(width, height, support->GetMMInSupportUnit());
    }
    viewpoint->EndModification(1);
    return KelReference<KelViewpoint>(viewpoint.Get());
}

}  // namespace

ONK::vSmartPtr<vVolCullingFrame> vVolCullingFrame::Create(bool compiledReps) {
    return new (std::nothrow) vVolCullingFrame(compiledReps);
}

vVolCullingFrame::vVolCullingFrame(bool compiledReps)
    : m_RenderData(std::make_unique<vNEViewpointRenderData>()),
      m_CompiledReps(compiledReps),
      m_Id(s_NextId++) {
    ++s_LiveCount;
}

vVolCullingFrame::~vVolCullingFrame() {
    --s_LiveCount;
}

void vVolCullingFrame::Fill(vRecyclePoolRef<vPushContext> context, KelSupport* support,
                            KelViewpoint* viewpoint, const vNode3D* node, bool keepsMarks) {
    // Without a viewpoint or a context the frame stays as it was created.
    if (!viewpoint || !context) {
        return;
    }
    // Has to be set before the passes are walked, since _AddListViewpoints reads it.
    m_KeepsMarks = keepsMarks;
    m_PushContext = std::move(context);
    vPushContext& copy = *m_PushContext;
    // The values must be copied before the pointer moves to the frame's own data, or the request's
    // would be lost. A context without data goes on with the set made in the constructor.
    if (copy.m_RenderData) {
        *m_RenderData = *copy.m_RenderData;
    }
    copy.m_RenderData = m_RenderData.get();

    // Only compared from here on, to tell passes of the main camera from the others.
    const vCamera* const mainCamera = copy.m_Cameras.empty() ? nullptr : copy.m_Cameras[0];
    for (const vPassEntry& entry : copy.m_Passes) {
        // A null node skips every pass, so the frame ends up with just the full clone made below.
        if (!entry.m_DisplayList || !entry.m_DisplayList->m_Camera || !node) {
            continue;
        }
        if (entry.m_DisplayList->m_Camera == mainCamera) {
            KelViewpoint* const main = _CloneMainCamera(*entry.m_DisplayList, support, viewpoint, node);
            if (main && !m_MainViewpoint) {
                m_MainViewpoint = KelReference<KelViewpoint>(main);
            }
        } else {
            _CloneCamera(*entry.m_DisplayList, support, viewpoint, node);
        }
    }
    // No pass of the main camera may have fitted the filters; the frame still gets a main
    // viewpoint.
    if (!m_MainViewpoint) {
        m_MainViewpoint = KelReference<KelViewpoint>::Adopt(viewpoint->FullClone());
    }

    // The clone exists only if a pass had the camera at index 0, so the list can't be empty here.
    if (m_MainCamera) {
        Replace(copy.m_CullingCameras, mainCamera, m_MainCamera.Get());
        copy.m_Cameras[0] = m_MainCamera.Get();
    }
    for (const auto& [source, clone] : m_CameraClones) {
        Replace(copy.m_Cameras, source, clone.Get());
        Replace(copy.m_CullingCameras, source, clone.Get());
    }
}

KelViewpoint* vVolCullingFrame::_CloneMainCamera(vDisplayList& pass, KelSupport* support,
                                                 KelViewpoint* viewpoint, const vNode3D* node) {
    if (!m_MainCamera) {
        m_MainCamera = CloneCamera(*pass.m_Camera);
    }
    pass.m_Camera = m_MainCamera;
    // The pass has its clone by now, even if the filters turn it down. Of two fitting passes with
    // the main camera, the first makes the viewpoints and the second gets null.
    if (m_Cameras.contains(m_MainCamera) || (node->m_FilterMask & pass.m_FilterMask) == 0) {
        return nullptr;
    }
    vVolCameraViewpoints& viewpoints = m_Cameras[m_MainCamera];
    // With persistence 1 the host's viewpoint itself is held instead of a copy, and it gets no
    // list viewpoints.
    if (support && support->GetLetter()->GetViewpointPersistence() == 1) {
        viewpoints.m_Main = KelReference<KelViewpoint>(viewpoint);
    } else {
        viewpoints.m_Main = KelReference<KelViewpoint>::Adopt(viewpoint->FullClone());
        _AddListViewpoints(viewpoints, support);
    }
    return viewpoints.m_Main.Get();
}

// The viewpoints of what the main one shows in other ways.
void vVolCullingFrame::_AddListViewpoints(vVolCameraViewpoints& viewpoints, const KelSupport* support) const {
    // The lists are read from m_Main, so it must be set before this call.
    KelViewpoint& main = *viewpoints.m_Main;
    auto* const main3D = KelSysDynamicCast<Kel3DViewpoint>(&main);
    if (main3D && support && support->GetLetter()->GetHighlightRendering(0).m_MultiColor != 0) {
        // Both lists go into one viewpoint. m_KeepsMarks isn't asked here, as vVolKeptMarks keeps
        // no marks while m_MultiColor is set.
        const list<KelRep>& inColors = main3D->GetMultiColorHighlightRepList();
        list<KelRep> marked;
        const auto append = [&](KelRep* rep) { marked.Append(rep); };
        std::ranges::for_each(inColors, append);
        std::ranges::for_each(main.GetHighlightRepList(), append);
        viewpoints.m_Highlight = MakeListViewpoint(main, SortMarks(marked, main));
        if (viewpoints.m_Highlight) {
            // Their places in it say which colours they have.
            static_cast<Kel3DViewpoint&>(*viewpoints.m_Highlight).GetMultiColorHighlightRepList() = inColors;
        }
    } else if (!m_KeepsMarks) {
        viewpoints.m_Highlight = MakeListViewpoint(main, SortMarks(main.GetHighlightRepList(), main));
    }
    viewpoints.m_PreHighlight = MakeListViewpoint(main, SortMarks(main.GetPrehighlightRepList(), main));
    viewpoints.m_OnTop = MakeListViewpoint(main, main.GetOnTopRepList(), true);
}

void vVolCullingFrame::_CloneCamera(vDisplayList& pass, KelSupport* support, KelViewpoint* viewpoint,
                                    const vNode3D* node) {
    // Passes that share a source camera share one clone. The key must be read before the pass gets
    // the clone.
    ONK::vRefPtr<vCamera>& clone = m_CameraClones[pass.m_Camera.Get()];
    if (!clone) {
        clone = CloneCamera(*pass.m_Camera);
    }
    pass.m_Camera = clone;
    // One common bit is enough for the filter mask, but the required mask must be covered in full.
    // A node with 0b0110 fits a pass with filter 0b0010 and required 0b0100, but not one with
    // required 0b1000.
    if ((node->m_FilterMask & pass.m_FilterMask) == 0 ||
        (node->m_FilterMask & pass.m_RequiredMask) != pass.m_RequiredMask || m_Cameras.contains(clone) ||
        !viewpoint->Is3D()) {
        return;
    }
    vVolCameraViewpoints& viewpoints = m_Cameras[clone];
    // The first fitting pass sets the size and projection; later passes of the same camera reuse
    // these viewpoints.
    viewpoints.m_Main = MakeViewpointOfCamera(*viewpoint, pass, support, *m_RenderData);
    _AddListViewpoints(viewpoints, support);
}
