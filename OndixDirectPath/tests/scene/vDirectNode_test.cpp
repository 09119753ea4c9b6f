/*
 * Drives single nodes by hand, mostly without a scene around them, by writing their public fields
 * and reading back what the calls made of them. Visibility is worked out afresh from attributes,
 * flags, render flags and the rep, while the bounding sphere, the instance matrix and the
 * registration are kept in the node. The culling system is shared by the nodes of one test, so its
 * node count tells which of them were let in.
 */
#include "scene/vDirectNode.h"

#include <Arbor/KelViewMode.h>

#include "DirectFixture.h"

namespace {

// Each row is asked for twice, once in mode 1 and once in mode 2. The two space settings only
// count together with eOtherSpace: with kOneSpace alone the plain node is hidden and the
// other-space node shown, and adding kMainSpace swaps the two.
TEST(vDirectNode, IsShownAsItsAttributesAndAnnotationsSay) {
    constexpr uint32_t kHidden = vGfxAttrib::eHidden;
    constexpr uint32_t kInAllModes = vGfxAttrib::eSameInAllSpaces;
    constexpr uint32_t kOneSpace = eKelBackgroundNone;
    constexpr uint32_t kMainSpace = eKelBackgroundIsOther;
    const struct {
        uint32_t m_Attributes, m_Flags, m_RenderFlags, m_Settings;
        bool m_InMode1, m_InMode2;
    } cases[] = {
        {0, 0, 0, 0, true, false},
        {kHidden, 0, 0, 0, false, true},
        {kInAllModes, 0, 0, 0, true, true},
        {kInAllModes | kHidden, 0, 0, 0, false, false},
        {0, vDirectNode::eHidden, 0, 0, false, false},
        {0, vDirectNode::eAnnotated | vDirectNode::eHiddenInMode1, 0, 0, false, true},
        {0, vDirectNode::eAnnotated | vDirectNode::eHiddenInOtherModes, 0, 0, true, false},
        {0, 0, 0, kOneSpace, false, false},
        {0, 0, 0, kOneSpace | kMainSpace, true, false},
        {0, 0, vDirectNode::eOtherSpace, kOneSpace, true, false},
        {0, 0, vDirectNode::eOtherSpace, kOneSpace | kMainSpace, false, false},
    };
    vDirectNode node;
    {
        // The host lives only in this block, so the rep dies at its end while the node still
        // refers to it.
        HostScene host;
        node.m_Rep.Set(&host.Add());
        for (const auto& c : cases) {
            SCOPED_TRACE(&c - cases);
            node.m_AttributesA = c.m_Attributes;
            node.m_Flags = c.m_Flags;
            node.m_RenderFlags = c.m_RenderFlags;
            EXPECT_EQ(node.ComputeVisibility(c.m_Settings, 1), c.m_InMode1);
            EXPECT_EQ(node.ComputeVisibility(c.m_Settings, 2), c.m_InMode2);
        }
        // This is the row that is shown in both modes, so the false after the block can come only
        // from the missing rep.
        node.m_AttributesA = kInAllModes;
        node.m_Flags = node.m_RenderFlags = 0;
    }
    EXPECT_FALSE(node.ComputeVisibility(0, 1)) << "the rep is gone";
}

TEST(vDirectNode, RegistersOnceWithTheSphereOfItsRep) {
    HostScene host;
    const ONK::vSmartPtr<vDirectCS> system = new vDirectCS;
    KelRep& rep = host.Add<KelSurfacicRep>(nullptr, {1, 2, 3});
    vDirectNode node;
    node.m_Rep.Set(&rep);
    const Kel3DBoundingSphere other({9, 9, 9}, 9);
    node.AddToCullingSystem(*system, 0, nullptr, other, false);
    // A node that is already registered must not be counted again, and the rep's sphere wins over
    // the one passed in, whose values are all 9.
    node.AddToCullingSystem(*system, 0, nullptr, other, true);
    EXPECT_EQ(system->GetNodeCount(), 1u);
    EXPECT_EQ(node.m_BoundingSphere[2], 3);
    EXPECT_EQ(node.m_BoundingSphere[3], 1);
    EXPECT_EQ(node.m_Renderable.Get(), vGeometry::GetEmptyGeometry());

    // Without a rep the passed sphere is used, and a radius given in millimetres marks the node as
    // being of fixed size.
    Kel3DBoundingSphere marker({}, 0);
    marker.SetRadiusMM(5);
    vDirectNode second;
    second.AddToCullingSystem(*system, 0, nullptr, marker, true);
    EXPECT_EQ(second.m_BoundingSphere[3], 5);
    EXPECT_TRUE(second.HasFlag(vDirectNode::eFixedSize));

    auto& flat = host.Add<Kel2DRep>();
    // The sphere goes round the flat box: the centre is at x = (300 + 306) / 2 = 303, and the half
    // sides 3 and 4 give a radius of 5.
    flat.SetBoundingElement(Kel2DBoundingBox(300, 306, 0, 8));
    vDirectNode third;
    third.m_Rep.Set(&flat);
    third.AddToCullingSystem(*system, 0, nullptr, other, false);
    EXPECT_EQ(third.m_BoundingSphere[0], 303);
    EXPECT_EQ(third.m_BoundingSphere[3], 5);

    // A node marked as removed is turned away, so the count stays at the three registered before.
    vDirectNode removed;
    removed.MarkRemoved();
    removed.AddToCullingSystem(*system, 0, nullptr, other, true);
    EXPECT_EQ(system->GetNodeCount(), 3u);
}

TEST(vDirectNode, KeepsTheFirstMatrixOfAnInstance) {
    ONK::vTMatrix44<double> matrix;
    vDirectNode node(nullptr, 0);
    // The default matrix is not stored. The first differing one is copied, so neither the change
    // to 8 nor the later call alters the stored 7.
    node.SetInstanceMatrix(matrix.Data());
    EXPECT_EQ(node.m_InstanceMatrix, nullptr);
    matrix[12] = 7;
    node.SetInstanceMatrix(matrix.Data());
    matrix[12] = 8;
    node.SetInstanceMatrix(matrix.Data());
    ASSERT_NE(node.m_InstanceMatrix, nullptr);
    EXPECT_EQ(node.m_InstanceMatrix[12], 7);
}

TEST(vDirectNode, KnowsItsMaterials) {
    vDirectNode node;
    node.m_MaterialId = 3;
    node.m_AnnotationMaterialId = 4;
    node.m_Properties.GetOrCreate<vDirectGeometryIds>().m_Ids = {5, 6};
    for (const uint32_t id : {0, 7}) {
        EXPECT_FALSE(node.DirtifyIfUsesMaterial(id));
    }
    EXPECT_FALSE(node.HasFlag(vDirectNode::eContentDirty));
    for (const uint32_t id : {3, 4, 6}) {
        // Cleared for each id, so that each of them has to set the dirty flag by itself.
        node.m_Flags = 0;
        EXPECT_TRUE(node.DirtifyIfUsesMaterial(id));
        EXPECT_TRUE(node.HasFlag(vDirectNode::eContentDirty));
    }
}

}  // namespace
