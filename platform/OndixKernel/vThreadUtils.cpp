#include <OndixKernel/vThreadUtils.h>
#include <pthread.h>

#include <string>

namespace ONK {

void vThreadUtils::SetThreadName(const char* name) {
    // A longer name would be refused as a whole.
    pthread_setname_np(pthread_self(), std::string(name).substr(0, 15).c_str());
}

}  // namespace ONK
