/*
 * Holds the process's single cache manager, constant-initialized before any code runs.
 */
#include <OndixKernel/vDataCache.h>

namespace ONK {

vDataCacheManager& vDataCacheManager::GetInstance() {
    static constinit vDataCacheManager instance;
    return instance;
}

}  // namespace ONK
