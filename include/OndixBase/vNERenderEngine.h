#pragma once
#include <OndixBase/Export.h>

#include <memory>

class vBufferAlloc_v2;

// The engine-wide singleton behind every viewpoint: the sub-allocators that the geometry shares.
class ONDIXBASE_API vNERenderEngine {
public:
    static bool CreateInstance();
    static void DestroyInstance();
    static vNERenderEngine* GetInstance();

    void Init();
    // Null when sharing is switched off.
    vBufferAlloc_v2* GetBufferAllocVBO() const { return m_VertexAllocator.get(); }
    vBufferAlloc_v2* GetBufferAllocIBO() const { return m_IndexAllocator.get(); }
    // Empties the shared buffers when the rasterizer goes; streams prepared later find fresh ones.
    void ResetBufferAllocators();

    vNERenderEngine(const vNERenderEngine&) = delete;
    vNERenderEngine& operator=(const vNERenderEngine&) = delete;

private:
    vNERenderEngine();
    ~vNERenderEngine();

    std::unique_ptr<vBufferAlloc_v2> m_VertexAllocator;
    std::unique_ptr<vBufferAlloc_v2> m_IndexAllocator;
};
