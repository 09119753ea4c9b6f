/*
 * Ties the engine's start to the initialisation of a static local, so even a false result is not
 * tried again.
 */
#include "engine/vNEStartGuard.h"

#include <OndixBase/vNELifeCycle.h>

void vNEEnsureStarted() {
    [[maybe_unused]] static const bool s_Started = vNELifeCycle::Initialize();
}
