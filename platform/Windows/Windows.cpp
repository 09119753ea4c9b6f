/*
 * Imitates the system's windows with a table from numbers to rectangles. CreateHostWindow hands
 * out a number dressed as a handle, and the other calls turn the handle back into the number and
 * look it up. A handle whose window is gone is simply not found, which gives null, false or no
 * effect. One mutex guards the table and the counter.
 */
#include <Windows/Windows.h>

#include <map>
#include <mutex>

namespace {

struct WindowRecord {
    RECT rectangle;
    CWnd face;
};

struct State {
    std::mutex mutex;
    std::map<std::uintptr_t, WindowRecord> windows;
    std::uintptr_t lastNumber = 0;

    // The caller must hold the mutex, and must go on holding it while it uses the rectangle.
    WindowRecord* Find(std::uintptr_t number) {
        const auto found = windows.find(number);
        return found != windows.end() ? &found->second : nullptr;
    }
};

// Never destroyed: exit handlers may still close windows.
State& GetState() {
    // The reference keeps the allocated object reachable, and the initialization of a local static
    // is thread-safe.
    static auto& s_State = *new State;
    return s_State;
}

// A handle is a number in a pointer's clothes; nobody follows it. A window and its context share theirs, and
// the screen's context has one that no window gets.
constexpr std::uintptr_t kScreen = ~std::uintptr_t{0};

template <class Handle>
Handle ToHandle(std::uintptr_t number) {
    return reinterpret_cast<Handle>(number);
}
template <class Handle>
std::uintptr_t ToNumber(Handle handle) {
    return reinterpret_cast<std::uintptr_t>(handle);
}

}  // namespace

HWND CreateHostWindow(const RECT& rectangle) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    // Counted up before use, so the first window gets 1 and no window gets 0, which would be a
    // null handle. Numbers of destroyed windows aren't given out again.
    const std::uintptr_t number = ++state.lastNumber;
    WindowRecord& window = state.windows[number];
    window.rectangle = rectangle;
    window.face.m_hWnd = ToHandle<HWND>(number);
    return window.face.m_hWnd;
}

void MoveHostWindow(HWND window, const RECT& rectangle) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    if (WindowRecord* const record = state.Find(ToNumber(window)))
        record->rectangle = rectangle;
}

void DestroyHostWindow(HWND window) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    state.windows.erase(ToNumber(window));
}

HDC GetDC(HWND window) {
    // Null has to be caught before the lookup, which would find no window 0 and answer null.
    if (window == nullptr)
        return ToHandle<HDC>(kScreen);
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    return state.Find(ToNumber(window)) != nullptr ? ToHandle<HDC>(ToNumber(window)) : nullptr;
}

HWND WindowFromDC(HDC context) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    // The screen's number isn't in the table, so its context gives null just as that of a
    // destroyed window does.
    return state.Find(ToNumber(context)) != nullptr ? ToHandle<HWND>(ToNumber(context)) : nullptr;
}

bool GetWindowRect(HWND window, RECT* rectangle) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    const WindowRecord* const record = state.Find(ToNumber(window));
    *rectangle = record != nullptr ? record->rectangle : RECT{};
    return record != nullptr;
}

CWnd* CWnd::FromHandle(HWND window) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    WindowRecord* const record = state.Find(ToNumber(window));
    // The pointer outlives the lock: a std::map doesn't move its entries when others come or go.
    // It is valid until DestroyHostWindow erases this window.
    return record != nullptr ? &record->face : nullptr;
}
