#pragma once
#include <vector>

// A compute program of the host. Its submitter keeps it alive until its job has run.
class RurComputeProgram {
public:
    virtual ~RurComputeProgram() = default;

    // Contexts are the renderer's vPrepareContext and vExecutionContext; they may be null.
    virtual void Prepare(void* prepareContext, void* data) = 0;
    virtual void BeginCompute(void* prepareContext) = 0;
    virtual void Compute(void* data) = 0;

    // Execution context of the frame that runs the program, set before each execution.
    void* m_Context = nullptr;
};

// The compute jobs that wait for the next frame.
class RurGPGPUScheduler {
public:
    struct Job {
        RurComputeProgram* m_Program = nullptr;  // may be null
        void* m_Data = nullptr;
    };

    static RurGPGPUScheduler* GetInstance();
    // Without a scheduler the engine leaves out its compute work.
    static void SetAvailable(bool available);

    void SubmitComputeJob(RurComputeProgram* program, void* data) { m_Jobs.push_back({program, data}); }
    const std::vector<Job>& GetComputeList() const { return m_Jobs; }
    void ClearComputeList() { m_Jobs.clear(); }
    // Runs the jobs in order, outside of any frame: the programs get no context.
    void RunComputeJobs();

private:
    std::vector<Job> m_Jobs;
};
