#pragma once

#include <chrono>

namespace ONK {

// Measures the time since its construction.
class vTimer {
public:
    // In seconds.
    float GetElapsedTime() const { return std::chrono::duration<float>(Clock::now() - m_Start).count(); }

private:
    using Clock = std::chrono::steady_clock;

    Clock::time_point m_Start = Clock::now();
};

}  // namespace ONK
