/*
 * Queues render requests and executes them later in the order they came. Render puts a request in
 * the recorded list, and ExecuteRequests swaps that list into the running one, so requests that
 * arrive meanwhile wait. Each running request that has a scene and isn't aborted gets a push
 * context, which goes through culling, preparation and the passes of its program while the frame
 * recorder notes the outcomes. One process-wide manager holds the shared state; its lock flag
 * turns away nested executions and delays functions given to CallUnlocked. When the lock ends,
 * finished requests are emptied and kept for CreateRequest.
 */
#include "Kiln/vRenderManager.h"

#include "Kiln/vCaptureDescription.h"
#include "Kiln/vFrameCapture.h"
#include "Kiln/vFrameRecorder.h"
#include "Kiln/vPass.h"
#include "Kiln/vPassProgram.h"
#include "Kiln/vPassSystemRuntime.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vRenderMatrix.h"
#include "Kiln/vRenderRequest.h"
#include "Kiln/vRetiredHandles.h"
#include "Kiln/vScene.h"
#include "Kiln/vShadowMaps.h"

#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelBaseUnknown.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <array>
#include <functional>
#include <utility>
#include <vector>

namespace {

using Context = vRecyclePoolRef<vPushContext>;
using Outcome = vFrameRecord::Outcome;

struct RecordedRequest {
    uint32_t m_Id = 0;
    bool m_IsAborted = false;  // only while it waits in a running execution
    vRenderRequest m_Request;
};

struct Manager {
    std::vector<RecordedRequest> m_Recorded;
    std::vector<RecordedRequest> m_Running;
    std::vector<vRenderRequest> m_Unused;
    // Stays valid during a run because m_Running doesn't change size then: Render adds to
    // m_Recorded, and AbortRequest just sets a flag here.
    const RecordedRequest* m_Current = nullptr;  // of m_Running
    std::vector<std::function<void()>> m_Delayed;
    size_t m_MostRequests = 0;  // that ran together, and so were in use at once
    uint32_t m_LastId = 0;
    bool m_IsLocked = false;
    bool m_HasFrameBegun = false;  // the record holds the first execution of the frame
    vRecyclePool<vPushContext> m_Contexts;
    vFrameRecorder m_Recorder;
};

// Never destroyed: culled frames give their contexts back during exit too.
Manager& GetManager() {
    static Manager& s_Manager = *new Manager;
    return s_Manager;
}

// Opens the manager again however the execution ends.
class Lock {
public:
    explicit Lock(Manager& manager) : m_Manager(manager) { m_Manager.m_IsLocked = true; }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;
    ~Lock() {
        // What the requests held may end with them and abort others.
        std::vector<RecordedRequest> finished = std::exchange(m_Manager.m_Running, {});
        m_Manager.m_IsLocked = false;
        for (RecordedRequest& recorded : finished) {
            recorded.m_Request.Clear();
            if (m_Manager.m_Unused.size() < m_Manager.m_MostRequests) {
                m_Manager.m_Unused.push_back(std::move(recorded.m_Request));
            }
        }
        finished.clear();
        // The emptied list goes back for the sake of its capacity, unless m_Running is in use
        // again.
        if (m_Manager.m_Running.empty()) {
            m_Manager.m_Running.swap(finished);
        }
        // The flag is already off here, so a function that calls CallUnlocked again has its inner
        // function run at once.
        for (const std::function<void()>& function : std::exchange(m_Manager.m_Delayed, {})) {
            function();
        }
    }

private:
    Manager& m_Manager;
};

// While the host draws, it may let go of anything that is drawn.
class RunningScope {
public:
    RunningScope(Manager& manager, const RecordedRequest& recorded)
        : m_Manager(manager), m_Owners(recorded.m_Request.m_Owners) {
        m_Manager.m_Current = &recorded;
        for (const KelBaseUnknown* const owner : m_Owners) {
            if (owner != nullptr) {
                owner->AddRef();
            }
        }
    }
    RunningScope(const RunningScope&) = delete;
    RunningScope& operator=(const RunningScope&) = delete;
    ~RunningScope() {
        // Cleared before the owners are released: an owner that dies from its Release may abort
        // this request, and AbortRequest would return false while it is still the current one.
        m_Manager.m_Current = nullptr;
        for (const KelBaseUnknown* const owner : m_Owners) {
            if (owner != nullptr) {
                owner->Release();
            }
        }
    }

private:
    Manager& m_Manager;
    const std::array<const KelBaseUnknown*, 3> m_Owners;
};

// Lets the scene's culling systems choose what is drawn now, and cull. Gives the context to be drawn.
Context Cull(const vScene& scene, Context context) {
    // The systems all choose before the first one culls, because PreCull may hand back another
    // context and Cull must work on the one that is drawn.
    for (const auto& system : scene.GetCullingSystems()) {
        context = system->PreCull(context);
    }
    for (const auto& system : scene.GetCullingSystems()) {
        system->Cull(*context);
    }
    return context;
}

void Prepare(const vScene& scene, vPushContext& context) {
    for (const vPassEntry& entry : context.m_Passes) {
        entry.m_DisplayList->Clear();
    }
    for (const auto& system : scene.GetCullingSystems()) {
        system->Prepare(context);
    }
}

Outcome RunPass(vPushContext& context, const vPassProgram::Step& step) {
    if (!step.m_Pass) {
        return Outcome::UnknownAction;
    }
    if (context.IsSkipped(context.GetCurrentPass())) {
        return Outcome::SkipFlag;
    }
    if (context.m_Passes[context.GetCurrentPass()].m_IsKept) {
        return Outcome::Kept;
    }
    // Camera 0 is also what a pass without camera says.
    if (step.m_CameraIndex >= context.m_Cameras.size() &&
        (step.m_CameraIndex != 0 || step.m_Pass->TakesElements())) {
        // With 2 cameras, index 2 ends here for every pass. With no camera, index 0 ends here just
        // for a pass that takes elements; another one still executes.
        return Outcome::BadCamera;
    }
    return step.m_Pass->Execute(context, *step.m_Desc);
}

void RunPasses(vFrameRecorder& recorder, vPushContext& context) {
    const std::vector<vPassProgram::Step>& steps = context.GetProgram()->m_Steps;
    for (size_t i = 0; i < steps.size(); ++i) {
        const uint32_t tasksBefore = context.GetExecutedTaskCount();
        // RunPass reads the pass number from the context, so it must be set first. Step i and
        // m_Passes[i] belong to the same pass.
        context.SetCurrentPass(static_cast<uint32_t>(i));
        const Outcome outcome = RunPass(context, steps[i]);
        vFrameRecord::Pass& record = recorder.AddPass(*steps[i].m_Desc, outcome, steps[i].m_CameraIndex);
        // The context keeps a running count, so a pass gets the difference: 3 before and 5 after
        // make 2.
        record.m_ComputeTasks = context.GetExecutedTaskCount() - tasksBefore;
        if (outcome == Outcome::Run) {
            recorder.AddPackets(*context.m_Passes[i].m_DisplayList);
            recorder.AddParameters(*steps[i].m_Desc, context);
        }
    }
}

void Draw(Manager& manager, const vRenderRequest& request, vFrameRecord::Request& record) {
    Context context = manager.m_Contexts.Acquire();
    context->Begin(request);
    if (!context->GetProgram()) {
        ONK::LogOnce(4, "Nothing is drawn: there is no group %d of passes",
                     static_cast<int>(request.m_PassIndex));
        return;
    }
    if (request.m_PassThrough) {
        request.m_PassThrough->Update();
    }
    // Culling may replace the context, so program, runtime and passes are read from the returned
    // one.
    context = Cull(*request.m_Scene, std::move(context));
    manager.m_Recorder.SetGroup(record, context->GetProgram()->m_Group);
    if (context->m_NothingToDraw != 0) {
        record.m_NothingToDraw = true;
        return;
    }
    Prepare(*request.m_Scene, *context);
    // The request is attached just for the shadow maps and the passes and taken off again below,
    // since another reference can keep the context beyond this call.
    context->SetRequest(&request);
    context->GetRuntime()->GetShadowMaps().FindChanges(*context);
    RunPasses(manager.m_Recorder, *context);
    context->SetRequest(nullptr);
}

void RunRequests(Manager& manager, bool isInFrame) {
    // After BeginFrame, two in-frame executions give false, then true: the second adds to the
    // record of the first. An execution with isInFrame false gives false and resets the flag, so
    // the next in-frame one starts a new record.
    const bool continues = std::exchange(manager.m_HasFrameBegun, isInFrame) && isInFrame;
    manager.m_Recorder.BeginFrame(vGraphicsCore::GetCurrentFrameIndex(), continues);
    for (const RecordedRequest& recorded : manager.m_Running) {
        // An earlier request of this loop can have caused the abort, so the flag is read just
        // before each run.
        if (recorded.m_IsAborted) {
            continue;
        }
        vFrameRecord::Request& record = manager.m_Recorder.AddRequest(recorded.m_Id, recorded.m_Request);
        if (recorded.m_Request.m_Scene) {
            const RunningScope scope(manager, recorded);
            Draw(manager, recorded.m_Request, record);
        }
    }
    manager.m_Recorder.EndFrame();
    if (!continues) {
        vCmdGroupManager::EndFrame();  // what was recorded stays readable
    }
}

void Signal(vSyncedCaptureDescription& capture) {
    {
        // A waiter that tests m_Ready under the same mutex can't miss the change between its test
        // and its sleep.
        const std::lock_guard lock(capture.m_Mutex);
        capture.m_Ready = true;
    }
    capture.m_Condition.notify_all();
}

}  // namespace

bool vRenderManager::IsLocked() {
    return GetManager().m_IsLocked;
}

vRenderRequest vRenderManager::CreateRequest() {
    std::vector<vRenderRequest>& unused = GetManager().m_Unused;
    if (unused.empty()) {
        return {};
    }
    vRenderRequest request = std::move(unused.back());
    unused.pop_back();
    return request;
}

uint32_t vRenderManager::Render(const vRenderRequest& request) {
    return Render(vRenderRequest(request));
}

uint32_t vRenderManager::Render(vRenderRequest&& request) {
    Manager& manager = GetManager();
    constexpr uint32_t kNoRequest = 0xFFFFFFFF;
    // 0xFFFFFFFE is followed by 1, so neither 0xFFFFFFFF nor 0 is given out.
    if (++manager.m_LastId == kNoRequest) {
        manager.m_LastId = 1;
    }
    manager.m_Recorded.push_back({manager.m_LastId, false, std::move(request)});
    return manager.m_LastId;
}

void vRenderManager::ExecuteRequests(vCaptureDescription* capture, vSyncedCaptureDescription* syncedCapture,
                                     bool isInFrame) {
    Manager& manager = GetManager();
    if (manager.m_IsLocked) {
        return;
    }
    const Lock lock(manager);
    // Requests that come while these run wait for the next execution.
    manager.m_Running.swap(manager.m_Recorded);
    manager.m_MostRequests = std::max(manager.m_MostRequests, manager.m_Running.size());
    manager.m_Unused.reserve(manager.m_MostRequests);  // the lock's end needs no memory
    const bool hasScene = std::ranges::any_of(manager.m_Running, [](const RecordedRequest& recorded) {
        return !recorded.m_IsAborted && recorded.m_Request.m_Scene;
    });
    // A capture alone only reads, and leaves the record of what it reads.
    if (hasScene || capture == nullptr) {
        RunRequests(manager, isInFrame);
    }
    if (capture != nullptr && !manager.m_Running.empty()) {
        // The last request names the frame buffer to read, also when it has no scene and so drew
        // nothing.
        ReadFrameBuffer(manager.m_Running.back().m_Request.m_FrameBuffer, *capture);
    }
    if (syncedCapture != nullptr) {
        Signal(*syncedCapture);
    }
    vRenderMatrix::EndFrame();
    // Without a scene the frame index stays as it is. Otherwise it moves on after RunRequests,
    // which has used it for the record.
    if (hasScene) {
        vGraphicsCore::AdvanceFrame();
    }
    vRetiredHandles::EndFrame();
}

void vRenderManager::BeginFrame() {
    GetManager().m_HasFrameBegun = false;
}

bool vRenderManager::AbortRequest(uint32_t id) {
    Manager& manager = GetManager();
    if (manager.m_Current != nullptr && manager.m_Current->m_Id == id) {
        return false;
    }
    std::erase_if(manager.m_Recorded, [id](const RecordedRequest& request) { return request.m_Id == id; });
    for (RecordedRequest& request : manager.m_Running) {
        // Marked instead of erased, because RunRequests may be walking over this list.
        request.m_IsAborted |= request.m_Id == id;
    }
    return true;
}

void vRenderManager::CallUnlocked(std::function<void()> function) {
    if (Manager& manager = GetManager(); manager.m_IsLocked) {
        manager.m_Delayed.push_back(std::move(function));
    } else {
        function();
    }
}

void vRenderManager::ClearStateContextes() {
    GetManager().m_Contexts.Trim();
}

void vRenderManager::Destroy() {
    GetManager().m_Recorded.clear();
    GetManager().m_Unused.clear();
    ClearStateContextes();
}

const vFrameRecord& vRenderManager::GetFrameRecord() {
    return GetManager().m_Recorder.GetRecord();
}

void vRenderManager::SetPacketRecording(bool isOn) {
    GetManager().m_Recorder.SetPacketRecording(isOn);
}
