#pragma once
#include <cstdint>
#include <optional>

// Settings of a window that draws on one of several displays. Ordinary windows have none.
class RurMultipipeData {
public:
    struct Size {
        int m_Width = 0;
        int m_Height = 0;
    };

    virtual ~RurMultipipeData() = default;
    virtual int GetSensorSynchronisation() const { return m_SensorSynchronisation; }

    bool IsTimeWarp() const { return m_TimeWarp; }
    bool IsSharedDevice() const { return m_SharedDevice; }
    bool IsActive() const { return m_Active; }
    bool AsksForFlag() const { return m_AsksForFlag; }

    bool m_TimeWarp = false;
    bool m_SharedDevice = false;
    bool m_Active = false;
    bool m_AsksForFlag = false;
    int m_Left = 0;
    int m_Top = 0;
    std::optional<Size> m_SecondarySize;
    // 1 while a slave of the virtual window prepares its frame.
    uint8_t m_Flag = 0;
    int m_SensorSynchronisation = 0;
};
