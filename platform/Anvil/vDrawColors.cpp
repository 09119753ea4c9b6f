/*
 * Mixes the colours that a program gives for a group of texels with what the targets hold, and
 * writes the results. The constructor looks at each target's format and state once and notes in
 * flags which short ways they allow; Write then only reads these flags. Four-byte texels go
 * through packed 32-bit numbers, a group at a time, if the source's alpha alone decides the mix or
 * a logic operation applies. Others are decoded, mixed as floats and encoded one by one. A new
 * kind of state has to be reflected in the flags first, as the short ways don't check for it
 * again.
 */
#include <Anvil/vDrawColors.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <cstring>
#include <optional>

namespace {

using Format = vTextureFormat;
using Float4 = vTexelFloats::Float4;
using Target = vBlendState::Target;

// One bit for each channel, with red as the lowest: bit c of a write mask belongs to channel c.
constexpr uint32_t kAllChannels = 15;

// 0 for a NaN
float LimitOne(float value) {
    return value > 0 ? std::min(value, 1.0f) : 0.0f;
}

Float4 Limit(const Float4& color) {
    return {LimitOne(color[0]), LimitOne(color[1]), LimitOne(color[2]), LimitOne(color[3])};
}

// Other factors than those that are named count as one.
struct BlendInputs {
    // For channel 3 the colour factors and the alpha factors come to the same number, so one
    // switch serves both halves of a state.
    float GetFactor(uint32_t code, size_t channel) const {
        switch (code) {
            case vBlendFactor::Zero:
                return 0;
            case vBlendFactor::SourceColor:
                return m_Source[channel];
            case vBlendFactor::InverseSourceColor:
                return 1 - m_Source[channel];
            case vBlendFactor::SourceAlpha:
                return m_Source[3];
            case vBlendFactor::InverseSourceAlpha:
                return 1 - m_Source[3];
            case vBlendFactor::StoredColor:
                return m_Stored[channel];
            case vBlendFactor::InverseStoredColor:
                return 1 - m_Stored[channel];
            case vBlendFactor::StoredAlpha:
                return m_Stored[3];
            case vBlendFactor::InverseStoredAlpha:
                return 1 - m_Stored[3];
            case vBlendFactor::SecondColor:
                return m_Second[channel];
            case vBlendFactor::InverseSecondColor:
                return 1 - m_Second[channel];
            case vBlendFactor::SecondAlpha:
                return m_Second[3];
            case vBlendFactor::InverseSecondAlpha:
                return 1 - m_Second[3];
            default:
                return 1;
        }
    }

    float Blend(uint32_t sourceFactor, uint32_t storedFactor, uint32_t operation, size_t channel) const {
        const float source = m_Source[channel] * GetFactor(sourceFactor, channel);
        const float stored = m_Stored[channel] * GetFactor(storedFactor, channel);
        switch (operation) {
            case vBlendOperation::Subtract:
                return source - stored;
            case vBlendOperation::SubtractSource:
                return stored - source;
            case vBlendOperation::Minimum:
                // Minimum and maximum compare the colours themselves; the factors have no part in
                // them.
                return std::min(m_Source[channel], m_Stored[channel]);
            case vBlendOperation::Maximum:
                return std::max(m_Source[channel], m_Stored[channel]);
            default:
                return source + stored;
        }
    }

    Float4 Blend(const Target& state) const {
        Float4 result;
        for (size_t c = 0; c < 3; ++c) {
            result[c] = Blend(state.m_SrcColor, state.m_DstColor, state.m_ColorOp, c);
        }
        // The alpha has factors and an operation of its own, so it can't be part of the loop
        // above.
        result[3] = Blend(state.m_SrcAlpha, state.m_DstAlpha, state.m_AlphaOp, 3);
        return result;
    }

    // These are references, so the three colours must outlive the object. _WriteColor uses it
    // within a single expression.
    const Float4& m_Source;
    const Float4& m_Stored;
    const Float4& m_Second;
};

// A blend factor as a sum of a number and a share of the source's alpha.
struct AlphaFactor {
    // Gives nothing for factors that depend on more than the source's alpha. Such states are left
    // to BlendInputs.
    static std::optional<AlphaFactor> Find(uint32_t code) {
        switch (code) {
            case vBlendFactor::Zero:
                return AlphaFactor{0, 0};
            case vBlendFactor::One:
                return AlphaFactor{1, 0};
            case vBlendFactor::SourceAlpha:
                return AlphaFactor{0, 1};
            case vBlendFactor::InverseSourceAlpha:
                // For an alpha of 0.25 this gives 1 - 1 * 0.25 = 0.75.
                return AlphaFactor{1, -1};
            default:
                return std::nullopt;
        }
    }

    float Get(float alpha) const { return m_Start + m_OfAlpha * alpha; }
    // The factor for an alpha of exactly 1. The parts are whole numbers, so the comparisons with 0
    // and 1 in AlphaMix are exact.
    float GetUnderOne() const { return m_Start + m_OfAlpha; }

    float m_Start;
    float m_OfAlpha;
};

bool NeedsSecondColor(const Target& state) {
    const auto isOfSecond = [](uint32_t factor) {
        // Relies on the codes of the factors of the second colour lying side by side, from
        // SecondColor to InverseSecondAlpha.
        return factor >= vBlendFactor::SecondColor && factor <= vBlendFactor::InverseSecondAlpha;
    };
    return isOfSecond(state.m_SrcColor) || isOfSecond(state.m_DstColor) || isOfSecond(state.m_SrcAlpha) ||
           isOfSecond(state.m_DstAlpha);
}

// How colours are mixed where the alpha of the program's colour alone decides.
struct AlphaMix {
    static std::optional<AlphaMix> Find(const Target& state) {
        const auto sourceColor = AlphaFactor::Find(state.m_SrcColor);
        const auto storedColor = AlphaFactor::Find(state.m_DstColor);
        const auto sourceAlpha = AlphaFactor::Find(state.m_SrcAlpha);
        const auto storedAlpha = AlphaFactor::Find(state.m_DstAlpha);
        const bool isAdded =
            state.m_ColorOp == vBlendOperation::Add && state.m_AlphaOp == vBlendOperation::Add;
        // One factor of another kind or one operation other than adding is enough to rule out the
        // short way, as BlendBytes can do nothing but add two products.
        if (!isAdded || !sourceColor || !storedColor || !sourceAlpha || !storedAlpha) {
            return std::nullopt;
        }
        return AlphaMix{*sourceColor, *storedColor, *sourceAlpha, *storedAlpha};
    }

    // Whether what was there stays as it is under an alpha of 0, and whether nothing is left of it under 1,
    // which is the most that the sum of both can be.
    bool LeavesUnderZero() const {
        // m_SourceAlpha needn't be asked: it is multiplied by the source's alpha, which is 0 here.
        return m_SourceColor.m_Start == 0 && m_StoredColor.m_Start == 1 && m_StoredAlpha.m_Start == 1;
    }
    bool ReplacesUnderOne() const {
        // m_StoredAlpha needn't be asked: the source alone brings the alpha to 1, and whatever is
        // added to that is cut off.
        return m_SourceColor.GetUnderOne() == 1 && m_StoredColor.GetUnderOne() == 0 &&
               m_SourceAlpha.GetUnderOne() == 1;
    }

    AlphaFactor m_SourceColor;
    AlphaFactor m_StoredColor;
    AlphaFactor m_SourceAlpha;
    AlphaFactor m_StoredAlpha;
};

constexpr uint32_t kAlphaBits = 24;  // where the alpha begins in texels of four bytes
constexpr uint32_t kColorBytes = (1u << kAlphaBits) - 1;

// Red and blue trade places between the two formats: red begins at bit 0 or 16, and blue at 16
// minus that. Green and alpha stay at 8 and 24.
uint32_t GetRedBits(const vDrawTargets::Image& image) {
    return image.m_Format == Format::BGRA8 ? 16 : 0;
}

using Texels = vDrawProgram::Texels;
using Colors = std::array<Texels::Each<float>, 4>;

// From a number that is limited. By way of an int32_t, here and below, as most registers know no other
// integers beside floats.
uint32_t ToByte(float value) {
    // Adding a half before the cut rounds to the nearest: 0.5 becomes 127.5 + 0.5 = 128. A value
    // above 1 would spill into the next channel once it is shifted, hence the limit before.
    return static_cast<uint32_t>(static_cast<int32_t>(value * 255.0f + 0.5f));
}

// As texels have them. redBits: where red begins in the number; blue takes the other place.
void ToBytes(const Colors& colors, uint32_t count, uint32_t redBits, Texels::Each<uint32_t>& bytes) {
    // The lambda captures nothing and gets all it needs as arguments. `to` is declared as
    // __restrict, so the bytes must not overlap the colours.
    KelRunWideLoop(
        [](const Colors* from, uint32_t end, uint32_t bits, uint32_t* __restrict to) {
            const auto& [red, green, blue, alpha] = *from;
            for (uint32_t i = 0; i < end; ++i) {
                to[i] = ToByte(LimitOne(red[i])) << bits | ToByte(LimitOne(green[i])) << 8 |
                        ToByte(LimitOne(blue[i])) << (16 - bits) | ToByte(LimitOne(alpha[i])) << 24;
            }
        },
        &colors, count, redBits, bytes.data());
}

// The same, mixed with the texels that `bytes` has.
void BlendBytes(const Colors& colors, uint32_t count, uint32_t redBits, const AlphaMix& mix,
                Texels::Each<uint32_t>& bytes) {
    // `bytes` is read and written in place: on entry it must hold the stored texels in the same
    // byte order that redBits describes.
    KelRunWideLoop(
        [](const Colors* from, uint32_t end, uint32_t bits, AlphaMix factors, uint32_t* __restrict to) {
            const auto& [red, green, blue, alpha] = *from;
            for (uint32_t i = 0; i < end; ++i) {
                const uint32_t stored = to[i];
                // Limited before it is used in a factor, so that each factor stays within 0 to 1
                // and no product becomes negative.
                const float share = LimitOne(alpha[i]);
                const auto blend = [&](float color, uint32_t place, const AlphaFactor& ofSource,
                                       const AlphaFactor& ofStored) {
                    const float there =
                        static_cast<float>(static_cast<int32_t>(stored >> place & 255)) * (1 / 255.0f);
                    // With SourceAlpha and InverseSourceAlpha, a colour of 1, an alpha of 0.25 and
                    // a stored byte of 128 give 0.25 + 0.502 * 0.75 = 0.626, which is written as
                    // 160.
                    const float mixed = LimitOne(color) * ofSource.Get(share) + there * ofStored.Get(share);
                    // Only the upper limit is needed, since both products are at least 0. Their
                    // sum can exceed 1, for instance when both factors are one.
                    return ToByte(std::min(mixed, 1.0f)) << place;
                };
                to[i] = blend(red[i], bits, factors.m_SourceColor, factors.m_StoredColor) |
                        blend(green[i], 8, factors.m_SourceColor, factors.m_StoredColor) |
                        blend(blue[i], 16 - bits, factors.m_SourceColor, factors.m_StoredColor) |
                        blend(alpha[i], 24, factors.m_SourceAlpha, factors.m_StoredAlpha);
            }
        },
        &colors, count, redBits, mix, bytes.data());
}

// The order is one in which 2 copies, as the default state says, and 10 makes the inverse of what is there
// under a white texel.
uint64_t Combine(uint32_t operation, uint64_t source, uint64_t stored) {
    const uint64_t results[] = {0,
                                ~uint64_t{0},
                                source,
                                ~source,
                                stored,
                                ~stored,
                                source & stored,
                                ~(source & stored),
                                source | stored,
                                ~(source | stored),
                                source ^ stored,
                                ~(source ^ stored),
                                source & ~stored,
                                ~source & stored,
                                source | ~stored,
                                ~source | stored};
    // The remainder keeps the index within the sixteen entries: 18 counts as 2. Inverting entries
    // also set bits above a shorter texel, which callers have to drop.
    return results[operation % std::size(results)];
}

// By the bits that both have as texels of that format.
Float4 Combine(uint32_t operation, const Float4& source, const Float4& stored, Format::Type format) {
    // Sixteen bytes, enough for four channels of 32 bits. They start as 0 so that bytes which a
    // smaller format doesn't fill have a known value.
    std::array<uint64_t, 2> bits = {};
    std::array<uint64_t, 2> storedBits = {};
    vTexelFloats::GetEncode(format)(source, reinterpret_cast<uint8_t*>(bits.data()));
    vTexelFloats::GetEncode(format)(stored, reinterpret_cast<uint8_t*>(storedBits.data()));
    for (size_t i = 0; i < bits.size(); ++i) {
        bits[i] = Combine(operation, bits[i], storedBits[i]);
    }
    return vTexelFloats::GetDecode(format)(reinterpret_cast<const uint8_t*>(bits.data()));
}

}  // namespace

vDrawColors::vDrawColors(const vDrawTargets& targets, const vBlendState::Desc& blend,
                         std::optional<float> alpha) {
    for (uint32_t i = 0; i < targets.m_Colors.size(); ++i) {
        const vDrawTargets::Image& image = targets.m_Colors[i];
        // Without independent blending, the state of the first target holds for all.
        const Target& state = blend.m_Targets[blend.m_IndependentBlend != 0 ? i : 0];
        const uint32_t mask = state.m_WriteMask & kAllChannels;
        if (image.m_Texels == nullptr || mask == 0) {
            continue;
        }
        // Targets that write are packed without gaps, while m_Index keeps the number under which
        // the program gives the colour. If only targets 0 and 2 write, m_Count is 2 and
        // m_UsedCount 3, so that Clear still reaches the colour of target 2.
        Color& color = m_Colors[m_Count++];
        m_UsedCount = i + 1;
        color = {image, vTexelFloats::GetDecode(image.m_Format), vTexelFloats::GetEncode(image.m_Format), i,
                 state};
        const Format::Info& info = Format::GetInfo(image.m_Format);
        color.m_IsFraction =
            info.m_Encoding == Format::Encoding::UNorm || info.m_Encoding == Format::Encoding::SRGB;
        color.m_State.m_WriteMask = mask;
        // Integer formats are never blended. This must come before the flags below, which read the
        // changed state rather than the given one.
        color.m_State.m_Blend = state.m_Blend != 0 && !info.IsInteger();
        // Numbers with an exponent have those that they would have in a picture of bytes.
        color.m_BitFormat = color.m_IsFraction || info.IsInteger() ? image.m_Format : Format::RGBA8;
        color.m_Alpha = i == 0 ? alpha : std::nullopt;
        m_UsesSecondColor |= color.m_State.m_Blend && NeedsSecondColor(state);
        // A logic operation needs the stored texel even under a full mask, so it rules out both
        // the plain and the alpha way.
        const bool isWhole = mask == kAllChannels && !color.m_State.m_Logic;
        color.m_IsPlain = isWhole && !color.m_State.m_Blend;
        const auto mix = AlphaMix::Find(state);
        // Just for formats limited to 0 to 1: with a stored factor of one, the alpha's sum can be
        // 1 + 0.5, which these cut to 1 but a format of floats would keep.
        color.m_IsReplacedUnderOne = color.m_IsFraction && isWhole && mix && mix->ReplacesUnderOne();
        const bool isOfBytes = image.m_Format == Format::RGBA8 || image.m_Format == Format::BGRA8;
        // Both ways require a full mask, as _WriteSimple doesn't look at the mask at all.
        color.m_IsSimple = isOfBytes && (color.m_IsPlain || (isWhole && mix));
        color.m_IsSimplyCombined = isOfBytes && color.m_State.m_Logic != 0;
    }
}

// hasOneColor promises that all colours are equal, not that the others may be left unset:
// _CombineBytes, _WriteColor and the mixing in _WriteSimple still read the colour of each texel.
void vDrawColors::Write(const Texels& texels, bool hasOneColor) const {
    for (uint32_t k = 0; k < m_Count; ++k) {
        const Color& color = m_Colors[k];
        if (color.m_IsSimple) {
            _WriteSimple(color, texels, hasOneColor);
            continue;
        }
        if (color.m_IsSimplyCombined) {
            _CombineBytes(color, texels);
            continue;
        }
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            if (texels.m_IsDrawn[i] != 0) {
                _WriteColor(color, color.m_Image.GetTexel(texels.m_X[i], texels.m_Y[i]),
                            texels.GetColor(i, color.m_Index), texels.GetSecondColor(i));
            }
        }
    }
}

// Builds all texels of the group in `bytes` first and stores them at the end. What is computed for
// texels that aren't drawn is dropped there.
void vDrawColors::_WriteSimple(const Color& color, const Texels& texels, bool hasOneColor) {
    const Colors& colors = texels.m_Colors[color.m_Index];
    Texels::Each<uint32_t> bytes;
    const uint32_t redBits = GetRedBits(color.m_Image);
    // A copy, which what is written can't change: it stays in registers.
    const vDrawTargets::Image image = color.m_Image;
    const auto getTexel = [&](uint32_t i) { return image.GetTexel(texels.m_X[i], texels.m_Y[i]); };
    const uint32_t count = texels.m_Count;
    const uint32_t colorCount = hasOneColor ? 1 : count;
    // memchr finds a 0 among the first `count` flags, that is, a texel that isn't drawn. Only a
    // row without such gaps can be copied as one block.
    const bool isWholeRow = texels.m_IsRow && std::memchr(texels.m_IsDrawn.data(), 0, count) == nullptr;
    auto mix = color.m_IsPlain ? std::nullopt : AlphaMix::Find(color.m_State);
    if (mix) {
        uint32_t mixedCount = 0;
        uint32_t seenCount = 0;
        for (uint32_t i = 0; i < colorCount; ++i) {
            // Written with a negation so that a NaN counts as mixed. It doesn't count as seen
            // below, which fits LimitOne making it 0. Texels that aren't drawn are counted too;
            // they can at most prevent a shortcut.
            mixedCount += !(colors[3][i] >= 1);
            seenCount += colors[3][i] > 0;
        }
        // A fixed alpha has to be written even if the colours stay as they are, so it forbids
        // leaving here.
        if (seenCount == 0 && !color.m_Alpha && mix->LeavesUnderZero()) {
            return;
        }
        // With every alpha at 1 or more nothing of the stored texels is left, so they needn't be
        // read and a plain conversion gives the same.
        if (mixedCount == 0 && color.m_IsReplacedUnderOne) {
            mix.reset();
        }
    }
    if (mix) {
        if (isWholeRow) {
            std::memcpy(bytes.data(), getTexel(0), count * sizeof(uint32_t));
        } else {
            // Reads texels that aren't drawn as well, so their coordinates must lie inside the
            // image, too.
            for (uint32_t i = 0; i < count; ++i) {
                std::memcpy(&bytes[i], getTexel(i), sizeof(uint32_t));
            }
        }
        BlendBytes(colors, count, redBits, *mix, bytes);
    } else {
        // With one colour only the first texel is converted and then repeated. Mixing can't do
        // this, because the stored texels may differ.
        ToBytes(colors, colorCount, redBits, bytes);
        if (hasOneColor) {
            bytes.fill(bytes[0]);
        }
    }
    // Comes after the mixing, which still uses the program's own alpha for its factors. 0.5 is put
    // in as 128 in the highest byte.
    if (color.m_Alpha) {
        const uint32_t alpha = ToByte(*color.m_Alpha) << kAlphaBits;
        for (uint32_t i = 0; i < count; ++i) {
            bytes[i] = (bytes[i] & kColorBytes) | alpha;
        }
    }
    if (isWholeRow) {
        std::memcpy(getTexel(0), bytes.data(), count * sizeof(uint32_t));
        return;
    }
    for (uint32_t i = 0; i < count; ++i) {
        if (texels.m_IsDrawn[i] != 0) {
            std::memcpy(getTexel(i), &bytes[i], sizeof(uint32_t));
        }
    }
}

// Works on the texels' bits directly, so that no texel is decoded. Unlike _WriteSimple it also
// handles partial write masks.
void vDrawColors::_CombineBytes(const Color& color, const Texels& texels) {
    Texels::Each<uint32_t> bytes;
    ToBytes(texels.m_Colors[color.m_Index], texels.m_Count, GetRedBits(color.m_Image), bytes);
    // With a fixed alpha the combined one is cut away and the fixed one put in its place. Without
    // it all bits are kept, and `alpha` is 0 and changes nothing.
    const uint32_t kept = color.m_Alpha ? kColorBytes : ~0u;
    const uint32_t alpha = ToByte(color.m_Alpha.value_or(0)) << kAlphaBits;
    Float4 mask;
    for (size_t c = 0; c < mask.size(); ++c) {
        mask[c] = static_cast<float>(color.m_State.m_WriteMask >> c & 1);
    }
    uint32_t written = 0;
    // Encoding ones and zeros as a colour turns the channel mask into a bit mask in the format's
    // own order: red alone becomes 0x00FF0000 for BGRA8.
    color.m_Encode(mask, reinterpret_cast<uint8_t*>(&written));
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        if (texels.m_IsDrawn[i] != 0) {
            uint8_t* const place = color.m_Image.GetTexel(texels.m_X[i], texels.m_Y[i]);
            uint32_t texel = 0;
            std::memcpy(&texel, place, sizeof(texel));
            const auto combined = static_cast<uint32_t>(Combine(color.m_State.m_LogicOp, bytes[i], texel));
            // The write mask is applied last, so a fixed alpha doesn't get through either where
            // alpha isn't written.
            texel = (((combined & kept) | alpha) & written) | (texel & ~written);
            std::memcpy(place, &texel, sizeof(texel));
        }
    }
}

bool vDrawColors::MixesLike(const vDrawColors& other) const {
    // Lists of different lengths are unequal. The images and their formats aren't compared, just
    // the target's number, the fixed alpha and the state as the constructor changed it.
    return std::equal(m_Colors.begin(), m_Colors.begin() + m_Count, other.m_Colors.begin(),
                      other.m_Colors.begin() + other.m_Count, [](const Color& a, const Color& b) {
                          return a.m_Index == b.m_Index && a.m_Alpha == b.m_Alpha && a.m_State == b.m_State;
                      });
}

void vDrawColors::_WriteColor(const Color& color, uint8_t* texel, const Float4& given,
                              const Float4& secondColor) {
    if (color.m_IsReplacedUnderOne && given[3] >= 1) {
        color.m_Encode(given, texel);
        return;
    }
    const Target& state = color.m_State;
    // A plain colour has a full write mask, so nothing below reads `stored` and the decoding can
    // be left out.
    const Float4 stored = color.m_IsPlain ? Float4{} : color.m_Decode(texel);
    Float4 result = given;
    // A logic operation takes precedence: blending isn't done if both are set.
    if (state.m_Logic != 0) {
        result = Combine(state.m_LogicOp, given, stored, color.m_BitFormat);
    } else if (state.m_Blend != 0) {
        // Limited before blending, not just when encoded: a source of 1.5 would make an inverse
        // factor of 1 - 1.5 = -0.5. Other formats keep their full range.
        const Float4 source = color.m_IsFraction ? Limit(result) : result;
        const Float4 second = color.m_IsFraction ? Limit(secondColor) : secondColor;
        result = BlendInputs{source, stored, second}.Blend(state);
    }
    // Must stay before the loop, so that a masked alpha goes back to the stored one.
    result[3] = color.m_Alpha.value_or(result[3]);
    for (size_t c = 0; c < result.size(); ++c) {
        if ((state.m_WriteMask >> c & 1) == 0) {
            result[c] = stored[c];
        }
    }
    // The encoder is given all four channels, which is why those that are masked had to be filled
    // with their stored values.
    color.m_Encode(result, texel);
}
