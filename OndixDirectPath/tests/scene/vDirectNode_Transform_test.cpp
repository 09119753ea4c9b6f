/*
 * Checks how a node's world matrix is put together from its matrix ids, an instance matrix and the
 * world scale, and how nodes at the same place share a record. Matrices come from the common
 * RurMatrixPool, and the node only holds ids. Place runs the whole path: it marks the transform as
 * pending, refreshes it, uploads it and reads the result back. Records that nobody uses any more
 * stay counted until ReleasePending is called.
 */
#include <Arbor/RurMatrixPool.h>
#include <Kiln/vRenderMatrix.h>

#include "DirectFixture.h"
#include "scene/vDirectWorldRecord.h"

namespace {

// Nodes without a host: their matrix ids are set by the tests.
class vDirectNodeTransform : public testing::Test {
protected:
    // Elements 12 to 14 hold the translation. A new matrix is the identity, so only what differs
    // from it has to be set.
    static uint32_t AddMatrix(double x, double scale = 1) {
        ONK::vTMatrix44<double> matrix;
        matrix[0] = matrix[5] = matrix[10] = scale;
        matrix[12] = x;
        return RurMatrixPool::GetInstance().Add(Kel4x4Matrix(matrix.Data()));
    }
    // Where the node draws the point (1, 0, 0).
    double Place(vDirectNode& node) {
        // The flag is set here, so a test only changes ids and calls Place again. Each refresh
        // gets a new stamp.
        node.SetFlag(vDirectNode::eTransformPending, true);
        node.RefreshTransform(RurMatrixPool::GetInstance(), m_Records, m_Appearance, ++m_Stamp);
        node.UploadWorldMatrix();
        const double* const matrix = vRenderMatrix::Get(node.m_WorldMatrix);
        // The x of the moved point: a scale of 3 and a shift of 100 give 3 + 100 = 103.
        return matrix[0] + matrix[12];
    }
    // Gives up the node's share in its record and clears the pointer, so that the node no longer
    // refers to a record that may go away.
    void Release(vDirectNode& node) {
        m_Records.Release(node.m_WorldKey);
        node.m_WorldRecord = nullptr;
    }

    vNEAppearance m_Appearance;
    vDirectWorldRecords m_Records;
    uint16_t m_Stamp = 0;
};

TEST_F(vDirectNodeTransform, CombinesWorldScaleLinkAndInstance) {
    const uint32_t ten = AddMatrix(10);
    const uint32_t triple = AddMatrix(100, 3);
    ONK::vTMatrix44<double> instance;
    instance[12] = 1000;
    const struct {
        vDirectMatrixIds m_Ids;
        bool m_IsPair, m_IsInstance;
        // The instance applies before the node's matrix, and the world scale last: 3 x (1 + 1000)
        // + 100 = 3103, doubled 6206. For a pair only the position from the first id is scaled, so
        // {ten, triple} gives 2 x 10 + 100 + 3 = 123.
        double m_Unscaled, m_Doubled;
    } cases[] = {
        {{0, 0}, false, false, 1, 2},
        {{ten, 0}, false, false, 11, 22},
        {{0, 0}, false, true, 1001, 2002},
        {{triple, 0}, false, true, 3103, 6206},
        // Linked occurrences keep their size: 2 x 10 + 1.
        {{ten, 0}, true, false, 11, 21},
        {{0, triple}, true, false, 103, 103},
        {{ten, triple}, true, false, 113, 123},
    };
    // A deque does not move its nodes when it grows, so references to them stay valid.
    std::deque<vDirectNode> nodes;
    // A scale of 0 stands for none and must give the same places as 1.
    for (const double scale : {0., 1., 2.}) {
        m_Appearance.m_WorldScale = {scale, scale, scale};
        m_Appearance.UpdateRenderMatrix();
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << "case " << &c - cases << " scale " << scale);
            vDirectNode& node = nodes.emplace_back(nullptr, c.m_IsInstance ? 0 : -1);
            if (c.m_IsInstance) {
                node.SetInstanceMatrix(instance.Data());
            }
            if (c.m_IsPair) {
                node.m_Properties.SetMatrixIdPair(c.m_Ids);
            } else {
                node.m_Properties.SetMatrixId(c.m_Ids.m_First);
            }
            EXPECT_DOUBLE_EQ(Place(node), scale == 2 ? c.m_Doubled : c.m_Unscaled);
        }
    }
}

// Two nodes with the same id share a record, and a pair of ids has one of its own. A node without
// a matrix needs no record.
TEST_F(vDirectNodeTransform, SharesOneRecordPerPlace) {
    const uint32_t ten = AddMatrix(10);
    const uint32_t twenty = AddMatrix(20);
    vDirectNode first;
    vDirectNode second;
    vDirectNode linked;
    first.m_Properties.SetMatrixId(ten);
    second.m_Properties.SetMatrixId(ten);
    linked.m_Properties.SetMatrixIdPair({ten, twenty});
    Place(first);
    Place(second);
    EXPECT_EQ(Place(linked), 31);
    EXPECT_EQ(first.m_WorldRecord, second.m_WorldRecord);
    EXPECT_EQ(m_Records.GetCount(), 2u);

    // The old record lives until the draws have left it.
    first.m_Properties.SetMatrixId(twenty);
    EXPECT_EQ(Place(first), 21);
    Release(second);
    // The three are the pair, the new place of the first node and the old place, which has no user
    // left but is still waiting for ReleasePending.
    EXPECT_EQ(m_Records.GetCount(), 3u);
    m_Records.ReleasePending();
    EXPECT_EQ(m_Records.GetCount(), 2u);

    // Back to no matrix at all.
    first.m_Properties.SetMatrixId(0);
    EXPECT_EQ(Place(first), 1);
    m_Records.ReleasePending();
    // What remains is the record of the linked node.
    EXPECT_EQ(m_Records.GetCount(), 1u);
}

// A mirroring matrix turns the winding of the triangles around. The node therefore has to flag it,
// and its draws have to be made again whenever that changes.
TEST_F(vDirectNodeTransform, KnowsMirroredPlaces) {
    const ONK::vSmartPtr<vDirectCS> system = new vDirectCS;
    ONK::vTMatrix44<double> mirror;
    mirror[0] = -1;
    vDirectNode node;
    node.AddToCullingSystem(*system, 0, nullptr, Kel3DBoundingSphere({}, 1), true);
    node.m_Properties.SetMatrixId(RurMatrixPool::GetInstance().Add(Kel4x4Matrix(mirror.Data())));
    Place(node);
    EXPECT_TRUE(node.HasFlag(vDirectNode::eMirrored));

    // Its draws know, too.
    const auto isDirtyAt = [&](uint32_t matrixId) {
        node.SetFlag(vDirectNode::eContentDirty, false);
        node.m_Properties.SetMatrixId(matrixId);
        Place(node);
        return node.HasFlag(vDirectNode::eContentDirty);
    };
    EXPECT_TRUE(isDirtyAt(0));
    EXPECT_FALSE(node.HasFlag(vDirectNode::eMirrored));
    // A new position or scale does not concern the draws as long as nothing depends on the scale.
    EXPECT_FALSE(isDirtyAt(AddMatrix(5, 2)));
    // With a detail scale the draws do depend on it: a move that keeps the scale at 2 leaves them
    // alone, and a change to 3 makes them dirty.
    node.m_Properties.GetOrCreate<vDirectDetailScale>().m_Scale = 2;
    EXPECT_FALSE(isDirtyAt(AddMatrix(6, 2)));
    EXPECT_TRUE(isDirtyAt(AddMatrix(6, 3)));
}

}  // namespace
