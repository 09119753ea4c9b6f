#include "Anvil/vDeviceManager.h"

#include <atomic>

#include "Anvil/vSingletonDefinition.h"

template class vSingleton<vDeviceManager>;

int32_t vDeviceManager::GetRurRasterizerWindowDevice(HWND, const RECT&, bool, bool, uint32_t& device,
                                                     int32_t& linkedGPU) {
    // Counts on over a stop and restart: windows keep comparing the handles of devices that are gone.
    static std::atomic<uint32_t> s_Last{0};
    device = ++s_Last;
    linkedGPU = 0;
    return 0;
}
