#pragma once
#include <cstdint>

// Switches of the renderer for those who debug it. Plain globals, valid before the engine starts.
struct vDebug {
    struct __Internal {
        // 1: passes mark their commands with names for graphics debuggers
        static int32_t s_GPUMakerActivation;
    };
};
