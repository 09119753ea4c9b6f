/*
 * Keeps values about GPU memory and window formats that callers can set, and hands out copies of
 * them. Calls aimed at devices and windows do no hardware work: they store their arguments in one
 * record that GetRecord exposes. The software switch is static, so it can be used without an
 * instance.
 */
#include "Anvil/vRasterizerManager.h"

#include <algorithm>
#include <atomic>
#include <cstddef>

#include "Anvil/vSingletonDefinition.h"

template class vSingleton<vRasterizerManager>;

namespace {

// Constant-initialised, so it is valid even for code that runs before dynamic initialisation.
constinit std::atomic<bool> s_Software = false;

}  // namespace

constinit uint32_t vRasterizerManager::s_SLIVR = 0;

bool vRasterizerManager::IsSoftwareRasterizer() {
    return s_Software;
}

void vRasterizerManager::SetSoftwareRasterizer(bool software) {
    s_Software = software;
}

void vRasterizerManager::GetMemoryRecords(vGPUMemoryRecord* records, uint32_t& count) const {
    // The incoming count is ignored; with ten stored records the array needs room for eight.
    count = static_cast<uint32_t>(std::min<size_t>(m_MemoryRecords.size(), 8));
    std::copy_n(m_MemoryRecords.begin(), count, records);
}

void vRasterizerManager::GetMemoryRecord(uint32_t gpu, vGPUMemoryRecord& record) const {
    // Without the test for 0, gpu - 1 would wrap to a huge index.
    if (gpu >= 1 && gpu <= m_MemoryRecords.size()) {
        record = m_MemoryRecords[gpu - 1];
    }
}

void vRasterizerManager::GetHQAOMemory(uint32_t& blockSize, uint64_t& total, uint32_t& blocksInUse) const {
    blockSize = m_HQAOMemory.m_BlockSize;
    total = m_HQAOMemory.m_Total;
    blocksInUse = m_HQAOMemory.m_BlocksInUse;
}

void vRasterizerManager::GetBackBufferFormats(HWND, std::vector<vBackBufferFormat>& formats) const {
    formats = m_BackBufferFormats;
}

void* vRasterizerManager::QueryDevice(uint32_t device, uint32_t value) {
    m_Record.m_DeviceQuery = {device, value};
    return m_DeviceAnswer;
}

void vRasterizerManager::GetInnerWindow(uint32_t value, void* data) {
    m_Record.m_InnerWindow = {value, data};
}

void vRasterizerManager::SynchronizeSlaves(const std::vector<HWND>& windows) {
    m_Record.m_Slaves = windows;
}

void vRasterizerManager::LinkDevices(uint32_t virtualDevice, uint32_t device) {
    // Appends, while the other calls replace what they stored before.
    m_Record.m_LinkedDevices.emplace_back(virtualDevice, device);
}

void vRasterizerManager::EnableRayTracing(bool enable) {
    m_Record.m_RayTracing = enable;
}
