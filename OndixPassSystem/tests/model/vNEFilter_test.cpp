/*
 * Pins the filter types to fixed numbers, names and bits, and checks what the lookups do with
 * numbers outside the enumeration, both as a bit set and as a position.
 */
#include <OndixBase/vNEFilter.h>
#include <OndixBase/vNEPassFilter.h>
#include <gtest/gtest.h>

TEST(vNEFilter, NumbersNamesAndBitsBelongTogether) {
    using EType = vNEFilter::EType;
    const struct {
        EType type;
        int number;
        const char* name;
    } cases[] = {{EType::Opaque, 1, "Opaque"},
                 {EType::GroundGridOverload, 8, "GroundGridOverload"},
                 {EType::ClippingVolume, 16, "ClippingVolume"},
                 {EType::GPGPU, 23, "GPGPU"},
                 {EType::HLAdvancedPoliteFirst, 31, "HLAdvancedPoliteFirst"},
                 {EType::CustomPass0, 33, "CustomPass0"},
                 {EType::CustomPass15, 48, "CustomPass15"}};
    for (const auto& [type, number, name] : cases) {
        EXPECT_EQ(static_cast<int>(type), number);
        EXPECT_STREQ(vNEFilter::GetFilterStr(type), name);
        // Type numbers start at 1 while bits start at 0, so GPGPU with 23 must give 1 << 22.
        EXPECT_EQ(vNEFilter::GetFilter(type).to_ullong(), 1ull << (number - 1));
    }
}

TEST(vNEFilter, BearsNumbersThatAreNoType) {
    for (const int number : {-1, 0, 49}) {
        EXPECT_STREQ(vNEFilter::GetFilterStr(vNEFilter::EType{number}), "");
    }
    EXPECT_TRUE(vNEFilter::GetFilter(vNEFilter::EType{-1}).all());
    EXPECT_TRUE(vNEFilter::GetFilter(vNEFilter::EType::All).all());
    // The last number that fits, at bit 63. 65 would need bit 64 and throws instead of wrapping.
    EXPECT_EQ(vNEFilter::GetFilter(vNEFilter::EType{64}).to_ullong(), 1ull << 63);
    EXPECT_THROW(vNEFilter::GetFilter(vNEFilter::EType{65}), std::out_of_range);
}

TEST(vNEPassFilter, GivesThePositionInTheSet) {
    EXPECT_EQ(vNEPassFilter::GetFilter(vNEPassFilter::EType{29}), 28u);
    // None gives the largest unsigned value, which wraps to 0 when 1 is added, so it is not
    // mistaken for position 0.
    EXPECT_EQ(vNEPassFilter::GetFilter(vNEPassFilter::EType::None) + 1, 0u);
}
