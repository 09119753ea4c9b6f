#pragma once
#include <Arbor/RurPrimitive.h>
#include <Kiln/vGeometry.h>

#include <memory>
#include <vector>

// Hands the primitive the GPU buffers of its vertices and indices. Only its first call does something, even
// when it could not provide all of them. False when the primitive doesn't tell how many it has.
bool SetGPGPUBuffers(RurGPGPUPrimitive& primitive);

// Lets the renderer's compute passes run a primitive of the host.
class vGPGPUPrimitiveComputeTask : public vNEComputeTask {
public:
    // The primitive must live as long as the task.
    explicit vGPGPUPrimitiveComputeTask(RurGPGPUPrimitive* primitive) : m_Primitive(primitive) {}

    void Prepare(vPrepareContext* context, void* data) override { m_Primitive->Prepare(context, data); }
    // Not for one primitive from two threads at once: the arguments travel in its context fields.
    void Execute(vExecutionContext* context, void* data, vPrepareContext* prepareContext) override;
    // Keeps the primitive alive, because a request may run after the node has gone.
    vNEComputeTask* Clone() const override;

private:
    RurGPGPUPrimitive* m_Primitive;
    KelReference<RurGPGPUPrimitive> m_Held;  // only of clones
};

// Geometry that the GPU computes itself: primitives and their compute tasks instead of streams.
class vGPGPUGeometry : public vGeometry {
public:
    static vGPGPUGeometry* CreateInstance() { return new vGPGPUGeometry; }

    // Takes a reference.
    void AddPrimitive(RurGPGPUPrimitive* primitive);
    void Push(vPushContext&, vNode3D*) override {}

private:
    vGPGPUGeometry() = default;

    std::vector<KelReference<RurGPGPUPrimitive>> m_Primitives;
    std::vector<std::unique_ptr<vNEComputeTask>> m_Tasks;  // by the same index
};
