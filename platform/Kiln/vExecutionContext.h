#pragma once
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <unordered_map>

class vMaterial;
class vPushContext;

// The handles that bind a prepared material; zeros bind nothing. Its holder releases them.
struct vRuntimeMaterial {
    void Release();

    uint32_t m_CommandGroup = 0;
    uint32_t m_DescriptorSet = 0;
    uint32_t m_SamplerSet = 0;
};

// Prepared materials by their material, which they keep alive.
class vRuntimeMaterialCache {
public:
    vRuntimeMaterialCache() = default;
    vRuntimeMaterialCache(const vRuntimeMaterialCache&) = delete;
    vRuntimeMaterialCache& operator=(const vRuntimeMaterialCache&) = delete;
    ~vRuntimeMaterialCache() { Clear(); }

    // An empty record for a material that isn't there.
    const vRuntimeMaterial& Find(const vMaterial* material) const;
    // The new, empty record; null when the material is null or there already, and so needs no preparation.
    vRuntimeMaterial* Add(vMaterial* material);
    void Clear();

private:
    struct Entry {
        ONK::vSmartPtr<vMaterial> m_Material;
        vRuntimeMaterial m_Runtime;
    };
    std::unordered_map<const vMaterial*, Entry> m_Entries;
};

// Hands state changes and dispatches to a push context's command batch.
class vStateContext {
public:
    explicit vStateContext(vPushContext& context) : m_Context(context) {}

    void Dispatch(int32_t x, int32_t y, int32_t z);

private:
    vPushContext& m_Context;
};

// What a compute task works with. The push context owns it.
struct vExecutionContext {
    vPushContext* m_PushContext = nullptr;  // may be null
    const void* m_Resources = nullptr;      // runtime resources of the pass, for vMaterial::Prepare
    vRuntimeMaterialCache m_Materials;
};

// What the preparation of a compute task works with.
struct vPrepareContext {
    static constexpr uint32_t kIdentifier = 12568;

    uint32_t m_Identifier = kIdentifier;
    vExecutionContext* m_ExecutionContext = nullptr;  // may be null
};
