#include <Bedrock/KelFiles.h>
#include <Easel/KelImageReaders.h>
#include <Easel/KelPixelImage.h>

// Needs <cstdio> and <cstddef> before it.
#include <jpeglib.h>
// The codes of its warnings.
#include <jerror.h>

#include <algorithm>
#include <csetjmp>
#include <cstdlib>

namespace {

// The library reports errors by a call that may not return. All that lives across the jump back is in here,
// so that nothing is lost with the stack.
struct Decoder {
    jpeg_error_mgr m_Errors = {};
    jpeg_progress_mgr m_Progress = {};
    jpeg_decompress_struct m_Info = {};
    std::jmp_buf m_Failed = {};
    uint8_t* m_Pixels = nullptr;
};

[[noreturn]] void Fail(j_common_ptr info) {
    std::longjmp(static_cast<Decoder*>(info->client_data)->m_Failed, 1);
}

// The library would fill up what is missing with grey; level -1 says that something is wrong with the data.
void OnMessage(j_common_ptr info, int level) {
    const int code = info->err->msg_code;
    if (level < 0 && (code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE || code == JWRN_ARITH_BAD_CODE ||
                      code == JWRN_JPEG_EOF))
        Fail(info);
}

// A progressive picture comes in up to 18 scans, but a file may repeat them without end, and an empty scan
// takes a few bytes and goes over the whole picture. So large pictures may have hardly more than they need.
void CheckScans(j_common_ptr common) {
    constexpr double kMostPixels = 2e9;  // of all scans
    constexpr double kUsualScans = 18;
    const auto* const info = reinterpret_cast<j_decompress_ptr>(common);
    const double pixels = double(info->image_width) * info->image_height;
    if (info->input_scan_number > std::clamp(kMostPixels / pixels, kUsualScans, 500.0))
        Fail(common);
}

// Each block of 8 x 8 pixels takes a bit at least, unless arithmetic coding finds it foreseeable. A
// progressive file could leave out the scan that has them.
bool HasRoomForPicture(const jpeg_decompress_struct& info, std::FILE* file) {
    constexpr uint64_t kMostPixelsPerByte = 8 * 8 * 8;
    return info.arith_code ||
           uint64_t(info.image_width) * info.image_height <= kMostPixelsPerByte * KelFSize(file);
}

// Printers' colours as red, green and blue. Files with an Adobe marker hold them inverted.
void ConvertFromCMYK(const uint8_t* from, uint8_t* to, size_t count, bool isInverted) {
    const int flip = isInverted ? 0 : 255;
    for (; count > 0; --count, from += 4, to += 3)
        for (int i = 0; i < 3; ++i)
            to[i] = uint8_t((from[i] ^ flip) * (from[3] ^ flip) / 255);
}

bool Decode(Decoder& decoder, std::FILE* file) {
    jpeg_decompress_struct& info = decoder.m_Info;
    if (setjmp(decoder.m_Failed))
        return false;
    jpeg_create_decompress(&info);
    info.progress = &decoder.m_Progress;
    info.mem->max_memory_to_use = kKelMaxImageBytes;  // progressive pictures are gathered there
    jpeg_stdio_src(&info, file);
    jpeg_read_header(&info, TRUE);
    const bool isCMYK = info.num_components == 4;
    info.out_color_space = isCMYK ? JCS_CMYK : info.num_components == 1 ? JCS_GRAYSCALE : JCS_RGB;
    const size_t rowSize = size_t(info.image_width) * std::min(info.num_components, 3);
    if (rowSize * info.image_height > kKelMaxImageBytes || !HasRoomForPicture(info, file))
        return false;
    jpeg_start_decompress(&info);
    decoder.m_Pixels = static_cast<uint8_t*>(std::malloc(rowSize * info.output_height));
    if (!decoder.m_Pixels)
        return false;
    JSAMPARRAY const inks =
        info.mem->alloc_sarray(reinterpret_cast<j_common_ptr>(&info), JPOOL_IMAGE, info.output_width * 4, 1);
    while (info.output_scanline < info.output_height) {
        uint8_t* row = decoder.m_Pixels + (info.output_height - 1 - info.output_scanline) * rowSize;
        jpeg_read_scanlines(&info, isCMYK ? inks : &row, 1);
        if (isCMYK)
            ConvertFromCMYK(inks[0], row, info.output_width, info.saw_Adobe_marker);
    }
    jpeg_finish_decompress(&info);
    return true;
}

}  // namespace

KelPixelImage* KelReadJpegImage(std::FILE* file) {
    std::rewind(file);
    Decoder decoder;
    decoder.m_Info.err = jpeg_std_error(&decoder.m_Errors);
    decoder.m_Info.client_data = &decoder;
    decoder.m_Errors.error_exit = Fail;
    decoder.m_Errors.emit_message = OnMessage;
    decoder.m_Progress.progress_monitor = CheckScans;
    const bool isRead = Decode(decoder, file);
    const int width = int(decoder.m_Info.output_width);
    const int height = int(decoder.m_Info.output_height);
    const KelPixelImageFormat format = decoder.m_Info.num_components == 1 ? R_8BIT : RGB_8BIT;
    jpeg_destroy_decompress(&decoder.m_Info);
    if (!isRead) {
        std::free(decoder.m_Pixels);
        return nullptr;
    }
    return new KelPixelImage(width, height, format, decoder.m_Pixels, KelPixelImage::ADOPT);
}
