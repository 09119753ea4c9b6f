#pragma once
#include <Kiln/vBufferAlloc_v2.h>

#include <atomic>
#include <cstdint>

// The render engine's shared buffers as the streams use them.
namespace vSharedBuffers {

// Null without render engine, or when sharing is switched off.
vBufferAlloc_v2* GetVertexAllocator();
vBufferAlloc_v2* GetIndexAllocator();
// Whether optimized streams can be used at all.
bool AreAvailable();

// How often the shared buffers ended with all that was in them, as they do at a stop of the engine.
extern std::atomic<uint32_t> s_ResetCount;
// How often the host has taken a stream's data from the GPU. Who keeps draws asks whether theirs still fit.
extern std::atomic<uint32_t> s_UnloadCount;

// Replaces the chunk when its size or hint differ. False when there is no room: the chunk is gone then.
bool Fit(vBufferAlloc_v2& allocator, vBufferChunk::handle& chunk, uint16_t hint, uint64_t size);
// Gives the chunk back, if there is one.
void Free(vBufferAlloc_v2* allocator, vBufferChunk::handle& chunk);

// Where the streams of a vertex stream lie, by the setting RurEnableUniquePosBuffer.
enum class Placement { Apart, Together };
// Read once when the library is loaded; only tests write it.
extern Placement s_Placement;

}  // namespace vSharedBuffers
