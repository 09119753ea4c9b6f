/*
 * Holds the fast float conversions to the results of vTexelCodec, which serves as the reference.
 * Bytes are decoded both ways and compared, then the fast result is encoded and must give the same
 * bytes again. A second pass encodes values that lie between codes, where only the rounding
 * decides.
 */
#include <Anvil/vTexelCodec.h>
#include <Anvil/vTexelFloats.h>
#include <gtest/gtest.h>

#include <cmath>

using F = vTextureFormat;
using Float4 = vTexelFloats::Float4;

// The quick ways agree with the exact codec, for every code that a component can have.
TEST(vTexelFloats, AgreesWithTheCodec) {
    for (const F::Type format : {F::RGB8, F::BGR8, F::RGBA8, F::BGRA8, F::RGBA8_SRGB, F::RGBA16F, F::RGBA32F,
                                 F::RGB10A2, F::D24_S8}) {
        const uint32_t size = F::GetInfo(format).m_Bytes;
        for (uint32_t i = 0; i < 0x10000; ++i) {
            std::array<uint8_t, 16> bytes = {};
            for (uint32_t b = 0; b < size; ++b) {
                // Even bytes get the low half of i and odd bytes the high half: 0x1234 fills 34 12
                // 34 12. Thus each 8-bit or 16-bit component meets all its codes.
                bytes[b] = static_cast<uint8_t>(i >> (b % 2 * 8));
            }
            vTexel exact;
            vTexelCodec::Decode(format, bytes.data(), 1, &exact);
            const Float4 quick = vTexelFloats::GetDecode(format)(bytes.data());
            // The pattern repeats every two bytes, so components 2 and 3 of the float formats
            // equal 0 and 1 and need no test of their own.
            if (std::isnan(exact[0]) || std::isnan(exact[1])) {
                continue;
            }
            for (size_t c = 0; c < 4; ++c) {
                ASSERT_FLOAT_EQ(quick[c], static_cast<float>(exact[c])) << F::GetInfo(format).m_Name << i;
            }
            std::array<uint8_t, 16> again = {};
            vTexelFloats::GetEncode(format)(quick, again.data());
            // All 16 bytes are compared, so a nonzero byte written past the texel fails too.
            ASSERT_EQ(again, bytes) << F::GetInfo(format).m_Name << i;
        }
    }
    // Between two codes, and at the ties of half floats.
    for (const double value : {0.5 / 255, 0.2, 0.21404, 0.71, 65519.0, 65520.0, 1e-7, 3e-8, 2049.0, 2051.0}) {
        for (const F::Type format : {F::RGBA8, F::RGBA8_SRGB, F::RGBA16F}) {
            const auto rounded = static_cast<float>(value);
            // The negative component must clamp to 0 in the normalized formats but keep its sign
            // as a half. The tie 2049 goes to 2048 and 2051 to 2052, the even codes.
            const vTexel texel = {rounded, -rounded, 0, rounded};
            std::array<uint8_t, 8> exact = {};
            std::array<uint8_t, 8> quick = {};
            vTexelCodec::Encode(format, &texel, 1, exact.data());
            vTexelFloats::GetEncode(format)({rounded, -rounded, 0, rounded}, quick.data());
            EXPECT_EQ(quick, exact) << F::GetInfo(format).m_Name << value;
        }
    }
}
