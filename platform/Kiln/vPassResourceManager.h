#pragma once
#include <Windows/Windows.h>

#include <cstdint>

// Description of a render buffer.
struct vRenderBuffer {
    struct Desc {
        uint32_t m_Device = 0;
        uint32_t m_ColorFormat = 5;
        uint32_t m_DepthFormat = 48;
        uint32_t m_SampleCount = 1;
        uint32_t m_Width = 0;
        uint32_t m_Height = 0;
        uint32_t m_Count = 1;  // of layers: 2 have a picture for each eye
        HWND m_Window = nullptr;
        // Of a headset's compositor
        void* m_Session = nullptr;
        uint32_t m_SwapchainSize[2] = {};
        const void* m_ImageDesc = nullptr;
    };

    // For the back buffer of a window. Texture format 0 leaves the usual formats; another one replaces that
    // of the colours, or of the depths when it is a depth format.
    static void FillBackBufferDesc(Desc& desc, uint32_t colorFormat, uint32_t colorSpace,
                                   uint32_t textureFormat, uint32_t antiAliasing, uint32_t device,
                                   HWND window);
};

// A texture that a render buffer draws into.
struct vRenderBufferTarget {
    uint32_t m_Texture = 0;
    uint32_t m_Layer = 0;
    bool m_IsOwn = true;  // made and deleted by the render buffer
};

// Render buffers: a colour and a depth texture under one handle, which stays the same while they change.
// Handle 0 is none. Main thread.
class vPassResourceManager {
public:
    // The handle is 0 when memory or the description doesn't allow it.
    static void CreateRenderBuffer(const vRenderBuffer::Desc& desc, uint32_t& handle);
    // Over textures of others; 0 = a texture of its own.
    static void CreateRenderBuffer(const vRenderBuffer::Desc& desc, uint32_t texture, uint32_t layer,
                                   uint32_t depthTexture, uint32_t depthLayer, uint32_t& handle);
    static void DeleteRenderBuffer(uint32_t handle);

    static void ResizeRenderBuffer(uint32_t handle, uint32_t width, uint32_t height);
    static void GetSize(uint32_t handle, uint32_t& width, uint32_t& height);
    // Whether formats and sample count are those of the description.
    static bool CheckCompatibility(uint32_t handle, const vRenderBuffer::Desc& desc);
    static void ChangeRenderBufferTargets(uint32_t handle, uint32_t texture, uint32_t layer,
                                          uint32_t depthTexture, uint32_t depthLayer);

    // What requests and captures name it by. The same number, so that it outlives a change of the textures.
    static uint32_t GetFramebuffer(uint32_t handle) { return handle; }

    // Whether own textures have a layer for each eye. Those of others stay as they are.
    static void SetEyeLayers(uint32_t handle, bool has);
    static bool HasEyeLayers(uint32_t handle);

    // Texture 0 for an unknown handle.
    static vRenderBufferTarget GetColorTarget(uint32_t handle);
    static vRenderBufferTarget GetDepthTarget(uint32_t handle);
    // A second one, which stays apart from the first; made when it is first asked for.
    static vRenderBufferTarget GetApartDepthTarget(uint32_t handle);
};
