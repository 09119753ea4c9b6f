/*
 * Declares a replaceable texture factory and the static front through which the host reaches it.
 * The front forwards to whichever RurTextureFactoryImpl was last installed, and the virtual calls
 * of that object do the work. In the base, pictures are decoded and passed to
 * CreateTextureFromCPUData, while the calls for device textures return empty pointers. A derived
 * factory can override single calls, or only that last step to change what is built from decoded
 * data. The base ignores the mipmaps and usage arguments, so they have an effect only where an
 * override reads them.
 */
#pragma once
#include <Arbor/RurTexture.h>

// A declaration is enough for the pointer parameters here. Code that converts such a pointer to
// KelPixelImage needs the full class.
class KelTexturePixelImage;

// A sparse texture to be made.
struct IRurSparseDescription {
    // The defaults describe no usable texture, so a caller has to fill in the format and the
    // extents. The base factory doesn't read any of this.
    IRurTextureFormat::Type m_Format = IRurTextureFormat::eNone;
    uint32_t m_SparseParameters[3] = {};
    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
    uint32_t m_Depth = 0;
    uint32_t m_MipMapCount = 0;
};

// What a sparse manager is asked about.
struct IRurSparseQuery {
    IRurTextureFormat::Type m_Format = IRurTextureFormat::eNone;
    uint32_t m_Depth = 0;
};

// Memory of another graphics interface.
struct IRurExternalMemory {
    // The base doesn't interpret these values; their meaning is a matter between the caller and an
    // overriding factory.
    uint64_t m_Values[3] = {};
    uint32_t m_Kind = 0;
};

// Makes textures. The engine derives from it; the base decodes pictures and leaves the GPU alone. Results are
// empty on failure. A mip count of 0 asks for the full chain.
class RurTextureFactoryImpl {
public:
    // Virtual so that a derived factory can be deleted through this type. Take it out of
    // RurTextureFactory first, as that would keep a dangling pointer.
    virtual ~RurTextureFactoryImpl() = default;

    // One layer of `layerCount` that will follow by updates.
    virtual IRurTexturePtr CreateTextureLayer(const KelPixelImage* image, uint32_t layerCount, bool mipmaps,
                                              bool keep);
    // Differs from the overload above by the pointer level: here count is the length of the array
    // and each layer has its own image. The array is read only up to count.
    virtual IRurTexturePtr CreateTextureLayer(const KelPixelImage** images, uint32_t count, bool mipmaps,
                                              bool keep);
    // The order of the paths is the order of the layers. The images read from them are released
    // before the call returns.
    virtual IRurTexturePtr CreateTextureLayerFromFiles(const char* const* paths, uint32_t count, bool mipmaps,
                                                       bool keep);
    virtual IRurTexturePtr CreateTextureGPUOnly(IRurTextureFormat::Type format, uint32_t width,
                                                uint32_t height, uint32_t mips);
    virtual IRurTexturePtr CreateTextureLayerGPUOnly(IRurTextureFormat::Type format, uint32_t width,
                                                     uint32_t height, uint32_t layers, uint32_t mips);
    // The images become the slices of one volume, in the order of the array.
    virtual IRurTexturePtr CreateTexture3D(const KelPixelImage** images, uint32_t count, bool mipmaps,
                                           bool keep);
    virtual IRurTexturePtr CreateTexture3DGPUOnly(IRurTextureFormat::Type format, uint32_t width,
                                                  uint32_t height, uint32_t depth, uint32_t mips);
    virtual IRurTexturePtr CreateTextureCubeGPUOnly(IRurTextureFormat::Type format, uint32_t size,
                                                    uint32_t mips);
    // An override of one CreateTexture overload hides the other one in the derived class, unless a
    // using-declaration brings it back.
    virtual IRurTexturePtr CreateTexture(const KelTexturePixelImage* image, bool mipmaps, bool keep);
    virtual IRurTexturePtr CreateTexture(const KelPixelImage* image, bool mipmaps, bool keep);
    virtual IRurTexturePtr CreateSparseTexture(const IRurSparseDescription& description);
    // The base treats this as a layer texture with one path. It doesn't go through an override of
    // CreateTextureLayerFromFiles, so a factory that changes file loading must override both.
    virtual IRurTexturePtr CreateTextureFromFile(const char* path, bool mipmaps, bool keep,
                                                 ONK::EUsageFormat usage);
    // The bytes of a picture file.
    virtual IRurTexturePtr CreateTextureFromBuffer(const void* memory, uint32_t size, bool mipmaps, bool keep,
                                                   ONK::EUsageFormat usage);
    virtual IRurTexturePtr CreateD3DTextureInterop(IRurTextureFormat::Type format, uint32_t width,
                                                   uint32_t height, uint32_t ignored, uint32_t handle);
    // The array bound of the identifier isn't enforced, since the parameter is a plain pointer;
    // the caller must supply 16 bytes.
    virtual IRurTexturePtr CreateTextureFromExternalGLCtx(IRurTextureFormat::Type format, uint32_t width,
                                                          uint32_t height, uint64_t first, uint64_t second,
                                                          uint32_t third, const uint8_t identifier[16]);
    virtual IRurTexturePtr CreateTextureFromExternalVKCtx(IRurTextureFormat::Type format, uint32_t width,
                                                          uint32_t height, const IRurExternalMemory& memory,
                                                          uint64_t first, uint64_t second, uint64_t third,
                                                          uint64_t fourth);
    // Told apart from the overload above only by the number of trailing values: one here, four
    // there.
    virtual IRurTexturePtr CreateTextureFromExternalVKCtx(IRurTextureFormat::Type format, uint32_t width,
                                                          uint32_t height, const IRurExternalMemory& memory,
                                                          uint64_t size);
    // This and the next two calls belong together: a factory that caches should override all
    // three, as the base answers for an empty cache.
    virtual bool RemoveFromCache(const char* path);
    virtual void PurgeCache() {}
    virtual uint32_t GetCacheSize() { return 0; }
    // The one place where the base makes a texture object.
    virtual IRurTexturePtr CreateTextureFromCPUData(RurTexture::CPUDataWithHeader&& data);

protected:
    // Lets a derived factory decode one image as a 2D texture without making a texture object. The
    // optional is empty when loading fails.
    static std::optional<RurTexture::CPUDataWithHeader> _LoadImage(const KelPixelImage* image);

    uint64_t m_LastPurge = 0;

private:
    // Not virtual and not open to derived classes; they influence it through
    // CreateTextureFromCPUData. With keep false the pixels are gone before that call.
    IRurTexturePtr _Create(const KelPixelImage* const* images, uint32_t count, IRurTextureType::Type type,
                           bool keep);
};

// How the host makes textures: every call goes to the installed factory; without one the result is empty.
class RurTextureFactory {
public:
    // Not owned; null takes it away.
    static void SetImplementation(RurTextureFactoryImpl* implementation);
    // Null as long as nothing is installed, so check it before use. The static calls below do that
    // themselves.
    static RurTextureFactoryImpl* GetImplementation();

    static IRurTexturePtr CreateTexture(const KelPixelImage* image, bool mipmaps, bool keep);
    static IRurTexturePtr CreateTextureGPUOnly(IRurTextureFormat::Type format, uint32_t width,
                                               uint32_t height, uint32_t mips);
    // The default usage exists only here. A call made directly on the factory object has to name
    // one.
    static IRurTexturePtr CreateTextureFromFile(const char* path, bool mipmaps, bool keep,
                                                ONK::EUsageFormat usage = ONK::EUsageFormat::eDefault);
    static IRurTexturePtr CreateTextureLayerFromFiles(const char* const* paths, uint32_t count, bool mipmaps,
                                                      bool keep);
    // False also when no factory is installed.
    static bool RemoveFromCache(const char* path);
};
