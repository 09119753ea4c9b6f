#pragma once
#include <cstdint>

class KelSupport;
class vNEViewpointRenderData;

// Keeps the bounds of a viewpoint's voxel ambient occlusion and has its voxel map drawn anew when they
// change or when the scene does. Owned by the viewpoint.
class vNEVoxelAO {
public:
    void Invalidate() { m_Invalid = 1; }
    // Lets the passes that fill the map run in this frame only when something has changed.
    void Apply(vNEViewpointRenderData& data);
    void UpdateBounds(const KelSupport& support, vNEViewpointRenderData& data);

private:
    uint8_t m_Invalid = 1;
};
