/*
 * Follows clipping planes, spheres, curves and volumes from the scene's observer into the table in
 * the render data. A test changes the host side, refreshes and then reads the table by the id the
 * host gave. The table is brought up to date by the refresh, not by the change itself.
 */
#include "DirectFixture.h"

namespace {

class vDirectSceneClippingTest : public DirectFixture {
protected:
    vClipAndProbeData& GetTable() { return GetRenderData().m_ClipAndProbes; }
};

// It keeps its id, so that nothing else in the scene changes.
TEST_F(vDirectSceneClippingTest, AMovedPlaneCutsAtItsNewPlace) {
    const float normal[3] = {0, 0, 1};
    const float points[2][3] = {{0, 0, 5}, {0, 0, 7}};
    const std::vector<uint32_t>* const ids = GetScene().SetClippingPlanes(1, points[0], normal);
    ASSERT_TRUE(ids != nullptr && ids->size() == 1);
    const uint32_t id = ids->front();
    Refresh();
    // The fourth value is minus the dot product of normal and point: the plane through z = 5 with
    // normal (0, 0, 1) gives -5, and z = 7 gives -7.
    EXPECT_EQ(GetTable().GetPlane(id)[3], -5);

    EXPECT_EQ(GetScene().SetClippingPlanes(1, points[1], normal)->front(), id);
    EXPECT_FALSE(GetScene().IsDirty());
    Refresh();
    EXPECT_EQ(GetTable().GetPlane(id)[3], -7);

    EXPECT_TRUE(GetScene().SetClippingPlanes(0, nullptr, nullptr)->empty());
    Refresh();
    EXPECT_EQ(GetTable().GetPlane(id)[0], 1);  // as of an unknown plane
}

TEST_F(vDirectSceneClippingTest, CopiesSpheresCurvesAndVolumes) {
    RurSGOccurrenceObserver& observer = *GetScene().GetObserver();
    const uint32_t spheres = observer.GetClippingSpheres()->CreateCollection(this);
    observer.GetClippingSpheres()->AddClippingSphere(spheres, {{0.1, 2, 3}, 0.1});
    const uint32_t volume = observer.GetClippingVolumes()->Add({}, Kel4x4Matrix());
    Refresh();
    // The volatile path gives centres in single precision.
    const auto getSphere = [&] {
        return GetTable().GetSphere(
            observer.GetClippingSpheres()->GetCollectionIdentifiers(spheres)->front());
    };
    EXPECT_EQ(getSphere()[0], double{0.1f});
    EXPECT_EQ(getSphere()[3], 0.1);
    // They stand in the host's scene, what they cut in the scaled world.
    m_Appearance.m_WorldScale = {2, 2, 2};
    GetScene().DirtifyNodes(vDirectScene::eWorldScale);
    Refresh();
    // With a scale of 2 the y of the centre goes from 2 to 4 and the radius from 0.1 to 0.2.
    EXPECT_EQ(getSphere()[1], 4);
    EXPECT_EQ(getSphere()[3], 0.2);
    m_Appearance.m_WorldScale = {1, 1, 1};

    // A changed curve comes through although the scene is clean.
    RurSGClippingCurves& curves = *observer.GetClippingCurves();
    const uint32_t curve = curves.AddClippingCurve(curves.CreateCollection(this), {{{1, 2, 3, 4}}, {}});
    Refresh();
    // A second refresh must not add the same curve again.
    Refresh();
    EXPECT_EQ(GetTable().m_ClipCurves.size(), 1u);
    EXPECT_TRUE(GetTable().m_ClipCurveData.contains(curve));

    observer.GetClippingVolumes()->Remove(volume);
    Refresh();
    // The refresh has taken up the released id, so the host's list is empty again.
    EXPECT_TRUE(observer.GetClippingVolumes()->GetReleasedClipVolIDs().empty());
}

TEST_F(vDirectSceneClippingTest, AnObserverMayHaveNothingToClipWith) {
    RurSGOccurrenceObserver& observer = *GetScene().GetObserver();
    observer.m_ClippingPlanes.reset();
    observer.m_ClippingSpheres.reset();
    observer.m_ClippingVolumes.reset();
    observer.m_ClippingCurves.reset();
    Refresh();
    // Without a holder for planes the result is null, not the empty list that an observer with
    // planes gives for a count of zero.
    EXPECT_EQ(GetScene().SetClippingPlanes(0, nullptr, nullptr), nullptr);
}

}  // namespace
