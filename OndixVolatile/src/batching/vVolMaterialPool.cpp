#include "batching/vVolMaterialPool.h"

#include <new>

namespace {
vVolMaterialPool* s_Instance = nullptr;
}

int32_t vVolMaterialPool::CreateInstance() {
    if (!s_Instance) {
        s_Instance = new (std::nothrow) vVolMaterialPool;
    }
    return s_Instance ? 0 : 1;
}

void vVolMaterialPool::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vVolMaterialPool* vVolMaterialPool::GetInstance() {
    return s_Instance;
}

int32_t vVolMaterialPool::Clean() {
    return s_Instance ? 0 : 1;
}

void vVolMaterialPool::NotifyNewFrame() {}

vMaterial* vVolMaterialPool::GetMaterial(vEffect*) {
    return nullptr;
}
