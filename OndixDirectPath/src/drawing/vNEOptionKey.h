#pragma once
#include <compare>
#include <cstdint>
#include <vector>

// Key of the maps that number combinations of shader options: ids compare unsigned, then the values one by
// one.
struct vNEOptionKey {
    uint32_t m_Id = 0;
    std::vector<int32_t> m_Values;

    auto operator<=>(const vNEOptionKey&) const = default;
};
