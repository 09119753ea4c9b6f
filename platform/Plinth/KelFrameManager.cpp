#include <Arbor/KelVisualizationScheduler.h>
#include <Plinth/KelFrameManager.h>
#include <Plinth/KelGraphicWindow.h>

namespace {

// The engine looks for the frame manager while it starts, before any window exists.
[[maybe_unused]] const bool s_Installed = [] {
    KelVisualizationScheduler::SetFrameManager(
        &KelFrameManager::GetInstance(),
        {.m_Request = [](KelGraphicWindow* window) { window->DrawRequest(); },
         .m_Draw = [](KelGraphicWindow* window) { window->_PerformDraw(0, 0, 0); },
         .m_Finish = [](KelGraphicWindow* window) { window->ExecuteAndEnd(); },
         .m_EndFrame =
             [] {
                 KelFrameManager::GetInstance().GetCallbackManager().Dispatch(
                     KelFrameManager::FRAMEMANAGER_ENDFRAME());
             },
         .m_HasWork = [](KelGraphicWindow* window) { return window->HasVolatileWork(); }});
    return true;
}();

}  // namespace

KelFrameManager& KelFrameManager::GetInstance() {
    // Never destroyed: windows and subscribers may end while the process exits.
    static KelFrameManager* const manager = new KelFrameManager;
    return *manager;
}

void KelFrameManager::UnregisterGW(KelGraphicWindow* window) {
    if (KelVisualizationScheduler* scheduler = KelVisualizationScheduler::GetInstance()) {
        scheduler->CancelDrawRequest(window);
    }
}
