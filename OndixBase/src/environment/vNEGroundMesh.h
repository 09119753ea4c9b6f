#pragma once
#include <cstdint>
#include <vector>

#include "geometry/vNEShapePrimitive.h"

// Shapes of the environment's grounds, in the plane z = 0 and in units of the ground.

struct vNEGroundMesh {
    std::vector<vNEShapePosition> m_Positions;
    std::vector<uint32_t> m_Indices;
};

// The surface from -1 to 1 in x and y. Lists and strips have resolution x resolution vertices, of which the
// inner ones lie within 1 / extentFactor when there are enough of them: there the scene stands. Quad patches,
// which the GPU divides, are resolution x resolution cells with vertices of their own.
vNEGroundMesh vNEBuildGroundMesh(vGeometryTopology::Type topology, uint32_t resolution, float extentFactor);

// The lines of a grid, parallel to both axes, with finer ones between them.
struct vNEGroundGrid {
    // Lines at the spacing, which is a length like the ground's radius, when it is above 0; else so many
    // lines from -1 to 1.
    vNEGroundGrid(float radius, float spacing, uint32_t lineCount, uint32_t subdivisions);

    std::vector<vNEShapePosition> m_Positions;
    std::vector<uint32_t> m_MainLines;
    std::vector<uint32_t> m_SubLines;
};
