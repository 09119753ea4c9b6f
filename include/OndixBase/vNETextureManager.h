#pragma once
#include <OndixBase/Export.h>
#include <Windows/HResult.h>

#include <cstdint>

// Engine-wide owner of the textures made from the host's images.
class ONDIXBASE_API vNETextureManager {
public:
    static HRESULT CreateInstance();
    static void DestroyInstance();
    static vNETextureManager* GetInstance();

    // Forgets the texture made from an image; 0 when there is none.
    std::int32_t RemoveTexture(const void* image);
    void Clean();
    void NotifyNewFrame();
};
