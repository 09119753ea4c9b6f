#pragma once
#include <Arbor/KelDrawnPart.h>
#include <Arbor/vDrawInformation.h>

#include <cstdint>

class KelGraphicMaterial;
class RurMaterialApplication;

// What a draw is. Its number is that of its filter group in the retained scene, too.
enum class KelDrawnKind : uint8_t {
    Face = 0,
    SparseTextured = 1,
    Skin = 2,  // a surface that is open
    HRD = 3,   // a surface that only hides the lines behind it
    AlphaTested = 4,
    Edge = 5,
    Grid = 6,
    Point = 7,
    Wire = 8,
    Other = 9,
    TransparentFace = 10,
    TransparentEdge = 11,
};
constexpr uint32_t kDrawnKindCount = 12;

// For sets of kinds.
constexpr uint16_t GetKindBit(KelDrawnKind kind) {
    return static_cast<uint16_t>(1u << static_cast<uint32_t>(kind));
}

constexpr bool IsSurface(KelDrawnKind kind) {
    using enum KelDrawnKind;
    return kind == Face || kind == Skin || kind == AlphaTested || kind == TransparentFace;
}
constexpr bool IsLine(KelDrawnKind kind) {
    using enum KelDrawnKind;
    return kind == Edge || kind == Grid || kind == Wire;
}

// The kind that a draw ends up with, as its material wants to be drawn.
constexpr KelDrawnKind KelChooseGroup(KelDrawnKind kind, bool isAlphaTested, bool isTransparent) {
    using enum KelDrawnKind;
    if (isTransparent && IsSurface(kind)) {
        return TransparentFace;
    }
    if (isAlphaTested && (IsSurface(kind) || kind == Grid)) {
        return AlphaTested;
    }
    return isTransparent && (kind == Edge || kind == Grid) ? TransparentEdge : kind;
}

// Of surfaces in a view with eKelViewTranslucent, unless they are black.
constexpr float kKelTranslucentAlpha = 0.4f;

// The host's material that a draw is shown with. Nothing is owned.
struct KelShownMaterial {
    // application: that of the draw, may be null. viewMode: the part's
    KelShownMaterial(const KelPartView& view, KelDrawnKind kind, RurMaterialApplication* application,
                     const KelRurPLMRenderingStyleData* style, uint32_t viewMode, bool isLit);

    // shown: by the draw. hasAlpha: its colour
    bool IsTransparent(const vGfxAttrib& shown, bool hasAlpha) const;
    // Below 1 in a view mode that makes all surfaces transparent. Glass stays as it is.
    float GetOpacity(const vGfxAttrib& shown) const;

    KelGraphicMaterial* m_Graphic = nullptr;          // null: none, the draw has a colour only
    RurMaterialApplication* m_Application = nullptr;  // null: the graphic material isn't of one
    bool m_IsLook = false;                            // the view's own look
    uint32_t m_TransparentMode = 0;  // eKelViewTransparent and eKelViewTranslucent, for surfaces

private:
    bool _TakesColor() const;  // that of the part
};

// How one draw of a part looks: by what the geometry says, the part and the view mode. Nothing is owned.
struct KelDrawnLook {
    enum class Fill : uint8_t { OfPass, Borders, Solid };

    // A draw of the type eNothing has none.
    KelDrawnLook(const KelDrawnPart& part, const vDrawInformation& drawInformation,
                 const vDrawDescription& draw);

    // vGfxAttrib::eSurface, eOpenSurface, eLine or 0
    uint32_t GetElement() const { return m_Attributes.m_Attributes & vGfxAttrib::eElement; }
    // The surface of a solid, which has an inside when it is cut.
    bool IsSolid() const {
        return (m_Kind == KelDrawnKind::Face || m_Kind == KelDrawnKind::HRD) &&
               GetElement() == vGfxAttrib::eSurface;
    }

    vGfxAttrib m_Attributes{vGfxAttrib::kDefaultAttributes, 255};  // of the draw itself
    const vGfxAttribMat* m_MaterialAttribute = nullptr;            // these three are there or not
    const vGfxAttribPoint* m_PointAttribute = nullptr;             // also when it is an instance attribute
    const vGfxAttribSGInstance* m_InstanceAttribute = nullptr;

    KelDrawnKind m_Kind = KelDrawnKind::Face;  // unless the material asks for another one
    Fill m_Fill = Fill::OfPass;
    bool m_IsDashed = false;  // as a thin line, whatever m_Shown says
    bool m_HasState = false;  // selected or the like, or a ghost: no material is seen then
    // The colour, and for lines their thickness.
    vGfxAttrib m_Shown{vGfxAttrib::kDefaultAttributes, 255};
    uint32_t m_LineType = 1;
    RurMaterialApplication* m_MaterialApplication = nullptr;

private:
    void _ReadAttributes(const KelDrawnPart& part, const vDrawInformation& drawInformation,
                         uint32_t reference);
    void _ChooseKind(const KelDrawnPart& part, const vDrawDescription& draw);
    void _ChooseFaceKind(const KelDrawnPart& part, uint8_t drawFlags);
    void _ChooseColor(const KelDrawnPart& part);
    void _ChooseLineStyle(const KelDrawnPart& part);
    void _AdjustAlpha(const KelDrawnPart& part);
};
