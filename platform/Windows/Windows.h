#pragma once
#include <cstdint>

// Windows of the host process. They are records of a rectangle and a device context; nothing appears on a
// screen. Handles are never used twice, so one of a destroyed window is safe to ask about. All calls are
// thread-safe.

struct HostWindow;
struct HostDeviceContext;
using HWND = HostWindow*;
using HDC = HostDeviceContext*;

struct RECT {
    int32_t left, top, right, bottom;
};

// What a host does with its windows. A shown window needs a handle, else a restart of the engine doesn't
// restore it.
HWND CreateHostWindow(const RECT& rectangle);
void MoveHostWindow(HWND window, const RECT& rectangle);
void DestroyHostWindow(HWND window);

// The window's context; for null, the screen's, which all share. Null for a destroyed window.
HDC GetDC(HWND window);
// Null for the screen's context and for that of a destroyed window.
HWND WindowFromDC(HDC context);
// False, and an empty rectangle, when there is no such window.
bool GetWindowRect(HWND window, RECT* rectangle);

// Object face of a window, owned by the window.
class CWnd {
public:
    static CWnd* FromHandle(HWND window);

    HWND m_hWnd = nullptr;
};

// Never waits for anybody: title and text go to the layer's reports, and the answer is 1 ("OK"). Defined
// beside the reports, above this library.
int MessageBoxA(HWND owner, const char* text, const char* title, unsigned type);
