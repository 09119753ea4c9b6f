#pragma once
#include <Anvil/vTextureFormat.h>

#include <cstdint>

// Description of a texture shared with another graphics API; recorded.
struct vInteropTexture {
    struct Desc {
        uint32_t m_Width = 0;
        uint32_t m_Height = 0;
        uint32_t m_Depth = 1;
        vTextureFormat::Type m_Format = vTextureFormat::None;
        uint32_t m_SharedHandle = 0;
        uint64_t m_Value = 0;
        uint16_t m_Flags = 0;
    };
};

// Textures shared with another API: no such API exists here, so the calls are only recorded.
class vInteropDevice {
public:
    static void DeleteInteropTexture(uint32_t handle);
    static void Lock(const uint32_t* handles, uint32_t count);
    static void Unlock(const uint32_t* handles, uint32_t count);

    static bool IsLocked(uint32_t handle);
};
