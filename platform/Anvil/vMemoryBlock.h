#pragma once
#include <OndixKernel/vAllocators.h>

#include <cstdint>
#include <cstdlib>
#include <memory>

struct vMemoryDeleter {
    void operator()(void* block) const { ONK::DefaultAllocator::Free(block); }
};

// The bytes of one GPU object.
using vMemoryBlock = std::unique_ptr<uint8_t[], vMemoryDeleter>;

// Null when memory runs out. For those who write all of it.
vMemoryBlock AllocateUnset(uint64_t size);

// Null when memory runs out. Large blocks cost nothing until they are written, so unused levels, layers and
// render targets are cheap.
vMemoryBlock AllocateZeroed(uint64_t size);
