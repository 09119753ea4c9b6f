/*
 * Fills the display lists of the passes of one render request and lets go of what it used
 * afterwards. CreateRenders takes the culled frame and makes both renders, Prepare walks the
 * passes with them, and ResetDisplayLists drops renders and frame, so that Prepare does nothing
 * until renders are made again. The frame is the shared state: each pass finds its viewpoints
 * there by its camera.
 */
#include "render/vVolRenderable.h"

#include <Arbor/KelSupport.h>
#include <Kiln/vPushContext.h>
#include <OndixKernel/vProfiler.h>

#include <new>

#include "frame/vVolCullingFrame.h"
#include "render/vVolRender.h"
#include "render/vVolSectioningRender.h"

ONK::vRefPtr<vVolRenderable> vVolRenderable::Create(KelSupport* support) {
    return new (std::nothrow) vVolRenderable(support);
}

vVolRenderable::vVolRenderable(KelSupport* support) : m_Support(support) {}
vVolRenderable::~vVolRenderable() = default;

void vVolRenderable::CreateRenders(vVolCullingFrame* frame, vNEMaterialCache* materials) {
    // An exception of the host may have left some, which still name what the host has freed since.
    ResetDisplayLists(false);
    m_Frame = frame;
    m_SectioningRender = std::make_unique<vVolSectioningRender>(m_Support, m_Runtime.Get());
    m_Render = std::make_unique<vVolRender>(m_Support, m_Runtime.Get(), materials);
}

void vVolRenderable::Prepare(vPushContext& context) {
    static const auto s_PrepareScope = ONK::Profiler::RegisterName("vVolRenderable::Prepare");
    const ONK::Profiler::vProfiler2 prepareScope(s_PrepareScope);
    if (!m_Render) {
        return;
    }
    static const auto s_FillScope = ONK::Profiler::RegisterName("Fill DL");
    const ONK::Profiler::vProfiler2 fillScope(s_FillScope);
    for (uint32_t i = 0; i < context.m_Passes.size(); ++i) {
        const vPassEntry& pass = context.m_Passes[i];
        // A pass is skipped if it selects nothing by filter, is ray traced, or lacks a list or a
        // camera, since the camera is the key to its viewpoints below.
        if ((pass.m_FilterMask | pass.m_RequiredMask) == 0 ||
            (pass.m_Flags & vRenderPassDesc::eRayTraced) != 0 || !pass.m_DisplayList ||
            !pass.m_DisplayList->m_Camera) {
            continue;
        }
        // The sectioning render reads its pass from the context, so the pass must be current
        // before Push.
        context.SetCurrentPass(i);
        const vVolCameraViewpoints& viewpoints = m_Frame->m_Cameras[pass.m_DisplayList->m_Camera];
        m_SectioningRender->Push(&viewpoints, context);
        m_Render->Push(&viewpoints, &context);
    }
    context.ClearCurrentPass();
}

void vVolRenderable::ResetDisplayLists(bool resetViewpoints) {
    m_Render.reset();
    m_SectioningRender.reset();
    if (m_Frame && m_Support && resetViewpoints) {
        // Collected without nulls or repeats, as two slots may hold one viewpoint. The frame is
        // still read here, hence its reset comes last.
        list<KelViewpoint> viewpoints;
        for (const auto& [camera, record] : m_Frame->m_Cameras) {
            for (const auto* const viewpoint :
                 {&record.m_Main, &record.m_Highlight, &record.m_PreHighlight}) {
                if (*viewpoint && !viewpoints.Contains(viewpoint->Get())) {
                    viewpoints.Append(viewpoint->Get());
                }
            }
        }
        m_Support->ResetDL(viewpoints);
    }
    m_Frame.Reset();
}
