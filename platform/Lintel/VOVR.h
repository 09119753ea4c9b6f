#pragma once

// The host's headset session. None runs unless a test says so.
class VOVR {
public:
    static bool SessionIsRunning();
    static void SetSessionRunning(bool running);
};
