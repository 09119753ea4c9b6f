#include "culling/vVolCS.h"

#include <OndixKernel/vThreadUtils.h>
#include <OndixKernel/vWorkerThread.h>

#include <algorithm>
#include <atomic>
#include <utility>

namespace {

ONK::vWorkerThread* s_Worker = nullptr;
std::atomic<bool> s_Stopped{false};

}  // namespace

ONK::vSmartPtr<vVolCS> vVolCS::Create(KelSupport&, KelViewpoint&, vNEMaterialCache&, bool, bool) {
    return new vVolCS;
}

vRecyclePoolRef<vPushContext> vVolCS::PreCull(vRecyclePoolRef<vPushContext> context) {
    for (const auto& listener : m_Listeners) {
        context = listener->PreCull(std::move(context));
    }
    return context;
}

void vVolCS::Cull(vPushContext& context) {
    for (const auto& listener : m_Listeners) {
        listener->Cull(context);
    }
}

void vVolCS::Prepare(vPushContext& context) {
    for (const auto& listener : m_Listeners) {
        listener->Prepare(context);
    }
}

void vVolCS::AddListener(vCullingSystem* system) {
    if (system != nullptr) {
        m_Listeners.emplace_back(system);
    }
}

void vVolCS::RemoveListener(vCullingSystem* system) {
    const auto found = std::ranges::find_if(m_Listeners, [=](const auto& held) { return held == system; });
    if (found != m_Listeners.end()) {
        std::swap(*found, m_Listeners.back());
        m_Listeners.pop_back();
    }
}

void vVolCS::StartCullingThread() {
    s_Worker = new ONK::vWorkerThread;
    s_Worker->RunSingle();
    const auto node = ONK::vTaskNode::CreateNode(*s_Worker);
    node->AddTask(ONK::vTaskDetail::vPooledTask::CreateNode(
        [] { ONK::vThreadUtils::SetThreadName("Culling Render"); }));
}

void vVolCS::StopCullingThread() {
    s_Stopped = true;
    s_Worker->StopThread();
    s_Worker->Join();
    delete s_Worker;
    s_Worker = nullptr;
}

void vVolCS::AbortCulling() {
    s_Stopped = true;
}
