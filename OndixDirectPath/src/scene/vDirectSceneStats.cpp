/*
 * Reports no statistics: the counters come back in their default state, the sizes as zeros.
 */
#include <algorithm>

#include "scene/vDirectScene.h"

void vDirectScene::SetStatsActivation(int32_t /*debugObserverMode*/) {}

void vDirectScene::GetStats(vDirectStats& stats, bool /*detailed*/) const {
    stats = {};
}

void vDirectScene::GetMemoryUsage(uint64_t (&sizes)[6]) const {
    std::fill_n(sizes, 6, 0);
}
