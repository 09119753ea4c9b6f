#pragma once
#include <Kiln/vCommandRecorders.h>
#include <Kiln/vPacket.h>
#include <Kiln/vRayTracing.h>
#include <OndixKernel/vUInt128.h>

#include <cstdint>

class vDisplayList;
class vMaterial;
class vPrimitive;
struct vDirectCullRecord;
struct vRenderPassDesc;

// The records of one vDirectCS::Prepare. They live until its end.

// A display list that takes part.
struct vDirectDLEntry {
    // Heeds the occlusion results; shows what GPU picking reads.
    enum EFlag : uint32_t { eOcclusion = 1, ePickId = 4 };
    static constexpr uint32_t kNoCamera = 0xFFFFFFFF;

    bool Accepts(uint64_t mask) const {
        return (mask & m_IncludeMask) != 0 && (mask & m_RequireMask) == m_RequireMask;
    }

    vDisplayList* m_DisplayList = nullptr;
    uint32_t m_CameraIndex = kNoCamera;
    uint32_t m_PassIndex = 0;
    uint64_t m_IncludeMask = 0;
    uint64_t m_RequireMask = 0;
    uint32_t m_Flags = 0;
    // The coarseness that a node may show: its distance, which is radius factor * radius + depth, times the
    // scale. A parallel view shows all distances alike.
    bool m_IsParallel = false;
    float m_DetailRadiusFactor = 0;
    float m_DetailScale = 0;
};

// What vDirectCS::Cull left in the push context.
struct vDirectCullOutputs {
    // Null for a node that no camera sees.
    const vDirectCullRecord* Find(uint32_t nodeId) const {
        return m_Records != nullptr && nodeId <= m_HighestId ? m_Records[nodeId] : nullptr;
    }

    vDirectCullRecord** m_Records = nullptr;  // by node id
    uint32_t m_HighestId = 0;                 // nodes may have come since
};

// A draw record in one display list.
struct vDirectPacketRecord {
    ONK::vUInt128 m_Key;
    vPacket m_Packet;
    uint32_t m_Record = 0;  // index of the draw record, read while the packet is pending
    uint8_t m_SortOrder = 0;
    uint8_t m_Priority = 0;
    bool m_IsPending = false;  // its primitive is only prepared in this frame
    float m_Depth = 0;
    uint32_t m_Place = 0;  // the node's
    const vDirectDLEntry* m_Entry = nullptr;
};

// A primitive that the frame needs for the first time.
struct vDirectPrepareRecord {
    vPrimitive* m_Primitive = nullptr;
    vRstMesh::Desc m_Desc;
    vDrawRecorder m_Recorder;
    uint32_t m_Mesh = 0;
};

// The same for ray tracing.
struct vDirectRTPrepareRecord {
    vPrimitive* m_Primitive = nullptr;  // null once its preparation has failed
    vRTMesh::Desc m_Desc;
};

struct vDirectRTInstance {
    vMaterial* m_Material = nullptr;
    vPrimitive* m_Primitive = nullptr;
    uint32_t m_Matrix = 0;
    uint32_t m_Entry = 0;  // index of the display-list entry
};

// What the rays of one display list hit. Kept from frame to frame, by display-list entry.
struct vDirectPassMaterialTable {
    vDisplayList* m_DisplayList = nullptr;
    vMaterialTable* m_MaterialTable = nullptr;  // null for a pass without rays
    const vRenderPassDesc* m_PassDesc = nullptr;
    uint32_t m_Version = 0xFFFFFFFF;
    bool m_HasShaderBindingTable = false;
};
