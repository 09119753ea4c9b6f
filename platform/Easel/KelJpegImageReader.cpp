#include <Bedrock/KelFiles.h>
#include <Easel/KelImageOrientation.h>
#include <Easel/KelImageReaders.h>
#include <Easel/KelPixelImage.h>

// Needs <cstdio> and <cstddef> before it.
#include <jpeglib.h>
// The codes of its warnings.
#include <jerror.h>

#include <algorithm>
#include <csetjmp>
#include <cstdlib>
#include <string_view>
#include <utility>

namespace {

using namespace std::string_view_literals;

// The library reports errors by a call that may not return. All that lives across the jump back is in here,
// so that nothing is lost with the stack.
struct Decoder {
    jpeg_error_mgr m_Errors = {};
    jpeg_progress_mgr m_Progress = {};
    jpeg_decompress_struct m_Info = {};
    std::jmp_buf m_Failed = {};
    uint8_t* m_Pixels = nullptr;
    uint32_t m_OrientationCode = 0;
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

// Printers' colours as red, green and blue, in place. Files with an Adobe marker hold them inverted.
void ConvertFromCMYK(uint8_t* row, size_t count, bool isInverted) {
    const uint8_t* from = row;
    uint8_t* to = row;
    const int flip = isInverted ? 0 : 255;
    for (; count > 0; --count, from += 4, to += 3)
        for (int i = 0; i < 3; ++i)
            to[i] = uint8_t((from[i] ^ flip) * (from[3] ^ flip) / 255);
}

// How the camera was held, as it noted in a marker that has the form of a small TIFF file. 0 when it didn't.
uint32_t GetOrientation(std::string_view notes) {
    constexpr uint32_t kOrientationTag = 0x112;
    constexpr std::string_view kSignature = "Exif\0\0"sv;
    if (!notes.starts_with(kSignature))
        return 0;
    notes.remove_prefix(kSignature.size());
    const bool isHighFirst = notes.starts_with('M');
    // 0 beyond the end.
    const auto read = [&](size_t place, size_t size) {
        uint32_t value = 0;
        for (size_t i = 0; i < size && place + size <= notes.size(); ++i)
            value |= uint32_t(uint8_t(notes[place + i])) << 8 * (isHighFirst ? size - 1 - i : i);
        return value;
    };
    const size_t directory = read(4, 4);
    const size_t end = std::min(directory + 2 + 12 * read(directory, 2), notes.size());
    for (size_t entry = directory + 2; entry < end; entry += 12)
        if (read(entry, 2) == kOrientationTag)
            return read(entry + 8, 2);
    return 0;
}

// Called for each marker that may have them: other programs leave notes under the same one. The library could
// keep them all, but looks through its list for each.
boolean ReadNotes(j_decompress_ptr info) {
    jpeg_source_mgr& source = *info->src;
    const auto read = [&] {
        if (source.bytes_in_buffer == 0)
            source.fill_input_buffer(info);
        --source.bytes_in_buffer;
        return *source.next_input_byte++;
    };
    const size_t high = read();
    const size_t size = high << 8 | read();  // with these two bytes
    char notes[0xFFFF];
    for (size_t i = 2; i < size; ++i)
        notes[i] = char(read());
    uint32_t& code = static_cast<Decoder*>(info->client_data)->m_OrientationCode;
    if (code == 0 && size > 2)
        code = GetOrientation({notes + 2, size - 2});
    return TRUE;
}

bool Decode(Decoder& decoder, std::FILE* file) {
    jpeg_decompress_struct& info = decoder.m_Info;
    if (setjmp(decoder.m_Failed))
        return false;
    jpeg_create_decompress(&info);
    info.progress = &decoder.m_Progress;
    info.mem->max_memory_to_use = kKelMaxImageBytes;  // progressive pictures are gathered there
    jpeg_stdio_src(&info, file);
    jpeg_set_marker_processor(&info, JPEG_APP0 + 1, ReadNotes);
    jpeg_read_header(&info, TRUE);
    const KelImageOrientation orientation(decoder.m_OrientationCode);
    const bool isCMYK = info.num_components == 4;
    info.out_color_space = isCMYK ? JCS_CMYK : info.num_components == 1 ? JCS_GRAYSCALE : JCS_RGB;
    const size_t pixelSize = std::min(info.num_components, 3);
    const size_t rowSize = info.image_width * pixelSize;
    if (rowSize * info.image_height > kKelMaxImageBytes || !HasRoomForPicture(info, file))
        return false;
    jpeg_start_decompress(&info);
    decoder.m_Pixels = static_cast<uint8_t*>(std::malloc(rowSize * info.output_height));
    if (!decoder.m_Pixels)
        return false;
    JSAMPARRAY const row =
        info.mem->alloc_sarray(reinterpret_cast<j_common_ptr>(&info), JPOOL_IMAGE, info.output_width * 4, 1);
    for (uint32_t i = 0; i < info.output_height; ++i) {
        jpeg_read_scanlines(&info, row, 1);
        if (isCMYK)
            ConvertFromCMYK(row[0], info.output_width, info.saw_Adobe_marker);
        orientation.PutRow(row[0], i, info.output_width, info.output_height, pixelSize, decoder.m_Pixels);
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
    int width = int(decoder.m_Info.output_width);
    int height = int(decoder.m_Info.output_height);
    if (KelImageOrientation(decoder.m_OrientationCode).m_IsTurned)
        std::swap(width, height);
    const KelPixelImageFormat format = decoder.m_Info.num_components == 1 ? R_8BIT : RGB_8BIT;
    jpeg_destroy_decompress(&decoder.m_Info);
    if (!isRead) {
        std::free(decoder.m_Pixels);
        return nullptr;
    }
    return new KelPixelImage(width, height, format, decoder.m_Pixels, KelPixelImage::ADOPT);
}
