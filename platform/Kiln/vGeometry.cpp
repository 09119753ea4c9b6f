#include "Kiln/vGeometry.h"

#include "Kiln/vMaterial.h"
#include "Kiln/vNodeBase.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vSortKey.h"

namespace {

// A place to write to for callers that are out of range. One a thread, clean at each use.
template <class T>
T& GetScratch() {
    static thread_local T s_Scratch;
    s_Scratch = {};
    return s_Scratch;
}

template <class T>
T& GetAt(std::vector<T>& list, uint32_t i) {
    return i < list.size() ? list[i] : GetScratch<T>();
}

// From the camera's eye to the middle of the node, along the view.
float GetDepth(const vDisplayList& list, const vNode3D& node) {
    if (!list.m_Camera) {
        return 0;
    }
    const ONK::vTMatrix44<double> world(vRenderMatrix::Get(node.m_WorldMatrix));
    const float* const sphere = node.m_BoundingSphere;
    const auto center = world.TransformPoint({sphere[0], sphere[1], sphere[2]});
    return static_cast<float>(-list.m_Camera->m_View.TransformPoint(center).z);
}

uint32_t GetTriangleCount(const vPrimitive& primitive) {
    switch (primitive.m_Type) {
        case vGeometryTopology::TriangleList:
            return primitive.m_Count / 3;
        case vGeometryTopology::TriangleStrip:
        case vGeometryTopology::TriangleFan:
            return primitive.m_Count > 2 ? primitive.m_Count - 2 : 0;
        default:
            return 0;
    }
}

}  // namespace

vGeometry::~vGeometry() = default;

vGeometry* vGeometry::GetEmptyGeometry() {
    // The reference held here is never released: nodes may ask during exit.
    static const auto& s_Empty = *new ONK::vRefPtr<vGeometry>(new vGeometry);
    return s_Empty.Get();
}

void vGeometry::Push(vPushContext& context, vNode3D* node) {
    vDisplayList* const list = context.GetCurrentList();
    if (list == nullptr || node == nullptr) {
        return;
    }
    const float depth = GetDepth(*list, *node);
    for (const Group& group : m_Groups) {
        if (!list->Accepts(group.m_Mask)) {
            continue;
        }
        for (const Entry& entry : group.m_Entries) {
            _PushEntry(context, *node, entry, depth);
        }
    }
}

void vGeometry::_PushEntry(vPushContext& context, const vNode3D& node, const Entry& entry,
                           float depth) const {
    vDisplayList& list = *context.GetCurrentList();
    uint32_t orderKey = entry.m_GeometryId;
    for (vPrimitive* const primitive : entry.m_Primitives) {
        if (primitive == nullptr) {
            continue;
        }
        if (primitive->NeedsPrepare()) {
            primitive->Prepare(true);
        }
        vPacket packet;
        packet.m_Material = entry.m_Material.Get();
        packet.m_Matrix = node.m_WorldMatrix;
        packet.m_StatesOverride = entry.m_StateOverride;
        packet.m_Action = entry.m_Action;
        packet.m_Mesh = primitive->m_Mesh;
        packet.m_DrawCommand = primitive->m_DrawCommand;
        packet.m_MeshKey = primitive->m_MeshKey;
        packet.m_OrderKey = orderKey;
        packet.m_GeometryIndex = GetGeomIndex();
        packet.m_GeometryIndexHigh = GetGeomIndexHigh();
        vSortKeyEntry sortKey{{}, list.GetPacketCount(), 1};
        vSortKey::GenerateDirect(sortKey.m_Key, GetGeomIndex(), list.m_SortOrder, packet.m_Material,
                                 packet.m_Matrix, depth, orderKey, entry.m_Priority, packet.m_MeshKey,
                                 GetGeomIndexHigh());
        if (list.AddPacket(packet)) {
            list.AddSortKey(sortKey, context.GetCurrentPass(), context.m_RenderBatch);
        }
        ++orderKey;
    }
}

uint64_t vGeometry::GetSizeInBytes() {
    uint64_t size = sizeof(*this);
    const auto addEntry = [&size](const Entry& entry) {
        size += entry.m_Primitives.size() * sizeof(vPrimitive*);
    };
    for (const Group& group : m_Groups) {
        size +=
            sizeof(Group) + group.m_Entries.size() * sizeof(Entry) + group.m_Levels.size() * sizeof(Level);
        for (const Entry& entry : group.m_Entries) {
            addEntry(entry);
        }
        for (const Level& level : group.m_Levels) {
            addEntry(level);
        }
    }
    return size + m_OwnPrimitives.size() * sizeof(vPrimitive);
}

void vGeometry::UnPrepareRT() {
    for (const Group& group : m_Groups) {
        for (const Entry& entry : group.m_Entries) {
            for (vPrimitive* const primitive : entry.m_Primitives) {
                if (primitive != nullptr) {
                    primitive->UnPrepareRT();
                }
            }
        }
    }
}

void vGeometry::SetFilterCount(uint32_t count) {
    m_Groups.resize(count);
}
void vGeometry::SetFilterValue(uint32_t f, uint64_t mask) {
    _GetGroup(f).m_Mask = mask;
}
void vGeometry::SetMaterialCount(uint32_t f, uint32_t count) {
    _GetGroup(f).m_Entries.resize(count);
}
void vGeometry::SetMaterial(uint32_t f, uint32_t m, vMaterial* material) {
    _GetEntry(f, m).m_Material = material;
}
void vGeometry::SetStateOverride(uint32_t f, uint32_t m, uint32_t statesOverride) {
    _GetEntry(f, m).m_StateOverride = statesOverride;
}
void vGeometry::SetPrimitiveCount(uint32_t f, uint32_t m, uint32_t count) {
    _GetEntry(f, m).m_Primitives.resize(count);
}
void vGeometry::SetPriority(uint32_t f, uint32_t m, uint8_t priority) {
    _GetEntry(f, m).m_Priority = priority;
}
void vGeometry::SetRasterizerAction(uint32_t f, uint32_t m, vRstAction action) {
    _GetEntry(f, m).m_Action = action;
}
void vGeometry::SetGeometryID(uint32_t f, uint32_t m, uint32_t id) {
    _GetEntry(f, m).m_GeometryId = id;
}

void vGeometry::SetLODMaterial(uint32_t f, uint32_t l, vMaterial* material) {
    _GetLevel(f, l).m_Material = material;
}
void vGeometry::SetLODGeometryID(uint32_t f, uint32_t l, uint32_t id) {
    _GetLevel(f, l).m_GeometryId = id;
}
void vGeometry::SetLODPriority(uint32_t f, uint32_t l, uint8_t priority) {
    _GetLevel(f, l).m_Priority = priority;
}
void vGeometry::SetLODSag(uint32_t f, uint32_t l, float sag) {
    _GetLevel(f, l).m_Sag = sag;
}
void vGeometry::SetLODStateOverride(uint32_t f, uint32_t l, uint32_t statesOverride) {
    _GetLevel(f, l).m_StateOverride = statesOverride;
}
void vGeometry::SetLODRasterizerAction(uint32_t f, uint32_t l, vRstAction action) {
    _GetLevel(f, l).m_Action = action;
}
void vGeometry::SetLODPrimitiveCount(uint32_t f, uint32_t l, uint32_t count) {
    _GetLevel(f, l).m_Primitives.resize(count);
}

void vGeometry::ComputeTrianglesAndPrimCount(uint32_t& triangles, uint32_t& primitives) const {
    triangles = 0;
    primitives = 0;
    for (const Group& group : m_Groups) {
        for (const Entry& entry : group.m_Entries) {
            for (const vPrimitive* const primitive : entry.m_Primitives) {
                if (primitive != nullptr) {
                    triangles += GetTriangleCount(*primitive);
                    ++primitives;
                }
            }
        }
    }
}

vPrimitive*& vGeometry::GetPrimitive(uint32_t f, uint32_t m, uint32_t n) {
    return GetAt(_GetEntry(f, m).m_Primitives, n);
}
vPrimitive*& vGeometry::GetLODPrimitive(uint32_t f, uint32_t l, uint32_t n) {
    return GetAt(_GetLevel(f, l).m_Primitives, n);
}
void vGeometry::SetLODCount(uint32_t f, uint32_t count) {
    _GetGroup(f).m_Levels.resize(count);
}

void vGeometry::AddPrimitiveAssemblyReferences(const vPrimitiveAssemblySet& assemblies) {
    m_Assemblies.insert(assemblies.begin(), assemblies.end());
}

void vGeometry::OwnPrimitive(vPrimitive* primitive) {
    m_OwnPrimitives.emplace_back(primitive);
}

void vGeometry::UpdateGeomIndex(uint32_t index, uint32_t) {
    m_GeomIndex = index;
}

vGeometry::Group& vGeometry::_GetGroup(uint32_t f) {
    return GetAt(m_Groups, f);
}
vGeometry::Entry& vGeometry::_GetEntry(uint32_t f, uint32_t m) {
    return GetAt(_GetGroup(f).m_Entries, m);
}
vGeometry::Level& vGeometry::_GetLevel(uint32_t f, uint32_t l) {
    return GetAt(_GetGroup(f).m_Levels, l);
}
