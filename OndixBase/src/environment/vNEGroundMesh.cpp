/*
 * Builds the flat shapes of a ground, a surface and a grid of lines, as positions plus indices in
 * the plane z = 0. For the surface, the topology picks either one shared lattice of vertices with
 * list or strip indices, or separate quad cells. Lattice and index functions number vertices row
 * by row with the same n, so a change of that order must be made in both. The grid computes its
 * lines along one axis and mirrors them to the other.
 */
#include "environment/vNEGroundMesh.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr uint32_t s_MaxGridLines = 4096;
constexpr uint32_t s_MaxSubdivisions = 255;

// Needs a count of at least 2, as the spread divides by the number of steps. With count 5 and
// factor 4 the result is -1, -0.25, 0, 0.25, 1: the two ends stay at the border and the rest crowd
// into the middle.
std::vector<float> GetCoordinates(uint32_t count, float extentFactor) {
    const bool hasOuterRing = count > 3 && extentFactor > 1;
    const float inner = hasOuterRing ? 1 / extentFactor : 1;
    const uint32_t first = hasOuterRing ? 1 : 0;
    const uint32_t last = count - 1 - first;
    std::vector<float> coordinates(count, -1.0f);
    for (uint32_t i = first; i <= last; ++i) {
        coordinates[i] = inner * (2 * static_cast<float>(i - first) / static_cast<float>(last - first) - 1);
    }
    // With an outer ring the loop stops before this entry, which would otherwise keep the -1 of
    // the fill.
    coordinates.back() = 1;
    return coordinates;
}

std::vector<vNEShapePosition> GetLattice(uint32_t n, float extentFactor) {
    const std::vector<float> coordinates = GetCoordinates(n, extentFactor);
    std::vector<vNEShapePosition> positions;
    positions.reserve(size_t{n} * n);
    for (const float y : coordinates) {
        for (const float x : coordinates) {
            positions.push_back({x, y, 0});
        }
    }
    return positions;
}

// For n = 3 the first cell gives 0, 3, 1 and 1, 3, 4, where i + n is the vertex above i in the
// next row.
std::vector<uint32_t> GetTriangleList(uint32_t n) {
    std::vector<uint32_t> indices;
    indices.reserve(size_t{n - 1} * (n - 1) * 6);
    for (uint32_t row = 0; row < n - 1; ++row) {
        for (uint32_t i = row * n; i < row * n + n - 1; ++i) {
            indices.insert(indices.end(), {i, i + n, i + 1, i + 1, i + n, i + n + 1});
        }
    }
    return indices;
}

// For n = 3 this gives 0 3 1 4 2 5, then the link 5 3, then 3 6 4 7 5 8. Rows and links have even
// lengths, so the winding doesn't flip from row to row.
std::vector<uint32_t> GetTriangleStrip(uint32_t n) {
    std::vector<uint32_t> indices;
    indices.reserve(size_t{n + 1} * (n - 1) * 2);
    for (uint32_t row = 0; row < n - 1; ++row) {
        if (row != 0) {
            // Triangles without area lead from the end of the last row to the start of this one.
            indices.insert(indices.end(), {row * n + n - 1, row * n});
        }
        for (uint32_t i = row * n; i < row * n + n; ++i) {
            indices.insert(indices.end(), {i, i + n});
        }
    }
    return indices;
}

vNEGroundMesh GetQuadPatches(uint32_t n) {
    vNEGroundMesh mesh;
    mesh.m_Positions.reserve(size_t{n} * n * 4);
    const auto at = [n](uint32_t i) { return 2 * static_cast<float>(i) / static_cast<float>(n) - 1; };
    for (uint32_t row = 0; row < n; ++row) {
        for (uint32_t column = 0; column < n; ++column) {
            const float x0 = at(column), x1 = at(column + 1), y0 = at(row), y1 = at(row + 1);
            for (const vNEShapePosition& corner :
                 {vNEShapePosition{x0, y0, 0}, {x1, y0, 0}, {x1, y1, 0}, {x0, y1, 0}}) {
                // Taken before the push, the size is the index of the corner about to be added.
                mesh.m_Indices.push_back(static_cast<uint32_t>(mesh.m_Positions.size()));
                mesh.m_Positions.push_back(corner);
            }
        }
    }
    return mesh;
}

}  // namespace

vNEGroundMesh vNEBuildGroundMesh(vGeometryTopology::Type topology, uint32_t resolution, float extentFactor) {
    switch (topology) {
        case vGeometryTopology::QuadPatches:
            return GetQuadPatches(resolution);
        case vGeometryTopology::TriangleStrip:
            return {GetLattice(resolution, extentFactor), GetTriangleStrip(resolution)};
        default:
            return {GetLattice(resolution, extentFactor), GetTriangleList(resolution)};
    }
}

vNEGroundGrid::vNEGroundGrid(float radius, float spacing, uint32_t lineCount, uint32_t subdivisions) {
    // With radius 10 and spacing 4, lines is 2 * 2 + 3 = 7, step 0.4 and start -1.2. The radius
    // must not be 0 here.
    const bool hasSpacing = spacing > 0;
    // The spacing may be so small that the count only fits into a double.
    const uint32_t lines = hasSpacing ? static_cast<uint32_t>(std::min<double>(
                                            std::trunc(double{radius / spacing}) * 2 + 3, s_MaxGridLines))
                                      : std::clamp(lineCount, 2u, s_MaxGridLines);
    const double step = hasSpacing ? double{spacing} / radius : 2.0 / (lines - 1);
    const double start = hasSpacing ? -step * (lines - 1) / 2 : -1 - step;
    const uint32_t parts = std::min(subdivisions, s_MaxSubdivisions) + 1;
    // Main lines number lines + 2, so some lie beyond the border. For 5 lines without spacing they
    // run from -1.5 to 1.5 in steps of 0.5.
    const uint32_t positionCount = parts * (lines + 1) + 1;

    m_Positions.reserve(size_t{positionCount} * 4);
    for (uint32_t k = 0; k < positionCount; ++k) {
        const auto p = static_cast<float>(start + k * step / parts);
        m_Positions.insert(m_Positions.end(), {{p, 2, 0}, {p, -2, 0}, {2, p, 0}, {-2, p, 0}});
        std::vector<uint32_t>& indices = k % parts == 0 ? m_MainLines : m_SubLines;
        // Vertices 4k and 4k + 1 are the line at x = p, the next two the line at y = p.
        indices.insert(indices.end(), {4 * k, 4 * k + 1, 4 * k + 2, 4 * k + 3});
    }
}
