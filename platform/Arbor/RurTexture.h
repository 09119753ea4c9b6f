#pragma once
#include <Arbor/IRurTexture.h>

#include <cstdlib>
#include <optional>

// Texels in the process's memory, level by level, in a level image by image, rows packed. Shared by textures
// and by the engine's file cache; whoever changes it takes a copy first.
struct RurTextureCPUData {
    struct Deleter {
        void operator()(uint8_t* bytes) const { std::free(bytes); }
    };

    // Zeroed bytes, which cost nothing until they are written; null when there is no room for them.
    static std::shared_ptr<RurTextureCPUData> Create(uint64_t size);

    std::unique_ptr<uint8_t[], Deleter> m_Bytes;
    uint64_t m_Size = 0;
    bool m_SharedWithFileCache = false;
};

// The host's part of a texture: a header and, when it is kept, a copy of the texels. The engine's texture
// derives from it and adds the GPU side. Without a copy the queries answer 0, null or an empty record.
class RurTexture : public IRurTexture {
public:
    struct CPUDataWithHeader {
        IRurTextureHeader m_Header;
        std::shared_ptr<RurTextureCPUData> m_CPUData;
    };

    explicit RurTexture(const IRurTextureHeader& header = {}, std::shared_ptr<RurTextureCPUData> cpuData = {},
                        bool gpuOnly = false);
    // Shares the texels.
    RurTexture(const RurTexture& other) = default;

    // Loads the copy anew, whether or not there was one: the engine uploads from it.
    void Update(const char* path, ONK::EUsageFormat usage, bool generateMipMaps) override;
    // These change the copy when there is one. `keep` makes one.
    void Update(const IRurTextureUpdateData& data) override;
    void Update(void* pixels, IRurTextureFormat::Type format, uint32_t width, uint32_t height, uint32_t layer,
                uint32_t level, bool generateMipMaps, bool keep) override;
    void Update(const KelPixelImage* image, uint32_t layer, bool generateMipMaps, bool keep) override;
    void Prepare() override {}
    void UpdateSparsely(const std::vector<IRurSparseRegion>&) override {}
    void UnlinkExternalTexture() override {}
    void UpdateExternalTexture(uint64_t, uint64_t) override {}
    void SetResourceName(const char*) override {}
    void SetDebugName(const char*) override {}

    IRurTextureFormat::Type GetFormat() const override { return m_Header.m_Format; }
    IRurTextureType::Type GetType() const override { return m_Header.m_Type; }
    uint32_t GetSize(uint32_t size[3]) const override;
    uint32_t GetMipMapCount() const override { return m_CPUData ? m_Header.m_MipMapCount : 0; }
    uint64_t GetSizeInBytes(uint32_t level) const override;
    void* GetData(uint32_t level, bool flag) const override;
    const void* GetRawData() const override { return m_CPUData ? m_CPUData->m_Bytes.get() : nullptr; }
    IRurTextureData GetMipData(uint32_t level) const override;
    uint32_t ComputeHash() const override;
    bool IsSparse() const override { return false; }
    // Same header and same texels.
    bool IsEqual(const IRurTexture& other) const override;
    bool HasSameResource(const IRurTexture& other) const override { return this == &other; }
    // Whether a texel of the copy is not opaque.
    bool IsTransparent() const override;
    const IRurTextureHeader& GetHeader() const override { return m_Header; }

    void SetFileName(const char*) override {}
    const char* GetFileName() const override { return ""; }
    bool IsBasisTexture() const override { return false; }
    uint32_t GetTextureFileType() const override { return 0; }
    const void* GetFileBuffer() const override { return nullptr; }
    uint32_t GetFileBufferSize() const override { return 0; }
    ONK::EUsageFormat GetTextureUsage() const override { return m_Usage; }
    IRurTexture* Clone() const override { return new RurTexture(*this); }
    void DeleteInteropTexture() override {}
    void LockInterop() override {}
    void UnlockInterop() override {}

    static void GetMipMapDimensions(uint32_t level, uint32_t width, uint32_t height, uint32_t& levelWidth,
                                    uint32_t& levelHeight, bool compressed);
    static bool _IsCompressedFormat(IRurTextureFormat::Type format);
    static bool _IsFloatFormat(IRurTextureFormat::Type format);
    // eNone when no texture can hold the image.
    static IRurTextureFormat::Type _ConvertFormat(const KelPixelImage& image);
    // The texels of images of one size and format as one texture of that type; empty when they don't fit
    // together.
    static std::optional<CPUDataWithHeader> _LoadImages(const KelPixelImage* const* images, uint32_t count,
                                                        IRurTextureType::Type type);

protected:
    IRurTextureHeader m_Header;
    std::shared_ptr<RurTextureCPUData> m_CPUData;
    bool m_GPUOnly;

    // Whether the copy has every level: not those that the GPU made from the one before.
    bool _HasAllLevels() const { return m_CPUData && m_CopiedLevels >= m_Header.m_MipMapCount; }

private:
    // Where the images of a level lie in the copy.
    struct Level {
        uint32_t m_Width;
        uint32_t m_Height;
        uint32_t m_ImageCount;
        uint64_t m_ImageSize;
        uint64_t m_Offset;
    };

    // The level's place in the copy; empty without one.
    std::optional<Level> _GetLevel(uint32_t level) const;
    // Empty also for a level whose texels only the GPU has.
    std::optional<Level> _GetCopiedLevel(uint32_t level) const;
    // From this level on, the GPU makes the texels anew.
    void _ForgetLevels(uint64_t first);
    static Level _ComputeLevel(const IRurTextureHeader& header, uint32_t level);
    // Takes the header over. Without room for its texels there is no copy any more.
    void _Allocate(const IRurTextureHeader& header);
    // The copy may be shared until it changes. False without one.
    bool _OwnCopy();
    void _TakeChannelOrder(IRurTextureFormat::Type format);
    void _Write(const Level& level, uint32_t image, const void* texels);
    void _UpdateImage(const void* texels, IRurTextureFormat::Type format, uint32_t width, uint32_t height,
                      uint32_t layer, uint32_t level, bool generateMipMaps, bool keep);

    ONK::EUsageFormat m_Usage = ONK::EUsageFormat::eDefault;
    uint32_t m_CopiedLevels = ~0u;  // the levels before it have their texels in the copy
};
