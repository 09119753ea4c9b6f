#pragma once
#include <Windows/Windows.h>

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>
#include "Anvil/vSingleton.h"
#include "Anvil/vTextureFormat.h"

// Video memory of one GPU.
struct vGPUMemoryRecord {
    uint64_t m_Total = 0;
    uint64_t m_Available = 0;
    uint32_t m_Device = 0;
    uint64_t m_Shared = 0;
    uint32_t m_Flags = 0;
};

// Numbers of the window system's colour formats and spaces.
enum EColorFormat : uint32_t {};
enum EColorSpace : uint32_t {};

// One pixel format that a window's back buffer can have.
struct vBackBufferFormat {
    EColorFormat m_ColorFormat{};
    EColorSpace m_ColorSpace{};
    std::optional<vTextureFormat::Type> m_TextureFormat;
    uint8_t m_Flag = 0;
};

// The running rasterizer: while there is none, the render engine is stopped. Created and destroyed by the
// rasterizer's life cycle and by the engine's stop and restart.
class vRasterizerManager : public vSingleton<vRasterizerManager> {
public:
    // mask of the GPUs that share the work, 0 without linked GPUs
    static uint32_t s_SLIVR;

    // Both are known before the engine starts.
    static bool IsSoftwareRasterizer();
    static void SetSoftwareRasterizer(bool software);
    static bool IsOffscreenRasterizer() { return false; }

    // Fills at most eight records.
    void GetMemoryRecords(vGPUMemoryRecord* records, uint32_t& count) const;
    // GPUs count from 1. The record of an unknown one stays as it was.
    void GetMemoryRecord(uint32_t gpu, vGPUMemoryRecord& record) const;
    void SetMemoryRecords(std::vector<vGPUMemoryRecord> records) { m_MemoryRecords = std::move(records); }

    // Memory for ambient occlusion of high quality, in bytes; a total of 0 means unknown.
    struct HQAOMemory {
        uint32_t m_BlockSize = 0;
        uint64_t m_Total = 0;
        uint32_t m_BlocksInUse = 0;
    };
    void GetHQAOMemory(uint32_t& blockSize, uint64_t& total, uint32_t& blocksInUse) const;
    void SetHQAOMemory(const HQAOMemory& memory) { m_HQAOMemory = memory; }

    // The candidates for a window, the same for all.
    void GetBackBufferFormats(HWND window, std::vector<vBackBufferFormat>& formats) const;
    void SetBackBufferFormats(std::vector<vBackBufferFormat> formats) {
        m_BackBufferFormats = std::move(formats);
    }

    void* QueryDevice(uint32_t device, uint32_t value);
    void SetDeviceAnswer(void* answer) { m_DeviceAnswer = answer; }

    void GetInnerWindow(uint32_t value, void* data);
    void SynchronizeSlaves(const std::vector<HWND>& windows);
    void LinkDevices(uint32_t virtualDevice, uint32_t device);
    void EnableRayTracing(bool enable);

    // The last arguments of the calls that have no effect in a process without such hardware.
    struct Record {
        std::pair<uint32_t, void*> m_InnerWindow{};
        std::pair<uint32_t, uint32_t> m_DeviceQuery{};
        std::vector<HWND> m_Slaves;
        std::vector<std::pair<uint32_t, uint32_t>> m_LinkedDevices;  // all of them
        bool m_RayTracing = false;
    };
    const Record& GetRecord() const { return m_Record; }

private:
    std::vector<vGPUMemoryRecord> m_MemoryRecords{{uint64_t{4} << 30, uint64_t{4} << 30, 0, 0, 0}};
    HQAOMemory m_HQAOMemory;
    std::vector<vBackBufferFormat> m_BackBufferFormats{
        {EColorFormat{1}, EColorSpace{0}, vTextureFormat::Type{48}, 0}};
    void* m_DeviceAnswer = nullptr;
    Record m_Record;
};
