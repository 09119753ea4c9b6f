/*
 * Orders keys for the map of materials. Keys of which neither is less than the other count as
 * equal and share one entry, so a field that changes the renderer material has to be in this list
 * or take effect through one that is.
 */
#include "drawing/vDirectMaterialKey.h"

#include "vNEKeyOrder.h"

bool vDirectMaterialKey::operator<(const vDirectMaterialKey& other) const {
    using Key = vDirectMaterialKey;
    // Makes an unsigned field compare as signed, which changes the order once the top bit is set:
    // the colour 0xFF0000FF is negative and comes before 0x000000FF.
    const auto asSigned = [](uint32_t Key::*member) {
        return [member](const Key& key) { return static_cast<int32_t>(key.*member); };
    };
    return vNECompareKeys(
               *this, other, asSigned(&Key::m_Color), asSigned(&Key::m_Attributes), &Key::m_Flags,
               &Key::m_IsOpaque, &Key::m_MaterialApplication, &Key::m_LightMap, &Key::m_LightChannels,
               &Key::m_ShaderOptions, &Key::m_PointSize, asSigned(&Key::m_MarkerType), &Key::m_Kind,
               &Key::m_TextureMatrix, &Key::m_IBLLocalIndex, &Key::m_IBLLocalTransformed,
               &Key::m_IBLCorrection, &Key::m_IBLCorrectionIndex, &Key::m_InstanceBuffer,
               &Key::m_BoneTransformationBuffer, &Key::m_BonePositionBuffer, &Key::m_BoneCount,
               &Key::m_ProjectorMode, &Key::m_DecalId, &Key::m_Topology, &Key::m_ClipVolume,
               &Key::m_ClipVolumeUniqueId, &Key::m_ClipVolumeMatrixIndex, &Key::m_ClipVolumeDistanceMode,
               &Key::m_ClipVolumeValue, asSigned(&Key::m_CurveClippingIds), &Key::m_CappingValue,
               &Key::m_CappingColor, &Key::m_SectionProfileColor, vNEKeyIndices(&Key::m_ClipPlanes),
               vNEKeyIndices(&Key::m_ClipSpheres)) < 0;
}
