#pragma once
#include <OndixKernel/vLifeCycle.h>

// The engine's own steps of start and end, registered by vNELifeCycle beside those of the kernel, the
// renderer and the rasterizer. The life-cycle manager owns them.

// Resource folders and the configuration that chooses the back end.
class vRenderEngineConfigLifeCycle : public ONK::vLifeCycleModule {
public:
    bool Initialize() override;
    bool Terminate() override;
};

// Makes the rasterizer create its device. Also run by itself around an engine stop and restart.
class vNEDeviceCreationLifeCycle : public ONK::vLifeCycleModule {
public:
    bool Initialize() override;
    bool Terminate() override;
};

class vRenderEngineLifeCycle : public ONK::vLifeCycleModule {
public:
    bool Initialize() override;
    bool Terminate() override;
};

// Texture manager, material pool, default resources and shared texture resources.
class vNEBaseLifeCycle : public ONK::vLifeCycleModule {
public:
    bool Initialize() override;
    bool Terminate() override;
};

class vVolLifeCycle : public ONK::vLifeCycleModule {
public:
    bool Initialize() override;
    bool Terminate() override;
};

// The direct path keeps no process-wide services; its place in the order is the host's to rely on.
class vDirectLifeCycle : public ONK::vLifeCycleModule {
public:
    bool Initialize() override { return true; }
    bool Terminate() override { return true; }
};

class vNEMemoryManagerLifeCycle : public ONK::vLifeCycleModule {
public:
    bool Initialize() override;
    bool Terminate() override;
};
