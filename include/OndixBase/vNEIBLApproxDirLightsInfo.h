#pragma once
#include <OndixBase/Export.h>

// An environment's lighting approximated by 16 directional lights. Shaders, and the files of the preset
// environments, take its 512 bytes as they are: little-endian floats without a header.
class ONDIXBASE_API vNEIBLApproxDirLightsInfo {
public:
    struct vLightRecord {
        float m_Direction[3] = {};  // towards the light, length 1
        float m_SolidAngle = 0;     // of the part of the sphere that the light stands for, in steradians
        float m_Color[4] = {};      // linear radiance; the fourth is carried along
    };

    // Both give 0 when the file could be opened, else 1.
    int Export(const char* fileName) const;
    // A short file leaves the rest as it was.
    int Import(const char* fileName);
    // Lists the lights on the standard output.
    void Print() const;

    vLightRecord m_Lights[16];
};
static_assert(sizeof(vNEIBLApproxDirLightsInfo) == 512);
