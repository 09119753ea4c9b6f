#pragma once
#include <Anvil/vSampler.h>
#include <Anvil/vTexelCodec.h>
#include <Anvil/vTexture.h>

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>

// What passes do to textures and buffers besides drawing, for every uncompressed format. Each operation
// checks its handles and ranges; one that gives false changed nothing. From any thread.
class vTextureOperations {
public:
    // A rectangle of one layer of a level; a layer is a cube's face or a volume's slice too.
    struct Region {
        uint32_t m_Texture = 0;
        uint32_t m_Level = 0;
        uint32_t m_Layer = 0;
        uint32_t m_X = 0;
        uint32_t m_Y = 0;
        uint32_t m_Width = vTexture::kAll;  // kAll: up to the edge
        uint32_t m_Height = vTexture::kAll;
    };

    // Layer kAll clears all layers of the level.
    static bool Clear(uint32_t texture, uint32_t level, uint32_t layer, const std::array<float, 4>& rgba);
    // What isn't given stays.
    static bool Clear(uint32_t texture, uint32_t level, uint32_t layer, std::optional<float> depth,
                      std::optional<uint8_t> stencil);

    // Scales when the sizes differ and converts between the formats. Colours and depths don't mix, neither do
    // integers and other numbers; both kinds always take the nearest texel.
    static bool Blit(const Region& source, const Region& destination, vFilter::Type filter);
    static bool Resolve(const Region& source, const Region& destination);

    // Moves depths of the first level to where the surfaces lie that they belong to: `texels` holds them from
    // one texel of a row on.
    static void FindSurfaces(uint32_t texture, uint32_t layer, uint32_t x, uint32_t y,
                             std::span<vTexel> texels);

    // Depths of surfaces, and by how much they change to the next column and row. Cleared ones are as far
    // away as can be.
    struct SurfaceRow {
        float* m_Depths;
        float* m_SlopesX;
        float* m_SlopesY;
    };
    // Gives each of those rows of a layer, between those beside it. At the edge these are the row itself.
    // size: rows and columns that count. On several threads
    using TakeRow = std::function<void(uint32_t y, const std::array<SurfaceRow, 3>& rows)>;
    static bool ReadSurfaces(uint32_t texture, uint32_t layer, uint32_t size, uint32_t firstRow,
                             uint32_t endRow, const TakeRow& take);
    // Until the layer is cleared, nobody needs more of its surfaces than their depths: another layer that is
    // drawn may have their memory.
    static void ReleaseSurfaces(uint32_t texture, uint32_t layer);

    // All levels after the first.
    static bool GenerateMips(uint32_t texture);

    // Repeats the value's four bytes.
    static bool ClearBuffer(uint32_t buffer, uint64_t offset, uint64_t size, uint32_t value);
};
