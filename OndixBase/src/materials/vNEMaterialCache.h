#pragma once
#include <Arbor/RurMaterialNotifDispatcher.h>
#include <Kiln/vShaderOptions.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "materials/vNEMaterialKey.h"

class vMaterial;
class vTextureResource;
class vNEClippingVolumeCache;
class vNEViewpointRenderData;

// Finds the renderer's materials for the host's materials and keeps them in step with these, and with the
// appearance and the lights of the viewpoint, which owns the cache and writes its public members. The
// materials belong to the engine's pool. One thread at a time.
class vNEMaterialCache final : public RurMaterialNotifDispatcher::Subscriber {
public:
    explicit vNEMaterialCache(vNEClippingVolumeCache& clippingVolumes);
    vNEMaterialCache(const vNEMaterialCache&) = delete;
    vNEMaterialCache& operator=(const vNEMaterialCache&) = delete;
    ~vNEMaterialCache() override;

    // The material that draws the host's material with these settings, without a reference: who needs it
    // beyond the frame takes one, else it may be handed to somebody else. Null when none could be made.
    vMaterial* GetMaterial(RurMaterialApplication* application, const vNEMaterialKey& key);
    vMaterial* GetMaterialForGraphicMaterial(KelGraphicMaterial* graphicMaterial, const vNEMaterialKey& key);

    // Whether a host's material has changed since the last update.
    bool IsOutdated() const {
        return !m_GraphicMaterials.m_Modified.empty() || !m_Applications.m_Modified.empty();
    }
    // For the key of draws that don't wait for the update: 0 while neither of the two has changed since the
    // last one. Listens to the application from now on: the next draw may find another material in it.
    uint64_t GetPendingVersion(KelGraphicMaterial* graphicMaterial, RurMaterialApplication* application);

    // Once a frame: applies what has changed since the last one and gives back what nobody draws any more.
    void Update(const vNEViewpointRenderData& renderData);
    // Gives all materials back to the pool.
    void Clear();

    // Both look at graphic materials only.
    uint64_t GetMaterialCount() const;
    uint64_t GetSizeInBytes() const;

    void OnMaterialModified(KelGraphicMaterial* graphicMaterial) override;
    void OnMaterialApplicationModified(RurMaterialApplication* application) override;
    void OnMaterialDeleted(KelGraphicMaterial* graphicMaterial) override;
    void OnMaterialApplicationDeleted(RurMaterialApplication* application) override;

    bool m_LightingDirty = true;
    bool m_AppearanceDirty = true;        // one of the values below has changed
    bool m_HasAuthoringMaterial = false;  // of a kind for which the sky's light is approximated
    float m_ColorFactor = 0;
    float m_TextureLodBias = 0;

private:
    struct Entry {
        vMaterial* m_Material = nullptr;              // held by the pool; null when there was none
        vShaderOptions::Options m_MaterialOptions;    // those of the host's material
        ONK::vSmartPtr<vTextureResource> m_LightMap;  // the key's, which is written again at each refresh
    };
    using Entries = std::map<vNEMaterialKey, Entry>;

    // What is known of one kind of host materials, its owners.
    template <class Owner>
    struct Owners {
        std::map<Owner*, Entries> m_Entries;
        std::map<Owner*, uint64_t> m_Modified;  // with the version of the last change
        std::set<Owner*> m_Crowded;             // to be trimmed
    };

    template <class Owner>
    vMaterial* _GetMaterial(Owners<Owner>& owners, Owner& owner, const vNEMaterialKey& key);
    // The material that is then known for the key.
    static vMaterial* _Store(Entries& entries, const vNEMaterialKey& key, const Entry& entry);
    void _Subscribe(KelGraphicMaterial& graphicMaterial);
    void _Subscribe(RurMaterialApplication& application);

    // These fill the material, and the key's materialOptions and colourSignificant, from the host's material.
    void _SetUp(vMaterial& material, KelGraphicMaterial& graphicMaterial, vNEMaterialKey& key) const;
    void _SetUp(vMaterial& material, RurMaterialApplication& application, vNEMaterialKey& key) const;
    void ApplyKey(vMaterial& material, const vNEMaterialKey& key) const;
    float _GetColorFactor(const vNEMaterialKey& key) const {
        return key.useColourFactor ? m_ColorFactor : 1.0f;
    }

    template <class Owner>
    void _Update(Owners<Owner>& owners, const vNEViewpointRenderData& renderData);
    template <class Owner>
    void _Refresh(Owner& owner, Entries& entries, const vNEViewpointRenderData& renderData);
    static void _Trim(Entries& entries);
    template <class Owner>
    void _Drop(Owners<Owner>& owners, Owner* owner);
    template <class Owner>
    void _DropAll(Owners<Owner>& owners);

    vNEClippingVolumeCache& m_ClippingVolumes;
    Owners<KelGraphicMaterial> m_GraphicMaterials;
    Owners<RurMaterialApplication> m_Applications;
    // Without an entry but maybe still drawn: the host's material is gone, or two variants of it became the
    // same.
    std::vector<vMaterial*> m_Retired;
};
