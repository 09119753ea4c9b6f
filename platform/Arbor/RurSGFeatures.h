#pragma once
#include <Abacus/KelMatrices.h>
#include <Arbor/CustomPassDesc.h>
#include <Arbor/IRurTexture.h>
#include <Arbor/KelRurAnnotation.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/vDrawInformation.h>

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

class KelMaterialIBLParameters;
class RurSGOccurrenceNode;

// What the host says about a rep besides its geometry. The host edits features through the rep's
// RurSGOccurrenceHook, which keeps them; what their pointers name belongs to the host. An edit is seen
// at that rep and below it alone: others that share the feature, or name it in their own, need one, too.
struct RurSGFeature {
    static constexpr uint32_t s_TypeCount = 10;
};

// Places the rep, and all below it, in the space of what holds it.
struct RurSGMatrixFeature final : RurSGFeature {
    static constexpr uint32_t s_Type = 0;
    // Linked: stands behind the matrix of m_Linked, whatever holds the rep.
    enum State : uint8_t { eLinked = 1 << 5 };

    bool IsLinked() const { return (m_State & eLinked) != 0; }
    Kel4x4Matrix GetMatrix() const;

    uint8_t m_State = 0;
    uint32_t m_MatrixId = 0;  // in RurMatrixPool
    // To be taken away before the rep that has it ends.
    const RurSGMatrixFeature* m_Linked = nullptr;
};

// Needs a look with vGfxAttrib::eSurface or eOpenSurface.
struct RurSGMaterialFeature final : RurSGFeature {
    static constexpr uint32_t s_Type = 1;

    enum EInheritMode {
        eNotInherited = 0,  // the geometry's own material alone counts; a mesh rep has none
        eInherited = 1,     // this one counts, unless the geometry has one of a lower layer; 2 and 3 as well
    };

    int GetInheritMode() const { return m_InheritMode; }

    uint8_t m_State = 0;  // bit 7 is read
    RurMaterialBindings m_Bindings;
    uint32_t m_MaterialId = 0;  // of RurSGMaterialUpdateSubscriber
    uint32_t m_Layer = 0;
    // Translation in x and y, angle in radians, scale.
    std::optional<std::array<float, 4>> m_TextureTransform;
    const RurSGMaterialFeature* m_Next = nullptr;  // the nearest comes first
    uint64_t m_MappingValue = 0;                   // address of a KelDecalItem, or 0
    uint32_t m_Value = 0;
    int m_InheritMode = eNotInherited;
};

// The look of a rep. The nearest one on the way up counts, and with it what those above hide or select.
struct RurSGAttributesFeature final : RurSGFeature {
    static constexpr uint32_t s_Type = 2;
    enum State : uint32_t { eHidden = 1 << 13 };
    enum ViewMode : uint32_t { eViewModeActive = 1 << 15 };
    // What counts of these attributes in place of the geometry's own.
    enum ERenderFlags : uint32_t {
        eShowFirstState = 1 << 0,  // as vGfxAttrib::eFirstState
        eColor = 1 << 2,
        eThickness = 1 << 4,
        eLineType = 1 << 6,
        eOtherSpace = 1 << 8,           // shown with the space that isn't the main one
        eColorAndBlackEdges = 1 << 10,  // black on shaded surfaces only; hidden lines have the colour
        eAlpha = 1 << 12,
    };

    uint32_t GetFlagsForRender() const { return m_FlagsForRender; }
    int GetZModeFilterValue() const { return m_ZModeFilterValue; }
    uint64_t GetRepViewMode() const { return m_RepViewMode; }
    // What holds for all reps below one, whatever looks they have of their own.
    void InheritStates(const RurSGAttributesFeature& above);

    uint32_t m_State = 0;
    uint16_t m_FourthWord = 0;  // bits 0 and 1 are read
    // As m_Attributes and m_Color of vGfxAttrib. A mesh needs eSurface in the first: else it is neither lit
    // nor cut. One of m_Lines alone needs eLine, or glass before it doesn't tint it.
    uint32_t m_AttributesA = vGfxAttrib::kDefaultAttributes;
    uint32_t m_AttributesB = 255;
    uint32_t m_ViewModeWord = 0;
    uint32_t m_FlagsForRender = 0;  // ERenderFlags, in the low 20 bits
    int m_ZModeFilterValue = -1;    // none
    uint64_t m_RepViewMode = 0;
};

struct RurSGAnnotationFilterFeature final : RurSGFeature {
    static constexpr uint32_t s_Type = 3;

    std::vector<const KelRurAnnotation*> m_Annotations;
};

struct RurSGGeometryFeature final : RurSGFeature {
    static constexpr uint32_t s_Type = 4;
    enum State : uint32_t { eGeometryFlag = 1 << 5 };

    uint32_t m_State = 0;
    std::vector<uint32_t> m_Ids;  // materials of the geometry
};

struct RurSGAnnotationValueFeature final : RurSGFeature {
    static constexpr uint32_t s_Type = 5;

    uint32_t GetAVMatId() const { return m_MaterialId; }

    KelRurAnnotationValue m_Value;
    std::vector<const KelRurAnnotation*> m_Annotations;  // entries may be null
    uint32_t m_MaterialId = 0;
};

struct RurSGRenderPropBitfield final : RurSGFeature {
    static constexpr uint32_t s_Type = 6;
    struct Texture {
        uint32_t m_Kind = 0;  // 2: light map
        IRurTexturePtr m_Texture;
    };

    bool isDefault() const { return m_IsDefault; }

    // Bits 5 to 8: the part casts shadows, receives them, is reflected, reflects others; 9 to 12. One that is
    // set for something else has to say all of this, too.
    uint32_t m_State = 0;
    int32_t m_Override = -1;
    KelMaterialIBLParameters* m_IBLParameters = nullptr;
    std::vector<Texture> m_Textures;
    std::vector<CustomPassFilter> m_CustomPassFilters;
    bool m_IsDefault = false;
};

struct RurSGTextureMatrixFeature final : RurSGFeature {
    static constexpr uint32_t s_Type = 7;

    std::optional<Kel4x4Matrix> m_Matrix;
};

// What clips the occurrence: collections of the clipping shapes in RurSGSceneFeatures. A volume is a
// collection by itself.
struct RurSGFilterFeature final : RurSGFeature {
    static constexpr uint32_t s_Type = 8;
    struct Collection {
        enum EFlag : uint32_t {
            eClipsAll = 1u << 2,     // free lines and markers, too
            eSparesUncut = 1u << 4,  // parts whose annotations say that they stay uncut do
        };

        uint32_t m_Id = 0;
        uint32_t m_Flags = 0;  // EFlag; the others aren't read
    };

    Collection m_Planes;
    Collection m_Spheres;
    Collection m_Volumes;
    Collection m_Curves;
    uint8_t m_Any = 0;  // not 0: what the planes cut open is capped
    const RurSGFilterFeature* m_Next = nullptr;
};

struct RurSGLayerPriorityFeature final : RurSGFeature {
    static constexpr uint32_t s_Type = 9;
    enum State : uint32_t { eHasIsoPriority = 1 << 5, eFlag = 1 << 6 };  // priority: bits 9 to 24

    int GetIsoPriority() const { return m_IsoPriority & 3; }

    uint32_t m_State = 0;
    int m_IsoPriority = 0;
};

// What an observer knows about the features of one type in its whole scene.
class RurSGFeatureHandler {
public:
    virtual ~RurSGFeatureHandler() = default;
};

// Of type 0.
class RurSGFeaturesContainer final : public RurSGFeatureHandler {
public:
    // The feature of the occurrence, or of the nearest one above it that has one; null without any.
    const RurSGFeature* GetFeatureRecurseParents(uint32_t type, const RurSGOccurrenceNode* occurrence) const;
};

// Of type 8. Answers what is observed or was set.
class RurSGFilterHandler final : public RurSGFeatureHandler {
public:
    void GetFilterFlags(uint8_t& filtered, uint8_t& filterFlag) const {
        filtered = m_Filtered | m_Observed.m_Filtered;
        filterFlag = m_FilterFlag | m_Observed.m_Capped;
    }

    uint8_t m_Filtered = 0;
    uint8_t m_FilterFlag = 0;
    // The observer's
    struct {
        uint8_t m_Filtered = 0;
        uint8_t m_Capped = 0;
    } m_Observed;
};

// Of type 6. Answers what is observed or was set.
class RurSGRenderPropHandler final : public RurSGFeatureHandler {
public:
    // Of the passes for section profiles, clipping volumes and clipping curves.
    void GetFlags(uint8_t& first, uint8_t& second, uint8_t& third) const {
        first = m_Flags[0] | m_Observed.m_Flags[0];
        second = m_Flags[1] | m_Observed.m_Flags[1];
        third = m_Flags[2] | m_Observed.m_Flags[2];
    }
    bool AreThereDecals() const { return m_AreThereDecals || m_Observed.m_HasDecals; }
    bool IsRequiringZMap() const { return m_IsRequiringZMap; }

    std::array<uint8_t, 3> m_Flags = {};
    bool m_AreThereDecals = false;
    bool m_IsRequiringZMap = false;
    // The observer's
    struct {
        std::array<uint8_t, 3> m_Flags = {};
        bool m_HasDecals = false;
    } m_Observed;
};
