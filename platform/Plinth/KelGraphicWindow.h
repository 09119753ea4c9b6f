#pragma once
#include <Arbor/KelSupport.h>
#include <Bedrock/KelCallbacks.h>
#include <Bedrock/KelSysWidgetEx.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <optional>
#include <vector>

class KelGraphicWindow;
class RurImmersiveData;
class RurMultipipeData;

// What the host decided about a window beyond KelSupportSettings. Nothing here is owned.
struct KelGraphicWindowSettings {
    RurMultipipeData* m_MultipipeData = nullptr;
    RurImmersiveData* m_ImmersiveData = nullptr;
    KelGraphicWindow* m_VirtualWindow = nullptr;  // the window that draws this one with its other slaves
    bool m_IsVirtualWindow = false;
    bool m_FBO = false;  // draws into an attached texture
    // 0: every frame is a full frame. 1: only the first ones are, and those after a change of the size, the
    // device or the passes. Changes of the scene, the viewpoints and the highlights alone aren't redrawn.
    int m_PartialRedraw = 0;
    // A virtual window borrows these two of the slave that it prepares.
    int m_ViewValue = 0;
    float m_ViewFactor = 0.0f;
    float m_TimeWarpValue = 0.0f;
};

// An on-screen support. The engine's window derives from it and draws; the base keeps the host's side:
// settings, slave windows and events, which are dispatched on the window's callback manager without
// notification and data.
//
// The host has it made by Driver_CreateGraphicWindow, fills m_Settings and adds viewpoints, calls Create and
// then Expose. From then on Draw asks KelVisualizationScheduler for a frame, which says how the picture
// comes.
class KelGraphicWindow : public KelSupport {
public:
    // The option is 0, as that of a slave window.
    KelGraphicWindow(int width, int height, int option);
    ~KelGraphicWindow() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    static constexpr KelCallbackEvent GRAPHICWINDOW_EXPOSE = "GRAPHICWINDOW_EXPOSE";
    static constexpr KelCallbackEvent GRAPHICWINDOW_BEGINDRAWING = "GRAPHICWINDOW_BEGINDRAWING";
    static constexpr KelCallbackEvent GRAPHICWINDOW_ENDING_DRAW = "GRAPHICWINDOW_ENDING_DRAW";
    static constexpr KelCallbackEvent GRAPHICWINDOW_BEGINTIMEWARP = "GRAPHICWINDOW_BEGINTIMEWARP";
    static constexpr KelCallbackEvent GRAPHICWINDOW_TIMEWARP = "GRAPHICWINDOW_TIMEWARP";
    static constexpr KelCallbackEvent GRAPHICWINDOW_ENDTIMEWARP = "GRAPHICWINDOW_ENDTIMEWARP";

    virtual HRESULT SynchronizeSlaveWindows() { return E_FAIL; }
    using KelSupport::_PerformDraw;
    virtual void _PerformDraw(int, int, int forceSprites);
    // The next draw is executed at once and shows what the host has now. From then on no picture of the
    // window comes late, but its frames take longer: nothing is culled ahead.
    virtual void _ForceSynchro() {}
    // Null past the last slave.
    virtual KelGraphicWindow* GetSlaveWindow(int index) const;
    virtual void _GetObserverStats(KelViewpoint* viewpoint, vDirectStats& stats);
    // Puts the window into the widget and takes over its size. Before the first Expose.
    virtual void Create(const KelSysWidgetEx& widget);
    virtual void _Reserved7() {}
    virtual void SetViewportOption(uint32_t, uint32_t) {}
    // All bits set for an unknown option.
    virtual uint32_t GetViewportOption(uint32_t) { return 0xFFFFFFFF; }
    // Called by the scheduler at the start of a frame; the host calls Draw.
    virtual void DrawRequest() {}
    // The last picture is still to come: the next frame shows it.
    virtual bool HasVolatileWork() { return false; }
    virtual void UnregisterFromFrameManager();
    // The window has appeared, or appeared again. Nothing is drawn before; it asks for a draw itself.
    virtual void Expose();
    // Takes over a size that was set; ResizeWindow sets it, too. The host then calls Draw.
    virtual void Resize() {}
    virtual void ResizeWindow(int width, int height);
    virtual void ReleaseDevice() {}
    virtual void ReleaseAll() {}
    virtual void PresentTimeWarp(float) {}
    virtual void _Reserved8() {}
    virtual void _Reserved9() {}

    // Changed by the host side; the getters below answer from it.
    KelGraphicWindowSettings m_WindowSettings;

    RurMultipipeData* GetMultipipeData() const { return m_WindowSettings.m_MultipipeData; }
    RurImmersiveData* GetImmersiveData() const { return m_WindowSettings.m_ImmersiveData; }
    KelGraphicWindow* GetVirtualWindow() const { return m_WindowSettings.m_VirtualWindow; }
    bool IsVirtualWindow() const { return m_WindowSettings.m_IsVirtualWindow; }
    bool IsSlaveWindow() const { return m_WindowSettings.m_VirtualWindow != nullptr; }
    bool GetFBOFlag() const { return m_WindowSettings.m_FBO; }
    // Not owned. The slave learns who draws it: this window, with itself. Before both are exposed.
    void AddSlaveWindow(KelGraphicWindow* slave);
    void RemoveSlaveWindow(KelGraphicWindow* slave);
    int GetNbSlaveWindow() const { return static_cast<int>(m_Slaves.size()); }
    // Absent until Create.
    const std::optional<KelSysWidgetEx>& GetWidget() const { return m_Widget; }

    void GenerateBeginDrawingEvent();
    // Asks the virtual window for the draw that the given one can't do itself, if it is a slave.
    static void ComputeDrawForVirtualWindow(const KelGraphicWindow* window);
    // A slave window is drawn by the window that shows all slaves as one picture.
    static KelSupport& GetEffectiveSupport(KelSupport& support);
    void ApplyDistorsion() {}

private:
    std::vector<KelGraphicWindow*> m_Slaves;
    std::optional<KelSysWidgetEx> m_Widget;
};
