/*
 * Turns an orientation code into three flags, by which each row of a file finds its place in a
 * picture stored from the bottom up.
 */
#include <Easel/KelImageOrientation.h>

#include <cstring>
#include <iterator>

KelImageOrientation::KelImageOrientation(uint32_t code) {
    static constexpr bool kFlags[][3] = {{false, true, false},  {false, true, true}, {false, false, true},
                                         {false, false, false}, {true, false, true}, {true, true, true},
                                         {true, true, false},   {true, false, false}};
    // Code 0 has to be caught before the subtraction, which would wrap round.
    const auto& flags = kFlags[code >= 1 && code <= std::size(kFlags) ? code - 1 : 0];
    m_IsTurned = flags[0];
    m_AreRowsBackwards = flags[1];
    m_AreColumnsBackwards = flags[2];
}

void KelImageOrientation::PutRow(const uint8_t* pixels, uint32_t row, uint32_t width, uint32_t height,
                                 size_t pixelSize, uint8_t* picture) const {
    const size_t target = m_AreRowsBackwards ? height - 1 - row : row;
    if (!m_IsTurned && !m_AreColumnsBackwards) {
        std::memcpy(picture + target * width * pixelSize, pixels, width * pixelSize);
        return;
    }
    for (uint32_t i = 0; i < width; ++i, pixels += pixelSize) {
        const size_t column = m_AreColumnsBackwards ? width - 1 - i : i;
        // A turned picture is height pixels wide. With code 6 and a file of 3 x 2, the first pixel
        // gets column 2 and target 1, so place 2 * 2 + 1 = 5: the top right corner.
        const size_t place = m_IsTurned ? column * height + target : target * width + column;
        std::memcpy(picture + place * pixelSize, pixels, pixelSize);
    }
}
