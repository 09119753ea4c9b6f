#pragma once
#include <Anvil/vTextureFormat.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <string>

#include "model/vNEPassSystemResource.h"

class vTextureResource;

// The shape of a render target. The default is a two-dimensional one as large as the back buffer.
struct vNEPassSystemTextureDesc {
    enum class EAccess : uint32_t { Disabled, ReadOnly, ReadWrite, WriteOnly };
    enum class ESizeMode : uint32_t { FixedSize, ScaleParent };
    enum class ETarget : uint32_t { Texture1D, Texture2D, Texture3D, TextureCube };
    enum class EDepthStencilMode : uint8_t { Depth, Stencil, NotStated };
    using enum EAccess;
    using enum ESizeMode;
    using enum ETarget;
    using enum EDepthStencilMode;

    // Two that import a texture are equal when it is the same one, whatever else they say. The
    // depth-stencil mode never counts.
    bool operator==(const vNEPassSystemTextureDesc& other) const;

    // Takes the shape of an imported texture and mends impossible sizes, so that a request compares equal to
    // the target that it made.
    void Normalize();

    bool IsView() const { return !m_ViewOf.empty(); }
    // Slices of an array or volume; a cube counts as one.
    uint32_t GetLayerCount() const { return IsView() ? m_ViewSliceCount : m_Depth; }

    EAccess m_Access = Disabled;
    ESizeMode m_SizeMode = ScaleParent;
    ETarget m_Target = Texture2D;
    std::string m_SizeReference = {};  // the target whose size this one follows; empty is the back buffer
    float m_Width = 1.0f;              // texels of a fixed size, else a factor of the reference's width
    float m_Height = 1.0f;
    uint32_t m_Depth = 1;  // of a volume, else the number of array slices
    uint32_t m_MipLevels = 1;
    uint32_t m_SampleCount = 1;
    vTextureFormat::Type m_Format = vTextureFormat::None;
    uint32_t m_ViewSliceCount = 0;
    uint32_t m_ViewFirstSlice = 0;
    uint32_t m_ViewMipCount = 0;
    uint32_t m_ViewFirstMip = 0;
    vNEPassSystemContext m_Context = vNEPassSystemContext::SharedTemporary;
    std::string m_ViewOf = {};  // the target that this one is a view of; empty for a texture of its own
    bool m_D3DInterop = false;
    ONK::vSmartPtr<vTextureResource> m_ImportedTexture = {};  // a texture from outside the pass system
    EDepthStencilMode m_DepthStencilTextureMode = NotStated;
    uint32_t m_SwapchainID = 0;
};
