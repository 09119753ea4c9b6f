#pragma once
#include <Kiln/vRecyclePool.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>

class vNode3D;
class vPushContext;

// What fills the display lists of a push context. For each request the render manager calls PreCull of all
// systems, then Cull of all, then, if there is something to draw, Prepare of all.
class vCullingSystem : public ONK::vSmartPtrObject {
public:
    virtual void Clear() {}
    // Gives the context to go on with: the one it got, or one of an earlier request.
    virtual vRecyclePoolRef<vPushContext> PreCull(vRecyclePoolRef<vPushContext> context) { return context; }
    virtual void Cull(vPushContext& context) = 0;
    virtual void Prepare(vPushContext& context) = 0;
    virtual uint64_t GetSizeInBytes() { return 0; }
};

// A culling system of nodes.
class vNode3DCS : public vCullingSystem {
public:
    virtual void AddNode3D(vNode3D*) {}
    virtual void UpdateNode3D(vNode3D*) {}
    virtual void RemoveNode3D(vNode3D*) {}
};
