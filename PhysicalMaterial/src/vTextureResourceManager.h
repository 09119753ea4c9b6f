#pragma once

// Engine-wide table of textures shared by all images with equal pixels.
class vTextureResourceManager {
public:
    static bool CreateInstance();
    static void DestroyInstance();
    static vTextureResourceManager* GetInstance();
};
