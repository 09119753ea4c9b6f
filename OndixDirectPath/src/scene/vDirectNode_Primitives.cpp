/*
 * Turns a node's grouped draw records into the filters, materials, levels of detail and primitives
 * of a geometry. Each filter group gets a run of consecutive filters: its finest level puts all
 * materials into the first of them, while a coarser level spreads its materials over the run, one
 * in each. One maker serves all groups, looks each draw up in the shared primitive table and
 * collects the assemblies used, which the geometry references at the end. Counts are set before
 * the slots they make room for are written.
 */
#include <Arbor/vIDrawInfoStream.h>
#include <Kiln/vGeometry.h>
#include <Kiln/vPrimitiveTable.h>
#include <OndixBase/vNEFilter.h>
#include <OndixKernel/vSystem.h>

#include <algorithm>
#include <iterator>
#include <vector>

#include "drawing/vDirectBuild.h"
#include "drawing/vDirectMaterialCache.h"
#include "geometry/vNEHostDraws.h"
#include "geometry/vTexCoordBinding.h"
#include "scene/vDirectNode.h"

namespace {

// Maps a draw kind to its filter bit. The table is indexed by the enum's value, so its order has
// to follow vDirectDrawKind, and the kind must lie below kDrawnKindCount. Kinds of type Other
// count as edges when the node's Z mode is zero.
uint64_t GetFilterBit(const vDirectNode& node, vDirectDrawKind kind) {
    using EType = vNEFilter::EType;
    constexpr EType kTypes[kDrawnKindCount] = {EType::Opaque, EType::SparseTexture, EType::Skin,
                                               EType::HRD,    EType::AlphaTest,     EType::Edge,
                                               EType::Edge,   EType::Other,         EType::Other,
                                               EType::Other,  EType::Transparent,   EType::TransparentEdge};
    const EType type = kTypes[static_cast<uint32_t>(kind)];
    const bool isEdge = type == EType::Other && node.HasFlag(vDirectNode::eZModeZero);
    return vNEFilter::GetFilter(isEdge ? EType::Edge : type).to_ullong();
}

vRstAction GetAction(const vDirectNodeBuild& build, const vDirectMaterialGroup& group) {
    return group.m_MaterialFlags & vDirectMaterialFlags::eCapped ? build.m_Context.m_BarrierAction : 0;
}

// Finds or makes the shared primitives of one node's draws.
class PrimitiveMaker {
public:
    PrimitiveMaker(const vDirectNode& node, const vDrawInformation& drawInformation)
        : m_Node(node), m_DrawInformation(drawInformation) {}

    // Returns the table's primitive for a draw. The key joins the assembly, the range, the binding
    // hash with the topology, and the instances, so draws that agree in all of these share one
    // primitive. The assembly has to be set first, as it supplies part of the key and the streams
    // for _Fill.
    vPrimitive* Make(const vDirectDrawRecord& draw) {
        const vDrawDescription& description = draw.m_Description;
        _SetAssembly(*m_DrawInformation.GetVertexAssembly(description.m_VertexAssembly));
        // A draw value goes into the high half with its buffer below it: value 2 and buffer 7 give
        // 0x200000007. Without one, the plain instance count is the key.
        const uint64_t instances = draw.m_DrawValue != 0
                                       ? uint64_t{draw.m_DrawValue} << 32 | draw.m_DrawValueBuffer
                                       : draw.m_InstanceCount;
        const vPrimitiveTable::QueryResult result = vPrimitiveTable::GetInstance()->AddPrimitive(
            {m_AssemblyKey, uint64_t{description.m_Count} << 32 | description.m_First,
             uint64_t{m_BindingHash} << 32 | description.m_Topology, instances});
        // Also done for a primitive that was already there, since the geometry has to reference
        // its assembly as well.
        m_Assemblies.insert(result.m_Assembly);
        // A primitive found in the table may be in use by other nodes, so only a new one is
        // filled.
        if (result.m_Created) {
            _Fill(*result.m_Primitive, draw);
        }
        return result.m_Primitive;
    }
    const vPrimitiveAssemblySet& GetAssemblies() const { return m_Assemblies; }

private:
    // Draws of one assembly follow each other and share its streams.
    void _SetAssembly(vIVertexAssembly& assembly) {
        if (m_Assembly == &assembly) {
            return;
        }
        m_Assembly = &assembly;
        m_AssemblyKey = vNEGetAssemblyKey(assembly);
        vTexCoordStreams coordinates;
        // Depends on the node's material bindings, not just on the assembly. That is why the
        // binding hash is part of the primitive's key.
        const uint32_t count = vTexCoordBinding_MatchStreams(assembly, m_Binding, coordinates);
        m_Vertices = vTexCoordBinding_BuildCompositeStream(vNEGetVertices(assembly), coordinates, count);
    }

    void _Fill(vPrimitive& primitive, const vDirectDrawRecord& draw) {
        m_Assembly->SetInUse(true);
        vIDrawInfoStream* const source = m_Assembly->GetIndexStream();
        vIndexStream* const indices = source != nullptr ? source->GetEngineIndexStream() : nullptr;
        const vDrawDescription& description = draw.m_Description;
        primitive.m_Type = *vNEToGeometryTopology(description.m_Topology);
        primitive.m_LiesOnFaces = m_Assembly->LiesOnFaces();
        primitive.m_Count = description.m_Count;
        primitive.SetVertexStream(m_Vertices.Get());
        primitive.SetIndexStream(indices);
        // The first element counts indices if there is an index stream and vertices if not. A
        // value of 36 thus becomes first index 36 and first vertex 0, or the other way round.
        primitive.m_FirstIndex = indices != nullptr ? description.m_First : 0;
        primitive.m_FirstVertex = indices != nullptr ? 0 : description.m_First;
        primitive.m_InstanceCount = draw.m_InstanceCount;
        primitive.m_DrawCount = draw.m_DrawValue;
        primitive.m_IndirectBuffer = draw.m_DrawValueBuffer;
        // Each new primitive uses up a number after those of its level's groups. With the counter
        // at 0, two groups take 0 and 1, three new primitives move it to 5, and the next group
        // gets 5. Primitives found in the table take none.
        if (!ONK::IsDrawOrderActivated()) {
            ++*m_Node.m_GeometryIds;
        }
    }

    const vDirectNode& m_Node;
    const vDrawInformation& m_DrawInformation;
    // The initializers run in the order of declaration: the binding needs m_Node, and the hash
    // needs the binding. Keep the order when adding fields.
    const vTexCoordBinding m_Binding = vTexCoordBinding_FromMaterial(m_Node.m_MaterialBindings);
    const uint32_t m_BindingHash = vTexCoordBinding_Hash(m_Binding);
    vPrimitiveAssemblySet m_Assemblies;
    vIVertexAssembly* m_Assembly = nullptr;
    uint64_t m_AssemblyKey = 0;
    ONK::vRefPtr<vVertexStream> m_Vertices;
};

// place(group, n): where the primitive of the group's draw n belongs
template <class Place>
void PlaceDraws(const vDirectLODEntry& level, PrimitiveMaker& maker, const Place& place) {
    // Counts the draws placed so far in each group, as groups may alternate in the list: draws of
    // groups 0, 1, 0 go to slots 0, 0 and 1. The group numbers must be below the number of groups.
    std::vector<uint32_t> placed(level.m_Groups.size());
    for (const vDirectDrawRecord& draw : level.m_Draws) {
        place(draw.m_Group, placed[draw.m_Group]++) = maker.Make(draw);
    }
}

// Stays below the priority, which begins at bit 16, also with the numbers of its primitives added.
uint32_t TakeGeometryId(const vDirectNode& node) {
    // Only the returned value is cut to 15 bits, the counter itself runs on: 0x8003 gives 3, so
    // numbers repeat after 0x8000.
    return (*node.m_GeometryIds)++ & 0x7FFF;
}

// The finest level: one filter with all materials.
void BuildBaseLevel(const vDirectNode& node, const vDirectNodeBuild& build, const vDirectLODEntry& level,
                    uint32_t filter, vGeometry& geometry, PrimitiveMaker& maker) {
    geometry.SetMaterialCount(filter, static_cast<uint32_t>(level.m_Groups.size()));
    for (const auto& [key, group] : level.m_Groups) {
        geometry.SetMaterial(filter, group.m_Index, group.m_Material);
        geometry.SetStateOverride(filter, group.m_Index, group.m_StatesOverride);
        geometry.SetPrimitiveCount(filter, group.m_Index, group.m_DrawCount);
        geometry.SetPriority(filter, group.m_Index, group.m_Priority.m_Layer);
        geometry.SetRasterizerAction(filter, group.m_Index, GetAction(build, group));
        const uint32_t id = ONK::IsDrawOrderActivated() ? node.m_DrawOrder : TakeGeometryId(node);
        // Here the draw order is added to the priority as well: priority 2 and draw order 5 give
        // 0x20005.
        geometry.SetGeometryID(filter, group.m_Index, (uint32_t{group.m_Priority.m_Priority} << 16) + id);
    }
    PlaceDraws(level, maker, [&](uint32_t group, uint32_t n) -> vPrimitive*& {
        return geometry.GetPrimitive(filter, group, n);
    });
}

// A coarser level, which has one material in each filter, from the given one on.
void BuildLevel(const vDirectNode& node, const vDirectNodeBuild& build, const vDirectLODEntry& level,
                uint32_t firstFilter, uint32_t index, vGeometry& geometry, PrimitiveMaker& maker) {
    for (const auto& [key, group] : level.m_Groups) {
        // CountFilters made the run at least as wide as this level, so the sum stays within it:
        // first filter 4 and material 1 give filter 5.
        const uint32_t filter = firstFilter + group.m_Index;
        geometry.SetLODPrimitiveCount(filter, index, group.m_DrawCount);
        geometry.SetLODMaterial(filter, index, group.m_Material);
        geometry.SetLODStateOverride(filter, index, group.m_StatesOverride);
        geometry.SetLODPriority(filter, index, group.m_Priority.m_Layer);
        geometry.SetLODRasterizerAction(filter, index, GetAction(build, group));
        // The draw order stands alone here, without the priority.
        const uint32_t id = ONK::IsDrawOrderActivated()
                                ? node.m_DrawOrder
                                : (uint32_t{group.m_Priority.m_Priority} << 16) + TakeGeometryId(node);
        geometry.SetLODGeometryID(filter, index, id);
    }
    PlaceDraws(level, maker, [&](uint32_t group, uint32_t n) -> vPrimitive*& {
        return geometry.GetLODPrimitive(firstFilter + group, index, n);
    });
}

// As many as the materials of the coarser level that has most.
uint32_t CountFilters(const vDirectFilterGroup& group) {
    // Starts at 1 because the finest level needs a filter even if there is no coarser one. Coarser
    // levels with 2 and 3 materials give 3. The group must have at least one level, or stepping
    // past the first would be invalid.
    size_t count = 1;
    for (auto level = std::next(group.lods.begin()); level != group.lods.end(); ++level) {
        count = std::max(count, level->second.m_Groups.size());
    }
    return static_cast<uint32_t>(count);
}

void SetLevels(const vDirectFilterGroup& group, uint32_t filter, vGeometry& geometry) {
    // The finest level isn't counted, so four levels give 3, with indices 0 to 2.
    geometry.SetLODCount(filter, static_cast<uint32_t>(group.lods.size()) - 1);
    uint32_t index = 0;
    for (auto level = std::next(group.lods.begin()); level != group.lods.end(); ++level, ++index) {
        geometry.SetLODSag(filter, index, level->first);
    }
}

}  // namespace

void vDirectNode::_BuildPrimitives(vDirectNodeBuild& build, vGeometry& geometry) {
    uint32_t filterCount = 0;
    for (auto& [key, group] : build.m_FilterGroups) {
        // Where others have a level, the finer draws of this kind end, too.
        for (const float level : build.m_Levels[key.second]) {
            // An existing level stays untouched; a new one has no groups and so draws nothing.
            // This must be done before filters are counted, because both calls of CountFilters
            // have to see the same levels.
            group.lods.try_emplace(level);
        }
        filterCount += CountFilters(group);
    }
    geometry.SetFilterCount(filterCount);
    PrimitiveMaker maker(*this, *build.m_DrawInformation);
    uint32_t first = 0;
    for (const auto& [key, group] : build.m_FilterGroups) {
        uint64_t mask = build.m_FilterMask;
        // With custom passes the build's mask stands alone; the draw kind's own bit is neither
        // added nor reported.
        if (!build.m_HasCustomPasses) {
            const uint64_t own = GetFilterBit(*this, key.first);
            build.m_GPGPUFilterMask |= own;
            mask |= own;
        }
        const uint32_t end = first + CountFilters(group);
        // The whole run gets the same mask and levels, though the finest level fills only its
        // first filter.
        for (uint32_t filter = first; filter < end; ++filter) {
            geometry.SetFilterValue(filter, mask);
            SetLevels(group, filter, geometry);
        }
        BuildBaseLevel(*this, build, group.lods.begin()->second, first, geometry, maker);
        uint32_t index = 0;
        for (auto level = std::next(group.lods.begin()); level != group.lods.end(); ++level, ++index) {
            BuildLevel(*this, build, level->second, first, index, geometry, maker);
        }
        // Runs follow each other without gaps: groups that need 1 and 3 filters get filter 0 and
        // filters 1 to 3.
        first = end;
    }
    geometry.AddPrimitiveAssemblyReferences(maker.GetAssemblies());
}
