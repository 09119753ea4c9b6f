/*
 * Recycles byte blocks among callers. AllocateBuffer takes a fitting block from the idle list or
 * makes a new one, and the deleter of the pointer it returns puts the block back with a full
 * lifetime. DecreaseLifetime ages the idle blocks and frees those that waited too long. List and
 * mutex sit in a State that deleters hold only weakly, so a block can come back after the pool has
 * gone.
 */
#include "Kiln/vCPUBufferPool.h"

#include <algorithm>
#include <cstddef>
#include <mutex>
#include <utility>
#include <vector>

namespace {

constexpr int kLifetime = 8;  // calls of DecreaseLifetime that an idle buffer survives

struct Buffer {
    std::unique_ptr<std::byte[]> m_Bytes;
    uint64_t m_Size = 0;
    int m_Lifetime = kLifetime;
};

}  // namespace

struct vCPUBufferPool::State {
    std::mutex m_Mutex;
    std::vector<Buffer> m_Idle;
};

vCPUBufferPool::vCPUBufferPool() : m_State(std::make_shared<State>()) {}

std::shared_ptr<vCPUBufferPool> vCPUBufferPool::Create() {
    return std::shared_ptr<vCPUBufferPool>(new vCPUBufferPool);
}

std::shared_ptr<void> vCPUBufferPool::AllocateBuffer(uint64_t size) {
    Buffer buffer;
    {
        const std::lock_guard lock(m_State->m_Mutex);
        auto& idle = m_State->m_Idle;
        // One that is far too large is left for a better use.
        const auto fits = [size](const Buffer& b) { return b.m_Size >= size && b.m_Size / 2 <= size; };
        // First fit: a request for 100 bytes takes a buffer of 100 to 201 bytes, since 201 / 2 is
        // 100, but leaves one of 202.
        const auto found = std::find_if(idle.begin(), idle.end(), fits);
        if (found != idle.end()) {
            buffer = std::move(*found);
            idle.erase(found);
        }
    }
    // Runs after the lock is released, so a large allocation doesn't hold up other threads.
    if (!buffer.m_Bytes) {
        buffer.m_Bytes = std::make_unique_for_overwrite<std::byte[]>(size);
        buffer.m_Size = size;
    }
    // The last owner hands the buffer back, or frees it when the pool is gone.
    auto lent = std::make_shared<Buffer>(std::move(buffer));
    std::byte* const bytes = lent->m_Bytes.get();
    return std::shared_ptr<void>(bytes, [lent, pool = std::weak_ptr(m_State)](void*) {
        if (const auto state = pool.lock()) {
            const std::lock_guard lock(state->m_Mutex);
            // Its earlier wait in the list has used up part of the count.
            lent->m_Lifetime = kLifetime;
            state->m_Idle.push_back(std::move(*lent));
        }
    });
}

void vCPUBufferPool::DecreaseLifetime() {
    const std::lock_guard lock(m_State->m_Mutex);
    std::erase_if(m_State->m_Idle, [](Buffer& buffer) { return --buffer.m_Lifetime <= 0; });
}

uint64_t vCPUBufferPool::GetIdleSize() const {
    const std::lock_guard lock(m_State->m_Mutex);
    uint64_t size = 0;
    for (const Buffer& buffer : m_State->m_Idle) {
        size += buffer.m_Size;
    }
    return size;
}
