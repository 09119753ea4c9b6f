/*
 * Maps a picture's pixel count, whatever its shape, to a mode: 2560 x 1440 still gives 3.
 */
#include <Arbor/RurQualityData.h>

uint32_t RurDownsamplingInfo::ComputeDLSSAutoMode(uint32_t width, uint32_t height) {
    const uint64_t pixels = uint64_t{width} * height;
    if (pixels <= 1920u * 1080u) {
        return 2;
    }
    if (pixels <= 2560u * 1440u) {
        return 3;
    }
    return pixels <= 3840u * 2160u ? 4 : 5;
}
