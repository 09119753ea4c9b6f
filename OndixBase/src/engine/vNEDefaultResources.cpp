#include "engine/vNEDefaultResources.h"

#include <new>

namespace {
vNEDefaultResources* s_Instance = nullptr;
}

std::int32_t vNEDefaultResources::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vNEDefaultResources;
    }
    return s_Instance != nullptr ? 0 : 1;
}

void vNEDefaultResources::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vNEDefaultResources* vNEDefaultResources::GetInstance() {
    return s_Instance;
}

RurMaterialBuilder* vNEDefaultResources::CreateMaterialBuilder(const RurMaterialTypeDesc& /*descriptor*/) {
    return nullptr;
}
