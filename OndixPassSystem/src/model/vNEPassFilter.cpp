/*
 * Converts a pass filter's type into an index that counts from zero.
 */
#include <OndixBase/vNEPassFilter.h>

// Type 1 gives 0; type 0 would wrap to 4294967295.
uint32_t vNEPassFilter::GetFilter(EType type) {
    return static_cast<uint32_t>(type) - 1;
}
