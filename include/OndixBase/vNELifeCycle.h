#pragma once
#include <OndixBase/Export.h>

// Starts and stops the whole engine. A process starts it at most once: the first starting driver call does,
// and a terminated engine stays terminated.
class ONDIXBASE_API vNELifeCycle {
public:
    // Always true: a module that failed leaves its services absent, and the driver functions answer
    // neutrally.
    static bool Initialize();
    // Only on the thread that initialised the engine; false, with everything left as it is, on any other,
    // or while something is drawn.
    static bool Terminate();
    static bool IsInitialized();
    // Exit callback of the host: raises the culling worker's stop flag; may run on any thread. Returns the
    // exit code.
    static int AbnormalExit(int code);
};
