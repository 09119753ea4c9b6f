/*
 * Cuts a stepped solid with planes that run along its faces and compares the numbers of the edges
 * reported as gone. The fixture's constructor fills arrays of positions, triangles and edge pairs,
 * and the test turns them into one mesh of faces and two of lines, a list and strips, which have
 * to give the same result. An edge's number follows from the order in which the constructor adds
 * its pair, so another order there needs other expected sets.
 */
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vCutEdges.h>
#include <Kiln/vVertexDeclaration.h>
#include <gtest/gtest.h>

#include <set>

namespace {

// The greatest 16-bit index ends a strip, which keeps strips of two corners apart.
constexpr uint16_t kStripEnd = 0xFFFF;

// One indexed draw from index 0 on; for strips the count has to include the end marks.
vCommandList MakeCommands(size_t count) {
    vCommandList commands;
    commands.Append({{}, vDrawIndexedCommand{static_cast<uint32_t>(count), 0}});
    return commands;
}

// A step, two units wide and high: its tread lies at a height of 1.
class vCutEdgesTest : public testing::Test {
protected:
    vCutEdgesTest() {
        // Corner i of the outline gets index i at y = 0 and i + 6 at y = 1.
        for (const float y : {0.0f, 1.0f}) {
            for (const auto& [x, z] : {std::pair(0, 0), {2, 0}, {2, 1}, {1, 1}, {1, 2}, {0, 2}}) {
                m_Positions.insert(m_Positions.end(), {static_cast<float>(x), y, static_cast<float>(z)});
            }
        }
        const auto add = [&](std::initializer_list<int> corners) {
            m_Triangles.insert(m_Triangles.end(), corners.begin(), corners.end());
        };
        for (const auto& [a, b, c] : {std::array{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 5}}) {
            // The back takes its corners in reverse, (6, 8, 7) for (0, 1, 2), so that both ends
            // face outwards.
            add({a, b, c, a + 6, c + 6, b + 6});
        }
        for (int i = 0; i < 6; ++i) {
            const int next = (i + 1) % 6;
            add({i, next + 6, next, i, i + 6, next + 6});
            for (const auto& [from, to] : {std::pair(i, next), {i + 6, next + 6}, {i, i + 6}}) {
                m_Edges.insert(m_Edges.end(), {static_cast<uint16_t>(from), static_cast<uint16_t>(to)});
            }
        }
    }

    uint32_t MakeMesh(vGeometryTopology::Type topology, const std::vector<uint16_t>& indices) const {
        const auto makeBuffer = [](const auto& values) {
            vBuffer::Desc desc;
            desc.m_Size = desc.m_DataSize = values.size() * sizeof(values[0]);
            desc.m_Data = values.data();
            uint32_t handle = 0;
            vGraphicsCore::CreateBuffer(nullptr, desc, handle);
            return handle;
        };
        vRstMesh::Desc desc;
        desc.m_Topology = topology;
        desc.m_VertexBufferCount = 1;
        desc.m_VertexBuffers[0] = {makeBuffer(m_Positions), 0, 3 * sizeof(float), 0};
        desc.m_Layout.m_Count = 1;
        desc.m_Layout.m_Attributes[0] = {"_SBPosition", vAttribFormat::Float3, 0, 0};
        desc.m_IndexBuffer = makeBuffer(indices);
        desc.m_IndexSize = sizeof(uint16_t);
        uint32_t mesh = 0;
        vGraphicsCore::CreateMesh(nullptr, desc, mesh);
        return mesh;
    }

    std::vector<float> m_Positions;
    std::vector<uint16_t> m_Triangles;
    std::vector<uint16_t> m_Edges;
};

}  // namespace

// The edges are numbered as they are made: for each corner of the outline the one to the next corner, the
// same at the back, and the one to the back.
TEST_F(vCutEdgesTest, EdgesInAPlaneStayWithTheirFaces) {
    enum class Faces { None, Open, Closed };
    struct Case {
        std::vector<vProgramMath::Float4> m_Planes;
        Faces m_Faces;
        // Holds only edges that touch a plane. Edge 0, at z = 0 and wholly below the tread, is not
        // among them.
        std::set<uint64_t> m_Gone;
    };
    const std::set<uint64_t> upright = {3, 4};  // from below the tread up to it
    const std::set<uint64_t> riser = {9, 10};
    const vProgramMath::Float4 above = {0, 0, 1, -1};  // the tread
    const vProgramMath::Float4 below = {0, 0, -1, 1};
    const vProgramMath::Float4 beyond = {1, 0, 0, -1};  // the riser
    // A plane keeps the side where its equation is positive: (0, 0, 1, -1) keeps z > 1. Edges 6, 7
    // and 8 then go with the tread below them if the faces are closed, while 11 stays, since the
    // riser goes on above it. Turned round, the plane keeps the tread and its edges, and the
    // riser's 9 and 10 go. With both planes nothing solid is left where x > 1 and z > 1, so the
    // edges that touch that corner go.
    const Case cases[] = {{{above}, Faces::Closed, {3, 4, 6, 7, 8}},
                          {{above}, Faces::Open, upright},
                          {{above}, Faces::None, upright},
                          {{below}, Faces::Closed, riser},
                          {{above, beyond}, Faces::Closed, {3, 4, 6, 7, 8, 9, 10, 11, 12, 13, 14}}};
    vCutEdges edges;
    std::vector<uint16_t> strips;
    for (size_t i = 0; i < m_Edges.size(); i += 2) {
        strips.insert(strips.end(), {m_Edges[i], m_Edges[i + 1], kStripEnd});
    }
    const uint32_t faces = MakeMesh(vGeometryTopology::TriangleList, m_Triangles);
    const vCommandList drawFaces = MakeCommands(m_Triangles.size());
    for (const auto& [topology, indices] :
         {std::pair(vGeometryTopology::LineList, m_Edges), {vGeometryTopology::LineStrip, strips}}) {
        const uint32_t lines = MakeMesh(topology, indices);
        const vCommandList drawLines = MakeCommands(indices.size());
        const vGraphicsMesh::Box box = vGraphicsMesh::FindBox(lines, drawLines);
        for (const Case& c : cases) {
            std::vector<vPlaneInMesh> planes;
            for (const vProgramMath::Float4& plane : c.m_Planes) {
                planes.emplace_back(plane, vCamera::Matrix(), box);
            }
            const auto gone = edges.FindGone(0, {lines, &drawLines, box.m_Version}, planes, [&] {
                std::vector<vCutEdges::Draw> draws;
                if (c.m_Faces != Faces::None) {
                    draws.push_back({faces, &drawFaces, 0, c.m_Faces == Faces::Closed});
                }
                return std::make_shared<const std::vector<vCutEdges::Draw>>(draws);
            });
            ASSERT_NE(gone, nullptr);
            EXPECT_EQ(std::set(gone->begin(), gone->end()), c.m_Gone) << topology << " " << &c - cases;
        }
    }
}
