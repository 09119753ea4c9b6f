/*
 * Turns a node's geometry into draw records and chains of levels of detail, and changes those
 * records later without a rebuild. _BuildNodeRecords drops the node's old records, then has a
 * ChainBuilder gather the levels of one primitive at a time and hand each chain to m_impl under a
 * filter mask. The setters and PurgeDrawInfos work on the finished records. Per-node values lie in
 * two kinds of arrays: the columns go by m_CullingIndex, the places and push constants by m_Id.
 */
#include <Bedrock/KelFatalError.h>
#include <Kiln/vGeometry.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vNEComputeTask.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <array>
#include <limits>
#include <span>
#include <utility>

#include "culling/vDirectCS.h"
#include "culling/vDirectCSImpl.h"
#include "scene/vDirectNode.h"

namespace {

// Threshold of a level that no coarser one replaces.
constexpr float kAlways = std::numeric_limits<float>::max();

// The levels of detail of one primitive, before they become a chain.
class ChainBuilder {
public:
    ChainBuilder(vDirectCSImpl& impl, const vDirectNode& node, const vGeometry& geometry)
        : m_Impl(impl), m_Node(node), m_Geometry(geometry) {}

    // The arrays keep the values of the previous chain. Finish passes on just the first
    // m_DrawnLevels elements, which Add has written since.
    void Start() { m_Levels = m_DrawnLevels = 0; }
    // threshold: where the next level takes over. Without a primitive the level is left empty.
    void Add(const vGeometry::Entry& entry, vPrimitive* primitive, uint32_t orderKey, float threshold) {
        // There is no bounds check here: a chain may get at most kMaxLevels calls, which AddLevels
        // ensures by cutting its list.
        m_Thresholds[m_Levels] = threshold;
        m_Records[m_Levels] =
            primitive != nullptr ? _AddRecord(entry, *primitive, orderKey) : vDirectLODChainPools::kNoRecord;
        ++m_Levels;
        // With a primitive, a gap, a primitive and a gap, m_Levels ends at 4 and m_DrawnLevels at
        // 3: the inner gap stays as kNoRecord, the trailing one is cut off.
        m_DrawnLevels = primitive != nullptr ? m_Levels : m_DrawnLevels;
    }
    // The chain ends with its last primitive.
    void Finish(uint64_t mask) {
        if (m_DrawnLevels == 0) {
            return;
        }
        const int32_t element =
            m_Impl.m_Chains.Allocate({m_Thresholds.data(), m_DrawnLevels}, {m_Records.data(), m_DrawnLevels});
        const uint32_t chain =
            vDirectLODChainPools::MakeHandle(m_DrawnLevels, static_cast<uint32_t>(element));
        if (!m_Impl.AddChain(m_Node.m_Id, mask, chain)) {
            Check_TRUE_Failed__("m_impl->AddChain(nodeID, mask, chain)",
                                "Too many filter masks or draws: a primitive is not drawn");
        }
    }

private:
    uint32_t _AddRecord(const vGeometry::Entry& entry, vPrimitive& primitive, uint32_t orderKey) {
        vDirectPrimitiveRecord record;
        record.m_Material = entry.m_Material;
        record.m_Matrix = m_Node.m_WorldMatrix;
        record.m_StatesOverride = entry.m_StateOverride;
        record.m_Action = entry.m_Action;
        record.m_OrderKey = orderKey;
        record.m_GeometryIndex = m_Geometry.GetGeomIndex();
        record.m_GeometryIndexHigh = m_Geometry.GetGeomIndexHigh();
        record.m_Priority = entry.m_Priority;
        record.m_Primitive = &primitive;
        record.m_Structure = primitive.m_BLAS;
        return m_Impl.AddRecord(std::move(record));
    }

    vDirectCSImpl& m_Impl;
    const vDirectNode& m_Node;
    const vGeometry& m_Geometry;
    uint32_t m_Levels = 0;
    uint32_t m_DrawnLevels = 0;  // up to the last one with a primitive
    std::array<float, vDirectLODChainPools::kMaxLevels> m_Thresholds = {};
    std::array<uint32_t, vDirectLODChainPools::kMaxLevels> m_Records = {};
};

vPrimitive* GetPrimitive(const vGeometry::Entry& entry, size_t j) {
    return j < entry.m_Primitives.size() ? entry.m_Primitives[j] : nullptr;
}

// The group's coarser levels replace its first entry: each primitive the one at its place in the finer level.
// Where a level has none at that place, nothing is drawn.
void AddLevels(ChainBuilder& chain, const vGeometry::Group& group, uint64_t mask) {
    std::span<const vGeometry::Level> levels = group.m_Levels;
    // The first entry takes one of the kMaxLevels places, so one fewer is left for the coarser
    // levels.
    if (levels.size() >= vDirectLODChainPools::kMaxLevels) {
        Check_TRUE_Failed__("levels <= kMaxLevels", "The coarsest levels of detail are not drawn");
        levels = levels.first(vDirectLODChainPools::kMaxLevels - 1);
    }
    // Stands in for a missing first entry, so that the coarser levels still get their chains. It
    // has to outlive the loop, since first refers to it.
    const vGeometry::Entry none;
    const vGeometry::Entry& first = group.m_Entries.empty() ? none : group.m_Entries.front();
    // The largest number in any level counts: with 2 primitives in the first entry and 3 in a
    // coarser level, the third chain starts with an empty level.
    size_t count = first.m_Primitives.size();
    for (const vGeometry::Level& level : levels) {
        count = std::max(count, level.m_Primitives.size());
    }
    for (uint32_t j = 0; j < count; ++j) {
        chain.Start();
        // Each level ends at the sag of the next one: coarser levels with sags 0.5 and 2 give the
        // thresholds 0.5, 2 and kAlways.
        chain.Add(first, GetPrimitive(first, j), first.m_GeometryId + j,
                  levels.empty() ? kAlways : levels.front().m_Sag);
        for (uint32_t l = 0; l < levels.size(); ++l) {
            chain.Add(levels[l], GetPrimitive(levels[l], j), levels[l].m_GeometryId + l + 1,
                      l + 1 < levels.size() ? levels[l + 1].m_Sag : kAlways);
        }
        chain.Finish(mask);
    }
}

void AddGroup(ChainBuilder& chain, const vGeometry::Group& group, uint64_t mask) {
    AddLevels(chain, group, mask);
    // The other entries are only drawn in the finest level.
    const float threshold = group.m_Levels.empty() ? kAlways : group.m_Levels.front().m_Sag;
    // Entry 0 already has its chains from AddLevels. Each primitive here gets a chain of one
    // level; a null one gets none, as Finish then returns early.
    for (size_t i = 1; i < group.m_Entries.size(); ++i) {
        const vGeometry::Entry& entry = group.m_Entries[i];
        for (uint32_t j = 0; j < entry.m_Primitives.size(); ++j) {
            chain.Start();
            chain.Add(entry, entry.m_Primitives[j], entry.m_GeometryId + j, threshold);
            chain.Finish(mask);
        }
    }
}

}  // namespace

void vDirectCS::_BuildNodeRecords(vDirectNode& node, vGeometry& geometry) {
    if (m_OcclusionContext != nullptr) {
        _UpdateBox(node);
    }
    m_Columns.m_Matrix[node.m_CullingIndex] = node.m_WorldMatrix;
    m_Columns.m_Changed.Set(node.m_CullingIndex);
    // Has to come before the chains are built, or the new records would be released with the old
    // ones.
    m_impl->ReleaseNodeRecords(node);
    m_IsRayTracingDirty = true;

    ChainBuilder chain(*m_impl, node, geometry);
    for (const vGeometry::Group& group : geometry.GetGroups()) {
        if (const uint64_t mask = group.m_Mask & node.m_FilterMask; mask != 0) {
            AddGroup(chain, group, mask);
        }
    }
    SetNodeUniqueId(&node, node.m_UniqueOccurrenceId);
    UpdateNodePlace(node);
    UpdateNodeState(&node);

    uint32_t triangles = 0;
    uint32_t primitives = 0;
    geometry.ComputeTrianglesAndPrimCount(triangles, primitives);
    // Without triangles the node keeps its earlier counts.
    if (triangles != 0) {
        node.m_TriangleCount = triangles;
        node.m_PrimitiveCount = primitives;
    }
    geometry.EmptyGroups();
}

// The matrix is kept both in the draw records and in the column of the culling slot, so the two
// have to change together.
void vDirectCS::SetNodeMatrix(vDirectNode* node, uint32_t renderMatrix) {
    if (node == nullptr || m_impl == nullptr) {
        return;
    }
    m_impl->VisitNodeRecords(node->m_Id, false, [renderMatrix](vDirectPrimitiveRecord& record) {
        record.m_Matrix = renderMatrix;
    });
    m_Columns.m_Matrix[node->m_CullingIndex] = renderMatrix;
    m_Columns.m_Changed.Set(node->m_CullingIndex);
    m_IsRayTracingDirty = true;
}

// The visited records all get the same key, in place of those that _BuildNodeRecords derived from
// geometry ids; a rebuild derives them anew.
void vDirectCS::SetNodeDrawOrder(vDirectNode* node, uint32_t drawOrder) {
    if (node == nullptr || m_impl == nullptr) {
        return;
    }
    m_impl->VisitNodeRecords(node->m_Id, true,
                             [drawOrder](vDirectPrimitiveRecord& record) { record.m_OrderKey = drawOrder; });
}

void vDirectCS::UpdateNodePlace(const vDirectNode& node) {
    auto& places = m_impl->m_Places;
    // Grows but never shrinks: id 7 with 4 elements makes it 8. The sum is formed as size_t, so
    // that the highest 32-bit id doesn't wrap to 0.
    places.resize(std::max(places.size(), node.m_Id + size_t{1}));
    places[node.m_Id] = node.m_DrawOrder;
}

void vDirectCS::SetNodeUniqueId(vDirectNode* node, uint32_t uniqueId) {
    if (node == nullptr || m_impl == nullptr) {
        return;
    }
    auto& constants = m_impl->m_PushConstants;
    constants.resize(std::max(constants.size(), node->m_Id + size_t{1}));
    constants[node->m_Id] = uniqueId;
}

void vDirectCS::PurgeDrawInfos(vDirectNode* node) {
    if (m_impl == nullptr) {
        KelFatalError("AssertionFailed:m_impl != nullptr");
    }
    // Marks a record as not yet prepared, for drawing and for ray tracing, and takes the structure
    // from the primitive again, since the copy made with the record may be outdated.
    const auto purge = [](vDirectPrimitiveRecord& record) {
        record.m_Preparation = vDirectPrimitiveRecord::eToPrepare;
        record.m_RayTracing = vDirectPrimitiveRecord::eRTToPrepare;
        record.m_Structure = record.m_Primitive != nullptr ? record.m_Primitive->m_BLAS : 0;
    };
    if (node == nullptr) {
        std::ranges::for_each(m_impl->m_Records, purge);
        return;
    }
    m_impl->VisitNodeRecords(node->m_Id, false, [&purge](vDirectPrimitiveRecord& record) {
        record.m_Mesh = 0;
        purge(record);
    });
}
