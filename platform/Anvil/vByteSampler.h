#pragma once
#include <Anvil/vLanes.h>
#include <Anvil/vTexture.h>
#include <Anvil/vTextureSampler.h>

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

// Reads groups of texels from the usual textures: flat ones with channels of eight bits. A vTextureSampler
// has it for them, and keeps the texels.
class vByteSampler {
public:
    struct Level {
        const uint8_t* m_Texels = nullptr;
        uint32_t m_Width = 0;
        uint32_t m_Height = 0;
        uint64_t m_Layers = 0;
        uint64_t m_ImageSize = 0;
    };

    // None for other formats, and for borders.
    static std::optional<vByteSampler> Create(vTextureFormat::Type format, const vTexture::Swizzle& swizzle,
                                              const std::vector<Level>& levels,
                                              const vSampler::Desc& sampler);

    // False when places are so far away from the texture that they have to be read one by one.
    bool SampleGroup(const vTextureSampler::Places& places, uint32_t layer, uint32_t count,
                     const std::array<float*, 4>& colors) const;

private:
    using Floats = vLanes::Floats;
    using Ints = vLanes::Ints;

    // From places to texels, for x and y of a level and x and y of the next one. Places count in steps of
    // 1/256 texel.
    struct LevelPair {
        Floats m_Scales;
        Floats m_Offsets;
        Floats m_Periods;      // the texture comes again after them
        Floats m_Frequencies;  // 0: it doesn't
        Floats m_Folds;        // what comes again is mirrored there
        Floats m_LastPlaces;
        Ints m_Sizes;
        Ints m_WeightMask;
        std::array<const uint8_t*, 2> m_Texels;
        std::array<size_t, 2> m_RowSizes;
        std::array<size_t, 2> m_ImageSizes;
    };

    // What a group shows: of each texel its pair of levels, and the weight of the second one.
    struct GroupLevels {
        std::array<Ints, vTextureSampler::kGroup / 4> m_Pairs;
        std::array<Floats, vTextureSampler::kGroup / 4> m_Weights;
        bool m_IsBetween;  // some have a weight
    };

    // The texels that places lie between, for each value of LevelPair. Weights in steps.
    struct Taps {
        using Each = std::array<int32_t, vTextureSampler::kGroup>;

        std::array<Each, 4> m_First;
        std::array<Each, 4> m_Second;
        std::array<Each, 4> m_Weights;
    };

    vByteSampler() = default;
    void _AddPair(const Level& first, const Level& second, vFilter::Type filter,
                  const vSampler::Desc& sampler);
    bool _FindLevels(const vTextureSampler::Places& places, uint32_t count, GroupLevels& levels) const;
    void _FindTaps(const vTextureSampler::Places& places, const GroupLevels& levels, uint32_t count,
                   Taps& taps) const;
    template <uint32_t texelSize>
    void _MixTexels(const GroupLevels& levels, const Taps& taps, uint64_t image, uint32_t count,
                    const std::array<float*, 4>& colors) const;

    std::vector<LevelPair> m_Pairs;  // the first one for texels that are enlarged
    uint32_t m_TexelSize = 0;
    std::array<uint8_t, 4> m_Channels = {};  // the byte of the texel that each one shows, or kZero, kOne
    uint64_t m_LastLayer = 0;
    vSampler::Desc m_Sampler;
};
