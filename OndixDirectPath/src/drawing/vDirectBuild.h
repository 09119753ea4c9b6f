#pragma once
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vRenderStates.h>
#include <Arbor/KelDrawnLook.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>
#include <map>
#include <memory_resource>
#include <set>
#include <utility>
#include <vector>

#include "drawing/vDirectMaterialKey.h"
#include "drawing/vDirectPageArena.h"
#include "drawing/vNEOptionKey.h"

class RurSGMaterialUpdateSubscriber;
class vDirectMaterialCache;
class vDirectMaterialUsers;
class vMaterial;
class vMeshCache;
class vNEAppearance;
class vNEViewpointRenderData;

// The records with which nodes are built: by one vDirectNode::BuildGeometry after the other, on the main
// thread.

// Most of the flags that the host's geometry brings have no names.
constexpr bool HasBit(uint32_t word, uint32_t bit) {
    return (word >> bit & 1) != 0;
}

// What all nodes that one refresh builds have in common.
struct vDirectBuildContext {
    vMeshCache* m_MeshCache = nullptr;
    vDirectMaterialCache* m_Materials = nullptr;
    RurSGMaterialUpdateSubscriber* m_MaterialSubscriber = nullptr;
    vDirectMaterialUsers* m_MaterialUsers = nullptr;
    vDirectPageArena m_Arena{8192};
    std::map<vNEOptionKey, uint16_t> m_CappingIndices;  // from 1, by colour and clipping planes
    vRstAction m_BarrierAction = 0;                     // before draws that are capped
};

// Ranks draws of equal depth. Kept from draw to draw of a node.
struct vDirectPriority {
    uint16_t m_Priority = 0;
    uint8_t m_Layer = 255;
};

// One draw while its look is turned into a material and states. Its kind is the filter group, unless the
// material asks for another one; the key's kind differs for points.
struct vDirectDraw : KelDrawnLook {
    vDirectDraw(const KelDrawnPart& part, const vDrawInformation& drawInformation,
                const vDrawDescription& description)
        : KelDrawnLook(part, drawInformation, description), m_Description(description) {}

    void SetFillMode(uint32_t mode) {
        m_Rasterizer.m_FillMode = mode;
        m_Rasterizer.m_Mask |= vRasterizerState::Override::eFill;
    }
    void SetCullMode(uint32_t mode) {
        m_Rasterizer.m_CullMode = mode;
        m_Rasterizer.m_Mask |= vRasterizerState::Override::eCull;
    }

    const vDrawDescription& m_Description;
    vDirectMaterialKey m_Key;
    uint32_t m_MaterialFlags = 0;  // vDirectMaterialFlags
    vRasterizerState::Override m_Rasterizer;
    vDepthStencilState::Override m_DepthStencil;
    vBlendState::Override m_Blend;

    uint32_t m_InstanceCount = 0;
    uint32_t m_DrawValue = 0;
    uint32_t m_DrawValueBuffer = 0;  // storage id
};

// A draw that has found its place.
struct vDirectDrawRecord {
    uint32_t m_Group = 0;  // vDirectMaterialGroup::m_Index
    uint32_t m_InstanceCount = 0;
    uint32_t m_DrawValue = 0;
    uint32_t m_DrawValueBuffer = 0;
    vDrawDescription m_Description;
};

// The draws of one level of detail with the same material and states.
struct vDirectMaterialGroup {
    vMaterial* m_Material = nullptr;
    uint32_t m_StatesOverride = 0;
    uint32_t m_Index = 0;  // in the order in which the groups of the level were made
    uint32_t m_DrawCount = 0;
    vDirectPriority m_Priority;
    uint32_t m_MaterialFlags = 0;
};

struct vDirectLODEntry {
    using allocator_type = std::pmr::polymorphic_allocator<>;

    explicit vDirectLODEntry(allocator_type allocator) : m_Draws(allocator), m_Groups(allocator) {}

    std::pmr::vector<vDirectDrawRecord> m_Draws;
    std::pmr::map<std::pair<uint32_t, uint32_t>, vDirectMaterialGroup> m_Groups;  // material index, states
};

// The draws that go to the same passes and change their level of detail together, from the finest level on.
struct vDirectFilterGroup {
    using allocator_type = std::pmr::polymorphic_allocator<>;

    explicit vDirectFilterGroup(allocator_type allocator) : lods(allocator) {}

    std::pmr::map<float, vDirectLODEntry> lods;
};

// The state of one BuildGeometry.
struct vDirectNodeBuild : KelDrawnPart {
    vDirectNodeBuild(const KelDrawnPart& part, vDirectBuildContext& context, const vNEAppearance& appearance,
                     vNEViewpointRenderData& renderData)
        : KelDrawnPart(part), m_Context(context), m_Appearance(appearance), m_RenderData(renderData) {}

    vDirectBuildContext& m_Context;
    const vNEAppearance& m_Appearance;
    vNEViewpointRenderData& m_RenderData;

    const vDrawInformation* m_DrawInformation = nullptr;
    vDirectPriority m_Priority;
    uint32_t m_DecalValue = 0;
    std::array<float, 4> m_CappingColor = {};  // these two as of the first capped draw
    uint32_t m_CappingValue = 0;
    std::vector<uint32_t> m_CullingPlanes;  // the node's planes that cut all its draws up to now

    uint64_t m_FilterMask = 0;
    uint64_t m_GPGPUFilterMask = 0;
    bool m_HasCustomPasses = false;

    // By kind and by the index of the levels.
    std::pmr::map<std::pair<vDirectDrawKind, uint32_t>, vDirectFilterGroup> m_FilterGroups{
        &m_Context.m_Arena};
    // The levels that have draws of any kind, for each draw list with values of its own. The other lists
    // share the first ones.
    std::pmr::vector<std::pmr::set<float>> m_Levels{1, &m_Context.m_Arena};
    std::map<const vMaterial*, uint32_t> m_MaterialIndices;  // in the order of their first use
};
