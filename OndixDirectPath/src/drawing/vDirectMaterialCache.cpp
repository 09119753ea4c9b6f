/*
 * Finds the material for a draw and keeps its values up to date. SetupMaterial completes the key,
 * tries the host's materials first and otherwise uses an entry of its own map, which
 * _ApplyParameters fills with colours, geometry, clipping and lights. The applied flag of each
 * entry, together with m_IsClean, saves writing the same values twice. After a change BeginRefresh
 * must come before Refresh: it marks the entries as outdated, and Refresh then drops the unused
 * ones and rewrites the others.
 */
#include "drawing/vDirectMaterialCache.h"

#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurMaterialApplication.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vTextureResource.h>

#include "drawing/vDirectMaterialRules.h"
#include "engine/vNEDefaultResources.h"
#include "environment/vNEClippingVolumeCache.h"
#include "materials/vNEMaterialCache.h"
#include "materials/vNEMaterialParameters.h"
#include "materials/vNEMaterialPool.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

namespace Rules = vDirectMaterialRules;

vMaterial* AcquireMaterial(const vDirectMaterialKey& key) {
    using Effect = vNEDefaultResources::Effect;
    Effect effect = Effect::BaseShaded;
    // The first match wins: a point stays a point whatever its flags, and a reference plane of
    // fixed size gets the effect for planes.
    if (key.m_Kind == vDirectDrawKind::Point) {
        effect = Effect::BasePoint;
    } else if ((key.m_Flags & vDirectMaterialKey::eReferencePlane) != 0) {
        effect = Effect::ReferencePlane;
    } else if ((key.m_Flags & vDirectMaterialKey::eCameraFacingArrow) != 0) {
        effect = Effect::CameraFacingArrow;
    } else if ((key.m_Flags & vDirectMaterialKey::eFixedSize) != 0) {
        effect = Effect::FixedSize;
    }
    return vNEMaterialPool::AcquireMaterial(vNEDefaultResources::FindEffect(effect));
}

void SetColors(vMaterial& material, const vDirectMaterialKey& key, const KelRurColorf& color,
               const vNEAppearance& appearance, bool isLit) {
    const auto& [colorFactor, specularLevel, shininess] = appearance.m_DefaultMaterialValues;
    // A marker takes its colour, size and symbol in one call and needs none of the values below.
    if (key.m_Kind == vDirectDrawKind::Point) {
        vNEMaterialParameters::SetMarker(color, key.m_PointSize, key.m_MarkerType, &material);
        return;
    }
    const bool isText = (key.m_Flags & vDirectMaterialKey::eText) != 0;
    const bool isPlane = (key.m_Flags & vDirectMaterialKey::eReferencePlane) != 0;
    // Plain text gets the atlas only. A reference plane gets the Phong values even if it is marked
    // as text, and then the atlas as well, but no light map.
    if (isPlane || !isText) {
        // Only lit surfaces are scaled. With a factor of 0.8 a red of 0.5 becomes 0.4; alpha is
        // left alone, as it decides about transparency.
        const float factor = !isPlane && isLit && IsSurface(key.m_Kind) ? colorFactor : 1.0f;
        const KelRurColorf scaled(color.m_Red * factor, color.m_Green * factor, color.m_Blue * factor,
                                  color.m_Alpha);
        vNEMaterialParameters::SetLegacyPhong(scaled, specularLevel, shininess, &material);
        vNEMaterialParameters::SetVertexColorFactor(factor, &material);
    }
    if (isText) {
        vNEMaterialParameters::SetTextAtlas(color, &material);
    } else if (!isPlane) {
        vNEMaterialParameters::SetLightMap(key.m_LightMap, &material);
    }
}

void SetGeometryValues(vMaterial& material, const vDirectMaterialKey& key) {
    using namespace vNEMaterialParameters;
    if (key.m_IBLLocalIndex >= 0) {
        material.SetParameterInt(GetIBLLocalIndexName(), Rules::GetProbeIndex(key.m_IBLLocalIndex));
    }
    // An index alone isn't enough, the correction must be switched on too.
    if (key.m_IBLCorrection != 0 && key.m_IBLCorrectionIndex >= 0) {
        material.SetParameterInt(GetIBLCorrectionIndexName(), Rules::GetProbeIndex(key.m_IBLCorrectionIndex));
    }
    SetLightChannels(static_cast<int32_t>(key.m_LightChannels), &material);
    SetDecalId(static_cast<int32_t>(key.m_DecalId), &material);
    SetInstances(key.m_InstanceBuffer, &material);
    SetBones(key.m_BoneTransformationBuffer, key.m_BonePositionBuffer, key.m_BoneCount, &material);
}

void SetClipping(vMaterial& material, const vDirectMaterialKey& key,
                 const vNEViewpointRenderData& renderData) {
    using namespace vNEMaterialParameters;
    if (key.m_ClipPlanes[0] >= 0) {
        SetClipPlaneIndices(key.m_ClipPlanes.data(), kMaxClipShapes, &material);
    }
    if (key.m_ClipSpheres[0] >= 0) {
        SetClipSphereIndices(key.m_ClipSpheres.data(), kMaxClipShapes, &material);
    }
    // The matrix index has a meaning only with the volume's buffers bound, so it is set after that
    // has succeeded.
    if (key.m_ClipVolume != 0 && renderData.m_ClippingVolumeCache != nullptr &&
        renderData.m_ClippingVolumeCache->BindBuffers(material, key.m_ClipVolume)) {
        material.SetParameterInt(GetClipVolumeMatrixIndexName(),
                                 static_cast<int32_t>(key.m_ClipVolumeMatrixIndex));
    }
    if (key.m_CappingValue != 0) {
        SetCapping(static_cast<int32_t>(key.m_CappingValue), key.m_CappingColor, &material);
    }
    if (key.m_CurveClippingIds != 0) {
        SetCurveClipping(static_cast<int32_t>(key.m_CurveClippingIds), &material);
    }
    SetSectionColor(key.m_SectionProfileColor, &material);
}

void SetLights(vMaterial& material, const vNEViewpointRenderData& renderData) {
    // Adds to the options the material already has. The draw's options must therefore be set
    // before this call, as setting them afterwards would drop those of the lights.
    material.SetOptions(
        vShaderOptions::CombineOptions(renderData.m_LightShaderOptions, material.GetOptions()));
    if (!renderData.m_ProfileLights.empty()) {
        material.SetParameterTexture("lightProfileMap", renderData.m_ClipAndProbes.m_LightProfileMap.Get());
    }
}

}  // namespace

vDirectMaterialCache::~vDirectMaterialCache() {
    // Hands the materials that nobody else holds back to the pool. The other entries merely let go
    // of theirs when the map is destroyed.
    _Purge();
}

vMaterial* vDirectMaterialCache::SetupMaterial(vDirectMaterialKey& key, uint32_t& flags,
                                               const vNEAppearance& appearance,
                                               vNEViewpointRenderData& renderData, uint32_t viewMode) {
    // Both options go into the key before it is used for any lookup.
    key.m_ShaderOptions = _BuildShaderOptions(appearance, key, flags);
    key.m_ViewpointOptions = renderData.m_LightShaderOptions;

    vDirectMaterialEntry entry;
    if ((flags & vDirectMaterialFlags::eUnlit) == 0) {
        entry.m_Flags = vDirectMaterialEntry::eLit;
    }
    _SetupHostMaterial(entry, key, appearance, renderData, viewMode);
    if (!entry.m_Material) {
        entry.m_LightMap = key.m_LightMap;
        // An entry that exists already is kept with its material and flags, and the new one is
        // dropped. Applying the values returns at once if they are up to date.
        const auto found = m_Entries.try_emplace(key, entry).first;
        _ApplyParameters(found->second, key, appearance, renderData);
        // Copied back because the transparent flag and the material are known only now, and the
        // code below reads them.
        entry = found->second;
    } else if ((entry.m_Flags & vDirectMaterialEntry::eLit) != 0) {
        SetLights(*entry.m_Material, renderData);
    }

    // Flags are only added here, so the caller has to start with a fresh value for each draw.
    if ((entry.m_Flags & vDirectMaterialEntry::eTransparent) != 0) {
        flags |= vDirectMaterialFlags::eTransparent;
    }
    if ((entry.m_Flags & vDirectMaterialEntry::eSceneMaterial) != 0) {
        flags |= vDirectMaterialFlags::eSceneMaterial;
    }
    // Alpha test and sparse texture follow the draw's own application, even if the material shown
    // is another.
    KelGraphicMaterial* const graphicMaterial =
        key.m_MaterialApplication != nullptr ? key.m_MaterialApplication->GetGraphicMaterial() : nullptr;
    if (graphicMaterial != nullptr) {
        if (graphicMaterial->IsAlphaTestEnabled()) {
            flags |= vDirectMaterialFlags::eAlphaTest;
        }
        if (graphicMaterial->GetLetter()->m_SparseTexture != 0) {
            flags |= vDirectMaterialFlags::eSparseTexture;
        }
    }
    return entry.m_Material.Get();  // also held by its pool
}

void vDirectMaterialCache::BeginRefresh(bool force) {
    if (m_AreMaterialsDirty || m_IsLightingDirty || force) {
        m_IsClean = false;
    }
    if (!m_IsClean) {
        for (auto& [key, entry] : m_Entries) {
            // Entries that a draw asks for before Refresh are then written afresh.
            entry.m_Flags &= static_cast<uint8_t>(~vDirectMaterialEntry::eApplied);
        }
    }
}

void vDirectMaterialCache::Refresh(const vNEAppearance& appearance, vNEViewpointRenderData& renderData) {
    if (m_IsClean) {
        return;
    }
    // Set before the loop, so that an entry already applied by SetupMaterial since BeginRefresh is
    // skipped. Dirty materials override this and have all entries written again.
    m_IsClean = true;
    // Done first, so that no values are written to materials nobody uses.
    _Purge();
    for (auto& [key, entry] : m_Entries) {
        _ApplyParameters(entry, key, appearance, renderData);
    }
    // Only after the loop, because _ApplyParameters still reads the first of the two.
    m_AreMaterialsDirty = m_IsLightingDirty = false;
}

uint64_t vDirectMaterialCache::GetMaterialCount() const {
    return m_Entries.size() + (m_MaterialCache != nullptr ? m_MaterialCache->GetMaterialCount() : 0);
}

uint64_t vDirectMaterialCache::GetSizeInBytes() const {
    // Flat sizes, with the materials added one by one: 10 entries count 240 * 10 + 48 = 2448 bytes
    // before their materials.
    constexpr uint64_t kEntrySize = 240;
    constexpr uint64_t kMapSize = 48;
    uint64_t size = kEntrySize * m_Entries.size() + kMapSize;
    for (const auto& [key, entry] : m_Entries) {
        size += entry.m_Material ? entry.m_Material->GetSizeInBytes() : 0;
    }
    return size + (m_MaterialCache != nullptr ? m_MaterialCache->GetSizeInBytes() : 0);
}

void vDirectMaterialCache::_ApplyParameters(vDirectMaterialEntry& entry, const vDirectMaterialKey& key,
                                            const vNEAppearance& appearance,
                                            const vNEViewpointRenderData& renderData) {
    // All three must hold to skip the work. While a refresh is pending m_IsClean is false, so each
    // request writes the values again.
    if ((entry.m_Flags & vDirectMaterialEntry::eApplied) != 0 && m_IsClean && !m_AreMaterialsDirty) {
        return;
    }
    KelRurColorf color = Rules::GetColor(key);
    // What the host's material said about being opaque goes before the translucent view.
    if (key.m_IsOpaque) {
        color.m_Alpha = 1.0f;
    } else if ((appearance.m_ViewMode & eKelViewTranslucent) != 0) {
        color.m_Alpha = Rules::IsBlack(color) ? 1.0f : kKelTranslucentAlpha;
    }
    const bool isLit = (entry.m_Flags & vDirectMaterialEntry::eLit) != 0;
    // Acquired once per entry. Later passes change the same material, so draws that hold it see
    // the new values without being set up again.
    if (!entry.m_Material) {
        entry.m_Material = AcquireMaterial(key);
    }
    if (entry.m_Material) {
        vMaterial& material = *entry.m_Material;
        // Replaces all options, so it has to come before the lights add theirs.
        material.SetOptions(key.m_ShaderOptions);
        SetColors(material, key, color, appearance, isLit);
        vNEMaterialParameters::SetLocalProbe(Rules::GetProbeIndex(key.m_IBLLocalIndex), renderData,
                                             &material);
        SetGeometryValues(material, key);
        SetClipping(material, key, renderData);
        if (isLit) {
            SetLights(material, renderData);
        }
    }
    // Worked out anew each time, since the view mode may have changed the alpha since the last
    // pass.
    entry.m_Flags &= static_cast<uint8_t>(~vDirectMaterialEntry::eTransparent);
    entry.m_Flags |= vDirectMaterialEntry::eApplied;
    if (color.m_Alpha != 1.0f) {
        entry.m_Flags |= vDirectMaterialEntry::eTransparent;
    }
}

void vDirectMaterialCache::_Purge() {
    constexpr int kHeldByEntryAndPool = 2;
    for (auto i = m_Entries.begin(); i != m_Entries.end();) {
        vMaterial* const material = i->second.m_Material.Get();
        // Fewer: the pool has let go of everything.
        if (material != nullptr && material->GetReferenceCount() <= kHeldByEntryAndPool) {
            // The entry still holds its reference during this call, so the pointer stays valid
            // until the erase.
            vNEMaterialPool::ReleaseMaterial(material);
            i = m_Entries.erase(i);
        } else {
            ++i;
        }
    }
}
