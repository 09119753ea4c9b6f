#include "Kiln/vDrawMemory.h"

vDrawValues& vDrawMemory::AddValues() {
    if (m_ValueCount == m_Values.size()) {
        m_Values.emplace_back();
    }
    vDrawValues& values = m_Values[m_ValueCount++];
    values = {};
    return values;
}

void vDrawMemory::Clear() {
    constexpr uint32_t kMostSmallPasses = 1000;  // a frame has some dozens, most of them with few draws
    m_SmallPasses = m_ValueCount < m_Values.size() / 4 ? m_SmallPasses + 1 : 0;
    if (m_SmallPasses == kMostSmallPasses) {
        *this = {};
    }
    m_Draws.clear();
    m_ValueCount = 0;
}
