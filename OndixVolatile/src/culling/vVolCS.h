#pragma once

// Culling of the host's immediate drawing, on the one worker thread "Culling Render".
class vVolCS {
public:
    // The engine's start and end; on the thread that starts and ends the engine.
    static void StartCullingThread();
    static void StopCullingThread();
    // From an exit path on any thread: nobody waits for a culling task any more.
    static void AbortCulling();
};
