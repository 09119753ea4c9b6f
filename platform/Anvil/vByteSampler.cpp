/*
 * Samples textures of one to four bytes per texel in groups, four places at a time where it can.
 * Create declines other formats and some wraps, and otherwise precomputes the numbers for each
 * pair of neighbouring levels. SampleGroup then runs three steps in a fixed order: _FindLevels
 * picks a pair and a weight for each place, _FindTaps turns coordinates into texel numbers and
 * weights, and _MixTexels reads and mixes the texels. A false from SampleGroup means that no color
 * was written and the caller must sample in another way.
 */
#include <Anvil/vByteSampler.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <bit>
#include <cstring>

using namespace vLanes;

namespace {

using Words [[gnu::vector_size(16)]] = uint32_t;
using Shorts [[gnu::vector_size(16)]] = uint16_t;
using Bytes [[gnu::vector_size(16)]] = uint8_t;

// What a channel shows when it isn't a byte of the texel.
constexpr uint8_t kZero = 4;
// Slots 4 and 5 of the channels array in _MixTexels, right behind the four bytes of a texel. That
// array and these numbers must change together.
constexpr uint8_t kOne = 5;

constexpr float kSteps = 256;  // weights have eight bits, as on GPUs: a copy texel by texel is exact then
// Places beyond it are read one by one. Steps are whole numbers of 32 bits.
constexpr float kFarthest = 1 << 22;

// To within 1e-6. For 0 and less, and for a NaN, far below any level.
Floats Log2(const Floats& values) {
    constexpr int32_t kMiddle = std::bit_cast<int32_t>(0.70710678f);
    const Ints bits = std::bit_cast<Ints>(values);
    // Subtracting the bits of sqrt(0.5) first makes the exponent step up at 1.41 instead of 2,
    // which keeps the fraction near 1, where the series is good. For 1.5 the exponent is 1 and the
    // fraction 0.75, and the result is 1 - 0.415 = 0.585.
    const Ints exponents = (bits - kMiddle) >> 23;
    const Floats fractions = std::bit_cast<Floats>(bits - (exponents << 23));  // 0.7 .. 1.4
    // log2 as a series in the odd powers of s, where s is at most about 0.17 in size, so four
    // terms are enough.
    const Floats s = (fractions - 1) / (fractions + 1);
    const Floats square = s * s;
    const Floats log2 =
        Convert<Floats>(exponents) +
        s * (2.8853901f + square * (0.96179669f + square * (0.57707802f + square * 0.41219859f)));
    return values > 0 ? log2 : Splat(-1000);
}

// Reads four bytes whatever the texel size, so up to three bytes behind the last texel must be
// readable. Bytes that belong to the next texel are dropped later by m_Channels.
uint32_t Load(const uint8_t* texel) {
    uint32_t bytes;
    std::memcpy(&bytes, texel, sizeof(bytes));
    return bytes;
}

// The mean of two neighbours in a row and of the two below them, times 2^16. Weights in steps.
Floats Mix(const Words& texels, int32_t weightX, int32_t weightY) {
    const Bytes bytes = std::bit_cast<Bytes>(texels);
    // A byte followed by a 0 is a 16-bit number on a little-endian processor. The first eight
    // bytes are the upper row, left texel and then right, and the other eight the lower row.
    const auto first = std::bit_cast<Shorts>(
        __builtin_shufflevector(bytes, Bytes{}, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23));
    const auto second = std::bit_cast<Shorts>(__builtin_shufflevector(
        bytes, Bytes{}, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31));
    // Differences below 0 come right again: the sum fits into 16 bits.
    const Shorts mean = (first << 8) + (second - first) * static_cast<uint16_t>(weightY);
    // The left texel's four channels, widened to 32 bits in the same way; the right texel's
    // follow.
    const Floats left = Convert<Floats>(
        std::bit_cast<Ints>(__builtin_shufflevector(mean, Shorts{}, 0, 8, 1, 9, 2, 10, 3, 11)));
    const Floats right = Convert<Floats>(
        std::bit_cast<Ints>(__builtin_shufflevector(mean, Shorts{}, 4, 12, 5, 13, 6, 14, 7, 15)));
    // The largest result is 255 * 65536, below 2^24, so floats hold it exactly.
    return left * kSteps + (right - left) * static_cast<float>(weightX);
}

}  // namespace

// The pairs keep pointers to the levels' texels, not the bytes, so the texels must outlive the
// sampler. There must be at least one level with at least one layer.
std::optional<vByteSampler> vByteSampler::Create(vTextureFormat::Type format,
                                                 const vTexture::Swizzle& swizzle,
                                                 const std::vector<Level>& levels,
                                                 const vSampler::Desc& sampler) {
    static constexpr struct {
        vTextureFormat::Type m_Format;
        std::array<uint8_t, 4> m_Channels;
    } kFormats[] = {{vTextureFormat::R8, {0, kZero, kZero, kOne}}, {vTextureFormat::RG8, {0, 1, kZero, kOne}},
                    {vTextureFormat::RGB8, {0, 1, 2, kOne}},       {vTextureFormat::BGR8, {2, 1, 0, kOne}},
                    {vTextureFormat::RGBA8, {0, 1, 2, 3}},         {vTextureFormat::BGRA8, {2, 1, 0, 3}}};
    // _FindTaps has no border color and no fold without a period, which these two modes need.
    const auto isOther = [](vWrapMode::Type mode) {
        return mode == vWrapMode::ClampToBorder || mode == vWrapMode::MirrorOnce;
    };
    const auto* const found =
        std::ranges::find_if(kFormats, [&](const auto& known) { return known.m_Format == format; });
    if (found == std::end(kFormats) || isOther(sampler.WrapU) || isOther(sampler.WrapV)) {
        return std::nullopt;
    }
    vByteSampler made;
    made.m_Sampler = sampler;
    made.m_TexelSize = vTextureFormat::GetInfo(format).m_Bytes;
    made.m_LastLayer = levels[0].m_Layers - 1;
    for (size_t c = 0; c < swizzle.size(); ++c) {
        // Joins the swizzle with the byte order of the format, so one lookup per channel remains:
        // entry 0 on BGRA8 gives byte 2, entry 3 on R8 gives kOne.
        made.m_Channels[c] = found->m_Channels[swizzle[c] & 3];
    }
    // Pair 0 is for enlarging, with level 0 on both sides. Pair i + 1 is for reducing and joins
    // level i to the next, the last one to itself. Three levels make four pairs: 0/0, 0/1, 1/2 and
    // 2/2. _FindLevels counts on this order.
    made._AddPair(levels[0], levels[0], sampler.MagFilter, sampler);
    for (size_t i = 0; i < levels.size(); ++i) {
        made._AddPair(levels[i], levels[std::min(i + 1, levels.size() - 1)], sampler.MinFilter, sampler);
    }
    return made;
}

void vByteSampler::_AddPair(const Level& first, const Level& second, vFilter::Type filter,
                            const vSampler::Desc& sampler) {
    constexpr float kNever = 1e30f;
    LevelPair& pair = m_Pairs.emplace_back();
    const bool isLinear = filter == vFilter::Linear;
    // Entries 0 and 1 are the width and height of the first level, 2 and 3 those of the second.
    for (int i = 0; i < 4; ++i) {
        const Level& level = i < 2 ? first : second;
        const uint32_t size = i % 2 == 0 ? level.m_Width : level.m_Height;
        const vWrapMode::Type mode = i % 2 == 0 ? sampler.WrapU : sampler.WrapV;
        const float steps = static_cast<float>(size) * kSteps;
        // The last place that ClampToEdge allows. With 4 texels it is 768 when linear, texel 3
        // with weight 0, and 1023 when nearest, still texel 3.
        const float end = isLinear ? steps - kSteps : steps - 1;
        const bool isMirrored = mode == vWrapMode::Mirror;
        const float period = isMirrored ? 2 * steps : steps;
        pair.m_Scales[i] = steps;
        // Linear filtering counts from texel centers, half a texel or 128 steps in. The 0.5 taken
        // off again makes the later rounding down a rounding to the nearest step.
        pair.m_Offsets[i] = isLinear ? kSteps / 2 - 0.5f : 0;
        // A period of 0 switches the wrapping in _FindTaps off without a branch.
        pair.m_Periods[i] = mode == vWrapMode::ClampToEdge ? 0 : period;
        pair.m_Frequencies[i] = mode == vWrapMode::ClampToEdge ? 0 : 1 / period;
        // A place beyond the middle becomes fold minus place. With 4 texels and nearest, fold is
        // 2047, so step 1024, just past the edge, becomes 1023.
        pair.m_Folds[i] = isMirrored ? steps + end : kNever;
        // Repeat has no last place, because the steps behind the last center mix the last texel
        // with the first.
        pair.m_LastPlaces[i] = mode == vWrapMode::Repeat ? kNever : end;
        pair.m_Sizes[i] = static_cast<int32_t>(size);
        // A mask of 0 drops the weight, so nearest shows the first texel unmixed.
        pair.m_WeightMask[i] = isLinear ? 255 : 0;
    }
    for (size_t i = 0; i < 2; ++i) {
        const Level& level = i == 0 ? first : second;
        pair.m_Texels[i] = level.m_Texels;
        // Rows lie one behind the other without gaps.
        pair.m_RowSizes[i] = size_t{level.m_Width} * m_TexelSize;
        pair.m_ImageSizes[i] = level.m_ImageSize;
    }
}

// One step for all texels after the other: so the processor works on many of them at once.
bool vByteSampler::SampleGroup(const vTextureSampler::Places& places, uint32_t layer, uint32_t count,
                               const std::array<float*, 4>& colors) const {
    GroupLevels levels;
    if (!_FindLevels(places, count, levels)) {
        return false;
    }
    Taps taps;
    KelRunWideLoop(
        [](const vByteSampler* sampler, const vTextureSampler::Places* from, const GroupLevels* ofGroup,
           uint32_t size, Taps* to) { sampler->_FindTaps(*from, *ofGroup, size, *to); },
        this, &places, &levels, count, &taps);
    // A layer beyond the end gives the last one.
    const uint64_t image = std::min<uint64_t>(layer, m_LastLayer);
    if (m_TexelSize == 4) {
        _MixTexels<4>(levels, taps, image, count, colors);
    } else if (m_TexelSize == 3) {
        _MixTexels<3>(levels, taps, image, count, colors);
    } else if (m_TexelSize == 2) {
        _MixTexels<2>(levels, taps, image, count, colors);
    } else {
        _MixTexels<1>(levels, taps, image, count, colors);
    }
    return true;
}

// False when a place is too far away.
bool vByteSampler::_FindLevels(const vTextureSampler::Places& places, uint32_t count,
                               GroupLevels& levels) const {
    const Floats width = Splat(static_cast<float>(m_Pairs[0].m_Sizes[0]));
    const Floats height = Splat(static_cast<float>(m_Pairs[0].m_Sizes[1]));
    const bool isNearest = m_Sampler.MipFilter == vFilter::Nearest;
    // There is one pair more than there are levels, so the last level is the number of pairs less
    // 2.
    const Floats lastLevel =
        Splat(m_Sampler.MipFilter == vFilter::None ? 0 : static_cast<float>(m_Pairs.size() - 2));
    Ints isNear = Ints{} - 1;
    Ints isOneLevel = isNear;
    for (uint32_t i = 0; i < count; i += 4) {
        const uint32_t some = count - i;
        const Floats u = Load(places.m_U + i, some);
        const Floats v = Load(places.m_V + i, some);
        const Floats x = u * width;
        const Floats y = v * height;
        // In steps the bound is 2^22 * 256 = 2^30, which fits into 32 bits. Comparisons with a NaN
        // are false, so a NaN counts as far too.
        isNear &= (x < kFarthest) & (x > -kFarthest) & (y < kFarthest) & (y > -kFarthest);
        Floats level = {};
        if (places.m_RightU != nullptr) {
            const Floats rightX = (Load(places.m_RightU + i, some) - u) * width;
            const Floats rightY = (Load(places.m_RightV + i, some) - v) * height;
            const Floats nextX = (Load(places.m_NextU + i, some) - u) * width;
            const Floats nextY = (Load(places.m_NextV + i, some) - v) * height;
            // Half the logarithm of the squared length is the logarithm of the length, without a
            // root: 2 texels give 4, then 2, then level 1.
            level = 0.5f * Log2(Max(rightX * rightX + rightY * rightY, nextX * nextX + nextY * nextY));
        }
        level = Min(Max(level + m_Sampler.LODBias, Splat(m_Sampler.MinLOD)), Splat(m_Sampler.MaxLOD));
        // Decided after the bias and the limits but before the cut to the last level, so a reduced
        // texture uses MinFilter even when MipFilter is None.
        const Ints isReduced = level > 0;
        level = Min(Max(level, Floats{}), lastLevel);
        if (isNearest) {
            level = Convert<Floats>(Convert<Ints>(level + 0.5f));
        }
        const Ints first = Convert<Ints>(level);
        // The mask is all ones or 0, so a place that isn't reduced gets pair 0. Level 1.5 gets
        // pair 2, levels 1 and 2, with weight 0.5.
        levels.m_Pairs[i / 4] = (first + 1) & isReduced;
        levels.m_Weights[i / 4] = level - Convert<Floats>(first);
        isOneLevel &= levels.m_Weights[i / 4] == 0;
    }
    // One place between two levels makes the whole group read both; the others have weight 0, so
    // it changes nothing for them.
    levels.m_IsBetween = !IsAll(isOneLevel);
    return IsAll(isNear);
}

inline void vByteSampler::_FindTaps(const vTextureSampler::Places& places, const GroupLevels& levels,
                                    uint32_t count, Taps& taps) const {
    const auto pairs = std::bit_cast<Taps::Each>(levels.m_Pairs);
    // Without a second level, entries 2 and 3 of the taps stay unset, and _MixTexels doesn't read
    // them.
    const int last = levels.m_IsBetween ? 4 : 2;
    // Neighbouring texels mostly show the same levels.
    for (uint32_t begin = 0, end = 0; begin < count; begin = end) {
        while (end < count && pairs[end] == pairs[begin]) {
            ++end;
        }
        const LevelPair& pair = m_Pairs[pairs[begin]];
        for (int c = 0; c < last; ++c) {
            const float* const coordinates = c % 2 == 0 ? places.m_U : places.m_V;
            const float scale = pair.m_Scales[c];
            const float offset = pair.m_Offsets[c];
            const float period = pair.m_Periods[c];
            const float frequency = pair.m_Frequencies[c];
            const float fold = pair.m_Folds[c];
            const float lastPlace = pair.m_LastPlaces[c];
            const int32_t size = pair.m_Sizes[c];
            const int32_t weightMask = pair.m_WeightMask[c];
            for (uint32_t i = begin; i < end; ++i) {
                const float exact = coordinates[i] * scale - offset;
                // Conversion cuts towards zero, so a step less for negative places makes it a
                // rounding down: -102.4 becomes -103.
                const auto towardsZero = static_cast<int32_t>(exact);
                const bool isBelow = static_cast<float>(towardsZero) > exact;
                float steps = static_cast<float>(towardsZero - isBelow);
                // Takes off whole periods, which leaves less than about one on either side of 0;
                // the next line lifts negative places. With 4 texels, Repeat and nearest, u = -0.1
                // gives -103, then 921, which is texel 3.
                steps -= static_cast<float>(static_cast<int32_t>(steps * frequency)) * period;
                steps += steps < 0 ? period : 0;
                steps = fold - steps < steps ? fold - steps : steps;
                // Below 0 now are places left of the edge when clamping, and those that the fold
                // of Mirror brought under the first center.
                steps = steps > 0 ? steps : 0;
                const auto place = static_cast<int32_t>(steps < lastPlace ? steps : lastPlace);
                // The product with the frequency may round to just under a whole number and leave
                // a full period; the place is then one texel past the end and goes back to the
                // first.
                const int32_t first = (place >> 8) >= size ? (place >> 8) - size : place >> 8;
                taps.m_First[c][i] = first;
                // Past the last texel comes the first. This is right for Repeat; in the other
                // modes the weight is 0 there.
                taps.m_Second[c][i] = first + 1 >= size ? first + 1 - size : first + 1;
                taps.m_Weights[c][i] = place & weightMask;
            }
        }
    }
}

template <uint32_t texelSize>
void vByteSampler::_MixTexels(const GroupLevels& levels, const Taps& taps, uint64_t image, uint32_t count,
                              const std::array<float*, 4>& colors) const {
    for (uint32_t i = 0; i < count; i += 4) {
        const uint32_t some = std::min(count - i, 4u);
        // Lanes beyond the count stay 0 and aren't stored.
        std::array<Floats, 4> texels = {};
        for (uint32_t k = 0; k < some; ++k) {
            const LevelPair& pair = m_Pairs[levels.m_Pairs[i / 4][k]];
            const uint32_t number = i + k;
            // l is 0 for the first level of the pair and 1 for the second. Taps 2 * l are columns
            // and 2 * l + 1 rows.
            const auto mix = [&](int l) {
                const uint8_t* const texel = pair.m_Texels[l] + image * pair.m_ImageSizes[l];
                const uint8_t* const row =
                    texel + static_cast<size_t>(taps.m_First[2 * l + 1][number]) * pair.m_RowSizes[l];
                const uint8_t* const next =
                    texel + static_cast<size_t>(taps.m_Second[2 * l + 1][number]) * pair.m_RowSizes[l];
                const size_t left = static_cast<size_t>(taps.m_First[2 * l][number]) * texelSize;
                const size_t right = static_cast<size_t>(taps.m_Second[2 * l][number]) * texelSize;
                return Mix(Words{Load(row + left), Load(row + right), Load(next + left), Load(next + right)},
                           taps.m_Weights[2 * l][number], taps.m_Weights[2 * l + 1][number]);
            };
            texels[k] = mix(0);
            if (levels.m_IsBetween) {
                texels[k] += (mix(1) - texels[k]) * levels.m_Weights[i / 4][k];
            }
        }
        // Undoes the factor 2^16 from Mix and maps a byte of 255 to 1.
        constexpr float kScale = 1.0f / 255 / (kSteps * kSteps);
        // From four channels per texel to four texels per channel, the order in which the colors
        // are stored.
        const std::array<Floats, 4> bytes = Transpose(texels);
        const std::array<Floats, 6> channels = {bytes[0] * kScale, bytes[1] * kScale, bytes[2] * kScale,
                                                bytes[3] * kScale, Floats{},          Splat(1)};
        for (size_t c = 0; c < colors.size(); ++c) {
            Store(channels[m_Channels[c]], colors[c] + i, some);
        }
    }
}
