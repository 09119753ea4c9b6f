#pragma once
#include <Kiln/vCPUBufferPool.h>
#include <Plinth/IRurCPUBufferPool.h>

// The host's view of a staging-buffer pool of the renderer. Keeps its pool over an engine stop.
class vNECPUBufferPool final : public IRurCPUBufferPool {
public:
    vNECPUBufferPool() : m_Pool(vCPUBufferPool::Create()) {}

    std::shared_ptr<void> AllocateBuffer(uint64_t size) override { return m_Pool->AllocateBuffer(size); }
    void DecreaseLifetime() override { m_Pool->DecreaseLifetime(); }

private:
    std::shared_ptr<vCPUBufferPool> m_Pool;
};
