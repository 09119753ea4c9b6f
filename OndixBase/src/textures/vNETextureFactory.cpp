/*
 * Creates the host's textures from pixels, from files, empty on the GPU, or over the memory of
 * another graphics interface. For most pixel sources and files the base class decodes first and
 * hands the texels to CreateTextureFromCPUData; then the renderer's texture is made from them, and
 * the CPU copy goes unless the caller keeps it. Single files also pass through a cache that is
 * looked up by path and purged now and then. The other methods fill in a description, let the
 * renderer create a resource from it and wrap that. Failure shows as an empty pointer or as a
 * texture without a GPU side.
 */
#include "textures/vNETextureFactory.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelTexturePixelImage.h>
#include <OndixBase/vImageConverter.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstring>
#include <new>
#include <utility>

#include "textures/vNETexture.h"
#include "textures/vNETextureFileCache.h"
#include "textures/vNETextureTables.h"

using TexturePtr = ONK::vSmartPtr<vNETexture>;
using ResourcePtr = ONK::vSmartPtr<vTextureResource>;

namespace {

constexpr float kSecondsBetweenPurges = 600.0f;

// What the base class made through CreateTextureFromCPUData.
TexturePtr ToEngineTexture(const IRurTexturePtr& texture) {
    // The cast is unchecked, so only textures that came out of this factory's own override may get
    // here. Null passes through as an empty pointer.
    return static_cast<vNETexture*>(texture.Get());
}

// The base class decoded the pixels; they stay in memory only when they are to be kept.
IRurTexturePtr AddResource(const IRurTexturePtr& created, bool mipmaps, bool keep) {
    if (const TexturePtr texture = ToEngineTexture(created)) {
        if (texture->GetCPUData()) {
            texture->CreateResource({texture->GetHeader(), texture->GetCPUData()}, mipmaps);
        }
        // This has to come after CreateResource, which reads the CPU data; dropped earlier, there
        // would be nothing to make the renderer's texture from.
        if (!keep) {
            texture->SetCPUData(nullptr);
        }
    }
    return created;
}

// For layered 2D textures the depth argument carries the layer count; plain textures and cubes
// pass 1.
vTexture::ResourceDesc MakeDesc(vTexture::Type type, IRurTextureFormat::Type format, uint32_t width,
                                uint32_t height, uint32_t depth, uint32_t mipCount) {
    const vTextureFormat::Type stored =
        vNETextureTables::AdjustFormat(IRurTextureUtils::ConvertFormatTo_vTexture(format)).m_Format;
    // Passes write these textures, and they write red first: the components stay in their order.
    return {type, stored, vTexture::UsageDefault, width, height, depth, mipCount, false};
}

vTexture::ResourceDesc MakeExternalDesc(IRurTextureFormat::Type format, uint32_t width, uint32_t height) {
    // The whole result of AdjustFormat goes on from here, whereas MakeDesc above takes only its
    // m_Format.
    return vNETextureTables::MakeDesc(
        width, height, vNETextureTables::AdjustFormat(IRurTextureUtils::ConvertFormatTo_vTexture(format)));
}

// An empty resource is no error here: the caller still gets a texture object, just without a GPU
// side. Only a failed allocation is logged, under the method name that the caller passes in as
// __func__.
IRurTexturePtr Wrap(const ResourcePtr& resource, const char* function, const char* kind = "GPU texture",
                    bool sparse = false) {
    auto* const texture = new (std::nothrow) vNETexture(resource, sparse);
    if (texture == nullptr) {
        ONK::LogDefault(4, "Fail to create the %s in vNETextureFactory::%s", kind, function);
    }
    return texture;
}

ResourcePtr CreatePrepared(const vTexture::ResourceDesc& desc) {
    const ResourcePtr resource = vTextureResource::CreateInstance(desc);
    if (resource) {
        resource->Prepare();
    }
    return resource;
}

// A texture of the same texels, which keeps the cached one alive, so that the file isn't loaded again.
ResourcePtr CloneCached(const ResourcePtr& cached) {
    // Needs a cached texture, as there is no check for an empty one. Both calls are in branches
    // that run only when the cache lookup has found one.
    const ResourcePtr clone = cached->Clone();
    clone->SetCopiedFrom(cached);
    return clone;
}

// Empty when the hardware takes the picture as it is, and when it can't be resized.
ResourcePtr CreatePowerOfTwo(const KelPixelImage& image, bool mipmaps) {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    // Without a capabilities manager nothing is resized, just as on hardware that takes other
    // sizes.
    if (capabilities == nullptr ||
        capabilities->IsFeatureSupported(vCapabilitiesManager::eNonPowerOfTwoTextures)) {
        return {};
    }
    KelReference<KelPixelImage> zoomed;
    // Only S_OK counts as success, so S_FALSE ends here too; the FAILED test further down would
    // let it through.
    if (vImageConverter::CreatePOTImage(zoomed, image, vNETextureTables::kPOTTolerance) != S_OK) {
        return {};
    }
    const ONK::vRefPtr<vTextureWrapper> wrapper = vTextureWrapper::Create();
    if (FAILED(vImageConverter::CreateTextureDesc(wrapper, zoomed.Get(), mipmaps))) {
        return {};
    }
    return vTextureResource::CreateInstance(wrapper->GetDesc(), wrapper->GetTransferDesc());
}

// False, with a line in the log, when the hardware can't do it.
bool CheckFeature(uint32_t feature, const char* name) {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    // A missing manager counts as no support here, while in CreatePowerOfTwo it means that the
    // picture is left as it is.
    if (capabilities == nullptr) {
        return false;
    }
    if (!capabilities->IsFeatureSupported(feature)) {
        ONK::LogDefault(4, "The %s extension is not supported. It's not possible to create the texture",
                        name);
        return false;
    }
    return true;
}

// The order of the three values is fixed: the memory, its size, then the offset. The callers fill
// in the semaphore fields themselves.
vTexture::ExternalVKSource MakeVKSource(const IRurExternalMemory& memory) {
    vTexture::ExternalVKSource source;
    source.m_Memory = memory.m_Values[0];
    source.m_HandleType = memory.m_Kind;
    source.m_Size = memory.m_Values[1];
    source.m_Offset = memory.m_Values[2];
    return source;
}

}  // namespace

// --- From pixels

IRurTexturePtr vNETextureFactory::CreateTextureFromCPUData(RurTexture::CPUDataWithHeader&& data) {
    // ToEngineTexture relies on this being a vNETexture. It has no renderer's texture yet, so
    // whoever called the base class has to add one, as AddResource does.
    return new (std::nothrow) vNETexture(std::move(data), false);
}

IRurTexturePtr vNETextureFactory::CreateTextureLayer(const KelPixelImage* image, uint32_t layerCount,
                                                     bool mipmaps, bool keep) {
    // The base class is told to keep the pixels whatever the caller wants, because the renderer's
    // texture is made from them; AddResource applies the caller's choice afterwards. The next four
    // methods work the same way.
    return AddResource(RurTextureFactoryImpl::CreateTextureLayer(image, layerCount, mipmaps, true), mipmaps,
                       keep);
}

IRurTexturePtr vNETextureFactory::CreateTextureLayer(const KelPixelImage** images, uint32_t count,
                                                     bool mipmaps, bool keep) {
    return AddResource(RurTextureFactoryImpl::CreateTextureLayer(images, count, mipmaps, true), mipmaps,
                       keep);
}

IRurTexturePtr vNETextureFactory::CreateTexture3D(const KelPixelImage** images, uint32_t count, bool mipmaps,
                                                  bool keep) {
    return AddResource(RurTextureFactoryImpl::CreateTexture3D(images, count, mipmaps, true), mipmaps, keep);
}

IRurTexturePtr vNETextureFactory::CreateTexture(const KelTexturePixelImage* image, bool mipmaps, bool keep) {
    return AddResource(RurTextureFactoryImpl::CreateTexture(image, mipmaps, true), mipmaps, keep);
}

IRurTexturePtr vNETextureFactory::CreateTextureFromBuffer(const void* memory, uint32_t size, bool mipmaps,
                                                          bool keep, ONK::EUsageFormat usage) {
    return AddResource(RurTextureFactoryImpl::CreateTextureFromBuffer(memory, size, mipmaps, true, usage),
                       mipmaps, keep);
}

IRurTexturePtr vNETextureFactory::CreateTexture(const KelPixelImage* image, bool mipmaps, bool keep) {
    // CreatePowerOfTwo takes the image by reference, so null has to be turned away first.
    if (image == nullptr) {
        return {};
    }
    // Without keep the base class isn't asked at all: the texture starts out empty and gets its
    // pixels from _LoadImage below, so there is no CPU copy to drop afterwards.
    const TexturePtr texture =
        keep ? ToEngineTexture(RurTextureFactoryImpl::CreateTexture(image, mipmaps, true))
             : TexturePtr(new (std::nothrow) vNETexture(ResourcePtr()));
    if (!texture) {
        return {};
    }
    // A resized picture takes precedence. A kept CPU copy was made from the image before resizing,
    // so the two sides can then differ in size. When no branch applies, the texture is returned
    // without a GPU side.
    if (const ResourcePtr resized = CreatePowerOfTwo(*image, mipmaps)) {
        texture->SetResource(resized);
    } else if (texture->GetCPUData()) {
        texture->CreateResource({texture->GetHeader(), texture->GetCPUData()}, mipmaps);
    } else if (const auto loaded = _LoadImage(image)) {
        texture->CreateResource(*loaded, mipmaps);
    }
    return texture;
}

IRurTexturePtr vNETextureFactory::CreateTextureLayerFromFiles(const char* const* paths, uint32_t count,
                                                              bool mipmaps, bool keep) {
    const ONK::vRefPtr<vTextureWrapper> wrapper = vTextureWrapper::Create();
    // The files go straight into a renderer's description, past both the base class and the file
    // cache. No CPU copy is set here; keep only clears the gpuOnly flag.
    if (FAILED(vImageConverter::CreateTextureDescFromFiles(wrapper, paths, count, mipmaps))) {
        return {};
    }
    const ResourcePtr resource =
        vTextureResource::CreateInstance(wrapper->GetDesc(), wrapper->GetTransferDesc());
    // Unlike _LoadFile, this gives an empty pointer when the renderer can't create the texture.
    return resource ? new (std::nothrow) vNETexture(resource, false, !keep) : nullptr;
}

// --- From files

IRurTexturePtr vNETextureFactory::CreateTextureFromFile(const char* path, bool mipmaps, bool keep,
                                                        ONK::EUsageFormat usage) {
    if (path == nullptr) {
        return {};
    }
    // Purging before the lookup means that the entry found below has already survived it.
    _PurgeCacheSometimes();

    auto& cache = vNETextureFileCache::GetInstance();
    const vNETextureFileCache::Entry entry = cache.Find(path);
    // The entry's references are weak, so it can outlast what it points to. Locking both tells
    // three cases apart: no texture cached, only the CPU copy missing, and everything at hand.
    ResourcePtr cached = entry.m_Resource.Lock();
    std::shared_ptr<RurTextureCPUData> pixels = entry.m_CPUData.lock();
    TexturePtr texture;
    if (!cached) {
        texture = _LoadFile(path, mipmaps, keep, usage);
        if (!texture) {
            return {};
        }
        // The caller's texture uses own, while the cache refers to the clone. As that reference is
        // weak, SetCopiedFrom is what keeps the clone alive for later calls once this method
        // returns.
        if (const ResourcePtr& own = texture->GetResource()) {
            own->SetShared(true);
            cached = own->Clone();  // which no update changes
            own->SetCopiedFrom(cached);
        }
    } else if (keep && !pixels) {
        // The texels are in the graphics memory already, only the copy is missing.
        texture = ToEngineTexture(RurTextureFactoryImpl::CreateTextureFromFile(path, mipmaps, true, usage));
        // When the base class can't decode the file, as with DDS, texture stays empty. The last
        // branch then clones the cached texture, and the CPU copy stays empty although keep was
        // set.
        if (texture) {
            texture->SetResource(CloneCached(cached));
        }
    }
    if (texture) {
        // After a first load without keep, AddResource has dropped the pixels, so the entry gets a
        // resource but no CPU data. A call with keep, while that resource lives, decodes the file
        // again and stores the entry with both.
        pixels = texture->GetCPUData();
        if (pixels) {
            // Later calls with keep get this same object, not a copy of it, and the flag marks it
            // as shared.
            pixels->m_SharedWithFileCache = true;
        }
        cache.Store(path, {cached, pixels, texture->GetHeader()});
    } else {
        texture = new (std::nothrow) vNETexture(CloneCached(cached), false, !keep);
        if (!texture) {
            return {};
        }
        // Nothing was decoded in this branch, so the header comes from the entry.
        texture->SetHeader(entry.m_Header);
        if (keep) {
            texture->SetCPUData(pixels);
        }
    }
    texture->SetFileName(path);
    return texture;
}

TexturePtr vNETextureFactory::_LoadFile(const char* path, bool mipmaps, bool keep, ONK::EUsageFormat usage) {
    // The renderer's own loader is tried only when the base class gives nothing. If both fail, the
    // result is empty and CreateTextureFromFile stores no entry.
    if (const IRurTexturePtr decoded =
            RurTextureFactoryImpl::CreateTextureFromFile(path, mipmaps, true, usage)) {
        return ToEngineTexture(AddResource(decoded, mipmaps, keep));
    }
    // DDS files have no host picture.
    const ONK::vRefPtr<vTextureWrapper> wrapper = vTextureWrapper::Create();
    if (vImageConverter::CreateTextureDescFromFile(wrapper, path, mipmaps) != S_OK) {
        return {};
    }
    const ResourcePtr resource =
        vTextureResource::CreateInstance(wrapper->GetDesc(), wrapper->GetTransferDesc());
    // The resource can be empty here; CreateTextureFromFile checks for that before it shares and
    // clones it.
    return new (std::nothrow) vNETexture(resource, false, !keep);
}

void vNETextureFactory::_PurgeCacheSometimes() {
    // A steady clock doesn't go back, so once m_LastPurge holds one of its readings, the unsigned
    // difference below can't wrap.
    const auto now = static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::nanoseconds>(
                                               std::chrono::steady_clock::now().time_since_epoch())
                                               .count());
    // The difference is in nanoseconds: 601,000,000,000 becomes 601 seconds and purges, while
    // exactly 600 doesn't. Rounding to float costs well under a millisecond at this size. No timer
    // is involved: the check runs only when a file is asked for, and a direct call of PurgeCache
    // doesn't move m_LastPurge.
    if (static_cast<float>(now - m_LastPurge) / 1e9f > kSecondsBetweenPurges) {
        PurgeCache();
        m_LastPurge = now;
    }
}

bool vNETextureFactory::RemoveFromCache(const char* path) {
    // A null path gives false without touching the cache.
    return path != nullptr && vNETextureFileCache::GetInstance().Remove(path);
}

void vNETextureFactory::PurgeCache() {
    vNETextureFileCache::GetInstance().Purge();
}

uint32_t vNETextureFactory::GetCacheSize() {
    return vNETextureFileCache::GetInstance().GetSize();
}

// --- Without pixels

IRurTexturePtr vNETextureFactory::CreateTextureGPUOnly(IRurTextureFormat::Type format, uint32_t width,
                                                       uint32_t height, uint32_t mips) {
    return Wrap(CreatePrepared(MakeDesc(vTexture::Type2D, format, width, height, 1,
                                        vNETextureTables::GetMipCount(mips, std::max(width, height)))),
                __func__);
}

IRurTexturePtr vNETextureFactory::CreateTextureLayerGPUOnly(IRurTextureFormat::Type format, uint32_t width,
                                                            uint32_t height, uint32_t layers, uint32_t mips) {
    // Layers take the depth's place in the description but don't count for the mip chain: 64 x 64
    // with 256 layers goes by 64, whereas a 3D texture of 64 x 64 x 256 goes by 256.
    return Wrap(CreatePrepared(MakeDesc(vTexture::Type2D, format, width, height, layers,
                                        vNETextureTables::GetMipCount(mips, std::max(width, height)))),
                __func__);
}

IRurTexturePtr vNETextureFactory::CreateTexture3DGPUOnly(IRurTextureFormat::Type format, uint32_t width,
                                                         uint32_t height, uint32_t depth, uint32_t mips) {
    return Wrap(
        CreatePrepared(MakeDesc(vTexture::Type3D, format, width, height, depth,
                                vNETextureTables::GetMipCount(mips, std::max({width, height, depth})))),
        __func__);
}

IRurTexturePtr vNETextureFactory::CreateTextureCubeGPUOnly(IRurTextureFormat::Type format, uint32_t size,
                                                           uint32_t mips) {
    return Wrap(CreatePrepared(MakeDesc(vTexture::TypeCube, format, size, size, 1,
                                        vNETextureTables::GetMipCount(mips, size))),
                __func__, "GPU texture cube");
}

IRurTexturePtr vNETextureFactory::CreateSparseTexture(const IRurSparseDescription& description) {
    vTexture::ResourceDesc desc =
        MakeExternalDesc(description.m_Format, description.m_Width, description.m_Height);
    // The longest side limits the chain. For 1024 x 512 x 1, bit_width(1024) is 11, the levels
    // from 1024 down to 1, so a request for 20 becomes 11 and one for 5 stays 5.
    const uint32_t largestSide = std::max({description.m_Width, description.m_Height, description.m_Depth});
    // Here 0 doesn't ask for the full chain: it is refused below.
    desc.m_MipCount = std::min(description.m_MipMapCount, static_cast<uint32_t>(std::bit_width(largestSide)));
    desc.m_Depth = description.m_Depth;
    const auto& parameters = description.m_SparseParameters;
    desc.m_Sparse = {parameters[0], parameters[1], parameters[2], 1};

    const ONK::vRefPtr<vTextureWrapper> wrapper = vTextureWrapper::Create();
    if (FAILED(vImageConverter::CreateSparseTextureDesc(wrapper, desc))) {
        ONK::LogDefault(4,
                        "%s : Something got wrong during sparse texture desc creation, IRurTexture creation "
                        "aborted",
                        "vNETextureFactory::CreateSparseTexture");
        return {};
    }
    // The resource is made from the description in the wrapper, which CreateSparseTextureDesc has
    // filled, and not from desc directly.
    return Wrap(CreatePrepared(wrapper->GetDesc()), __func__, "GPU texture", true);
}

// --- Over the memory of other graphics interfaces

IRurTexturePtr vNETextureFactory::CreateD3DTextureInterop(IRurTextureFormat::Type format, uint32_t width,
                                                          uint32_t height, uint32_t /*ignored*/,
                                                          uint32_t handle) {
    // An interop texture has its own kind of description. The format goes in without AdjustFormat,
    // and Prepare isn't called here, unlike in the methods that use CreatePrepared.
    vInteropTexture::Desc desc;
    desc.m_Width = width;
    desc.m_Height = height;
    desc.m_Format = IRurTextureUtils::ConvertFormatTo_vTexture(format);
    desc.m_SharedHandle = handle;
    return Wrap(vTextureResource::CreateInstance(desc), __func__, "interop GPU texture");
}

IRurTexturePtr vNETextureFactory::CreateTextureFromExternalGLCtx(IRurTextureFormat::Type format,
                                                                 uint32_t width, uint32_t height,
                                                                 uint64_t first, uint64_t second,
                                                                 uint32_t third,
                                                                 const uint8_t identifier[16]) {
    if (!CheckFeature(vCapabilitiesManager::eCopyFromExternalGLContext, "CopyFromExternalGLCtx")) {
        return {};
    }
    vTexture::ResourceDesc desc = MakeExternalDesc(format, width, height);
    desc.m_ExternalGL = {.m_Context = first, .m_Texture = second, .m_Target = third};
    // The identifier is optional; without it m_Values keep the defaults from the assignment above.
    // Otherwise bytes 0 to 7 go to m_Values[1] and bytes 8 to 15 to m_Values[0].
    if (identifier != nullptr) {
        // The halves change places.
        std::memcpy(&desc.m_ExternalGL.m_Values[1], identifier, 8);
        std::memcpy(&desc.m_ExternalGL.m_Values[0], identifier + 8, 8);
    }
    return Wrap(CreatePrepared(desc), __func__);
}

IRurTexturePtr vNETextureFactory::CreateTextureFromExternalVKCtx(IRurTextureFormat::Type format,
                                                                 uint32_t width, uint32_t height,
                                                                 const IRurExternalMemory& memory,
                                                                 uint64_t first, uint64_t second,
                                                                 uint64_t third, uint64_t fourth) {
    if (!CheckFeature(vCapabilitiesManager::eExternalMemoryObjects, "eExternalMemoryObject")) {
        return {};
    }
    vTexture::ResourceDesc desc = MakeExternalDesc(format, width, height);
    desc.m_ExternalVK = MakeVKSource(memory);
    desc.m_ExternalVK.m_WaitSemaphore = first;
    desc.m_ExternalVK.m_SignalSemaphore = second;
    desc.m_ExternalVK.m_Form = 1;
    const ResourcePtr resource = CreatePrepared(desc);
    const IRurTexturePtr texture = Wrap(resource, __func__);
    // The last two values aren't part of the description. They go out in a separate update, which
    // needs the handle of the resource and so has to follow its creation; without a resource it is
    // skipped.
    if (resource) {
        vGraphicsCore::UpdateTexture(nullptr, resource->GetHandle(), third, fourth);
    }
    return texture;
}

IRurTexturePtr vNETextureFactory::CreateTextureFromExternalVKCtx(IRurTextureFormat::Type format,
                                                                 uint32_t width, uint32_t height,
                                                                 const IRurExternalMemory& memory,
                                                                 uint64_t size) {
    if (!CheckFeature(vCapabilitiesManager::eExternalMemoryObjects, "eExternalMemoryObject")) {
        return {};
    }
    vTexture::ResourceDesc desc = MakeExternalDesc(format, width, height);
    desc.m_ExternalVK = MakeVKSource(memory);
    // In this overload the size travels in m_WaitSemaphore, and m_SignalSemaphore gets all bits
    // set. Unlike above, m_Form isn't assigned and no update follows.
    desc.m_ExternalVK.m_WaitSemaphore = size;
    desc.m_ExternalVK.m_SignalSemaphore = ~uint64_t{0};
    return Wrap(CreatePrepared(desc), __func__);
}
