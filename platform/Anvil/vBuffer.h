#pragma once
#include <cstdint>

// Descriptions of GPU buffers; plain values.
struct vBuffer {
    // Only the size and the initial data have an effect.
    struct Desc {
        uint64_t m_Size = 0;
        uint32_t m_Kind = 0;    // 0 vertex, 3 index or read-only data, 5 unordered
        uint32_t m_Usage = 0;   // 1 updated or read-only data, 2 index data and clipping volumes
        uint32_t m_Access = 0;  // 1 for clipping volumes
        uint8_t m_Dynamic = 0;
        const void* m_Data = nullptr;  // read before the creation returns
        uint64_t m_DataSize = 0;
        uint32_t m_Mask = 0;
    };

    struct Region {
        uint32_t m_Buffer = 0;
        uint64_t m_Offset = 0;
        uint64_t m_Size = 0;
    };
};
