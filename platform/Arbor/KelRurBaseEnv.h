#pragma once

// Switches of the host's installation, the same for all supports. Set them before the engine starts.
struct KelRurBaseEnvSettings {
    bool m_AmbianceMode1 = false;
    bool m_AmbianceMode3 = false;
    // From 2 on the host draws further frames while a picture is refined step by step. A host that draws each
    // picture once must set it lower: then all steps are done at once.
    int m_DeferredDrawVersion = 2;
    bool m_QTS = false;           // a run of the host's test tool
    bool m_PoolAllocator = true;  // must not change while scenes exist
    bool m_PipeliningSequential = false;
    bool m_AreaLightClipQuad = false;
};

class KelRurBaseEnv {
public:
    static KelRurBaseEnvSettings s_Settings;

    static bool IsAmbianceActivated(int mode) {
        return (mode == 1 && s_Settings.m_AmbianceMode1) || (mode == 3 && s_Settings.m_AmbianceMode3);
    }
    static int GetDeferredDrawVersion() { return s_Settings.m_DeferredDrawVersion; }
    static bool IsNotAnQTS() { return !s_Settings.m_QTS; }
    static bool IsAnQTS() { return s_Settings.m_QTS; }
    static bool UseRurPoolAllocator() { return s_Settings.m_PoolAllocator; }
    static bool IsPipeliningSequential() { return s_Settings.m_PipeliningSequential; }
    static bool IsRurAreaLightClipQuad() { return s_Settings.m_AreaLightClipQuad; }
};
