#pragma once
#include <cstdint>

// The compositor that shows the frames in a headset. None is there unless a test sets one; it then answers
// what the test gave it.
class vOpenXRCompositor {
public:
    struct Values {
        uint64_t m_Session = 0;
        int m_SwapChainWidth = 0, m_SwapChainHeight = 0;
        // Handed into the description of the window's back buffer.
        uint64_t m_SwapChainImageDesc = 0;
        // 0 keeps the window's size.
        int m_InnerWidth = 0, m_InnerHeight = 0;
        int m_ViewCount = 2;
    };

    vOpenXRCompositor() = default;
    explicit vOpenXRCompositor(const Values& values) : m_Values(values) {}

    static vOpenXRCompositor* GetInstance();
    // The caller keeps owning the compositor; null takes it away.
    static void SetInstance(vOpenXRCompositor* compositor);

    uint64_t GetSession() const { return m_Values.m_Session; }
    void GetSwapChainSize(int& width, int& height) const {
        width = m_Values.m_SwapChainWidth;
        height = m_Values.m_SwapChainHeight;
    }
    uint64_t GetSwapChainImageDesc() const { return m_Values.m_SwapChainImageDesc; }
    void GetInnerSize(int& width, int& height) const {
        width = m_Values.m_InnerWidth;
        height = m_Values.m_InnerHeight;
    }
    int GetViewCount() const { return m_Values.m_ViewCount; }

private:
    Values m_Values;
};
