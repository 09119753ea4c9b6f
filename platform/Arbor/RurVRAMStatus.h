#pragma once
#include <cstdint>

// Memory of one graphics card, as the engine reports it.
struct RurVRAMRecord {
    std::uint64_t m_Sizes[3] = {};
    std::uint32_t m_Values[2] = {};
};

struct RurVRAMStatus {
    RurVRAMRecord m_Records[8];
    std::uint32_t m_Count = 0;
};
