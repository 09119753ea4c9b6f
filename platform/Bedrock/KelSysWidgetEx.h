#pragma once
#include <Windows/Windows.h>

// The widget that a host window is shown in. Supports without a window have none.
class KelSysWidgetEx {
public:
    explicit KelSysWidgetEx(HWND window) : m_Window(window) {}

    HWND GetWindow() const { return m_Window; }
    HDC GetDC() const { return m_Window != nullptr ? ::GetDC(m_Window) : nullptr; }

private:
    HWND m_Window;
};
