/*
 * Hands an object's engine number back through one shared deleter when the object ends.
 */
#include <Arbor/KelStorageID.h>

#include <atomic>

namespace {

std::atomic<KelStorageID::Deleter> s_Deleter{nullptr};

}  // namespace

KelStorageID::~KelStorageID() {
    // Read once, so that the pointer tested is the one called.
    const Deleter deleter = s_Deleter;
    if (m_ID != 0 && deleter != nullptr) {
        uint32_t storage[] = {m_ID, m_Kind};
        deleter(storage);
    }
}

void KelStorageID::SetDeleter(Deleter deleter) {
    s_Deleter = deleter;
}
