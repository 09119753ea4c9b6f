/*
 * Cuts a unit cube with planes and reads the outlines back as points, to compare those that must
 * be equal. Cut describes the cube and one plane as a part, Find has the outline of a single part
 * computed, and GetPoints collects the points of its strips from the outline's mesh. Results are
 * often compared with those of a fresh vCutOutlines, which shows whether an object is misled by
 * what it found earlier.
 */
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vCutOutlines.h>
#include <Kiln/vVertexDeclaration.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>

namespace {

using Point = std::array<float, 3>;

template <class Value>
uint32_t MakeBuffer(const std::vector<Value>& values) {
    vBuffer::Desc desc;
    desc.m_Size = desc.m_DataSize = values.size() * sizeof(Value);
    desc.m_Data = values.data();
    uint32_t handle = 0;
    vGraphicsCore::CreateBuffer(nullptr, desc, handle);
    return handle;
}

// A cube from (0, 0, 0) to (1, 1, 1).
class vCutOutlinesTest : public testing::Test {
protected:
    vCutOutlinesTest() {
        std::vector<Point> corners;
        for (int i = 0; i < 8; ++i) {
            // The bits of i are the coordinates: corner 5, binary 101, is (1, 0, 1).
            corners.push_back(
                {static_cast<float>(i & 1), static_cast<float>(i >> 1 & 1), static_cast<float>(i >> 2 & 1)});
        }
        const std::vector<uint16_t> triangles = {0, 2, 3, 0, 3, 1, 4, 5, 7, 4, 7, 6, 0, 1, 5, 0, 5, 4,
                                                 2, 6, 7, 2, 7, 3, 0, 4, 6, 0, 6, 2, 1, 3, 7, 1, 7, 5};
        vRstMesh::Desc desc;
        desc.m_Topology = vGeometryTopology::TriangleList;
        desc.m_VertexBufferCount = 1;
        desc.m_VertexBuffers[0] = {MakeBuffer(corners), 0, sizeof(Point), 0};
        desc.m_Layout.m_Count = 1;
        desc.m_Layout.m_Attributes[0] = {"_SBPosition", vAttribFormat::Float3, 0, 0};
        desc.m_IndexBuffer = MakeBuffer(triangles);
        desc.m_IndexSize = sizeof(uint16_t);
        vGraphicsCore::CreateMesh(nullptr, desc, m_Mesh);
        m_Commands.Append({{}, vDrawIndexedCommand{static_cast<uint32_t>(triangles.size()), 0}});
    }

    // isClosed is only a flag: the mesh is the same whole cube either way. The part points to
    // m_Commands and so must not be used after the fixture is gone.
    vCutOutlines::Part Cut(const vProgramMath::Float4& plane, bool isClosed) const {
        const vGraphicsMesh::Box box = vGraphicsMesh::FindBox(m_Mesh, m_Commands);
        vCutOutlines::Part part;
        part.m_Faces = {{m_Mesh, &m_Commands, box.m_Version, isClosed}};
        part.m_Box = box;
        part.m_Planes = {{plane, vCamera::Matrix(), box}};
        return part;
    }

    std::vector<Point> Find(vCutOutlines& outlines, const vProgramMath::Float4& plane, bool isClosed) const {
        vCutOutlines::Part part = Cut(plane, isClosed);
        outlines.Find(std::array{&part});
        return GetPoints(*part.m_Outline);
    }

    static std::vector<Point> GetPoints(const vCutOutlines::Outline& outline) {
        const auto* const all =
            reinterpret_cast<const Point*>(vGraphicsCore::GetBufferData(outline.m_Mesh->m_Buffer));
        std::vector<Point> points;
        // Strips are joined without a mark between them, and a strip gives its count before its
        // first point.
        for (const auto& [count, first] : outline.m_Strips) {
            points.insert(points.end(), all + first, all + first + count);
        }
        return points;
    }

    uint32_t m_Mesh = 0;
    vCommandList m_Commands;
};

}  // namespace

// A camera that moves rounds the plane in another way each time, and dashes begin at the first point.
TEST_F(vCutOutlinesTest, BeginAtTheSamePointHoweverThePlaneIsRounded) {
    const auto find = [this](float slopeY, float slopeZ) {
        vCutOutlines outlines;
        // The plane crosses the cube at x = 0.5. A slope of 1e-6 moves x by at most 1e-6 over a
        // side of length 1, well within the 1e-5 allowed below.
        return Find(outlines, {1, slopeY, slopeZ, -0.5f}, true);
    };
    const std::vector<Point> exact = find(0, 0);
    ASSERT_EQ(exact.front(), exact.back());
    for (const auto& [slopeY, slopeZ] : {std::pair(1e-6f, 0.0f), {-1e-6f, 0}, {0, 1e-6f}, {0, -1e-6f}}) {
        const std::vector<Point> rounded = find(slopeY, slopeZ);
        // Points are compared pair by pair, so the same loop begun at another corner fails.
        EXPECT_TRUE(std::ranges::equal(exact, rounded,
                                       [](const Point& a, const Point& b) {
                                           return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]) < 1e-5f;
                                       }))
            << slopeY << " " << slopeZ;
    }
}

// In a face, a solid that becomes open has an outline where it had a cap, or the other way round.
TEST_F(vCutOutlinesTest, FollowSolidsThatBecomeOpen) {
    const vProgramMath::Float4 inFace = {0, 0, 1, 0};
    vCutOutlines outlines;
    // One object sees the change in both directions, and a fresh one each time gives the answer to
    // expect.
    for (const bool isClosed : {true, false, true}) {
        vCutOutlines others;
        EXPECT_EQ(Find(outlines, inFace, isClosed), Find(others, inFace, isClosed)) << isClosed;
    }
    vCutOutlines others;
    // Were both answers equal, the loop above would prove nothing.
    EXPECT_NE(Find(others, inFace, true), Find(others, inFace, false));
}

// Thousands are, while a section is dragged.
TEST_F(vCutOutlinesTest, ShareTheMeshOfThoseFoundTogether) {
    const vProgramMath::Float4 first = {1, 0, 0, -0.5f};
    const vProgramMath::Float4 second = {0, 1, 0, -0.25f};
    vCutOutlines outlines;
    std::array parts = {Cut(first, true), Cut(second, true)};
    outlines.Find(std::array{&parts[0], &parts[1]});
    // Each outline has its own strips, which pick its points out of the shared mesh.
    EXPECT_EQ(parts[0].m_Outline->m_Mesh, parts[1].m_Outline->m_Mesh);
    vCutOutlines others;
    EXPECT_EQ(GetPoints(*parts[0].m_Outline), Find(others, first, true));
    EXPECT_EQ(GetPoints(*parts[1].m_Outline), Find(others, second, true));
}
