#pragma once
#include <Arbor/vDrawInformation.h>

#include <cstdint>
#include <optional>

class KelColorMap;
class KelGraphicMaterial;
class KelRep;
class KelRurAnnotationValue;
class KelRurPLMRenderingStyleData;
class KelRurRenderingStyleSet;
class RurMaterialApplication;

// How a view shows its parts. Nothing is owned.
struct KelPartView {
    // Whether it shows a part at all. byAnnotations: what they say, if they do.
    bool Shows(uint32_t attributes, uint32_t renderFlags, std::optional<bool> byAnnotations) const;

    uint32_t m_ViewMode = 0;                      // KelViewMode
    uint32_t m_Background3DViewMode = 0;          // KelBackground3DViewMode
    uint32_t m_ShowSpace = 1;                     // as KelViewpoint::IsShowSpace
    const KelColorMap* m_ColorMap = nullptr;      // null: the default one
    KelRurRenderingStyleSet* m_Styles = nullptr;  // these three may be null
    // Of surfaces without a material: the first, or the second where their own view modes count.
    RurMaterialApplication* m_DefaultMaterial = nullptr;
    KelGraphicMaterial* m_Look = nullptr;
};

// What the host's features say of the look of a part, with what it has from those above it. Nothing is owned.
struct KelPartFeatures {
    vGfxAttrib m_Attributes{vGfxAttrib::kDefaultAttributes, 255};
    uint32_t m_Flags = 0;  // RurSGAttributesFeature::ERenderFlags
    uint32_t m_RepViewMode = 0;
    bool m_HasRepViewMode = false;  // else it counts where the view goes by element
    uint32_t m_RenderingStyle = 0;
    const KelRurAnnotationValue* m_Annotation = nullptr;  // may be null
    uint32_t m_AnnotationMaterialId = 0;
    uint32_t m_MaterialId = 0;
    uint32_t m_MaterialLayer = 0xFFFFFFFF;
    int m_MaterialInheritance = 0;  // RurSGMaterialFeature::EInheritMode
};

// What all draws of a part have in common where one view shows it. It and KelDrawnLook decide the look for
// the retained scene and for the host's own drawing alike.
struct KelDrawnPart {
    KelDrawnPart(KelRep& rep, const KelPartFeatures& features, const KelPartView& view);

    // Without any view mode a rep with markers or the like isn't seen at all.
    bool HasDraws(const vDrawInformation& drawInformation) const;

    KelRep* m_Rep;
    uint32_t m_Flags;  // RurSGAttributesFeature::ERenderFlags
    const KelColorMap& m_ColorMap;
    const KelRurPLMRenderingStyleData* m_Style = nullptr;  // may be null
    uint32_t m_ViewMode = 0;
    bool m_IsGhost = false;

    // The material that the part gives to its draws.
    uint32_t m_MaterialId = 0;
    uint32_t m_MaterialLayer = 0;
    int m_MaterialInheritance = 0;

    // The part's own attributes and colour, and whether its annotation decides them.
    vGfxAttrib m_NodeAttributes;
    bool m_IsColorAnnotated = false;
    bool m_IsAlphaAnnotated = false;
    bool m_IsUncut = false;  // by the sections that allow it

private:
    void _ChooseViewMode(const KelPartFeatures& features, const KelPartView& view);
    void _Annotate(const KelRurAnnotationValue& annotation);
};
