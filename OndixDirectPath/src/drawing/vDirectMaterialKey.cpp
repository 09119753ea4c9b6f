#include "drawing/vDirectMaterialKey.h"

#include "vNEKeyOrder.h"

bool vDirectMaterialKey::operator<(const vDirectMaterialKey& other) const {
    std::weak_ordering order = std::weak_ordering::equivalent;
    const auto differ = [&order](std::weak_ordering result) {
        order = result;
        return order != 0;
    };
    const auto words = [&differ](const auto& a, const auto& b) {
        return differ(std::compare_three_way()(a, b));
    };
    const auto signedWords = [&words](uint32_t a, uint32_t b) {
        return words(static_cast<int32_t>(a), static_cast<int32_t>(b));
    };
    // What differs most often comes first.
    static_cast<void>(
        signedWords(m_Color, other.m_Color) || signedWords(m_Attributes, other.m_Attributes) ||
        words(m_Flags, other.m_Flags) || words(m_IsOpaque, other.m_IsOpaque) ||
        words(m_MaterialApplication, other.m_MaterialApplication) || words(m_LightMap, other.m_LightMap) ||
        words(m_LightChannels, other.m_LightChannels) || words(m_ShaderOptions, other.m_ShaderOptions) ||
        differ(vNECompareKeyValues(m_PointSize, other.m_PointSize)) ||
        signedWords(m_MarkerType, other.m_MarkerType) || words(m_Kind, other.m_Kind) ||
        words(m_TextureMatrix, other.m_TextureMatrix) || words(m_IBLLocalIndex, other.m_IBLLocalIndex) ||
        words(m_IBLLocalTransformed, other.m_IBLLocalTransformed) ||
        words(m_IBLCorrection, other.m_IBLCorrection) ||
        words(m_IBLCorrectionIndex, other.m_IBLCorrectionIndex) ||
        words(m_InstanceBuffer, other.m_InstanceBuffer) ||
        words(m_BoneTransformationBuffer, other.m_BoneTransformationBuffer) ||
        words(m_BonePositionBuffer, other.m_BonePositionBuffer) || words(m_BoneCount, other.m_BoneCount) ||
        words(m_ProjectorMode, other.m_ProjectorMode) || words(m_DecalId, other.m_DecalId) ||
        words(m_Topology, other.m_Topology) || words(m_ClipVolume, other.m_ClipVolume) ||
        words(m_ClipVolumeUniqueId, other.m_ClipVolumeUniqueId) ||
        words(m_ClipVolumeMatrixIndex, other.m_ClipVolumeMatrixIndex) ||
        words(m_ClipVolumeDistanceMode, other.m_ClipVolumeDistanceMode) ||
        words(m_ClipVolumeValue, other.m_ClipVolumeValue) ||
        signedWords(m_CurveClippingIds, other.m_CurveClippingIds) ||
        words(m_CappingValue, other.m_CappingValue) ||
        differ(vNECompareKeyValues(m_CappingColor, other.m_CappingColor)) ||
        differ(vNECompareKeyValues(m_SectionProfileColor, other.m_SectionProfileColor)) ||
        differ(vNECompareKeyIndices(m_ClipPlanes, other.m_ClipPlanes)) ||
        differ(vNECompareKeyIndices(m_ClipSpheres, other.m_ClipSpheres)));
    return order < 0;
}
