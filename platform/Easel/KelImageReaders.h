#pragma once
#include <cstddef>
#include <cstdio>

class KelPixelImage;

// The readers behind KelPixelImage::CreateFromFile. Files come from outside: each reader checks what a file
// says of itself before it allocates, and gives null for damaged ones. Images belong to the caller.

// Largest picture that is read, in bytes of pixels.
inline constexpr size_t kKelMaxImageBytes = size_t(1) << 30;

KelPixelImage* KelReadImageFile(const char* path);

// PNG, BMP, TGA and HDR. hasAlpha: also when the file's header doesn't say so.
KelPixelImage* KelReadCommonImage(std::FILE* file, bool isHDR, double mostPixelsPerByte,
                                  bool hasAlpha = false);
KelPixelImage* KelReadJpegImage(std::FILE* file);
KelPixelImage* KelReadTiffImage(const char* nativePath);
