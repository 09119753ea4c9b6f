#pragma once
#include <cstdint>
#include <memory>

// Staging memory that the host fills for the GPU. The engine implements it, the host deletes it.
class IRurCPUBufferPool {
public:
    virtual ~IRurCPUBufferPool() = default;
    virtual std::shared_ptr<void> AllocateBuffer(uint64_t size) = 0;
    // Called once a frame: buffers that stay unused are freed after a while.
    virtual void DecreaseLifetime() = 0;
};
