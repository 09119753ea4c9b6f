#include <OndixBase/vNETextureManager.h>

#include <new>

namespace {
vNETextureManager* s_Instance = nullptr;
}

HRESULT vNETextureManager::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vNETextureManager;
    }
    return s_Instance != nullptr ? S_OK : E_FAIL;
}

void vNETextureManager::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vNETextureManager* vNETextureManager::GetInstance() {
    return s_Instance;
}

std::int32_t vNETextureManager::RemoveTexture(const void* /*image*/) {
    return 0;
}

void vNETextureManager::Clean() {}

void vNETextureManager::NotifyNewFrame() {}
