/*
 * Collects display settings into one value, derives some of them and decides whether two such
 * values ask for different pictures. Setters and ReadBorderEdges fill the fields, and HasChanged
 * compares two filled values. Derived state doesn't follow its source by itself:
 * ComputeViewModeMask must run again after m_ViewMode changes, and UpdateRenderMatrix after
 * m_WorldScale does.
 */
#include "viewdata/vNEAppearance.h"

#include <Arbor/CustomPassDesc.h>
#include <Arbor/KelDrawnPart.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelRurRenderingStyleSet.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/RurMaterialApplication.h>
#include <OndixMath/vTMatrix44.h>

#include <tuple>

namespace {

// The fields that compare as they are. A NaN differs from itself, which is wanted.
auto GetPlainFields(const vNEAppearance& a) {
    return std::tie(
        a.m_ViewMode, a.m_PLMViewMode, a.m_HostAppearance, a.m_ShowSpace, a.m_Background3DViewMode,
        a.m_TransparencyMode, a.m_DefaultMaterialValues, a.m_AmbientActivated, a.m_CullingPrecision,
        a.m_PixelCullingPrecision, a.m_DisplayLayerType, a.m_BackgroundColor, a.m_GraduatedBackground,
        a.m_ViewModeMask, a.m_FogOn, a.m_AntiAliasingMode, a.m_AntiAliasingOffset, a.m_BorderEdgesMode,
        a.m_BorderEdgesColor, a.m_BorderEdgesThickness, a.m_AAMode, a.m_JitterSampleCount, a.m_DisplayContext,
        a.m_ColorMap, a.m_ColorMapVersion, a.m_ProjectionType, a.m_HybridDiffVisu, a.m_StereoMode,
        a.m_StereoValue, a.m_WorldScale, a.m_DecalsPresent, a.m_MultiColorCapping, a.m_ClippingPlaneMode,
        a.m_GPUSectionProfileActive, a.m_GPUSectionProfileColor, a.m_ClippingPlaneIds, a.m_AllZBufferElements,
        a.m_TwoSideLightingMode, a.m_QualityFlag, a.m_CustomFilters, a.m_PointToPixelScale,
        a.m_TextureLodBias, a.m_ClippingPlanes, a.m_GlobalAmbientLight);
}

}  // namespace

vNEAppearance::vNEAppearance() = default;

vNEAppearance::vNEAppearance(const vNEAppearance& other) {
    *this = other;
    // The assignment above copies the host's appearance as well, so it is dropped afterwards.
    // Because HasChanged compares this field, a fresh copy can differ from its source.
    m_HostAppearance = {};
}

vNEAppearance& vNEAppearance::operator=(const vNEAppearance& other) = default;

vNEAppearance::~vNEAppearance() = default;

bool vNEAppearance::HasChanged(const vNEAppearance& a, const vNEAppearance& b) {
    return GetPlainFields(a) != GetPlainFields(b) ||
           a.m_DefaultMaterialApplication.Get() != b.m_DefaultMaterialApplication.Get() ||
           a.m_GASLookMaterial.Get() != b.m_GASLookMaterial.Get() || !a.HasSameStyle(b);
}

bool vNEAppearance::HasSameStyle(const vNEAppearance& other) const {
    const KelRurRenderingStyleSet* const style = m_CustomRenderingStyle.Get();
    const KelRurRenderingStyleSet* const otherStyle = other.m_CustomRenderingStyle.Get();
    // With two styles the version numbers decide; otherwise the pointers are equal just when both
    // are null.
    return style && otherStyle ? style->HasSameVersionNumber(*otherStyle) : style == otherStyle;
}

void vNEAppearance::ComputeViewModeMask() {
    const auto has = [this](uint32_t bit) { return (m_ViewMode & bit) != 0; };
    // -16 has the four low bits clear. The cases below set some of them: -1 sets all four, -9
    // leaves out bit 3, -6 sets bits 1 and 3, and -14 sets bit 1 alone.
    int32_t mask = -16;
    if (has(eKelViewEdges) && !has(eKelView15)) {
        if (has(eKelView13)) {
            mask = has(eKelViewShading) ? -9 : -14;
        } else {
            mask = has(eKelViewShading) ? -1 : -6;
        }
    }
    if (has(eKelView17)) {
        // Of the low four bits, only bit 2 can survive: -1 becomes -12, while -6 becomes -16.
        mask &= ~0xB;
    }
    if (has(eKelView19) || !has(eKelViewPlain)) {
        mask = -16;
    }
    m_ViewModeMask = mask;
}

void vNEAppearance::SetDefaultMaterialApplication(RurMaterialApplication* application) {
    m_DefaultMaterialApplication = KelReference(application);
}

void vNEAppearance::SetGASLookMaterial(KelGraphicMaterial* material) {
    m_GASLookMaterial = KelReference(material);
}

void vNEAppearance::SetCustomRenderingStyle(const KelRurRenderingStyleSet* styles) {
    // The same version keeps the held copy and its materials untouched. In the second test the
    // null check must come first, since the comparison dereferences the held style.
    if (styles == nullptr) {
        m_CustomRenderingStyle = {};
        m_StyleMaterials.clear();
    } else if (!m_CustomRenderingStyle || !styles->HasSameVersionNumber(*m_CustomRenderingStyle)) {
        m_CustomRenderingStyle =
            KelReference<KelRurRenderingStyleSet>::Adopt(new KelRurRenderingStyleSet(*styles));
        m_StyleMaterials.clear();
        for (const auto& [index, style] : styles->m_Styles) {
            m_StyleMaterials.emplace_back(style.GetMeshMaterial());
        }
    }
}

void vNEAppearance::ReadBorderEdges() {
    m_BorderEdgesMode = KelGetBorderEdgesMode();
    // Zeroed first so that, with mode 0, a former colour or thickness can't make two appearances
    // differ.
    m_BorderEdgesColor = 0;
    m_BorderEdgesThickness = 0;
    if (m_BorderEdgesMode != 0) {
        uint32_t red = 0;
        uint32_t green = 0;
        uint32_t blue = 0;
        KelGetBorderEdgesRGB(red, green, blue);
        // The masks keep a value above 255 out of the neighbouring channel. Red 255, green 128 and
        // blue 0 give 0x0080FF.
        m_BorderEdgesColor = (red & 0xFF) | (green & 0xFF) << 8 | (blue & 0xFF) << 16;
        m_BorderEdgesThickness = KelGetBorderEdgesThickness();
    }
}

ONK::vTVec3<double> vNEAppearance::GetWorldScale() const {
    const ONK::vTVec3<double> none(0, 0, 0);
    // Only zeros in all three axes count as missing; (2, 0, 1) is returned as it is.
    return m_WorldScale == none ? ONK::vTVec3<double>(1, 1, 1) : m_WorldScale;
}

void vNEAppearance::UpdateRenderMatrix() {
    const ONK::vTVec3<double> worldScale = GetWorldScale();
    ONK::vTMatrix44<double> scale;
    for (int i = 0; i < 3; ++i) {
        // Steps of five hit the diagonal of the 4x4 matrix: elements 0, 5 and 10.
        scale[i * 5] = worldScale[i];
    }
    vRenderMatrix::Set(m_RenderMatrix.GetHandle(), scale.Data());
}

KelPartView vNEAppearance::GetPartView() const {
    return {.m_ViewMode = m_ViewMode,
            .m_Background3DViewMode = m_Background3DViewMode,
            .m_ShowSpace = m_ShowSpace,
            .m_ColorMap = m_ColorMap,
            .m_Styles = m_CustomRenderingStyle.Get(),
            .m_DefaultMaterial = m_DefaultMaterialApplication.Get(),
            .m_Look = m_GASLookMaterial.Get()};
}

int32_t vNEAppearance::GetCustomPassFilterIndex(const CustomPassFilter& filter) const {
    const auto found = m_CustomFilters.find(filter.Value());
    // With filters 7 -> 0 and 9 -> 1, the value 9 gives 1 and the unknown 4 gives 2.
    return static_cast<int32_t>(found != m_CustomFilters.end() ? found->second : m_CustomFilters.size());
}
