/*
 * Computes solids as indexed triangles with normals, texture coordinates and edge lines.
 * MakeTurned sweeps a profile around the z axis, and MakeCylinder and MakeRing only supply
 * profiles for it, while MakeBox sets up six faces by itself. Both builders feed a MeshWriter and
 * end with its Finish. Quads do not share vertices, so that faces that meet at an edge can keep
 * different normals there.
 */
#include "Shapes.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <utility>

namespace {

using Point = std::array<float, 3>;

// The three vertex arrays grow together by three numbers each, so one index fits them all. Finish
// moves the arrays out, so it has to be the last call on a writer.
class MeshWriter {
public:
    // Indices have 16 bits, so a mesh can have up to 65536 vertices. MakeTurned takes four for
    // each side of each line of the profile: 8 lines with 64 sides make 2048.
    uint16_t AddVertex(const Point& position, const Point& normal, float u, float v) {
        m_Positions.insert(m_Positions.end(), position.begin(), position.end());
        m_Normals.insert(m_Normals.end(), normal.begin(), normal.end());
        m_UVs.insert(m_UVs.end(), {u, v, 0});
        return static_cast<uint16_t>(m_Positions.size() / 3 - 1);
    }
    // Counter-clockwise seen from outside.
    void AddQuad(uint16_t a, uint16_t b, uint16_t c, uint16_t d) {
        // Split along the diagonal from a to c; both triangles keep the direction of the quad.
        m_Triangles.insert(m_Triangles.end(), {a, b, c, a, c, d});
    }
    void AddEdge(uint16_t from, uint16_t to) { m_Edges.insert(m_Edges.end(), {from, to}); }

    Mesh Finish() {
        auto mesh = Mesh::Adopt(new KelSurfacicRep);
        mesh->m_Vertices.Set(KelVizVertexBuffer::ePositions, std::move(m_Positions));
        mesh->m_Vertices.Set(KelVizVertexBuffer::eNormals, std::move(m_Normals));
        mesh->m_Vertices.Set(KelVizVertexBuffer::eUVs, std::move(m_UVs));
        mesh->m_Triangles = std::move(m_Triangles);
        mesh->m_Edges = std::move(m_Edges);
        return mesh;
    }

private:
    std::vector<float> m_Positions;
    std::vector<float> m_Normals;
    std::vector<float> m_UVs;
    std::vector<uint16_t> m_Triangles;
    std::vector<uint16_t> m_Edges;
};

}  // namespace

Mesh MakeTurned(const std::vector<ProfileCorner>& profile, int sides) {
    constexpr int kMostFlatSides = 12;
    const bool isFlat = sides <= kMostFlatSides;
    const float step = 2 * std::numbers::pi_v<float> / static_cast<float>(sides);
    MeshWriter writer;
    // Each pass turns one line of the profile. With fewer than two corners there is none, and the
    // mesh is empty.
    for (size_t i = 1; i < profile.size(); ++i) {
        const ProfileCorner from = profile[i - 1];
        const ProfileCorner to = profile[i];
        // Neighbouring corners must differ, as the length is a divisor below.
        const float length = std::hypot(to.m_Radius - from.m_Radius, to.m_Z - from.m_Z);
        // The normal is the line's direction turned to its right, away from the inside. Going from
        // radius 0 to 5 at the same height gives outwards 0 and upwards -1, the underside of a
        // cylinder.
        const float outwards = (to.m_Z - from.m_Z) / length;
        const float upwards = (from.m_Radius - to.m_Radius) / length;
        const auto add = [&](const ProfileCorner& corner, int side, float normalSide) {
            const float angle = step * static_cast<float>(side);
            const float normalAngle = step * normalSide;
            return writer.AddVertex(
                {corner.m_Radius * std::cos(angle), corner.m_Radius * std::sin(angle), corner.m_Z},
                {outwards * std::cos(normalAngle), outwards * std::sin(normalAngle), upwards},
                static_cast<float>(side) / static_cast<float>(sides), corner.m_Z);
        };
        // The last side ends at the number of sides and not at 0, so that u reaches 1 there
        // instead of running back across the texture.
        for (int side = 0; side < sides; ++side) {
            const auto middle = static_cast<float>(side) + 0.5f;
            // A flat side has one normal, that of its middle: 30 degrees for the first of six.
            // Round ones take the normal at each end, so neighbours agree and the shading is
            // smooth.
            const float first = isFlat ? middle : static_cast<float>(side);
            const float second = isFlat ? middle : static_cast<float>(side + 1);
            const uint16_t a = add(from, side, first);
            const uint16_t b = add(from, side + 1, second);
            const uint16_t c = add(to, side + 1, second);
            const uint16_t d = add(to, side, first);
            // Where the profile touches the axis two corners coincide, and one of the two
            // triangles has no area.
            writer.AddQuad(a, b, c, d);
            // Each line draws the circle at its start; on the axis that would be a mere point.
            if (from.m_Radius > 0) {
                writer.AddEdge(a, b);
            }
            // No further line starts at the last corner, so its circle is drawn here.
            if (i + 1 == profile.size() && to.m_Radius > 0) {
                writer.AddEdge(d, c);
            }
            // The upright edges between flat sides. Level faces get none, as they would be spokes
            // there.
            if (isFlat && from.m_Z != to.m_Z) {
                writer.AddEdge(a, d);
            }
        }
    }
    return writer.Finish();
}

Mesh MakeCylinder(float radius, float length, int sides) {
    // Starts and ends on the axis, which closes both ends.
    return MakeTurned({{0, 0}, {radius, 0}, {radius, length}, {0, length}}, sides);
}

Mesh MakeRing(float innerRadius, float outerRadius, float length, int sides) {
    // Comes back to its first corner, and this last line, going down, makes the wall of the bore.
    return MakeTurned(
        {{innerRadius, 0}, {outerRadius, 0}, {outerRadius, length}, {innerRadius, length}, {innerRadius, 0}},
        sides);
}

Mesh MakeBox(const std::array<float, 3>& size) {
    const float largest = *std::max_element(size.begin(), size.end());
    MeshWriter writer;
    for (size_t axis = 0; axis < 3; ++axis) {
        for (const float side : {-1.0f, 1.0f}) {
            // Right and up as somebody outside sees them.
            const size_t right = (axis + 1) % 3;
            const size_t up = (axis + 2) % 3;
            uint16_t corners[4];
            for (size_t i = 0; i < 4; ++i) {
                // The corners run (-1, -1), (1, -1), (1, 1), (-1, 1), counter-clockwise.
                const float x = i == 1 || i == 2 ? 1.0f : -1.0f;
                const float y = i >= 2 ? 1.0f : -1.0f;
                Point position;
                position[axis] = side * size[axis] / 2;
                // On the negative side right is reversed, or the corners would run clockwise for
                // somebody outside.
                position[right] = side * x * size[right] / 2;
                position[up] = y * size[up] / 2;
                Point normal = {};
                normal[axis] = side;
                // One scale for all faces keeps the texture undistorted. On a box of 110, 110 and
                // 6 the narrow faces show a strip of 6 / 110, about 0.05 of its height.
                corners[i] = writer.AddVertex(position, normal, (x + 1) / 2 * size[right] / largest,
                                              (y + 1) / 2 * size[up] / largest);
            }
            writer.AddQuad(corners[0], corners[1], corners[2], corners[3]);
            for (size_t i = 0; i < 4; ++i) {
                writer.AddEdge(corners[i], corners[(i + 1) % 4]);
            }
        }
    }
    return writer.Finish();
}
