#pragma once
#include <locale.h>

#include <cstdint>

// Number of the calling thread, unique among the threads that ever asked; compared for equality only.
uint32_t _Thrd_id();

// The 15-bit generator behind every reproducible random table. An object, so that the process's own generator
// is left alone and equal seeds give equal tables.
class Random15 {
public:
    explicit Random15(uint32_t seed = 1) : m_State(seed) {}

    void Seed(uint32_t seed) { m_State = seed; }
    // 0 to 32767
    int Next() {
        m_State = m_State * 214013u + 2531011u;
        return static_cast<int>((m_State >> 16) & 0x7FFFu);
    }

private:
    uint32_t m_State;
};

// While it lives, the calling thread prints and reads numbers with a decimal point, whatever the user's
// locale.
class NumericLocaleScope {
public:
    NumericLocaleScope();
    ~NumericLocaleScope();
    NumericLocaleScope(const NumericLocaleScope&) = delete;
    NumericLocaleScope& operator=(const NumericLocaleScope&) = delete;

private:
    locale_t m_Former;
    locale_t m_Own;
};
