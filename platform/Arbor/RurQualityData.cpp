#include <Arbor/RurQualityData.h>

std::uint32_t RurDownsamplingInfo::ComputeDLSSAutoMode(std::uint32_t width, std::uint32_t height) {
    const std::uint64_t pixels = std::uint64_t{width} * height;
    if (pixels <= 1920u * 1080u) {
        return 2;
    }
    if (pixels <= 2560u * 1440u) {
        return 3;
    }
    return pixels <= 3840u * 2160u ? 4 : 5;
}
