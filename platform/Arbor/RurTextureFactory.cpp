/*
 * Turns pictures into textures on the CPU and passes the host's static calls on to an installed
 * factory object. The calls that take images, files or bytes gather an array of image pointers and
 * end in _Create, which loads the pixels, drops them unless they are to be kept, and hands the
 * rest to the virtual CreateTextureFromCPUData. The calls that need a graphics device return an
 * empty pointer here and are left to derived factories. RurTextureFactory shares one file-level
 * pointer, s_Implementation, and has to be given an object before its calls return anything but
 * empty results.
 */
#include <Arbor/KelReference.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/RurTextureFactory.h>
#include <sys/mman.h>
#include <unistd.h>

#include <string>

namespace {

// Holds the installed factory without owning it. It is a plain variable with no lock, so install
// the factory before other threads make textures.
RurTextureFactoryImpl* s_Implementation = nullptr;

// The picture readers work on files, so the bytes become one that never reaches a disk.
KelPixelImage* ReadPicture(const void* memory, uint32_t size) {
    // The name is only a label, so several of these files can exist at once. MFD_CLOEXEC keeps the
    // descriptor from passing to a program started by exec.
    const int file = memfd_create("picture", MFD_CLOEXEC);
    if (file < 0) {
        return nullptr;
    }
    const auto* bytes = static_cast<const char*>(memory);
    uint32_t written = 0;
    // write may take fewer bytes than offered, so the loop goes on from where it stopped: of 10
    // bytes, a step of 4 leaves 6 to be written from offset 4. With a size of 0 the loop doesn't
    // run and the reader gets an empty file.
    while (written < size) {
        const ssize_t step = write(file, bytes + written, size - written);
        // An error, or a step that writes nothing, ends the loop with written below size, and the
        // function then returns null.
        if (step <= 0) {
            break;
        }
        written += static_cast<uint32_t>(step);
    }
    KelPixelImage* image = nullptr;
    // Only a complete copy goes to the reader; a cut picture is never decoded.
    if (written == size) {
        // Opening the /proc path gives a new file position at the start, whereas the position of
        // the descriptor itself is now behind the last byte. The temporary string lives until the
        // call returns.
        image = KelPixelImage::CreateFromFile(("/proc/self/fd/" + std::to_string(file)).c_str());
    }
    // This has to follow the read, because the /proc path exists only while the descriptor is
    // open. It also runs after a failed write, so the descriptor doesn't leak.
    close(file);
    return image;
}

}  // namespace

// Wraps the single image as an array of one, the form that RurTexture::_LoadImages takes.
std::optional<RurTexture::CPUDataWithHeader> RurTextureFactoryImpl::_LoadImage(const KelPixelImage* image) {
    return RurTexture::_LoadImages(&image, 1, IRurTextureType::e2D);
}

// Takes the pixel data over from the argument, so the caller must not count on it afterwards. The
// data may already be empty when it comes from _Create with keep false.
IRurTexturePtr RurTextureFactoryImpl::CreateTextureFromCPUData(RurTexture::CPUDataWithHeader&& data) {
    return new RurTexture(data.m_Header, std::move(data.m_CPUData));
}

// The common end of the image paths. The last call is virtual, so a derived factory can replace
// the kind of texture made and still use the decoding here.
IRurTexturePtr RurTextureFactoryImpl::_Create(const KelPixelImage* const* images, uint32_t count,
                                              IRurTextureType::Type type, bool keep) {
    auto data = RurTexture::_LoadImages(images, count, type);
    if (!data) {
        return {};
    }
    // Only the pixels go; the header stays, so the texture is still described. This happens before
    // CreateTextureFromCPUData, so an override of that sees no pixels either unless keep is true.
    if (!keep) {
        data->m_CPUData.reset();
    }
    return CreateTextureFromCPUData(std::move(*data));
}

IRurTexturePtr RurTextureFactoryImpl::CreateTextureLayer(const KelPixelImage* image, uint32_t layerCount,
                                                         bool, bool keep) {
    constexpr uint32_t kMostLayers = 8192;  // of any hardware
    // Checked before the vector is allocated, so that a wild count can't ask for a huge array.
    // 8192 passes, 8193 gives an empty result.
    if (layerCount > kMostLayers) {
        return {};
    }
    // The layers that follow start as copies of the first one.
    const std::vector<const KelPixelImage*> images(std::max(layerCount, 1u), image);
    // The count comes from the vector and not from layerCount, because 0 was raised to 1 above. A
    // layerCount of 4 passes four pointers to the same image.
    return _Create(images.data(), static_cast<uint32_t>(images.size()), IRurTextureType::e2D, keep);
}

IRurTexturePtr RurTextureFactoryImpl::CreateTextureLayer(const KelPixelImage** images, uint32_t count, bool,
                                                         bool keep) {
    return _Create(images, count, IRurTextureType::e2D, keep);
}

IRurTexturePtr RurTextureFactoryImpl::CreateTextureLayerFromFiles(const char* const* paths, uint32_t count,
                                                                  bool, bool keep) {
    // Owns the images until _Create has returned, while the second vector holds the bare pointers
    // that _Create takes. Growth of this vector moves the references but not the images, so the
    // pointers stay good.
    std::vector<KelReference<KelPixelImage>> held;
    std::vector<const KelPixelImage*> images;
    for (uint32_t i = 0; i < count; ++i) {
        held.push_back(KelReference<KelPixelImage>::Adopt(KelPixelImage::CreateFromFile(paths[i])));
        // Each path adds one entry, whatever came of its reading, so entry i belongs to paths[i]
        // and the array has count entries.
        images.push_back(held.back().Get());
    }
    return _Create(images.data(), count, IRurTextureType::e2D, keep);
}

IRurTexturePtr RurTextureFactoryImpl::CreateTexture3D(const KelPixelImage** images, uint32_t count, bool,
                                                      bool keep) {
    return _Create(images, count, IRurTextureType::e3D, keep);
}

IRurTexturePtr RurTextureFactoryImpl::CreateTexture(const KelTexturePixelImage* image, bool, bool keep) {
    // The conversion to the base needs a variable of its own: the address of a derived pointer
    // doesn't convert to a pointer to base pointers.
    const KelPixelImage* pixels = image;
    return _Create(&pixels, 1, IRurTextureType::e2D, keep);
}

IRurTexturePtr RurTextureFactoryImpl::CreateTexture(const KelPixelImage* image, bool, bool keep) {
    return _Create(&image, 1, IRurTextureType::e2D, keep);
}

// The qualified call below skips virtual dispatch, so an override of CreateTextureLayerFromFiles
// isn't used here. A null path becomes a count of 0, and the path is then never read.
IRurTexturePtr RurTextureFactoryImpl::CreateTextureFromFile(const char* path, bool, bool keep,
                                                            ONK::EUsageFormat) {
    // The base's own, which decodes pictures.
    return RurTextureFactoryImpl::CreateTextureLayerFromFiles(&path, path ? 1 : 0, false, keep);
}

IRurTexturePtr RurTextureFactoryImpl::CreateTextureFromBuffer(const void* memory, uint32_t size, bool,
                                                              bool keep, ONK::EUsageFormat) {
    if (!memory) {
        return {};
    }
    // Adopts the image that ReadPicture returns, so it is released when this function ends, after
    // _Create has used it.
    const auto image = KelReference<KelPixelImage>::Adopt(ReadPicture(memory, size));
    const KelPixelImage* pixels = image.Get();
    return _Create(&pixels, 1, IRurTextureType::e2D, keep);
}

// Everything else needs the GPU.

IRurTexturePtr RurTextureFactoryImpl::CreateTextureGPUOnly(IRurTextureFormat::Type, uint32_t, uint32_t,
                                                           uint32_t) {
    return {};
}

IRurTexturePtr RurTextureFactoryImpl::CreateTextureLayerGPUOnly(IRurTextureFormat::Type, uint32_t, uint32_t,
                                                                uint32_t, uint32_t) {
    return {};
}

IRurTexturePtr RurTextureFactoryImpl::CreateTexture3DGPUOnly(IRurTextureFormat::Type, uint32_t, uint32_t,
                                                             uint32_t, uint32_t) {
    return {};
}

IRurTexturePtr RurTextureFactoryImpl::CreateTextureCubeGPUOnly(IRurTextureFormat::Type, uint32_t, uint32_t) {
    return {};
}

IRurTexturePtr RurTextureFactoryImpl::CreateSparseTexture(const IRurSparseDescription&) {
    return {};
}

IRurTexturePtr RurTextureFactoryImpl::CreateD3DTextureInterop(IRurTextureFormat::Type, uint32_t, uint32_t,
                                                              uint32_t, uint32_t) {
    return {};
}

IRurTexturePtr RurTextureFactoryImpl::CreateTextureFromExternalGLCtx(IRurTextureFormat::Type, uint32_t,
                                                                     uint32_t, uint64_t, uint64_t, uint32_t,
                                                                     const uint8_t*) {
    return {};
}

IRurTexturePtr RurTextureFactoryImpl::CreateTextureFromExternalVKCtx(IRurTextureFormat::Type, uint32_t,
                                                                     uint32_t, const IRurExternalMemory&,
                                                                     uint64_t, uint64_t, uint64_t, uint64_t) {
    return {};
}

IRurTexturePtr RurTextureFactoryImpl::CreateTextureFromExternalVKCtx(IRurTextureFormat::Type, uint32_t,
                                                                     uint32_t, const IRurExternalMemory&,
                                                                     uint64_t) {
    return {};
}

// The base keeps no cache, so there is never anything to remove.
bool RurTextureFactoryImpl::RemoveFromCache(const char*) {
    return false;
}

// Only swaps the pointer. The former factory isn't deleted, and the new one must live until it is
// replaced or taken away with null.
void RurTextureFactory::SetImplementation(RurTextureFactoryImpl* implementation) {
    s_Implementation = implementation;
}

RurTextureFactoryImpl* RurTextureFactory::GetImplementation() {
    return s_Implementation;
}

// The empty result is spelled out as a type because a bare pair of braces can't be an operand of
// the conditional operator.
IRurTexturePtr RurTextureFactory::CreateTexture(const KelPixelImage* image, bool mipmaps, bool keep) {
    return s_Implementation ? s_Implementation->CreateTexture(image, mipmaps, keep) : IRurTexturePtr();
}

IRurTexturePtr RurTextureFactory::CreateTextureGPUOnly(IRurTextureFormat::Type format, uint32_t width,
                                                       uint32_t height, uint32_t mips) {
    return s_Implementation ? s_Implementation->CreateTextureGPUOnly(format, width, height, mips)
                            : IRurTexturePtr();
}

IRurTexturePtr RurTextureFactory::CreateTextureFromFile(const char* path, bool mipmaps, bool keep,
                                                        ONK::EUsageFormat usage) {
    return s_Implementation ? s_Implementation->CreateTextureFromFile(path, mipmaps, keep, usage)
                            : IRurTexturePtr();
}

IRurTexturePtr RurTextureFactory::CreateTextureLayerFromFiles(const char* const* paths, uint32_t count,
                                                              bool mipmaps, bool keep) {
    return s_Implementation ? s_Implementation->CreateTextureLayerFromFiles(paths, count, mipmaps, keep)
                            : IRurTexturePtr();
}

// False means either that no factory is installed or that the factory removed nothing; the caller
// can't tell which.
bool RurTextureFactory::RemoveFromCache(const char* path) {
    return s_Implementation && s_Implementation->RemoveFromCache(path);
}
