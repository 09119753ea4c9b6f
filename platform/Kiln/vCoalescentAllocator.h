#pragma once
#include <cstdint>
#include <map>

namespace AllocInjection {

// Gives out numbers of slots. The numbers index lists, so the lowest free ones go first.
class vCoalescentAllocator {
public:
    // The first of `size` neighbouring slots.
    uint32_t Alloc(uint32_t size);
    // All slots of the allocation that begins there. Others are ignored.
    void Free(uint32_t slot);

private:
    // First slot to number of slots. Free runs never touch each other; all slots from m_End on are free too.
    std::map<uint32_t, uint32_t> m_Used;
    std::map<uint32_t, uint32_t> m_Free;
    uint32_t m_End = 0;
};

}  // namespace AllocInjection
