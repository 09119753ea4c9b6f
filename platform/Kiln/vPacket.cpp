/*
 * Writes a draw's own shader constants into its packet, one integer or four floats kept bit for
 * bit, in place of the earlier ones.
 */
#include "Kiln/vPacket.h"

#include <algorithm>
#include <bit>

void PushConstants(vPacket& packet, uint32_t value) {
    constexpr uint32_t kNone = 0xFFFFFFFF;
    packet.m_Constants = {value == kNone ? 0 : value};
    packet.m_ConstantCount = value == kNone ? 0 : 1;
}

void PushConstants(vPacket& packet, const float* color) {
    std::transform(color, color + 4, packet.m_Constants.begin(),
                   [](float component) { return std::bit_cast<uint32_t>(component); });
    packet.m_ConstantCount = 4;
}
