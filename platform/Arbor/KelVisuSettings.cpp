#include <Arbor/KelVisuSettings.h>

#include <algorithm>
#include <iterator>

namespace {

struct Stipple {
    uint16_t m_Pattern;
    uint16_t m_Factor;
};

// From type 1 on: solid, dashed, dotted, dash-dot, dash-dot-dot, long dashes, long dash-dot, wide dots.
constexpr Stipple kStipples[] = {{0xFFFF, 1}, {0x0F0F, 1}, {0x5555, 1}, {0x1C47, 1},
                                 {0x2727, 1}, {0x00FF, 2}, {0x18FF, 2}, {0x1111, 1}};

}  // namespace

constinit KelVisuSettings g_KelVisuSettings;

void KelGetLinetype(int type, uint16_t& pattern, uint16_t& factor, uint16_t& enabled, KelVizDisplayContext*) {
    const Stipple& stipple = kStipples[std::clamp<int>(type, 1, std::size(kStipples)) - 1];
    pattern = stipple.m_Pattern;
    factor = stipple.m_Factor;
    enabled = type >= 2 ? 1 : 0;
}
