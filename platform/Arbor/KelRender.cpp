/*
 * Keeps the view modes as bits of one mask; the base's Draw does nothing, so derived renders
 * override it.
 */
#include <Arbor/KelRender.h>

const KelMetaClass* KelRender::MetaObject() {
    static const KelMetaClass meta("KelRender", KelBaseUnknown::MetaObject());
    return &meta;
}

void KelRender::Draw(const list<KelViewpoint>&, int, float) {}

void KelRender::SetViewMode(int bit, int on) {
    const auto mask = static_cast<uint32_t>(bit);
    m_ViewMode = on ? m_ViewMode | mask : m_ViewMode & ~mask;
}
