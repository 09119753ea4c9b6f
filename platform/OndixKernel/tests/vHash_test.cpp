/*
 * Compares MurmurHash3_x86_32 with known results for several texts and seeds.
 */
#include <OndixKernel/vHash.h>
#include <gtest/gtest.h>

#include <string_view>

namespace {

// Results published for the function, with every length of the tail.
TEST(vHash, PublishedResults) {
    // The function reads blocks of 4 bytes: texts of 4, 13, 2 and 3 bytes leave tails of 0, 1, 2
    // and 3.
    struct {
        std::string_view text;
        uint32_t seed, hash;
    } const cases[] = {
        {"", 0, 0},
        {"", 1, 0x514e28b7},
        {"test", 0, 0xba6bd213},
        {"test", 0x9747b28c, 0x704b81dc},
        {"Hello, world!", 0, 0xc0363e43},
        {"abc", 0, 0xb3dd93fa},
        {"aa", 0x9747b28c, 0x5d211726},
        {"The quick brown fox jumps over the lazy dog", 0, 0x2e4ff723},
    };
    for (const auto& [text, seed, hash] : cases) {
        EXPECT_EQ(ONK::MurmurHash3_x86_32(text.data(), text.size(), seed), hash) << text;
    }
}

}  // namespace
