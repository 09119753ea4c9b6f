/*
 * Carries out what windows and off-screen supports share, and passes most of the work on to the
 * viewport, the streaming and the capture helpers. A capture goes through fixed steps: it is
 * described, perhaps given the caller's memory, drawn by the derived class in _DrawCapture, and
 * then turned into a block or an image. Changes to viewpoints and ambiance reach both the host's
 * class and the viewport, so that the two stay in step.
 */
#include "views/vNEDrawnSupport.h"

#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelCharacterFont.h>
#include <Kiln/vPassResourceManager.h>
#include <Kiln/vRenderManager.h>
#include <OndixBase/vNELifeCycle.h>
#include <OndixBase/vVolController.h>
#include <OndixKernel/vDirectStats.h>

#include <algorithm>

template <class Host>
void vNEDrawnSupport<Host>::_InstallCharacterFont() {
    // One static font serves all supports, and each support that is constructed comes through
    // here.
    KelCharacterFont*& font = KelSupport::_kelfont;
    // A font of a foreign class gives up its reference and leaves null behind, so that the
    // comparison below doesn't touch a released object.
    if (font != nullptr && !font->IsAKindOf("vVolCharacterFont")) {
        font->Release();
        font = nullptr;
    }
    vVolController* const controller = vVolController::GetInstance();
    // When the controller's font is in place already, nothing happens; otherwise each new support
    // would add one more reference to it.
    if (controller != nullptr && font != controller->GetCharacterFont()) {
        font = controller->GetCharacterFont();
        font->AddRef();  // for whoever replaces it
    }
}

template <class Host>
void vNEDrawnSupport<Host>::AddViewpoint(KelViewpoint* viewpoint, int index) {
    if (viewpoint != nullptr) {
        // A null viewpoint neither marks the viewport nor reaches the host.
        m_Viewport.MarkViewpointsDirty();
        Host::AddViewpoint(viewpoint, index);
    }
}

template <class Host>
void vNEDrawnSupport<Host>::RemoveViewpoint(KelViewpoint* viewpoint) {
    if (viewpoint != nullptr) {
        m_Viewport.MarkViewpointsDirty();
        Host::RemoveViewpoint(viewpoint);
    }
}

template <class Host>
KelCharacterFont* vNEDrawnSupport<Host>::GetCharacterFont() {
    // The static pointer may be set while the engine isn't initialized, so the life cycle decides
    // and not the pointer.
    return vNELifeCycle::IsInitialized() ? KelSupport::_kelfont : nullptr;
}

template <class Host>
void vNEDrawnSupport<Host>::OnAmbianceModified() {
    Host::OnAmbianceModified();
    m_Viewport.InvalidateAmbiance();
}

template <class Host>
auto vNEDrawnSupport<Host>::_GetSize() const -> vSize {
    float width = 0;
    float height = 0;
    this->GetWidthAndHeight(width, height);
    // Negative sizes become 0 before the cast, since converting a negative float to an unsigned
    // integer is undefined. Fractions are cut off: 799.6 gives 799.
    return {static_cast<uint32_t>(std::max(width, 0.0f)), static_cast<uint32_t>(std::max(height, 0.0f))};
}

template <class Host>
void vNEDrawnSupport<Host>::_ExecuteRequests(bool isInFrame) try {
    // Looked up at each call, so that a running stream follows the render buffer the viewport has
    // now.
    const uint32_t frameBuffer = vPassResourceManager::GetFramebuffer(m_Viewport.GetRenderBuffer());
    // Held here, because the host may end the streaming while it draws.
    const std::shared_ptr<vSyncedCaptureDescription> capture = m_Streaming.Follow(frameBuffer);
    // The capture is null while streaming is off.
    vRenderManager::ExecuteRequests(nullptr, capture.get(), isInFrame);
} catch (...) {
    // Reached by an exception from anywhere in the body. The viewpoints are rebuilt before the
    // caller learns of it, because a request may have stopped halfway.
    m_Viewport.RebuildViewpoints();
    throw;
}

// --- Captures

template <class Host>
void* vNEDrawnSupport<Host>::CaptureDepth(uint32_t mode) {
    const vSize size = _GetSize();
    vCaptureDescription capture;
    vNEFrameCapture::DescribeDepth(capture, {0, 0, size.m_Width, size.m_Height}, mode);
    _DrawCapture(capture);
    // Moves the block out of the local description, so that it belongs to the caller once the
    // description is gone.
    return vNEFrameCapture::TakeMemory(capture);
}

template <class Host>
void* vNEDrawnSupport<Host>::CaptureColor(int /*ignored*/, uint32_t mode) {
    const vSize size = _GetSize();
    vCaptureDescription capture;
    vNEFrameCapture::DescribeColor(capture, {0, 0, size.m_Width, size.m_Height}, mode);
    _DrawCapture(capture);
    return vNEFrameCapture::TakeMemory(capture);
}

template <class Host>
KelPixelImage* vNEDrawnSupport<Host>::CapturePixelImage(uint32_t x, uint32_t y, uint32_t width,
                                                        uint32_t height, KelPixelImage* image, int mode) {
    vCaptureDescription capture;
    vNEFrameCapture::DescribePixelImage(capture, {x, y, width, height}, mode);
    // Must follow the description, whose layout and size the image is checked against, and precede
    // the draw, which needs to know the target.
    vNEFrameCapture::UseMemory(capture, image);
    _DrawCapture(capture);
    return vNEFrameCapture::ToImage(capture, image);
}

template <class Host>
KelTexturePixelImage* vNEDrawnSupport<Host>::CaptureTexturePixelImage(uint32_t x, uint32_t y, uint32_t width,
                                                                      uint32_t height,
                                                                      KelTexturePixelImage* image,
                                                                      int /*ignored*/) {
    // Any mode but 0 asks for floats, which is what an R_FLOAT image needs to take the depth.
    constexpr uint32_t floats = 1;
    vCaptureDescription capture;
    vNEFrameCapture::DescribeDepth(capture, {x, y, width, height}, floats);
    vNEFrameCapture::UseMemory(capture, image);
    _DrawCapture(capture);
    return vNEFrameCapture::ToTextureImage(capture, image);
}

template <class Host>
void vNEDrawnSupport<Host>::CaptureVisuTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                               KelVisuTexture* texture) {
    if (texture != nullptr) {
        vCaptureDescription capture;
        vNEFrameCapture::DescribeVisuTexture(capture, {x, y, width, height}, *texture);
        _DrawCapture(capture);
    }
}

template <class Host>
void vNEDrawnSupport<Host>::CaptureTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                           IRurTexturePtr texture, uint32_t layer) {
    // The parameter holds its own reference, so the bare pointer stays valid for the whole call.
    CaptureTexture(x, y, width, height, texture.Get(), layer);
}

template <class Host>
void vNEDrawnSupport<Host>::CaptureTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                           IRurTexture* texture, uint32_t layer) {
    if (texture != nullptr) {
        vCaptureDescription capture;
        vNEFrameCapture::DescribeTexture(capture, {x, y, width, height}, *texture, layer);
        _DrawCapture(capture);
    }
}

template <class Host>
RurSyncedCaptureDescription* vNEDrawnSupport<Host>::EnablePixelStreaming(uint64_t callback,
                                                                         const uint32_t* format) {
    const vSize size = _GetSize();
    // The size is taken once, here; following a frame later renews the frame buffer alone.
    return m_Streaming.Enable(callback, format, size.m_Width, size.m_Height);
}

template <class Host>
void vNEDrawnSupport<Host>::DisablePixelStreaming(RurSyncedCaptureDescription* description) {
    m_Streaming.Disable(description);
}

// --- Questions

template <class Host>
void vNEDrawnSupport<Host>::GetViewpointMemoryStatistics(KelViewpoint* viewpoint, uint64_t sizes[6],
                                                         float fragmentation[2]) {
    m_Viewport.GetMemoryStatistics(viewpoint, sizes, fragmentation);
}

template <class Host>
void* vNEDrawnSupport<Host>::QueryRasterizer(uint32_t value) {
    vRasterizerManager* const rasterizer = vRasterizerManager::GetInstance();
    return rasterizer != nullptr ? rasterizer->QueryDevice(m_Device, value) : nullptr;
}

template <class Host>
vDirectStats& vNEDrawnSupport<Host>::GetObserverStats(KelViewpoint* viewpoint, vDirectStats& stats) {
    m_Viewport.GetObserverStats(viewpoint, stats);
    return stats;
}

// The members are defined in this file and the header declares these instances extern, so another
// Host needs its own line here or it won't link.
template class vNEDrawnSupport<KelSupport>;
template class vNEDrawnSupport<KelGraphicWindow>;
