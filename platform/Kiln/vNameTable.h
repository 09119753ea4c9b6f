#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

// Finds the index of a name in a fixed list, built at compile time. It looks at three characters and the
// length, then compares once: keys are looked up for every member of every text.
template <size_t N>
class vNameTable {
public:
    constexpr explicit vNameTable(const std::array<std::string_view, N>& names) : m_Names(names) {
        for (size_t i = 0; i < N; ++i) {
            size_t slot = _Hash(names[i]);
            while (m_Slots[slot] != 0) {
                slot = (slot + 1) % kSlots;
            }
            m_Slots[slot] = static_cast<uint8_t>(i + 1);
        }
    }

    // -1 for a name that isn't in the list.
    constexpr int32_t Find(std::string_view name) const {
        for (size_t slot = _Hash(name); m_Slots[slot] != 0; slot = (slot + 1) % kSlots) {
            const int32_t i = m_Slots[slot] - 1;
            if (m_Names[i] == name) {
                return i;
            }
        }
        return -1;
    }
    constexpr std::string_view GetName(size_t i) const { return m_Names[i]; }

private:
    static_assert(N < 255);
    static constexpr size_t kSlots = 512;

    static constexpr size_t _Hash(std::string_view name) {
        if (name.empty()) {
            return 0;
        }
        const auto at = [name](size_t i) { return static_cast<unsigned char>(name[i]); };
        return (name.size() * 11 + at(0) * 31 + at(name.size() / 2) * 149 + at(name.size() - 1) * 7) % kSlots;
    }

    std::array<std::string_view, N> m_Names;
    std::array<uint8_t, kSlots> m_Slots{};
};
