#pragma once
#include <Anvil/vBuffer.h>
#include <OndixKernel/vUInt128.h>

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <variant>
#include <vector>

// Told when a read-back has run; null data when the region no longer lies in its buffer.
struct vReadBackCallback {
    std::function<void(const void* data, uint64_t size)> m_Function;
    std::shared_ptr<void> m_State;  // only kept alive
};

// The values of each kind of command.
struct vDrawCommand {
    uint32_t m_Count = 0;
    uint32_t m_FirstVertex = 0;
};
struct vDrawIndexedCommand {
    uint32_t m_Count = 0;
    uint32_t m_FirstIndex = 0;
    int32_t m_BaseVertex = 0;
    uint32_t m_EndVertex = 0xFFFFFFFF;  // where another mesh begins in the same buffer
};
struct vMemoryBarrierCommand {
    uint32_t m_Flags = 0;
};
struct vClearCommand {
    uint8_t m_Target = 0;
    std::array<float, 4> m_Color = {};
    float m_Depth = 1.0f;
    uint32_t m_Stencil = 0;
    uint16_t m_Layer = 0;
    uint32_t m_Mask = 0;  // 12 = depth and stencil
};
struct vDispatchCommand {
    std::array<int32_t, 3> m_Groups = {};
};
struct vGenerateMipsCommand {
    uint32_t m_Texture = 0;
};
struct vReadBackCommand {
    vBuffer::Region m_Region;
    std::array<vReadBackCallback, 2> m_Callbacks;  // for the first GPU and the linked one
};
// An empty record unbinds.
struct vBindMaterialCommand {
    uint32_t m_CommandGroup = 0;
    uint32_t m_DescriptorSet = 0;
    uint32_t m_SamplerSet = 0;
};

struct vCommand {
    // In the order of the alternatives of m_Values.
    enum class Kind {
        Draw,
        DrawIndexed,
        MemoryBarrier,
        ClearFramebuffer,
        Dispatch,
        GenerateMips,
        ReadBack,
        BindMaterial
    };

    Kind GetKind() const { return static_cast<Kind>(m_Values.index()); }

    ONK::vUInt128 m_Number;
    std::variant<vDrawCommand, vDrawIndexedCommand, vMemoryBarrierCommand, vClearCommand, vDispatchCommand,
                 vGenerateMipsCommand, vReadBackCommand, vBindMaterialCommand>
        m_Values;
};

// Recorded commands in order; base of the recorders and of vxRenderBatch.
class vCommandList {
public:
    void Append(vCommand command) { m_Commands.push_back(std::move(command)); }
    void Clear() { m_Commands.clear(); }
    const std::vector<vCommand>& GetCommands() const { return m_Commands; }

protected:
    std::vector<vCommand> m_Commands;
};
