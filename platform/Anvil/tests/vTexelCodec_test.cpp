/*
 * Checks the texel codec from two sides: fixed texels must encode to known bytes, and
 * pseudo-random bytes must keep their values when decoded, encoded and decoded again. The first
 * test shows rounding, clamping and bit order by example. The second walks the whole format table,
 * so a format added there is tried without a change here, and must be either supported or block
 * compressed.
 */
#include <Anvil/vTexelCodec.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <string>

namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kNoNumber = std::numeric_limits<double>::quiet_NaN();

// Gives the encoded texel as lower-case hex in memory order, so a little-endian 0x8001 reads 0180.
// Without the cast, a negative char would widen to ffffff80 and be cut to ff by the three-byte
// buffer.
std::string Encode(vTextureFormat::Type format, const vTexel& texel) {
    std::string bytes(vTextureFormat::GetInfo(format).m_Bytes, '\0');
    vTexelCodec::Encode(format, &texel, 1, reinterpret_cast<uint8_t*>(bytes.data()));
    std::string text;
    for (const char byte : bytes) {
        char digits[3];
        std::snprintf(digits, sizeof(digits), "%02x", static_cast<unsigned char>(byte));
        text += digits;
    }
    return text;
}

}  // namespace

TEST(vTexelCodec, WritesTheBytesOfEachKindOfFormat) {
    using F = vTextureFormat;
    // Normalized values round to the nearest code, so 0.5 * 255 = 127.5 gives 80; integers
    // saturate, so 300 gives ff. As a half, 65519 falls to 65504 (7bff), but 65520, midway to
    // 65536, becomes infinity (7c00). R11G11B10F instead holds 1e9 at its largest finite code,
    // 7bf. RGB9E5 stores 1.0 as 256 with exponent 16, since 256 * 2^(16 - 24) = 1.
    const struct {
        F::Type m_Format;
        vTexel m_Texel;
        const char* m_Bytes;
    } cases[] = {
        {F::A8, {0.1, 0.2, 0.3, 1.0}, "ff"},
        {F::RGBA8, {1.5, -1.0, 0.5, kNoNumber}, "ff008000"},
        {F::BGR8, {1.0, 0.0, 0.0, 1.0}, "0000ff"},
        {F::RGBA8_SRGB, {0.21404114048223255, 1.0, 0.0, 0.5}, "80ff0080"},
        {F::RG8UI, {300.0, 7.0}, "ff07"},
        {F::RG16S, {-1.0, 0.5}, "01800040"},
        {F::RG16I, {-40000.0, 5.0}, "00800500"},
        {F::R32UI, {4294967295.0}, "ffffffff"},
        {F::R32I, {-2147483648.0}, "00000080"},
        {F::RGBA16F, {1.0, -2.0, 65519.0, 65520.0}, "003c00c0ff7b007c"},
        {F::RG16F, {5.9604644775390625e-08, 2.9802322387695312e-08}, "01000000"},
        {F::R32F, {-0.5}, "000000bf"},
        {F::RGB10A2, {1.0, 0.0, 1.0, 1.0}, "ff03f0ff"},
        {F::RGB10A2UI, {1.0, 2.0, 5000.0, 9.0}, "0108f0ff"},
        {F::R11G11B10F, {1.0, 1e9, -1.0}, "c0fb3d00"},
        {F::RGB9E5, {1.0, 0.5, 0.0}, "00010180"},
        {F::RGB9E5, {kInfinity, kNoNumber, -1.0}, "ff0100f8"},
        {F::D32F_S8, {1.0, 3.0}, "0000803f03000000"},
        {F::D24_S8, {1.0, 255.0}, "ffffffff"},
        {F::D24, {1.0, 255.0}, "ffffff"},
        {F::D16, {0.5}, "0080"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Encode(c.m_Format, c.m_Texel), c.m_Bytes) << ONK::GetStringFromEnum(c.m_Format);
    }
}

// Whatever bytes a texture holds, reading and writing them back must give the same texel.
TEST(vTexelCodec, ReadsBackWhatItWrites) {
    for (uint32_t code = 1; code < vTextureFormat::kInfos.size(); ++code) {
        const auto format = static_cast<vTextureFormat::Type>(code);
        const uint32_t size = vTextureFormat::kInfos[code].m_Bytes;
        if (!vTexelCodec::IsSupported(format)) {
            EXPECT_TRUE(vTextureFormat::kInfos[code].IsBlockCompressed());
            continue;
        }
        // Starting from the same seed for each format makes a failure repeatable and independent
        // of the formats before it.
        uint32_t random = 1;
        for (int round = 0; round < 2000; ++round) {
            std::array<uint8_t, 16> bytes;
            for (uint8_t& byte : bytes) {
                random = random * 1664525 + 1013904223;
                byte = static_cast<uint8_t>(random >> 24);
            }
            vTexel texel;
            vTexelCodec::Decode(format, bytes.data(), 1, &texel);
            std::array<uint8_t, 16> written;
            vTexelCodec::Encode(format, &texel, 1, written.data());
            vTexel again;
            vTexelCodec::Decode(format, written.data(), 1, &again);
            for (size_t c = 0; c < texel.size(); ++c) {
                // NaN is unequal even to itself, so a pair of NaNs has to be accepted separately.
                ASSERT_TRUE(texel[c] == again[c] || (std::isnan(texel[c]) && std::isnan(again[c])))
                    << vTextureFormat::kInfos[code].m_Name << " component " << c << ": " << texel[c] << ", "
                    << again[c];
            }
            // Here each value has one code, so the bytes must return as well. Elsewhere codes can
            // share a value: in a signed normalized byte, 80 and 81 both mean -1.
            const auto encoding = vTextureFormat::kInfos[code].m_Encoding;
            if (encoding == vTextureFormat::Encoding::UNorm || encoding == vTextureFormat::Encoding::SRGB ||
                encoding == vTextureFormat::Encoding::UInt) {
                ASSERT_EQ(std::memcmp(bytes.data(), written.data(), size), 0)
                    << vTextureFormat::kInfos[code].m_Name;
            }
        }
    }
}
