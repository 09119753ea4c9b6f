#include "streams/vGPGPUGeometry.h"

#include <utility>

void vGPGPUPrimitiveComputeTask::Execute(vExecutionContext* context, void* data,
                                         vPrepareContext* prepareContext) {
    void* const before = std::exchange(m_Primitive->m_FirstContext, data);
    m_Primitive->m_SecondContext = context;
    m_Primitive->m_ThirdContext = prepareContext;
    m_Primitive->Compute();
    // The other two stay: the primitive may read them until its next run.
    m_Primitive->m_FirstContext = before;
}

vNEComputeTask* vGPGPUPrimitiveComputeTask::Clone() const {
    auto clone = std::make_unique<vGPGPUPrimitiveComputeTask>(m_Primitive);
    clone->m_Held = KelReference<RurGPGPUPrimitive>(m_Primitive);
    return clone.release();
}

void vGPGPUGeometry::AddPrimitive(RurGPGPUPrimitive* primitive) {
    m_Primitives.emplace_back(primitive);
    m_Tasks.push_back(std::make_unique<vGPGPUPrimitiveComputeTask>(primitive));
    m_ComputeTasks.push_back(m_Tasks.back().get());
}
