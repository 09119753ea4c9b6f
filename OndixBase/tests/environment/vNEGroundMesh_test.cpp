/*
 * Checks the geometry of the ground in units of its radius: the mesh of its surface and the lines
 * of its grid. The mesh is turned back into plain triangles, whose areas tell whether it covers
 * its square without gaps, overlaps or turned faces. The grid is checked by its counts, its first
 * line and its step, also for values that have to be limited.
 */
#include "environment/vNEGroundMesh.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using T = vGeometryTopology;

// Corners of the triangles that a mesh draws; a patch counts as two.
std::vector<uint32_t> GetTriangles(const vNEGroundMesh& mesh, T::Type topology) {
    std::vector<uint32_t> triangles;
    const std::vector<uint32_t>& indices = mesh.m_Indices;
    if (topology == T::TriangleStrip) {
        for (size_t i = 2; i < indices.size(); ++i) {
            // Every other triangle of a strip is wound the other way, so its first two corners are
            // swapped: i = 2 gives 0, 1, 2 and i = 3 gives 2, 1, 3. Triangles that only join two
            // rows have no area and don't disturb the sums.
            const size_t first = i - 2 + i % 2, second = i - 1 - i % 2;
            triangles.insert(triangles.end(), {indices[first], indices[second], indices[i]});
        }
    } else if (topology == T::QuadPatches) {
        for (size_t i = 0; i < indices.size(); i += 4) {
            triangles.insert(triangles.end(), {indices[i], indices[i + 1], indices[i + 2], indices[i],
                                               indices[i + 2], indices[i + 3]});
        }
    } else {
        triangles = indices;
    }
    return triangles;
}

TEST(vNEGroundMesh, CoversTheGroundOnce) {
    const struct {
        T::Type m_Topology;
        uint32_t m_Resolution;
        float m_ExtentFactor;
        size_t m_VertexCount;
        // A list has six indices for each cell, so 6 points a side give 5 * 5 * 6 = 150. A strip
        // has 5 rows of 12 and two more at each of the 4 joins, 68 in all. Patches share no
        // corners: 4 * 4 * 4 = 64.
        size_t m_IndexCount;
        // Shows how the points are spread. Six points with an extent of 4 put the second at -1 /
        // 4, the edge of the inner part; five points with an extent of 1 are even, -1 + 2 / 4 =
        // -0.5.
        float m_SecondX;
    } cases[] = {
        {T::TriangleList, 2, 4, 4, 6, 1},       {T::TriangleList, 3, 4, 9, 24, 0},
        {T::TriangleList, 5, 1, 25, 96, -0.5f}, {T::TriangleList, 6, 4, 36, 150, -0.25f},
        {T::TriangleStrip, 2, 1, 4, 4, 1},      {T::TriangleStrip, 6, 4, 36, 68, -0.25f},
        {T::QuadPatches, 4, 4, 64, 64, -0.5f},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.m_Topology << " " << c.m_Resolution);
        const vNEGroundMesh mesh = vNEBuildGroundMesh(c.m_Topology, c.m_Resolution, c.m_ExtentFactor);
        EXPECT_EQ(mesh.m_Positions.size(), c.m_VertexCount);
        EXPECT_EQ(mesh.m_Indices.size(), c.m_IndexCount);
        EXPECT_FLOAT_EQ(mesh.m_Positions[1][0], c.m_SecondX);
        // Both the areas and their sum with the sign of their winding: nothing overlaps, nothing is turned.
        float area = 0, signedArea = 0;
        const std::vector<uint32_t> triangles = GetTriangles(mesh, c.m_Topology);
        for (size_t i = 0; i < triangles.size(); i += 3) {
            const auto &p0 = mesh.m_Positions[triangles[i]], &p1 = mesh.m_Positions[triangles[i + 1]],
                       &p2 = mesh.m_Positions[triangles[i + 2]];
            // The cross product of two edges: twice the area, negative when the corners go
            // clockwise.
            const float twice = (p1[0] - p0[0]) * (p2[1] - p0[1]) - (p1[1] - p0[1]) * (p2[0] - p0[0]);
            area += std::abs(twice) / 2;
            signedArea += twice / 2;
        }
        // The square goes from -1 to 1 both ways, so its area is 2 * 2 = 4. An overlap would raise
        // the first sum, a turned triangle would lower the second.
        EXPECT_NEAR(area, 4, 1e-5);
        EXPECT_NEAR(std::abs(signedArea), 4, 1e-5);
    }
}

// A spacing goes before the line count: a radius of 10 with spacing 1 gives 2 * 10 + 5 = 25
// positions from -1.1 in steps of 0.1, whatever the count of 7 says. Without a spacing, 5 lines
// are 2 / 4 = 0.5 apart and get two more positions.
TEST(vNEGroundGrid, PlacesItsLines) {
    const struct {
        float m_Radius, m_Spacing;
        // Subdivisions split each step: 4 of them turn 24 steps into 24 * 5 + 1 = 121 positions.
        // Lines are limited to between 2 and 4096 and subdivisions to 255, hence 3 * 256 + 1 = 769
        // in the last case.
        uint32_t m_LineCount, m_Subdivisions;
        size_t m_PositionCount, m_MainCount;
        float m_First, m_Step;
    } cases[] = {
        {10, 1, 7, 0, 25, 25, -1.1f, 0.1f},
        {10, 1, 7, 4, 121, 25, -1.1f, 0.02f},
        {343, 7, 0, 0, 103, 103, -50 * 7 / 343.0f, 7 / 343.0f},
        {10, 0.1f, 0, 0, 205, 205, -1.01f, 0.01f},
        {10, 0, 5, 1, 13, 7, -1.5f, 0.25f},
        // What the host gives is limited.
        {10, 0, 1, 0, 4, 4, -3, 2},
        {10, 0, 5000, 0, 4098, 4098, -1 - 2 / 4095.0f, 2 / 4095.0f},
        {10, 1e-30f, 0, 0, 4098, 4098, 0, 0},
        {10, 0, 2, 0xFFFFFFFF, 769, 4, -3, 2 / 256.0f},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.m_Spacing << " " << c.m_LineCount << " " << c.m_Subdivisions);
        const vNEGroundGrid grid(c.m_Radius, c.m_Spacing, c.m_LineCount, c.m_Subdivisions);
        // Each position has four vertices, the two ends of a line in either direction.
        EXPECT_EQ(grid.m_Positions.size(), 4 * c.m_PositionCount);
        EXPECT_EQ(grid.m_MainLines.size(), 4 * c.m_MainCount);
        EXPECT_EQ(grid.m_SubLines.size(), 4 * (c.m_PositionCount - c.m_MainCount));
        EXPECT_NEAR(grid.m_Positions[0][0], c.m_First, 1e-6);
        EXPECT_NEAR(grid.m_Positions[4][0] - grid.m_Positions[0][0], c.m_Step, 1e-6);
        // The third vertex begins the line in the other direction, at the same distance from the
        // centre.
        EXPECT_EQ(grid.m_Positions[2][1], grid.m_Positions[0][0]);
    }
}

}  // namespace
