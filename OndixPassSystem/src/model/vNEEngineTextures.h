#pragma once
#include <OndixKernel/vPointers.h>

class IRurTexture;
class vTextureResource;
using IRurTexturePtr = ONK::vSmartPtr<IRurTexture>;

// What the pass system needs of the engine's textures, so that it knows nothing else of the engine. The
// render engine implements it and sets the one instance while it runs.
class vNEEngineTextures {
public:
    // Null before the render engine has started and after it stopped.
    static vNEEngineTextures* GetInstance() { return s_Instance; }
    static void SetInstance(vNEEngineTextures* instance) { s_Instance = instance; }

    virtual ~vNEEngineTextures() = default;
    // The renderer texture behind a host texture; empty while that has none.
    virtual ONK::vSmartPtr<vTextureResource> GetResource(const IRurTexturePtr& texture) = 0;
    // The texture of that name, loaded or built when needed.
    virtual ONK::vSmartPtr<vTextureResource> CreateTexture(const char* name) = 0;

private:
    static inline vNEEngineTextures* s_Instance = nullptr;
};
