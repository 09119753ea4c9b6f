#pragma once
#include <Arbor/KelRurColor.h>

#include "drawing/vDirectMaterialKey.h"

// What holds for the retained scene's own materials and for those of the host alike.
namespace vDirectMaterialRules {

// Records of the retained scene have odd numbers; the volatile path has the even ones.
inline int32_t GetProbeIndex(int32_t slot) {
    return slot >= 0 ? 2 * slot + 1 : -1;
}

inline KelRurColorf GetColor(const vDirectMaterialKey& key) {
    const auto channel = [&key](uint32_t shift) {
        return static_cast<float>(key.m_Color >> shift & 0xFF) / 255.0f;
    };
    return {channel(24), channel(16), channel(8), channel(0)};
}

inline bool IsBlack(const KelRurColorf& color) {
    return color.m_Red == 0 && color.m_Green == 0 && color.m_Blue == 0;
}

}  // namespace vDirectMaterialRules
