/*
 * Binds the storage of raw buffers to compute primitives and runs the primitives as compute tasks.
 * SetGPGPUBuffers does the binding and notes in the primitive's flags that it is done, so that
 * later calls return at once. vGPGPUGeometry makes one task for each primitive added to it, and
 * the task hands its three contexts to the primitive through fields before it starts Compute.
 */
#include "streams/vGPGPUGeometry.h"

#include <Trowel/KelChecks.h>

#include <utility>

#include "views/vNERawBufferUploads.h"

namespace {

// 0 without data.
uint32_t GetStorage(RurRawBuffer& buffer) {
    uint32_t type = 0;
    if (FAILED(buffer.GetType(type))) {
        Check_TRUE_Failed__("SUCCEEDED(err)");
    }
    // Has to come before the ID is read, which is that of the storage made here.
    CreateRawBufferStorage(buffer);
    return static_cast<l_RurRawBuffer&>(buffer).GetStorageID();
}

void SetVertexBuffers(RurGPGPUPrimitive& primitive, const RurVerticesDescription& vertices, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        const RurVerticesDescription::Component component = vertices.GetComponent(i);
        if (!component.m_RawBuffer) {
            CheckFailure__("Bad Cast : Cannot retrieve RawBuffer");
            continue;
        }
        const uint32_t storage = GetStorage(*component.m_RawBuffer);
        // A storage of 0 is passed over without a report. A failure concerns this component only;
        // the following ones are still bound.
        if (storage && FAILED(primitive.SetVBOID(storage, component.m_VertexComponent))) {
            Check_TRUE_Failed__("SUCCEEDED(err)", "Cannot Set VBO");
        }
    }
}

void SetIndexBuffers(RurGPGPUPrimitive& primitive, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        // Takes over the reference that the call returns, so that it is released at the end of
        // each turn.
        const auto indices =
            KelReference<RurIndicesDescription>::Adopt(primitive.RetrieveIndicesDescription(i));
        RurRawBuffer* const buffer = indices ? indices->GetRawBuffer() : nullptr;
        const uint32_t storage = buffer ? GetStorage(*buffer) : 0;
        if (storage && FAILED(primitive.SetIBOID(storage))) {
            Check_TRUE_Failed__("SUCCEEDED(err)", "Cannot Set IBO");
        }
    }
}

}  // namespace

bool SetGPGPUBuffers(RurGPGPUPrimitive& primitive) {
    if (primitive.m_Flags & RurGPGPUPrimitive::eBuffersDone) {
        return true;
    }
    RurVerticesDescription* description = nullptr;
    if (SUCCEEDED(primitive.GetVerticesDescription(description))) {
        const auto vertices = KelReference<RurVerticesDescription>::Adopt(description);
        uint32_t indexCount = 0;
        uint32_t vertexCount = 0;
        // Both counts are fetched before anything is bound. A failure leaves the flag unset, so
        // that the next call tries again.
        if (FAILED(primitive.GetNumberOfIndicesDescription(indexCount))) {
            Check_TRUE_Failed__("SUCCEEDED(err)", "Cannot retrieve the number of Indices");
            return false;
        }
        if (FAILED(vertices->GetCount(vertexCount))) {
            Check_TRUE_Failed__("SUCCEEDED(err)", "Cannot retrieve the number of Vertex");
            return false;
        }
        SetVertexBuffers(primitive, *vertices, vertexCount);
        SetIndexBuffers(primitive, indexCount);
    }
    // Also reached without a vertices description or when single buffers couldn't be bound: they
    // aren't tried again while the flag is set.
    primitive.m_Flags |= RurGPGPUPrimitive::eBuffersDone;
    return true;
}

void vGPGPUPrimitiveComputeTask::Execute(vExecutionContext* context, void* data,
                                         vPrepareContext* prepareContext) {
    // With A in the field and B passed in, Compute runs with B, and A is back afterwards. The
    // fields belong to the primitive, which clones share, so its runs mustn't overlap.
    void* const before = std::exchange(m_Primitive->m_FirstContext, data);
    m_Primitive->m_SecondContext = context;
    m_Primitive->m_ThirdContext = prepareContext;
    m_Primitive->Compute();
    // The other two stay: the primitive may read them until its next run.
    m_Primitive->m_FirstContext = before;
}

vNEComputeTask* vGPGPUPrimitiveComputeTask::Clone() const {
    auto clone = std::make_unique<vGPGPUPrimitiveComputeTask>(m_Primitive);
    // The clone shares the primitive but holds a reference of its own, so that the primitive lives
    // at least as long as the clone. The caller owns the clone.
    clone->m_Held = KelReference<RurGPGPUPrimitive>(m_Primitive);
    return clone.release();
}

void vGPGPUGeometry::AddPrimitive(RurGPGPUPrimitive* primitive) {
    m_Primitives.emplace_back(primitive);
    m_Tasks.push_back(std::make_unique<vGPGPUPrimitiveComputeTask>(primitive));
    // Points to the task that m_Tasks owns. The task stays in place when m_Tasks grows, but
    // whoever removes it there has to remove this pointer, too.
    m_ComputeTasks.push_back(m_Tasks.back().get());
}
