#pragma once
#include <cstdint>

// Memory of one graphics card, as the engine reports it.
struct RurVRAMRecord {
    uint64_t m_Sizes[3] = {};
    uint32_t m_Values[2] = {};
};

struct RurVRAMStatus {
    RurVRAMRecord m_Records[8];
    uint32_t m_Count = 0;
};
