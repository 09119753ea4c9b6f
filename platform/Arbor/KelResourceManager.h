#pragma once

// The host's own resources, which it drops when the engine's render part ends. Here the host has none.
class KelResourceManager {
public:
    static KelResourceManager* GetInstance() {
        static KelResourceManager manager;
        return &manager;
    }
    void Clean() {}
    void CleanPixelImageManager() {}
};
