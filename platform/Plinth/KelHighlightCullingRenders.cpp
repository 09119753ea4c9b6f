#include <Arbor/Kel3DViewpoint.h>
#include <Plinth/KelHighlightCullingRenders.h>

#include <algorithm>

namespace {

// The first rep of the list has the first colour. After the last one they begin again.
std::optional<KelRurColor> FindColor(const KelRep& rep, KelViewpoint& viewpoint,
                                     const std::array<KelRurColor, 10>& colors) {
    auto* const viewpoint3D = KelSysDynamicCast<Kel3DViewpoint>(&viewpoint);
    if (viewpoint3D == nullptr) {
        return std::nullopt;
    }
    const list<KelRep>& reps = viewpoint3D->GetMultiColorHighlightRepList();
    const auto* const found = std::find(reps.begin(), reps.end(), &rep);
    return found != reps.end()
               ? std::optional(colors[static_cast<size_t>(found - reps.begin()) % colors.size()])
               : std::nullopt;
}

}  // namespace

const KelMetaClass* KelPolitnessHighlightCullingRender::MetaObject() {
    static const KelMetaClass meta("KelPolitnessHighlightCullingRender", KelCullingRender::MetaObject());
    return &meta;
}

const KelMetaClass* KelAdvancedHighlightCullingRender::MetaObject() {
    static const KelMetaClass meta("KelAdvancedHighlightCullingRender", KelCullingRender::MetaObject());
    return &meta;
}

std::optional<KelRurColor> KelPolitnessHighlightCullingRender::_FindMarkColor(const KelRep& rep,
                                                                              KelViewpoint& viewpoint) const {
    KelRurColor color =
        (m_MultiColor != 0 ? FindColor(rep, viewpoint, m_MultiColors) : std::nullopt).value_or(m_Color);
    color.m_Alpha = m_Data.m_VisibleFaceAlpha;
    return color;
}

std::optional<KelRurColor> KelAdvancedHighlightCullingRender::_FindMarkColor(const KelRep& rep,
                                                                             KelViewpoint& viewpoint) const {
    return m_Data.m_MultiColor != 0 ? FindColor(rep, viewpoint, m_Data.m_MultiColors) : std::nullopt;
}
