/*
 * Packs the red, green and blue of an image into a plain byte buffer and lets stb write it as a
 * PNG, false meaning that there was nothing to write or that stb failed.
 */
#include "Picture.h"

#include <Easel/KelPixelImage.h>

#include <algorithm>
#include <vector>

#define STB_IMAGE_WRITE_IMPLEMENTATION
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"
#include <stb/stb_image_write.h>
#pragma GCC diagnostic pop

bool WritePicture(const char* path, KelPixelImage& image) {
    int width = 0;
    int height = 0;
    image.GetSize(width, height);
    const auto channels = static_cast<size_t>(image.GetPixelSize());
    if (image.GetPixels() == nullptr || width <= 0 || height <= 0) {
        return false;
    }
    // Without alpha, which tells where the window's own background is.
    constexpr size_t kColors = 3;
    const size_t count = static_cast<size_t>(width) * static_cast<size_t>(height);
    std::vector<uint8_t> colors(count * kColors);
    for (size_t i = 0; i < count; ++i) {
        // A fourth channel is skipped; an image with fewer than three leaves the others at 0, as
        // the vector starts zeroed. Rows must follow each other without padding.
        std::copy_n(image.GetPixels() + i * channels, std::min(channels, kColors), &colors[i * kColors]);
    }
    // Images begin with their bottom row.
    stbi_flip_vertically_on_write(1);
    return stbi_write_png(path, width, height, kColors, colors.data(), width * static_cast<int>(kColors)) !=
           0;
}
