/*
 * Builds small trees of reps and checks the sphere that encloses each tree, the order of the
 * children and the refusal of cycles. Placements go in through the occurrence hook, and the result
 * is read back at the parent with GetPlacedBoundingSphere, mostly as a range along x. Because
 * trees are changed after a first reading, bounds that were kept from before would show up as
 * wrong numbers. The last test covers the matrix pool, a single instance that hands out entries by
 * number.
 */
#include <Arbor/KelReps.h>
#include <Arbor/RurMatrixPool.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <gtest/gtest.h>

namespace {

Kel4x4Matrix At(double x) {
    // The shift sits in elements 12 to 14, so x moves points along the first axis and nothing
    // else.
    const double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, 0, 0, 1};
    return Kel4x4Matrix(matrix);
}

void Place(KelRep& rep, double x) {
    RurSGOccurrenceHook::Of(rep).SetMatrix(At(x));
}

KelReference<Kel3DBagRep> MakeBag(KelRep* parent = nullptr) {
    // Adopt takes over the reference that new brings, so the bag lives as long as its holders do.
    auto bag = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    if (parent != nullptr) {
        parent->AddChild(bag.Get());
    }
    return bag;
}

// From the first to the last x.
std::pair<double, double> GetRoom(const KelRep& rep) {
    const Kel3DBoundingSphere sphere = rep.GetPlacedBoundingSphere();
    return {sphere.GetCenter().x - sphere.GetRadius(), sphere.GetCenter().x + sphere.GetRadius()};
}

TEST(KelRep, HoldsItsChildrenWhereTheyArePut) {
    const auto root = MakeBag();
    const auto outer = MakeBag(root.Get());
    const auto inner = MakeBag(outer.Get());
    const auto mesh = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    mesh->m_Vertices.Set(KelVizVertexBuffer::ePositions, {-1, 0, 0, 1, 0, 0});
    mesh->SetInstances({{At(0), At(4)}, {}});
    inner->AddChild(mesh.Get());
    Place(*outer, 100);
    Place(*inner, 10);
    // The vertices span -1 to 1 and the instances at 0 and 4 stretch that to -1 to 5. Adding the
    // placements 1 + 10 + 100 gives 110 to 116, with the centre at 113.
    Place(*mesh, 1);
    EXPECT_NEAR(GetRoom(*root).first, 110, 1e-4);
    EXPECT_NEAR(GetRoom(*root).second, 116, 1e-4);
    EXPECT_NEAR(mesh->GetSceneBoundingSphere().GetCenter().x, 113, 1e-4);
    // What is known of a bag follows changes at any depth.
    Place(*inner, 20);
    EXPECT_NEAR(GetRoom(*root).first, 120, 1e-4);
    mesh->m_Vertices.Set(KelVizVertexBuffer::ePositions, {-2, 0, 0, 1, 0, 0});
    // The vertex buffer was written directly, so the change is reported by hand before the bounds
    // are read. The new start is -2 + 1 + 20 + 100 = 119.
    RurSGOccurrenceHook::Of(*mesh).ReportGeometry();
    EXPECT_NEAR(GetRoom(*root).first, 119, 1e-4);
    inner->RemoveChild(mesh.Get());
    EXPECT_TRUE(root->GetPlacedBoundingSphere().IsEmpty());
}

// A rod from -1 to 1, turned by 45 degrees and then pulled to ten times its length.
TEST(KelRep, GrowsWithEveryStretch) {
    const auto bag = MakeBag();
    const auto rod = MakeBag(bag.Get());
    rod->SetBoundingSphere({{0, 0, 0}, 1});
    const double c = std::sqrt(0.5);
    RurSGOccurrenceHook::Of(*rod).SetMatrix({{c, c, 0}, {-c, c, 0}, {0, 0, 1}, {}});
    // Multiplied together, the two matrices turn the x and y axes into vectors only about 7.1
    // long, while the rod itself ends at 10. A radius scaled by the longest axis would therefore
    // be too small.
    RurSGOccurrenceHook::Of(*bag).SetMatrix({{10, 0, 0}, {0, 1, 0}, {0, 0, 1}, {}});
    EXPECT_NEAR(GetRoom(*bag).second, 10, 1e-4);
}

TEST(KelRep, TakesTheRoomOfItsPartsInAnyOrder) {
    // A block of 8 x 8 x 8 balls
    std::vector<KelReference<Kel3DBagRep>> balls;
    const auto bag = MakeBag();
    for (int i = 0; i < 512; ++i) {
        // 77 is odd and so shares no factor with 512, which makes this visit each place of the
        // block once, in scattered order.
        const int place = i * 77 % 512;
        balls.push_back(MakeBag(bag.Get()));
        balls[i]->SetBoundingSphere({{place % 8 - 3.5, place / 8 % 8 - 3.5, place / 64 - 3.5}, 0.5f});
    }
    const Kel3DBoundingSphere first = bag->GetPlacedBoundingSphere();
    EXPECT_EQ(first.GetCenter(), KelMathPoint());
    EXPECT_NEAR(first.GetRadius(), std::sqrt(3 * 3.5 * 3.5) + 0.5, 1e-5);
    for (int i = 0; i < 400; ++i) {
        bag->RemoveChild(balls[i].Get());
        // The result isn't needed. Asking here makes the bag work out its bounds without the ball,
        // before the ball returns as the last child.
        bag->GetPlacedBoundingSphere();
        bag->AddChild(balls[i].Get());
    }
    // Compared exactly, without a tolerance: the order of the children must not even change the
    // rounding.
    EXPECT_EQ(bag->GetPlacedBoundingSphere().GetCenter(), first.GetCenter());
    EXPECT_EQ(bag->GetPlacedBoundingSphere().GetRadius(), first.GetRadius());
}

TEST(KelRep, KeepsTheOrderOfManyChildrenThatComeAndGo) {
    const auto root = MakeBag();
    std::vector<KelReference<Kel3DBagRep>> bags;
    for (int i = 0; i < 1000; ++i) {
        bags.push_back(MakeBag(root.Get()));
        bags.back()->SetBoundingSphere(Kel3DBoundingSphere({i + 0.5, 0, 0}, 0.5f));
    }
    EXPECT_NEAR(GetRoom(*root).second, 1000, 1e-3);
    root->AddChild(bags[0].Get());  // a second time
    for (int i = 0; i < 1000; ++i) {
        if (i % 10 != 5) {
            root->RemoveChild(bags[i].Get());
        }
    }
    // Bag 995 reaches to 996, and the second entry of bag 0 still holds the start at 0.
    EXPECT_EQ(GetRoom(*root), (std::pair<double, double>(0, 996)));
    const list<KelRep>& children = root->GetChildren();
    ASSERT_EQ(children.GetCount(), 101u);
    for (uint32_t i = 0; i < 100; ++i) {
        EXPECT_EQ(children[i], bags[i * 10 + 5].Get());
    }
    // One RemoveChild takes out one entry, the earlier one, so the later entry of bag 0 stays
    // behind the 100 others.
    EXPECT_EQ(children[100], bags[0].Get());
}

TEST(KelRep, IsNeverAddedBelowItself) {
    const auto root = MakeBag();
    const auto bag = MakeBag(root.Get());
    const auto leaf = MakeBag(bag.Get());
    EXPECT_FALSE(leaf->AddChild(leaf.Get()));
    EXPECT_FALSE(leaf->AddChild(root.Get()));
    // A second way down to the same leaf is allowed, since it closes no circle.
    EXPECT_TRUE(root->AddChild(leaf.Get()));
    EXPECT_TRUE(leaf->GetChildren().IsEmpty());
}

TEST(RurMatrixPool, GivesFreedEntriesOutAgain) {
    RurMatrixPool& pool = RurMatrixPool::GetInstance();
    const uint32_t first = pool.Add(At(1));
    const uint32_t second = pool.Add(At(2));
    const Kel4x4Matrix& held = pool.GetMatrix(second);
    pool.Remove(first);
    // Removing twice must free the entry once. Otherwise both of the next two calls of Add could
    // return the same number.
    pool.Remove(first);
    EXPECT_TRUE(pool.GetMatrix(first).IsIdentity());
    EXPECT_EQ(pool.Add(At(3)), first);
    EXPECT_NE(pool.Add(At(4)), first);
    EXPECT_TRUE(pool.GetMatrix(0).IsIdentity());
    EXPECT_TRUE(pool.GetMatrix(UINT32_MAX).IsIdentity());
    for (int i = 0; i < 1000; ++i) {
        // The argument refers into the pool itself, so Add has to cope with growing while it reads
        // it, and the address of a held matrix must not change.
        pool.Add(held);
    }
    EXPECT_EQ(&pool.GetMatrix(second), &held);
    EXPECT_EQ(held, At(2));
}

}  // namespace
