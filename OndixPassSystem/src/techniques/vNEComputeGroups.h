#pragma once
#include <cmath>

// How many groups of a compute shader cover a side of a map: each works on 16 texels a side.
inline float CountComputeGroups(float texels) {
    return std::ceil(texels / 16.0f);
}
