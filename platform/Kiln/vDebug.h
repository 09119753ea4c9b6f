#pragma once
#include <cstdint>

struct vDebug {
    struct __Internal {
        // 1: passes mark their commands with names for graphics debuggers
        static std::int32_t s_GPUMakerActivation;
    };
};
