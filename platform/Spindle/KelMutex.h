#pragma once
#include <mutex>

// The host's recursive lock. Constant-initialised and without a destructor, so that a global one works from
// the first load-time object to the last exit handler.
class KelMutex {
public:
    // The host's creation options; they make no difference here.
    constexpr explicit KelMutex(int = 0, int = 1, int = 0) noexcept {}
    KelMutex(const KelMutex&) = delete;
    KelMutex& operator=(const KelMutex&) = delete;

    void Lock() { m_Mutex.lock(); }
    void Unlock() { m_Mutex.unlock(); }

private:
    std::recursive_mutex m_Mutex;
};

// Unlocks at the end of its scope. It locks only when it is told to: several callers do so in multi-process
// mode only.
class KelMutexUniqueLock {
public:
    explicit KelMutexUniqueLock(KelMutex& mutex) : m_Mutex(mutex) {}
    ~KelMutexUniqueLock() {
        if (m_Locked)
            m_Mutex.Unlock();
    }
    KelMutexUniqueLock(const KelMutexUniqueLock&) = delete;
    KelMutexUniqueLock& operator=(const KelMutexUniqueLock&) = delete;

    void Lock() {
        if (!m_Locked)
            m_Mutex.Lock();
        m_Locked = true;
    }

private:
    KelMutex& m_Mutex;
    bool m_Locked = false;
};
