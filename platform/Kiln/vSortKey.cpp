/*
 * Packs what decides the draw order into one 128-bit number, so that sorting a pass takes plain
 * comparisons. Both kinds of draws end in MakeKey, which sets the fields side by side, and differ
 * in how they fill the lower 56 bits, the rank. Those bits hold a depth with tie-breakers or, in
 * passes without depth order, a sequence.
 */
#include "Kiln/vSortKey.h"

#include "Kiln/vDisplayList.h"

#include <algorithm>
#include <bit>

namespace {

// Orders floats as unsigned numbers.
uint32_t GetOrderedBits(float value) {
    // Negative floats grow in magnitude as their bits grow, so they are inverted; the others move
    // above them. -1 (0xBF800000) becomes 0x407FFFFF and 1 (0x3F800000) becomes 0xBF800000.
    constexpr uint32_t kSign = 0x80000000;
    const uint32_t bits = std::bit_cast<uint32_t>(value + 0.0f);  // -0 and 0 are equal
    return (bits & kSign) != 0 ? ~bits : bits | kSign;
}

// 56 bits. Beside a depth the sequence only breaks ties, in 24 bits.
uint64_t MakeRank(uint32_t first, uint64_t sequence) {
    // A sequence beyond 24 bits is capped, as its upper bits would otherwise change the depth.
    return uint64_t{first} << 24 | std::min<uint64_t>(sequence, 0xFFFFFF);
}

uint64_t GetRank(uint8_t sortOrder, float depth, uint64_t sequence, uint8_t step = 0) {
    switch (sortOrder) {
        case vSortOrder::BackToFront:
            return MakeRank(~GetOrderedBits(depth), sequence);
        case vSortOrder::FrontToBack:
            return MakeRank(GetOrderedBits(depth), sequence);
        default:
            return sequence << 8 | step;
    }
}

ONK::vUInt128 MakeKey(uint32_t scissorKey, uint32_t decalKey, uint16_t drawLayer, bool isAfterScene,
                      uint8_t layer, uint64_t rank) {
    // The decal key must stay below 2^23, or it would run into the scissor key.
    return {uint64_t{scissorKey} << 40 | uint64_t{decalKey} << 17 | uint64_t{drawLayer} << 1 | isAfterScene,
            uint64_t{layer} << 56 | rank};
}

}  // namespace

ONK::vUInt128 vSortKey::Generate(uint32_t scissorKey, uint32_t decalKey, uint8_t sortOrder, const vMaterial*,
                                 uint32_t, float depth, uint64_t sequence, uint8_t layer, uint8_t step, bool,
                                 bool, uint16_t drawLayer, uint32_t) {
    constexpr uint8_t kLastSurfaceLayer = 13;
    // The bit stands above the layer: in draw layer 1, layer 14 comes after scene draws of even
    // priority 255.
    const bool isAfterScene = sortOrder > vSortOrder::FrontToBack && layer > kLastSurfaceLayer;
    return MakeKey(scissorKey, decalKey, drawLayer, isAfterScene, layer,
                   GetRank(sortOrder, depth, sequence, step));
}

void vSortKey::GenerateDirect(ONK::vUInt128& key, uint32_t, uint8_t sortOrder, const vMaterial*, uint32_t,
                              float depth, uint32_t orderKey, uint8_t priority, uint32_t, uint8_t,
                              uint32_t place) {
    constexpr uint32_t kHalf = 0xFFFF;
    uint64_t rank = orderKey & kHalf;
    if (sortOrder <= vSortOrder::FrontToBack) {
        // Depths of parts are rough: 24 bits of them are enough, and leave room for what breaks ties.
        rank |= GetRank(sortOrder, depth, 0) >> 32 << 32 | uint64_t{place & kHalf} << 16;
    } else {
        // Order key 0x00020003 and place 5 give 0x020000050003.
        rank |= uint64_t{orderKey >> 16} << 40 | uint64_t{place & 0xFFFFFF} << 16;
    }
    key = MakeKey(0, 0, 1, false, priority, rank);
}

void vSortKey::GenerateUnifiedVolDirect(ONK::vUInt128& key, uint32_t, uint32_t, uint8_t sortOrder,
                                        const vMaterial* material, uint32_t matrix, float depth, uint32_t,
                                        uint8_t priority, uint32_t, bool, bool, uint8_t, uint32_t orderKey,
                                        bool, uint32_t place) {
    GenerateDirect(key, 0, sortOrder, material, matrix, depth, orderKey, priority, 0, 0, place);
}
