#pragma once
#include <Anvil/vMemoryBlock.h>

#include <cstdint>
#include <memory>
#include <vector>

// Descriptions of updates that reach only parts of a texture.
struct vTextureUpdate {
    // One part of a sparse texture. Only the data and their size mean something here, the other words are the
    // host's.
    struct Region {
        const void* m_Data = nullptr;
        uint32_t m_Place[7] = {};
        uint32_t m_Size = 0;
        uint32_t m_Rest[2] = {};
    };
    static_assert(sizeof(Region) == 48);

    // Update of parts of a sparse texture. The regions' data usually lie in the staging buffer, which the
    // description owns; so it moves but isn't copied.
    struct SparseDesc {
        std::unique_ptr<void, vMemoryDeleter> m_Staging;  // of ONK::DefaultAllocator, alignment 16
        uint32_t m_Texture = 0;
        std::vector<Region> m_Regions;
    };
};
