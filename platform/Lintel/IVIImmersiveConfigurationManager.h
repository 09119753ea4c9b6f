#pragma once

// Says whether the process shows its pictures in an immersive device. There always is one unless a test
// takes it away; its state is 0, "no", until somebody sets it.
class IVIImmersiveConfigurationManager {
public:
    static IVIImmersiveConfigurationManager* GetManager();
    // Replaces the manager, which the caller keeps owning; null takes it away.
    static void SetManager(IVIImmersiveConfigurationManager* manager);

    void GetImmersiveState(int& state) const { state = m_State; }
    // 1 switches the immersive mode on.
    void SetImmersiveState(int state) { m_State = state; }

private:
    int m_State = 0;
};
