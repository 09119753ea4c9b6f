/*
 * Finds the render engine's shared allocators and manages the chunks that streams hold in them.
 * The allocators are looked up anew at each call, so callers have to expect null whenever there is
 * no engine.
 */
#include "geometry/vSharedBuffers.h"

#include <OndixBase/vNERenderEngine.h>

#include "vNESettings.h"

namespace vSharedBuffers {

// Unset and "1" both keep the streams apart.
Placement s_Placement = !vNESettings::IsPresent("RurEnableUniquePosBuffer") ||
                                vNESettings::StartsWith("RurEnableUniquePosBuffer", '1')
                            ? Placement::Apart
                            : Placement::Together;

std::atomic<uint32_t> s_ResetCount{0};
std::atomic<uint32_t> s_UnloadCount{0};

vBufferAlloc_v2* GetVertexAllocator() {
    const vNERenderEngine* engine = vNERenderEngine::GetInstance();
    return engine ? engine->GetBufferAllocVBO() : nullptr;
}

vBufferAlloc_v2* GetIndexAllocator() {
    const vNERenderEngine* engine = vNERenderEngine::GetInstance();
    return engine ? engine->GetBufferAllocIBO() : nullptr;
}

bool AreAvailable() {
    return GetVertexAllocator() && GetIndexAllocator();
}

bool Fit(vBufferAlloc_v2& allocator, vBufferChunk::handle& chunk, uint16_t hint, uint64_t size) {
    // A chunk that still matches keeps its contents, so a stream without new data needn't upload
    // again. After a replacement the data has to be uploaded anew.
    if (chunk && chunk.GetSize() == size && chunk.GetHint() == hint) {
        return true;
    }
    allocator.Free(chunk);
    vBufferChunk::info info;
    chunk = allocator.Alloc(hint, size, info);
    return static_cast<bool>(chunk);
}

void Free(vBufferAlloc_v2* allocator, vBufferChunk::handle& chunk) {
    if (allocator) {
        allocator->Free(chunk);
    }
    // Cleared even without an allocator, so that no handle outlives the engine's buffers.
    chunk = nullptr;
}

}  // namespace vSharedBuffers
