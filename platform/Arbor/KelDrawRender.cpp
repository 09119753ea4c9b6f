/*
 * Replays pooled display lists by having their entries call back into the render, and keeps in
 * m_State what an implementer needs to know about the viewpoint being drawn. BeginDraw sets the
 * viewpoint, its viewport and the world scale, DrawDLL then runs the entries of one element type,
 * and EndDraw undoes the scale and restores the view modes. Modes set on the render take
 * precedence over the support's, both in ViewMode and in GetPartView.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelRepDisplay.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/l_KelSupport.h>

#include <cmath>
#include <memory>

const KelMetaClass* KelDrawRender::MetaObject() {
    static const KelMetaClass meta("KelDrawRender", KelRender::MetaObject());
    return &meta;
}

KelDrawRender::KelDrawRender(KelSupport* support) : KelRender(support) {
    if (support) {
        static_cast<KelDrawSettings&>(m_State) = support->m_Settings.m_Draw;
        support->GetWidthAndHeight(m_State.m_ViewportWidth, m_State.m_ViewportHeight);
        m_State.m_RatioWH = support->GetRatioWH();
        m_State.m_MMInSupportUnit = support->GetMMInSupportUnit();
        // Texts need one.
        static KelColorMap s_Default;
        m_State.m_ColorMap = support->GetColorMap() ? support->GetColorMap() : &s_Default;
        m_State.m_CharacterFont = support->GetCharacterFont();
    }
}

KelDrawRender::~KelDrawRender() = default;

void KelDrawRender::BeginDraw(KelViewpoint* viewpoint) {
    m_State.m_Viewpoint = viewpoint;
    m_State.m_2DViewpoint = KelSysDynamicCast<Kel2DViewpoint>(viewpoint);
    m_State.m_3DViewpoint = KelSysDynamicCast<Kel3DViewpoint>(viewpoint);
    m_State.m_Viewport = viewpoint ? viewpoint->GetViewport() : KelViewportRectangle();
    if (m_State.m_Viewport.m_Width <= 0 || m_State.m_Viewport.m_Height <= 0) {
        m_State.m_Viewport = {0, 0, m_State.m_ViewportWidth, m_State.m_ViewportHeight};
    }
    // There is room for one set of kept modes, so viewpoints can't be nested: a second BeginDraw
    // would overwrite what EndDraw has to bring back.
    m_KeptViewModes = m_OwnViewModes;
    m_KeptValues = m_ViewMode;
    constexpr uint32_t kInherited = eKelBackgroundSurfaces | eKelBackgroundLook | eKelBackgroundGhosts;
    // Replaces just the inherited bits and leaves the layer alone. GetPartView reads
    // m_3DViewpoint, which has to be set by now.
    m_State.m_AttributeBits =
        (m_State.m_AttributeBits & ~kInherited) | (GetPartView().m_Background3DViewMode & kInherited);
    // Counts on a default Kel4x4Matrix being the identity: that is what comes back without a 3D
    // viewpoint, whose null pointer is then not used.
    if (const Kel4x4Matrix scale = GetWorldScaleMatrix(); !scale.IsIdentity()) {
        double x, y, z;
        m_State.m_3DViewpoint->GetWorldScale(x, y, z);
        PushMatrix(scale);
        SetWorldScale(x, y, z);
    }
}

void KelDrawRender::EndDraw(KelViewpoint*) {
    // Has to come before the viewpoints are cleared, as the scale is read from m_3DViewpoint;
    // otherwise the matrix of BeginDraw would stay pushed.
    if (!GetWorldScaleMatrix().IsIdentity()) {
        SetWorldScale(1, 1, 1);
        PopMatrix(this);
    }
    m_State.m_Viewpoint = nullptr;
    m_State.m_2DViewpoint = nullptr;
    m_State.m_3DViewpoint = nullptr;
    m_OwnViewModes = m_KeptViewModes;
    m_ViewMode = m_KeptValues;
}

Kel4x4Matrix KelDrawRender::GetWorldScaleMatrix() const {
    return m_State.m_3DViewpoint ? m_State.m_3DViewpoint->GetWorldScaleMatrix() : Kel4x4Matrix();
}

void KelDrawRender::DrawDLL(const list<KelPooledDisplayList>& displayLists, uint32_t elementType) {
    m_State.m_ElementType = elementType;
    if (elementType >= eDLElementTypeCount) {
        return;
    }
    const KelCulledPlace* place = nullptr;
    // Keeps at most one place's matrix pushed. Entries in a row with the same place share it, and
    // a null place means none.
    const auto moveTo = [&](const KelCulledPlace* next) {
        if (next == place) {
            return;
        }
        if (place != nullptr) {
            PopMatrix(this);
        }
        if (next != nullptr) {
            PushMatrix(next->GetState(GetWorldScaleMatrix(), m_Support)->m_Matrix);
        }
        place = next;
    };
    KelMark mark;
    const auto setMark = [&](const KelMark& next) {
        if (next != mark) {
            SetMark(next);
            mark = next;
        }
    };
    // A shared_ptr with a deleter calls it even for a null pointer. Declared after place and mark,
    // it runs while they still exist.
    const std::shared_ptr<void> end(nullptr, [&](void*) {  // also when the host throws
        moveTo(nullptr);
        setMark({});
    });
    for (const KelPooledDisplayList* displayList : displayLists) {
        for (const KelPooledDisplayList::Entry& entry : displayList->m_Entries[elementType]) {
            if (entry.m_BeginsRep) {
                SkipDraw(eSkipLighting, false);  // a rep casts nothing for itself alone
            }
            // The reasons are read anew for each entry, so a call can skip the draws behind it. A
            // skipped draw moves neither place nor mark.
            if (entry.m_Call && !(entry.m_IsDraw && m_SkipReasons)) {
                moveTo(entry.m_Place.get());
                setMark(entry.m_Mark);
                entry.m_Call(*this);
            }
        }
    }
}

// True if at least one of the given bits is on. Bits set here are answered from m_ViewMode, the
// rest by the support: with 0x1 switched off here, asking for 0x3 passes only 0x2 on.
bool KelDrawRender::ViewMode(int bit) const {
    const auto mask = static_cast<uint32_t>(bit);
    const auto others = static_cast<int>(mask & ~m_OwnViewModes);
    return (m_ViewMode & m_OwnViewModes & mask) != 0 ||
           (others != 0 && m_Support && m_Support->ViewMode(others) != 0);
}

void KelDrawRender::SetViewMode(int bit, int on) {
    KelRender::SetViewMode(bit, on);
    m_OwnViewModes |= static_cast<uint32_t>(bit);
}

KelPartView KelDrawRender::GetPartView() const {
    KelPartView view{.m_ViewMode = m_ViewMode & m_OwnViewModes, .m_ColorMap = m_State.m_ColorMap};
    if (m_Support == nullptr) {
        return view;
    }
    const l_KelSupport& letter = *m_Support->GetLetter();
    uint32_t modes = static_cast<uint32_t>(m_Support->ViewMode(-1));
    if (m_State.m_3DViewpoint != nullptr && m_State.m_3DViewpoint->IsMain3DViewpoint()) {
        view.m_Background3DViewMode = static_cast<uint32_t>(letter.GetBackground3DViewMode());
        view.m_ShowSpace = static_cast<uint32_t>(m_State.m_3DViewpoint->IsShowSpace());
        view.m_DefaultMaterial = letter.GetDefaultMaterialApplication();
        view.m_Look = letter.GetGASLookMaterial(0);
    } else {
        // The others never have the passes for the rest.
        modes = KelRepDisplay::FillWireframe(modes) &
                (eKelViewShading | eKelViewEdges | eKelViewMaterials | eKelViewHiddenLines |
                 eKelViewTransparent | eKelViewTranslucent);
    }
    // The narrowing above concerns the support's modes alone; those set here count in any
    // viewpoint, and one switched off here isn't turned on by the support.
    view.m_ViewMode |= modes & ~m_OwnViewModes;
    view.m_Styles = letter.GetCustomRenderingStyle();
    if (view.m_Styles != nullptr) {
        // Comes last, so styles bring materials even where SetViewMode has switched them off.
        view.m_ViewMode |= eKelViewMaterials;
    }
    return view;
}

float KelDrawRender::GetPixelFromModelRatio() const {
    const Kel3DViewpoint* const viewpoint = m_State.m_3DViewpoint;
    return GetPixelFromModelRatio(viewpoint ? viewpoint->GetOrigin() +
                                                  KelMathPoint(viewpoint->GetSightDirection()) *
                                                      viewpoint->GetFocusDistance()
                                            : KelMathPoint());
}

float KelDrawRender::GetPixelFromModelRatio(const float* point) const {
    return GetPixelFromModelRatio(KelMathPoint(point[0], point[1], point[2]));
}

// In 3D, divides the length of a step along the view's right axis by its width in pixels: a step
// of 1 that covers 4 pixels gives 0.25. In 2D the point plays no part.
float KelDrawRender::GetPixelFromModelRatio(const KelMathPoint& point) const {
    const KelViewportRectangle& viewport = m_State.m_Viewport;
    double length = 0;
    if (const Kel3DViewpoint* const viewpoint = m_State.m_3DViewpoint) {
        KelMathDirection right, up, normal;
        KelMathPoint eye;
        viewpoint->GetMatrix().GetComponents(right, up, normal, eye);
        // The other way round, two points far from the origin would lose their small distance.
        length =
            right.Length() / std::abs(viewpoint->ProjectToPixels(point + KelMathPoint(right), viewport).x -
                                      viewpoint->ProjectToPixels(point, viewport).x);
    } else if (const Kel2DViewpoint* const drawing = m_State.m_2DViewpoint) {
        length = drawing->UnprojectFromPixels({1, 0}, viewport).x -
                 drawing->UnprojectFromPixels({0, 0}, viewport).x;
    }
    if (m_State.m_TiledMode == 1 && m_State.m_DimensionAsPixel != 1) {
        // The picture is enlarged by the tile scale, so a pixel covers less of the model: 0.25 at
        // scale 2 becomes 0.125.
        length /= m_State.m_TileScale;
    }
    // A step that covers no pixels gives infinity or NaN, and no viewpoint gives 0; these become
    // 1.
    return length > 0 && std::isfinite(length) ? static_cast<float>(length) : 1.0f;
}

void KelDrawRender::SetCurrentAttribute(const KelGraphicAttributeSet& attributes) {
    constexpr float kScale = 1.0f / 255.0f;
    constexpr uint32_t kLayer = 0xF00;
    m_State.m_Attributes = attributes;
    // Keeps the low four bits of the layer: 3 becomes 0x300, and 18 wraps to 0x200.
    m_State.m_AttributeBits = (m_State.m_AttributeBits & ~kLayer) | (attributes.m_Layer << 8 & kLayer);
    float color[3];
    if (attributes.m_ColorIndex != KelGraphicAttributeSet::kUseRGB && m_State.m_ColorMap) {
        m_State.m_ColorMap->GetColor(attributes.m_ColorIndex, &color[0], &color[1], &color[2]);
    } else {
        for (size_t i = 0; i < 3; ++i) {
            color[i] = static_cast<float>(attributes.m_RGB[i]) * kScale;
        }
    }
    // Alpha comes from the attributes even when the colour comes from the map.
    SetColor(color[0], color[1], color[2], static_cast<float>(attributes.m_Alpha) * kScale);
}

KelVizVertexBuffer* KelDrawRender::SetCurrentVertexBuffer(KelVizVertexBuffer* buffer) {
    return std::exchange(m_State.m_VertexBuffer, buffer);
}

void KelDrawRender::DrawDynamicGP(KelDynamicGP* primitive, KelViewpoint* viewpoint,
                                  const KelViewportRectangle& viewport) {
    if (primitive) {
        primitive->Draw(*this, viewpoint, viewport);
    }
}

void KelDrawRender::SkipDraw(int reason, bool on) {
    // The reason is a bit number, so eSkipRepViewMode gives 0x2; ending one reason leaves the
    // others in force.
    const uint32_t bit = 1u << reason;
    m_SkipReasons = on ? m_SkipReasons | bit : m_SkipReasons & ~bit;
}
