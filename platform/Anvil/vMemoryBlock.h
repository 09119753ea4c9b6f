#pragma once
#include <OndixKernel/vAllocators.h>

#include <cstdint>
#include <memory>

struct vMemoryDeleter {
    void operator()(void* block) const { ONK::DefaultAllocator::Free(block); }
};

// The bytes of one GPU object.
using vMemoryBlock = std::unique_ptr<uint8_t[], vMemoryDeleter>;

namespace vMemory {

// Null when memory runs out. For those who write all of it.
vMemoryBlock AllocateUnset(uint64_t size);

// Null when memory runs out. Large blocks cost nothing until they are written, so unused levels, layers and
// render targets are cheap.
vMemoryBlock AllocateZeroed(uint64_t size);

}  // namespace vMemory

struct vPictureMemoryDeleter {
    void operator()(uint8_t* block) const;

    uint64_t m_Size = 0;
};

// Texels of pictures. Their large blocks come and go with each picture that a host makes, and the system
// would take longer to give them, page by page, than a small picture takes to draw. So those given back wait
// for the next ones of their size: at most 160 MB, what a picture of 2560 x 1440 needs. The heap may keep
// some of those that no longer wait, too.
using vPictureMemory = std::unique_ptr<uint8_t[], vPictureMemoryDeleter>;

// As AllocateZeroed, from any thread.
vPictureMemory AllocatePictureMemory(uint64_t size);
