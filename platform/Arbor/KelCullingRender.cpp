#include <Arbor/KelCullingRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelRep.h>
#include <Arbor/KelViewpoint.h>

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
        for (const KelRep* rep : viewpoint->GetRepList()) {
            _Cull(*rep, *displayList);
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
