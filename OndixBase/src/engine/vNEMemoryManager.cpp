#include "engine/vNEMemoryManager.h"

#include <new>

namespace {
vNEMemoryManager* s_Instance = nullptr;
}

void vNEMemoryManager::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vNEMemoryManager;
    }
}

void vNEMemoryManager::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vNEMemoryManager* vNEMemoryManager::GetInstance() {
    return s_Instance;
}
