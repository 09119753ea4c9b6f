/*
 * Copies the material and render-property features of a scene occurrence into the node's fields,
 * render flag bits and optional properties. The material update walks a linked chain of features,
 * because the material and the mapping may sit in different links; the render-property update
 * reads one feature and hands its IBL part on. A null feature leaves the node as it was. Neither
 * update marks the content as dirty; that is left to the caller.
 */
#include <Arbor/KelMaterialIBLParameters.h>
#include <Arbor/RurSGOccurrenceNode.h>

#include <algorithm>
#include <cmath>

#include "environment/vNEIBLRecords.h"
#include "scene/vDirectNode.h"
#include "textures/vNETexture.h"

namespace {

using Matrix = ONK::vTMatrix44<float>;

template <class Predicate>
const RurSGMaterialFeature* FindFeature(const RurSGMaterialFeature* first, Predicate predicate) {
    while (first != nullptr && !predicate(*first)) {
        first = first->m_Next;
    }
    return first;
}

// From translation in x and y, angle and scale.
Matrix MakeTextureMatrix(const std::array<float, 4>& transform) {
    const auto [x, y, angle, scale] = transform;
    // The scale is folded into the rotation, while the translation stays unscaled: angle 0 and
    // scale 2 give 2 in the first three diagonal places, with x and y unchanged in elements 12 and
    // 13.
    const float c = scale * std::cos(angle);
    const float s = scale * std::sin(angle);
    return {c, s, 0, 0, -s, c, 0, 0, 0, 0, scale, 0, x, y, 0, 1};
}

}  // namespace

void vDirectNode::_UpdateMaterial(const RurSGMaterialFeature* feature,
                                  const RurSGOccurrenceNode& occurrence) {
    if (feature == nullptr) {
        return;
    }
    m_RenderingStyle = feature->m_Value;
    const auto* const material =
        FindFeature(feature, [](const RurSGMaterialFeature& f) { return f.m_MaterialId != 0; });
    const auto* const mapping =
        FindFeature(feature, [](const RurSGMaterialFeature& f) { return f.m_MappingValue != 0; });
    // The material's feature wins over the mapping's for bindings and texture transform. With
    // neither, the bindings still come from the head of the chain, but no texture matrix is kept.
    const auto* const placed = material != nullptr ? material : mapping;
    m_MaterialBindings = (placed != nullptr ? placed : feature)->m_Bindings;

    const auto* const extra = occurrence.GetFeature<RurSGTextureMatrixFeature>();
    const bool hasExtra = extra != nullptr && extra->m_Matrix.has_value();
    if (placed != nullptr && (hasExtra || placed->m_TextureTransform)) {
        Matrix matrix;
        if (hasExtra) {
            extra->m_Matrix->GetMatrixInFloat(matrix.Data());
        }
        if (placed->m_TextureTransform) {
            Matrix::MultiplyAB(matrix, matrix, MakeTextureMatrix(*placed->m_TextureTransform));
        }
        m_Properties.GetOrCreate<vDirectTextureMatrix>().m_Matrix = matrix;
    } else {
        m_Properties.Remove<vDirectTextureMatrix>();
    }
    m_MaterialId = 0;
    m_MaterialLayer = kNoMaterialLayer;
    // Starts from no material with both inherit bits cleared, so that bits of an earlier material
    // can't mix with the new ones.
    m_RenderFlags = (m_RenderFlags & ~(3u << eMaterialInheritShift)) | eNoMaterial;
    if (material != nullptr) {
        m_MaterialId = material->m_MaterialId;
        m_MaterialLayer = material->m_Layer;
        m_RenderFlags |= (static_cast<uint32_t>(material->GetInheritMode()) & 3) << eMaterialInheritShift;
        // Bit 7 of the state keeps eNoMaterial set, although the id and layer are stored.
        if ((material->m_State & 1 << 7) == 0) {
            m_RenderFlags &= ~uint32_t{eNoMaterial};
        }
    }
    if (mapping != nullptr) {
        m_Properties.GetOrCreate<vDirectMapping>().m_Value = mapping->m_MappingValue;
    } else {
        m_Properties.Remove<vDirectMapping>();
    }
}

void vDirectNode::_UpdateRenderProps(const RurSGRenderPropBitfield* feature) {
    if (feature == nullptr) {
        return;
    }
    const uint32_t state = feature->m_State;
    m_RenderFlags &= ~uint32_t{eNoRenderProps};
    if ((state & (1u << 11 | 1u << 12)) == 0) {
        m_RenderFlags |= eNoRenderProps;
    }

    // Only an override of -1 on an otherwise default feature needs no entry. If just the second
    // test fails, the -1 is stored as 0xFFFFFFFF.
    if (feature->m_Override == -1 && feature->isDefault()) {
        m_Properties.Remove<vDirectRenderOverrides>();
    } else {
        auto& overrides = m_Properties.GetOrCreate<vDirectRenderOverrides>();
        overrides.m_LightChannels = static_cast<uint32_t>(feature->m_Override);
        // Takes bits 5 to 10, since the shift binds tighter than the mask: a state of 0x60 gives
        // 3.
        overrides.m_Flags = state >> 5 & 0x3F;
    }

    if (feature->m_IBLParameters != nullptr) {
        _UpdateIBL(*feature->m_IBLParameters);
    } else {
        m_Properties.Remove<vDirectIBL>();
    }

    if (feature->m_Textures.empty()) {
        m_Properties.Remove<vDirectLightMap>();
    } else {
        auto& lightMap = m_Properties.GetOrCreate<vDirectLightMap>();
        for (const RurSGRenderPropBitfield::Texture& texture : feature->m_Textures) {
            // Textures of other kinds are passed over; if several match, the last one stays.
            if (texture.m_Kind == 2 && texture.m_Texture) {
                lightMap.m_Texture = vNETexture_GetResource(texture.m_Texture);
            }
        }
        lightMap.m_Flag = (state & 1u << 9) != 0;
    }

    // An existing entry is overwritten with the empty list rather than removed, so a node that
    // once had filters keeps the property.
    if (!feature->m_CustomPassFilters.empty() || m_Properties.Has(vDirectCustomPassFilters::kId)) {
        m_Properties.GetOrCreate<vDirectCustomPassFilters>().m_Filters = feature->m_CustomPassFilters;
    }
}

void vDirectNode::_UpdateIBL(const KelMaterialIBLParameters& parameters) {
    auto& ibl = m_Properties.GetOrCreate<vDirectIBL>();
    ibl.m_FirstTexture = vNETexture_GetResource(parameters.m_FirstTexture.GetGPUTexture());
    ibl.m_SecondTexture = vNETexture_GetResource(parameters.m_SecondTexture.GetGPUTexture());
    ibl.m_Factors = {parameters.m_FirstFactor, parameters.m_SecondFactor};
    vNEIBLRecords::_LocalTransform(parameters.m_Placement, ibl.m_LocalTransform, ibl.m_Origin);
    ibl.m_CorrectionShapeType = parameters.m_CorrectionShapeType;
    std::ranges::copy(parameters.m_CorrectionShapeSizes, ibl.m_CorrectionSizes.begin());
    parameters.m_Correction.GetMatrix(ibl.m_Correction.Data());
    // The entry may be reused, so a failed read must not leave the value of an earlier update.
    if (FAILED(parameters.GetCorrectionShapeProperty(0, ibl.m_CorrectionShapeValue))) {
        ibl.m_CorrectionShapeValue = 0;
    }
}
