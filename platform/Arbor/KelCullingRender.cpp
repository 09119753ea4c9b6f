#include <Arbor/KelCullingRender.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelViewpoint.h>
#include <Arbor/KelVizBasePathElementRep.h>
#include <Arbor/RurMatrixPool.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>

#include <vector>

namespace {

using RepPath = std::vector<KelReference<KelRep>>;  // from the highest rep down

// Empty for what can't be drawn.
RepPath GetPath(KelRep& rep) {
    RepPath path;
    auto* const element = KelSysDynamicCast<KelVizBasePathElementRep>(&rep);
    if (element == nullptr) {
        path.emplace_back(&rep);
    } else if (!element->IsInvalidDraw()) {
        for (KelRep* part : element->GetPath().m_Reps) {
            path.emplace_back(part);
        }
    }
    return path;
}

// The lowest rep with a placement has the one that counts.
Kel4x4Matrix GetMatrix(const RepPath& path) {
    for (auto rep = path.rbegin(); rep != path.rend(); ++rep) {
        const RurSGOccurrenceHook& hook = RurSGOccurrenceHook::Of(**rep);
        if (const RurSGFeature* const feature = hook.Get(RurSGMatrixFeature::s_Type)) {
            return RurMatrixPool::GetInstance().GetMatrix(
                static_cast<const RurSGMatrixFeature*>(feature)->m_MatrixId);
        }
    }
    return {};
}

void DrawFaces(const RepPath& path, KelDrawRender& render) {
    const vDrawInformation* const drawInfo = path.back()->GetDrawInfo();
    if (drawInfo == nullptr) {
        return;
    }
    render.PushMatrix(GetMatrix(path));
    uint32_t cursor = 0;
    const vDrawInformation::DrawDesc& lists = drawInfo->GetDrawDescPool();
    while (const vDrawLODList* const list = vDrawInformation::DrawDesc::NextDraw(lists, cursor, 0)) {
        for (const vDrawDescription& draw : list->GetDraws(0)) {
            if (draw.m_Topology >= vDrawDescription::eTriangleList &&
                draw.m_Topology <= vDrawDescription::eTriangleFan) {
                render.SetVertexAssembly(drawInfo->GetVertexAssembly(draw.m_VertexAssembly));
                render.PushSimpleDraw({draw.m_First, draw.m_Count, draw.m_Topology});
            }
        }
    }
    render.PopMatrix(&render);
}

// What the retained scene draws of the path's last rep, and of the reps below it, is drawn once more.
void CullRetained(RepPath& path, KelPooledDisplayList& displayList) {
    displayList.m_Entries[eDLVolume].push_back(
        {0, nullptr, [path](KelDrawRender& render) { DrawFaces(path, render); }});
    for (KelRep* child : path.back()->GetChildren()) {
        path.emplace_back(child);
        CullRetained(path, displayList);
        path.pop_back();
    }
}

}  // namespace

const KelMetaClass* KelRepRender::MetaObject() {
    static const KelMetaClass meta("KelRepRender", KelRender::MetaObject());
    return &meta;
}

const KelMetaClass* KelCullingRender::MetaObject() {
    static const KelMetaClass meta("KelCullingRender", KelRepRender::MetaObject());
    return &meta;
}

void KelCullingRender::Draw(const list<KelViewpoint>& viewpoints, int, float) {
    for (KelViewpoint* viewpoint : viewpoints) {
        KelDisplayListPool* pool = viewpoint->GetDisplayListPool();
        auto displayList = pool ? pool->Take() : std::make_unique<KelPooledDisplayList>();
        const bool isHighlight = m_HighlightOnHidden != 0 || m_PrehighlightOnHidden != 0;
        for (KelRep* rep : viewpoint->GetRepList()) {
            _Cull(*rep, *displayList);
            if (RepPath path = isHighlight ? GetPath(*rep) : RepPath(); !path.empty()) {
                CullRetained(path, *displayList);
            }
        }
        viewpoint->AddFilledDisplayList(displayList.release());
    }
}

void KelCullingRender::_Cull(const KelRep& rep, KelPooledDisplayList& displayList) const {
    rep.FillDisplayList(displayList);
    for (const KelRep* child : rep.GetChildren()) {
        _Cull(*child, displayList);
    }
}
