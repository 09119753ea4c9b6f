/*
 * Creates and refreshes the GPU buffers of the host's raw buffers, for one raw buffer at once or
 * for whole queues. Both ways of creation look at the storage id under a mutex picked by the raw
 * buffer's address, so that a handle is made once and then reused. The queued ways share one drain
 * loop, which runs a function over the entries whose turn it is, lets go of them and moves up
 * those that came in since. An update never creates: while the storage id is 0 it only tells the
 * raw buffer that the update has ended.
 */
#include "views/vNERawBufferUploads.h"

#include <Anvil/vGraphicsCore.h>
#include <Arbor/RurRawBuffer.h>
#include <Arbor/RurRawBufferManager.h>
#include <Trowel/KelChecks.h>

#include <array>
#include <functional>
#include <mutex>

namespace {

// Raw buffers have one implementation.
l_RurRawBuffer& AsHostBuffer(RurRawBuffer& buffer) {
    return static_cast<l_RurRawBuffer&>(buffer);
}

// Two streams over one raw buffer must not both make its GPU buffer. Different raw buffers rarely share a
// mutex, so that they are uploaded at the same time.
std::mutex& GetStorageMutex(const RurRawBuffer& buffer) {
    // The division drops the low address bits, which alignment keeps from varying. With an
    // alignment of 16, the addresses 0x1000 and 0x1010 give 256 and 257, so mutexes 0 and 1. Two
    // raw buffers can still get the same mutex, so a thread must not hold two of these locks at
    // once.
    static std::array<std::mutex, 64> s_Mutexes;
    return s_Mutexes[reinterpret_cast<std::uintptr_t>(&buffer) / alignof(std::max_align_t) %
                     s_Mutexes.size()];
}

vBuffer::Desc Describe(RurRawBuffer& buffer, const void* data) {
    uint32_t type = 0;
    buffer.GetType(type);
    vBuffer::Desc desc;
    desc.m_Size = buffer.GetSize();
    if (type == RurRawBuffer::eIndexData) {
        desc.m_Kind = 3;
        desc.m_Usage = 2;
    }
    desc.m_Data = data;
    desc.m_DataSize = data ? desc.m_Size : 0;
    desc.m_Mask = 0xFFFFFFFF;
    return desc;
}

uint32_t CreateStorage(l_RurRawBuffer& buffer, const vBuffer::Desc& desc) {
    uint32_t handle = 0;
    vGraphicsCore::CreateBuffer(nullptr, desc, handle, 0);
    buffer.SetStorageID(handle);
    return handle;
}

// The function runs with the work mutex held, so it must not drain the same queue again. A null
// entry is reported and passed over, and the rest are still processed.
void Drain(RurRawBufferManager& manager, RurRawBufferManager::List list, const char* entryName,
           const std::function<void(RurRawBuffer&)>& process) {
    RurRawBufferManager::Queue& queue = manager.lists[list];
    manager.busy.exchange(1);
    {
        const std::lock_guard workLock(queue.workMutex);
        for (l_RurRawBuffer* buffer : queue.work) {
            if (buffer) {
                process(*buffer);
            } else {
                Check_Pointer_Failed__(entryName);
            }
        }
        for (l_RurRawBuffer* buffer : queue.work) {
            if (buffer) {
                buffer->ReleaseTS();
            }
        }
        queue.work.clear();
        const std::lock_guard incomingLock(queue.incomingMutex);
        // The work list was just emptied, so the swap also empties the incoming one. An entry that
        // is in the incoming list when call 5 gets here is processed by call 6.
        queue.work.swap(queue.incoming);
    }
    manager.busy.exchange(0);
}

}  // namespace

void CreateRawBufferStorage(RurRawBuffer& buffer) {
    l_RurRawBuffer& hostBuffer = AsHostBuffer(buffer);
    const std::lock_guard lock(GetStorageMutex(buffer));
    void* data = nullptr;
    if (hostBuffer.GetStorageID() != 0 || buffer.GetSize() == 0 || FAILED(buffer.GetData(0, data))) {
        return;
    }
    vBuffer::Desc desc = Describe(buffer, data);
    // Comes after Describe because it replaces the usage, even the one set for index data.
    if (hostBuffer.m_Usage == l_RurRawBuffer::eSharedBlob) {
        desc.m_Usage = 1;
        desc.m_Dynamic = 1;
    }
    CreateStorage(hostBuffer, desc);
}

uint32_t GetRawBufferStorage(RurRawBuffer& buffer) {
    l_RurRawBuffer& hostBuffer = AsHostBuffer(buffer);
    uint32_t handle = 0;
    {
        // The lock ends with this block. The mutex isn't recursive, and OnUpdateEnd could lead
        // back here for a raw buffer that shares it.
        const std::lock_guard lock(GetStorageMutex(buffer));
        if (hostBuffer.GetStorageID() != 0 || buffer.GetSize() == 0) {
            return hostBuffer.GetStorageID();
        }
        void* data = nullptr;
        if (FAILED(buffer.GetData(0, data))) {
            data = nullptr;
        }
        handle = CreateStorage(hostBuffer, Describe(buffer, data));
    }
    buffer.OnUpdateEnd();  // the host may do anything in it
    return handle;
}

HRESULT UpdateRawBufferStorage(RurRawBuffer& buffer) {
    l_RurRawBuffer& hostBuffer = AsHostBuffer(buffer);
    uint32_t storage = 0;
    {
        // A stream may just be creating the GPU buffer, from the data before this update.
        const std::lock_guard lock(GetStorageMutex(buffer));
        storage = hostBuffer.GetStorageID();
    }
    const uint64_t size = buffer.GetSize();
    void* data = nullptr;
    if (storage == 0) {
        // Not created yet: the creation will bring the data.
    } else if (hostBuffer.m_Usage == l_RurRawBuffer::eSharedBlob) {
        vGraphicsCore::UpdateBuffer(nullptr, storage, hostBuffer.GetDataBlob(), 0, size, 0, 0, 0xFFFFFFFF);
    } else if (SUCCEEDED(buffer.GetData(0, data)) && size != 0) {
        vGraphicsCore::UpdateBuffer(nullptr, storage, data, 0, size, 0, 0, 0, 0xFFFFFFFF);
    }
    return buffer.OnUpdateEnd();
}

void _CreatePendingRawBuffers(RurRawBufferManager& manager) {
    Drain(manager, RurRawBufferManager::eCreations, "(l_RurRawBuffer*)iBufferToCreate.Ptr()",
          CreateRawBufferStorage);
}

void _UpdatePendingRawBuffers(RurRawBufferManager& manager) {
    Drain(manager, RurRawBufferManager::eUpdates, "(l_RurRawBuffer*)iBufferToUpdate.Ptr()",
          UpdateRawBufferStorage);
}
