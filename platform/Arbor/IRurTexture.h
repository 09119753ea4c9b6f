#pragma once
#include <Anvil/vTextureFormat.h>
#include <OndixKernel/vPointers.h>
#include <OndixKernel/vSystem.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

class IRurTexture;
class KelPixelImage;

// The host's reference on a texture. Every object behind one that the engine made is an engine texture.
using IRurTexturePtr = ONK::vSmartPtr<IRurTexture>;

struct IRurTextureType {
    enum Type : int32_t { eNone = -1, e2D = 0, e3D = 1, eCube = 2 };
};

struct IRurTextureFormat {
    enum Type : int32_t {
        eNone = -1,
        eR8 = 1,
        eRG8 = 2,
        eRGB8 = 3,
        eRGBA8 = 4,
        eBGR8 = 6,
        eBGRA8 = 7,
        eRGBA8_SRGB = 8,
        eDXT1 = 9,
        eDXT3 = 10,
        eDXT5 = 11,
        eR16F = 12,
        eRGBA16F = 13,
        eR32F = 18,
        eRGB32F = 19,
        eRGBA32F = 20,
        eBC4 = 25,
        eBC5 = 26,
        eBC6HS = 27,
        eBC6H = 28,
        eBC7 = 29,
        eNotComputed = 35  // asked of the GPU texture when somebody wants to know
    };
};

struct IRurTextureHeader {
    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
    uint32_t m_Depth = 1;  // layer count of a two-dimensional texture
    IRurTextureType::Type m_Type = IRurTextureType::eNone;
    uint32_t m_MipMapCount = 1;
    IRurTextureFormat::Type m_Format = IRurTextureFormat::eNotComputed;

    bool operator==(const IRurTextureHeader&) const = default;
};

// New contents for a texture. Bytes lie level by level, in a level layer by layer, with packed rows.
struct IRurTextureUpdateData {
    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
    uint32_t m_Depth = 1;  // 2 or more makes a volume
    uint32_t m_LayerCount = 1;
    uint32_t m_MipMapCount = 1;
    IRurTextureFormat::Type m_Format = IRurTextureFormat::eNone;

    std::shared_ptr<void> m_data;  // kept until the update is applied
    uint64_t m_DataSize = 0;
    uint32_t m_FirstMipMap = 0;
    uint32_t m_MipMapsToUpload = 1;
    uint32_t m_FirstLayer = 0;
    uint32_t m_LayersToUpload = 1;

    bool m_DescriptionGiven = false;  // else the texture keeps its size and format
    bool m_GenerateMipMaps = false;
};

// Bytes read back from a texture.
struct IRurTextureData {
    std::shared_ptr<void> m_data;
    uint64_t m_DataSize = 0;
    uint32_t m_RowPitch = 0;
    uint32_t m_SlicePitch = 0;
};

// One region of a sparse texture. The rasterizer reads the record as it lies in memory.
struct IRurSparseRegion {
    const void* m_Data = nullptr;
    uint32_t m_Offset[3] = {};
    uint32_t m_Size[3] = {};
    uint32_t m_Level = 0;
    uint32_t m_DataSize = 0;
    uint32_t m_Layer = 0;
    uint32_t m_Reserved = 0;
};
static_assert(sizeof(IRurSparseRegion) == 48 && offsetof(IRurSparseRegion, m_DataSize) == 36);

// A texture as the host sees it. RurTexture holds what the host's part of it does.
class IRurTexture : public ONK::vSmartPtrObject {
public:
    virtual void Update(const char* path, ONK::EUsageFormat usage, bool generateMipMaps) = 0;
    virtual void Update(const IRurTextureUpdateData& data) = 0;
    // `layer` counts from 1; 0 addresses the first one too.
    virtual void Update(void* pixels, IRurTextureFormat::Type format, uint32_t width, uint32_t height,
                        uint32_t layer, uint32_t level, bool generateMipMaps, bool keep) = 0;
    virtual void Update(const KelPixelImage* image, uint32_t layer, bool generateMipMaps, bool keep) = 0;
    virtual void Prepare() = 0;
    virtual void UpdateSparsely(const std::vector<IRurSparseRegion>& regions) = 0;
    virtual void UnlinkExternalTexture() = 0;
    virtual void UpdateExternalTexture(uint64_t first, uint64_t second) = 0;
    virtual void SetResourceName(const char* name) = 0;
    virtual void SetDebugName(const char* name) = 0;

    virtual IRurTextureFormat::Type GetFormat() const = 0;
    virtual IRurTextureType::Type GetType() const = 0;
    // Width, height and depth; answers the number of two-dimensional images.
    virtual uint32_t GetSize(uint32_t size[3]) const = 0;
    virtual uint32_t GetMipMapCount() const = 0;
    virtual uint64_t GetSizeInBytes(uint32_t level) const = 0;
    // A block of the process heap with the level's bytes, freed by the caller with free(); null without any.
    virtual void* GetData(uint32_t level, bool flag) const = 0;
    // The whole CPU copy, owned by the texture; null without one.
    virtual const void* GetRawData() const = 0;
    virtual IRurTextureData GetMipData(uint32_t level) const = 0;
    virtual uint32_t ComputeHash() const = 0;
    virtual bool IsSparse() const = 0;
    virtual bool IsEqual(const IRurTexture& other) const = 0;
    virtual bool HasSameResource(const IRurTexture& other) const = 0;
    virtual bool IsTransparent() const = 0;
    virtual const IRurTextureHeader& GetHeader() const = 0;

    virtual void SetFileName(const char* path) = 0;
    virtual const char* GetFileName() const = 0;
    virtual bool IsBasisTexture() const = 0;
    virtual uint32_t GetTextureFileType() const = 0;
    virtual const void* GetFileBuffer() const = 0;
    virtual uint32_t GetFileBufferSize() const = 0;
    virtual ONK::EUsageFormat GetTextureUsage() const = 0;
    // A fresh object without references, or null.
    virtual IRurTexture* Clone() const = 0;
    virtual void DeleteInteropTexture() = 0;
    virtual void LockInterop() = 0;
    virtual void UnlockInterop() = 0;
};

class IRurTextureUtils {
public:
    // 0 for an unknown format.
    static vTextureFormat::Type ConvertFormatTo_vTexture(IRurTextureFormat::Type format);
};

class IRurTextureExporter {
public:
    // The first image of the texture, with one reference for the caller; null when it can't be read or its
    // format has no pixel image.
    static KelPixelImage* Export(IRurTexturePtr texture);
};
