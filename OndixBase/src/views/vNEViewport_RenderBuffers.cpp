/*
 * Creates, replaces and resizes the buffers behind m_FirstBuffer and m_SecondBuffer. Helpers fill
 * a description from a size, a target texture, the window's formats or the OpenXR compositor. The
 * Create methods delete the former buffer, create the new one and call _MoveViewpoints, which
 * hands out whatever GetRenderBuffer returns, so the handle has to be stored before that call.
 * Retarget differs: it keeps the buffer when it can, and otherwise deletes it only once its
 * successor exists.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelSupport.h>
#include <Kiln/vPassResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <Visor/vOpenXRCompositor.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "views/vNEViewport.h"

// The buffers that the viewport's viewpoints draw to.

namespace {

uint32_t GetDepthFormat() {
    constexpr uint32_t usual = 48;
    constexpr uint32_t fallback = 46;
    // Stays false without a capabilities manager, so the fallback is used when support is unknown.
    bool isSupported = false;
    if (const auto* const capabilities = vCapabilitiesManager::GetInstance()) {
        capabilities->IsImageFormatSupported(usual, isSupported);
    }
    return isSupported ? usual : fallback;
}

vRenderBuffer::Desc DescribeColorBuffer(uint32_t device, uint32_t width, uint32_t height, bool isFloat) {
    constexpr uint32_t floatFormat = 33;
    constexpr uint32_t byteFormat = 5;
    vRenderBuffer::Desc desc;
    desc.m_Device = device;
    desc.m_ColorFormat = isFloat ? floatFormat : byteFormat;
    desc.m_DepthFormat = GetDepthFormat();
    desc.m_Width = width;
    desc.m_Height = height;
    return desc;
}

// False when the texture is larger than the size that is asked for.
bool DescribeTargetBuffer(uint32_t device, const vTextureResource& target, uint32_t width, uint32_t height,
                          vRenderBuffer::Desc& desc) {
    const vTexture::ResourceDesc& texture = target.GetDesc();
    // A side given as 0 takes the texture's. For a texture of 1920 by 1080, a request of 0 by 1200
    // gives 1920 by 1200 and passes, while 1280 by 0 is refused, though desc has been filled by
    // then.
    desc = DescribeColorBuffer(device, width != 0 ? width : texture.m_Width,
                               height != 0 ? height : texture.m_Height, false);
    desc.m_ColorFormat = texture.m_Format;
    desc.m_SampleCount = std::max(texture.m_SampleCount, 1u);
    return desc.m_Width >= texture.m_Width && desc.m_Height >= texture.m_Height;
}

// The more a format can show, the higher.
uint32_t GetRank(const vBackBufferFormat& format) {
    constexpr uint32_t ranks[] = {0, 2048, 4096, 2560, 8192, 2048};
    const uint32_t rank = format.m_ColorFormat < std::size(ranks) ? ranks[format.m_ColorFormat] : 0;
    // The ranks are multiples of 512, so a texture format number below that only decides between
    // equal ranks. Colour format 3 with texture format 48 gives 2560 + 48 = 2608 and still loses
    // to colour format 2 with at least 4096.
    return rank | format.m_TextureFormat.value_or(vTextureFormat::None);
}

vBackBufferFormat ChooseBackBufferFormat(const vRasterizerManager& rasterizer, HWND window) {
    std::vector<vBackBufferFormat> formats;
    if (window != nullptr) {
        rasterizer.GetBackBufferFormats(window, formats);
    } else {
        formats.push_back({EColorFormat{1}, EColorSpace{0}, vTextureFormat::Type{48}, 0});
    }
    // The first of equal ones, as the window system lists them.
    const auto best = std::ranges::max_element(formats, {}, GetRank);
    // An empty list has no best entry; a default format then takes its place.
    return best != formats.end() ? *best : vBackBufferFormat{};
}

void FollowCompositor(const vOpenXRCompositor& compositor, vRenderBuffer::Desc& desc) {
    int width = 0;
    int height = 0;
    compositor.GetSwapChainSize(width, height);
    desc.m_Session = reinterpret_cast<void*>(compositor.GetSession());
    desc.m_SwapchainSize[0] = static_cast<uint32_t>(width);
    desc.m_SwapchainSize[1] = static_cast<uint32_t>(height);
    desc.m_ImageDesc = reinterpret_cast<const void*>(compositor.GetSwapChainImageDesc());
    // The inner size replaces the caller's width and height only when neither side is 0. The
    // swapchain size is stored apart from them in any case.
    compositor.GetInnerSize(width, height);
    if (width != 0 && height != 0) {
        desc.m_Width = static_cast<uint32_t>(width);
        desc.m_Height = static_cast<uint32_t>(height);
    }
}

void Delete(uint32_t& buffer) {
    // The handle is zeroed before the deletion starts, so the member does not go on naming a
    // buffer that is gone.
    vPassResourceManager::DeleteRenderBuffer(std::exchange(buffer, 0));
}

}  // namespace

bool vNEViewport::HasPicture() const {
    return vPassResourceManager::GetColorTarget(GetRenderBuffer()).m_Texture != 0 &&
           vPassResourceManager::GetDepthTarget(GetRenderBuffer()).m_Texture != 0;
}

void vNEViewport::CreateBackBuffer(const KelSupport& support, uint32_t device, HWND window, uint32_t width,
                                   uint32_t height) {
    Delete(m_FirstBuffer);
    const vRasterizerManager* const rasterizer = vRasterizerManager::GetInstance();
    if (rasterizer == nullptr) {
        return;
    }
    const vBackBufferFormat format = ChooseBackBufferFormat(*rasterizer, window);
    vRenderBuffer::Desc desc;
    // A negative antialiasing factor is raised to 0 first, because the unsigned conversion would
    // turn -1 into 4294967295.
    vRenderBuffer::FillBackBufferDesc(desc, format.m_ColorFormat, format.m_ColorSpace,
                                      format.m_TextureFormat.value_or(vTextureFormat::None),
                                      static_cast<uint32_t>(std::max(support.GetAAFactor(), 0)), device,
                                      window);
    desc.m_Width = width;
    desc.m_Height = height;
    // Follows the assignment of the requested size, since the compositor's inner size has to
    // override it.
    if (const vOpenXRCompositor* const compositor = vOpenXRCompositor::GetInstance()) {
        FollowCompositor(*compositor, desc);
    }
    vPassResourceManager::CreateRenderBuffer(desc, m_FirstBuffer);
    _MoveViewpoints();
}

void vNEViewport::CreateColorBuffer(uint32_t device, uint32_t width, uint32_t height, bool isFloat) {
    Delete(m_FirstBuffer);
    vPassResourceManager::CreateRenderBuffer(DescribeColorBuffer(device, width, height, isFloat),
                                             m_FirstBuffer);
    _MoveViewpoints();
}

void vNEViewport::CreateSecondBuffer(uint32_t device, uint32_t width, uint32_t height) {
    Delete(m_SecondBuffer);
    vPassResourceManager::CreateRenderBuffer(DescribeColorBuffer(device, width, height, false),
                                             m_SecondBuffer);
    // Set before the move, because GetRenderBuffer would otherwise still return the first buffer.
    m_UsesSecondBuffer = true;
    _MoveViewpoints();
}

bool vNEViewport::CreateTargetBuffer(uint32_t device, vTextureResource& target, uint32_t layer,
                                     uint32_t width, uint32_t height) {
    vRenderBuffer::Desc desc;
    const uint32_t texture = target.GetHandle();
    // Checked before anything is deleted, so a refusal leaves the present buffer in use.
    if (texture == 0 || !DescribeTargetBuffer(device, target, width, height, desc)) {
        return false;
    }
    Delete(m_FirstBuffer);
    vPassResourceManager::CreateRenderBuffer(desc, texture, layer, 0, 0, m_FirstBuffer);
    _MoveViewpoints();
    return true;
}

bool vNEViewport::Retarget(uint32_t device, vTextureResource* target, uint32_t layer, uint32_t width,
                           uint32_t height) {
    if (m_FirstBuffer == 0) {
        return false;
    }
    vRenderBuffer::Desc desc;
    uint32_t texture = 0;
    if (target != nullptr) {
        texture = target->GetHandle();
        if (texture == 0 || !DescribeTargetBuffer(device, *target, width, height, desc)) {
            return false;
        }
    } else if (width != 0 && height != 0) {
        desc = DescribeColorBuffer(device, width, height, false);
    } else {
        return false;
    }

    // The handle stays the same here, so the viewpoints need not be moved.
    if (vPassResourceManager::CheckCompatibility(m_FirstBuffer, desc)) {
        vPassResourceManager::ChangeRenderBufferTargets(m_FirstBuffer, texture, layer, 0, 0);
        vPassResourceManager::ResizeRenderBuffer(m_FirstBuffer, desc.m_Width, desc.m_Height);
        return true;
    }
    // Created beside the old buffer, so both exist for a moment. When creation fails, the old one
    // is untouched and still in use.
    uint32_t created = 0;
    vPassResourceManager::CreateRenderBuffer(desc, texture, layer, 0, 0, created);
    if (created == 0) {
        return false;
    }
    Delete(m_FirstBuffer);
    m_FirstBuffer = created;
    _MoveViewpoints();
    return true;
}

// Has to follow each change of a handle, or the viewpoints go on with the former one. Once the
// second buffer is in use they are given that one, even when it was the first that changed.
void vNEViewport::_MoveViewpoints() {
    for (const auto& viewpoint : m_Viewpoints) {
        viewpoint->RefreshVolatileOnly();
        viewpoint->SetRenderBuffer(GetRenderBuffer());
    }
}

void vNEViewport::ResizeRenderBuffer(uint32_t width, uint32_t height) {
    // Concerns the first buffer alone, and does nothing while there is none.
    if (m_FirstBuffer != 0) {
        vPassResourceManager::ResizeRenderBuffer(m_FirstBuffer, width, height);
    }
}
