#pragma once
#include <Anvil/vInteropDevice.h>
#include <Anvil/vTexture.h>
#include <Kiln/vResource.h>

#include <cstdint>
#include <memory>
#include <mutex>

struct vResourceBatch;

// A texture that the renderer holds: its description, and the GPU texture once somebody needs it. Clones
// share the GPU texture until one of them is generated anew, which may happen while another thread draws.
class vTextureResource : public vResource {
public:
    // Null for a description or data that no texture can be made of. The data's bytes are shared, not copied.
    static vTextureResource* CreateInstance(const vTexture::ResourceDesc& desc,
                                            const vTexture::TransferDesc& transfer = {});
    static vTextureResource* CreateInstance(const vInteropTexture::Desc& desc);

    bool Prepare();                     // makes the GPU texture when there is none yet
    uint32_t GetHandle();               // prepares when needed; 0 when that fails
    uint32_t GetInteropHandle() const;  // 0 unless made from an interop description
    vTexture::ResourceDesc GetDesc() const;

    // New storage, which is seen once it has the data. The texels stay when size, format and layers do.
    bool Generate(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer,
                  vResourceBatch* batch);
    // Writes levels and layers; builds the mip chain when the description or the transfer asks for it.
    bool Update(const vTexture::TransferDesc& transfer, vResourceBatch* batch);

    vTextureResource* Clone() const;
    // Whether both show one GPU texture, also before there is any.
    bool HasSameStorage(const vTextureResource& other) const { return _GetStorage() == other._GetStorage(); }
    // Keeps the texture it was copied from alive; an empty reference ends that.
    void SetCopiedFrom(const ONK::vSmartPtr<vTextureResource>& source);

    // Mark of textures that the file cache hands out to several owners.
    bool IsShared() const;
    void SetShared(bool shared);

    // Compute programs may write it.
    void AllowReadWrite() { m_ReadWrite = true; }
    bool IsReadWriteAllowed() const { return m_ReadWrite; }

private:
    struct Storage;

    explicit vTextureResource(std::shared_ptr<Storage> storage);
    ~vTextureResource() override;

    std::shared_ptr<Storage> _GetStorage() const;

    mutable std::mutex m_Mutex;
    std::shared_ptr<Storage> m_Storage;
    ONK::vSmartPtr<vTextureResource> m_CopiedFrom;
    bool m_ReadWrite = false;
};
