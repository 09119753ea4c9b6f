#pragma once
#include <cstdint>

// Description of a writable view of a texture; recorded.
struct vImage {
    struct Desc {
        uint32_t m_Texture = 0;
        uint32_t m_Kind = 0;            // 2 compute, 3 clip map
        uint32_t m_Range = 0xFFFF0000;  // all levels and layers
    };
};
