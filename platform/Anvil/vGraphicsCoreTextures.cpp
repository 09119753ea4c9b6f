/*
 * Carries out the texture and image operations on objects found by handle. Updates, read-backs and
 * changes of records hold the texture's m_Mutex, while the functions that give out pointers don't
 * lock, so their callers see later changes through them. An image is only a stored description
 * that names its texture by handle.
 */
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vGraphicsTexture.h>
#include <Anvil/vHandleTable.h>

#include <algorithm>
#include <cstring>
#include <limits>

namespace {

vHandleTable<vGraphicsTexture>& GetTextures() {
    return GetHandleTable<vGraphicsTexture>();
}

// The same regions over a copy of their data.
vTextureUpdate::SparseDesc Copy(const vTextureUpdate::SparseDesc& desc) {
    uint64_t size = 0;
    for (const vTextureUpdate::Region& region : desc.m_Regions) {
        // Regions without data need no room: sizes 16, 8 without data, and 8 make 24 bytes, with
        // the third region's copy at 16.
        size += region.m_Data != nullptr ? region.m_Size : 0;
    }
    vMemoryBlock staging = vMemory::AllocateZeroed(size);
    // Without memory the copy is empty, and the record then holds no regions instead of pointers
    // to the caller's data.
    if (!staging) {
        return {};
    }
    vTextureUpdate::SparseDesc copy;
    copy.m_Texture = desc.m_Texture;
    // These still point to the caller's data until the loop below redirects them.
    copy.m_Regions = desc.m_Regions;
    uint8_t* next = staging.get();
    for (vTextureUpdate::Region& region : copy.m_Regions) {
        if (region.m_Data != nullptr) {
            std::memcpy(next, region.m_Data, region.m_Size);
            region.m_Data = next;
            next += region.m_Size;
        }
    }
    // The copy has to own the block that its regions point into. The bytes don't move, so the
    // pointers stay right.
    copy.m_Staging.reset(staging.release());
    return copy;
}

// Calls `change` with the texture's record, if there is such a texture.
template <class Change>
void ChangeRecord(uint32_t handle, const Change& change) {
    // For an unknown handle `change` isn't called. It runs under the texture's lock and must not
    // take that again.
    if (const auto texture = GetTextures().Find(handle)) {
        const std::lock_guard lock(texture->m_Mutex);
        change(texture->m_Record);
    }
}

uint32_t ToPitch(uint64_t size) {
    // Too large a size becomes the greatest pitch instead of wrapping round: 2^32 + 5 gives
    // 4294967295, not 5.
    return static_cast<uint32_t>(std::min<uint64_t>(size, std::numeric_limits<uint32_t>::max()));
}

}  // namespace

bool vGraphicsCore::CreateTexture(vResourceBatch*, const vTexture::ResourceDesc& desc,
                                  const vTexture::TransferDesc& transfer, uint32_t& handle) {
    handle = 0;
    auto texture = vGraphicsTexture::Create(desc);
    // No lock is needed, as nobody else can know the texture before it has a handle. If the upload
    // fails, the texture is dropped and the handle stays 0.
    if (texture == nullptr || !texture->Upload(transfer)) {
        return false;
    }
    handle = GetTextures().Add(std::move(texture));
    return true;
}

bool vGraphicsCore::UpdateTexture(vResourceBatch*, uint32_t handle, const vTexture::TransferDesc& transfer) {
    const auto texture = GetTextures().Find(handle);
    if (texture == nullptr) {
        return false;
    }
    const std::lock_guard lock(texture->m_Mutex);
    return texture->Upload(transfer);
}

void vGraphicsCore::DeleteTexture(vResourceBatch*, uint32_t handle) {
    GetTextures().Remove(handle);
}

const vTexture::ResourceDesc* vGraphicsCore::GetTextureDesc(uint32_t handle) {
    const auto texture = GetTextures().Find(handle);
    return texture != nullptr ? &texture->GetDesc() : nullptr;
}

uint8_t* vGraphicsCore::GetTextureData(uint32_t handle, uint32_t level, uint32_t layer) {
    const auto texture = GetTextures().Find(handle);
    return texture != nullptr ? texture->GetData(level, layer) : nullptr;
}

uint64_t vGraphicsCore::GetTextureVersion(uint32_t handle) {
    const auto texture = GetTextures().Find(handle);
    return texture != nullptr ? texture->GetVersion() : 0;
}

bool vGraphicsCore::SyncedReadback(uint32_t handle, uint32_t level, vTextureFormat::Type format,
                                   uint64_t size, vDataBlob& out, uint32_t* rowPitch, uint32_t* slicePitch) {
    const auto texture = GetTextures().Find(handle);
    if (texture == nullptr) {
        return false;
    }
    const vTexture::ResourceDesc& desc = texture->GetDesc();
    // A request beyond the level is cut down to it: 1000 bytes of a level with 256 copy 256, and
    // the blob then needs room for only these.
    const uint64_t copied = std::min(size, vTexture::GetBufferSize(desc, level));
    if ((format != vTextureFormat::None && format != desc.m_Format) || copied == 0 ||
        out.GetSize() < copied) {
        return false;
    }
    const std::lock_guard lock(texture->m_Mutex);
    // One copy from layer 0 on, which relies on the level's layers lying one after another.
    std::memcpy(out.GetData(), texture->GetData(level, 0), copied);
    if (rowPitch != nullptr) {
        *rowPitch = ToPitch(vTexture::GetRowSize(desc, level));
    }
    if (slicePitch != nullptr) {
        *slicePitch = ToPitch(vTexture::GetImageSize(desc, level));
    }
    return true;
}

void vGraphicsCore::UpdateTexture(vResourceBatch*, const vTextureUpdate::SparseDesc& desc, uint32_t) {
    // Replaces the record's earlier update together with its staging memory. The data are copied,
    // as the caller may free them after the return; the texels stay as they are.
    ChangeRecord(desc.m_Texture, [&](vTextureRecord& record) { record.m_LastSparseUpdate = Copy(desc); });
}

void vGraphicsCore::UpdateTexture(vResourceBatch*, uint32_t handle, uint64_t first, uint64_t second) {
    ChangeRecord(handle, [&](vTextureRecord& record) { record.m_ExternalValues = {first, second}; });
}

void vGraphicsCore::UnlinkExternalTexture(vResourceBatch*, uint32_t handle) {
    ChangeRecord(handle, [](vTextureRecord& record) { record.m_IsUnlinked = true; });
}

void vGraphicsCore::SetDebugName(vResourceBatch*, uint32_t handle, const char* name) {
    // A string can't be made from null, so null clears the name.
    ChangeRecord(handle, [&](vTextureRecord& record) { record.m_DebugName = name != nullptr ? name : ""; });
}

const vTextureRecord* vGraphicsCore::GetTextureRecord(uint32_t handle) {
    const auto texture = GetTextures().Find(handle);
    // The live record, not a snapshot: later changes to it happen under a lock that the reader of
    // this pointer doesn't hold.
    return texture != nullptr ? &texture->m_Record : nullptr;
}

bool vGraphicsCore::CreateImage(vResourceBatch*, const vImage::Desc& desc, uint32_t& handle) {
    // The texture must exist now, but nothing here keeps it alive for the image.
    handle = GetTextures().Find(desc.m_Texture) != nullptr
                 ? GetHandleTable<vImage::Desc>().Add(std::make_shared<vImage::Desc>(desc))
                 : 0;
    return handle != 0;
}

void vGraphicsCore::DeleteImage(vResourceBatch*, uint32_t handle) {
    GetHandleTable<vImage::Desc>().Remove(handle);
}

const vImage::Desc* vGraphicsCore::GetImageDesc(uint32_t handle) {
    return GetHandleTable<vImage::Desc>().Find(handle).get();
}
