#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/vIVertexAssembly.h>
#include <OndixMath/vVolumes.h>

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <vector>

class RurMaterialApplication;
class RurRawBuffer;

// The colours and styles that a draw description refers to.

// Graphic attribute set (GAS), and what all others begin with.
struct vGfxAttrib {
    // Of m_Attributes. Bits 8 to 11 hold the layer, 12 to 17 the thickness of lines and 18 to 23 their type;
    // the highest eight are a colour of the support's KelColorMap.
    enum EAttributes : uint32_t {
        eFirstState = 1u << 1,   // in the colour map's colour for it, as a selection may be
        eSecondState = 1u << 2,  // the same, and counts more
        // What surfaces are. One with neither bit is drawn after the scene, by layer.
        eOpenSurface = 2u << 4,  // seen from both sides
        // The ordinary one, of a solid: its back faces aren't seen. A solid is one rep, or its sections are
        // capped wrongly. Its faces differ by colours at their vertices, a texture, or draws with attributes.
        eSurface = 3u << 4,
        eAlphaCounts = 1u << 7,   // the alpha of m_Color, which is 255 otherwise
        eOwnColor = 0xFFu << 24,  // m_Color in place of the colour map
    };

    uint32_t m_Attributes = 0;  // EAttributes
    uint32_t m_Color = 0;       // red in the highest byte, alpha in the lowest

    bool operator==(const vGfxAttrib&) const = default;

    // What m_Attributes holds besides.
    enum EFields : uint32_t {
        eNotPickable = 1u << 0,
        eHidden = 1u << 3,           // seen in the space of hidden elements only
        eSameInAllSpaces = 1u << 6,  // seen in both spaces, or with eHidden in none
        eElement = 3u << 4,          // eSurface, eOpenSurface, eLine or 0
        eLine = 1u << 4,
        eLayer = 15u << 8,
        eThickness = 63u << 12,
        eLineType = 63u << 18,
    };
    // Colour 253 of the map, the middle layer, solid lines.
    static constexpr uint32_t kDefaultAttributes = 253u << 24 | 1u << 18 | 4u << 8;

    static constexpr uint32_t GetLayer(uint32_t attributes) { return (attributes & eLayer) >> 8; }
    static constexpr uint32_t GetThickness(uint32_t attributes) { return (attributes & eThickness) >> 12; }
    static constexpr uint32_t GetLineType(uint32_t attributes) { return (attributes & eLineType) >> 18; }
    static constexpr bool HasOwnColor(uint32_t attributes) { return (attributes & eOwnColor) == eOwnColor; }
};

// Markers whose attributes name no element (eElement) are free points: the support's section spares them.
struct vGfxAttribPoint : vGfxAttrib {
    uint32_t m_MarkerType = 0;
    float m_PointSize = 0.0f;
};

struct vGfxAttribMat : vGfxAttrib {
    RurMaterialApplication* GetMaterialApplication() const { return m_Material; }
    uint32_t GetLayer() const { return m_Layer; }
    int GetInheritance() const { return m_Inheritance; }

    RurMaterialApplication* m_Material = nullptr;  // not owned
    uint32_t m_Layer = 0;
    int m_Inheritance = 0;
};

// Many copies of a draw, or a draw with bones. The buffers aren't owned and may be null.
struct vGfxAttribSGInstance : vGfxAttribPoint {
    uint32_t m_InstanceCount = 0;
    RurRawBuffer* m_InstanceBuffer = nullptr;
    uint32_t m_DrawValue = 0;
    RurRawBuffer* m_DrawValueBuffer = nullptr;
    RurRawBuffer* m_BoneTransformationBuffer = nullptr;
    RurRawBuffer* m_BonePositionBuffer = nullptr;
    uint32_t m_BoneCount = 0;
    uint32_t m_InstanceCountOverride = 0;  // counts when above 1
};

// One draw: a range of indices, or of vertices when the assembly has no index stream.
struct vDrawDescription {
    enum Topology : uint16_t {
        ePoints = 0,
        eLineList = 1,
        eLineStrip = 2,
        eTriangleList = 3,
        eTriangleStrip = 4,
        eTriangleFan = 5,
        eLineLoop = 6,
    };
    // What a draw shows. The host has others, whose meaning isn't known: 2 to 4, 6, 7, 9, 11, 12 and 14.
    enum DrawType : uint8_t {
        eFaces = 1,
        eEdges = 5,
        eGrid = 8,
        eMarkers = 10,
        eNothing = 13,
        eLines = 15,
    };
    // Bits of m_DrawFlags; the others change nothing.
    enum DrawFlag : uint8_t {
        eDashed = 1u << 0,       // lines
        eOpenSurface = 1u << 2,  // faces of a surface, not of a solid
        eBorders = 1u << 3,      // faces show only the borders of their triangles
        eUnlit = 1u << 4,
        eFilled = 1u << 5,  // also in wireframes
    };
    enum AttributeKind : uint32_t { eNode = 0, eGAS = 1, eMaterial = 2, ePoint = 3, eSGInstance = 4 };

    static constexpr uint32_t MakeAttribute(AttributeKind kind, uint32_t index) { return kind | index << 3; }

    uint32_t m_First = 0;
    uint32_t m_Count = 0;
    uint32_t m_VertexAssembly = 0;
    uint16_t m_Topology = eTriangleList;
    uint16_t m_Reserved = 0;
    uint32_t m_Attribute = 0;  // MakeAttribute
    uint8_t m_DrawType = eFaces;
    uint8_t m_DrawFlags = 0;  // DrawFlag
    uint16_t m_Reserved2 = 0;
};
static_assert(sizeof(vDrawDescription) == 24);

// The draws of a piece of geometry in each level of detail. Lies packed in memory that vDrawInformation
// wrote: the number of levels, for each level the offset of its draw list and its value, then the draw lists,
// each a count and its descriptions. Without levels one draw list follows the number at once.
class vDrawLODList {
public:
    vDrawLODList(const vDrawLODList&) = delete;
    vDrawLODList& operator=(const vDrawLODList&) = delete;

    uint32_t GetLODCount() const { return m_LODCount; }
    // 0 for a level that doesn't exist.
    float GetLODValue(uint32_t level) const;
    // Level 0 of a list without levels is its only draw list.
    std::span<const vDrawDescription> GetDraws(uint32_t level) const;

private:
    uint32_t m_LODCount;
};

// What there is to draw of a rep, or of one instance of it. Filled by the host before the engine sees it; the
// rep points at it without owning it. A window may read it a frame after the host has released the rep: as a
// member of the rep's class it lives long enough.
class vDrawInformation {
public:
    // All draw lists, in the order in which they were added.
    class DrawDesc {
    public:
        // Moves the cursor, which starts at 0, over the lists that the view mode shows; null at the end.
        static const vDrawLODList* NextDraw(const DrawDesc& descriptions, uint32_t& cursor,
                                            uint32_t viewMode);
        // Number of draw descriptions.
        uint32_t GetCount() const { return m_Count; }

    private:
        friend class vDrawInformation;
        std::vector<std::unique_ptr<uint32_t[]>> m_Lists;
        std::vector<bool> m_AreEdges;  // for each list
        uint32_t m_Count = 0;
    };

    struct Level {
        // How far it is from the true shape, in units of the model. KelSupportSettings::m_SagPrecision says
        // how far it may be on the support, in millimetres.
        float m_Value;
        std::vector<vDrawDescription> m_Draws;
    };

    vDrawInformation() = default;
    vDrawInformation(const vDrawInformation&) = delete;
    vDrawInformation& operator=(const vDrawInformation&) = delete;

    // Takes a reference and gives the index for draw descriptions.
    uint32_t AddVertexAssembly(vIVertexAssembly* assembly);
    uint32_t GetNumVertexAssembly() const { return static_cast<uint32_t>(m_Assemblies.size()); }
    vIVertexAssembly* GetVertexAssembly(uint32_t index) const;

    // Edges aren't drawn in a view mode with shading alone.
    void AddDraws(std::span<const vDrawDescription> draws, bool areEdges = false);
    void AddLODs(std::span<const Level> levels, bool areEdges = false);
    const DrawDesc& GetDrawDescPool() const { return m_Draws; }

    // Each gives the attribute reference for draw descriptions.
    uint32_t AddGAS(const vGfxAttrib& attribute);
    uint32_t AddMatAttrib(const vGfxAttribMat& attribute);
    uint32_t AddPointAttrib(const vGfxAttribPoint& attribute);
    uint32_t AddSGInstanceAttrib(const vGfxAttribSGInstance& attribute);
    // Null for an unknown index. The addresses stay good as long as the draw information lives.
    const vGfxAttrib* GetGAS(uint32_t index) const;
    const vGfxAttribMat* GetMatAttrib(uint32_t index) const;
    const vGfxAttribPoint* GetPointAttrib(uint32_t index) const;
    const vGfxAttribSGInstance* GetSGInstanceAttrib(uint32_t index) const;

    int GetLODMode() const { return m_LODMode; }
    const ONK::vBoxVolume* GetBox() const { return m_Box ? &*m_Box : nullptr; }
    bool IsSetToUnload() const { return m_SetToUnload; }
    void UnloadVertexAssembliesFromGPU();

    // Set by the host.
    int m_LODMode = 0;
    uint32_t m_LODField = 0;  // 1: all levels count as value 0
    std::optional<ONK::vBoxVolume> m_Box;
    bool m_SetToUnload = false;

private:
    std::vector<KelReference<vIVertexAssembly>> m_Assemblies;
    DrawDesc m_Draws;
    std::deque<vGfxAttrib> m_GAS;
    std::deque<vGfxAttribMat> m_Materials;
    std::deque<vGfxAttribPoint> m_Points;
    std::deque<vGfxAttribSGInstance> m_SGInstances;
};
