#include <Bedrock/KelFiles.h>
#include <Easel/KelImageReaders.h>

#include <algorithm>
#include <memory>
#include <string_view>

namespace {

using namespace std::string_view_literals;

using Header = uint8_t[30];
constexpr double kLongestRun = 128;

double GetMostBMPPixels(const Header& header) {
    return 8.0 / std::max<int>(header[14] == 12 ? header[24] : header[28], 1);
}

double GetMostTGAPixels(const Header& header) {
    const int pixelSize = std::max((header[16] + 7) / 8, 1);
    const bool isPacked = (header[2] & 8) != 0;
    return isPacked ? kLongestRun / (1 + pixelSize) : 1.0 / pixelSize;
}

enum class Reader { eCommon, eHDR, eJPEG, eTIFF };

// What files are told by. Those of the common reader also by how many pixels a byte of them can hold at most.
const struct {
    std::string_view m_Signature;
    size_t m_Offset;
    Reader m_Reader;
    double (*m_GetMostPixelsPerByte)(const Header& header);
} kFormats[] = {
    // One bit per pixel, deflated 1032 to 1
    {"\x89PNG"sv, 0, Reader::eCommon, [](const Header&) { return 10000.0; }},
    // Each of the four channels has runs of two bytes.
    {"#?"sv, 0, Reader::eHDR, [](const Header&) { return kLongestRun / 8; }},
    {"BM"sv, 0, Reader::eCommon, GetMostBMPPixels},
    {"\xFF\xD8\xFF"sv, 0, Reader::eJPEG, nullptr},
    // Both byte orders, with 32-bit and with 64-bit offsets
    {"II*\0"sv, 0, Reader::eTIFF, nullptr},
    {"MM\0*"sv, 0, Reader::eTIFF, nullptr},
    {"II+\0"sv, 0, Reader::eTIFF, nullptr},
    {"MM\0+"sv, 0, Reader::eTIFF, nullptr},
    // TGA only has a kind: with a palette, coloured and grey; the same packed.
    {"\x01\x01"sv, 1, Reader::eCommon, GetMostTGAPixels},
    {"\x00\x02"sv, 1, Reader::eCommon, GetMostTGAPixels},
    {"\x00\x03"sv, 1, Reader::eCommon, GetMostTGAPixels},
    {"\x01\x09"sv, 1, Reader::eCommon, GetMostTGAPixels},
    {"\x00\x0A"sv, 1, Reader::eCommon, GetMostTGAPixels},
    {"\x00\x0B"sv, 1, Reader::eCommon, GetMostTGAPixels},
};

}  // namespace

KelPixelImage* KelReadImageFile(const char* path) {
    const std::unique_ptr<std::FILE, void (*)(std::FILE*)> file(KelFOpen(path, "rb"), KelFClose);
    Header header = {};
    if (!file)
        return nullptr;
    const std::string_view start(reinterpret_cast<const char*>(header),
                                 std::fread(header, 1, sizeof(header), file.get()));
    for (const auto& format : kFormats) {
        if (start.size() < 4 ||
            start.substr(format.m_Offset, format.m_Signature.size()) != format.m_Signature)
            continue;
        switch (format.m_Reader) {
            case Reader::eTIFF:
                return KelReadTiffImage(KelNativePath(path).c_str());
            case Reader::eJPEG:
                return KelReadJpegImage(file.get());
            default:
                return KelReadCommonImage(file.get(), format.m_Reader == Reader::eHDR,
                                          format.m_GetMostPixelsPerByte(header));
        }
    }
    return nullptr;
}
