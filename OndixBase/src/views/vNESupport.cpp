/*
 * Draws the viewpoints of an off-screen surface either straight into a texture or into a colour
 * buffer, whose picture is then captured into a pixel image. Construction settles the size and its
 * ratios to the model, enters the support in the registry and sets up device and render buffer. A
 * draw refreshes the letter, asks for uploads, then prepares, executes and ends one request within
 * the same call. A device of 0 means that the engine is stopped, and a draw then goes no further
 * than the letter. To draw other viewpoints the support's list is swapped out for the time of the
 * draw.
 */
#include "views/vNESupport.h"

#include <Anvil/vDeviceManager.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelVisuTexture.h>
#include <Arbor/l_KelSupport.h>
#include <Bedrock/KelFatalError.h>
#include <Easel/KelPixelImage.h>
#include <Kiln/vRenderManager.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixBase/vVolController.h>
#include <OndixKernel/vLog.h>

#include <utility>

#include "engine/vNEDriverRegistry.h"
#include "vNEScope.h"
#include "vNESettings.h"
#include "views/vNEMainThread.h"

const KelMetaClass* vNESupport::MetaObject() {
    static const KelMetaClass s_MetaClass("vNESupport", KelSupport::MetaObject());
    return &s_MetaClass;
}

// The constructors need the answer for their base class, before any member is set, so this can
// only look at its arguments.
bool vNESupport::_HasFixedModes(const KelPixelImage* image, uint32_t flags) {
    return (flags & Driver_RetainScene) == 0 && image != nullptr && KelRurBaseEnv::IsNotAnQTS();
}

vNESupport::vNESupport(const KelSupport* model, KelPixelImage* image, uint64_t parameter, uint32_t flags)
    : vNEDrawnSupport(_HasFixedModes(image, flags), model), m_Image(image) {
    m_HostParameter = parameter;
    m_HostFlags = flags;
    int width = 0;
    int height = 0;
    if (image != nullptr) {
        image->GetSize(width, height);
    }
    // The size has to be known before _Init, which asks for the device and makes the colour buffer
    // with it. Without an image both sides are 0 here and the model's size is taken.
    _SetSize(model, static_cast<float>(width), static_cast<float>(height));
    m_Viewport.DisableDeferredDraw();
    _Init();
}

vNESupport::vNESupport(const KelSupport* model, const ONK::vSmartPtr<vTextureResource>& target, int layer,
                       uint64_t parameter, bool isVolatile)
    : vNEDrawnSupport(isVolatile, model) {
    m_HostParameter = parameter;
    // Has to be set before _Init, as _CreateRenderBuffer chooses between texture and colour buffer
    // by it. The target can't be null: its description is read right after.
    m_Target = target;
    m_TargetLayer = static_cast<uint32_t>(layer);
    const vTexture::ResourceDesc& desc = target->GetDesc();
    _SetSize(model, static_cast<float>(desc.m_Width), static_cast<float>(desc.m_Height));
    _Init();
}

vNESupport::~vNESupport() {
    if (m_cRef != 0) {
        KelFatalError("AssertionFailed:m_cRef == 0");
    }
    m_Viewport.DropViewpoints();
    if (auto* const engine = vNERenderEngine::GetInstance()) {
        engine->ReleaseLookupTextures();
    }
    if (auto* const registry = vNEDriverRegistry::GetInstance()) {
        registry->RemoveSupport(this);
    }
}

void vNESupport::_Init() {
    if (auto* const registry = vNEDriverRegistry::GetInstance()) {
        registry->AddSupport(this);
    }
    _SetupDevice();
}

// An image of 800 x 600 for a model of 400 x 300 gives the ratios 2 and 2. Without an image the
// size becomes 400 x 300 and the ratios 1 and 1. If the model is null or has no size, the ratios
// aren't touched.
void vNESupport::_SetSize(const KelSupport* model, float width, float height) {
    float modelWidth = 0;
    float modelHeight = 0;
    if (model != nullptr) {
        model->GetWidthAndHeight(modelWidth, modelHeight);
    }
    if (modelWidth > 0 && modelHeight > 0) {
        width = width != 0 ? width : modelWidth;
        height = height != 0 ? height : modelHeight;
        m_WidthRatio = width / modelWidth;
        m_HeightRatio = height / modelHeight;
    }
    // Written as a negation so that a NaN counts as no size too. The size is set all the same.
    if (!(width > 0 && height > 0)) {
        ONK::LogOnce(4, "A support without size draws nothing: its model, image or texture has to have one");
    }
    SetWidthAndHeight(width, height);
}

// Runs at construction and again at a restart. If a manager is missing the device stays 0, draws
// are skipped, and RestoreGPUResources can try again later.
void vNESupport::_SetupDevice() {
    auto* const devices = vDeviceManager::GetInstance();
    if (vRasterizerManager::GetInstance() == nullptr || devices == nullptr) {
        return;
    }
    const vSize size = _GetSize();
    if (m_Device == 0) {
        int32_t linkedGPU = 0;
        devices->GetRurRasterizerWindowDevice(
            nullptr, {0, 0, static_cast<int32_t>(size.m_Width), static_cast<int32_t>(size.m_Height)}, false,
            false, m_Device, linkedGPU);
    }
    // Read once for the process, by the first support that gets this far.
    static const bool s_IsPerformanceTest = vNESettings::IsPresent("TEST_INDUS_PERFO");
    if (s_IsPerformanceTest) {
        m_Viewport.SetLazyDirectScenes();
    }
    _CreateRenderBuffer();
}

void vNESupport::_CreateRenderBuffer() {
    if (m_Target) {
        m_Viewport.CreateTargetBuffer(m_Device, *m_Target, m_TargetLayer, 0, 0);
    } else {
        // Float pixels in the image ask for a float colour buffer, and the choice is made anew
        // each time the buffer is created.
        const bool isFloat = m_Image != nullptr && m_Image->GetFloatPixels() != nullptr;
        const vSize size = _GetSize();
        m_Viewport.CreateColorBuffer(m_Device, size.m_Width, size.m_Height, isFloat);
    }
}

void vNESupport::RestoreGPUResources() {
    // Comes first because ReleaseGPUResources set the device to 0, and the viewport's buffer is
    // created on the new one.
    _SetupDevice();
    m_Viewport.RestoreGPUResources();
}

bool vNESupport::RetargetGPUSupport(const ONK::vSmartPtr<vTextureResource>& target, int layer) {
    const auto newLayer = static_cast<uint32_t>(layer);
    if (!target) {
        return false;
    }
    if (target == m_Target && newLayer == m_TargetLayer) {
        return true;
    }
    // While the engine is stopped there is nothing to change yet.
    if (m_Viewport.GetRenderBuffer() != 0 && !m_Viewport.Retarget(m_Device, target.Get(), newLayer, 0, 0)) {
        return false;
    }
    // Nothing below can fail, so all members change together. Without the image, Draw no longer
    // captures and the frames go to the texture alone.
    m_Image = nullptr;
    m_Target = target;
    m_TargetLayer = newLayer;

    // The old size is read before it is replaced, as the ratios are scaled by new over old. A
    // width of 400 at ratio 2 means a model of 200; a target of 600 gives 2 * (600 / 400) = 3,
    // which is 600 / 200.
    float width = 0;
    float height = 0;
    GetWidthAndHeight(width, height);
    const auto newWidth = static_cast<float>(target->GetDesc().m_Width);
    const auto newHeight = static_cast<float>(target->GetDesc().m_Height);
    // The ratios stay those to the model.
    m_WidthRatio = width > 0 ? m_WidthRatio * (newWidth / width) : 1.0f;
    m_HeightRatio = height > 0 ? m_HeightRatio * (newHeight / height) : 1.0f;
    SetWidthAndHeight(newWidth, newHeight);
    return true;
}

// --- Drawing

// The host may let go of the support while it draws, here and below.
void vNESupport::Draw() {
    const KelReference<vNESupport> held(this);
    if (m_Image == nullptr) {
        _PerformDraw(nullptr);
        return;
    }
    vCaptureDescription capture;
    // Asked before anything is drawn: when the image can't be described, no frame is made for it.
    if (vNEFrameCapture::DescribeInPlace(capture, *m_Image)) {
        _PerformDraw(nullptr);
        _DrawCapture(capture);
        m_Image->OnPixelsChanged();
    }
}

void vNESupport::DrawWithDefaultRender(list<KelViewpoint>& viewpoints) {
    // The parameter is taken by value, so the host's list is copied here and stays as it was.
    _DrawViewpoints(viewpoints);
}

void vNESupport::_DrawViewpoints(list<KelViewpoint> viewpoints) {
    const KelReference<vNESupport> held(this);
    // Declared after the reference, so it ends before it: the list is put back while the support
    // is still held, also when the draw throws.
    const vNEScope scope([this] { _RestoreViewpoints(); });
    // A draw within a draw must not keep the temporary list. If A is kept while B is drawn and C
    // is drawn inside that, A stays the kept one; the inner end puts A back and the outer end
    // finds nothing left to do.
    if (!m_KeptViewpoints) {
        m_KeptViewpoints = GetListOfViewpoint();
    }
    GetListOfViewpoint() = std::move(viewpoints);
    m_Viewport.MarkViewpointsDirty();
    _PerformDraw(nullptr);
}

void vNESupport::_RestoreViewpoints() {
    if (m_KeptViewpoints) {
        GetListOfViewpoint() = *std::exchange(m_KeptViewpoints, {});
        m_Viewport.MarkViewpointsDirty();
    }
}

void vNESupport::AddViewpoint(KelViewpoint* viewpoint, int index) {
    // Otherwise the viewpoint would go into the temporary list, which is replaced at the end of
    // the draw.
    _RestoreViewpoints();
    vNEDrawnSupport::AddViewpoint(viewpoint, index);
}

void vNESupport::RemoveViewpoint(KelViewpoint* viewpoint) {
    _RestoreViewpoints();
    vNEDrawnSupport::RemoveViewpoint(viewpoint);
}

void vNESupport::_PerformDraw(KelViewpoint* extra) {
    const KelReference<vNESupport> held(this);
    vNECheckMainThread();
    // The extra viewpoint goes into a copy of the list, and _DrawViewpoints comes back here with
    // null, so this branch is taken once and the support's own list never holds the extra one.
    if (extra != nullptr) {
        list<KelViewpoint> viewpoints = GetListOfViewpoint();
        viewpoints.Append(extra);
        _DrawViewpoints(std::move(viewpoints));
        return;
    }
    // Done before the check below, so the letter is up to date even when no frame follows.
    GetLetter()->RefreshFromScene();
    // Without a device the engine is stopped, and what a frame would refresh is released.
    if (vRenderManager::IsLocked() || m_Device == 0) {
        return;
    }
    if (!m_Viewport.HasPicture()) {
        _CreateRenderBuffer();  // there was no memory for it, but there may be now
    } else if (!m_Target) {
        // A colour buffer has to follow the support's size, whereas a target has the size of its
        // texture.
        const vSize size = _GetSize();
        m_Viewport.ResizeRenderBuffer(size.m_Width, size.m_Height);
    }
    m_Viewport.RequestUpload();
    if (auto* const controller = vVolController::GetInstance()) {
        controller->BeginFrame();
        controller->UpdateBuffers();
    }
    // The first frame gets number 0. Draws that returned above don't count.
    m_Viewport.PrepareRenderRequest(*this, m_Device, nullptr, m_DrawnFrames++);
    _ExecuteRequests(false);
    m_Viewport.EndRenderRequest(*this);
}

void vNESupport::_DrawCapture(vCaptureDescription& capture) {
    if (!vRenderManager::IsLocked()) {
        m_Viewport.RequestUpload();
        m_Viewport.Capture(m_Device, capture);
    }
}

KelRender* vNESupport::CreateCullingRender() {
    KelRender* const render = vNEDrawnSupport::CreateCullingRender();
    if (render != nullptr) {
        render->SetSemanticLevel(UINT32_MAX);
    }
    return render;
}

void vNESupport::CaptureVisuTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                    KelVisuTexture* texture) {
    // The base class gets the call even when the texture is null; only the mark needs one.
    vNEDrawnSupport::CaptureVisuTexture(x, y, width, height, texture);
    if (texture != nullptr) {
        texture->MarkTextureAsPreMultiplied();
    }
}
