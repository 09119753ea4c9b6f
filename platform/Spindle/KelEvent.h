#pragma once
#include <condition_variable>
#include <mutex>

// A signal between threads that stays on until it is reset. The waiter may delete it as soon as it wakes.
class KelEvent {
public:
    KelEvent() = default;
    KelEvent(const KelEvent&) = delete;
    KelEvent& operator=(const KelEvent&) = delete;

    void Signal();
    void Reset();
    // True when signalled, false when the time ran out; a negative time waits without end.
    bool Wait(int milliseconds);

private:
    std::mutex m_Mutex;
    std::condition_variable m_Changed;
    bool m_Signalled = false;
};

// The caller deletes the event. The option makes no difference here.
KelEvent* CreateKelEvent(int option);
// 0 when signalled, 1 when the time ran out; -1 milliseconds waits without end.
int WaitForSingleEvent(KelEvent* event, int milliseconds);
