#pragma once
#include <Anvil/vTexture.h>
#include <Arbor/KelReference.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Export.h>
#include <OndixBase/vTextureWrapper.h>
#include <Windows/HResult.h>

#include <cstdint>

// Turns image files and the host's pixel images into descriptions of textures with their texels. Keeps
// nothing; a function that fails leaves its outputs as they were. The flag asks for generated mip levels.
class ONDIXBASE_API vImageConverter {
public:
    static vTextureFormat::Type ConvertFormat(KelPixelImageFormat format);

    // Raises both sides to powers of two. When the new picture has more than `tolerance` pixels more than the
    // old one, the raised sides are halved; 0 tolerates any number. S_FALSE when nothing needs to change.
    static HRESULT ComputePOTResolution(uint32_t width, uint32_t height, uint32_t& newWidth,
                                        uint32_t& newHeight, uint32_t tolerance);
    // A copy of that resolution. S_FALSE and no copy when the image doesn't need one or has no pixels.
    static HRESULT CreatePOTImage(KelReference<KelPixelImage>& copy, const KelPixelImage& image,
                                  uint32_t tolerance);
    // S_FALSE and the source itself when its sides are powers of two.
    static HRESULT CreatePOTTextureDesc(ONK::vRefPtr<vTextureWrapper>& result,
                                        ONK::vRefPtr<vTextureWrapper> source, uint32_t tolerance);

    static HRESULT CreateSparseTextureDesc(ONK::vRefPtr<vTextureWrapper> wrapper,
                                           const vTexture::ResourceDesc& desc);

    // The texels are copied: the image may change or go at once.
    static HRESULT CreateTextureDesc(vTexture::ResourceDesc& desc, vTexture::TransferDesc& transfer,
                                     const KelPixelImage* image, bool generateMips);
    static HRESULT CreateTextureDesc(ONK::vRefPtr<vTextureWrapper> wrapper, const KelPixelImage* image,
                                     bool generateMips);
    // One layer an image, all of one size and format; the layers of null images stay black. `replicateFirst`
    // fills every layer from the first image.
    static HRESULT CreateTextureArrayDesc(ONK::vRefPtr<vTextureWrapper> wrapper,
                                          const KelPixelImage* const* images, uint32_t count,
                                          bool generateMips, bool replicateFirst);

    // DDS files are known by their first bytes; what else can be read is up to the host's pixel images.
    static HRESULT CreateTextureDescFromFile(ONK::vRefPtr<vTextureWrapper> wrapper, const char* path,
                                             bool generateMips);
    // One layer a DDS file, all of one size and format. Of files with several levels the first one counts.
    static HRESULT CreateTextureDescFromFiles(ONK::vRefPtr<vTextureWrapper> wrapper, const char* const* paths,
                                              uint32_t count, bool generateMips);
    // The description alone; of a DDS file only the header is read.
    static HRESULT ReadInformation(vTexture::ResourceDesc& desc, const char* path);

private:
    static HRESULT _CreateTextureDescFromFile(const ONK::vRefPtr<vTextureWrapper>& wrapper, const char* path,
                                              bool generateMips, bool headerOnly);
};
