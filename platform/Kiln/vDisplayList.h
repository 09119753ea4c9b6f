#pragma once
#include <Anvil/vRenderStates.h>
#include <Kiln/vCamera.h>
#include <Kiln/vPacket.h>
#include <Kiln/vRayTracing.h>
#include <OndixKernel/vPointers.h>
#include <OndixKernel/vUInt128.h>

#include <cstdint>
#include <vector>

class vxRenderBatch;

// What culling systems and renderables must know of a pass.
struct vRenderPassDesc {
    enum Flag : uint32_t {
        eOcclusionResults = 1u << 2,
        eRayTraced = 1u << 3,  // takes no volatile geometry
        eShaderBindingTable = 1u << 4,
        ePickId = 1u << 5,  // the push constants carry the pick id
    };

    uint32_t m_Flags = 0;
};

// How a pass wants its draws sorted.
struct vSortOrder {
    enum Type : uint8_t { BackToFront = 0, FrontToBack = 1, StateSort = 2, None = 3 };  // None: as called
};

// Ranks a run of packets.
struct vSortKeyEntry {
    ONK::vUInt128 m_Key;
    uint32_t m_FirstPacket = 0;
    uint32_t m_PacketCount = 0;
};

// One pass seen through one camera: what it draws and, once the culling systems have filled it, the draws.
// The push context owns it and uses it again. Main thread.
class vDisplayList {
public:
    // False, and nothing added, without material.
    bool AddPacket(const vPacket& packet);
    // Packets that no entry covers are never drawn. The packets may follow their entry.
    void AddSortKey(const vSortKeyEntry& entry, uint32_t passIndex, vxRenderBatch& batch);
    uint32_t GetPacketCount() const { return static_cast<uint32_t>(m_Packets.size()); }
    const vPacket& GetPacket(uint32_t i) const { return m_Packets[i]; }

    // The entries in drawing order, equal keys as their packets were pushed; they cover only packets that
    // exist.
    const std::vector<vSortKeyEntry>& GetSorted();

    // Leaves out the draws none of whose packets is needed: isNeeded(number)
    template <class IsNeeded>
    void KeepOnly(const IsNeeded& isNeeded) {
        std::erase_if(m_Entries, [&](const vSortKeyEntry& entry) {
            uint32_t i = 0;
            while (i < entry.m_PacketCount && !isNeeded(entry.m_FirstPacket + i)) {
                ++i;
            }
            return i == entry.m_PacketCount;
        });
    }

    // Drops the draws and keeps their memory and the description.
    void Clear();

    // Whether an element of that mask is drawn.
    bool Accepts(uint64_t mask) const {
        return (mask & m_FilterMask) != 0 && (mask & m_RequiredMask) == m_RequiredMask;
    }

    ONK::vRefPtr<vCamera> m_Camera;
    uint64_t m_FilterMask = 0;
    uint64_t m_RequiredMask = 0;
    uint32_t m_CameraIndex = 0xFFFFFFFF;  // none
    uint32_t m_Height = 0;                // 0: the support's
    uint32_t m_Width = 0;
    vSortOrder::Type m_SortOrder = vSortOrder::None;
    uint32_t m_GammaToLinear = 0;
    // Only what the pass itself asks for is claimed.
    vRasterizerState::Desc m_RasterizerOverride;
    vDepthStencilState::Desc m_DepthStencilOverride;
    vBlendState::Desc m_BlendOverride;
    vRenderPassDesc m_PassDesc;
    uint32_t m_RayTracingPassId = 0;
    bool m_AreEdgesDrawn = false;  // with the pass before it
    vMark m_Mark;                  // of the packets that are added next
    vMaterialTable m_MaterialTable;
    vShaderBindingTable* m_ShaderBindingTable = nullptr;

private:
    std::vector<vPacket> m_Packets;
    std::vector<vSortKeyEntry> m_Entries;
    bool m_IsSorted = true;
};
