#pragma once
#include <atomic>

#include "Anvil/vSingleton.h"

// To be followed in the class's source file by `template class vSingleton<Class>;`.

namespace vSingletonDetail {
// Workers look objects up while the main thread owns them.
template <class T>
constinit std::atomic<T*> s_Instance = nullptr;
}  // namespace vSingletonDetail

template <class T>
T* vSingleton<T>::GetInstance() {
    return vSingletonDetail::s_Instance<T>.load(std::memory_order_acquire);
}

template <class T>
bool vSingleton<T>::CreateInstance() {
    if (GetInstance() == nullptr) {
        vSingletonDetail::s_Instance<T>.store(new T, std::memory_order_release);
    }
    return true;
}

template <class T>
void vSingleton<T>::DestroyInstance() {
    delete vSingletonDetail::s_Instance<T>.exchange(nullptr, std::memory_order_acq_rel);
}
