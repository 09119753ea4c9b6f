#pragma once

// The volatile path's part in the engine's start, end and stop.
class vVolModule {
public:
    static bool Initialize();
    static bool Terminate();
    // Drops everything on the GPU; the services themselves stay for the restart.
    static void StopRenderEngine();
};
