#pragma once
#include <cstdint>

// Position of a frame's samples in their pixels, from -0.5 up to 0.5: the radical inverse of the index,
// which spreads any number of successive samples evenly. Base 2 for one direction, 3 for the other.
double HaltonJitter(uint32_t base, uint32_t index);

// After how many frames the positions repeat while DLSS scales the picture up by a factor: the larger the
// pixels, the more samples they need. 0 without a picture.
uint32_t GetDLSSJitterPeriod(float scale);
