/*
 * Makes the map on first use and never deletes it.
 */
#include "frame/vVolDeferredReleaseMap.h"

vVolDeferredReleaseMap* vVolDeferredReleaseMap::GetInstance() {
    static auto* const s_Instance = new vVolDeferredReleaseMap;
    return s_Instance;
}
