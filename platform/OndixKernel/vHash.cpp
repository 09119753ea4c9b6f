/*
 * Hashes bytes in blocks of four, then the remaining zero to three, and finally mixes in the
 * length so that every input bit spreads over the result.
 */
#include <OndixKernel/vHash.h>

#include <bit>
#include <cstring>

namespace ONK {

namespace {

uint32_t _Scramble(uint32_t block) {
    return std::rotl(block * 0xcc9e2d51u, 15) * 0x1b873593u;
}

}  // namespace

uint32_t MurmurHash3_x86_32(const void* data, size_t byteCount, uint32_t seed) {
    const auto* bytes = static_cast<const unsigned char*>(data);
    const unsigned char* const blocksEnd = bytes + byteCount / 4 * 4;

    uint32_t hash = seed;
    for (; bytes != blocksEnd; bytes += 4) {
        // Copied, because data may be unaligned.
        uint32_t block;
        std::memcpy(&block, bytes, sizeof(block));
        hash = std::rotl(hash ^ _Scramble(block), 13) * 5 + 0xe6546b64u;
    }

    uint32_t tail = 0;
    // Last byte first: three bytes a, b, c give c << 16 | b << 8 | a. Without a tail, scrambling 0
    // changes nothing.
    for (size_t i = byteCount % 4; i-- > 0;) {
        tail = tail << 8 | bytes[i];
    }
    hash ^= _Scramble(tail);

    hash ^= static_cast<uint32_t>(byteCount);
    hash = (hash ^ hash >> 16) * 0x85ebca6bu;
    hash = (hash ^ hash >> 13) * 0xc2b2ae35u;
    return hash ^ hash >> 16;
}

}  // namespace ONK
