#pragma once

class KelSupport;

// Tells whether another program captures what a support draws.
class ArborToPlinthConnectTool {
public:
    static bool IsTechVizCapturedSupport(const KelSupport*) { return s_Captured; }
    static void SetTechVizCaptured(bool captured) { s_Captured = captured; }

private:
    static bool s_Captured;
};
