#pragma once
#include <OndixBase/Export.h>

#include <cstdint>

// The switches by which a viewpoint skips passes of its frame. They are known by number: a pass is stamped
// with one, and the viewpoint's render data hold the set of those to skip.
class ONDIXBASE_API vNEPassFilter {
public:
    enum class EType : uint32_t { None = 0 };  // 1 to 64 are the switches

    // The position of the switch in a 64-bit set. That of None is UINT32_MAX, so that adding 1 always gives
    // the type back.
    static uint32_t GetFilter(EType type);
};
