#pragma once
#include <cstddef>
#include <cstdint>

// How a file's rows and columns lie in the picture, whose first row is its lowest one.
struct KelImageOrientation {
    // The code is that of TIFF and Exif, 1 to 8. Any other counts as 1, which begins with the top row.
    explicit KelImageOrientation(uint32_t code);

    // Copies a row of the file, which has width x height pixels, to its place in the picture.
    void PutRow(const uint8_t* pixels, uint32_t row, uint32_t width, uint32_t height, size_t pixelSize,
                uint8_t* picture) const;

    bool m_IsTurned;  // rows are columns
    bool m_AreRowsBackwards;
    bool m_AreColumnsBackwards;
};
