/*
 * Implements a cache that holds no materials: SetupMaterial returns null and leaves the key and
 * flags as they came, both refresh steps do nothing, and the count and size are 0. Callers must
 * therefore cope with a null material for every draw.
 */
#include "materials/vDirectMaterialCache.h"

#include <Kiln/vMaterial.h>

vDirectMaterialCache::~vDirectMaterialCache() = default;

vMaterial* vDirectMaterialCache::SetupMaterial(vDirectMaterialKey& /*key*/, uint32_t& /*flags*/,
                                               const vNEAppearance& /*appearance*/,
                                               vNEViewpointRenderData& /*renderData*/,
                                               uint32_t /*viewMode*/) {
    return nullptr;
}

void vDirectMaterialCache::BeginRefresh(bool /*force*/) {}

void vDirectMaterialCache::Refresh(const vNEAppearance& /*appearance*/,
                                   vNEViewpointRenderData& /*renderData*/) {}

uint64_t vDirectMaterialCache::GetMaterialCount() const {
    return 0;
}

uint64_t vDirectMaterialCache::GetSizeInBytes() const {
    return 0;
}
