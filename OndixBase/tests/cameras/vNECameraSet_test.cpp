/*
 * Checks how a set of cameras turns a JSON list, a viewpoint, the support's settings and the
 * render data into view and projection matrices. Each fixture test loads a list with ReadCameras,
 * has it computed by Update and reads the cameras by their position in the list. Derived cameras
 * build on a father that stands earlier in that list, so the order of the entries matters. Shadow
 * cameras need a second step, UpdateShadowCameras, after the viewpoint has been computed. The
 * expected matrices are worked out by hand from one small scene, so a change to the fixture's eye,
 * sphere or rectangles changes nearly all numbers below.
 */
#include "cameras/vNECameraSet.h"

#include <Arbor/CustomPassManager.h>
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewpointFactory.h>
#include <Arbor/l_KelSupport.h>
#include <gtest/gtest.h>

#include "viewdata/vNEShadows.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using vMatrix = vNECameraSet::vMatrix;

// Compares with a tolerance, since the expected values are rounded decimals. An expected {} stands
// for a default-constructed matrix.
void ExpectNear(const vMatrix& matrix, const vMatrix& expected) {
    for (int i = 0; i < 16; ++i) {
        EXPECT_NEAR(matrix[i], expected[i], 1e-5) << "element " << i;
    }
}

// Matrices multiply row vectors, so the translation stands in elements 12 to 14. A view matrix
// holds the negated eye position: an eye at z = 10 gives -10.
vMatrix Translation(double x, double y, double z) {
    return {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1};
}

// A perspective view from (0, 0, 10) along -z, a right angle wide, on a support of 200 x 100 pixels. The
// scene is a sphere of radius 2 around the origin.
class vNECameraSetTest : public testing::Test {
protected:
    // The field angle of 45 degrees is half of the right angle and counts across the width. At
    // distance 1 the picture is thus 1 unit to each side and 0.5 up and down, which gives the
    // scales 1 and 2 in m_Projection. All three rectangles agree, so nothing is cropped until a
    // test changes one.
    vNECameraSetTest() {
        m_Viewpoint->SetOrigin({0, 0, 10});
        m_Viewpoint->SetTarget({0, 0, 0});
        m_Viewpoint->SetProjectionType(1);
        m_Viewpoint->SetFieldAngle(45);
        m_Viewpoint->AddRep(m_Rep.Get());
        m_Rep->SetBoundingSphere({{0, 0, 0}, 2});
        m_Support.m_Settings.m_SagPrecision = 0.5f;
        m_Cameras.SetSupportSize(200, 100);
        m_Cameras.SetViewportRect(0, 0, 200, 100);
        m_Cameras.SetSubViewportRect(0, 0, 200, 100);
    }

    // Returns whether the set computed its cameras anew, which ComputesAnewOnlyAfterAChange relies
    // on.
    bool Update() { return m_Cameras.Update(m_Support, m_Data, m_Viewpoint.Get()); }
    // Takes the bare, comma-separated entries and adds the enclosing object. The result of Update
    // is dropped, so a test that cares about it must call Update itself.
    void Compute(const char* cameras) {
        m_Cameras.ReadCameras(std::string(R"({"Cameras":[)") + cameras + "]}");
        Update();
    }
    const vCamera& Get(int32_t index) { return *m_Cameras.GetCamera(index); }

    // The view and the projection of the untouched fixture. The planes are the eye's distance 10
    // minus and plus the radius 2; from them come -(12 + 8) / 4 = -5 and -2 * 12 * 8 / 4 = -48.
    const vMatrix m_View = Translation(0, 0, -10);
    // Near 8, far 12
    const vMatrix m_Projection{1, 0, 0, 0, 0, 2, 0, 0, 0, 0, -5, -1, 0, 0, -48, 0};

    KelReference<KelRep> m_Rep = KelReference<KelRep>::Adopt(Kel3DFinalRep::CreateRep());
    KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    KelSupport m_Support{200, 100, nullptr};
    vNEViewpointRenderData m_Data;
    vNECameraSet m_Cameras;
};

constexpr char s_Viewpoint[] = R"({"Type":"Viewpoint","CullingIndex":3})";

}  // namespace

TEST_F(vNECameraSetTest, ShowsWhatTheViewpointSees) {
    Compute(s_Viewpoint);
    // The reference is read again after later updates, so an update has to refill the same camera
    // object and not put another one in its place.
    const vCamera& camera = Get(0);
    EXPECT_EQ(&camera, m_Cameras.GetMainCamera());
    EXPECT_EQ(camera.m_CullingIndex, 3);
    EXPECT_EQ(camera.m_BuildData->m_Entry, &m_Cameras.GetEntries()[0]);
    ExpectNear(camera.m_View, m_View);
    ExpectNear(camera.m_Projection, m_Projection);
    // The first culling plane is the near plane in world space: -z + 2 = 0 lies at z = 2, which is
    // 8 in front of the eye at z = 10. The scene is on its positive side.
    EXPECT_EQ(camera.GetFrustumForCulling()[0].z, -1);
    EXPECT_NEAR(camera.GetFrustumForCulling()[0].w, 2, 1e-5);
    EXPECT_EQ(camera.m_SagPrecision, 0.5f);
    EXPECT_NEAR(camera.m_ScaledSagPrecision, 0.005, 1e-6);  // 200 pixels for two units at distance 1

    // The upper left quarter of the picture
    m_Cameras.SetSubViewportRect(-100, 50, 200, 300);
    m_Cameras.Invalidate();
    Update();
    // Half the width and half the height double the scales to 2 and 4. Elements 8 and 9 are
    // multiplied by z and then divided by -z, so -1 moves the picture right by 1: the old centre
    // lands on the right edge and the old left edge stays at -1. In the same way 1 moves it down.
    ExpectNear(camera.m_Projection, {2, 0, 0, 0, 0, 4, 0, 0, -1, 1, -5, -1, 0, 0, -48, 0});
    m_Cameras.SetViewportRect(0, 0, 0, 0);
    m_Cameras.Invalidate();
    Update();
    // An empty viewport must not put a division by zero into the matrix.
    EXPECT_TRUE(std::isfinite(camera.m_Projection[0]));
}

TEST_F(vNECameraSetTest, ShowsTheGroundAtTheLowerEdgeOfAHighPicture) {
    // The edge sees it three units below the eye, one unit deep.
    m_Data.m_GroundBounds = {{{{0, -3, 10}, 100}, {0, 1, 0}}};
    // A picture 30 wide and 90 high keeps the right angle across its width, so at distance 1 its
    // lower edge is 3 units below the axis. That is where it meets the ground, closer than the
    // sphere at 8, and the near plane has to come forward.
    m_Cameras.SetViewportRect(50, 0, 30, 90);
    Compute(s_Viewpoint);
    const vMatrix& projection = Get(0).m_Projection;
    // Recovers the near plane from the matrix: element 14 over element 10 minus 1. For the
    // fixture's projection this is -48 / -6 = 8.
    EXPECT_NEAR(projection[14] / (projection[10] - 1), 1, 1e-5);
}

// Two viewpoints on one support must get a common depth range, or the depths of what they draw
// could not be compared.
TEST_F(vNECameraSetTest, ViewsThatShareACameraHaveTheSamePlanes) {
    const auto later = KelReference<KelViewpoint>::Adopt(m_Viewpoint->Clone());
    const auto rep = KelReference<KelRep>::Adopt(Kel3DFinalRep::CreateRep());
    rep->SetBoundingSphere({{0, 0, 4}, 1});
    later->AddRep(rep.Get());
    m_Support.AddViewpoint(m_Viewpoint.Get());
    m_Support.AddViewpoint(later.Get());
    m_Data.m_GroundBounds = {{{{0, -10, 0}, 20}, {0, 1, 0}}};
    Compute(s_Viewpoint);
    const vMatrix projection = Get(0).m_Projection;
    // The nearest point belongs to the second viewpoint's sphere, whose front at z = 5 is 5 from
    // the eye. The farthest comes from the ground's sphere, 10 + 20 = 30. Adding 1 to element 10
    // instead of subtracting it gives the far plane.
    EXPECT_NEAR(projection[14] / (projection[10] - 1), 5, 1e-5);
    EXPECT_NEAR(projection[14] / (projection[10] + 1), 30, 1e-4);

    vNEViewpointRenderData data;
    m_Cameras.Invalidate();
    // This render data has no ground bounds, yet the far plane must stay at 30: the later
    // viewpoint keeps the planes found for the first one.
    m_Cameras.Update(m_Support, data, later.Get());
    ExpectNear(Get(0).m_Projection, projection);
}

// One entry of each derived kind. FatherIndex is a position in this list, and the modificator
// hangs on the left eye to show that a chain of fathers works too.
TEST_F(vNECameraSetTest, DerivesCamerasFromTheirFathers) {
    m_Data.m_GroundWorldMatrix = Translation(0, 0, 3);
    m_Support.m_Settings.m_StereoValue = 2;
    KelViewportServices::SetWidenRate(0.5f);
    Compute(R"({"Type":"Viewpoint"},
        {"Type":"GroundMirror","FatherIndex":0},
        {"Type":"StereoLeft","FatherIndex":0},
        {"Type":"StereoInnerRight","FatherIndex":0},
        {"Type":"WidenCulling","FatherIndex":0},
        {"Type":"MatrixModificator","FatherIndex":2,"Matrix":[1,0,0,0,0,1,0,0,0,0,1,0,1,2,3,1]},
        {"Type":"Background","FatherIndex":0})");

    // The eye stands at z = -4 in the mirror, so the scene lies between 2 and 6.
    const vMatrix mirror(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, 0, 0, 6, 1);
    // The ground lies at z = 3, so mirroring maps z to 6 - z. The father's view then subtracts 10,
    // which leaves -4 - z for the mirror's view.
    ExpectNear(Get(1).m_ReferenceMatrix, mirror);
    ExpectNear(Get(1).m_View, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, 0, 0, -4, 1});
    ExpectNear(Get(1).m_Projection, {1, 0, 0, 0, 0, 2, 0, 0, 0, 0, -2, -1, 0, 0, -6, 0});
    EXPECT_EQ(Get(1).GetScreenSpaceFather(), &Get(0));

    // The stereo value 2 is the distance between the eyes, so each moves by 1. The left eye stands
    // at x = -1, hence +1 in its view.
    ExpectNear(Get(2).m_View, Translation(1, 0, -10));
    EXPECT_EQ(Get(2).m_Eye, 1);
    // There is no headset, so the inner eye sees a picture of the support's size.
    ExpectNear(Get(3).m_View, Translation(-1, 0, -10));
    ExpectNear(Get(3).m_Projection, m_Projection);
    EXPECT_EQ(Get(3).m_Eye, 4);

    // The rate of 0.5 doubles both scales. The planes stay those of the father.
    ExpectNear(Get(4).m_Projection, {2, 0, 0, 0, 0, 4, 0, 0, 0, 0, -5, -1, 0, 0, -48, 0});
    // The entry's matrix and the father's view add up: (1, 2, 3) and (1, 0, -10) make (2, 2, -7).
    // The eye number is passed down as well.
    ExpectNear(Get(5).m_View, Translation(2, 2, -7));
    EXPECT_EQ(Get(5).m_Eye, 1);
    ExpectNear(Get(6).m_Projection, m_Projection);
}

TEST_F(vNECameraSetTest, GivesAnOrthographicViewAPerspectiveBackground) {
    m_Viewpoint->SetProjectionType(0);
    m_Viewpoint->SetFocusDistance(4);
    m_Data.m_FocusDistance = 4;
    Compute(R"({"Type":"Viewpoint"},{"Type":"Background"})");
    // Without perspective the focus distance 4 is half the width, so the scales are 1 / 4 and 1 /
    // 2. The depth terms for 8 and 12 are -2 / 4 and -20 / 4.
    ExpectNear(Get(0).m_Projection, {0.25, 0, 0, 0, 0, 0.5, 0, 0, 0, 0, -0.5, 0, 0, 0, -5, 1});
    // The background gives no FatherIndex and still follows camera 0. Its scales are the father's
    // times the focus distance, 4 * 0.25 = 1 and 4 * 0.5 = 2. Its depth terms belong to a near
    // plane at 4, the focus distance, and a far plane at 9.
    ExpectNear(Get(1).m_Projection, {1, 0, 0, 0, 0, 2, 0, 0, 0, 0, -2.6, -1, 0, 0, -14.4, 0});

    m_Cameras.ApplyJitter(0.5, 0.25);
    // With w = 1 the jitter goes into the translation, with its own sign.
    ExpectNear(Get(0).m_Projection, {0.25, 0, 0, 0, 0, 0.5, 0, 0, 0, 0, -0.5, 0, 0.5, 0.25, -5, 1});
}

TEST_F(vNECameraSetTest, JittersWhatDescendsFromTheViewpoint) {
    m_Data.m_VoxelAOBox = {1, -2, -3, 1, 2, 3};
    Compute(R"({"Type":"Viewpoint"},
        {"Type":"Voxel","FatherIndex":0,"LeftReplaceIndex":7},
        {"Type":"Manual","ProjMatrix":[1,0,0,0,0,1,0,0,0,0,-3,-1,0,0,-4,0]},
        {"Type":"WidenCulling","FatherIndex":0},
        {"Type":"WidenCulling","FatherIndex":1})");
    m_Cameras.ApplyJitter(0.1, 0.1);
    // The second jitter replaces the first; were they added up, the offsets below would be 0.6 and
    // 0.35.
    m_Cameras.ApplyJitter(0.5, 0.25);
    // In perspective the jitter stands in the z row and is negated, because the division by -z
    // turns the sign round again.
    const vMatrix jittered(1, 0, 0, 0, 0, 2, 0, 0, -0.5, -0.25, -5, -1, 0, 0, -48, 0);
    ExpectNear(Get(0).m_Projection, jittered);
    ExpectNear(Get(2).m_Projection, {1, 0, 0, 0, 0, 1, 0, 0, -0.5, -0.25, -3, -1, 0, 0, -4, 0});
    ExpectNear(Get(3).m_Projection, jittered);

    // A flat box counts as one unit deep; it is seen along x with z up.
    const vMatrix voxels(0.5, 0, 0, 0, 0, 1.0 / 3, 0, 0, 0, 0, -2, 0, 0, 0, -3, 1);
    // The box runs from y = -2 to 2 and from z = -3 to 3, hence 1 / 2 and 1 / 3. Its depth from 1
    // to 2 gives -2 / 1 and -3 / 1. Neither this camera nor the one derived from it takes the
    // jitter.
    ExpectNear(Get(1).m_Projection, voxels);
    ExpectNear(Get(4).m_Projection, voxels);
    ExpectNear(Get(1).m_View, {0, 0, -1, 0, -1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1});
    // The voxel camera drops the father it was given. The replace index 7 points past the five
    // entries and ends as the camera's own index, as does the right one, which was not given.
    EXPECT_EQ(Get(1).m_FatherIndex, -1);
    EXPECT_EQ(Get(1).m_LeftReplaceIndex, 1);
    EXPECT_EQ(Get(1).m_RightReplaceIndex, 1);
}

TEST_F(vNECameraSetTest, ComputesAnewOnlyAfterAChange) {
    m_Cameras.ReadCameras(R"({"Cameras":[{"Type":"Viewpoint"}]})");
    // Without a viewpoint nothing is computed, and the call must not count as the first update:
    // the next one still returns true.
    EXPECT_FALSE(m_Cameras.Update(m_Support, m_Data, nullptr));
    EXPECT_TRUE(Update());
    EXPECT_FALSE(Update());

    // From here each step changes a single input and expects one new computation, so an input that
    // the comparison forgets shows up at its own line.
    m_Cameras.Invalidate();
    EXPECT_TRUE(Update());
    m_Rep->SetBoundingSphere({{0, 0, 0}, 3});
    EXPECT_TRUE(Update());
    m_Viewpoint->SetClipping(1, 0, 0);
    EXPECT_TRUE(Update());
    m_Data.m_GroundWorldMatrix = Translation(0, 0, 1);
    EXPECT_TRUE(Update());
    m_Data.m_GroundBounds = {{{{0, 0, 0}, 5}, {0, 0, 1}}};
    EXPECT_TRUE(Update());
    m_Support.m_Settings.m_MMInSupportUnit = 2;
    EXPECT_TRUE(Update());
    EXPECT_FALSE(Update());

    // A part comes closer to the eye inside the bounds of another one.
    const auto hall = KelReference<KelRep>::Adopt(Kel3DFinalRep::CreateRep());
    hall->SetBoundingSphere({{0, 0, 0}, 1e5});
    m_Viewpoint->AddRep(hall.Get());
    EXPECT_TRUE(Update());
    // The hall's sphere encloses the part before and after the move, so the bounds of the whole
    // stay the same. The nearest point still comes from 7 to 2 in front of the eye, so the parts
    // have to be compared one by one.
    m_Rep->SetBoundingSphere({{0, 0, 5}, 3});
    EXPECT_TRUE(Update());
    EXPECT_FALSE(Update());

    m_Viewpoint->SetOrigin({0, 0, 20});
    m_Cameras.Invalidate();
    Update();
    // The previous view is the one from before the move, with the eye still at z = 10.
    ExpectNear(Get(0).m_PreviousView, m_View);
}

TEST_F(vNECameraSetTest, ShowsPlanes) {
    const auto flat = KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint);
    m_Cameras.ReadCameras(R"({"Cameras":[{"Type":"Viewpoint"}]})");
    m_Cameras.Update(m_Support, m_Data, flat.Get());
    ExpectNear(Get(0).m_View, {});
    // One unit covers one pixel, so the scales are 2 / 200 and 2 / 100.
    ExpectNear(Get(0).m_Projection, {0.01, 0, 0, 0, 0, 0.02, 0, 0, 0, 0, -0.05, 0, 0, 0, 0, 1});

    // A plan in national coordinates
    flat->SetOrigin({4.5e8 + 1, 0});
    m_Cameras.Invalidate();
    m_Cameras.Update(m_Support, m_Data, flat.Get());
    // The offset is -(4.5e8 + 1) * 0.01. At this size neighbouring float values are 0.5 apart and
    // would swallow the 0.01, so the computation has to stay in double.
    EXPECT_NEAR(Get(0).m_Projection[12], -4.5e6 - 0.01, 1e-6);

    // Beside the support
    m_Cameras.SetViewportRect(200, 0, 200, 100);
    m_Cameras.Invalidate();
    m_Cameras.Update(m_Support, m_Data, flat.Get());
    // The viewport begins where the support of 200 pixels ends. They share no pixel, and the scale
    // becomes 0.
    EXPECT_EQ(Get(0).m_Projection[0], 0);
}

TEST_F(vNECameraSetTest, AsksTheHostForItsOwnCameras) {
    Kel3DViewpoint own;
    own.SetOrigin({0, 0, 5});
    own.SetTarget({0, 0, 0});
    const auto manager = std::make_shared<CustomPassManager>();
    manager->m_Cameras[7].m_Viewpoint = &own;
    std::vector<uint32_t> reasons;
    bool isPlaced = false;
    // The callback is asked twice for camera 7: first when the host's viewpoint at z = 5 takes the
    // place of the one at 10, then when the mirror at z = 0 takes it from 5 to -5. Its result says
    // whether the mirrored position is accepted.
    manager->m_OnCamera = [&](uint32_t id, Kel3DViewpoint* previous, Kel3DViewpoint* current,
                              uint32_t reason) {
        EXPECT_EQ(id, 7u);
        EXPECT_EQ(previous->GetOrigin().z, reason == CustomPassManager::eViewpoint ? 10 : 5);
        EXPECT_EQ(current->GetOrigin().z, reason == CustomPassManager::eViewpoint ? 5 : -5);
        reasons.push_back(reason);
        return isPlaced;
    };
    m_Support.GetLetter()->m_Settings.m_CustomPassManager = manager;
    const char* const cameras = R"({"Type":"Viewpoint"},{"Type":"GroundMirror"},
        {"Type":"CustomPassCamera","CustomCameraID":7,"FatherIndex":1},
        {"Type":"CustomPassCamera","CustomCameraID":8,"FatherIndex":1})";
    Compute(cameras);
    EXPECT_EQ(reasons, (std::vector<uint32_t>{CustomPassManager::eViewpoint, CustomPassManager::eMirror}));
    ExpectNear(Get(2).m_View, Translation(0, 0, -5));
    // The manager has no camera 8, so the host isn't asked and the matrix stays at its default.
    ExpectNear(Get(3).m_View, {});

    isPlaced = true;
    Compute(cameras);
    // Once the callback agrees, the camera looks from the mirrored place z = -5. The host's own
    // viewpoint must still come out of this unmoved.
    ExpectNear(Get(2).m_View, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, 0, 0, -5, 1});
    EXPECT_EQ(own.GetOrigin().z, 5);
}

TEST_F(vNECameraSetTest, LetsGoOfItsRecords) {
    Compute(R"({"Type":"Viewpoint"},{"Type":"WidenCulling"})");
    // Held beyond Reset on purpose: a camera can outlive the set's records, so its link to them
    // must be cleared.
    const ONK::vRefPtr<vCamera> camera = m_Cameras.GetCamera(1);
    ASSERT_NE(camera->m_BuildData, nullptr);
    // Only the test and the viewpoint hold the scene.
    EXPECT_EQ(m_Rep->AddRef(), 3);
    m_Rep->Release();
    m_Cameras.Reset();
    EXPECT_EQ(camera->m_BuildData, nullptr);
    EXPECT_EQ(m_Cameras.GetMainCamera()->m_BuildData, nullptr);
    EXPECT_EQ(m_Cameras.GetCamera(0), nullptr);
}

TEST_F(vNECameraSetTest, RefusesWhatIsNoListOfCameras) {
    for (const char* const text :
         {"", "{", "[]", "{}", R"({"Cameras":{}})", R"({"Passes":[],"Cameras":[{}]})", R"({"Cameras":[{})",
          R"([[{"Type":"Viewpoint"}]])"}) {
        // A valid list goes in first, so an empty result proves that a refused text clears the old
        // entries and doesn't just leave them.
        m_Cameras.ReadCameras(R"({"Cameras":[{}]})");
        m_Cameras.ReadCameras(text);
        EXPECT_TRUE(m_Cameras.GetEntries().empty()) << text;
    }
}

// Fathers that come later, are the camera itself, are negative or lie past the end must neither be
// followed nor crash. Matrices that are too short or no array are ignored.
TEST_F(vNECameraSetTest, TreatsCamerasWithoutAnEarlierFatherAsRoots) {
    Compute(R"({"Type":"GroundMirror","FatherIndex":1},
        {"Type":"MatrixModificator","FatherIndex":0,"Matrix":[1,2,3]},
        {"Type":"StereoLeft","FatherIndex":-2},
        {"Type":"WidenCulling","FatherIndex":2147483647},
        {"Type":"Background","FatherIndex":4},
        {"Type":"CustomPassCamera","FatherIndex":6},
        {"Type":"CustomPassCamera","FatherIndex":5},
        {"Type":"Manual","ViewMatrix":[1,2,3],"ProjMatrix":"no","FatherIndex":0.5},
        {"Type":"viewpoint","CullingIndex":4,"SwapchainID":2},
        7)");
    m_Cameras.ApplyJitter(0.5, 0.5);
    for (int32_t i = 0; i < 8; ++i) {
        // The jitter doesn't reach these cameras either; they keep their default matrices.
        ExpectNear(Get(i).m_View, {});
        ExpectNear(Get(i).m_Projection, {});
    }
    // An unknown type stands for a viewpoint, and its father is the mirror.
    EXPECT_EQ(m_Cameras.GetEntries()[8].m_Type, vNECameraEntry::EType::Viewpoint);
    // Even an element that is no object takes a place in the list, with default values, so the
    // indices of the others still fit.
    EXPECT_EQ(Get(9).m_CullingIndex, -1);
    EXPECT_EQ(Get(8).GetSwapchainId(), 0);  // the last viewpoint shares the main camera
    EXPECT_EQ(m_Cameras.GetCamera(-1), nullptr);
    EXPECT_EQ(m_Cameras.GetCamera(10), nullptr);
}

TEST(vNECameraSet, LooksWhereverThereIsADirection) {
    const vMatrix zero(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
    vMatrix view;
    // Looking along z with x up puts y to the right. The up vector has length 3 and must be
    // normalised. The last row is the eye measured along right, up and backwards, negated: -6, -5
    // and 7.
    vNECameraSet::ComputeLookAtMatrix(view, {5, 6, 7}, {5, 6, 9}, {3, 0, 0});
    ExpectNear(view, {0, 1, 0, 0, 1, 0, 0, 0, 0, 0, -1, 0, -6, -5, 7, 1});
    // An up vector of no length, or along the line of sight, defines no right side. The result is
    // the zero matrix, which replaces what the view held before.
    for (const auto& up : {vNECameraSet::vVector(0, 0, 0), vNECameraSet::vVector(0, 0, -1000)}) {
        vNECameraSet::ComputeLookAtMatrix(view, {5, 6, 7}, {5, 6, 9}, up);
        EXPECT_EQ(view, zero);
    }
    vNECameraSet::ComputeLookAtMatrix(view, {5, 6, 7}, {5, 6, 7}, {0, 0, 1});
    EXPECT_EQ(view, zero);
    // Equal bottom and top, like equal near and far below, would divide by zero; these too give
    // the zero matrix.
    vNECameraSet::ComputePerspectiveProjection(view, -1, 1, 2, 2, 1, 10);
    EXPECT_EQ(view, zero);
    vNECameraSet::ComputeOrthographicProjection(view, -1, 1, -1, 1, 3, 3);
    EXPECT_EQ(view, zero);
}

namespace {

class vNEShadowCamerasTest : public vNECameraSetTest {
protected:
    vNEShadowCamerasTest() {
        m_Data.m_SceneRadius = 2;
        m_Data.m_ExportShadowCameras = 1;
        m_Shadows.m_ShadowBufferName = "Shadows";
    }

    // Appends a light behind the layers of the earlier ones, so its first layer must be read
    // before the total grows. A point light counts as one light, the others count by their
    // cascades.
    void AddLight(uint32_t kind, uint32_t cascades) {
        vNEShadowLight& light = m_Shadows.m_Lights.emplace_back();
        light.m_Kind = kind;
        light.m_CascadeCount = cascades;
        light.m_FirstLayer = m_Shadows.m_TotalLayerCount;
        light.m_RenderLight = new vLight;
        light.m_RenderLight->m_Kind = kind == vNEShadowLight::eOmni ? vLight::ePoint : vLight::eDirectional;
        light.m_RenderLight->m_Direction[2] = 1;
        light.m_RenderLight->m_LightValue = 0.25f;
        m_Shadows.m_TotalLayerCount += light.GetLayerCount();
        (kind == vNEShadowLight::eOmni ? m_Shadows.m_PointLightCount : m_Shadows.m_NonPointLayerCount) +=
            kind == vNEShadowLight::eOmni ? 1 : cascades;
    }
    // The viewpoint takes index 0, so the shadow cameras start at 1. They are placed after Update,
    // from the state it leaves.
    void ComputeShadows(int records) {
        std::string cameras = R"({"Type":"Viewpoint"})";
        for (int i = 0; i < records; ++i) {
            cameras += R"(,{"Type":"Shadow"})";
        }
        Compute(cameras.c_str());
        m_Cameras.UpdateShadowCameras(m_Support, m_Data, m_Shadows);
    }

    vNEShadows m_Shadows;
};

}  // namespace

TEST_F(vNEShadowCamerasTest, PlaceOneCameraPerLayer) {
    AddLight(vNEShadowLight::eDirectional, 3);
    AddLight(vNEShadowLight::eOmni, 1);
    // Three cascades and six cube faces make nine layers. Cameras 1 to 3 are the cascades, 4 to 9
    // the faces.
    ComputeShadows(11);  // two more than there are layers
    EXPECT_TRUE(m_Cameras.HasShadowCameras());
    ASSERT_EQ(m_Data.m_ShadowCameraRecords.size(), 9u);
    for (uint32_t i = 0; i < 9; ++i) {
        EXPECT_EQ(m_Data.m_ShadowCameraRecords[i].m_CascadeIndex, i < 3 ? i : 0u);
    }
    // The cube's faces look along x, -x, y, -y, z, -z.
    EXPECT_NEAR(Get(4).GetDirection()[0], 1, 1e-6);
    EXPECT_NEAR(Get(9).GetDirection()[2], -1, 1e-6);
    // The buffer has 80 for each layer in use; the two spare cameras add nothing.
    EXPECT_EQ(m_Shadows.m_MatrixBufferSize, 9u * 80);
    EXPECT_EQ(m_Shadows.m_MatrixBufferName, "Shadows");
    const auto* const records =
        static_cast<const vNECameraSet::vShadowMatrixRecord*>(m_Shadows.m_MatrixBufferData);
    EXPECT_EQ(records[8].m_LightValue, 0.25f);
    EXPECT_GT(records[8].m_Range[1], records[8].m_Range[0]);
}

TEST_F(vNEShadowCamerasTest, KeepASingleLayerInTheRenderData) {
    AddLight(vNEShadowLight::eDirectional, 1);
    m_Shadows.m_Lights[0].m_RenderLight = nullptr;
    ComputeShadows(1);
    // A shadow light without its render light gives no shadow cameras.
    EXPECT_FALSE(m_Cameras.HasShadowCameras());

    m_Shadows.m_Lights[0].m_RenderLight = new vLight;
    m_Shadows.m_Lights[0].m_RenderLight->m_Kind = vLight::eDirectional;
    m_Shadows.m_Lights[0].m_RenderLight->m_Direction[2] = 1;
    ComputeShadows(1);
    EXPECT_TRUE(m_Cameras.HasShadowCameras());
    // One layer needs no matrix buffer; its range and view are kept in the render data instead.
    EXPECT_EQ(m_Shadows.m_MatrixBufferData, nullptr);
    // From z = 2 down to z = -2
    EXPECT_EQ(m_Data.m_Shadow.m_SingleShadowRange, (std::array<float, 2>{0, 4}));
    // The light's direction points towards the light, so depth grows as z falls: z = 2 maps to -1
    // and z = -2 to 1. The radius 2 gives the scale 0.5.
    ExpectNear(Get(1).m_ViewProjection, {0.5, 0, 0, 0, 0, 0.5, 0, 0, 0, 0, -0.5, 0, 0, 0, 0, 1});
    ExpectNear(m_Data.m_Shadow.m_ShadowReferenceView, m_View);
}
