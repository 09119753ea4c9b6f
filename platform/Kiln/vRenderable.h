#pragma once
#include <OndixKernel/vPointers.h>

#include <cstdint>

class vNode3D;
class vPushContext;

// What a node draws.
class vRenderable : public ONK::vRefPtrObject {
public:
    ~vRenderable() override = default;
    // Once for each pass that lets the node through, while that pass is the context's current one.
    virtual void Push(vPushContext& context, vNode3D* node) = 0;
    virtual uint64_t GetSizeInBytes() { return 0; }
    virtual void UnPrepareRT() {}
};
