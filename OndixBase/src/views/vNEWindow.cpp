/*
 * Runs the frames of a graphic window and manages its device and buffers. Requests set counters of
 * full and partial frames; a draw turns them into one prepared frame, which stays pending until
 * ExecuteAndEnd executes and ends it, at once for a forced draw and otherwise later or when the
 * next draw starts. A virtual window prepares and ends the frames of its slaves along with its
 * own. Expose has to set up the device before anything is shown, and the release methods drop a
 * pending frame instead of ending it.
 */
#include "views/vNEWindow.h"

#include <Anvil/vDeviceManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vRenderManager.h>
#include <Lintel/IVIImmersiveConfigurationManager.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixKernel/vLog.h>
#include <OndixKernel/vProfiler.h>
#include <Plinth/RurMultipipeData.h>
#include <Satchel/KelRecord.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "engine/vNEDriverRegistry.h"
#include "textures/vNETextureIdWrapper.h"
#include "vNERecording.h"
#include "vNEScope.h"
#include "vNESettings.h"
#include "views/vNEMainThread.h"

namespace {

// The value "0" selects the scheduler. It is read once during static initialization, so a later
// change of the setting has no effect.
const bool s_DrawsThroughScheduler = !vNESettings::Equals("vNEWindow_Draw_is_KelViewer_Draw", "0");

// A recorded session needs all its events, whether or not anything has changed.
bool IsRecordActive() {
    // Asked at the first call and kept, so the answer stays the same for the whole process.
    static const bool s_IsActive = vNEIsCapturingOrReplaying();
    return s_IsActive;
}

bool IsImmersive() {
    const auto* const manager = IVIImmersiveConfigurationManager::GetManager();
    // A missing manager is reported and counts as not immersive.
    if (manager == nullptr) {
        CheckFailure__("Fail to get the IV Manager");
        return false;
    }
    int state = 0;
    manager->GetImmersiveState(state);
    return state == 1;
}

}  // namespace

const KelMetaClass* vNEWindow::MetaObject() {
    static const KelMetaClass s_MetaClass("vNEWindow", KelGraphicWindow::MetaObject());
    return &s_MetaClass;
}

vNEWindow::vNEWindow(int first, int second, int third) : vNEDrawnSupport(false, first, second, third) {
    _Register();
}

vNEWindow::vNEWindow(int first, int second, KelGraphicWindow* master, int last)
    : vNEDrawnSupport(false, first, second, last) {
    _Register();
    // A master of another class has no force modes to pass on, and the viewport then keeps its
    // own.
    if (const auto* const engineMaster = KelSysDynamicCast<vNEWindow>(master)) {
        m_Viewport.SetForceModes(engineMaster->m_Viewport.GetForceModes());
    }
}

vNEWindow::~vNEWindow() {
    // The qualified name makes plain that no override of a derived class can run from a
    // destructor.
    vNEWindow::ReleaseAll();
    if (auto* const registry = vNEDriverRegistry::GetInstance()) {
        registry->RemoveGraphicWindow(this);
    }
}

void vNEWindow::_Register() {
    if (auto* const registry = vNEDriverRegistry::GetInstance()) {
        registry->AddGraphicWindow(this);
    }
}

std::vector<KelReference<KelGraphicWindow>> vNEWindow::_GetSlaves() const {
    std::vector<KelReference<KelGraphicWindow>> slaves;
    // The slaves are numbered without gaps and the first null ends the list. The result is a
    // snapshot that holds references, so a host callback during a walk over it can neither free a
    // slave nor shift the indices.
    for (int i = 0; KelGraphicWindow* const slave = GetSlaveWindow(i); ++i) {
        slaves.emplace_back(slave);
    }
    return slaves;
}

template <class Question>
bool vNEWindow::_IsAnywhere(Question question) const {
    // The window answers for itself first, and slaves are asked only if it says no. A slave that
    // is virtual itself passes the question on to its own slaves.
    if (question(*this)) {
        return true;
    }
    return IsVirtualWindow() && std::ranges::any_of(_GetSlaves(), [&](const auto& slave) {
               const auto* const engineSlave = KelSysDynamicCast<vNEWindow>(slave.Get());
               return engineSlave != nullptr && engineSlave->_IsAnywhere(question);
           });
}

void vNEWindow::_GetObserverStats(KelViewpoint* viewpoint, vDirectStats& stats) {
    m_Viewport.GetObserverStats(viewpoint, stats);
}

// --- Requests

void vNEWindow::Draw() {
    // Without the scheduler the frame is prepared within this call instead of being asked for.
    if (!s_DrawsThroughScheduler) {
        _PerformDraw(0, 0, 0);
        return;
    }
    ComputeDrawForVirtualWindow(this);
    if (auto* const scheduler = KelVisualizationScheduler::GetInstance()) {
        scheduler->DrawRequest(this);
    }
}

void vNEWindow::DrawRequest() {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEWindow::DrawRequest");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (m_IsDrawing) {
        // Many requests during one draw become a single one, which _PerformDraw makes when it is
        // done.
        m_IsRedrawRequested = true;
        return;
    }
    m_Viewport.RequestRefresh();
    // A partial frame is enough only if partial redraw is on, no pass system is dirty and volatile
    // frames are queued. With a clean viewport and an empty queue neither counter changes.
    if (m_WindowSettings.m_PartialRedraw == 0 || m_Viewport.IsAnyPassSystemDirty()) {
        _DrawNextFramesFully();
    } else if (m_Viewport.HasQueuedVolatileFrames()) {
        // Set rather than added to: ten requests before the next draw still give one partial
        // frame.
        m_PartialFrames = 1;
    }
}

void vNEWindow::NotifyNewFrame() {
    m_IsInFrame = true;
    // The flag keeps a handler of the event that causes another NotifyNewFrame from raising the
    // event again inside itself.
    if (!m_IsTellingBegin && _IsFrameNeeded()) {
        const KelReference<vNEWindow> held(this);
        m_IsTellingBegin = true;
        const vNEScope telling([this] { m_IsTellingBegin = false; });
        GenerateBeginDrawingEvent();
    }
}

// With partial redraw on and no full frame left, one waiting partial frame gives false; no partial
// frame but a queued volatile one gives true.
bool vNEWindow::_MustDrawFully() const {
    // A culled frame that waits is still shown, unless the coming frame forgets it.
    return m_WindowSettings.m_PartialRedraw == 0 || m_FullFrames != 0 ||
           (m_PartialFrames == 0 && m_Viewport.HasQueuedVolatileFrames());
}

// Both conditions must hold for the same window: a slave that must draw fully and another one with
// a requested refresh don't add up to a needed frame.
bool vNEWindow::_IsFrameNeeded() const {
    return _IsAnywhere([](const vNEWindow& window) {
        return window._MustDrawFully() && (window.m_Viewport.IsRefreshRequested() || IsRecordActive());
    });
}

bool vNEWindow::HasVolatileWork() {
    return _IsAnywhere([](const vNEWindow& window) { return window.m_Viewport.HasQueuedVolatileFrames(); });
}

bool vNEWindow::HasVolatileWorkPending() const {
    return _IsAnywhere([](const vNEWindow& window) { return window.m_Viewport.NeedsVolatileCull(); });
}

void vNEWindow::Clear() {
    m_Viewport.RefreshVolatileOnly();
    vNEDrawnSupport::Clear();
}

HRESULT vNEWindow::SynchronizeSlaveWindows() {
    // The window's own handle comes first, followed by those of the slaves that belong to this
    // engine.
    std::vector<HWND> windows = {m_Window};
    for (const auto& slave : _GetSlaves()) {
        if (const auto* const engineSlave = KelSysDynamicCast<vNEWindow>(slave.Get())) {
            windows.push_back(engineSlave->m_Window);
        }
    }
    if (auto* const rasterizer = vRasterizerManager::GetInstance()) {
        rasterizer->SynchronizeSlaves(windows);
    }
    return E_FAIL;
}

// --- A frame

void vNEWindow::_PerformDraw(int /*first*/, int /*second*/, int forceSprites) {
    vNECheckMainThread();
    // Without context a replayed session still has to be culled.
    if (m_Device == 0 && m_HasContext) {
        return;
    }
    // Callbacks of the host may close the window: when it ends a frame, here and below.
    const KelReference<vNEWindow> held(this);
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEWindow::_PerformDraw");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    GetLetter()->RefreshFromScene();
    m_IsDrawing = true;
    m_IsRedrawRequested = false;
    {
        // Undoes the settings however _Draw is left. The inner block ends before the repeated
        // request below, which would otherwise find m_IsDrawing still set and be put off again.
        const vNEScope drawing([&] {
            if (forceSprites != 0) {
                ForceSpritesActivation(0);
            }
            GetLetter()->DisableFastDrawRepPath();
            m_IsDrawing = false;
        });
        if (forceSprites != 0) {
            ForceSpritesActivation(1);
        }
        _Draw();
    }
    if (std::exchange(m_IsRedrawRequested, false)) {
        DrawRequest();
    }
}

void vNEWindow::_Draw() {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEWindow::_Draw");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // A slave is drawn by its virtual window.
    if (GetVirtualWindow() != nullptr || !_StartDraw()) {
        return;
    }
    if (!m_IsSynchroForced && !GetFBOFlag() && GetLetter()->GetViewpointPersistence() == 1) {
        GetLetter()->SetViewpointPersistence(0);
    }
    // After that: what persists decides whether the frame that ends here keeps its display lists.
    _FinishFrame();
    // The one reference left is the one that _PerformDraw holds, so this test relies on being
    // called from there.
    if (m_cRef == 1) {
        return;  // the host closed the window when it was told of that frame's end
    }
    _PrepareRenderRequest();
    m_IsEndPending = true;
    // Noted now because the queue may be worked off by the time the frame ends. ExecuteAndEnd uses
    // it to decide whether the host is told of the end.
    m_HadVolatileWork = m_Viewport.HasQueuedVolatileFrames() || m_Viewport.IsUploadRequested();
    if (m_IsSynchroForced) {
        // A forced draw doesn't wait for the next one: its frame is executed and ended in this
        // call.
        ExecuteAndEnd();
    }
}

void vNEWindow::_DrawCapture(vCaptureDescription& capture) {
    const KelReference<vNEWindow> held(this);
    if (_StartDraw()) {
        // A pending frame is ended first, so that its requests don't mix with those of the
        // capture.
        _FinishFrame();
        m_Viewport.Capture(m_Device, capture);
        // The capture uses up the forced draw, for which _StartDraw has already requested the
        // upload.
        m_IsSynchroForced = false;
    }
}

bool vNEWindow::_StartDraw() {
    if (vRenderManager::IsLocked()) {
        return false;
    }
    if (!m_HasContext) {
        _DrawWithoutContext();
        return false;
    }
    // The count goes up once per draw for the whole virtual window, whichever part asked for a
    // refresh; _PrepareSlave hands the same number to the slaves.
    if (m_IsSynchroForced ||
        _IsAnywhere([](const vNEWindow& window) { return window.m_Viewport.IsRefreshRequested(); })) {
        ++m_DrawnFrames;
    }
    if (m_IsSynchroForced) {
        m_Viewport.RequestUpload();
    }
    return true;
}

void vNEWindow::_FinishFrame() {
    if (m_IsEndPending && !vRenderManager::IsLocked()) {
        // The host forced the coming draw, not the one that ends here.
        const bool isForced = m_IsSynchroForced;
        // This clears m_IsSynchroForced, which the draw that follows must still find set.
        ExecuteAndEnd();
        m_IsSynchroForced = isForced;
    }
}

void vNEWindow::_DrawWithoutContext() {
    if (!m_IsDeviceSetUp) {  // otherwise the engine is stopped
        ONK::LogOnce(4, "A window shows nothing before KelGraphicWindow::Expose");
    }
    constexpr const char* feature = "VISU_DRAW_WITHOUT_CONTEXT";
    KelRecord* const record = KelRecord::GetMain();
    if (record == nullptr) {
        return;
    }
    if (record->IsCapture()) {
        // The level 1 marks the session as captured by code that doesn't cull here, which the test
        // below looks for in a replay.
        record->SetSoftwareRecordLevel(feature, 1);
        return;
    }
    // Sessions that were captured before such draws did nothing have no level: they culled here.
    int level = -1;
    record->GetSoftwareRecordLevel(feature, level);
    // A replay that finds level 1 stops here, as does a session that isn't a replay. A replay
    // without a level keeps the -1 and goes on to cull.
    if (!record->IsReplay() || level == 1) {
        return;
    }
    if (const std::unique_ptr<KelRender> render{CreateCullingRender()}) {
        const list<KelViewpoint>& viewpoints = GetListOfViewpoint();
        render->Draw(viewpoints, 0, 0.5f);
        ResetDL(viewpoints);
    }
}

void vNEWindow::_PrepareRenderRequest() {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEWindow::_PrepareRenderRequest");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (!m_Viewport.HasPicture()) {
        _CreateRenderBuffers();  // there was no memory for it, but there may be now
    }
    const bool isFull = _MustDrawFully();
    const bool isPartial = m_PartialFrames != 0;
    // A full frame wins over a partial one, because it shows the volatile parts as well.
    m_Frame = isFull ? EFrame::eFull : isPartial ? EFrame::eVolatileOnly : EFrame::eNone;
    // Taken off now, so that a request that comes before the frame ends counts for the next one.
    m_FullFrames -= m_FullFrames != 0;
    // The comparison subtracts 1 or nothing, so neither counter falls below 0. With 2 full frames
    // and 1 partial frame waiting, this frame is full and leaves 1 and 0: the partial one is
    // covered by it.
    m_PartialFrames -= m_PartialFrames != 0;
    if (m_Frame == EFrame::eFull) {
        m_Viewport.PrepareRenderRequest(*this, m_Device, m_Target.Get(), m_DrawnFrames);
    } else if (m_Frame == EFrame::eVolatileOnly) {
        m_Viewport.RefreshVolatileOnly();
    }
    if (IsVirtualWindow()) {
        _PrepareSlaves();
    }
}

void vNEWindow::_PrepareSlaves() {
    std::vector<HWND> windows = {m_Window};
    for (const auto& slave : _GetSlaves()) {
        auto* const engineSlave = KelSysDynamicCast<vNEWindow>(slave.Get());
        // A slave that hasn't been exposed has no buffers to prepare and is left out of the
        // synchronization too.
        if (engineSlave != nullptr && engineSlave->m_HasContext) {
            _PrepareSlave(*engineSlave);
            windows.push_back(engineSlave->m_Window);
        }
    }
    // Asked again with each prepared frame until the immersive state is found once; after that the
    // pending flag spares the query.
    if (m_IsImmersiveCheckPending && IsImmersive()) {
        m_IsImmersiveCheckPending = false;
        if (auto* const rasterizer = vRasterizerManager::GetInstance()) {
            rasterizer->SynchronizeSlaves(windows);
        }
    }
}

void vNEWindow::_PrepareSlave(vNEWindow& slave) {
    const RurMultipipeData* const slaveData = slave.GetMultipipeData();
    // Non-null only if both windows have such data, which is why the use of slaveData under a test
    // of data alone is valid below.
    RurMultipipeData* const data = slaveData != nullptr ? GetMultipipeData() : nullptr;
    if (slaveData != nullptr && slaveData->IsTimeWarp()) {
        GetCallbackManager().Dispatch(GRAPHICWINDOW_BEGINTIMEWARP);
    }
    // The virtual window takes on the slave's view settings while the slave is prepared. They are
    // put back afterwards, or the next slave and the window itself would start from the wrong
    // ones.
    const int viewValue = std::exchange(m_WindowSettings.m_ViewValue, slave.m_WindowSettings.m_ViewValue);
    const float viewFactor =
        std::exchange(m_WindowSettings.m_ViewFactor, slave.m_WindowSettings.m_ViewFactor);
    if (data != nullptr && slaveData->AsksForFlag()) {
        data->m_Flag = 1;
    }
    slave.m_DrawnFrames = m_DrawnFrames;
    // All parts of the picture are finished in the same frame: the window isn't drawn again for one of them.
    if (m_IsSynchroForced || (m_Viewport.IsUploadRequested() && !slave.m_Viewport.IsUploadRequested())) {
        slave.m_Viewport.RequestUpload();
    }
    slave._PrepareRenderRequest();
    m_WindowSettings.m_ViewValue = viewValue;
    m_WindowSettings.m_ViewFactor = viewFactor;
    if (data != nullptr) {
        data->m_Flag = 0;
    }
}

void vNEWindow::ExecuteAndEnd() {
    if (vRenderManager::IsLocked()) {
        return;  // a frame that is drawn just now needs what its end lets go of
    }
    const KelReference<vNEWindow> held(this);
    // Requests are executed even if no frame is pending. The flag that NotifyNewFrame set is used
    // up here, so a second call without a new frame passes false.
    _ExecuteRequests(std::exchange(m_IsInFrame, false));
    // Cleared before the end is handled, so that a host callback that calls this method again
    // doesn't end the same frame twice.
    if (std::exchange(m_IsEndPending, false)) {
        _EndRenderRequest(m_HadVolatileWork);
        m_IsSynchroForced = false;
    }
}

void vNEWindow::_EndRenderRequest(bool isEnding) {
    const bool wasFull = std::exchange(m_Frame, EFrame::eNone) == EFrame::eFull;
    // Only a full frame went through the viewport's PrepareRenderRequest, so only that has
    // something to end here.
    if (wasFull) {
        m_Viewport.EndRenderRequest(*this);
    }
    if (IsVirtualWindow()) {
        _EndSlaves();
    } else {
        auto* const profiler = ONK::vProfilerManager::GetInstance();
        // The parity alternates between 0 and 1. A virtual window doesn't change it itself but
        // leaves that to the ends of its slaves.
        profiler->SetFrameParity(1 - profiler->GetFrameParity());
    }
    // A partial or empty frame ends silently, and a handler that ends another frame isn't told
    // again while it runs.
    if (wasFull && isEnding && !m_IsTellingEnd) {
        m_IsTellingEnd = true;
        const vNEScope telling([this] { m_IsTellingEnd = false; });
        GetCallbackManager().Dispatch(GRAPHICWINDOW_ENDING_DRAW);
    }
}

void vNEWindow::_EndSlaves() {
    for (const auto& slave : _GetSlaves()) {
        if (auto* const engineSlave = KelSysDynamicCast<vNEWindow>(slave.Get())) {
            // The slave's frame has to end before its picture is distorted and presented below.
            // The time warp events go out through the virtual window's callback manager, not the
            // slave's.
            engineSlave->_EndRenderRequest(true);
        }
        const RurMultipipeData* const data = slave->GetMultipipeData();
        if (data != nullptr && data->IsTimeWarp()) {
            GetCallbackManager().Dispatch(GRAPHICWINDOW_TIMEWARP);
            slave->ApplyDistorsion();
            slave->PresentTimeWarp(slave->m_WindowSettings.m_TimeWarpValue);
            GetCallbackManager().Dispatch(GRAPHICWINDOW_ENDTIMEWARP);
        }
    }
}

// A target with two layers has the picture of one eye in each.
KelPixelImage* vNEWindow::CapturePixelImage(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                            KelPixelImage* image, int mode) {
    // Mode 2 reads layer 0 and mode 3 reads layer 1, hence the subtraction of 2 below. Other
    // modes, and targets without exactly two layers, take the plain way.
    const bool isOneEye = mode == 2 || mode == 3;
    if (!isOneEye || !m_Target || m_Target->GetDesc().m_Depth != 2) {
        return vNEDrawnSupport::CapturePixelImage(x, y, width, height, image, mode);
    }
    const KelReference<vNEWindow> held(this);
    _FinishFrame();  // it belongs into the layer that is attached now
    const auto layer = static_cast<int>(m_TargetLayer);
    AttachRenderTarget(m_Target, mode - 2);
    // Mode 0, because the choice of the eye has already been made by attaching its layer.
    KelPixelImage* const result = vNEDrawnSupport::CapturePixelImage(x, y, width, height, image, 0);
    // Done whether or not a picture came back, so that the next frame goes to the layer the host
    // chose.
    AttachRenderTarget(m_Target, layer);
    return result;
}

// --- The window and its device

void vNEWindow::Expose() {
    m_HasContext = true;
    _SetupDevice();
    if (auto* const scheduler = KelVisualizationScheduler::GetInstance()) {
        scheduler->DrawRequest(this);
    }
    vNEDrawnSupport::Expose();
}

void vNEWindow::_SetupDevice() {
    if (m_IsDeviceSetUp) {
        return;
    }
    m_Window = _FindWindow();
    // A window that draws into a target needs no handle. Without handle and without target flag
    // this stays false, and the next Expose tries again.
    m_IsDeviceSetUp = GetFBOFlag() || m_Window != nullptr;
    auto* const devices = vDeviceManager::GetInstance();
    // The window may already count as set up here although it has no device. A release or a
    // restore resets that flag, after which Expose asks for a device again.
    if (vRasterizerManager::GetInstance() == nullptr || devices == nullptr) {
        return;
    }
    const RurMultipipeData* const data = GetMultipipeData();
    const bool isDriven = GetVirtualWindow() != nullptr;
    s_IsMultipipeVirtualWindowActive = isDriven && data != nullptr;
    // True for a slave without multipipe data or with a device of its own; false for a slave that
    // shares the device and for a window that isn't a slave.
    const bool isVirtual = isDriven && (data == nullptr || !data->IsSharedDevice());
    int32_t linkedGPU = 0;
    if (FAILED(devices->GetRurRasterizerWindowDevice(m_Window, _GetRectangle(), isVirtual, IsImmersive(),
                                                     m_Device, linkedGPU))) {
        Check_TRUE_Failed__(
            "SUCCEEDED(err)",
            "Failure in the method GetRurRasterizerWindowDevice, in MGPU, bad window position !");
    }
    const auto* const virtualWindow = KelSysDynamicCast<vNEWindow>(GetVirtualWindow());
    if (linkedGPU == 1 && virtualWindow != nullptr && !GetFBOFlag()) {
        vRasterizerManager::GetInstance()->LinkDevices(virtualWindow->m_Device, m_Device);
    }
    _CreateRenderBuffers();
}

HWND vNEWindow::_FindWindow() const {
    const HWND window = GetWidget() ? WindowFromDC(GetWidget()->GetDC()) : nullptr;
    const CWnd* const object = window != nullptr ? CWnd::FromHandle(window) : nullptr;
    return object != nullptr ? object->m_hWnd : nullptr;
}

RECT vNEWindow::_GetRectangle() const {
    const RurMultipipeData* const data = GetMultipipeData();
    if (GetVirtualWindow() != nullptr && data != nullptr) {
        const vSize size = _GetSize();
        // The multipipe data give the corner and the window gives the size: left 1920, top 0 and a
        // size of 1920 by 1080 make the rectangle 1920, 0, 3840, 1080.
        return {data->m_Left, data->m_Top, data->m_Left + static_cast<int32_t>(size.m_Width),
                data->m_Top + static_cast<int32_t>(size.m_Height)};
    }
    // Stays all zero for a window without widget.
    RECT rectangle{};
    if (GetWidget()) {
        GetWindowRect(GetWidget()->GetWindow(), &rectangle);
    }
    return rectangle;
}

void vNEWindow::_CreateRenderBuffers() {
    // New buffers hold no picture yet, so a partial frame would have nothing to build on.
    _DrawNextFramesFully();
    const vSize size = _GetSize();
    if (GetFBOFlag()) {
        // The attached target is tried first. Without one, or if its buffer can't be created, the
        // viewport gets a color buffer of its own of the same size.
        if (!m_Target ||
            !m_Viewport.CreateTargetBuffer(m_Device, *m_Target, m_TargetLayer, size.m_Width, size.m_Height)) {
            m_Viewport.CreateColorBuffer(m_Device, size.m_Width, size.m_Height, false);
        }
        return;
    }
    m_Viewport.CreateBackBuffer(*this, m_Device, m_Window, size.m_Width, size.m_Height);
    const RurMultipipeData* const data = GetMultipipeData();
    // Only a slave whose multipipe data name a secondary size gets a second buffer.
    if (GetVirtualWindow() != nullptr && data != nullptr && data->m_SecondarySize) {
        m_Viewport.CreateSecondBuffer(m_Device, static_cast<uint32_t>(data->m_SecondarySize->m_Width),
                                      static_cast<uint32_t>(data->m_SecondarySize->m_Height));
    }
}

void vNEWindow::Resize() {
    m_Viewport.RefreshVolatileOnly();
    SetUpdateSpritesMapsFlag(1);
    const vSize size = _GetSize();
    m_Viewport.ResizeRenderBuffer(size.m_Width, size.m_Height);
    // The picture in the old size can't be completed by a partial frame.
    _DrawNextFramesFully();
}

bool vNEWindow::AttachRenderTarget(const ONK::vSmartPtr<vTextureResource>& target, int layer) {
    // Without target the layer counts as 0, so detaching twice is no change whichever layer is
    // passed: a null target with layer 1 returns early if nothing is attached.
    const auto newLayer = static_cast<uint32_t>(target ? layer : 0);
    if (target == m_Target && newLayer == m_TargetLayer) {
        return true;
    }
    const vSize size = _GetSize();
    // A target needs the FBO flag, and without it Retarget isn't called at all. A refused target
    // leaves m_Target and m_TargetLayer as they were.
    const bool isAccepted = (!target || GetFBOFlag()) && m_Viewport.Retarget(m_Device, target.Get(), newLayer,
                                                                             size.m_Width, size.m_Height);
    // A stopped window has no buffer to change but must let go of its target.
    if (target && !isAccepted) {
        return false;
    }
    m_Viewport.RefreshVolatileOnly();
    m_Target = target;
    m_TargetLayer = newLayer;
    _DrawNextFramesFully();
    return true;
}

// Unlike ReleaseAll, this keeps m_Device and m_HasContext. Clearing the flag first lets the next
// Expose run the setup again.
void vNEWindow::ReleaseDevice() {
    m_IsDeviceSetUp = false;
    _ReleaseDevice();
}

void vNEWindow::ReleaseAll() {
    m_IsDeviceSetUp = false;  // else it could never be shown again
    // The viewpoints go first: one that is drawn just now keeps what it uses.
    _ReleaseDevice();
    _ReleaseGPUResources();
}

// The viewpoints and m_IsDeviceSetUp are kept, unlike in ReleaseAll: RestoreGPUResources reads
// that flag to tell whether the window has to be exposed again.
void vNEWindow::ReleaseGPUResources() {
    _ReleaseGPUResources();
    m_Viewport.DropDrawableData();
}

void vNEWindow::_ReleaseGPUResources() {
    vGraphicsCore::EnsureCommitEnd();
    _ForgetDevice();
    m_Device = 0;
    m_HasContext = false;
    m_Viewport.ReleaseGPUResources();
}

void vNEWindow::RestoreGPUResources() {
    const KelReference<vNEWindow> held(this);
    // The target must be renewed before Expose, which creates the render buffers from it.
    vNETextureIdWrapper::Renew(m_Target);
    // The flag is taken down because _SetupDevice returns at once while it is set. A window that
    // wasn't set up before stays that way.
    if (std::exchange(m_IsDeviceSetUp, false)) {
        Expose();
        m_Viewport.RestoreGPUResources();
    }
}

// What is recorded will not be executed: the viewpoints take it back.
void vNEWindow::_ForgetDevice() {
    m_Window = nullptr;
    // With this cleared, a later ExecuteAndEnd has no frame to end for the device that is gone.
    m_IsEndPending = false;
    m_Frame = EFrame::eNone;
}

void vNEWindow::_ReleaseDevice() {
    UnregisterFromFrameManager();
    m_Viewport.DropViewpoints();
    _ForgetDevice();
    m_Target.Reset();
    m_TargetLayer = 0;
    if (auto* const engine = vNERenderEngine::GetInstance()) {
        engine->ReleaseLookupTextures();
    }
}
