#pragma once

// Runs the visualization's clean-up when the host shuts down, at the latest when the process ends.
class KelCleanUpRegistry {
public:
    KelCleanUpRegistry() = delete;

    static void RegisterVisualizationCleanUp(bool (*function)());
    // Makes sure that Run is called at the end of the process. Only the first call does something.
    static void Initialize();
    // The host's shut-down call: runs the function on the calling thread, once.
    static void Run();
};
