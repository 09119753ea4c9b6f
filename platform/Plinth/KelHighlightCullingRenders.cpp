#include <Plinth/KelHighlightCullingRenders.h>

const KelMetaClass* KelPolitnessHighlightCullingRender::MetaObject() {
    static const KelMetaClass meta("KelPolitnessHighlightCullingRender", KelCullingRender::MetaObject());
    return &meta;
}

const KelMetaClass* KelAdvancedHighlightCullingRender::MetaObject() {
    static const KelMetaClass meta("KelAdvancedHighlightCullingRender", KelCullingRender::MetaObject());
    return &meta;
}
