#pragma once

struct vExecutionContext;
struct vPrepareContext;

// Compute work of a request, a geometry or a push context. Run by the GPGPU passes on the main thread.
class vNEComputeTask {
public:
    virtual ~vNEComputeTask() = default;
    virtual void Prepare(vPrepareContext* context, void* data) = 0;
    // Data may be null.
    virtual void Execute(vExecutionContext* context, void* data, vPrepareContext* prepareContext) = 0;
    // A new task, owned by the caller.
    virtual vNEComputeTask* Clone() const = 0;
};
