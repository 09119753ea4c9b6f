/*
 * Declares the ways in which the host gets textures: from pixel images, files, buffers, memory of
 * another graphics context, or just a format and a size. The class adds no data members, so what
 * several factories have in common lies outside them, in the process-wide vNETextureFileCache. The
 * creating methods hand out the host's interface pointer, while the private loader returns the
 * concrete vNETexture. The cache methods go by file path, so a texture made from an image or a
 * bare size can't be named to them.
 */
#pragma once
#include <Arbor/RurTextureFactory.h>
#include <Kiln/vTextureResource.h>

// A declaration is enough here, as the class is only named in a return type; code that uses the
// pointer needs the full definition.
class vNETexture;

// Makes the host's textures; every one is a vNETexture. The host owns the factory and uses it from one
// thread; several factories share the cache of loaded files. A texture whose graphics memory couldn't be had
// comes without a renderer's texture.
class vNETextureFactory : public RurTextureFactoryImpl {
public:
    IRurTexturePtr CreateTextureLayer(const KelPixelImage* image, uint32_t layerCount, bool mipmaps,
                                      bool keep) override;
    // Differs from the overload above only by the pointer to pointers: here count is the length of
    // the array, there layerCount goes with a single image.
    IRurTexturePtr CreateTextureLayer(const KelPixelImage** images, uint32_t count, bool mipmaps,
                                      bool keep) override;
    IRurTexturePtr CreateTextureLayerFromFiles(const char* const* paths, uint32_t count, bool mipmaps,
                                               bool keep) override;
    IRurTexturePtr CreateTextureGPUOnly(IRurTextureFormat::Type format, uint32_t width, uint32_t height,
                                        uint32_t mips) override;
    IRurTexturePtr CreateTextureLayerGPUOnly(IRurTextureFormat::Type format, uint32_t width, uint32_t height,
                                             uint32_t layers, uint32_t mips) override;
    IRurTexturePtr CreateTexture3D(const KelPixelImage** images, uint32_t count, bool mipmaps,
                                   bool keep) override;
    IRurTexturePtr CreateTexture3DGPUOnly(IRurTextureFormat::Type format, uint32_t width, uint32_t height,
                                          uint32_t depth, uint32_t mips) override;
    IRurTexturePtr CreateTextureCubeGPUOnly(IRurTextureFormat::Type format, uint32_t size,
                                            uint32_t mips) override;
    IRurTexturePtr CreateTexture(const KelTexturePixelImage* image, bool mipmaps, bool keep) override;
    IRurTexturePtr CreateTexture(const KelPixelImage* image, bool mipmaps, bool keep) override;
    IRurTexturePtr CreateSparseTexture(const IRurSparseDescription& description) override;
    IRurTexturePtr CreateTextureFromFile(const char* path, bool mipmaps, bool keep,
                                         ONK::EUsageFormat usage) override;
    IRurTexturePtr CreateTextureFromBuffer(const void* memory, uint32_t size, bool mipmaps, bool keep,
                                           ONK::EUsageFormat usage) override;
    IRurTexturePtr CreateD3DTextureInterop(IRurTextureFormat::Type format, uint32_t width, uint32_t height,
                                           uint32_t ignored, uint32_t handle) override;
    // The array parameter is really a pointer, so the compiler doesn't check the 16 bytes that the
    // caller must supply.
    IRurTexturePtr CreateTextureFromExternalGLCtx(IRurTextureFormat::Type format, uint32_t width,
                                                  uint32_t height, uint64_t first, uint64_t second,
                                                  uint32_t third, const uint8_t identifier[16]) override;
    IRurTexturePtr CreateTextureFromExternalVKCtx(IRurTextureFormat::Type format, uint32_t width,
                                                  uint32_t height, const IRurExternalMemory& memory,
                                                  uint64_t first, uint64_t second, uint64_t third,
                                                  uint64_t fourth) override;
    // The overloads are told apart by the number of trailing integers: one here, four above.
    IRurTexturePtr CreateTextureFromExternalVKCtx(IRurTextureFormat::Type format, uint32_t width,
                                                  uint32_t height, const IRurExternalMemory& memory,
                                                  uint64_t size) override;
    // vNETextureFileCache compares paths as plain text, so two spellings of the same file are two
    // entries.
    bool RemoveFromCache(const char* path) override;
    void PurgeCache() override;
    // The count of vNETextureFileCache includes entries whose texture is already gone, until a
    // purge drops them.
    uint32_t GetCacheSize() override;
    // Takes an rvalue, so a caller with a named object has to give it up with std::move.
    IRurTexturePtr CreateTextureFromCPUData(RurTexture::CPUDataWithHeader&& data) override;

private:
    void _PurgeCacheSometimes();
    ONK::vSmartPtr<vNETexture> _LoadFile(const char* path, bool mipmaps, bool keep, ONK::EUsageFormat usage);
};
