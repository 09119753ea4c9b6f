/*
 * Tests texels against depth and stencil and writes their depths and colours into the target
 * textures. vDrawTargets finds the textures, cuts the bounds to the smallest and holds their
 * locks; vDrawOutput takes its images as raw pointers, so the targets have to outlive it. Its
 * constructor turns the depth and blend state into a few flags for each colour target, which later
 * choose between a path for four texels at once and a general one for single texels. For a texel,
 * Test comes before the writes, and m_IsDrawn tells the writing methods which texels to store.
 */
#include <Anvil/vDrawOutput.h>
#include <Anvil/vHandleTable.h>
#include <Anvil/vLanes.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>

namespace {

using Format = vTextureFormat;
using Float4 = vTexelFloats::Float4;
using Target = vBlendState::Target;
using vLanes::Floats;
using vLanes::Ints;

constexpr uint32_t kAllChannels = 15;

// 0 for a NaN
float LimitOne(float value) {
    // A NaN fails the comparison and so becomes 0; std::min alone would hand it on.
    return value > 0 ? std::min(value, 1.0f) : 0.0f;
}

Float4 Limit(const Float4& color) {
    return {LimitOne(color[0]), LimitOne(color[1]), LimitOne(color[2]), LimitOne(color[3])};
}

// Other factors than those that are named count as one.
struct BlendInputs {
    // Codes of a colour take the channel asked for, codes of an alpha take channel 3 for all
    // channels. For channel 3 both are the same.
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

    // Minimum and Maximum compare the bare colours and ignore both factors. Nothing is limited
    // here: Subtract may give a negative number, which is left to the encoding.
    float Blend(uint32_t sourceFactor, uint32_t storedFactor, uint32_t operation, size_t channel) const {
        const float source = m_Source[channel] * GetFactor(sourceFactor, channel);
        const float stored = m_Stored[channel] * GetFactor(storedFactor, channel);
        switch (operation) {
            case vBlendOperation::Subtract:
                return source - stored;
            case vBlendOperation::SubtractSource:
                return stored - source;
            case vBlendOperation::Minimum:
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
        result[3] = Blend(state.m_SrcAlpha, state.m_DstAlpha, state.m_AlphaOp, 3);
        return result;
    }

    // Only references, so the three colours have to live as long as this does.
    const Float4& m_Source;
    const Float4& m_Stored;
    const Float4& m_Second;
};

// A blend factor as a sum of a number and a share of the source's alpha.
struct AlphaFactor {
    // Covers just the factors that are linear in the source's alpha: InverseSourceAlpha is 1 - 1 *
    // alpha, so an alpha of 0.25 gives 0.75. Factors that need the stored or second colour have no
    // such form and give nullopt.
    static std::optional<AlphaFactor> Find(uint32_t code) {
        switch (code) {
            case vBlendFactor::Zero:
                return AlphaFactor{0, 0};
            case vBlendFactor::One:
                return AlphaFactor{1, 0};
            case vBlendFactor::SourceAlpha:
                return AlphaFactor{0, 1};
            case vBlendFactor::InverseSourceAlpha:
                return AlphaFactor{1, -1};
            default:
                return std::nullopt;
        }
    }

    Floats Get(const Floats& alpha) const { return m_Start + m_OfAlpha * alpha; }

    float m_Start;
    float m_OfAlpha;
};

// _WriteSimple dereferences all four results of Find without a check and relies on this having
// been true.
bool IsMixedByAlpha(const Target& state) {
    return state.m_ColorOp == vBlendOperation::Add && state.m_AlphaOp == vBlendOperation::Add &&
           AlphaFactor::Find(state.m_SrcColor) && AlphaFactor::Find(state.m_DstColor) &&
           AlphaFactor::Find(state.m_SrcAlpha) && AlphaFactor::Find(state.m_DstAlpha);
}

bool NeedsSecondColor(const Target& state) {
    const auto isOfSecond = [](uint32_t factor) {
        // Relies on the codes of the second colour lying side by side, with no other factor among
        // them.
        return factor >= vBlendFactor::SecondColor && factor <= vBlendFactor::InverseSecondAlpha;
    };
    return isOfSecond(state.m_SrcColor) || isOfSecond(state.m_DstColor) || isOfSecond(state.m_SrcAlpha) ||
           isOfSecond(state.m_DstAlpha);
}

// Of the source, when its alpha is 1.
bool IsOneUnderOne(uint32_t factor) {
    return factor == vBlendFactor::One || factor == vBlendFactor::SourceAlpha;
}

struct AlphaMix {
    // Whether what was there stays as it is when the source's alpha is 0.
    bool LeavesUnderZero() const {
        // With an alpha of 0 each factor is just its m_Start. The factor of the source's alpha
        // needn't be asked, as it is multiplied by that 0 anyway.
        return m_SourceColor.m_Start == 0 && m_StoredColor.m_Start == 1 && m_StoredAlpha.m_Start == 1;
    }

    AlphaFactor m_SourceColor;
    AlphaFactor m_StoredColor;
    AlphaFactor m_SourceAlpha;
    AlphaFactor m_StoredAlpha;
};

using Texels = vDrawProgram::Texels;
using Colors = std::array<Texels::Each<float>, 4>;

Floats Limit(const Floats& values) {
    return vLanes::Min(vLanes::Max(values, Floats{}), vLanes::Splat(1));
}

// From colours that are limited.
Ints ToBytes(const Floats& values) {
    // The half turns cutting off the fraction into rounding: 0.5 gives 127.5 + 0.5 = 128. Values
    // above 1 would need more than 8 bits and spill into the next channel once shifted.
    return vLanes::Convert<Ints>(values * 255.0f + 0.5f);
}

// Of four texels; the arrays end with whole fours. redBits: where red begins in the number; blue takes the
// other place.
Ints ToBytes(const Colors& colors, uint32_t first, uint32_t redBits) {
    const auto convert = [&](size_t channel) {
        return ToBytes(Limit(vLanes::Load(&colors[channel][first], 4)));
    };
    // Opaque red becomes 0xFF0000FF with redBits 0 and 0xFFFF0000 with redBits 16. Green and alpha
    // have the same place in both.
    return convert(0) << redBits | convert(1) << 8 | convert(2) << (16 - redBits) | convert(3) << 24;
}

Ints BlendBytes(const Colors& colors, uint32_t first, uint32_t redBits, const AlphaMix& factors,
                const Ints& stored) {
    const Floats alpha = Limit(vLanes::Load(&colors[3][first], 4));
    const auto blend = [&](size_t channel, uint32_t bits, const AlphaFactor& ofSource,
                           const AlphaFactor& ofStored) {
        const Floats source = Limit(vLanes::Load(&colors[channel][first], 4));
        const Floats there = vLanes::Convert<Floats>(stored >> bits & 255) * (1 / 255.0f);
        return ToBytes(
                   vLanes::Min(source * ofSource.Get(alpha) + there * ofStored.Get(alpha), vLanes::Splat(1)))
               << bits;
    };
    return blend(0, redBits, factors.m_SourceColor, factors.m_StoredColor) |
           blend(1, 8, factors.m_SourceColor, factors.m_StoredColor) |
           blend(2, 16 - redBits, factors.m_SourceColor, factors.m_StoredColor) |
           blend(3, 24, factors.m_SourceAlpha, factors.m_StoredAlpha);
}

// By the bits of a texel. The order is one in which 2 copies, as the default state says, and 10 makes the
// inverse of what is there under a white texel.
uint8_t Combine(uint32_t operation, uint32_t source, uint32_t stored) {
    // All results are made, then one is picked. The inverted ones have their upper 24 bits set,
    // which the cast drops: operation 10 with source 0xFF and stored 0x3C gives 0xC3. The
    // remainder keeps a larger code inside the table, so 18 acts as 2.
    const uint32_t results[] = {0,
                                0xFF,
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
    return static_cast<uint8_t>(results[operation % std::size(results)]);
}

// The clamped operations stop at 255 and 0, while the plain ones wrap through the 8-bit result:
// 255 goes to 0 and 0 to 255. The caller applies the mask.
uint8_t ChangeStencil(uint32_t operation, uint8_t stored, uint8_t reference) {
    switch (operation) {
        case vStencilOperation::Zero:
            return 0;
        case vStencilOperation::Replace:
            return reference;
        case vStencilOperation::IncrementClamped:
            return stored == 255 ? stored : stored + 1;
        case vStencilOperation::DecrementClamped:
            return stored == 0 ? stored : stored - 1;
        case vStencilOperation::Invert:
            return ~stored;
        case vStencilOperation::Increment:
            return stored + 1;
        case vStencilOperation::Decrement:
            return stored - 1;
        default:
            return stored;
    }
}

}  // namespace

vDrawTargets::vDrawTargets(const vSoftwareDevice::Output& output, bool hasSurfaces) {
    constexpr int32_t kLargest = std::numeric_limits<int32_t>::max();
    // Starts as large as possible, since _Find only ever shrinks it: targets of 1920 by 1080 and
    // 1024 by 1024 leave 1024 by 1024.
    m_Bounds = {0, 0, kLargest, kLargest};
    const size_t count = std::min(output.m_Colors.size(), m_Colors.size());
    for (size_t i = 0; i < count; ++i) {
        m_Colors[i] = _Find(output.m_Colors[i], false);
    }
    m_DepthStencil = _Find(output.m_DepthStencil, true);
    // One unusable target or none at all leaves empty bounds, and no lock is taken.
    if (!m_IsComplete || m_Textures.empty()) {
        m_Bounds = {};
        return;
    }
    // The depth texture was looked up last and so is the last in the list. It has to be fetched
    // before the sort moves it.
    const auto depthTexture = m_DepthStencil.m_Texels != nullptr ? m_Textures.back() : nullptr;
    // One order for all threads, and each texture once.
    std::sort(m_Textures.begin(), m_Textures.end());
    m_Textures.erase(std::unique(m_Textures.begin(), m_Textures.end()), m_Textures.end());
    for (const auto& texture : m_Textures) {
        // Two draws that lock the same textures in opposite orders could wait for each other
        // forever, and a texture that is listed twice could make a thread wait for itself. Sorting
        // and removing repeats rule out both.
        m_Locks.emplace_back(texture->m_Mutex);
    }
    if (depthTexture != nullptr) {
        m_HasSurfaces = hasSurfaces;
        const vSoftwareDevice::Target& depth = output.m_DepthStencil;
        const vTexelImage image = depthTexture->GetImage(depth.m_Level, depth.m_Layer);
        // The surfaces belong to the depth texture and are asked for only now that its lock is
        // held. They cover the whole image.
        m_Surfaces = {depthTexture->GetSurfaces(depth.m_Level, depth.m_Layer, hasSurfaces), 0, 0,
                      static_cast<int32_t>(image.m_Width), static_cast<int32_t>(image.m_Height)};
        m_SurfaceAge = depthTexture->GetSurfaceAge(depth.m_Layer);
    }
}

// A handle of 0 means that there is no such target, which is no error. Anything else has to be a
// texture with data for this level and layer, in a supported format that is a depth format exactly
// when isDepth says so; otherwise the whole set counts as incomplete.
vDrawTargets::Image vDrawTargets::_Find(const vSoftwareDevice::Target& target, bool isDepth) {
    if (target.m_Texture == 0) {
        return {};
    }
    const auto texture = GetHandleTable<vGraphicsTexture>().Find(target.m_Texture);
    if (texture == nullptr || texture->GetData(target.m_Level, target.m_Layer) == nullptr ||
        !vTexelCodec::IsSupported(texture->GetDesc().m_Format) ||
        Format::GetInfo(texture->GetDesc().m_Format).IsDepth() != isDepth) {
        m_IsComplete = false;
        return {};
    }
    m_Textures.push_back(texture);
    const vTexelImage image = texture->GetImage(target.m_Level, target.m_Layer);
    m_Bounds.m_Right = static_cast<int32_t>(std::min<uint32_t>(m_Bounds.m_Right, image.m_Width));
    m_Bounds.m_Bottom = static_cast<int32_t>(std::min<uint32_t>(m_Bounds.m_Bottom, image.m_Height));
    return {image.m_Format, image.m_Texels, image.m_Width, Format::GetInfo(image.m_Format).m_Bytes};
}

vDrawOutput::vDrawOutput(const vDrawTargets& targets, const vDepthStencilState::Desc& depthStencil,
                         const vBlendState::Desc& blend, bool isAlphaOne, bool areTexelsMoved)
    : m_Depth(targets.m_DepthStencil), m_DepthStencil(depthStencil) {
    const bool hasFloats = m_Depth.m_Format == Format::D32F || m_Depth.m_Format == Format::D32F_S8;
    // Formats of whole numbers have one step for all depths. That of floats changes with the
    // depth, so 0 stands for it here.
    m_StoredStep = hasFloats ? 0 : GetDepthStep(1);
    m_ClearedDepth = _ToCode(1);
    // The largest depth below 1. For floats the step at 0.5 counts, 2^-24, because that is the
    // spacing of all numbers from 0.5 up to 1.
    m_FarthestDepth = 1 - GetDepthStep(0.5f);
    m_SurfaceAge = targets.m_SurfaceAge;
    if (m_Depth.m_Texels != nullptr) {
        // Without the test nothing is written either, as on every GPU.
        if (depthStencil.m_DepthTest != 0) {
            m_DepthComparison = depthStencil.m_Comparison;
            m_WritesDepth = depthStencil.m_DepthWrite != 0;
        }
        const uint32_t stencilByte = vTexelCodec::GetStencilByte(m_Depth.m_Format);
        if (depthStencil.m_Stencil != 0 && stencilByte != 0) {
            // Points at the stencil byte of the first texel. _TestStencil reaches the others by
            // adding the distance of their texel from the start of the image.
            m_Stencil = m_Depth.m_Texels + stencilByte;
        }
    }
    m_IsTestedLast = m_Stencil != nullptr || areTexelsMoved;

    for (uint32_t i = 0; i < targets.m_Colors.size(); ++i) {
        const vDrawTargets::Image& image = targets.m_Colors[i];
        // Without independent blending the state of target 0 counts for all of them.
        const Target& state = blend.m_Targets[blend.m_IndependentBlend != 0 ? i : 0];
        const uint32_t mask = state.m_WriteMask & kAllChannels;
        if (image.m_Texels == nullptr || mask == 0) {
            continue;
        }
        // Used targets are packed together, while m_Index keeps the original slot for finding the
        // program's colour. With only targets 0 and 2 in use, m_ColorCount is 2 and m_UsedColors
        // is 3.
        Color& color = m_Colors[m_ColorCount++];
        m_UsedColors = i + 1;
        color = {image, vTexelFloats::GetDecode(image.m_Format), vTexelFloats::GetEncode(image.m_Format), i,
                 state};
        const Format::Info& info = Format::GetInfo(image.m_Format);
        color.m_IsFraction =
            info.m_Encoding == Format::Encoding::UNorm || info.m_Encoding == Format::Encoding::SRGB;
        // Integers aren't blended, and numbers with an exponent have no bits to combine.
        color.m_State.m_WriteMask = mask;
        color.m_State.m_Blend = state.m_Blend != 0 && !info.IsInteger();
        color.m_State.m_Logic = state.m_Logic != 0 && (color.m_IsFraction || info.IsInteger());
        color.m_IsAlphaOne = isAlphaOne && i == 0;
        m_UsesSecondColor |= color.m_State.m_Blend && NeedsSecondColor(state);
        const bool isCopied = mask == kAllChannels && !color.m_State.m_Blend && !color.m_State.m_Logic;
        // A plain target takes the program's colour as it is. Forcing alpha to 1 changes the
        // colour, so it rules this out.
        color.m_IsPlain = isCopied && !color.m_IsAlphaOne;
        const bool isAdded = color.m_State.m_Blend && !color.m_State.m_Logic &&
                             state.m_ColorOp == vBlendOperation::Add &&
                             state.m_AlphaOp == vBlendOperation::Add;
        // Chooses _WriteSimple, which packs 8-bit channels into one number and knows no mask, no
        // logic and no factors beyond those of AlphaFactor. Whatever is added to the state has to
        // be ruled out here or handled there.
        color.m_IsSimple = (image.m_Format == Format::RGBA8 || image.m_Format == Format::BGRA8) &&
                           mask == kAllChannels && !color.m_State.m_Logic &&
                           (!color.m_State.m_Blend || IsMixedByAlpha(state));
        // With a source alpha of 1 the source counts in full and InverseSourceAlpha removes the
        // stored colour, so the result is the source itself. The factor of the stored alpha isn't
        // asked, since the source alone brings alpha to 1, the most that a fraction holds.
        color.m_IsReplacedUnderOne =
            isCopied ||
            (isAdded && mask == kAllChannels && color.m_IsFraction && IsOneUnderOne(state.m_SrcColor) &&
             IsOneUnderOne(state.m_SrcAlpha) && state.m_DstColor == vBlendFactor::InverseSourceAlpha);
    }
}

// The distance between neighbouring depths that the format can hold. A float has 23 bits after its
// leading one, so the step is 2^-24 at 0.5 and 2^-23 at 1. Zero and below are caught first, as
// ilogb has no useful exponent for them.
float vDrawOutput::GetDepthStep(float depth) const {
    switch (m_Depth.m_Format) {
        case Format::D16:
            return 1.0f / 0xFFFF;
        case Format::D24:
        case Format::D24_S8:
            return 1.0f / 0xFFFFFF;
        default:
            return depth > 0 ? std::ldexp(1.0f, std::ilogb(depth) - 23) : 0.0f;
    }
}

void vDrawOutput::_StoreDepth(int32_t x, int32_t y, uint32_t code) const {
    uint8_t* const texel = m_Depth.GetTexel(x, y);
    switch (m_Depth.m_Format) {
        case Format::D16:
            std::memcpy(texel, &code, 2);
            break;
        case Format::D24:
        case Format::D24_S8:
            // Only three bytes, because in D24_S8 the fourth one is the stencil, which must
            // survive a depth write.
            std::memcpy(texel, &code, 3);
            break;
        default:
            std::memcpy(texel, &code, 4);
    }
}

// Compares the reference with the stored value, both under the mask, and updates the stencil
// whether or not the texel passes. The operation depends on both tests: m_Fail if this one fails,
// m_DepthFail if only the depth does, otherwise m_Pass.
bool vDrawOutput::_TestStencil(int32_t x, int32_t y, bool isFrontFace, bool isNear) const {
    const vDepthStencilState::Face& face = isFrontFace ? m_DepthStencil.m_Front : m_DepthStencil.m_Back;
    const uint8_t mask = m_DepthStencil.m_StencilMask;
    const uint8_t reference = m_DepthStencil.m_StencilReference;
    uint8_t& stored = m_Stencil[m_Depth.GetTexel(x, y) - m_Depth.m_Texels];
    const bool passes = _Compares(face.m_Comparison, reference & mask, stored & mask);
    const uint32_t operation = !passes ? face.m_Fail : !isNear ? face.m_DepthFail : face.m_Pass;
    const uint8_t changed = ChangeStencil(operation, stored, reference);
    // Bits outside of the mask stay. With mask 0x0F, incrementing 0xAF gives 0xB0, of which only
    // the low half is taken: 0xA0 is stored.
    stored = static_cast<uint8_t>((stored & ~mask) | (changed & mask));
    return passes;
}

bool vDrawOutput::Test(int32_t x, int32_t y, bool isFrontFace, const Depth& depth, double tolerance,
                       const vSurfaceTexels& surfaces) const {
    if (m_Depth.m_Texels == nullptr) {
        return true;
    }
    const bool isNear = m_DepthComparison == vComparison::Always ||
                        !IsHidden(x, y, depth, surfaces, [&] { return tolerance; });
    // Evaluated even for a texel that is hidden, because the stencil may have to change then too.
    // Joining both tests into one short-circuited condition would lose m_DepthFail.
    const bool isMarked = m_Stencil == nullptr || _TestStencil(x, y, isFrontFace, isNear);
    return isNear && isMarked;
}

void vDrawOutput::WriteDepth(int32_t x, int32_t y, float depth, double place,
                             const vSurfaceTexel::Slopes& slopes, const vSurfaceTexels& surfaces) const {
    if (!m_WritesDepth) {
        return;
    }
    vSurfaceTexel* const surface = surfaces.Get(x, y);
    uint32_t code = _ToCode(depth);
    if (m_Rule > Rule::BareSurface && surface != nullptr) {
        // A wide line may lie before a surface and have a greater depth beside its middle.
        code = std::min(code, _LoadDepth(m_Depth.GetTexel(x, y)));
    }
    // From here on the code is final: the surface's record is made from the same number as the
    // stored depth, so that the two agree.
    _StoreDepth(x, y, code);
    if (IsSurface() && surface != nullptr) {
        *surface = {vSurfaceTexel::Shorten(code), m_SurfaceAge, vSurfaceTexel::ToPlace(place),
                    m_Rule == Rule::BackSurface, slopes};
    }
}

// Tells whether a row of texels still holds the cleared depth of 1 and the comparison lets nearer
// ones through. False may also mean that the format or comparison isn't handled, so it says
// nothing about what is stored.
bool vDrawOutput::IsClear(int32_t x, int32_t y, int32_t count) const {
    const bool hasFloats = m_Depth.m_Format == Format::D32F;
    // A plain Less isn't enough outside of surfaces: a depth of 1 would fail against a stored 1.
    const bool isNearer = m_DepthComparison == vComparison::LessEqual ||
                          (m_DepthComparison == vComparison::Less && IsSurface());
    if (!isNearer || (!hasFloats && m_Depth.m_Format != Format::D24_S8)) {
        return false;
    }
    const uint8_t* const texels = m_Depth.GetTexel(x, y);
    uint32_t differences = 0;
    for (int32_t i = 0; i < count; ++i) {
        uint32_t stored;
        std::memcpy(&stored, texels + i * sizeof(stored), sizeof(stored));
        // Gathers every differing bit, so the result is 0 only if all texels match. For D24_S8 the
        // mask below leaves out the top byte, whose stencil may have any value.
        differences |= stored ^ m_ClearedDepth;
    }
    return (differences & (hasFloats ? 0xFFFFFFFF : 0xFFFFFF)) == 0;
}

void vDrawOutput::WriteDepths(const vDrawProgram::Texels& texels, uint32_t first,
                              const vSurfaceTexels& surfaces) const {
    if (!m_WritesDepth) {
        return;
    }
    // _WriteSurfaces stores three bytes and uses the surface's pointer unchecked, so both the
    // format and the presence of surfaces have to be settled here.
    if (IsSurface() && surfaces.m_First != nullptr && m_Depth.m_Format == Format::D24_S8) {
        _WriteSurfaces(texels, first, surfaces);
        return;
    }
    for (uint32_t i = first; i < texels.m_Count; ++i) {
        if (texels.m_IsDrawn[i] != 0) {
            WriteDepth(texels.m_X[i], texels.m_Y[i], texels.m_Depths[i], texels.m_Places[i],
                       texels.m_Slopes[i], surfaces);
        }
    }
}

// The same for what most texels are, in the usual format.
void vDrawOutput::_WriteSurfaces(const vDrawProgram::Texels& texels, uint32_t first,
                                 const vSurfaceTexels& surfaces) const {
    vDrawProgram::Texels::Each<uint32_t> codes;
    vDrawProgram::Texels::Each<uint32_t> places;
    const uint32_t end = texels.m_Count;
    // First converts the whole range, drawn or not, since a loop without branches can work on many
    // texels at once. Only the loop after it looks at m_IsDrawn and scatters the results.
    KelRunWideLoop(
        [](const vDrawProgram::Texels* from, uint32_t begin, uint32_t last, uint32_t* toCodes,
           uint32_t* toPlaces) {
            for (uint32_t i = begin; i < last; ++i) {
                toCodes[i] = vSurfaceTexel::ToStored(Format::D24_S8, from->m_Depths[i]);
                toPlaces[i] = vSurfaceTexel::ToPlace(from->m_Places[i]);
            }
        },
        &texels, first, end, codes.data(), places.data());
    // Local copies, so that the writes through byte pointers below can't force the members to be
    // read again for each texel.
    const vDrawTargets::Image depth = m_Depth;
    const uint32_t age = m_SurfaceAge;
    const bool isBack = m_Rule == Rule::BackSurface;
    for (uint32_t i = first; i < end; ++i) {
        if (texels.m_IsDrawn[i] != 0) {
            std::memcpy(depth.GetTexel(texels.m_X[i], texels.m_Y[i]), &codes[i], 3);
            *surfaces.Get(texels.m_X[i], texels.m_Y[i]) = {vSurfaceTexel::Shorten(codes[i]), age, places[i],
                                                           isBack, texels.m_Slopes[i]};
        }
    }
}

// hasOneColor says that all texels have the colour of the first. The arrays have to be filled for
// each texel even so, because blending and the general path still read them one by one.
void vDrawOutput::WriteColors(const vDrawProgram::Texels& texels, bool hasOneColor) const {
    for (uint32_t k = 0; k < m_ColorCount; ++k) {
        const Color& color = m_Colors[k];
        if (color.m_IsSimple) {
            _WriteSimple(color, texels, hasOneColor);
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

// Makes the new texels in a local array, four at a time, and then stores the drawn ones. What is
// blended is read for the whole batch before anything is written, so no two drawn texels of a
// batch may share a place.
void vDrawOutput::_WriteSimple(const Color& color, const vDrawProgram::Texels& texels, bool hasOneColor) {
    const Colors& colors = texels.m_Colors[color.m_Index];
    Texels::Each<uint32_t> bytes;
    const uint32_t redBits = color.m_Image.m_Format == Format::BGRA8 ? 16 : 0;
    // A copy, which what is written can't change: it stays in registers.
    const vDrawTargets::Image image = color.m_Image;
    const auto getTexel = [&](uint32_t i) { return image.GetTexel(texels.m_X[i], texels.m_Y[i]); };
    const uint32_t colorCount = hasOneColor ? 1 : texels.m_Count;
    uint32_t mixedCount = 0;
    uint32_t seenCount = 0;
    for (uint32_t i = 0; i < colorCount; ++i) {
        // Written as a negation so that a NaN counts as mixed. Texels that aren't drawn are
        // counted too, which can only cost a shortcut, not change the result.
        mixedCount += !(colors[3][i] >= 1);
        seenCount += colors[3][i] > 0;
    }
    if (color.m_State.m_Blend == 0 || (color.m_IsReplacedUnderOne && mixedCount == 0)) {
        // The last step may run past the count, up to a whole four. With one colour a single step
        // is made, and its first texel is spread over the array.
        for (uint32_t i = 0; i < colorCount; i += 4) {
            const Ints some = ToBytes(colors, i, redBits);
            std::memcpy(&bytes[i], &some, sizeof(some));
        }
        if (hasOneColor) {
            bytes.fill(bytes[0]);
        }
    } else {
        const Target& state = color.m_State;
        const AlphaMix mix = {*AlphaFactor::Find(state.m_SrcColor), *AlphaFactor::Find(state.m_DstColor),
                              *AlphaFactor::Find(state.m_SrcAlpha), *AlphaFactor::Find(state.m_DstAlpha)};
        // All the texels are transparent and the factors keep what is there. A target whose alpha
        // is forced to 1 can't stop here, as its alpha still has to be written.
        if (seenCount == 0 && !color.m_IsAlphaOne && mix.LeavesUnderZero()) {
            return;
        }
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            // Read for every texel, drawn or not, so the places of those that aren't drawn have to
            // lie in the image as well.
            std::memcpy(&bytes[i], getTexel(i), sizeof(uint32_t));
        }
        for (uint32_t i = 0; i < texels.m_Count; i += 4) {
            Ints some;
            std::memcpy(&some, &bytes[i], sizeof(some));
            some = BlendBytes(colors, i, redBits, mix, some);
            std::memcpy(&bytes[i], &some, sizeof(some));
        }
    }
    const uint32_t alphaOne = color.m_IsAlphaOne ? 0xFF000000 : 0;
    const uint32_t count = texels.m_Count;
    for (uint32_t i = 0; i < count; ++i) {
        if (texels.m_IsDrawn[i] != 0) {
            // Alpha is the top byte in both formats, so setting its bits gives 255 whatever was
            // blended.
            const uint32_t texel = bytes[i] | alphaOne;
            std::memcpy(getTexel(i), &texel, sizeof(texel));
        }
    }
}

// Outputs with different numbers of used colours are unequal, as std::equal compares the lengths
// too. The images themselves aren't compared, only how they are written to. The state is the
// adjusted one, so a blend flag that was dropped for an integer format makes no difference.
bool vDrawOutput::MixesLike(const vDrawOutput& other) const {
    return std::equal(m_Colors.begin(), m_Colors.begin() + m_ColorCount, other.m_Colors.begin(),
                      other.m_Colors.begin() + other.m_ColorCount, [](const Color& a, const Color& b) {
                          return a.m_Index == b.m_Index && a.m_IsAlphaOne == b.m_IsAlphaOne &&
                                 a.m_State == b.m_State;
                      });
}

// The general path: reads the stored texel, combines or blends, forces alpha, applies the mask and
// encodes. A colour that replaces the texel outright skips all of this. Logic goes before blending
// if both are set.
void vDrawOutput::_WriteColor(const Color& color, uint8_t* texel, const Float4& given,
                              const Float4& secondColor) {
    if (color.IsReplacedBy(given)) {
        color.m_Encode(given, texel);
        return;
    }
    const Target& state = color.m_State;
    const Float4 stored = color.m_Decode(texel);
    Float4 result = given;
    if (state.m_Logic != 0) {
        std::array<uint8_t, 16> bytes;
        // Logic works on the stored bits, so the colour is encoded first and decoded again
        // afterwards, which lets alpha and mask be handled as for any other colour. The 16 bytes
        // hold four channels of 32 bits.
        color.m_Encode(result, bytes.data());
        for (uint32_t i = 0; i < color.m_Image.m_TexelSize; ++i) {
            bytes[i] = Combine(state.m_LogicOp, bytes[i], texel[i]);
        }
        result = color.m_Decode(bytes.data());
    } else if (state.m_Blend != 0) {
        // Fractions can't hold anything outside of 0 to 1, so the inputs are limited before the
        // factors apply: a source of 2 with factor 0.5 gives 0.5, not 1. Other formats keep their
        // full range.
        const Float4 source = color.m_IsFraction ? Limit(result) : result;
        const Float4 second = color.m_IsFraction ? Limit(secondColor) : secondColor;
        result = BlendInputs{source, stored, second}.Blend(state);
    }
    // Comes before the mask, so a target whose alpha is masked out keeps the stored alpha instead
    // of getting 1.
    if (color.m_IsAlphaOne) {
        result[3] = 1;
    }
    for (size_t c = 0; c < result.size(); ++c) {
        // Bit 0 is red and bit 3 alpha: a mask of 7 writes the three colours and puts the stored
        // alpha back.
        if ((state.m_WriteMask >> c & 1) == 0) {
            result[c] = stored[c];
        }
    }
    color.m_Encode(result, texel);
}
