#pragma once
#include <Kiln/vShaderOptions.h>
#include <OndixMath/vTMatrix44.h>

#include <array>
#include <compare>
#include <cstdint>

class vEffect;
class vTextureResource;

// Everything besides the host's material that makes two draws need different renderer materials. A plain
// value that the drawing paths fill; a zero stands for "none" unless a default below says otherwise.
struct vNEMaterialKey {
    using Color = std::array<float, 4>;
    // Ends at the first -1.
    using Indices = std::array<int32_t, 6>;
    static constexpr Indices kNoIndices = {-1, -1, -1, -1, -1, -1};

    vEffect* effect = nullptr;
    Color colour = {};  // compared only while colourSignificant is set
    vShaderOptions::Options options;
    const ONK::vTMatrix44<double>* textureMatrix = nullptr;  // shared by the material pool

    Indices clipPlanes = kNoIndices;
    Indices clipSpheres = kNoIndices;
    uint64_t clipVolume = 0;  // the host's id
    uint32_t clipVolumeFlags = 0;
    uint32_t clipVolumeMatrixIndex = 0;
    // Materials take the low 16 bits of these two, and nothing of a negative id.
    int32_t sectionMap = -1;
    int32_t clipVolumeMap = 0;

    float opacity = 0;
    uint32_t instanceBuffer = 0;
    float pointSize = 0;
    int32_t markerType = 0;
    vShaderOptions::Options materialOptions;  // result: those of the host's material; not compared
    int32_t ccid = 0;
    Color cappingColour = {};

    int32_t iblLocalIndex = -1;
    int32_t iblCorrectionIndex = 0;
    vTextureResource* lightMap = nullptr;
    uint32_t lightChannels = UINT32_MAX;
    uint32_t decalId = 0;
    uint32_t curveClippingIds = 0;
    std::array<float, 3> sectionProfileColour = {};

    uint32_t boneTransformationBuffer = 0;
    uint32_t bonePositionBuffer = 0;
    uint32_t boneCount = 0;

    uint64_t version = 0;                  // of a host's material that changes within the frame
    uint8_t variant = 0;                   // tells apart what the caller wants apart
    bool useColourFactor = false;          // multiply by the viewpoint's colour factor
    bool preferAuthoringMaterial = false;  // not compared
    // Whether the host's material takes its colour from the key. A caller who gets it wrong misses the cache
    // at every request.
    bool colourSignificant = false;
    uint64_t tag = 0;  // the caller's own; not compared

    // The order of the maps of materials.
    std::weak_ordering operator<=>(const vNEMaterialKey& other) const;
};
