#pragma once
#include <Bedrock/KelCallbacks.h>

class KelGraphicWindow;

// Publishes the end of every frame. There is one in the process, known to the scheduler from load time on.
class KelFrameManager {
public:
    static KelFrameManager& GetInstance();

    // Dispatched at every frame end, without notification and data.
    static KelCallbackEvent FRAMEMANAGER_ENDFRAME() { return "FRAMEMANAGER_ENDFRAME"; }
    KelCallbackManager& GetCallbackManager() { return m_Callbacks; }

    // Withdraws the window's wish to be drawn; harmless for an unknown window.
    void UnregisterGW(KelGraphicWindow* window);

private:
    KelFrameManager() = default;

    KelCallbackManager m_Callbacks;
};
