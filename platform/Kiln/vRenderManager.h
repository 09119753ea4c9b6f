#pragma once
#include <cstdint>
#include <functional>

class vRenderRequest;
struct vCaptureDescription;
class vFrameRecord;
struct vSyncedCaptureDescription;

// Records what viewpoints want drawn and executes it frame by frame. The state is the process's: every object
// of this class means the same manager, which works again after Destroy. Main thread.
class vRenderManager {
public:
    // True while requests execute: then nothing may be recorded or captured.
    static bool IsLocked();

    // An empty request. It has the memory of one that has run, so that an unchanged frame needs no new
    // memory.
    static vRenderRequest CreateRequest();
    // Keeps the request until it has run and gives its id, never 0xFFFFFFFF. Nothing is drawn yet.
    static uint32_t Render(vRenderRequest&& request);
    static uint32_t Render(const vRenderRequest& request);
    // Runs every recorded request in order. Both descriptions may be null. isInFrame: for the record, the
    // execution belongs to the same frame as the others since BeginFrame; else it is a frame of its own.
    static void ExecuteRequests(vCaptureDescription* capture, vSyncedCaptureDescription* syncedCapture,
                                bool isInFrame = false);
    static void BeginFrame();
    // Drops a request that hasn't run; an unknown id does nothing. False for the one that runs now: what it
    // uses must live on.
    static bool AbortRequest(uint32_t id);
    // Calls the function now or, while requests execute, after them and in the order of the calls. For what
    // takes away things that all requests use.
    static void CallUnlocked(std::function<void()> function);

    // Gives back the memory of push contexts that nobody refers to.
    static void ClearStateContextes();
    // Drops the recorded requests too.
    static void Destroy();

    // What the last frame did; a capture leaves it as it is.
    static const vFrameRecord& GetFrameRecord();
    // Whether the record holds the draws of each pass. On by default.
    static void SetPacketRecording(bool isOn);
};
