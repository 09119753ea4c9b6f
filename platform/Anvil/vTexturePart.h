#pragma once
#include <cstdint>

// Part of a texture that is read or written. Texture 0: there is none.
struct vTexturePart {
    static vTexturePart GetWhole(uint32_t texture) { return {texture, 0, kAll, 0, kAll}; }

    static constexpr uint32_t kAll = 0xFFFFFFFF;  // up to the last one

    uint32_t m_Texture = 0;
    uint32_t m_FirstLevel = 0;
    uint32_t m_LevelCount = 1;
    uint32_t m_FirstLayer = 0;
    uint32_t m_LayerCount = 1;
};
