/*
 * Keeps render buffers in a handle table, each with a colour and a depth texture and, on request,
 * a second depth texture. A texture is either the buffer's own, which it makes and deletes, or one
 * of somebody else's that it just refers to. Changes go through SetTarget, which ends an own
 * texture, and CreateOwnTextures, which fills the gaps left behind. The handle stays valid through
 * this, but texture numbers got earlier may not.
 */
#include "Kiln/vPassResourceManager.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vHandleTable.h>
#include <Anvil/vTextureFormat.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <memory>

namespace {

struct Buffer {
    Buffer() = default;
    // A copy would delete the same own textures a second time.
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;
    ~Buffer() {
        SetTarget(m_Color, 0, 0);
        SetTarget(m_Depth, 0, 0);
        SetTarget(m_ApartDepth, 0, 0);
    }

    // Ends an own texture; 0 leaves none.
    static void SetTarget(vRenderBufferTarget& target, uint32_t texture, uint32_t layer) {
        if (target.m_IsOwn) {
            vGraphicsCore::DeleteTexture(nullptr, target.m_Texture);
        }
        // Texture 0 marks the target as own, to be made later; any other number belongs to
        // somebody else and is never deleted here.
        target = {texture, layer, texture == 0};
    }

    // Makes the own textures that are missing.
    bool CreateOwnTextures() {
        // When the colours fail, the depths aren't tried.
        return _CreateOwnTexture(m_Color, m_Desc.m_ColorFormat) &&
               _CreateOwnTexture(m_Depth, m_Desc.m_DepthFormat);
    }
    // For a change of size or layers. Own textures lose their texels, and those of others stay.
    // The apart depth is dropped but not made again until it is asked for.
    void RenewOwnTextures() {
        for (vRenderBufferTarget* const target : {&m_Color, &m_Depth, &m_ApartDepth}) {
            if (target->m_IsOwn) {
                SetTarget(*target, 0, 0);
            }
        }
        CreateOwnTextures();
    }
    bool CreateApartDepth() { return _CreateOwnTexture(m_ApartDepth, m_Desc.m_DepthFormat); }

    vRenderBuffer::Desc m_Desc;
    vRenderBufferTarget m_Color;
    vRenderBufferTarget m_Depth;
    vRenderBufferTarget m_ApartDepth;

private:
    bool _CreateOwnTexture(vRenderBufferTarget& target, uint32_t format) const {
        // Any texture that is there will do, whoever owns it, so repeated calls make just what is
        // missing.
        if (target.m_Texture != 0) {
            return true;
        }
        // A minimised window has no size, but keeps its buffer.
        vTexture::ResourceDesc desc(vTexture::Type2D, static_cast<vTextureFormat::Type>(format),
                                    vTexture::UsageDefault, std::max(m_Desc.m_Width, 1u),
                                    std::max(m_Desc.m_Height, 1u), std::max(m_Desc.m_Count, 1u), 1, false);
        // A sample count of 0 is taken as 1, like the sizes and the layer count above.
        desc.m_SampleCount = std::max(m_Desc.m_SampleCount, 1u);
        if (!vGraphicsCore::CreateTexture(nullptr, desc, {}, target.m_Texture)) {
            ONK::LogOnce(4, "A picture of %u x %u texels isn't made: there is no memory for it", desc.m_Width,
                         desc.m_Height);
        }
        // The number decides and not the call's result. After a failure it is still 0, so a later
        // call tries again.
        return target.m_Texture != 0;
    }
};

vHandleTable<Buffer>& Buffers() {
    return GetHandleTable<Buffer>();
}

}  // namespace

void vRenderBuffer::FillBackBufferDesc(Desc& desc, uint32_t, uint32_t, uint32_t textureFormat,
                                       uint32_t antiAliasing, uint32_t device, HWND window) {
    // Clears what the caller had in it, so width and height are 0 afterwards and have to be set
    // after this call.
    desc = {};
    const auto format = static_cast<vTextureFormat::Type>(textureFormat);
    if (vTextureFormat::GetInfo(format).IsDepth()) {
        desc.m_DepthFormat = textureFormat;
    } else if (vTextureFormat::GetInfo(format).m_Bytes != 0) {
        desc.m_ColorFormat = textureFormat;
    }
    desc.m_SampleCount = std::max(antiAliasing, 1u);
    desc.m_Device = device;
    desc.m_Window = window;
}

void vPassResourceManager::CreateRenderBuffer(const vRenderBuffer::Desc& desc, uint32_t& handle) {
    CreateRenderBuffer(desc, 0, 0, 0, 0, handle);
}

void vPassResourceManager::CreateRenderBuffer(const vRenderBuffer::Desc& desc, uint32_t texture,
                                              uint32_t layer, uint32_t depthTexture, uint32_t depthLayer,
                                              uint32_t& handle) {
    const auto buffer = std::make_shared<Buffer>();
    buffer->m_Desc = desc;
    Buffer::SetTarget(buffer->m_Color, texture, layer);
    Buffer::SetTarget(buffer->m_Depth, depthTexture, depthLayer);
    // When a texture can't be made, the buffer ends with this function, and its destructor deletes
    // the one that was.
    handle = buffer->CreateOwnTextures() ? Buffers().Add(buffer) : 0;
}

void vPassResourceManager::DeleteRenderBuffer(uint32_t handle) {
    Buffers().Remove(handle);
}

void vPassResourceManager::ResizeRenderBuffer(uint32_t handle, uint32_t width, uint32_t height) {
    const auto buffer = Buffers().Find(handle);
    // The same size returns early, because renewing would throw the texels away.
    if (!buffer || (buffer->m_Desc.m_Width == width && buffer->m_Desc.m_Height == height)) {
        return;
    }
    buffer->m_Desc.m_Width = width;
    buffer->m_Desc.m_Height = height;
    buffer->RenewOwnTextures();
}

// The size that was asked for, not that of the textures: a buffer of 0 x 0 reports 0 although its
// own textures have one texel.
void vPassResourceManager::GetSize(uint32_t handle, uint32_t& width, uint32_t& height) {
    const auto buffer = Buffers().Find(handle);
    width = buffer ? buffer->m_Desc.m_Width : 0;
    height = buffer ? buffer->m_Desc.m_Height : 0;
}

// Size and layer count aren't compared. An unknown handle is never compatible.
bool vPassResourceManager::CheckCompatibility(uint32_t handle, const vRenderBuffer::Desc& desc) {
    const auto buffer = Buffers().Find(handle);
    return buffer && buffer->m_Desc.m_ColorFormat == desc.m_ColorFormat &&
           buffer->m_Desc.m_DepthFormat == desc.m_DepthFormat &&
           buffer->m_Desc.m_SampleCount == desc.m_SampleCount;
}

void vPassResourceManager::ChangeRenderBufferTargets(uint32_t handle, uint32_t texture, uint32_t layer,
                                                     uint32_t depthTexture, uint32_t depthLayer) {
    const auto buffer = Buffers().Find(handle);
    if (!buffer) {
        return;
    }
    // An own texture that stays keeps its texels.
    if (texture != 0 || !buffer->m_Color.m_IsOwn) {
        Buffer::SetTarget(buffer->m_Color, texture, layer);
    }
    if (depthTexture != 0 || !buffer->m_Depth.m_IsOwn) {
        Buffer::SetTarget(buffer->m_Depth, depthTexture, depthLayer);
    }
    // Makes the textures for targets that went back to 0 above.
    buffer->CreateOwnTextures();
}

void vPassResourceManager::SetEyeLayers(uint32_t handle, bool has) {
    const auto buffer = Buffers().Find(handle);
    // Renews just on a real change. The colour target decides for the whole buffer, so with
    // colours of somebody else's an own depth texture isn't changed either.
    if (buffer && buffer->m_Color.m_IsOwn && has != HasEyeLayers(handle)) {
        buffer->m_Desc.m_Count = has ? 2 : 1;
        buffer->RenewOwnTextures();
    }
}

bool vPassResourceManager::HasEyeLayers(uint32_t handle) {
    const auto buffer = Buffers().Find(handle);
    // The count alone isn't enough, as the description may say 2 while the colours are somebody
    // else's.
    return buffer && buffer->m_Color.m_IsOwn && buffer->m_Desc.m_Count == 2;
}

vRenderBufferTarget vPassResourceManager::GetColorTarget(uint32_t handle) {
    const auto buffer = Buffers().Find(handle);
    return buffer ? buffer->m_Color : vRenderBufferTarget();
}

vRenderBufferTarget vPassResourceManager::GetDepthTarget(uint32_t handle) {
    const auto buffer = Buffers().Find(handle);
    return buffer ? buffer->m_Depth : vRenderBufferTarget();
}

// The texture is kept for later calls until a change of size or layers drops it, so ask again
// after one. Texture 0 also means that it couldn't be made.
vRenderBufferTarget vPassResourceManager::GetApartDepthTarget(uint32_t handle) {
    const auto buffer = Buffers().Find(handle);
    return buffer && buffer->CreateApartDepth() ? buffer->m_ApartDepth : vRenderBufferTarget();
}
