#pragma once
#include <Anvil/vDataBlob.h>
#include <Anvil/vTextureFormat.h>

#include <array>
#include <cstdint>

// Descriptions of textures and of the data that fill them; plain values.
struct vTexture {
    enum Type : uint32_t {
        Type1D = 0,  // also "no type"
        Type2D = 1,  // arrays too
        TypeCube = 2,
        Type3D = 3,
    };

    enum Usage : uint32_t {
        UsageDefault = 0x47,
        UsageGenerateMips = 0x67,
    };

    // What output channel reads which component, red first.
    using Swizzle = std::array<uint8_t, 4>;
    static constexpr Swizzle kIdentitySwizzle = {0, 1, 2, 3};
    static constexpr Swizzle kRedBlueSwizzle = {2, 1, 0, 3};
    static constexpr Swizzle kRedOnlySwizzle = {0, 0, 0, 0};  // of grey pictures, which are opaque

    struct ExternalGLSource {
        uint64_t m_Context = 0;
        uint64_t m_Texture = 0;
        std::array<uint64_t, 2> m_Values = {};
        uint32_t m_Target = 0;

        bool operator==(const ExternalGLSource&) const = default;
    };

    struct ExternalVKSource {
        uint64_t m_Memory = 0;
        uint32_t m_HandleType = 0;
        uint64_t m_Size = 0;
        uint64_t m_Offset = 0;
        uint64_t m_WaitSemaphore = 0;
        uint64_t m_SignalSemaphore = 0;  // or -1
        uint8_t m_Form = 0;

        bool operator==(const ExternalVKSource&) const = default;
    };

    struct ResourceDesc {
        ResourceDesc() = default;
        ResourceDesc(Type type, vTextureFormat::Type format, uint32_t usage, uint32_t width, uint32_t height,
                     uint32_t depth, uint32_t mipCount, bool generateMips)
            : m_Width(width),
              m_Height(height),
              m_Depth(depth),
              m_Type(type),
              m_Usage(usage),
              m_Format(format),
              m_MipCount(mipCount),
              m_GenerateMips(generateMips) {}

        bool operator==(const ResourceDesc&) const = default;

        uint32_t m_Width = 0;
        uint32_t m_Height = 0;
        uint32_t m_Depth = 0;  // layers of an array or cube, depth of a volume; 0 counts as 1
        Type m_Type = Type2D;
        uint32_t m_Usage = UsageDefault;
        vTextureFormat::Type m_Format = vTextureFormat::None;
        uint32_t m_MipCount = 1;  // 0 = the full chain
        uint32_t m_SampleCount = 1;
        Swizzle m_Swizzle = kIdentitySwizzle;
        uint8_t m_GenerateMips = 0;             // levels after the given ones are made by the core
        std::array<uint32_t, 4> m_Sparse = {};  // the fourth is 1 for a sparse texture
        ExternalGLSource m_ExternalGL;
        ExternalVKSource m_ExternalVK;
    };

    static constexpr uint32_t kAll = 0xFFFFFFFF;

    // Bytes lie level by level, in a level layer by layer, with packed rows. A cube has six layers (faces)
    // for each one of its description, a volume has its slices.
    struct TransferDesc {
        vDataBlob m_Data;
        uint32_t m_FirstLevel = 0;
        uint32_t m_LevelCount = kAll;
        uint32_t m_FirstLayer = 0;
        uint32_t m_LayerCount = kAll;
        bool m_GenerateMipmaps = false;
    };

    // One mip level: its size in texels and its number of two-dimensional images.
    struct LevelExtent {
        uint32_t m_Width = 0;
        uint32_t m_Height = 0;
        uint64_t m_Layers = 0;
    };

    // Levels that come with the data.
    static uint32_t GetGivenLevelCount(const ResourceDesc& desc);
    // Levels in memory: a texture of one level that has its mips generated holds the full chain.
    static uint32_t GetLevelCount(const ResourceDesc& desc);
    // All zero for a level that the texture doesn't have.
    static LevelExtent GetLevelExtent(const ResourceDesc& desc, uint32_t level);
    // Bytes of a row of texels, or of a row of blocks.
    static uint64_t GetRowSize(const ResourceDesc& desc, uint32_t level);
    // Bytes of one two-dimensional image. Sizes beyond 64 bits give the largest number.
    static uint64_t GetImageSize(const ResourceDesc& desc, uint32_t level);
    // Bytes of all layers of the level.
    static uint64_t GetBufferSize(const ResourceDesc& desc, uint32_t level);
};
