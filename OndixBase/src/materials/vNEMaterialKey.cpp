/*
 * Orders material keys for the maps, so that draws whose keys are equivalent share one entry.
 */
#include "materials/vNEMaterialKey.h"

#include "vNEKeyOrder.h"

// Weak, because equivalent keys may still differ in fields that are left out here, such as
// materialOptions and tag.
std::weak_ordering vNEMaterialKey::operator<=>(const vNEMaterialKey& other) const {
    using Key = vNEMaterialKey;
    // Without colourSignificant every colour counts as four zeros: a red and a blue key then find
    // the same entry.
    const auto getColour = [](const Key& key) { return key.colourSignificant ? key.colour : Color(); };
    return vNECompareKeys(*this, other, &Key::effect, &Key::colourSignificant, getColour, &Key::options,
                          &Key::opacity, &Key::textureMatrix, &Key::pointSize, &Key::markerType,
                          &Key::curveClippingIds, &Key::ccid, &Key::cappingColour, &Key::sectionProfileColour,
                          vNEKeyIndices(&Key::clipPlanes), vNEKeyIndices(&Key::clipSpheres), &Key::clipVolume,
                          &Key::clipVolumeFlags, &Key::clipVolumeMatrixIndex, &Key::clipVolumeMap,
                          &Key::sectionMap, &Key::iblLocalIndex, &Key::iblCorrectionIndex, &Key::lightMap,
                          &Key::lightChannels, &Key::decalId, &Key::instanceBuffer,
                          &Key::boneTransformationBuffer, &Key::bonePositionBuffer, &Key::boneCount,
                          &Key::version, &Key::variant, &Key::useColourFactor);
}
