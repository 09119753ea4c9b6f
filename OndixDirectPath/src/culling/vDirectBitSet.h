/*
 * Keeps one bit per index in 32-bit words, so that index 37 is bit 5 of word 1; Test and Set don't
 * check the index against the size.
 */
#pragma once
#include <algorithm>
#include <cstdint>
#include <vector>

// Growing set of indices, one bit each, whose words others may read.
class vDirectBitSet {
public:
    uint32_t GetSize() const { return m_Size; }
    // New bits are clear.
    void Resize(uint32_t size) {
        const auto reserved = static_cast<uint32_t>(m_Words.size() * 32);
        // SetAll also sets the unused bits of the last word: after it, growing from 40 to 50 has
        // to clear bits 40 to 49.
        for (uint32_t i = m_Size; i < std::min(size, reserved); ++i) {
            Set(i, false);
        }
        m_Words.resize((size + 31) / 32);
        m_Size = size;
    }
    bool Test(uint32_t i) const { return (m_Words[i / 32] >> i % 32 & 1) != 0; }
    void Set(uint32_t i, bool on = true) {
        const uint32_t bit = 1u << i % 32;
        m_Words[i / 32] = on ? m_Words[i / 32] | bit : m_Words[i / 32] & ~bit;
    }
    void SetAll() { std::ranges::fill(m_Words, 0xFFFFFFFF); }
    uint32_t* GetWords() { return m_Words.data(); }

private:
    std::vector<uint32_t> m_Words;
    uint32_t m_Size = 0;
};
