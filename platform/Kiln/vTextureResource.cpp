/*
 * Lets several resources show one GPU texture through a shared Storage, which creates it on first
 * use. Methods fetch the storage pointer under the resource's lock and then work on their own
 * reference, so a storage stays alive while it is used, even if Generate replaces it meanwhile.
 * Generate fills a new storage aside and switches to it at the end; clones go on with the former
 * one. The storage has a lock of its own, which lets only one thread create the texture.
 */
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vGraphicsTexture.h>
#include <Kiln/vTextureResource.h>

#include <atomic>
#include <cstring>
#include <mutex>
#include <utility>

// One GPU texture and the clones' common mark. Prepared by whichever thread needs it first.
struct vTextureResource::Storage {
    Storage(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer)
        : m_Desc(desc), m_Pending(transfer) {}
    // Runs when the last resource, or the last method still at work on the storage, lets go of it.
    ~Storage() { vGraphicsCore::DeleteTexture(nullptr, m_Handle); }

    uint32_t Prepare(vResourceBatch* batch = nullptr) {
        // The usual case, without a lock. Acquire pairs with the release below, so whoever sees
        // the handle also sees what was written before it was stored.
        if (const uint32_t handle = m_Handle.load(std::memory_order_acquire)) {
            return handle;
        }
        const std::lock_guard lock(m_Mutex);
        // Asked again under the lock, since another thread may have created the texture while this
        // one waited.
        uint32_t handle = m_Handle.load(std::memory_order_relaxed);
        if (handle == 0 && vGraphicsCore::CreateTexture(batch, m_Desc, m_Pending, handle)) {
            // The data are let go only after success, so a later call can try again with them.
            m_Pending = {};
            m_Handle.store(handle, std::memory_order_release);
        }
        // The member rather than the local variable: it is still 0 after a failure, whatever the
        // call left in the other.
        return m_Handle;
    }

    // Levels that the other one doesn't have stay as they are.
    void CopyTexels(Storage& other) {
        // The other texture may not exist yet; then it is created now, from the data it still
        // holds.
        const uint32_t source = other.Prepare();
        const uint32_t target = Prepare();
        const auto isBlueFirst = [](const Storage& storage) {
            return storage.m_Desc.m_Swizzle == vTexture::kRedBlueSwizzle;
        };
        // Red and blue change places only if exactly one of the two stores blue first. A texel of
        // 10, 20, 30, 40 then becomes 30, 20, 10, 40.
        const bool isExchanged = isBlueFirst(*this) != isBlueFirst(other);
        const uint32_t texelSize = vTextureFormat::GetInfo(m_Desc.m_Format).m_Bytes;
        for (uint32_t level = 0; level < vTexture::GetLevelCount(m_Desc); ++level) {
            const uint64_t size = vTexture::GetImageSize(m_Desc, level);
            for (uint32_t layer = 0; layer < vTexture::GetLevelExtent(m_Desc, level).m_Layers; ++layer) {
                const uint8_t* const from = vGraphicsCore::GetTextureData(source, level, layer);
                uint8_t* const to = vGraphicsCore::GetTextureData(target, level, layer);
                if (!from || !to) {
                    continue;
                }
                std::memcpy(to, from, size);
                for (uint64_t i = 0; isExchanged && i < size; i += texelSize) {
                    std::swap(to[i], to[i + 2]);
                }
            }
        }
    }

    // Constant, so it can be read without a lock.
    const vTexture::ResourceDesc m_Desc;
    uint32_t m_InteropHandle = 0;
    std::atomic<bool> m_Shared = false;

private:
    std::mutex m_Mutex;
    vTexture::TransferDesc m_Pending;  // until the upload
    std::atomic<uint32_t> m_Handle = 0;
};

vTextureResource::vTextureResource(std::shared_ptr<Storage> storage) : m_Storage(std::move(storage)) {}

vTextureResource::~vTextureResource() = default;

vTextureResource* vTextureResource::CreateInstance(const vTexture::ResourceDesc& desc,
                                                   const vTexture::TransferDesc& transfer) {
    return vGraphicsTexture::IsComplete(desc, transfer)
               ? new vTextureResource(std::make_shared<Storage>(desc, transfer))
               : nullptr;
}

vTextureResource* vTextureResource::CreateInstance(const vInteropTexture::Desc& desc) {
    const vTexture::ResourceDesc own(vTexture::Type2D, desc.m_Format, vTexture::UsageDefault, desc.m_Width,
                                     desc.m_Height, desc.m_Depth, 1, false);
    vTextureResource* const texture = desc.m_SharedHandle ? CreateInstance(own) : nullptr;
    if (texture) {
        // Set before the texture is returned, while no other thread can know it.
        texture->m_Storage->m_InteropHandle = desc.m_SharedHandle;
    }
    return texture;
}

std::shared_ptr<vTextureResource::Storage> vTextureResource::_GetStorage() const {
    const std::lock_guard lock(m_Mutex);
    return m_Storage;
}

bool vTextureResource::Prepare() {
    return _GetStorage()->Prepare() != 0;
}

uint32_t vTextureResource::GetHandle() {
    return _GetStorage()->Prepare();
}

uint32_t vTextureResource::GetInteropHandle() const {
    return _GetStorage()->m_InteropHandle;
}

vTexture::ResourceDesc vTextureResource::GetDesc() const {
    return _GetStorage()->m_Desc;
}

bool vTextureResource::Generate(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer,
                                vResourceBatch* batch) {
    if (!vGraphicsTexture::IsComplete(desc, transfer)) {
        return false;
    }
    const std::shared_ptr<Storage> former = _GetStorage();
    // The others say nothing about the texels of the first level.
    vTexture::ResourceDesc sameTexels = former->m_Desc;
    sameTexels.m_Usage = desc.m_Usage;
    sameTexels.m_Swizzle = desc.m_Swizzle;
    sameTexels.m_GenerateMips = desc.m_GenerateMips;
    sameTexels.m_MipCount = desc.m_MipCount;
    // True when nothing but these four fields differs: going from 1 mip level to 5 keeps the
    // texels, a new width doesn't.
    const bool keepsTexels = desc == sameTexels;
    // If the texels are kept, the storage starts without data: the former texels are copied first
    // and the transfer is written over them. The other way round they would cover the new data.
    auto storage = std::make_shared<Storage>(desc, keepsTexels ? vTexture::TransferDesc() : transfer);
    const uint32_t handle = storage->Prepare(batch);
    // From here to the switch, a failure leaves the resource with its former storage and texels.
    if (handle == 0) {
        return false;
    }
    if (keepsTexels) {
        storage->CopyTexels(*former);
        if (!vGraphicsCore::UpdateTexture(batch, handle, transfer)) {
            return false;
        }
    }
    // The mark belongs to the storage, so it has to be carried over. From then on, clones with the
    // former storage have a mark separate from this one.
    storage->m_Shared = former->m_Shared.load();
    const std::lock_guard lock(m_Mutex);
    m_Storage = std::move(storage);  // the former one ends outside the lock
    return true;
}

bool vTextureResource::Update(const vTexture::TransferDesc& transfer, vResourceBatch* batch) {
    // Writes into the common storage, so clones that still share it show the new texels, too.
    const uint32_t handle = _GetStorage()->Prepare(batch);
    return handle != 0 && vGraphicsCore::UpdateTexture(batch, handle, transfer);
}

vTextureResource* vTextureResource::Clone() const {
    auto* const clone = new vTextureResource(_GetStorage());
    clone->SetResourceType(GetResourceType().c_str());
    clone->SetResourceName(GetResourceName().c_str());
    clone->SetResourcePath(GetResourcePath().c_str());
    // These two belong to the resource and not to the storage; later changes to them on one side
    // don't reach the other.
    clone->m_CopiedFrom = m_CopiedFrom;
    clone->m_ReadWrite = m_ReadWrite;
    return clone;
}

void vTextureResource::SetCopiedFrom(const ONK::vSmartPtr<vTextureResource>& source) {
    // Never itself: it would keep itself alive.
    m_CopiedFrom = source == this ? ONK::vSmartPtr<vTextureResource>() : source;
}

bool vTextureResource::IsShared() const {
    return _GetStorage()->m_Shared;
}

void vTextureResource::SetShared(bool shared) {
    _GetStorage()->m_Shared = shared;
}
