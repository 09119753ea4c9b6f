#pragma once
#include <Kiln/vShaderOptions.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <map>

#include "drawing/vDirectMaterialKey.h"

class vMaterial;
class vNEAppearance;
class vNEMaterialCache;
class vNEViewpointRenderData;

// Facts about a draw that a material depends on besides its key. The cache returns the first group.
struct vDirectMaterialFlags {
    enum : uint32_t {
        eTransparent = 1u << 0,
        eAlphaTest = 1u << 1,
        eSceneMaterial = 1u << 9,
        eSparseTexture = 1u << 10,

        eMainSpace = 1u << 3,
        eDecalMaterial = 1u << 4,
        eVertexFlag0 = 1u << 5,
        eVertexFlag1 = 1u << 6,
        eUnlit = 1u << 7,
        eDrawFlag2 = 1u << 8,
        eReceivesShadows = 1u << 11,
        eReceivesReflections = 1u << 12,
        eVertexFlag2 = 1u << 13,
        eVertexFlag3 = 1u << 14,
        eCapped = 1u << 15,
        eVertexKind1 = 1u << 16,
        eVertexKind2 = 1u << 17,
    };
};

struct vDirectMaterialEntry {
    enum EFlag : uint8_t { eTransparent = 1, eLit = 2, eApplied = 4, eSceneMaterial = 16 };

    ONK::vSmartPtr<vMaterial> m_Material;         // of the engine's pool, which also holds it
    ONK::vSmartPtr<vTextureResource> m_LightMap;  // that of the key, which a refresh applies again
    uint8_t m_Flags = 0;
};

// Gives the draws of one retained scene their renderer materials: those of host materials come from the
// viewpoint's cache, the others are its own. The scene owns it. Main thread.
class vDirectMaterialCache {
public:
    vDirectMaterialCache() = default;
    // Gives its own materials back to the pool, unless somebody still draws them.
    virtual ~vDirectMaterialCache();
    vDirectMaterialCache(const vDirectMaterialCache&) = delete;
    vDirectMaterialCache& operator=(const vDirectMaterialCache&) = delete;

    // The material that draws the key, without a reference; null when there is none. Completes the key, and
    // the flags (vDirectMaterialFlags). viewMode: that of the draw, which may differ from the appearance's.
    virtual vMaterial* SetupMaterial(vDirectMaterialKey& key, uint32_t& flags,
                                     const vNEAppearance& appearance, vNEViewpointRenderData& renderData,
                                     uint32_t viewMode);

    // Around everything that sets up materials in a frame. force: something has changed.
    void BeginRefresh(bool force);
    // Drops what nobody draws any more and writes what has changed.
    void Refresh(const vNEAppearance& appearance, vNEViewpointRenderData& renderData);
    void DirtifyMaterials() { m_AreMaterialsDirty = m_IsLightingDirty = true; }
    void DirtifyLighting() { m_IsLightingDirty = true; }

    // Both include the viewpoint's cache.
    uint64_t GetMaterialCount() const;
    uint64_t GetSizeInBytes() const;

    // The viewpoint's; without it no host material is drawn.
    void SetMaterialCache(vNEMaterialCache* cache) { m_MaterialCache = cache; }

private:
    // vDirectMaterialOptions.cpp
    static vShaderOptions::Options _BuildShaderOptions(const vNEAppearance& appearance,
                                                       const vDirectMaterialKey& key, uint32_t flags);

    void _ApplyParameters(vDirectMaterialEntry& entry, const vDirectMaterialKey& key,
                          const vNEAppearance& appearance, const vNEViewpointRenderData& renderData);
    void _Purge();
    // vDirectHostMaterials.cpp. Leaves the entry without material when the draw takes none of the host's.
    void _SetupHostMaterial(vDirectMaterialEntry& entry, vDirectMaterialKey& key,
                            const vNEAppearance& appearance, const vNEViewpointRenderData& renderData,
                            uint32_t viewMode);

    std::map<vDirectMaterialKey, vDirectMaterialEntry> m_Entries;
    bool m_AreMaterialsDirty = false;
    bool m_IsLightingDirty = false;
    bool m_IsClean = true;
    vNEMaterialCache* m_MaterialCache = nullptr;
};
