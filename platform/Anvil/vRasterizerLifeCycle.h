#pragma once
#include <OndixKernel/vLifeCycle.h>

#include <cstdint>

// Life-cycle module that owns the rasterizer's managers: rasterizer, capabilities and GPU identifiers.
class vRasterizerLifeCycle : public ONK::vLifeCycleModule {
public:
    bool Initialize() override;
    bool Terminate() override;

    // Called from any thread when the process is about to end with the code, which it returns. Everything
    // stays usable, since other threads may still draw.
    static int32_t AbnormalTerminate(int32_t code);
};
