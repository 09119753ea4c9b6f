#include "materials/vNEMaterialPool.h"

namespace {
vNEMaterialPool* s_Instance = nullptr;
}

void vNEMaterialPool::Create() {
    if (s_Instance == nullptr) {
        s_Instance = new vNEMaterialPool;
    }
}

void vNEMaterialPool::Destroy() {
    delete s_Instance;
    s_Instance = nullptr;
}

void vNEMaterialPool::Purge() {}
