#pragma once

// Watches the video memory and takes unused geometry off the GPU.
class vNEMemoryManager {
public:
    static void CreateInstance();
    static void DestroyInstance();
    static vNEMemoryManager* GetInstance();
};
