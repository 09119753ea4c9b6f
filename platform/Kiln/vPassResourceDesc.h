#pragma once
#include <Anvil/vTextureFormat.h>

#include <cstdint>
#include <string_view>

// One entry of the "Textures" text's resources, compared whole: persistent ones keep their memory only while
// nothing in it changes. The texts live as long as the description that the entry came from.
struct vPassResourceDesc {
    enum class Type : uint8_t { RenderTarget, Texture, TextureBuffer, UnorderedBuffer, AS, DLSS };
    enum class Target : uint8_t { Texture1D, Texture2D, Texture3D, TextureCube };
    enum class SizeMode : uint8_t { FixedSize, ScaleParent };
    enum class Context : uint8_t {
        SharedTemporary,
        Global,
        PassSystemRuntimePersistent,
        BackBufferPersistent
    };
    enum class Access : uint8_t { Disabled, ReadOnly, ReadWrite, WriteOnly };
    enum class DepthStencilMode : uint8_t { Depth, Stencil, NotStated };

    bool operator==(const vPassResourceDesc&) const = default;

    std::string_view m_Name;
    Type m_Type = Type::RenderTarget;
    Context m_Context = Context::SharedTemporary;
    Access m_Access = Access::Disabled;

    // Render targets
    vTextureFormat::Type m_Format = vTextureFormat::None;
    Target m_Target = Target::Texture2D;
    SizeMode m_SizeMode = SizeMode::ScaleParent;
    std::string_view m_SizeReference;  // empty: the back buffer
    float m_Width = 1;                 // texels, or a factor of the reference's
    float m_Height = 1;
    uint32_t m_Depth = 1;  // or layers
    uint32_t m_MipLevels = 1;
    uint32_t m_SampleCount = 1;
    std::string_view m_ViewOf;  // empty: a texture of its own
    uint32_t m_ViewFirstSlice = 0;
    uint32_t m_ViewFirstMip = 0;
    uint32_t m_ViewSliceCount = 0;  // 0: all
    uint32_t m_ViewMipCount = 0;
    bool m_D3DInterop = false;
    DepthStencilMode m_DepthStencilMode = DepthStencilMode::NotStated;
    uint32_t m_SwapchainId = 0;

    // Textures
    std::string_view m_File;
    bool m_GenerateMips = false;

    // Buffers
    uint32_t m_Size = 0;              // bytes
    std::string_view m_BufferFormat;  // free text

    // Super-resolution features
    uint32_t m_InputWidth = 0;
    uint32_t m_InputHeight = 0;
    uint32_t m_OutputWidth = 0;
    uint32_t m_OutputHeight = 0;
    bool m_HDRMode = false;
    bool m_ExtraSharpness = false;
    uint32_t m_PerformanceMode = 0;
};
