#pragma once

class vNEClippingVolumeCache;
class vNEViewpointRenderData;

// Finds the renderer's materials for the host's materials and keeps them in step with the viewpoint, which
// owns it and writes its public members. Nothing is looked up, so no material is kept.
class vNEMaterialCache {
public:
    explicit vNEMaterialCache(vNEClippingVolumeCache& clippingVolumes) : m_ClippingVolumes(clippingVolumes) {}
    vNEMaterialCache(const vNEMaterialCache&) = delete;
    vNEMaterialCache& operator=(const vNEMaterialCache&) = delete;

    // Once a frame.
    void Update(vNEViewpointRenderData&) { m_LightingDirty = m_AppearanceDirty = false; }
    // Gives all materials back to the pool.
    void Clear() { m_HasAuthoringMaterial = false; }

    vNEClippingVolumeCache& m_ClippingVolumes;
    bool m_LightingDirty = true;
    bool m_AppearanceDirty = true;        // one of the values below has changed
    bool m_HasAuthoringMaterial = false;  // of a kind for which the sky's light is approximated
    float m_ColorFactor = 0;
    float m_TextureLodBias = 0;
};
