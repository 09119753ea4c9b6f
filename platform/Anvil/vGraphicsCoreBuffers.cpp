/*
 * Carries out the buffer operations by finding the vGraphicsBuffer of a handle in the handle table
 * and passing the call on. Ranges, locks and change times are left to that class. An unknown
 * handle gives false, null or 0.
 */
#include <Anvil/vGraphicsBuffer.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vHandleTable.h>

namespace {

vHandleTable<vGraphicsBuffer>& GetBuffers() {
    return GetHandleTable<vGraphicsBuffer>();
}

}  // namespace

bool vGraphicsCore::CreateBuffer(vResourceBatch*, const vBuffer::Desc& desc, uint32_t& handle, uint32_t) {
    handle = 0;
    auto buffer = std::make_shared<vGraphicsBuffer>();
    // Only a buffer that got its memory and data enters the table; otherwise the handle stays 0.
    if (!buffer->Reset(desc.m_Data, desc.m_DataSize, desc.m_Size)) {
        return false;
    }
    handle = GetBuffers().Add(std::move(buffer));
    return true;
}

bool vGraphicsCore::ResizeBuffer(uint32_t handle, const void* data, uint64_t size) {
    const auto buffer = GetBuffers().Find(handle);
    // The size counts for the data and the buffer alike; Reset ignores the former when the data
    // are null.
    return buffer != nullptr && buffer->Reset(data, size, size);
}

bool vGraphicsCore::UpdateBuffer(vResourceBatch*, uint32_t handle, const void* data, uint64_t offset,
                                 uint64_t size, uint32_t memoryKind, uint32_t, uint32_t, uint32_t) {
    // Set up before the look-up, so the block is freed on every return, with an unknown handle or
    // a bad range too. Kind 0 leaves this null and the caller's memory alone.
    const std::unique_ptr<void, vMemoryDeleter> takenOver(memoryKind != 0 ? const_cast<void*>(data)
                                                                          : nullptr);
    const auto buffer = GetBuffers().Find(handle);
    return buffer != nullptr && buffer->Write(data, offset, size);
}

bool vGraphicsCore::UpdateBuffer(vResourceBatch* batch, uint32_t handle, std::shared_ptr<void> data,
                                 uint64_t offset, uint64_t size, uint32_t asyncTask, uint32_t zero,
                                 uint32_t mask) {
    // Kind 0, because the shared pointer owns the memory and must stay the only one to free it.
    return UpdateBuffer(batch, handle, data.get(), offset, size, 0, asyncTask, zero, mask);
}

void vGraphicsCore::DeleteBuffer(vResourceBatch*, uint32_t handle) {
    GetBuffers().Remove(handle);
}

void vGraphicsCore::DeleteBuffers(vResourceBatch* batch, const std::vector<uint32_t>& handles) {
    for (const uint32_t handle : handles) {
        DeleteBuffer(batch, handle);
    }
}

void* vGraphicsCore::AllocateResourceMemory(vResourceBatch*, uint64_t size, uint32_t alignment) {
    return ONK::DefaultAllocator::Allocate(size, alignment);
}

void* vGraphicsCore::MapBufferSync_DEPRECATED(uint32_t handle, int32_t, uint64_t offset, uint64_t size) {
    const auto buffer = GetBuffers().Find(handle);
    // The caller may write through the pointer at any later time without a further call, so the
    // range has to count as changing from here on.
    return buffer != nullptr ? buffer->MapForWriting(offset, size) : nullptr;
}

void vGraphicsCore::UnmapBufferSync_DEPRECATED(uint32_t) {}

uint64_t vGraphicsCore::GetBufferSize(uint32_t handle) {
    const auto buffer = GetBuffers().Find(handle);
    return buffer != nullptr ? buffer->GetSize() : 0;
}

const uint8_t* vGraphicsCore::GetBufferData(uint32_t handle) {
    const auto buffer = GetBuffers().Find(handle);
    // An empty range at 0 passes the check for every buffer size and gives the start of the bytes.
    // Unlike MapForWriting, this notes no change.
    return buffer != nullptr ? buffer->Map(0, 0) : nullptr;
}
