#pragma once
#include <Anvil/vDrawProgram.h>
#include <Anvil/vSampler.h>
#include <Anvil/vTexturePart.h>

#include <array>
#include <cstdint>
#include <memory>

// A texture as programs of the software device read it. Made once for a draw, as a part of its constants: the
// texture stays alive with it, and any thread may sample. The colours are in linear space; those of a texture
// that is missing, or compressed as BC6H or BC7, are (0, 0, 0, 1).
class vTextureSampler {
public:
    using Float4 = std::array<float, 4>;

    // Where to sample. Row 0 lies at v = 0.
    struct Place {
        float m_U = 0;  // of a cube: the direction
        float m_V = 0;
        float m_W = 0;
        uint32_t m_Layer = 0;  // of an array, or cube of an array of cubes
    };

    // Where to sample a group of texels, of each value an array, and the same for the texels to the right of
    // them and in the next row. Without those (null) the group is read from the first level.
    struct Places {
        const float* m_U;
        const float* m_V;
        const float* m_RightU = nullptr;
        const float* m_RightV = nullptr;
        const float* m_NextU = nullptr;
        const float* m_NextV = nullptr;
    };
    static constexpr uint32_t kGroup = vDrawProgram::Texels::kMost;  // the most texels of one
    // Red, green, blue and alpha of a group.
    using Colors = std::array<vDrawProgram::Texels::Each<float>, 4>;

    vTextureSampler() = default;
    // isTarget: the draws also write the texture. They see it as it was before them.
    vTextureSampler(const vTexturePart& part, const vSampler::Desc& sampler, bool isTarget = false);

    bool HasTexture() const { return m_Source != nullptr; }
    const vSampler::Desc& GetSampler() const { return m_Sampler; }
    // Whether it samples smaller ones.
    bool HasLevels() const;
    // Of the first level; 0 without texture.
    uint32_t GetWidth() const;
    uint32_t GetHeight() const;

    // From the level that the distance to the places of the neighbouring texels asks for.
    Float4 Sample(const Place& place, const Place& right, const Place& next) const;
    Float4 Sample(const Place& place, float level = 0) const;
    // The same for a group of texels, from one layer. first: of the colours that are set
    void SampleGroup(const Places& places, uint32_t layer, uint32_t count, Colors& colors,
                     uint32_t first = 0) const;
    // The same for a cube, from its first level. Of the directions an array for each axis.
    void SampleCube(const std::array<const float*, 3>& directions, uint32_t count, Colors& colors) const;
    // Texels of the first level, side by side, all inside of the texture.
    void LoadRow(uint32_t x, uint32_t y, size_t count, Float4* colors) const;
    // The texel itself; outside of the texture all zero.
    Float4 Load(uint32_t x, uint32_t y, uint32_t layer = 0, uint32_t level = 0) const;

private:
    struct Source;

    bool _SampleRows(const Places& places, uint32_t layer, uint32_t count,
                     const std::array<float*, 4>& colors) const;
    bool _SampleRow(const int32_t* x, int32_t y, uint32_t layer, uint32_t count,
                    const std::array<float*, 4>& colors) const;

    std::shared_ptr<const Source> m_Source;
    vSampler::Desc m_Sampler;
};
