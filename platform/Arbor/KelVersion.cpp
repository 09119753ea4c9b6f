/*
 * Counts up atomically from 1, so threads never share a number.
 */
#include <Arbor/KelVersion.h>

#include <atomic>

uint64_t KelMakeVersion() {
    static std::atomic<uint64_t> s_Last = 0;
    return ++s_Last;
}
