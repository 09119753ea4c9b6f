#include "materials/vNEMaterialKey.h"

#include "vNEKeyOrder.h"

std::weak_ordering vNEMaterialKey::operator<=>(const vNEMaterialKey& other) const {
    std::weak_ordering order = std::weak_ordering::equivalent;
    const auto differ = [&order](std::weak_ordering next) {
        order = next;
        return order != 0;
    };
    const auto values = [&differ](const auto& a, const auto& b) { return differ(vNECompareKeyValues(a, b)); };
    const auto indices = [&differ](const Indices& a, const Indices& b) {
        return differ(vNECompareKeyIndices(a, b));
    };
    const auto words = [&differ](const auto& a, const auto& b) {
        return differ(std::compare_three_way()(a, b));
    };
    // What differs most often comes first.
    static_cast<void>(words(effect, other.effect) || words(colourSignificant, other.colourSignificant) ||
                      (colourSignificant && values(colour, other.colour)) || words(options, other.options) ||
                      values(opacity, other.opacity) || words(textureMatrix, other.textureMatrix) ||
                      values(pointSize, other.pointSize) || words(markerType, other.markerType) ||
                      words(curveClippingIds, other.curveClippingIds) || words(ccid, other.ccid) ||
                      values(cappingColour, other.cappingColour) ||
                      values(sectionProfileColour, other.sectionProfileColour) ||
                      indices(clipPlanes, other.clipPlanes) || indices(clipSpheres, other.clipSpheres) ||
                      words(clipVolume, other.clipVolume) || words(clipVolumeFlags, other.clipVolumeFlags) ||
                      words(clipVolumeMatrixIndex, other.clipVolumeMatrixIndex) ||
                      words(clipVolumeMap, other.clipVolumeMap) || words(sectionMap, other.sectionMap) ||
                      words(iblLocalIndex, other.iblLocalIndex) ||
                      words(iblCorrectionIndex, other.iblCorrectionIndex) ||
                      words(lightMap, other.lightMap) || words(lightChannels, other.lightChannels) ||
                      words(decalId, other.decalId) || words(instanceBuffer, other.instanceBuffer) ||
                      words(boneTransformationBuffer, other.boneTransformationBuffer) ||
                      words(bonePositionBuffer, other.bonePositionBuffer) ||
                      words(boneCount, other.boneCount) || words(version, other.version) ||
                      words(variant, other.variant) || words(useColourFactor, other.useColourFactor));
    return order;
}
