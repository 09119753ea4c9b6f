#pragma once
#include <Arbor/KelRep.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/vDrawInformation.h>
#include <Kiln/vNodeBase.h>

#include <atomic>
#include <cstdint>
#include <vector>

#include "scene/vDirectPropertyList.h"

class KelMaterialIBLParameters;
class RurMatrixPool;
class RurSGOccurrenceModifiedFlags;
class RurSGOccurrenceNode;
class RurSGOccurrenceObserver;
class vDirectCS;
class vDirectWorldRecords;
class vGeometry;
class vIDrawable;
class vMaterial;
class vNEAppearance;
class vNEViewpointRenderData;
struct RurSGAnnotationValueFeature;
struct RurSGAttributesFeature;
struct RurSGFilterFeature;
struct RurSGGeometryFeature;
struct RurSGLayerPriorityFeature;
struct RurSGMaterialFeature;
struct RurSGMatrixFeature;
struct RurSGRenderPropBitfield;
enum class KelDrawnKind : uint8_t;
struct vDirectBuildContext;
struct vDirectDraw;
struct vDirectMaterialKey;
struct vDirectNodeBuild;
struct vDirectWorldRecord;

// The retained copy of one observed occurrence, or of one instance of its rep: all that is needed to cull and
// draw it without asking the host. A plain record from the pool of its scene, which owns it; what only few
// nodes have lies in its property list. Written by the scene's refresh on the main thread, only read while
// the culling runs.
class alignas(16) vDirectNode final : public vNodeBase {
public:
    // Bits of m_Flags. The constructor clears those from eZModeZero to eHasRepViewMode.
    enum EFlag : uint32_t {
        eFixedSize = 1u << 1,         // the sphere's radius is a size on the screen, in millimetres
        eTransformPending = 1u << 2,  // the world matrix must be computed
        eContentDirty = 1u << 3,      // the geometry must be built
        eRebuildRequest = 1u << 4,    // the same, on demand of others
        eBuilt = 1u << 5,             // has a geometry of its own
        eGeometryFlag = 1u << 6,
        eRemoved = 1u << 7,  // its occurrence is gone; waits for the end of the refresh
        eMatrixChanged = 1u << 8,
        eReleasing = 1u << 9,       // ReleaseGeometry runs
        eBoundsPending = 1u << 12,  // the world sphere must be computed
        eDrawOrderChanged = 1u << 14,
        eZModeZero = 1u << 15,
        eHasZModeFilter = 1u << 16,
        eAnnotated = 1u << 17,      // annotations decide whether it is shown
        eHiddenInMode1 = 1u << 18,  // by annotations
        eHiddenInOtherModes = 1u << 19,
        eNotPickable = 1u << 20,  // belongs to the space that isn't shown
        eLargeDataBag = 1u << 21,
        eAlternateRep = 1u << 22,  // draws the alternate rep
        eHidden = 1u << 23,        // by its attributes
        eOccurrenceType3 = 1u << 24,
        eMirrored = 1u << 25,
        eHasMatrixFeature = 1u << 26,
        eHasRepViewMode = 1u << 27,
        eVisible = 1u << 28,  // what ComputeVisibility said last
    };
    // m_RenderFlags: the attributes' flags in bits 0 to 19, then two-bit values and single bits.
    enum ERenderFlag : uint32_t {
        eAttributeFlags = 0xFFFFF,
        eOtherSpace = 1u << 8,
        eMaterialInheritShift = 20,
        eAttributeWordShift = 22,
        eIsoPriorityShift = 24,
        eNoRenderProps = 1u << 26,
        eNoMaterial = 1u << 27,
    };

    static constexpr uint32_t kNoSceneIndex = 0xFFFFFFFF;
    static constexpr uint32_t kDefaultIsoPriority = 1;
    static constexpr uint32_t kNoMaterialLayer = 0xFFFFFFFF;

    // The counter numbers the scene's geometry and must outlive the node. A negative index: the rep has no
    // instances.
    explicit vDirectNode(std::atomic<uint32_t>* geometryIds = nullptr, int32_t instanceIndex = -1);
    // Leaves its culling system. The world record must have been given back.
    ~vDirectNode();

    // Life

    void Init(RurSGOccurrenceObserver& observer, RurSGOccurrenceNode* occurrence,
              const RurSGOccurrenceModifiedFlags& flags);
    // Takes over what has changed in the occurrence's features.
    void Update(RurSGOccurrenceObserver* observer, RurSGOccurrenceNode* occurrence,
                const RurSGOccurrenceModifiedFlags& flags);
    // Where the instance lies: 16 values. For every instance at its creation, because a hidden one is
    // registered much later. The first matrix stays; the identity is none.
    void SetInstanceMatrix(const double* matrix);
    // Registers the node with the renderer's empty geometry, once. matrix: as for SetInstanceMatrix, or null.
    // The given sphere counts when useSphere is set or the rep reports none.
    void AddToCullingSystem(vDirectCS& system, int32_t instanceIndex, const double* matrix,
                            const Kel3DBoundingSphere& sphere, bool useSphere);
    void _RegisterInCullingSystem(vDirectCS& system, const double* matrix, const Kel3DBoundingSphere& sphere);
    // Back to the empty geometry. Nothing for a node that wasn't built.
    void ReleaseGeometry();
    // No camera sees the node any more.
    void MarkRemoved();

    // Questions

    // As the appearance's members of these names.
    bool ComputeVisibility(uint32_t background3DViewMode, uint32_t showSpace) const;
    int32_t GetOSBB(ONK::vBoxVolume& box) const;
    // The sphere of the node's instance, or that of its rep, or the one around the box of large data; before
    // any matrix. False for a rep that can't be drawn.
    bool FindBoundingSphere(KelRep& rep, Kel3DBoundingSphere& sphere) const;
    KelRep* GetRep() const { return m_Rep.Get(); }
    KelRepWeakRef* GetRepWeakRef() const { return m_Rep.GetWeakRef(); }
    static constexpr uint64_t GetMemorySize();
    // Adds what the node draws, unless that is to be unloaded already.
    void CollectDrawInfo(std::vector<vDrawInformation*>& drawInfos) const;
    bool HasFlag(uint32_t flags) const { return (m_Flags & flags) != 0; }
    void SetFlag(uint32_t flags, bool on) { m_Flags = on ? m_Flags | flags : m_Flags & ~flags; }

    // A refresh

    // True, and the node is dirty, when it uses that material.
    bool DirtifyIfUsesMaterial(uint32_t materialId);
    // Has the culling test the node without planes of its own until the next build.
    void ForgetCulledPlanes();
    void ApplyDrawOrder();
    // World matrix and world sphere. Nodes of one place compute their matrix once per stamp.
    void RefreshTransform(const RurMatrixPool& pool, vDirectWorldRecords& records,
                          const vNEAppearance& appearance, uint16_t stamp);
    // Hands a changed matrix to the renderer.
    void UploadWorldMatrix();
    // Gives the node its geometry, or leaves it as it is when there is nothing to draw.
    void BuildGeometry(vDirectBuildContext& context, const vNEAppearance& appearance,
                       vNEViewpointRenderData& renderData);

    vDirectCS* m_CullingSystem = nullptr;  // written by the system, as m_CullingIndex
    std::atomic<uint32_t>* m_GeometryIds;
    vCycleBreakerWeakRefPointer m_Rep;
    RurSGOccurrenceNode* m_Occurrence = nullptr;              // the observer's; gone once the node is removed
    uint32_t m_AttributesA = vGfxAttrib::kDefaultAttributes;  // as vGfxAttrib::m_Attributes
    uint32_t m_AttributesB = 255;                             // as vGfxAttrib::m_Color
    RurMaterialBindings m_MaterialBindings;
    uint32_t m_TriangleCount = 0;  // these two are written by the culling system
    uint32_t m_PrimitiveCount = 0;
    uint32_t m_AnnotationMaterialId = 0;
    uint32_t m_MaterialId = 0;
    uint32_t m_MaterialLayer = kNoMaterialLayer;
    uint32_t m_RenderFlags = kDefaultIsoPriority << eIsoPriorityShift | eNoRenderProps | eNoMaterial;
    uint32_t m_RenderingStyle = 0;  // index into the appearance's styles
    uint32_t m_UniqueOccurrenceId = 0;
    uint32_t m_RepViewMode = 0;
    uint32_t m_SceneIndex = kNoSceneIndex;  // in the scene's array of nodes
    uint32_t m_DrawOrder = 0;
    int32_t m_InstanceIndex = -1;                 // -1: the rep has no instances
    double* m_InstanceMatrix = nullptr;           // of vDirectWorldRecords' pool, null for the identity
    uint64_t m_WorldKey = 0;                      // of the record
    vDirectWorldRecord* m_WorldRecord = nullptr;  // shared; the node holds a reference
    vDirectPropertyList m_Properties;

private:
    void _SetEmptyGeometry();

    // Steps of Update. A null feature changes nothing.

    // vDirectNode_Update.cpp
    void _UpdateMatrix(const RurSGMatrixFeature* feature);
    void _UpdateAnnotationValue(const RurSGAnnotationValueFeature* feature);
    void _UpdateLayerPriority(const RurSGLayerPriorityFeature* feature);
    void _UpdateAttributes(const RurSGAttributesFeature* feature);
    void _UpdateAnnotationFlags(const RurSGOccurrenceNode* occurrence);
    void _UpdateGeometryIds(const RurSGGeometryFeature* feature);
    // False, and nothing written, for a rep that can't be drawn.
    bool _ComputeBoundingSphere(KelRep& rep, float sphere[4], bool& isFixedSize) const;
    // vDirectNode_Material.cpp
    void _UpdateMaterial(const RurSGMaterialFeature* feature, const RurSGOccurrenceNode& occurrence);
    void _UpdateRenderProps(const RurSGRenderPropBitfield* feature);
    void _UpdateIBL(const KelMaterialIBLParameters& parameters);
    // vDirectNode_Clipping.cpp
    void _UpdateClipping(const RurSGFilterFeature* feature, const RurSGOccurrenceObserver& observer);
    vDirectClipPlanes _GetClipPlanes() const;

    // vDirectNode_Transform.cpp
    void _RefreshWorldMatrix(const RurMatrixPool& pool, vDirectWorldRecords& records,
                             const vNEAppearance& appearance, uint16_t stamp);
    // Without the instance matrix. isPair: the occurrence is linked to another one.
    static ONK::vTMatrix44<double> _ComputeWorldMatrix(const vDirectMatrixIds& ids, bool isPair,
                                                       const ONK::vTVec3<double>& worldScale,
                                                       const RurMatrixPool& pool);
    void _RefreshBounds(const double* matrix);
    // Whether the levels of detail suit the size that the matrix gives the node.
    bool _HasDetailScale(const double* matrix) const;
    // Exchanges the node's record for that of the key.
    void _AcquireWorldRecord(vDirectWorldRecords& records, uint64_t key);
    void _ReleaseWorldRecord(vDirectWorldRecords& records);

    // Steps of BuildGeometry

    // vDirectNode_Geometry.cpp
    void _SortDraws(vDirectNodeBuild& build);
    void _AddDraw(vDirectNodeBuild& build, const vDrawDescription& description, uint32_t levels,
                  float lodKey);
    // Tells the culling system, too. sphere: centre and radius
    void _UpdateBounds(KelRep& rep, float sphere[4]);
    void _CreateGeometry(vDirectNodeBuild& build, vIDrawable& drawable, const float sphere[4]);

    // vDirectNode_Draws.cpp: with which states one draw is drawn
    // Turns the look into states and what the material needs.
    void _SetLook(vDirectNodeBuild& build, vDirectDraw& draw) const;
    // What the material, which may be null, asks of the states.
    static void _ApplyEffectStates(vDirectDraw& draw, const vMaterial* material);
    // Also by what the material turned out to be.
    static KelDrawnKind _ChooseFilterGroup(const vDirectDraw& draw);
    static void _SetLineType(const vDirectNodeBuild& build, vDirectDraw& draw, uint32_t lineType);
    static void _SetLineWidth(const vDirectNodeBuild& build, vDirectDraw& draw, uint32_t thickness);
    static float _GetLineWidth(const vDirectNodeBuild& build, uint32_t thickness, bool& isSmooth);

    // vDirectNode_Keys.cpp: what one draw needs of its material
    void _FillMaterialKey(vDirectNodeBuild& build, vDirectDraw& draw);
    void _SetLightProbes(const vDirectNodeBuild& build, vDirectMaterialKey& key) const;
    void _SetClipping(vDirectNodeBuild& build, vDirectDraw& draw);
    static uint16_t _GetCappingIndex(const vNEAppearance& appearance, const int32_t* planeIds,
                                     vDirectBuildContext& context, uint32_t color);

    // vDirectNode_Primitives.cpp
    void _BuildPrimitives(vDirectNodeBuild& build, vGeometry& geometry);
};
static_assert(sizeof(vDirectNode) == 224, "Scenes have millions of nodes");

constexpr uint64_t vDirectNode::GetMemorySize() {
    return sizeof(vDirectNode);
}
