/*
 * Renders a geometry of two groups, shared by two nodes, and checks which packets come out and in
 * what order, then checks that node ids are used again. Counts are set before the materials and
 * primitives they make room for.
 */
#include <Kiln/vEffect.h>
#include <Kiln/vGeometry.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vNullCS.h>

#include "FrameTest.h"

namespace {

using vGeometryTest = FrameTest;

TEST_F(vGeometryTest, PushesTheFinestLevelOfTheGroupsOfAPass) {
    Read(R"({"Action": "RenderSceneGraph", "Sort": "FrontToBack", "Filters": ["Opaque"]})");
    const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(vEffect::CreateInstance({}));
    const ONK::vRefPtr<vGeometry> geometry = vGeometry::CreateInstance();
    geometry->SetFilterCount(2);
    for (uint32_t f = 0; f < 2; ++f) {
        geometry->SetFilterValue(f, f == 0 ? 1 : 2);
        geometry->SetMaterialCount(f, 1);
        geometry->SetMaterial(f, 0, material.Get());
        geometry->SetGeometryID(f, 0, 10 + f);
        geometry->SetPrimitiveCount(f, 0, 2);
        geometry->SetLODCount(f, 1);
        geometry->SetLODPrimitiveCount(f, 0, 1);
        geometry->SetLODMaterial(f, 0, material.Get());
        for (uint32_t n = 0; n < 2; ++n) {
            auto* const primitive = new vPrimitive(nullptr, nullptr, 0, 6, vGeometryTopology::TriangleList);
            geometry->OwnPrimitive(primitive);
            geometry->GetPrimitive(f, 0, n) = primitive;
            geometry->GetLODPrimitive(f, 0, n) = primitive;  // the second one leads nowhere
        }
    }
    geometry->SetMaterial(7, 7, material.Get());
    geometry->SetLODSag(0, 9, 1.0f);
    uint32_t triangles = 0;
    uint32_t primitives = 0;
    // Six indices are 2 triangles, and the 2 groups hold 2 primitives each: 4 primitives, 8
    // triangles. The level of detail is not counted.
    geometry->ComputeTrianglesAndPrimCount(triangles, primitives);
    EXPECT_EQ(triangles, 8u);
    EXPECT_EQ(primitives, 4u);

    vNullCS* const system = vNullCS::CreateInstance();
    m_Scene->AddCullingSystem(system);
    // The farther node comes first, so the expected order can't be that of adding.
    const float distances[] = {5, 2};
    for (const float distance : distances) {
        vNode3D* const node = vNode3D::CreateInstance();
        // Mask 3 covers the filter values 1 and 2, so both groups are drawn.
        node->m_FilterMask = 3;
        node->m_BoundingSphere[2] = -distance;
        node->SetRenderable(geometry.Get());
        system->AddNode3D(node);
        // Moves the node along x rather than scaling it, so that element 12 tells whose packet it
        // is.
        const double scale[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, distance, 0, 0, 1};
        node->SetWorldTransform(scale);
    }
    const auto& packets = Run().m_Passes[0].m_Packets;
    // 2 nodes, 2 groups and the one primitive of the level make 4; the full groups would give 8.
    ASSERT_EQ(packets.size(), 4u);
    EXPECT_EQ(packets[0].m_Matrix[12], 2);  // the nearer node
    EXPECT_EQ(packets[0].m_Packet.m_OrderKey, 10u);
    EXPECT_EQ(packets[1].m_Packet.m_OrderKey, 11u);
    EXPECT_EQ(packets[3].m_Matrix[12], 5);

    geometry->EmptyGroups();
    EXPECT_TRUE(Run().m_Passes[0].m_Packets.empty());
}

// Arrays are sized by the highest id.
TEST(vNodeBase, GivesTheIdsOfDeadNodesOutAgain) {
    std::vector<ONK::vRefPtr<vNode3D>> nodes;
    for (int i = 0; i < 4; ++i) {
        nodes.emplace_back(vNode3D::CreateInstance());
    }
    const uint32_t freed = nodes[1]->m_Id;
    nodes[2] = nullptr;
    nodes[1] = nullptr;
    // Two ids are free, and the one freed last is taken.
    const ONK::vRefPtr<vNode3D> node = vNode3D::CreateInstance();
    EXPECT_EQ(node->m_Id, freed);
}

}  // namespace
