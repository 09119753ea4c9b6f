#pragma once
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vShaderOptions.h>
#include <OndixKernel/vHash.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <cstring>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "batching/vVolMaterialParams.h"

// Options of the next volatile materials. Cleared after every full set-up.
class vVolShaderOptions {
public:
    using Options = vShaderOptions::Options;

    // Common options by number, others by name.
    void Enable(uint32_t option, uint16_t value = 1) {
        m_Options = vShaderOptions::EnableOption(m_Options, option, value);
    }
    void Enable(const char* name, uint16_t value = 1) {
        m_Options = vShaderOptions::EnableOption(m_Options, name, value);
    }
    void Disable(uint32_t option) { m_Options = vShaderOptions::DisableOption(m_Options, option); }
    void Combine(Options other) { m_Options = vShaderOptions::CombineOptions(m_Options, other); }
    void Clear() { m_Options = {}; }
    void Save() { m_Saved = m_Options; }
    void Restore() { m_Options = m_Saved; }
    Options Get() const { return m_Options; }

private:
    Options m_Options;
    Options m_Saved;
};

// The materials made in this frame for one kind of look: equal records over one effect share a material.
template <class Params>
class vVolMaterialParamsCache {
public:
    // The pool's current options are part of the look. Null without effect or when no material can be made.
    // Belongs to the pool and lives for the frame.
    static vMaterial* GetMaterial(const Params& params, vEffect* effect, const char* technique = nullptr);

    void Clear() {
        m_LastMaterial = nullptr;
        for (auto& [effect, materials] : m_Effects) {
            materials.clear();
        }
    }

private:
    // Without padding, as its parts.
    struct Key {
        Params m_Params;
        uint32_t m_Technique;
        vShaderOptions::Options m_Options;

        bool operator==(const Key& other) const { return std::memcmp(this, &other, sizeof(Key)) == 0; }
    };
    static_assert(sizeof(Key) == sizeof(Params) + 8);
    struct Hash {
        size_t operator()(const Key& key) const { return ONK::MurmurHash3_x86_32(&key, sizeof(Key), 0); }
    };

    Key m_LastKey{};
    vEffect* m_LastEffect = nullptr;  // only compared
    vMaterial* m_LastMaterial = nullptr;
    std::unordered_map<vEffect*, std::unordered_map<Key, vMaterial*, Hash>> m_Effects;
};

using vVolGeometryMaterialCache = vVolMaterialParamsCache<vVolGeometryMaterialParams>;
using vVolTexturedMaterialCache = vVolMaterialParamsCache<vVolTexturedMaterialParams>;
using vVolMarkerMaterialCache = vVolMaterialParamsCache<vVolMarkerMaterialParams>;
using vVolText3DMaterialCache = vVolMaterialParamsCache<vVolText3DMaterialParams>;
using vVolImageMaterialCache = vVolMaterialParamsCache<vVolImageMaterialParams>;
using vVolTextMaterialCache = vVolMaterialParamsCache<vVolTextMaterialParams>;
using vVolTextGammaMaterialCache = vVolMaterialParamsCache<vVolTextGammaMaterialParams>;
using vVolTextOutlineMaterialCache = vVolMaterialParamsCache<vVolTextOutlineMaterialParams>;
using vVolTextColorMaterialCache = vVolMaterialParamsCache<vVolTextColorMaterialParams>;

// Hands out renderer materials for one frame and uses them again in the next. One instance; main thread.
class vVolMaterialPool {
public:
    // 0 when the pool exists afterwards, else 1.
    static int32_t CreateInstance();
    static void DestroyInstance();
    static vVolMaterialPool* GetInstance();
    // At an engine stop: gives all materials back. 1 without an instance, else 0.
    static int32_t Clean();
    void NotifyNewFrame();

    // A material that nobody else has in this frame. Null for null and when none can be made.
    vMaterial* GetMaterial(vEffect* effect);

    template <class Params>
    vVolMaterialParamsCache<Params>& GetCache() {
        return std::get<vVolMaterialParamsCache<Params>>(m_Caches);
    }

    vVolShaderOptions m_Options;

private:
    struct EffectPool {
        uint32_t m_Used = 0;
        std::vector<ONK::vSmartPtr<vMaterial>> m_Materials;
    };

    vVolMaterialPool() = default;
    ~vVolMaterialPool() = default;

    void _ClearCaches();

    std::unordered_map<vEffect*, EffectPool> m_Pools;
    std::tuple<vVolGeometryMaterialCache, vVolTexturedMaterialCache, vVolMarkerMaterialCache,
               vVolText3DMaterialCache, vVolImageMaterialCache, vVolTextMaterialCache,
               vVolTextGammaMaterialCache, vVolTextOutlineMaterialCache, vVolTextColorMaterialCache>
        m_Caches;
};

template <class Params>
vMaterial* vVolMaterialParamsCache<Params>::GetMaterial(const Params& params, vEffect* effect,
                                                        const char* technique) {
    vVolMaterialPool* const pool = vVolMaterialPool::GetInstance();
    if (!pool || !effect) {
        return nullptr;
    }
    vVolMaterialParamsCache& cache = pool->GetCache<Params>();
    const Key key{params, technique ? vEffect::GetTechniqueIndex(effect, technique) : 0,
                  pool->m_Options.Get()};
    if (cache.m_LastMaterial && cache.m_LastEffect == effect && cache.m_LastKey == key) {
        return cache.m_LastMaterial;
    }
    vMaterial*& material = cache.m_Effects[effect][key];
    if (!material) {
        material = pool->GetMaterial(effect);
        if (!material) {
            return nullptr;
        }
        if (technique) {
            material->SetTechnique(technique);
        }
        material->SetOptions(key.m_Options);
        params.Apply(material);
    }
    cache.m_LastKey = key;
    cache.m_LastEffect = effect;
    cache.m_LastMaterial = material;
    return material;
}
