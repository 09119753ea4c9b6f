#include <Bedrock/KelFiles.h>
#include <Easel/KelImageReaders.h>

#include <memory>
#include <string_view>

KelPixelImage* KelReadImageFile(const char* path) {
    const std::unique_ptr<std::FILE, void (*)(std::FILE*)> file(KelFOpen(path, "rb"), KelFClose);
    char start[4];
    if (!file || std::fread(start, sizeof(start), 1, file.get()) != 1)
        return nullptr;
    const std::string_view signature(start, sizeof(start));
    // Both byte orders, with 32-bit and with 64-bit offsets.
    for (const std::string_view tiff : {std::string_view("II*\0", 4), std::string_view("MM\0*", 4),
                                        std::string_view("II+\0", 4), std::string_view("MM\0+", 4)})
        if (signature == tiff)
            return KelReadTiffImage(KelNativePath(path).c_str());
    if (signature.starts_with("\xFF\xD8\xFF"))
        return KelReadJpegImage(file.get());
    return KelReadCommonImage(file.get(), signature.starts_with("#?"));
}
