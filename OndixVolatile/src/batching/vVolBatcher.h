#pragma once

// Collects the many small draws of the host's immediate drawing into few large streams. Main thread.
class vVolBatcher {
public:
    static vVolBatcher* GetInstance() {
        static vVolBatcher s_Instance;
        return &s_Instance;
    }

    // At the end of every render request; only the first one of a frame counts.
    void NotifyNewGPUFrame() {}

private:
    vVolBatcher() = default;
};
