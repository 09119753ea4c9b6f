/*
 * Unpacks a face's byte block into counts and pointers without copying the indices. One cursor
 * runs from the flags through the optional fields to the indices, so the order of reads is the
 * layout itself and must not change. Lengths are decoded later, on access.
 */
#include "render/vVolFaceBlock.h"

#include <cstring>

namespace {

enum Flag : uint32_t {
    eTriangles = 1u << 0,
    eStrips = 1u << 1,
    eFans = 1u << 2,
    eNormal = 1u << 3,
    e8BitIndices = 1u << 4,
    e16BitIndices = 1u << 5,
    eVertexNumbers = 1u << 6,
    e32BitIndices = 1u << 7,
    eVertexBuffer = 1u << 9,
};

template <class T>
T Read(const uint8_t*& position) {
    T value;
    std::memcpy(&value, position, sizeof(T));
    position += sizeof(T);
    return value;
}

// The widest flag wins when several are set; without one, indices take 4 bytes.
uint32_t GetIndexSize(uint32_t flags) {
    return flags & e32BitIndices ? 4 : flags & e16BitIndices ? 2 : flags & e8BitIndices ? 1 : 4;
}

}  // namespace

uint32_t vVolFaceBlock::Lengths::operator[](uint32_t i) const {
    const uint8_t* position = m_Data + size_t{i} * sizeof(uint32_t);
    return Read<uint32_t>(position);
}

// Summed in 64 bits, as two lengths of 0x80000000 would wrap to 0 in 32.
uint64_t vVolFaceBlock::Lengths::GetSum() const {
    uint64_t sum = 0;
    for (uint32_t i = 0; i < m_Count; ++i) {
        sum += (*this)[i];
    }
    return sum;
}

vVolFaceBlock::vVolFaceBlock(const uint8_t* block) {
    if (!block) {
        return;
    }
    const uint8_t* position = block;
    const auto flags = Read<uint32_t>(position);
    if (flags & eVertexBuffer) {
        m_VertexBuffer = Read<KelVizVertexBuffer*>(position);
    }
    if (flags & eNormal) {
        m_Normal = Read<std::array<float, 3>>(position);
    }
    m_IndexSize = GetIndexSize(flags);
    m_AreVertexNumbers = (flags & eVertexNumbers) != 0;
    m_TriangleCount = flags & eTriangles ? Read<uint32_t>(position) : 0;
    m_StripLengths.m_Count = flags & eStrips ? Read<uint32_t>(position) : 0;
    m_FanLengths.m_Count = flags & eFans ? Read<uint32_t>(position) : 0;
    // The cursor isn't moved past the strips below, so fans behind strips need this offset, in
    // bytes from the block's start.
    const bool hasFanOffset = (flags & eStrips) && (flags & eFans);
    const uint32_t fanOffset = hasFanOffset ? Read<uint32_t>(position) : 0;
    // With 2 triangles, 1 strip, 16-bit indices and no buffer or normal, the lengths start at byte
    // 12, triangles at 16, strips at 28.
    for (Lengths* lengths : {&m_StripLengths, &m_FanLengths}) {
        lengths->m_Data = position;
        position += size_t{lengths->m_Count} * sizeof(uint32_t);
    }
    if (flags & eTriangles) {
        m_Triangles = position;
        position += size_t{m_TriangleCount} * 3 * m_IndexSize;
    }
    if (flags & eStrips) {
        m_Strips = position;
    }
    if (flags & eFans) {
        m_Fans = hasFanOffset ? block + fanOffset : position;
    }
}
