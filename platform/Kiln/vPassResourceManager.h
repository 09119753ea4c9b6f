#pragma once
#include <Windows/Windows.h>

#include <cstdint>

// Description of a render buffer.
struct vRenderBuffer {
    struct Desc {
        std::uint32_t m_Device = 0;
        std::uint32_t m_ColorFormat = 5;
        std::uint32_t m_DepthFormat = 48;
        std::uint32_t m_SampleCount = 1;
        std::uint32_t m_Width = 0;
        std::uint32_t m_Height = 0;
        std::uint32_t m_Count = 1;
        HWND m_Window = nullptr;
        // Of a headset's compositor
        void* m_Session = nullptr;
        std::uint32_t m_SwapchainSize[2] = {};
        const void* m_ImageDesc = nullptr;
    };

    // For the back buffer of a window. Texture format 0 leaves the usual formats; another one replaces that
    // of the colours, or of the depths when it is a depth format.
    static void FillBackBufferDesc(Desc& desc, std::uint32_t colorFormat, std::uint32_t colorSpace,
                                   std::uint32_t textureFormat, std::uint32_t antiAliasing,
                                   std::uint32_t device, HWND window);
};

// A texture that a render buffer draws into.
struct vRenderBufferTarget {
    std::uint32_t m_Texture = 0;
    std::uint32_t m_Layer = 0;
    bool m_IsOwn = true;  // made and deleted by the render buffer
};

// Render buffers: a colour and a depth texture under one handle, which stays the same while they change.
// Handle 0 is none. Main thread.
class vPassResourceManager {
public:
    // The handle is 0 when memory or the description doesn't allow it.
    static void CreateRenderBuffer(const vRenderBuffer::Desc& desc, std::uint32_t& handle);
    // Over textures of others; 0 = a texture of its own.
    static void CreateRenderBuffer(const vRenderBuffer::Desc& desc, std::uint32_t texture,
                                   std::uint32_t layer, std::uint32_t depthTexture, std::uint32_t depthLayer,
                                   std::uint32_t& handle);
    static void DeleteRenderBuffer(std::uint32_t handle);

    static void ResizeRenderBuffer(std::uint32_t handle, std::uint32_t width, std::uint32_t height);
    static void GetSize(std::uint32_t handle, std::uint32_t& width, std::uint32_t& height);
    // Whether formats and sample count are those of the description.
    static bool CheckCompatibility(std::uint32_t handle, const vRenderBuffer::Desc& desc);
    static void ChangeRenderBufferTargets(std::uint32_t handle, std::uint32_t texture, std::uint32_t layer,
                                          std::uint32_t depthTexture, std::uint32_t depthLayer);

    // What requests and captures name it by. The same number, so that it outlives a change of the textures.
    static std::uint32_t GetFramebuffer(std::uint32_t handle) { return handle; }

    // Texture 0 for an unknown handle.
    static vRenderBufferTarget GetColorTarget(std::uint32_t handle);
    static vRenderBufferTarget GetDepthTarget(std::uint32_t handle);
};
