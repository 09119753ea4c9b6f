#include <Spindle/KelEvent.h>

#include <chrono>

void KelEvent::Signal() {
    // Notified under the lock: the waiter gets on only after the unlock, when nothing of the event is used
    // any more.
    const std::lock_guard lock(m_Mutex);
    m_Signalled = true;
    m_Changed.notify_all();
}

void KelEvent::Reset() {
    const std::lock_guard lock(m_Mutex);
    m_Signalled = false;
}

bool KelEvent::Wait(int milliseconds) {
    std::unique_lock lock(m_Mutex);
    const auto signalled = [this] { return m_Signalled; };
    if (milliseconds >= 0)
        return m_Changed.wait_for(lock, std::chrono::milliseconds(milliseconds), signalled);
    m_Changed.wait(lock, signalled);
    return true;
}

KelEvent* CreateKelEvent(int /*option*/) {
    return new KelEvent;
}

int WaitForSingleEvent(KelEvent* event, int milliseconds) {
    return event->Wait(milliseconds) ? 0 : 1;
}
