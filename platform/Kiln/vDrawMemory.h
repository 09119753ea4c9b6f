#pragma once
#include <Anvil/vDrawState.h>
#include <Anvil/vSoftwareDevice.h>
#include <Kiln/programs/vMaterialProgram.h>

#include <cstddef>
#include <cstdint>
#include <deque>
#include <vector>

// What the draws of a pass lie in. Ten thousand parts take some 50 MB, which the system is slow to give and
// to take back; so a view keeps them from one pass to the next.
class vDrawMemory {
public:
    // They stay where they are until Clear.
    vDrawValues& AddValues();
    // At the end of a pass. Memory that a long row of passes had little use for is given back.
    void Clear();

    std::vector<vSoftwareDevice::Draw> m_Draws;
    std::vector<vDrawState> m_States;  // the device's

private:
    std::deque<vDrawValues> m_Values;
    size_t m_ValueCount = 0;  // in use
    uint32_t m_SmallPasses = 0;
};
