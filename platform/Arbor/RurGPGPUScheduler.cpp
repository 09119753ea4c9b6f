/*
 * Queues compute jobs in one shared scheduler. Making it unavailable only hides it: jobs already
 * waiting are still there when it is available again.
 */
#include <Arbor/RurGPGPUScheduler.h>

#include <cstddef>

namespace {

bool s_Available = true;

}  // namespace

RurGPGPUScheduler* RurGPGPUScheduler::GetInstance() {
    static RurGPGPUScheduler scheduler;
    return s_Available ? &scheduler : nullptr;
}

void RurGPGPUScheduler::SetAvailable(bool available) {
    s_Available = available;
}

void RurGPGPUScheduler::RunComputeJobs() {
    // By index: a program may submit further jobs.
    for (size_t i = 0; i < m_Jobs.size(); ++i) {
        // Copied, since a job submitted by the program can reallocate the list and leave a
        // reference dangling.
        const Job job = m_Jobs[i];
        if (job.m_Program) {
            job.m_Program->m_Context = nullptr;
            job.m_Program->Prepare(nullptr, job.m_Data);
            job.m_Program->BeginCompute(nullptr);
            job.m_Program->Compute(job.m_Data);
        }
    }
}
