#pragma once
#include <Arbor/KelReference.h>

#include <vector>

#include "views/vNEDrawnSupport.h"

// A window of the host. Each draw is recorded through the viewport and executed later by ExecuteAndEnd,
// unless the host forces it to be done at once. A virtual window draws its slave windows with itself. The
// host owns the window by counting; the driver registry knows it. Main thread.
class vNEWindow : public vNEDrawnSupport<KelGraphicWindow> {
public:
    vNEWindow(int first, int second, int third);
    // A slave draws a part of its master's picture.
    vNEWindow(int first, int second, KelGraphicWindow* master, int last);
    ~vNEWindow() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // Drawing

    // The host's call for a frame: hands the window to the host's scheduler, which calls _PerformDraw.
    void Draw() override;
    // Something has changed. Never draws.
    void DrawRequest() override;
    using vNEDrawnSupport::_PerformDraw;
    void _PerformDraw(int first, int second, int forceSprites) override;
    // The next draw is executed at once, with all that it needs.
    void _ForceSynchro() override { m_IsSynchroForced = true; }
    // Executes what all windows have recorded and ends the frame of this one.
    void ExecuteAndEnd() override;
    void Clear() override;
    // At the start of a frame, before anything is drawn.
    void NotifyNewFrame();
    // What the host draws itself was culled but not drawn: the window must be drawn again.
    bool HasVolatileWork() override;
    // The culling thread still has to read the scene.
    bool HasVolatileWorkPending() const;
    // Always fails, also when the slaves were synchronised.
    HRESULT SynchronizeSlaveWindows() override;
    KelPixelImage* CapturePixelImage(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                     KelPixelImage* image, int mode) override;

    // The window and its device

    void Expose() override;
    void Resize() override;
    void ReleaseDevice() override;
    void ReleaseAll() override;
    // An empty target detaches. False, with all as it was, when the window can't draw to the target.
    bool AttachRenderTarget(const ONK::vSmartPtr<vTextureResource>& target, int layer);
    // At a stop of the engine.
    void ReleaseGPUResources();
    void RestoreGPUResources();
    // Whether the window that was set up last shows a part of a wall.
    static bool IsMultipipeVirtualWindowActive() { return s_IsMultipipeVirtualWindowActive; }

    // The viewport's answers

    void _GetObserverStats(KelViewpoint* viewpoint, vDirectStats& stats) override;
    void SetViewportOption(uint32_t option, uint32_t value) override { m_Viewport.SetOption(option, value); }
    uint32_t GetViewportOption(uint32_t option) override { return m_Viewport.GetOption(option); }

private:
    // What a frame consists of. With partial redraws many frames only forget outdated culled frames.
    enum class EFrame : uint8_t { eNone, eVolatileOnly, eFull };

    void _Register();
    // The references let callbacks of the host close slaves meanwhile.
    std::vector<KelReference<KelGraphicWindow>> _GetSlaves() const;
    // Whether it holds for the window or one of its slaves.
    template <class Question>
    bool _IsAnywhere(Question question) const;

    bool _MustDrawFully() const;
    // What the host draws itself is culled in one frame and shown in the next.
    void _DrawNextFramesFully() { m_FullFrames = 2; }
    bool _IsFrameNeeded() const;
    void _Draw();
    void _DrawCapture(vCaptureDescription& capture) override;
    // False when the window can't be drawn.
    bool _StartDraw();
    // Ends an earlier frame that is still recorded.
    void _FinishFrame();
    void _DrawWithoutContext();
    void _PrepareRenderRequest();
    void _PrepareSlaves();
    void _PrepareSlave(vNEWindow& slave);
    void _EndRenderRequest(bool isEnding);
    void _EndSlaves();

    void _SetupDevice();
    HWND _FindWindow() const;
    RECT _GetRectangle() const;
    void _CreateRenderBuffers();
    // The reps' drawing data stay: other windows may show them.
    void _ReleaseGPUResources();
    void _ForgetDevice();
    void _ReleaseDevice();

    static inline bool s_IsMultipipeVirtualWindowActive = false;

    HWND m_Window = nullptr;
    bool m_HasContext = false;     // from the first expose on
    bool m_IsDeviceSetUp = false;  // survives a stop of the engine, to be set up again by the restart
    bool m_IsImmersiveCheckPending = true;

    uint32_t m_FullFrames = 2;  // coming frames that must be drawn fully, whatever has changed
    uint32_t m_PartialFrames = 0;
    uint32_t m_DrawnFrames = 0;
    EFrame m_Frame = EFrame::eNone;  // that was prepared and not ended

    bool m_IsSynchroForced = false;
    bool m_IsDrawing = false;
    bool m_IsRedrawRequested = false;  // while it was drawing
    bool m_IsEndPending = false;       // recorded but not executed
    bool m_IsInFrame = false;          // one of the host's frames waits for the window's execution
    bool m_HadVolatileWork = false;
    bool m_IsTellingBegin = false;
    bool m_IsTellingEnd = false;
};
