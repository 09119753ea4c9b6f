#pragma once

namespace ONK {

class vThreadUtils {
public:
    // Names the calling thread for debuggers and profilers; the system keeps the first 15 bytes.
    static void SetThreadName(const char* name);
};

}  // namespace ONK
