#pragma once
#include "streams/vDrawableStreams.h"

// The drawable streams of bag reps: in the engine's shared buffers, filled once by the host's data strategy,
// which the stream owns.

// The host can't take the data back. The engine still frees its side through the stream of the renderer,
// whose UnloadFromGPU is another function.
class vLastingDrawInfoStream : public vIDrawInfoStream {
public:
    bool ReleaseData() final { return false; }
    void UnloadFromGPU() final {}
};

class vDrawInfoOptimizedIndexStream : public vLazyIndexStream<vOptimizedIndexStream, vLastingDrawInfoStream> {
public:
    static vDrawInfoOptimizedIndexStream* CreateInstance() { return new vDrawInfoOptimizedIndexStream; }

protected:
    // Also without data, and as if they weren't compressed.
    uint64_t _GetSizeInBytes() override { return ComputeBufferSize(); }
};

class vDrawInfoOptimizedVertexStream
    : public vLazyVertexStream<vOptimizedVertexStream, vLastingDrawInfoStream> {
public:
    static vDrawInfoOptimizedVertexStream* CreateInstance() { return new vDrawInfoOptimizedVertexStream; }
};
