#pragma once

#include <cstddef>
#include <cstdint>

namespace ONK {

// The published 32-bit MurmurHash3. Names and table keys of the system are looked up by it, always with seed
// 0.
uint32_t MurmurHash3_x86_32(const void* data, size_t byteCount, uint32_t seed);

}  // namespace ONK
