/*
 * Keeps the renderer materials made for graphic materials and material applications, one variant
 * for each key an owner is drawn with. A lookup that misses takes a material from the pool, sets
 * it up and stores it. Callbacks about changes only note the owner and a version; Update does the
 * work later, refreshing noted owners, trimming crowded ones and reapplying lighting. Materials
 * that lose their entry while somebody may still draw with them wait in m_Retired until the pool
 * alone holds them. Each entry also holds one reference to its key's texture matrix, given back
 * when the entry goes.
 */
#include "materials/vNEMaterialCache.h"

#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelVersion.h>
#include <Arbor/RurMaterialApplication.h>
#include <Bedrock/KelFatalError.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vTextureResource.h>

#include <algorithm>
#include <utility>

#include "materials/vNEMaterialParameters.h"
#include "materials/vNEMaterialPool.h"
#include "materials/vNESceneMaterials.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// From here on, the variants of a host's material that nobody draws are given back.
constexpr size_t kCrowd = 20;

// A count of one is the pool's own reference; anything above it means that somebody still uses the
// material.
bool IsHeldByPoolOnly(const vMaterial* material) {
    return material != nullptr && material->GetReferenceCount() == 1;
}

// What comes from the viewpoint.
void ApplyLighting(const vNEMaterialKey& key, vMaterial* material, vShaderOptions::Options materialOptions,
                   const vNEViewpointRenderData& renderData) {
    if (material == nullptr) {
        return;
    }
    // Three sources make up the options: the key, the material's own set-up and the viewpoint's
    // lights. They are combined afresh each time, so options of lights that have gone don't
    // linger.
    const auto options = vShaderOptions::CombineOptions(key.options, materialOptions);
    material->SetOptions(vShaderOptions::CombineOptions(options, renderData.m_LightShaderOptions));
    if (!renderData.m_ProfileLights.empty()) {
        material->SetParameterTexture("lightProfileMap", renderData.m_ClipAndProbes.m_LightProfileMap.Get());
    }
    vNEMaterialParameters::SetLocalProbe(key.iblLocalIndex, renderData, material);
}

}  // namespace

vNEMaterialCache::vNEMaterialCache(vNEClippingVolumeCache& clippingVolumes)
    : m_ClippingVolumes(clippingVolumes) {}

vNEMaterialCache::~vNEMaterialCache() {
    Clear();
}

// A null application is a fatal error, whereas a wrapper without a graphic material just yields
// null.
vMaterial* vNEMaterialCache::GetMaterial(RurMaterialApplication* application, const vNEMaterialKey& key) {
    if (application == nullptr) {
        KelFatalError("AssertionFailed:iMaterial != nullptr");
    }
    // Without scene material of its own, an application is but a wrapper.
    return application->GetSceneMaterial() != nullptr
               ? _GetMaterial(m_Applications, *application, key)
               : GetMaterialForGraphicMaterial(application->GetGraphicMaterial(), key);
}

vMaterial* vNEMaterialCache::GetMaterialForGraphicMaterial(KelGraphicMaterial* graphicMaterial,
                                                           const vNEMaterialKey& key) {
    return graphicMaterial != nullptr ? _GetMaterial(m_GraphicMaterials, *graphicMaterial, key) : nullptr;
}

template <class Owner>
vMaterial* vNEMaterialCache::_GetMaterial(Owners<Owner>& owners, Owner& owner, const vNEMaterialKey& key) {
    // Adds an empty set of variants for an unknown owner. Such an owner cannot have a match below,
    // so it always reaches the subscription, and it does so once for as long as its entry lives.
    auto [known, isNewOwner] = owners.m_Entries.try_emplace(&owner);
    Entries& entries = known->second;
    if (const auto found = entries.find(key); found != entries.end()) {
        return found->second.m_Material;
    }
    if (isNewOwner) {
        _Subscribe(owner);
    }

    // The set-up may correct the key, for instance whether the colour matters, so it works on a
    // copy and the entry is stored under the result.
    vNEMaterialKey filledKey = key;
    vMaterial* material = vNEMaterialPool::AcquireMaterial(key.effect);
    if (material != nullptr) {
        _SetUp(*material, owner, filledKey);
    }
    // A null material is stored as well: the next request with this key then gets null at once,
    // without asking the pool again.
    material = _Store(entries, filledKey, {material, filledKey.materialOptions, filledKey.lightMap});
    // The 21st variant puts the owner in the queue. Trimming waits for Update, as the material
    // just made may not be referenced by its user yet.
    if (entries.size() > kCrowd) {
        owners.m_Crowded.insert(&owner);
    }
    return material;
}

// Returns the material that ends up in the map, which need not be the one passed in; callers must
// go on with the returned one.
vMaterial* vNEMaterialCache::_Store(Entries& entries, const vNEMaterialKey& key, const Entry& entry) {
    const auto [stored, isNew] = entries.try_emplace(key, entry);
    if (isNew) {
        // Only a new entry takes a matrix reference. Filling an empty one below takes none,
        // because its key already holds one.
        vNEMaterialPool::AddRefMatrix(key.textureMatrix);
    } else if (stored->second.m_Material == nullptr) {
        stored->second = entry;
    } else {
        // The caller was wrong about the colour's significance, and the material exists already.
        vNEMaterialPool::ReleaseMaterial(entry.m_Material);
    }
    return stored->second.m_Material;
}

void vNEMaterialCache::_Subscribe(KelGraphicMaterial& graphicMaterial) {
    SubscribeForMaterialUpdates(&graphicMaterial);
}

void vNEMaterialCache::_Subscribe(RurMaterialApplication& application) {
    if (vNESceneMaterials::IsTaviPBR(application.GetNonPerformanceMaterial())) {
        // Dropping the application doesn't reset this; Clear does.
        m_HasAuthoringMaterial = true;
    }
    SubscribeForMaterialApplicationUpdates(application.GetCallbackManager());
}

// Gives the larger version of the two owners' waiting changes, or 0 if there are none: 7 and 9
// give 9. Update empties the notes, after which the answer is 0 again.
uint64_t vNEMaterialCache::GetPendingVersion(KelGraphicMaterial* graphicMaterial,
                                             RurMaterialApplication* application) {
    if (application != nullptr) {
        // Subscribes here as well, so that changes are noted for an application that has no
        // material in the cache yet.
        SubscribeForMaterialApplicationUpdates(application->GetCallbackManager());
    }
    const auto find = [](const auto& modified, auto* owner) {
        const auto found = modified.find(owner);
        return found != modified.end() ? found->second : 0;
    };
    return std::max(find(m_GraphicMaterials.m_Modified, graphicMaterial),
                    find(m_Applications.m_Modified, application));
}

void vNEMaterialCache::Update(const vNEViewpointRenderData& renderData) {
    // Runs before the refreshes, so a material retired by them stays at least until the next
    // Update.
    std::erase_if(m_Retired, [](vMaterial* material) {
        const bool isFree = IsHeldByPoolOnly(material);
        if (isFree) {
            vNEMaterialPool::ReleaseMaterial(material);
        }
        return isFree;
    });
    _Update(m_GraphicMaterials, renderData);
    _Update(m_Applications, renderData);
    // Cleared only after both groups of owners, since each of the calls above reads the flags.
    m_AppearanceDirty = m_LightingDirty = false;
}

template <class Owner>
void vNEMaterialCache::_Update(Owners<Owner>& owners, const vNEViewpointRenderData& renderData) {
    // The notes are taken out before the walk, so one that arrives during a refresh lands in the
    // emptied map and waits for the next Update.
    for (const auto& [owner, version] : std::exchange(owners.m_Modified, {})) {
        // The owner may have been deleted since it was noted. Its pointer is followed only if it
        // still has entries.
        if (const auto found = owners.m_Entries.find(owner); found != owners.m_Entries.end()) {
            _Refresh(*owner, found->second, renderData);
        }
    }
    for (Owner* owner : std::exchange(owners.m_Crowded, {})) {
        if (const auto found = owners.m_Entries.find(owner); found != owners.m_Entries.end()) {
            _Trim(found->second);
        }
    }
    if (m_AppearanceDirty) {
        for (auto& [owner, entries] : owners.m_Entries) {
            _Refresh(*owner, entries, renderData);
        }
    }
    if (m_LightingDirty) {
        for (auto& [owner, entries] : owners.m_Entries) {
            for (auto& [key, entry] : entries) {
                // Uses the options kept in the entry, so new lighting needs neither a reset nor
                // another set-up.
                ApplyLighting(key, entry.m_Material, entry.m_MaterialOptions, renderData);
            }
        }
    }
}

template <class Owner>
void vNEMaterialCache::_Refresh(Owner& owner, Entries& entries, const vNEViewpointRenderData& renderData) {
    // Entries whose key changes are put back after the walk, which would meet them again otherwise.
    std::vector<Entries::node_type> moved;
    for (auto next = entries.begin(); next != entries.end();) {
        // The iterator moves on first, because extracting the current entry invalidates only
        // iterators to that entry.
        const auto current = next++;
        Entry& entry = current->second;
        vNEMaterialKey key = current->first;
        // The entry has the latest options from the set-up, while those in the stored key may be
        // older. Without a material there is no set-up, and they pass through unchanged.
        key.materialOptions = entry.m_MaterialOptions;
        if (entry.m_Material != nullptr) {
            // What the host's material no longer has must go.
            entry.m_Material->Reset();
            _SetUp(*entry.m_Material, owner, key);
        }
        entry.m_MaterialOptions = key.materialOptions;
        ApplyLighting(key, entry.m_Material, entry.m_MaterialOptions, renderData);
        if (key.colourSignificant != current->first.colourSignificant) {
            // The key of a stored entry is const; taking the node out allows changing it without
            // copying the entry.
            moved.push_back(entries.extract(current));
            moved.back().key() = key;
        }
    }
    for (auto& node : moved) {
        // If the corrected key is taken, the node comes back in the result and its matrix
        // reference is surplus.
        if (const auto result = entries.insert(std::move(node)); !result.inserted) {
            // Its variant is there already. Somebody may still draw with this material.
            vNEMaterialPool::ReleaseMatrix(result.node.key().textureMatrix);
            // An entry without material takes over this one; otherwise the known material stays
            // and this one is retired.
            if (Entry& known = result.position->second; known.m_Material == nullptr) {
                known = result.node.mapped();
            } else {
                m_Retired.push_back(result.node.mapped().m_Material);
            }
        }
    }
}

// Gives back variants that nobody but the pool holds, directly and without m_Retired. Those in use
// remain, even if more than kCrowd are left, and so do entries without material.
void vNEMaterialCache::_Trim(Entries& entries) {
    std::erase_if(entries, [](const auto& item) {
        const bool isFree = IsHeldByPoolOnly(item.second.m_Material);
        if (isFree) {
            vNEMaterialPool::ReleaseMatrix(item.first.textureMatrix);
            vNEMaterialPool::ReleaseMaterial(item.second.m_Material);
        }
        return isFree;
    });
}

// Forgets an owner with all its variants, and does nothing for one that is unknown. Matrices are
// released at once, materials are retired.
template <class Owner>
void vNEMaterialCache::_Drop(Owners<Owner>& owners, Owner* owner) {
    if (const auto node = owners.m_Entries.extract(owner)) {
        for (const auto& [key, entry] : node.mapped()) {
            vNEMaterialPool::ReleaseMatrix(key.textureMatrix);
            if (entry.m_Material != nullptr) {
                m_Retired.push_back(entry.m_Material);
            }
        }
    }
}

template <class Owner>
void vNEMaterialCache::_DropAll(Owners<Owner>& owners) {
    // Each round takes out the first owner, so the loop ends with an empty map.
    while (!owners.m_Entries.empty()) {
        _Drop(owners, owners.m_Entries.begin()->first);
    }
}

void vNEMaterialCache::Clear() {
    _DropAll(m_GraphicMaterials);
    _DropAll(m_Applications);
    // Unlike Update, this releases retired materials whatever their reference count. It must
    // follow the two drops, which add to the list.
    for (vMaterial* material : std::exchange(m_Retired, {})) {
        vNEMaterialPool::ReleaseMaterial(material);
    }
    m_HasAuthoringMaterial = false;
}

void vNEMaterialCache::OnMaterialModified(KelGraphicMaterial* graphicMaterial) {
    // Repeated changes before an Update overwrite each other, leaving one refresh with the last
    // version.
    m_GraphicMaterials.m_Modified[graphicMaterial] = KelMakeVersion();
}

void vNEMaterialCache::OnMaterialApplicationModified(RurMaterialApplication* application) {
    m_Applications.m_Modified[application] = KelMakeVersion();
}

void vNEMaterialCache::OnMaterialDeleted(KelGraphicMaterial* graphicMaterial) {
    _Drop(m_GraphicMaterials, graphicMaterial);
}

void vNEMaterialCache::OnMaterialApplicationDeleted(RurMaterialApplication* application) {
    _Drop(m_Applications, application);
}

// Counts variants, not owners: two graphic materials with 3 and 1 entries give 4. Entries without
// material count, those of applications don't.
uint64_t vNEMaterialCache::GetMaterialCount() const {
    uint64_t count = 0;
    for (const auto& [owner, entries] : m_GraphicMaterials.m_Entries) {
        count += entries.size();
    }
    return count;
}

uint64_t vNEMaterialCache::GetSizeInBytes() const {
    // What the maps take is an estimate: three words for an owner, one for a queued owner, and an entry's
    // share.
    constexpr uint64_t kCache = 136;
    constexpr uint64_t kWord = 8;
    constexpr uint64_t kEntry = 224;
    const auto words = [](const auto& owners) {
        return 3 * owners.m_Entries.size() + owners.m_Modified.size() + owners.m_Crowded.size();
    };
    // One graphic material with two variants, nothing queued and no applications gives 136 + 8 * 3
    // + 2 * 224 = 608 bytes, plus what the two materials report themselves.
    uint64_t size = kCache + kWord * (words(m_GraphicMaterials) + words(m_Applications));
    for (const auto& [owner, entries] : m_GraphicMaterials.m_Entries) {
        for (const auto& [key, entry] : entries) {
            size += kEntry + (entry.m_Material != nullptr ? entry.m_Material->GetSizeInBytes() : 0);
        }
    }
    return size;
}
