#include "Kiln/vSortKey.h"

#include "Kiln/vDisplayList.h"

#include <algorithm>
#include <bit>

namespace {

// Orders floats as unsigned numbers.
uint32_t GetOrderedBits(float value) {
    constexpr uint32_t kSign = 0x80000000;
    const uint32_t bits = std::bit_cast<uint32_t>(value + 0.0f);  // -0 and 0 are equal
    return (bits & kSign) != 0 ? ~bits : bits | kSign;
}

// Brings the draws of one material together, and among them those of one matrix.
uint32_t GetStateBits(const vMaterial* material, uint32_t matrix) {
    const uint64_t address = reinterpret_cast<std::uintptr_t>(material);
    return static_cast<uint32_t>(((address * 0x9E3779B97F4A7C15u) >> 44) << 12) | (matrix & 0xFFF);
}

// 56 bits. Beside a depth or a state the sequence only breaks ties, in 24 bits.
uint64_t GetRank(uint8_t sortOrder, const vMaterial* material, uint32_t matrix, float depth,
                 uint32_t sequence) {
    const uint64_t tie = std::min<uint32_t>(sequence, 0xFFFFFF);
    switch (sortOrder) {
        case vSortOrder::BackToFront:
            return uint64_t{~GetOrderedBits(depth)} << 24 | tie;
        case vSortOrder::FrontToBack:
            return uint64_t{GetOrderedBits(depth)} << 24 | tie;
        case vSortOrder::StateSort:
            return uint64_t{GetStateBits(material, matrix)} << 24 | tie;
        default:
            return uint64_t{sequence} << 24;
    }
}

}  // namespace

ONK::vUInt128 vSortKey::Generate(uint16_t scissorKey, uint32_t decalKey, uint8_t sortOrder,
                                 const vMaterial* material, uint32_t matrix, float depth, uint32_t sequence,
                                 uint8_t layer, uint8_t, bool, bool, uint16_t drawLayer, uint32_t) {
    return {uint64_t{scissorKey} << 48 | uint64_t{decalKey} << 16 | drawLayer,
            uint64_t{layer} << 56 | GetRank(sortOrder, material, matrix, depth, sequence)};
}

void vSortKey::GenerateDirect(ONK::vUInt128& key, uint32_t, uint8_t sortOrder, const vMaterial* material,
                              uint32_t matrix, float depth, uint32_t orderKey, uint8_t priority, uint32_t,
                              uint8_t) {
    key = Generate(0, 0, sortOrder, material, matrix, depth, orderKey, priority, 0, false, false, 1, 0);
}

void vSortKey::GenerateUnifiedVolDirect(ONK::vUInt128& key, uint32_t, uint32_t, uint8_t sortOrder,
                                        const vMaterial* material, uint32_t matrix, float depth, uint32_t,
                                        uint8_t priority, uint32_t, bool, bool, uint8_t, uint32_t orderKey,
                                        bool) {
    key = Generate(0, 0, sortOrder, material, matrix, depth, orderKey, priority, 0, false, false, 1, 0);
}
