#include <Bedrock/KelFatalError.h>
#include <Kiln/vGeometry.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vNEComputeTask.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <array>
#include <limits>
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

    void Start() { m_Levels = 0; }
    // threshold: where the next level takes over.
    void Add(const vGeometry::Entry& entry, vPrimitive* primitive, uint32_t orderKey, float threshold) {
        vDirectPrimitiveRecord record;
        record.m_Material = entry.m_Material;
        record.m_Matrix = m_Node.m_WorldMatrix;
        record.m_StatesOverride = entry.m_StateOverride;
        record.m_Action = entry.m_Action;
        record.m_OrderKey = orderKey;
        record.m_GeometryIndex = m_Geometry.GetGeomIndex();
        record.m_GeometryIndexHigh = m_Geometry.GetGeomIndexHigh();
        record.m_Priority = entry.m_Priority;
        record.m_Primitive = primitive;
        record.m_Structure = primitive->m_BLAS;
        m_Records[m_Levels] = m_Impl.AddRecord(std::move(record));
        m_Thresholds[m_Levels] = threshold;
        ++m_Levels;
    }
    void Finish(uint64_t mask) {
        const int32_t element =
            m_Impl.m_Chains.Allocate({m_Thresholds.data(), m_Levels}, {m_Records.data(), m_Levels});
        const uint32_t chain = vDirectLODChainPools::MakeHandle(m_Levels, static_cast<uint32_t>(element));
        if (!m_Impl.AddChain(m_Node.m_Id, mask, chain)) {
            Check_TRUE_Failed__("m_impl->AddChain(nodeID, mask, chain)",
                                "Too many filter masks or draws: a primitive is not drawn");
        }
    }

private:
    vDirectCSImpl& m_Impl;
    const vDirectNode& m_Node;
    const vGeometry& m_Geometry;
    uint32_t m_Levels = 0;
    std::array<float, vDirectLODChainPools::kMaxLevels> m_Thresholds = {};
    std::array<uint32_t, vDirectLODChainPools::kMaxLevels> m_Records = {};
};

vPrimitive* GetPrimitive(const vGeometry::Entry& entry, size_t j) {
    return j < entry.m_Primitives.size() ? entry.m_Primitives[j] : nullptr;
}

// The first entry is the one that the group's coarser levels replace.
void AddFirstEntry(ChainBuilder& chain, const vGeometry::Group& group, uint64_t mask) {
    const vGeometry::Entry& first = group.m_Entries.front();
    for (uint32_t j = 0; j < first.m_Primitives.size(); ++j) {
        if (first.m_Primitives[j] == nullptr) {
            continue;
        }
        chain.Start();
        const vGeometry::Entry* entry = &first;
        uint32_t orderKey = first.m_GeometryId + j;
        for (uint32_t l = 0; entry != nullptr; ++l) {
            vPrimitive* const primitive = GetPrimitive(*entry, j);
            if (primitive == nullptr) {
                break;  // nothing of it is left to see from here on
            }
            const vGeometry::Level* next = l < group.m_Levels.size() ? &group.m_Levels[l] : nullptr;
            if (next != nullptr && l + 1 == vDirectLODChainPools::kMaxLevels) {
                Check_TRUE_Failed__("levels <= kMaxLevels", "The coarsest levels of detail are not drawn");
                next = nullptr;
            }
            chain.Add(*entry, primitive, orderKey, next != nullptr ? next->m_Sag : kAlways);
            entry = next;
            orderKey = next != nullptr ? next->m_GeometryId + l + 1 : 0;
        }
        chain.Finish(mask);
    }
}

void AddGroup(ChainBuilder& chain, const vGeometry::Group& group, uint64_t mask) {
    if (group.m_Entries.empty()) {
        return;
    }
    AddFirstEntry(chain, group, mask);
    // The others are only drawn in the finest level.
    const bool hasLevels = !group.m_Levels.empty() && !group.m_Entries.front().m_Primitives.empty();
    const float threshold = hasLevels ? group.m_Levels.front().m_Sag : kAlways;
    for (size_t i = 1; i < group.m_Entries.size(); ++i) {
        const vGeometry::Entry& entry = group.m_Entries[i];
        for (uint32_t j = 0; j < entry.m_Primitives.size(); ++j) {
            if (entry.m_Primitives[j] != nullptr) {
                chain.Start();
                chain.Add(entry, entry.m_Primitives[j], entry.m_GeometryId + j, threshold);
                chain.Finish(mask);
            }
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
    m_impl->ReleaseNodeRecords(node);
    m_IsRayTracingDirty = true;

    ChainBuilder chain(*m_impl, node, geometry);
    for (const vGeometry::Group& group : geometry.GetGroups()) {
        if (const uint64_t mask = group.m_Mask & node.m_FilterMask; mask != 0) {
            AddGroup(chain, group, mask);
        }
    }
    SetNodeUniqueId(&node, node.m_UniqueOccurrenceId);
    UpdateNodeState(&node);

    uint32_t triangles = 0;
    uint32_t primitives = 0;
    geometry.ComputeTrianglesAndPrimCount(triangles, primitives);
    if (triangles != 0) {
        node.m_TriangleCount = triangles;
        node.m_PrimitiveCount = primitives;
    }
    geometry.EmptyGroups();
}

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

void vDirectCS::SetNodeDrawOrder(vDirectNode* node, uint32_t drawOrder) {
    if (node == nullptr || m_impl == nullptr) {
        return;
    }
    m_impl->VisitNodeRecords(node->m_Id, true,
                             [drawOrder](vDirectPrimitiveRecord& record) { record.m_OrderKey = drawOrder; });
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
