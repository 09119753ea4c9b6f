#pragma once
#include <algorithm>
#include <cstdint>

#include "viewdata/vNEShadows.h"

// The values of RurShadowSettings::m_Technique: how the maps are filtered.
struct vNEShadowTechnique {
    enum EType : uint32_t { ePCF = 1, eESM, ePCSS };
};

inline bool IsExponential(const vNEShadows& shadows) {
    return shadows.m_Settings.m_Technique == vNEShadowTechnique::eESM;
}
// Layers are drawn with several samples and averaged into their map.
inline bool IsMultisampled(const vNEShadows& shadows) {
    return IsExponential(shadows) && shadows.m_Settings.m_ESMSampleCount > 1;
}

// One layer of the shadow maps: a cascade of a light, or a face of a point light's cube.
struct vNEShadowLayer {
    bool IsOfPointLight() const { return m_Light.m_Kind == vNEShadowLight::eOmni; }

    const vNEShadowLight& m_Light;
    uint32_t m_LightIndex;
    uint32_t m_Cascade;
    uint32_t m_Index;      // among all layers
    uint32_t m_PointFace;  // among the faces of all point lights
};

// Shaders know no more lights.
constexpr size_t s_MaxShadowLightCount = 8;

// Calls visit(const vNEShadowLayer&) for each layer, in the order in which the maps hold them.
template <typename TVisitor>
void ForEachShadowLayer(const vNEShadows& shadows, TVisitor visit) {
    const size_t lightCount = std::min(shadows.m_Lights.size(), s_MaxShadowLightCount);
    uint32_t index = 0;
    uint32_t pointFace = 0;
    for (uint32_t i = 0; i < lightCount; ++i) {
        const vNEShadowLight& light = shadows.m_Lights[i];
        const bool isPoint = light.m_Kind == vNEShadowLight::eOmni;
        for (uint32_t cascade = 0; cascade < light.m_CascadeCount; ++cascade) {
            for (uint32_t face = 0; face < (isPoint ? 6u : 1u); ++face) {
                visit(vNEShadowLayer{light, i, cascade, index++, isPoint ? pointFace++ : 0});
            }
        }
    }
}
