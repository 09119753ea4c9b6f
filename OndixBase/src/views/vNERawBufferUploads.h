#pragma once
#include <Windows/HResult.h>

#include <cstdint>

class RurRawBuffer;
class RurRawBufferManager;

// The GPU side of the host's raw buffers. One GPU buffer serves a raw buffer everywhere; its handle is the
// raw buffer's storage id.

// Gives a raw buffer its GPU buffer at once, when it has none. Nothing without data.
void CreateRawBufferStorage(RurRawBuffer& buffer);
// Uploads the data into the GPU buffer, if there is one. Gives the answer of the raw buffer, which is told in
// any case.
HRESULT UpdateRawBufferStorage(RurRawBuffer& buffer);

// The storage id for a stream that is being prepared. A raw buffer that has none gets its GPU buffer, zeroed
// when the data can't be had, so that later updates still reach the stream. 0 for an empty raw buffer. From
// any thread.
uint32_t GetRawBufferStorage(RurRawBuffer& buffer);

// Do the above for all buffers that wait in the host's queue of creations or updates. Those that are queued
// meanwhile wait for the next call. Once a frame, creations first, on the main thread.
void _CreatePendingRawBuffers(RurRawBufferManager& manager);
void _UpdatePendingRawBuffers(RurRawBufferManager& manager);
