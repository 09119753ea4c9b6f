#pragma once
#include <Arbor/KelGraphicAttributeSet.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelRenderEnums.h>
#include <Arbor/vDrawInformation.h>

#include <cstdint>

class KelCulledPlace;
class KelRep;
class RurMaterialApplication;
struct RurSGMaterialFeature;

// How one draw of a rep looks where the host draws it itself: by what the geometry says, the place in the
// scene and the view mode. The retained scene decides the same for its own draws. Nothing is owned.
struct KelDrawnLook {
    enum Kind : uint8_t {
        eSolid,
        eOpenSurface,
        eEdge,
        eWire,
        ePoint,
        eOther,
    };

    // What is the same for all draws of a rep.
    struct Part {
        Part(const KelRep& rep, const KelCulledPlace& place, uint32_t viewMode);

        const KelRep& m_Rep;
        vGfxAttrib m_Attributes;
        uint32_t m_Flags;  // RurSGAttributesFeature::ERenderFlags
        bool m_IsHidden;
        // The nearest one with a material; null without any, and when the view mode shows none.
        const RurSGMaterialFeature* m_Material = nullptr;
        uint32_t m_ViewMode;
    };

    KelDrawnLook(const Part& part, const vDrawInformation& drawInfo, const vDrawDescription& draw);

    bool IsSurface() const { return m_Kind == eSolid || m_Kind == eOpenSurface; }

    Kind m_Kind = eOther;
    KelDLElementType m_ElementType = eDLVolume;
    KelGraphicAttributeSet m_Color;
    int m_Thickness = 0;  // of lines, as their type
    int m_LineType = 0;
    uint32_t m_MarkerType = eKelSymbolDefault;  // of points, as their size
    float m_PointSize = 0;
    RurMaterialApplication* m_Material = nullptr;

private:
    // state: index of the colour for it, or 0
    void _ChooseColor(const Part& part, const vGfxAttrib& own, int state);
    void _ChooseLineStyle(const Part& part, const vGfxAttrib& own, bool isDashed);
    void _ChooseElementType(const Part& part);
};
