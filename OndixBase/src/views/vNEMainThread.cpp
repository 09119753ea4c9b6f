/*
 * Keeps the id of the loading thread and compares the caller's with it, to answer, stop or log.
 */
#include "views/vNEMainThread.h"

#include <Bedrock/KelFatalError.h>
#include <OndixKernel/vLog.h>

#include <thread>

namespace {
// Set during static initialisation, so checks made by other static initialisers may run before it
// holds the id.
const std::thread::id sMainThreadId = std::this_thread::get_id();
}

bool vNEIsMainThread() {
    return std::this_thread::get_id() == sMainThreadId;
}

void vNECheckMainThread(std::source_location place) {
    if (!vNEIsMainThread()) {
        KelFatalError(
            "AssertionFailed:std::this_thread::get_id() == sMainThreadId && \"ERROR: we aren't in the main "
            "thread! This part of code isn't thread safe.\"",
            place);
    }
}

void vNEReportEndElsewhere() {
    if (!vNEIsMainThread()) {
        ONK::LogOnce(4,
                     "A support or view ends on another thread than the main one: draws may hang or crash");
    }
}
