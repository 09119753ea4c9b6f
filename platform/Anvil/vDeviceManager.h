#pragma once
#include <Windows/Windows.h>

#include <cstdint>
#include "Anvil/vSingleton.h"

// Gives every window the device that draws it. A device is only named by its handle; 0 belongs to a window
// that never draws.
class vDeviceManager : public vSingleton<vDeviceManager> {
public:
    // Also without a window. linkedGPU is 1 when the device shares the GPU link of its virtual window: never
    // here.
    int32_t GetRurRasterizerWindowDevice(HWND window, const RECT& rectangle, bool virtualWindow,
                                         bool immersive, uint32_t& device, int32_t& linkedGPU);
};
