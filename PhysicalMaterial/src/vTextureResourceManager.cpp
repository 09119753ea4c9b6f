#include "vTextureResourceManager.h"

#include <new>

namespace {
vTextureResourceManager* s_Instance = nullptr;
}

bool vTextureResourceManager::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vTextureResourceManager;
    }
    return s_Instance != nullptr;
}

void vTextureResourceManager::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vTextureResourceManager* vTextureResourceManager::GetInstance() {
    return s_Instance;
}
