#pragma once
#include <Arbor/RurGPGPUScheduler.h>
#include <Kiln/vNEComputeTask.h>

// Runs one job of the host's scheduler in a frame. Belongs to the request of the viewpoint that draws it;
// the program stays the submitter's.
class vNEGPGPUComputeTask final : public vNEComputeTask {
public:
    explicit vNEGPGPUComputeTask(const RurGPGPUScheduler::Job& job) : m_Job(job) {}

    void Prepare(vPrepareContext* context, void* data) override { m_Job.m_Program->Prepare(context, data); }
    void Execute(vExecutionContext* context, void* data, vPrepareContext* prepareContext) override {
        m_Job.m_Program->m_Context = context;
        m_Job.m_Program->BeginCompute(prepareContext);
        m_Job.m_Program->Compute(data != nullptr ? data : m_Job.m_Data);
    }
    vNEComputeTask* Clone() const override { return new vNEGPGPUComputeTask(m_Job); }

private:
    const RurGPGPUScheduler::Job m_Job;
};
