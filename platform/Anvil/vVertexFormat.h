#pragma once
#include <array>
#include <cstdint>

// How the numbers of a vertex attribute are stored, for each format that a layout may name.
struct vVertexFormat {
    // Numbers that the format doesn't have are left as they are.
    using Read = void (*)(const uint8_t* bytes, std::array<float, 4>& values);

    // Null for a number that is no format.
    static const vVertexFormat* Find(uint32_t format);

    Read m_Read;
    uint32_t m_Components;
    uint32_t m_Size;
};
