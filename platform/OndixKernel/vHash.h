#pragma once

#include <cstddef>
#include <cstdint>

namespace ONK {

// The published 32-bit MurmurHash3. Names and table keys of the system are looked up by it, always with seed
// 0.
uint32_t MurmurHash3_x86_32(const void* data, size_t byteCount, uint32_t seed);

// Goes on with a hash by one more value of up to 32 bits, or by another hash. For what only this process
// compares.
constexpr uint64_t Mix(uint64_t hash, uint64_t value) {
    hash = (hash ^ value) * 0x9E3779B97F4A7C15u;
    return hash ^ hash >> 32;
}

}  // namespace ONK
