#pragma once
#include <Anvil/vCmdGroupManager.h>

#include <array>
#include <cstdint>

class vMaterial;

// One draw, as renderables push it into a display list. The material isn't counted: it lives until the
// request has run.
struct vPacket {
    vMaterial* m_Material = nullptr;
    std::uint32_t m_Matrix = 0;          // render matrix
    std::uint32_t m_StatesOverride = 0;  // vStatesOverride
    std::uint32_t m_StateGroup = 0;      // id of a vStateGroup
    vRstAction m_Action = 0;             // run before the draw
    std::uint32_t m_Mesh = 0;            // 0: only the action
    std::uint32_t m_MeshKey = 0;
    std::uint64_t m_DrawCommand = 0;
    std::uint32_t m_OrderKey = 0;
    std::uint32_t m_GeometryIndex = 0;
    std::array<std::uint32_t, 4> m_Constants = {};
    std::uint8_t m_ConstantCount = 0;
    std::uint8_t m_GeometryIndexHigh = 0;
};

// Values that the shaders get with this draw alone. The value -1 takes them away.
void PushConstants(vPacket& packet, std::uint32_t value);
void PushConstants(vPacket& packet, const float* color);  // 4
