#pragma once
#include <Arbor/VPM.h>

class KelIPhysicalMaterial;

// Settings that concern all textures of a physical material at once.
class KelPhysicalMaterialTools {
public:
    // Writes the mode into the sampling of every parameter and of the maps. Answers 0 when the material
    // refuses.
    static int SetTexCoordUWrapMode(KelIPhysicalMaterial* material, VPM::Wrapping::Mode mode);
    static int SetTexCoordVWrapMode(KelIPhysicalMaterial* material, VPM::Wrapping::Mode mode);
    // That of the maps.
    static VPM::Wrapping::Mode GetTexCoordUWrapMode(KelIPhysicalMaterial* material);
    static VPM::Wrapping::Mode GetTexCoordVWrapMode(KelIPhysicalMaterial* material);
};
