/*
 * Keeps acceleration structures, material tables and ray tracing instances in step with the
 * records. Before the pages are walked, outdated structures are noticed and the tables updated;
 * during the walk instances are collected and primitives queued; after the preparation the result
 * goes to the BVH of each scene. m_IsRayTracingDirty gathers the reasons for a rebuild, and while
 * it stays false only the active materials are updated. s_StructureStamp is how culling systems
 * learn that structures of shared primitives have changed.
 */
#include <Bedrock/KelFatalError.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vPushContext.h>
#include <OndixKernel/vProfiler.h>

#include <utility>

#include "culling/vDirectCS.h"
#include "culling/vDirectCSImpl.h"

// Brings one table per entry up to date, in the same order, since instances refer to tables by
// entry index. The result is true if the number of entries, a table, its version or its shader
// binding table has changed.
bool vDirectCSImpl::UpdatePassMaterialTables(const std::vector<vDirectDLEntry>& entries,
                                             vPushContext& context) {
    constexpr uint32_t rayFlags = vRenderPassDesc::eRayTraced | vRenderPassDesc::eShaderBindingTable;
    bool hasChanged = m_PassMaterialTables.size() != entries.size();
    m_PassMaterialTables.resize(entries.size());
    for (size_t i = 0; i < entries.size(); ++i) {
        vDirectPassMaterialTable& table = m_PassMaterialTables[i];
        vDisplayList& displayList = *entries[i].m_DisplayList;
        const uint32_t flags = displayList.m_PassDesc.m_Flags;
        if (context.m_RayTracingScenes.empty() || (flags & rayFlags) == 0) {
            // Null is what makes _FillDisplayLists treat the entry as drawn rather than ray
            // traced.
            table.m_MaterialTable = nullptr;
            continue;
        }
        displayList.m_ShaderBindingTable =
            context.m_RayTracingPasses[displayList.m_RayTracingPassId].m_ShaderBindingTable;
        vMaterialTable& materials = displayList.m_MaterialTable;
        // Comes before the version is read, so that a version raised by this call is already the
        // one compared and stored.
        hasChanged |= materials.SetSBT(displayList.m_ShaderBindingTable);
        hasChanged |= table.m_MaterialTable != &materials || table.m_Version != materials.GetVersion();
        table = {&displayList, &materials, &displayList.m_PassDesc, materials.GetVersion(),
                 (flags & vRenderPassDesc::eShaderBindingTable) != 0};
    }
    return hasChanged;
}

// Sets every used record back, including those found not to be ray traceable, so their type is
// tested again.
void vDirectCS::InvalidateRayTracing() {
    if (m_impl == nullptr) {
        KelFatalError("AssertionFailed:m_impl != nullptr");
    }
    for (vDirectPrimitiveRecord& record : m_impl->m_Records) {
        if (record.m_Primitive != nullptr) {  // null: free
            record.m_RayTracing = vDirectPrimitiveRecord::eRTToPrepare;
            record.m_Structure = 0;
            record.m_Primitive->UnPrepareRT();
        }
    }
    // The new stamp sends the other systems through their records. This one has just reset its own
    // and takes the stamp over, so it doesn't follow.
    m_StructureStamp = ++s_StructureStamp;
    m_IsRayTracingDirty = true;
}

// What others have replaced or dropped must not be named any more.
void vDirectCS::_FollowSharedStructures() {
    // Equal stamps mean that nothing has changed since the last look. Otherwise the stamp is taken
    // over, so the records are searched once per change.
    if (std::exchange(m_StructureStamp, s_StructureStamp) == s_StructureStamp) {
        return;
    }
    for (vDirectPrimitiveRecord& record : m_impl->m_Records) {
        if (record.m_Primitive != nullptr && record.m_RayTracing == vDirectPrimitiveRecord::eRTNothingToDo &&
            record.m_Structure != record.m_Primitive->m_BLAS) {
            // The old structure is kept for comparison. If the record has 7 and the primitive now
            // 9, _AddRayTracingInstance adopts 9; if the primitive has 0, it queues a new build.
            record.m_RayTracing = vDirectPrimitiveRecord::eRTToPrepare;
        }
    }
}

// Adopted structures are recorded as well as those prepared here. Only the latter raise the stamp,
// so adopting one doesn't send the other systems searching in turn.
void vDirectCS::_CompleteStructures() {
    for (const uint32_t index : m_RTPreparedRecords) {
        vDirectPrimitiveRecord& record = m_impl->m_Records[index];
        record.m_Structure = record.m_Primitive->m_BLAS;
    }
    if (!m_RTPrepareRecords.empty()) {
        m_StructureStamp = ++s_StructureStamp;
    }
}

// Rays also hit what no camera sees, and always in the finest level.
void vDirectCS::_AddRayTracingInstance(uint32_t chain, uint32_t entryIndex, uint32_t passId) {
    const uint32_t index = m_impl->m_Chains.GetRecords(chain).front();
    if (index == vDirectLODChainPools::kNoRecord) {
        return;
    }
    vDirectPrimitiveRecord& record = m_impl->m_Records[index];
    // No camera may have seen this node, so _DrawChain can't be relied on to queue it.
    if (record.m_Preparation == vDirectPrimitiveRecord::eToPrepare) {
        m_IsRayTracingDirty = true;
        _QueuePreparation(index);
    }
    if (record.m_RayTracing == vDirectPrimitiveRecord::eRTToPrepare) {
        m_IsRayTracingDirty = true;
        const vGeometryTopology::Type type = record.m_Primitive->m_Type;
        // Relies on the triangle types lying side by side in the enumeration. A record refused
        // here isn't tested again until InvalidateRayTracing.
        if (type < vGeometryTopology::TriangleList || type > vGeometryTopology::TriangleFan) {
            record.m_RayTracing = vDirectPrimitiveRecord::eNotRayTraceable;
        } else {
            record.m_RayTracing = vDirectPrimitiveRecord::eRTNothingToDo;
            m_RTPreparedRecords.push_back(index);
            const uint32_t structure = record.m_Primitive->m_BLAS;
            if (!m_QueuedRTPrimitives.insert(record.m_Primitive).second) {
                // A record before this one has seen to it.
            } else if (structure != 0 && structure != record.m_Structure) {
                m_NewStructures.push_back(structure);  // another culling system has just built it
            } else {
                m_RTPrepareRecords.emplace_back().m_Primitive = record.m_Primitive;
            }
        }
    }
    // Instances are collected anew each time, even for records with nothing to prepare, because
    // _EndPrepare clears them.
    if (record.m_RayTracing != vDirectPrimitiveRecord::eNotRayTraceable) {
        m_RTInstances[passId].push_back(
            {record.m_Material.Get(), record.m_Primitive, record.m_Matrix, entryIndex});
    }
}

// Goes over all tables before the first scene, so a table is emptied once and then filled by
// PushMaterial. If nothing is dirty, the BVHs stay as they are.
void vDirectCS::_UpdateAccelerationStructures(vPushContext& context) {
    static const auto s_Scope = ONK::Profiler::RegisterName("Update BVH");
    for (const vDirectPassMaterialTable& table : m_impl->m_PassMaterialTables) {
        if (!table.m_HasShaderBindingTable || table.m_MaterialTable == nullptr) {
            continue;
        }
        if (m_IsRayTracingDirty) {
            table.m_MaterialTable->DiscardSBT();
        } else {
            table.m_MaterialTable->UpdateActiveMaterials(context.m_PassParameters);
        }
    }
    if (!m_IsRayTracingDirty) {
        return;
    }
    for (const vPushContext::RayTracingScene& scene : context.m_RayTracingScenes) {
        if (scene.m_BVH == nullptr) {
            continue;
        }
        const ONK::Profiler::vProfiler2 scope(s_Scope);
        // The structures are added before the description below can name them. Every scene gets
        // all of them, whichever pass asked for them.
        if (!m_NewStructures.empty()) {
            scene.m_BVH->AddBlasDescArray(m_NewStructures);
        }
        std::vector<vBVH::TLASDesc> description;
        // A scene whose last node is gone gets an empty one.
        for (const vDirectRTInstance& instance : m_RTInstances[scene.m_PassId]) {
            // A primitive whose preparation failed may have no structure, and an instance can't
            // refer to one.
            if (instance.m_Primitive->m_BLAS == 0) {
                continue;
            }
            const vDirectPassMaterialTable& table = m_impl->m_PassMaterialTables[instance.m_Entry];
            // The entry index finds the table because both vectors have the same order. Entries
            // that are ray traced without a shader binding table use slot 0.
            const uint32_t slot =
                table.m_HasShaderBindingTable
                    ? table.m_MaterialTable->PushMaterial(context, instance.m_Material, *table.m_PassDesc)
                    : 0;
            description.push_back({instance.m_Matrix, instance.m_Primitive->m_BLAS, slot, slot});
        }
        scene.m_BVH->SetTlasDesc(description);
    }
}
