/*
 * Stores one process-wide session flag, false at the start.
 */
#include <Lintel/VOVR.h>

namespace {
constinit bool s_SessionRunning = false;
}

bool VOVR::SessionIsRunning() {
    return s_SessionRunning;
}

void VOVR::SetSessionRunning(bool running) {
    s_SessionRunning = running;
}
