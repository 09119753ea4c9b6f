/*
 * Turns the flag bits of a clipping mode or of a filter's collection into the set of kinds that
 * Cuts() tests for each draw.
 */
#include <Arbor/KelDrawnSection.h>

namespace {

// The lowest kDrawnKindCount bits: 5 kinds would give 31. The type has room for 16.
constexpr uint16_t kAllKinds = (1u << kDrawnKindCount) - 1;

}  // namespace

KelDrawnSection KelDrawnSection::OfSupport(uint32_t mode) {
    using enum KelDrawnKind;
    return {.m_Kinds = kAllKinds & ~(GetKindBit(Point) | GetKindBit(Other)),
            .m_SparesUncut = (mode & eKelClippingSparesUncut) != 0,
            .m_IsCapped = (mode & eKelClippingCaps) != 0};
}

// Surfaces take their edges along, and hide only what lies behind the rest of them.
KelDrawnSection KelDrawnSection::Of(const RurSGFilterFeature::Collection& collection) {
    using enum KelDrawnKind;
    using Collection = RurSGFilterFeature::Collection;
    constexpr uint16_t kOnDemand = GetKindBit(Point) | GetKindBit(Wire) | GetKindBit(Other);
    const bool clipsAll = (collection.m_Flags & Collection::eClipsAll) != 0;
    // The braces accept this int only because it is a constant that fits.
    return {.m_Kinds = clipsAll ? kAllKinds : uint16_t{kAllKinds & ~kOnDemand},
            .m_SparesUncut = (collection.m_Flags & Collection::eSparesUncut) != 0};
}
