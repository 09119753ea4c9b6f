#pragma once
#include <cstdint>
#include <memory>

// Lends staging memory and keeps what comes back for the next one who asks. Any thread. Buffers may outlive
// the pool.
class vCPUBufferPool {
public:
    static std::shared_ptr<vCPUBufferPool> Create();

    // At least `size` bytes, with the contents of an earlier use. Throws std::bad_alloc.
    std::shared_ptr<void> AllocateBuffer(uint64_t size);
    // Frees buffers that nobody asked for during the last calls.
    void DecreaseLifetime();

    uint64_t GetIdleSize() const;  // bytes that wait for their next use

private:
    struct State;
    vCPUBufferPool();

    std::shared_ptr<State> m_State;
};
