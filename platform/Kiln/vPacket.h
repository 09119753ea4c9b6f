#pragma once
#include <Anvil/vCmdGroupManager.h>

#include <array>
#include <cstdint>

class vMaterial;

// How the map of highlighted elements shows a draw.
struct vMark {
    uint8_t m_Color = 0;          // number of vPushContext's; 0: that of all marks
    uint8_t m_Outline = 0;        // those of greater numbers lie over it; what has the same number shares it
    bool m_IsOverScene = false;   // the edges around it aren't its own
    bool m_HasOnlyLines = false;  // no faces share its outline
    bool m_IsCapped = false;      // where planes cut it
    bool m_IsGlass = false;       // it hides nothing that lies behind it
    uint32_t m_Glass = 0;         // of glass: its bit in vHighlightMap, where the draw writes that
};

// One draw, as renderables push it into a display list. The material isn't counted: it lives until the
// request has run.
struct vPacket {
    vMaterial* m_Material = nullptr;
    uint32_t m_Matrix = 0;          // render matrix
    uint32_t m_StatesOverride = 0;  // vStatesOverride
    uint32_t m_StateGroup = 0;      // id of a vStateGroup
    vRstAction m_Action = 0;        // run before the draw
    uint32_t m_Mesh = 0;            // 0: only the action
    uint32_t m_MeshKey = 0;
    uint64_t m_DrawCommand = 0;
    uint32_t m_OrderKey = 0;
    uint32_t m_GeometryIndex = 0;
    uint32_t m_Part = 0;  // the same for all draws of one part; 0: it has no faces, or isn't told
    std::array<uint32_t, 4> m_Constants = {};
    uint8_t m_ConstantCount = 0;
    uint8_t m_GeometryIndexHigh = 0;
    vMark m_Mark;  // the display list's
};

// Values that the shaders get with this draw alone. The value -1 takes them away.
void PushConstants(vPacket& packet, uint32_t value);
void PushConstants(vPacket& packet, const float* color);  // 4
