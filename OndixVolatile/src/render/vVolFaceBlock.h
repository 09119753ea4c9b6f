#pragma once
#include <array>
#include <cstdint>
#include <cstring>
#include <optional>

class KelVizVertexBuffer;

// An index that needn't be aligned.
template <class T>
struct vVolPackedIndex {
    operator uint32_t() const {
        T value;
        std::memcpy(&value, m_Bytes, sizeof(T));
        return value;
    }

    uint8_t m_Bytes[sizeof(T)];
};

// The packed block in which the host describes a face's triangles, read without its rules: the block has no
// alignment. Points into the block, which must stay as long as this is used.
struct vVolFaceBlock {
    // An empty face for null.
    explicit vVolFaceBlock(const uint8_t* block);

    // Numbers of 32 bits that needn't be aligned.
    struct Lengths {
        const uint8_t* m_Data = nullptr;
        uint32_t m_Count = 0;

        uint32_t operator[](uint32_t i) const;
        uint64_t GetSum() const;
    };

    KelVizVertexBuffer* m_VertexBuffer = nullptr;  // the face's own, may be null
    std::optional<std::array<float, 3>> m_Normal;  // one for all vertices
    uint32_t m_IndexSize = 4;                      // bytes: 1, 2 or 4
    bool m_AreVertexNumbers = false;               // else offsets into an array of three floats a vertex
    uint32_t m_TriangleCount = 0;
    Lengths m_StripLengths;
    Lengths m_FanLengths;
    // Back to back in their size, not aligned; null where there are none.
    const uint8_t* m_Triangles = nullptr;
    const uint8_t* m_Strips = nullptr;
    const uint8_t* m_Fans = nullptr;
};
