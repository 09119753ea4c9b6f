/*
 * Checks viewpoints as a whole: what they report, which reps they keep alive, how they fit their
 * near and far planes and how they map points to pixels. Listeners and weak references make
 * notifications and lifetimes visible from outside. The spatial tests mostly follow one path,
 * which sets up the camera, adds reps, calls SetNearFar and then reads the planes or projects.
 * That order matters, because the planes are fitted to the reps present at the time of the call.
 * In the default camera the eye is at the origin and looks along -z, so a rep at z = -10 has depth
 * 10.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurAlternateRepManager.h>
#include <Arbor/KelViewpointFactory.h>
#include <Arbor/KelVizBasePathElementRep.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

// Left, bottom, width and height, which puts the middle at pixel (110, 70).
constexpr KelViewportRectangle kViewport = {10, 20, 200, 100};

struct Listener {
    void OnEvent(KelCallbackEvent event, void*, void*) { m_Events.emplace_back(event); }
    std::vector<std::string> m_Events;
};

KelReference<Kel3DFinalRep> MakeRep(const KelMathPoint& center, float radius) {
    auto rep = KelReference<Kel3DFinalRep>::Adopt(Kel3DFinalRep::CreateRep());
    rep->SetBoundingSphere({center, radius});
    return rep;
}

void ExpectNear(const KelMathPoint& a, const KelMathPoint& b) {
    EXPECT_LT((a - b).Length(), 1e-6) << a.x << " " << a.y << " " << a.z;
}

}  // namespace

TEST(KelViewpoint, TellsOfChangesOnceAndOfItsEnd) {
    // Declared outside the block, so that it is still there to hear of the viewpoint's end.
    Listener listener;
    {
        Kel3DViewpoint viewpoint;
        KelCallbackManager& events = viewpoint.GetCallbackManager();
        for (const KelCallbackEvent event :
             {KelViewpoint::VIEWPOINT_MODIFIED, KelViewpoint::VIEWPOINT_ALGO_MODIFIED,
              Kel3DViewpoint::VIEWPOINT3D_DESTROYED}) {
            events.AddCallback(event, &listener, &Listener::OnEvent);
        }
        // Must be ignored. If the count went below zero, the pairs that follow would no longer
        // balance.
        viewpoint.EndModification(1);  // one too many
        viewpoint.BeginModification();
        viewpoint.BeginModification();
        viewpoint.EndModification(1);
        // Only the end of the outermost pair reports, so the nested changes give a single event.
        viewpoint.EndModification(1);
        viewpoint.SetAlgo(KelViewpoint::eAlgoPass, "{}");
        const Kel3DViewpoint copy = viewpoint;  // tells nobody of its end
        viewpoint = Kel3DViewpoint();           // without those passes
    }
    EXPECT_EQ(listener.m_Events, (std::vector<std::string>{"VIEWPOINT_MODIFIED", "VIEWPOINT_ALGO_MODIFIED",
                                                           "VIEWPOINT_ALGO_MODIFIED", "VIEWPOINT_MODIFIED",
                                                           "VIEWPOINT3D_DESTROYED"}));
}

// Whoever hears of it sees the new camera already.
TEST(KelViewpoint, TellsOfAnAssignmentWhenAllIsThere) {
    const auto check = [](auto& viewpoint, const auto& change) {
        struct Reader {
            void OnEvent(KelCallbackEvent, void*, void*) {
                ++m_EventCount;
                m_Projection = m_Viewpoint.ComputeProjectionMatrix(100, 100, 1);
            }
            // Held as the base class, while the projection depends on the derived one. An event
            // sent before the derived part is assigned would still show the field angle 40 or the
            // zoom 3.
            const KelViewpoint& m_Viewpoint;
            int m_EventCount = 0;
            Kel4x4Matrix m_Projection = {};
        } reader{viewpoint};
        const auto saved = viewpoint;
        // Changed before the callback is added, so that the one event counted comes from the
        // assignment alone.
        change(viewpoint);
        viewpoint.GetCallbackManager().AddCallback(KelViewpoint::VIEWPOINT_MODIFIED, &reader,
                                                   &Reader::OnEvent);
        viewpoint = saved;
        EXPECT_EQ(reader.m_EventCount, 1);
        EXPECT_EQ(reader.m_Projection, saved.ComputeProjectionMatrix(100, 100, 1));
    };
    Kel3DViewpoint spatial;
    check(spatial, [](Kel3DViewpoint& viewpoint) { viewpoint.SetFieldAngle(40); });
    Kel2DViewpoint flat;
    check(flat, [](Kel2DViewpoint& viewpoint) { viewpoint.SetZoom(3); });
}

TEST(KelViewpoint, ClonesShareRepsThatOutliveTheOriginal) {
    auto rep = MakeRep({0, 0, -10}, 1);
    KelReference<KelRepWeakRef> weak = KelReference<KelRepWeakRef>::Adopt(rep->GetWeakRef());
    auto original = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    original->AddRep(rep.Get());
    original->GetHighlightRepList().Append(rep.Get());
    // Gives up the test's own reference, leaving the viewpoints as the only owners.
    rep = {};
    auto full = KelReference<KelViewpoint>::Adopt(original->FullClone());
    const auto empty = KelReference<KelViewpoint>::Adopt(original->Clone());
    EXPECT_TRUE(empty->GetRepList().IsEmpty());
    original = {};
    // GiveRep hands out a plain pointer. If it added a reference, the rep would outlive the full
    // clone and the last check would fail.
    EXPECT_EQ(full->GetHighlightRepList()[0], weak->GiveRep());
    EXPECT_NE(weak->GiveRep(), nullptr);
    full = {};
    EXPECT_EQ(weak->GiveRep(), nullptr);
}

TEST(KelViewpoint, LetsGoOfRemovedRepsButNotOfItsRoot) {
    Kel3DViewpoint viewpoint;
    for (const bool isRoot : {false, true}) {
        auto rep = MakeRep({}, 1);
        const auto weak = KelReference<KelRepWeakRef>::Adopt(rep->GetWeakRef());
        if (isRoot) {
            viewpoint.AddRootRep(rep.Get());
        }
        viewpoint.AddRep(rep.Get());
        // Takes the rep out of the list behind the viewpoint's back. RemoveRep must still release
        // the reference, and its second call must not release the one that the root holds.
        viewpoint.GetRepList().Remove(rep.Get());
        viewpoint.RemoveRep(rep.Get());
        viewpoint.RemoveRep(rep.Get());
        rep = {};
        EXPECT_EQ(weak->GiveRep() != nullptr, isRoot);
    }
}

TEST(Kel3DViewpoint, FitsNearAndFarToTheReps) {
    Kel3DViewpoint viewpoint;
    viewpoint.AddRep(MakeRep({0, 0, -10}, 2).Get());
    for (const uint32_t type : {0u, 1u}) {
        viewpoint.SetProjectionType(type);
        viewpoint.SetNearFar(100, 100, 1);
        // The sphere of radius 2 at depth 10 spans the depths 8 to 12, in the parallel view (0) as
        // in the perspective one (1).
        EXPECT_FLOAT_EQ(viewpoint.GetNearPlane(), 8);
        EXPECT_FLOAT_EQ(viewpoint.GetFarPlane(), 12);
    }
    // Around the eye and far away, others leave the near plane before the nearest one.
    viewpoint.AddRep(MakeRep({0, 0, 0}, 50).Get());
    viewpoint.AddRep(MakeRep({0, 0, -1e5}, 1e4f).Get());
    viewpoint.SetNearFar(100, 100, 1);
    EXPECT_GT(viewpoint.GetNearPlane(), 0);
    EXPECT_LT(viewpoint.GetNearPlane(), 8);
    // However small what is at the eye, the depths of all others stay apart.
    viewpoint.AddRep(MakeRep({0, 0, 0}, 1e-3f).Get());
    viewpoint.SetNearFar(100, 100, 1);
    // The far plane is at least 1e5 + 1e4 = 110000 away, so the near plane has to stay beyond
    // about 0.022 instead of following the tiny sphere to the eye.
    EXPECT_GT(viewpoint.GetNearPlane(), viewpoint.GetFarPlane() * 2e-7f);
}

TEST(Kel3DViewpoint, LeavesRoomForWhatHasItsSizeOnTheSupport) {
    Kel3DBoundingSphere manipulator({0, 0, -10}, 0);
    // The radius is given in millimetres on the support, so its size in the world depends on the
    // view.
    manipulator.SetRadiusMM(5);
    const auto rep = MakeRep({}, 0);
    rep->SetBoundingSphere(manipulator);
    for (const uint32_t type : {0u, 1u}) {
        Kel3DViewpoint viewpoint;
        viewpoint.SetProjectionType(type);
        viewpoint.SetFieldAngle(45);
        viewpoint.SetFocusDistance(10);  // the picture is 20 wide there
        viewpoint.AddRep(rep.Get());
        for (const float end : {10.5f, 11.0f}) {
            // At 1 mm a pixel the picture is 200 mm wide and shows 20 units, so 5 mm are 0.5 units
            // and the range is 9.5 to 10.5.
            viewpoint.SetNearFar(200, 100, 1);
            EXPECT_NEAR(viewpoint.GetNearPlane(), 9.5, 1e-5);
            EXPECT_GE(viewpoint.GetFarPlane(), end);
            // Spans the depths 10 to 11, which moves only the far plane in the second round.
            viewpoint.AddRep(MakeRep({0, 0, -10.5}, 0.5f).Get());
        }
    }
}

// The eye is 10 above a floor of 1000 x 1000, whose sphere reaches it.
TEST(Kel3DViewpoint, BeginsBeforeTheNearestPart) {
    const auto floor = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    const auto root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    root->AddChild(floor.Get());
    Kel3DViewpoint viewpoint;
    viewpoint.SetProjectionType(1);
    viewpoint.SetFieldAngle(45);
    viewpoint.AddRootRep(root.Get());
    const auto getNear = [&] {
        viewpoint.SetNearFar(100, 100, 1, {}, root->GetPlacedBoundingSphere());
        return viewpoint.GetNearPlane();
    };
    floor->m_Vertices.Set(KelVizVertexBuffer::ePositions, {-500, -10, -500, 500, -10, -500, 0, -10, 500});
    // The lower edge of the view falls at 45 degrees, so it meets the floor, 10 below, at depth
    // 10. The floor's sphere alone would bring the near plane up to the eye.
    EXPECT_LE(getNear(), 10);
    EXPECT_GT(getNear(), 5);
    // Maps y to -2x, so the floor at y = -10 becomes a wall at x = 20, which comes into view at
    // depth 20.
    RurSGOccurrenceHook::Of(*floor).SetMatrix({{0, 2, 0}, {-2, 0, 0}, {0, 0, 2}, {}});  // now a wall
    EXPECT_LE(getNear(), 20);
    EXPECT_GT(getNear(), 10);

    // The pointer over one place of a part changes nothing.
    const auto place = KelReference<KelVizBasePathElementRep>::Adopt(new KelVizBasePathElementRep);
    place->GetPath().m_Reps.Append(floor.Get());
    viewpoint.GetPrehighlightRepList().Append(place.Get());
    viewpoint.GetOnTopRepList().Append(place.Get());
    EXPECT_GT(getNear(), 10);

    // What is drawn without a sphere may be nearer.
    const auto drawing = KelReference<KelRep>::Adopt(new KelRep);
    root->AddChild(drawing.Get());
    // Without bounds nothing is known of its distance, so the near plane has to move close to the
    // eye.
    EXPECT_LE(getNear(), 0.3);
    drawing->SetBoundingSphere({{0, 0, -50}, 1});
    EXPECT_GT(getNear(), 10);
    // Also what holds others is drawn itself.
    drawing->AddChild(MakeRep({0, 0, -8}, 0.5f).Get());
    drawing->SetBoundingSphere({{0, 0, -7}, 2});
    // The rep's own sphere starts at 7 - 2 = 5, before its child at 7.5, and has to count as well.
    EXPECT_LE(getNear(), 5);
    EXPECT_GT(getNear(), 2);
    drawing->AddChild(MakeRep({0, 0, -2}, 0.5f).Get());  // outside that sphere
    // The new child starts at depth 1.5, but the near plane must come closer than that: a sphere
    // that fails to enclose its children isn't relied on.
    EXPECT_LE(getNear(), 0.3);
    root->RemoveChild(drawing.Get());
    EXPECT_GT(getNear(), 10);

    // An alternate may be larger, and the bounds of a rep that isn't valid say nothing.
    KelRurAlternateRepManager::SetAlternateRep(floor.Get(), drawing.Get());
    // The drawing is no longer in the tree and reaches the view only as the floor's alternate.
    EXPECT_LE(getNear(), 0.3);
    KelRurAlternateRepManager::SetAlternateRep(floor.Get(), nullptr);
    EXPECT_GT(getNear(), 10);
    drawing->m_Valid = false;
    viewpoint.AddRep(drawing.Get());
    EXPECT_LE(getNear(), 0.3);
}

TEST(Kel3DViewpoint, BringsTheNearPlaneOnlyAsCloseAsAGroundItself) {
    Kel3DViewpoint viewpoint;
    viewpoint.SetProjectionType(1);
    viewpoint.SetFieldAngle(45);
    viewpoint.AddRep(MakeRep({0, 0, -10}, 2).Get());
    // Seen from the depth on that equals the height of the eye above it.
    for (const auto& [height, nearPlane] : {std::pair{9.0, 8.0f}, {3.0, 3.0f}}) {
        // A sphere with the normal of the flat thing in it. From height 9 the ground comes into
        // view at depth 9, behind the rep's start at 8. From height 3 it does so at 3, which then
        // decides.
        const KelFlatBounds ground = {{{0, -height, 0}, 1000}, {0, 1, 0}};
        viewpoint.SetNearFar(100, 100, 1, {&ground, 1});
        EXPECT_FLOAT_EQ(viewpoint.GetNearPlane(), nearPlane) << height;
        EXPECT_FLOAT_EQ(viewpoint.GetFarPlane(), 1000) << height;
    }
}

TEST(Kel3DViewpoint, ProjectsToPixelsAndBack) {
    Kel3DViewpoint viewpoint;
    viewpoint.Set({3, 4, 5}, {-1, 0, 0}, {0, 0, 1});
    viewpoint.AddRep(MakeRep({-10, 4, 5}, 5).Get());
    for (const uint32_t type : {0u, 1u}) {
        viewpoint.SetProjectionType(type);
        // The planes must be set first, because the z of a projected point is its depth between
        // them and the way back needs it.
        viewpoint.SetNearFar(200, 100, 1);
        const KelMathPoint middle = viewpoint.ProjectToPixels({-10, 4, 5}, kViewport);
        EXPECT_NEAR(middle.x, 110, 1e-9);
        EXPECT_NEAR(middle.y, 70, 1e-9);
        // Looking along -x with z up, y grows to the right.
        EXPECT_GT(viewpoint.ProjectToPixels({-10, 4.1, 5}, kViewport).x, middle.x);
        EXPECT_GT(viewpoint.ProjectToPixels({-10, 4, 5.1}, kViewport).y, middle.y);
        const KelMathPoint point(-9, 4.2, 5.1);
        ExpectNear(viewpoint.UnprojectFromPixels(viewpoint.ProjectToPixels(point, kViewport), kViewport),
                   point);
    }
}

// It has no depth of its own, and may lie beside the eye of a parallel view.
TEST(Kel3DViewpoint, FindsASinglePoint) {
    for (const auto& [type, point] : {std::pair(0u, KelMathPoint(0.1, 0.2, 0)),
                                      {0u, KelMathPoint(0.1, 0.2, -1000)},
                                      {1u, KelMathPoint(100, 200, -1000)}}) {
        Kel3DViewpoint viewpoint;
        viewpoint.SetProjectionType(type);
        viewpoint.SetFieldAngle(45);
        viewpoint.AddRep(MakeRep(point, 0).Get());
        viewpoint.SetNearFar(200, 100, 1);
        const KelMathPoint pixels = viewpoint.ProjectToPixels(point, kViewport);
        // The parallel view shows 100 pixels a unit, so (0.1, 0.2) lies 10 and 20 pixels from the
        // middle. In perspective, 100 / 1000 and 200 / 1000 give the same place.
        ExpectNear({pixels.x, pixels.y, 0}, {120, 90, 0});
        // A point without size should lie near the middle of the depth range, clear of both
        // planes.
        EXPECT_NEAR(pixels.z, 0.5, 0.2);
        // Parts that are hardly thicker still have an order.
        EXPECT_LT(viewpoint.GetFarPlane() - viewpoint.GetNearPlane(), 0.002f);
    }
}

TEST(Kel3DViewpoint, MovesWithTheWorldAndBack) {
    Kel3DViewpoint viewpoint;
    viewpoint.Set({1, 2, 3}, {0, 1, 0}, {0, 0, 1});
    const Kel4x4Matrix before = viewpoint.GetMatrix();
    // Turns x to y, doubles all lengths and shifts.
    const Kel4x4Matrix movement({0, 2, 0}, {-2, 0, 0}, {0, 0, 2}, {10, 0, 0});
    viewpoint *= movement;
    // The point (1, 2, 3) turns and doubles to (-4, 2, 6), and the shift by 10 makes it (6, 2, 6).
    // The sight direction is turned too but keeps its unit length.
    ExpectNear(viewpoint.GetOrigin(), {6, 2, 6});
    ExpectNear(KelMathPoint(viewpoint.GetSightDirection()), {-1, 0, 0});
    viewpoint *= movement.GetInverse();
    double a[16], b[16];
    before.GetMatrix(a);
    viewpoint.GetMatrix().GetMatrix(b);
    for (int i = 0; i < 16; ++i) {
        EXPECT_NEAR(a[i], b[i], 1e-12);
    }
}

TEST(Kel3DViewpoint, IndirectAxesMirrorThePicture) {
    Kel3DViewpoint viewpoint;
    EXPECT_NEAR(viewpoint.GetMatrix().GetDeterminant(), 1, 1e-12);
    viewpoint.SetIndirectAxisMode();
    // A negative determinant means that the handedness is flipped, while its size of 1 shows that
    // nothing is scaled.
    EXPECT_NEAR(viewpoint.GetMatrix().GetDeterminant(), -1, 1e-12);
}

TEST(KelViewpointFactory, ShiftsTheEyesApart) {
    Kel3DViewpoint father, left, right;
    KelViewpointFactory::CreateStereoViewpoint(left, father, 1, 12, 0.06f);
    KelViewpointFactory::CreateStereoViewpoint(right, father, 2, 12, 0.06f);
    EXPECT_NEAR(right.GetOrigin().x - left.GetOrigin().x, 0.06, 1e-7);
    // Both eyes look in parallel with the father and aren't turned towards each other.
    EXPECT_EQ(left.GetSightDirection(), father.GetSightDirection());
}

TEST(Kel2DViewpoint, ProjectsToPixelsAndBack) {
    Kel2DViewpoint viewpoint;
    viewpoint.SetOrigin({5, 6});
    viewpoint.SetZoom(2);
    viewpoint.UpdateMatrices(nullptr, 2, 200, 100, 0.25f);
    const KelMathPoint2D pixels = viewpoint.ProjectToPixels({6, 6}, kViewport);
    // One unit right of the origin is 2 mm, or 2 / 0.25 = 8 pixels, from the middle at 110.
    EXPECT_NEAR(pixels.x, 118, 1e-9);  // zoomed to 2 mm, at a quarter of a millimetre a pixel
    EXPECT_NEAR(pixels.y, 70, 1e-9);
    const KelMathPoint2D back = viewpoint.UnprojectFromPixels(pixels, kViewport);
    EXPECT_NEAR(back.x, 6, 1e-9);
    EXPECT_NEAR(back.y, 6, 1e-9);

    KelMathPoint2D upperLeft, lowerRight;
    EXPECT_EQ(viewpoint.GetClippedViewport(upperLeft, lowerRight), 1);
    // These corners start at 0 rather than at the offset of kViewport, and y grows upwards, so the
    // upper edge has the larger value.
    EXPECT_EQ(upperLeft, KelMathPoint2D(0, 100));
    EXPECT_EQ(lowerRight, KelMathPoint2D(200, 0));
}
