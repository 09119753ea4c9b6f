#include <Spindle/KelEvent.h>
#include <Spindle/KelMutex.h>
#include <gtest/gtest.h>

#include <thread>

namespace {

TEST(KelEvent, WaiterMayDeleteItAtOnce) {
    for (int i = 0; i < 500; ++i) {
        KelEvent* const event = CreateKelEvent(0);
        std::thread signaller([event] { event->Signal(); });
        EXPECT_EQ(WaitForSingleEvent(event, -1), 0);
        delete event;
        signaller.join();
    }
}

TEST(KelEvent, StaysSignalledUntilReset) {
    KelEvent event;
    EXPECT_NE(WaitForSingleEvent(&event, 0), 0);
    event.Signal();
    EXPECT_EQ(WaitForSingleEvent(&event, 0), 0);
    EXPECT_EQ(WaitForSingleEvent(&event, 0), 0);
    event.Reset();
    EXPECT_NE(WaitForSingleEvent(&event, 1), 0);
}

TEST(KelMutexUniqueLock, LocksOnlyWhenTold) {
    KelMutex mutex;
    int value = 0;
    {
        KelMutexUniqueLock idle(mutex);
        // Would never end if the lock above had taken the mutex.
        std::thread([&] {
            KelMutexUniqueLock lock(mutex);
            lock.Lock();
            lock.Lock();
            value = 1;
        }).join();
    }
    // And would never end here if the thread had left it locked.
    std::thread([&] {
        mutex.Lock();
        ++value;
        mutex.Unlock();
    }).join();
    EXPECT_EQ(value, 2);
}

}  // namespace
