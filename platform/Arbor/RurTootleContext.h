#pragma once

// Settings of the host's mesh optimisation.
class RurTootleContext {
public:
    static RurTootleContext& GetInstance();

    bool GetTootleEnabled() const { return m_Enabled; }
    void SetTootleEnabled(bool enabled) { m_Enabled = enabled; }

    unsigned char m_Remap = 0;  // whether vertices are put in the order of their use

private:
    bool m_Enabled = false;
};
