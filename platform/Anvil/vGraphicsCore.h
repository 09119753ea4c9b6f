#pragma once
#include <Anvil/vBuffer.h>
#include <Anvil/vImage.h>
#include <Anvil/vRstMesh.h>
#include <Anvil/vSampler.h>
#include <Anvil/vTexture.h>
#include <Anvil/vTextureUpdate.h>
#include <OndixKernel/vUInt128.h>

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class vxRenderBatch;
struct vReadBackCallback;

// Groups creations and updates; null stands for no batch everywhere.
struct vResourceBatch {};

// What callers told about a texture, without further effect.
struct vTextureRecord {
    std::string m_DebugName;
    std::array<uint64_t, 2> m_ExternalValues = {};
    bool m_IsUnlinked = false;
    vTextureUpdate::SparseDesc m_LastSparseUpdate;
};

// All GPU objects, in process memory. Every operation may be called from any thread and at any time of the
// process, also before the engine starts and during exit: objects end only by their delete operation. A
// handle is never given out twice, 0 is none, and deleting an unknown handle does nothing. Operations that
// give false changed nothing.
class vGraphicsCore {
public:
    static vResourceBatch* AcquireResourceBatch();
    static void ReleaseResourceBatch(vResourceBatch* batch);

    // Buffers. Without initial data they are zeroed.
    static bool CreateBuffer(vResourceBatch* batch, const vBuffer::Desc& desc, uint32_t& handle,
                             uint32_t memoryType = 0);
    // New size and contents under the same handle; null data zero it.
    static bool ResizeBuffer(uint32_t handle, const void* data, uint64_t size);
    // Memory kind 0: the data are copied; 1 and 2: the core takes the block (of ONK::DefaultAllocator, or of
    // AllocateResourceMemory) over and frees it, also when it gives false.
    static bool UpdateBuffer(vResourceBatch* batch, uint32_t handle, const void* data, uint64_t offset,
                             uint64_t size, uint32_t memoryKind, uint32_t asyncTask, uint32_t zero,
                             uint32_t mask);
    static bool UpdateBuffer(vResourceBatch* batch, uint32_t handle, std::shared_ptr<void> data,
                             uint64_t offset, uint64_t size, uint32_t asyncTask, uint32_t zero,
                             uint32_t mask);
    static void DeleteBuffer(vResourceBatch* batch, uint32_t handle);
    static void DeleteBuffers(vResourceBatch* batch, const std::vector<uint32_t>& handles);
    static void* AllocateResourceMemory(vResourceBatch* batch, uint64_t size, uint32_t alignment);
    // The buffer's own bytes, null outside its range; valid until it is resized or deleted.
    static void* MapBufferSync_DEPRECATED(uint32_t buffer, int32_t mode, uint64_t offset, uint64_t size);
    static void UnmapBufferSync_DEPRECATED(uint32_t buffer);
    static uint64_t GetBufferSize(uint32_t handle);
    static const uint8_t* GetBufferData(uint32_t handle);

    // Textures. New ones are zeroed; an empty blob leaves the texels as they are, one that is shorter than
    // its levels and layers ask for is refused. Levels after the uploaded ones are made from them when the
    // texture's or the transfer's description asks for it.
    static bool CreateTexture(vResourceBatch* batch, const vTexture::ResourceDesc& desc,
                              const vTexture::TransferDesc& transfer, uint32_t& handle);
    static bool UpdateTexture(vResourceBatch* batch, uint32_t handle, const vTexture::TransferDesc& transfer);
    static void DeleteTexture(vResourceBatch* batch, uint32_t handle);
    // Valid until the texture's deletion; null for an unknown handle, level or layer.
    static const vTexture::ResourceDesc* GetTextureDesc(uint32_t handle);
    static uint8_t* GetTextureData(uint32_t handle, uint32_t level, uint32_t layer);
    // Another one after each operation that has changed texels; 0 for an unknown handle.
    static uint64_t GetTextureVersion(uint32_t handle);
    // All layers of the level, at most `size` bytes, into the memory that the blob wraps. The format is the
    // texture's own, or None. Pitches are those of the texture, in bytes.
    static bool SyncedReadback(uint32_t texture, uint32_t level, vTextureFormat::Type format, uint64_t size,
                               vDataBlob& out, uint32_t* rowPitch = nullptr, uint32_t* slicePitch = nullptr);

    // Recorded for each texture. The regions of a sparse update are read before the return.
    static void UpdateTexture(vResourceBatch* batch, const vTextureUpdate::SparseDesc& desc,
                              uint32_t memoryType);
    static void UpdateTexture(vResourceBatch* batch, uint32_t texture, uint64_t first, uint64_t second);
    static void UnlinkExternalTexture(vResourceBatch* batch, uint32_t texture);
    static void SetDebugName(vResourceBatch* batch, uint32_t texture, const char* name);
    static const vTextureRecord* GetTextureRecord(uint32_t texture);

    // Writable views of textures.
    static bool CreateImage(vResourceBatch* batch, const vImage::Desc& desc, uint32_t& handle);
    static void DeleteImage(vResourceBatch* batch, uint32_t handle);
    static const vImage::Desc* GetImageDesc(uint32_t handle);

    static bool CreateMesh(vResourceBatch* batch, const vRstMesh::Desc& desc, uint32_t& handle);
    static void DeleteMesh(vResourceBatch* batch, uint32_t handle);
    static const vRstMesh::Desc* GetMeshDesc(uint32_t handle);

    // Equal descriptions share a handle, which ends with as many deletions as there were creations.
    static bool CreateSampler(vResourceBatch* batch, const vSampler::Desc& desc, handletd<vSampler>& handle);
    static void DeleteSampler(vResourceBatch* batch, handletd<vSampler> handle);
    static const vSampler::Desc* GetSamplerDesc(handletd<vSampler> handle);

    // The sets of prepared materials are only names here.
    static void DeleteDescriptorSet(uint32_t handle);
    static void DeleteSamplerSet(uint32_t handle);

    // Commands, run by vxRenderBatch::Execute. The read-backs advance the number themselves.
    static void ReadBack(vxRenderBatch& batch, ONK::vUInt128& number, const vBuffer::Region& region,
                         const vReadBackCallback& callback);
    static void ReadBackSLI(vxRenderBatch& batch, ONK::vUInt128& number, const vBuffer::Region& region,
                            const vReadBackCallback& first, const vReadBackCallback& second);
    static void GenerateMips(vxRenderBatch& batch, const ONK::vUInt128& number, uint32_t texture);
    // The memory barrier.
    static void __faststorefence(vxRenderBatch& batch, const ONK::vUInt128& number, uint32_t barrierFlags);

    static uint32_t GetCurrentFrameIndex();
    // After each executed frame.
    static void AdvanceFrame();
    // Uploads are complete when their call returns, so there is nothing to wait for.
    static void EnsureCommitEnd() {}
};
