#pragma once
#include <OndixKernel/vLifeCycle.h>

// Owns the resource manager: it starts before and ends after everything that loads.
class vResourceManagerLifeCycle : public ONK::vLifeCycleModule {
public:
    bool Initialize() override;
    bool Terminate() override;
};

// Holds the renderer's place in the order. It starts after the render engine has registered its semantics,
// passes and loaders and ends before that frees its textures and buffers, so it touches none of them.
class vRendererLifeCycle : public ONK::vLifeCycleModule {
public:
    bool Initialize() override { return true; }
    bool Terminate() override { return true; }
};
