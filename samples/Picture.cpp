#include "Picture.h"

#include <Easel/KelPixelImage.h>

#define STB_IMAGE_WRITE_IMPLEMENTATION
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"
#include <stb/stb_image_write.h>
#pragma GCC diagnostic pop

bool WritePicture(const char* path, KelPixelImage& image) {
    int width = 0;
    int height = 0;
    image.GetSize(width, height);
    const int channels = static_cast<int>(image.GetPixelSize());
    if (image.GetPixels() == nullptr || width <= 0 || height <= 0) {
        return false;
    }
    // Images begin with their bottom row.
    stbi_flip_vertically_on_write(1);
    return stbi_write_png(path, width, height, channels, image.GetPixels(), width * channels) != 0;
}
