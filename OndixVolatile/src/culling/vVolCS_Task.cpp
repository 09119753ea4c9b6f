/*
 * Starts and ends the worker thread for culling. The hooks for queueing, joining and running a
 * task are empty, so no culling work reaches the thread from here.
 */
#include <Arbor/KelCullingRender.h>
#include <OndixKernel/vThreadUtils.h>
#include <OndixKernel/vWorkerThread.h>

#include <atomic>

#include "culling/vVolCS.h"
#include "culling/vVolCullingFrame.h"

namespace {

ONK::vWorkerThread* s_Worker = nullptr;
std::atomic<bool> s_Stopped{false};

}  // namespace

void vVolCS::_QueueCullingTask() {}
void vVolCS::_JoinCullTask() {}
void vVolCS::_RunCullingTask() {}
void vVolCS::_SetupCullingRender(KelCullingRender*) const {}

KelCullingRender* vVolCS::_CreateHighlightRender(RenderKind) {
    return nullptr;
}

void vVolCS::_WaitAllCullTasks() {}

void vVolCS::StartCullingThread() {
    s_Worker = new ONK::vWorkerThread;
    s_Worker->RunSingle();
    const auto node = ONK::vTaskNode::CreateNode(*s_Worker);
    // Runs as a task because the name has to be set from within the thread itself.
    node->AddTask(ONK::vTaskDetail::vPooledTask::CreateNode(
        [] { ONK::vThreadUtils::SetThreadName("Culling Render"); }));
}

// Needs an earlier StartCullingThread, since the worker is used without a test for null.
void vVolCS::StopCullingThread() {
    s_Stopped = true;
    s_Worker->StopThread();
    // The worker may be deleted only once its thread has ended, and Join waits for that.
    s_Worker->Join();
    delete s_Worker;
    s_Worker = nullptr;
}

// Touches only the atomic flag and leaves the worker alone, so it can be called from any thread
// without waiting.
void vVolCS::AbortCulling() {
    s_Stopped = true;
}
