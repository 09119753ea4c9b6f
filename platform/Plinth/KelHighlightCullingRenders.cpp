/*
 * Works out which colour marks each highlighted rep of a viewpoint, for two kinds of highlight
 * culling render. Both get the reps' own colours from GetColors, which gives an empty map when the
 * viewpoint isn't a 3D one. The polite render adds a usual colour and puts one alpha on all
 * colours; the advanced one leaves the usual colour empty and the alphas as they came.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Plinth/KelHighlightCullingRenders.h>

namespace {

// The first rep of the list has the first colour. After the last one they begin again.
std::unordered_map<const KelRep*, KelRurColor> GetColors(KelViewpoint& viewpoint,
                                                         const std::array<KelRurColor, 10>& colors) {
    std::unordered_map<const KelRep*, KelRurColor> result;
    if (auto* const viewpoint3D = KelSysDynamicCast<Kel3DViewpoint>(&viewpoint)) {
        size_t i = 0;
        for (const KelRep* const rep : viewpoint3D->GetMultiColorHighlightRepList()) {
            // A rep listed twice keeps its first colour, but the repeat still uses up an index: in
            // A, B, A, C the last one gets colour 3.
            result.try_emplace(rep, colors[i++ % colors.size()]);
        }
    }
    return result;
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

KelPolitnessHighlightCullingRender::MarkColors KelPolitnessHighlightCullingRender::_GetMarkColors(
    KelViewpoint& viewpoint) const {
    MarkColors colors = {{}, m_Color};
    if (m_MultiColor != 0) {
        colors.m_Own = GetColors(viewpoint, m_MultiColors);
    }
    // m_Usual was filled from m_Color above, so it can be dereferenced. Only the copy gets the
    // alpha.
    colors.m_Usual->m_Alpha = m_Data.m_VisibleFaceAlpha;
    for (auto& [rep, color] : colors.m_Own) {
        color.m_Alpha = m_Data.m_VisibleFaceAlpha;
    }
    return colors;
}

KelAdvancedHighlightCullingRender::MarkColors KelAdvancedHighlightCullingRender::_GetMarkColors(
    KelViewpoint& viewpoint) const {
    return {
        m_Data.m_MultiColor != 0 ? GetColors(viewpoint, m_Data.m_MultiColors) : decltype(MarkColors::m_Own)(),
        {}};
}
