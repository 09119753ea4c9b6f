/*
 * Keeps renderer materials by effect and hands them out one after the other within a frame. m_Used
 * counts those given out; a new frame resets them and starts at zero again, so a material is
 * acquired only when an effect needs more than its pool holds.
 */
#include "batching/vVolMaterialPool.h"

#include <new>

#include "materials/vNEMaterialPool.h"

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
    if (!s_Instance) {
        return 1;
    }
    // The caches hold plain pointers to the pooled materials, so they are emptied before the
    // materials go.
    s_Instance->_ClearCaches();
    for (const auto& [effect, pool] : s_Instance->m_Pools) {
        for (const ONK::vSmartPtr<vMaterial>& material : pool.m_Materials) {
            vNEMaterialPool::ReleaseMaterial(material.Get());
        }
    }
    s_Instance->m_Pools.clear();
    return 0;
}

void vVolMaterialPool::NotifyNewFrame() {
    _ClearCaches();
    for (auto& [effect, pool] : m_Pools) {
        // Materials from m_Used on weren't handed out since the last reset and need none.
        for (uint32_t m = 0; m < pool.m_Used; ++m) {
            pool.m_Materials[m]->Reset();
        }
        pool.m_Used = 0;
    }
}

vMaterial* vVolMaterialPool::GetMaterial(vEffect* effect) {
    if (!effect) {
        return nullptr;
    }
    // The address can't get another meaning: the materials keep their effect alive.
    EffectPool& pool = m_Pools[effect];
    if (pool.m_Used == pool.m_Materials.size()) {
        vMaterial* const material = vNEMaterialPool::AcquireMaterial(effect);
        if (!material) {
            return nullptr;
        }
        pool.m_Materials.emplace_back(material);
    }
    // With three materials all in use, a fourth has been appended above, and m_Used goes from 3 to
    // 4.
    return pool.m_Materials[pool.m_Used++].Get();
}

void vVolMaterialPool::_ClearCaches() {
    std::apply([](auto&... caches) { (caches.Clear(), ...); }, m_Caches);
}
