#pragma once
#include <Arbor/RurTexture.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixKernel/vPointers.h>

#include <string>

// The engine texture behind every IRurTexturePtr that the library hands out: the host's part with its
// optional CPU copy, and the renderer's texture. New contents go through the texture manager. Main thread
// only.
class vNETexture : public RurTexture {
public:
    // Over a renderer's texture, which may be empty.
    explicit vNETexture(ONK::vSmartPtr<vTextureResource> resource, bool sparse = false, bool gpuOnly = true);
    // With texels in memory; the factory adds the renderer's texture.
    vNETexture(CPUDataWithHeader&& data, bool sparse);

    // Empty while the texture has no GPU side.
    const ONK::vSmartPtr<vTextureResource>& GetResource() const { return m_Resource; }

    void Update(const char* path, ONK::EUsageFormat usage, bool generateMipMaps) override;
    void Update(const IRurTextureUpdateData& data) override;
    void Update(void* pixels, IRurTextureFormat::Type format, uint32_t width, uint32_t height, uint32_t layer,
                uint32_t level, bool generateMipMaps, bool keep) override;
    void Update(const KelPixelImage* image, uint32_t layer, bool generateMipMaps, bool keep) override;
    void UpdateSparsely(const std::vector<IRurSparseRegion>& regions) override;

    // The same updates, applied before they return when immediate. Bytes of the caller are copied, except
    // those that the update data share.
    void _Update(const IRurTextureUpdateData& data, bool immediate);
    void _UpdateFromBuffer(const void* pixels, IRurTextureFormat::Type format, uint32_t width,
                           uint32_t height, uint32_t layer, uint32_t level, bool generateMipMaps, bool keep,
                           bool immediate);
    void _UpdateFromImage(const KelPixelImage* image, uint32_t layer, bool generateMipMaps, bool keep,
                          bool immediate);
    void _UpdateSparsely(const std::vector<IRurSparseRegion>& regions, bool immediate);

    void Prepare() override;
    void UnlinkExternalTexture() override;
    void UpdateExternalTexture(uint64_t first, uint64_t second) override;
    void SetResourceName(const char* name) override;
    void SetDebugName(const char* name) override;

    IRurTextureFormat::Type GetFormat() const override;
    IRurTextureType::Type GetType() const override;
    uint32_t GetSize(uint32_t size[3]) const override;
    uint32_t GetMipMapCount() const override;
    uint64_t GetSizeInBytes(uint32_t level) const override;
    void* GetData(uint32_t level, bool flag) const override;
    // Level -1 gives all levels, one behind the other, with the pitches of the first.
    IRurTextureData GetMipData(uint32_t level) const override;
    bool IsSparse() const override { return m_Sparse; }
    bool HasSameResource(const IRurTexture& other) const override;

    // The file that the texture came from; empty for others.
    void SetFileName(const char* path) override { m_FileName = path != nullptr ? path : ""; }
    const char* GetFileName() const override { return m_FileName.c_str(); }
    // Changes together with this one, unless the texture came from a file.
    IRurTexture* Clone() const override;
    void DeleteInteropTexture() override;
    void LockInterop() override;
    void UnlockInterop() override;

    // For the texture manager: writes an update's data into the renderer's texture.
    void ApplyUpdate(vNETextureManager::UpdateRecord& record);

    // For the factory.
    void SetResource(ONK::vSmartPtr<vTextureResource> resource);
    // Makes the renderer's texture from texels in memory, which it shares.
    void CreateResource(const CPUDataWithHeader& source, bool mipmaps);
    void SetHeader(const IRurTextureHeader& header) { m_Header = header; }
    const std::shared_ptr<RurTextureCPUData>& GetCPUData() const { return m_CPUData; }
    void SetCPUData(std::shared_ptr<RurTextureCPUData> data) { m_CPUData = std::move(data); }

private:
    vNETexture(const vNETexture& other);

    void _UpdateFromCPUData(bool generateMipMaps);
    // False, with a line in the log, for data that don't fit the description.
    bool _Push(vNETextureManager::UpdateRecord&& record, bool immediate);
    // The texture gets storage of its own, with the same texels beside the new ones unless the description
    // changes.
    bool _DetachFromFileCache(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer);
    // Brings the header up to date.
    void _DescribeResource();
    // What messages call the texture.
    const char* _GetName() const;

    ONK::vSmartPtr<vTextureResource> m_Resource;
    std::string m_FileName;
    const bool m_Sparse;
};

// A host texture over a renderer's texture; empty for null.
IRurTexturePtr vNETexture_WrapResource(vTextureResource* resource);
// The renderer's texture behind a host texture; empty when there is none (yet).
ONK::vSmartPtr<vTextureResource> vNETexture_GetResource(const IRurTexturePtr& texture);
