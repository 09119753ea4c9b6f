/*
 * Ties a graphic window to its system widget, to the frame manager and to a virtual window that
 * can stand in for it. The link between virtual window and slave has two ends, a list in the one
 * and a pointer in the other, which adding, removing and destroying keep in step. Neither end owns
 * the other. Exposing and the beginning of drawing are only announced through the callback
 * manager.
 */
#include <OndixKernel/vDirectStats.h>
#include <Plinth/KelFrameManager.h>
#include <Plinth/KelGraphicWindow.h>

#include <algorithm>

const KelMetaClass* KelGraphicWindow::MetaObject() {
    static const KelMetaClass meta("KelGraphicWindow", KelSupport::MetaObject());
    return &meta;
}

KelGraphicWindow::KelGraphicWindow(int width, int height, int) : KelSupport(width, height, nullptr) {}

KelGraphicWindow::~KelGraphicWindow() {
    // Withdraws a pending draw request, which would otherwise refer to a destroyed window.
    KelFrameManager::GetInstance().UnregisterGW(this);
    if (m_WindowSettings.m_VirtualWindow) {
        m_WindowSettings.m_VirtualWindow->RemoveSlaveWindow(this);
    }
    // The slaves may live on, so their pointers to this window must go.
    for (KelGraphicWindow* slave : m_Slaves) {
        slave->m_WindowSettings.m_VirtualWindow = nullptr;
    }
}

void KelGraphicWindow::_PerformDraw(int, int, int) {}

KelGraphicWindow* KelGraphicWindow::GetSlaveWindow(int index) const {
    // A negative index turns into a huge one, so the single comparison rejects it too.
    const auto i = static_cast<size_t>(index);
    return i < m_Slaves.size() ? m_Slaves[i] : nullptr;
}

void KelGraphicWindow::_GetObserverStats(KelViewpoint*, vDirectStats& stats) {
    stats = {};
}

void KelGraphicWindow::Create(const KelSysWidgetEx& widget) {
    m_Widget = widget;
    RECT rectangle;
    // If the call fails, the size stays as it was. The rectangle covers the whole window,
    // including its frame.
    if (GetWindowRect(widget.GetWindow(), &rectangle)) {
        SetWidthAndHeight(static_cast<float>(rectangle.right - rectangle.left),
                          static_cast<float>(rectangle.bottom - rectangle.top));
    }
}

void KelGraphicWindow::UnregisterFromFrameManager() {
    KelFrameManager::GetInstance().UnregisterGW(this);
}

void KelGraphicWindow::Expose() {
    GetCallbackManager().Dispatch(GRAPHICWINDOW_EXPOSE);
}

void KelGraphicWindow::ResizeWindow(int width, int height) {
    // The new size must be in place before Resize runs.
    SetWidthAndHeight(static_cast<float>(width), static_cast<float>(height));
    Resize();
}

void KelGraphicWindow::AddSlaveWindow(KelGraphicWindow* slave) {
    m_WindowSettings.m_IsVirtualWindow = true;
    slave->m_WindowSettings.m_VirtualWindow = this;
    m_Slaves.push_back(slave);
}

void KelGraphicWindow::RemoveSlaveWindow(KelGraphicWindow* slave) {
    // Only a window found in the list is unlinked; a slave of another virtual window keeps its
    // pointer.
    if (std::erase(m_Slaves, slave)) {
        slave->m_WindowSettings.m_VirtualWindow = nullptr;
    }
}

void KelGraphicWindow::ComputeDrawForVirtualWindow(const KelGraphicWindow* window) {
    if (KelGraphicWindow* const virtualWindow = window->GetVirtualWindow()) {
        virtualWindow->Draw();
    }
}

KelSupport& KelGraphicWindow::GetEffectiveSupport(KelSupport& support) {
    const auto* const window = KelSysDynamicCast<KelGraphicWindow>(&support);
    // A support that is no graphic window, or has no virtual window, stands for itself.
    KelGraphicWindow* const shown = window ? window->GetVirtualWindow() : nullptr;
    return shown ? *shown : support;
}

void KelGraphicWindow::GenerateBeginDrawingEvent() {
    GetCallbackManager().Dispatch(GRAPHICWINDOW_BEGINDRAWING);
}
