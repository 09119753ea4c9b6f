// What the viewer sees below the pointer and how it moves, in a perspective and in a parallel view.
#include <Arbor/KelReps.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <Faces.h>
#include <Navigation.h>
#include <Shapes.h>
#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace {

// The same size as the fixture gives to the navigation; pixels and view would not match otherwise.
constexpr KelViewportRectangle kWindow = {0, 0, 400, 300};

// The parameter is the projection type, so each test runs once in each kind of view.
class FacesTest : public testing::TestWithParam<uint32_t> {
protected:
    FacesTest() {
        m_View->SetProjectionType(GetParam());
        // Looks along -z: of a cube at the origin, the side at z = 1 faces the viewer.
        m_View->Set({}, {0, 0, -1}, {0, 1, 0});
        m_View->AddRootRep(m_Root.Get());
        m_Navigation.SetSize(400, 300);
    }

    // A cube with sides of 2, in an assembly of its own there.
    KelRep* Add(const KelMathPoint& place, const Mesh& cube = MakeBox({2, 2, 2})) {
        // The matrix belongs to the assembly and not to the cube, so one cube can be added at
        // several places.
        const auto assembly = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
        RurSGOccurrenceHook::Of(*assembly).SetMatrix({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, place});
        assembly->AddChild(cube.Get());
        m_Root->AddChild(assembly.Get());
        // A bare pointer: the default cube is a temporary of the call and lives on only through
        // its assembly.
        m_Parts.push_back(cube.Get());
        return cube.Get();
    }
    KelMathPoint GetPixel(const KelMathPoint& point) const { return m_View->ProjectToPixels(point, kWindow); }
    // Aims at the pixel where the point is drawn. The pixel carries the point's depth too, so
    // points behind one another can give different parts.
    KelRep* Find(const KelMathPoint& point) const {
        return FindPart(*m_View, kWindow, GetPixel(point), m_Parts);
    }

    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const KelReference<Kel3DViewpoint> m_View = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    Navigation m_Navigation{*m_View};
    std::vector<KelRep*> m_Parts;
};

TEST_P(FacesTest, PartsAreFoundWhereTheyStand) {
    // Stands in two places, both of which have to give the same part.
    const Mesh shared = MakeBox({2, 2, 2});
    KelRep* const left = Add({-5, 0, 0});
    Add({0, 0, 0}, shared);
    Add({5, 0, 0}, shared);
    m_Navigation.ShowAll();
    EXPECT_EQ(Find({-5.5, 0.5, 1}), left);
    EXPECT_EQ(Find({0.5, 0.5, 1}), shared.Get());
    EXPECT_EQ(Find({5.5, 0.5, 1}), shared.Get());
    // In the gap between the cubes, which ends at x = 1 and goes on at x = 4.
    EXPECT_EQ(Find({2.5, 0, 1}), nullptr);
}

TEST_P(FacesTest, HiddenPartsDontCount) {
    KelRep* const shown = Add({0, 0, 0});
    // The first would cover the shown cube, with its front at 1.1 instead of 1. Both are added,
    // and thus in m_Parts, before the loop hides them.
    for (KelRep* const hidden : {Add({0, 0, 0.1}), Add({100, 0, 0})}) {
        RurSGOccurrenceHook::Of(*hidden).Edit<RurSGAttributesFeature>().m_State =
            RurSGAttributesFeature::eHidden;
    }
    m_Navigation.ShowAll();
    EXPECT_EQ(Find({0.5, 0.5, 1}), shown);
    EXPECT_LT(GetPixel({-1, 0, 1}).x, 150);  // it is all that the view shows
}

// The far cube reaches from z = -1 to 1, the near one from 1 to 3. At z = 1 their faces coincide;
// 1.2 and 0.8 lie inside one of them, as a point on a cut does, and there the depth has to decide.
TEST_P(FacesTest, CutAndTouchingPartsAreToldApart) {
    KelRep* const far = Add({0, 0, 0});
    KelRep* const near = Add({0, 0, 2});
    m_Navigation.ShowAll();
    EXPECT_EQ(Find({0.5, 0.5, 1}), far);  // as if the near one were transparent
    EXPECT_EQ(Find({0.5, 0.5, 1.2}), near);
    EXPECT_EQ(Find({0.5, 0.5, 0.8}), far);
}

TEST_P(FacesTest, GlassIsFoundWhereNoSectionTakesItAway) {
    KelRep* const part = Add({0, 0, 0});
    // Its front is at z = 5 and its back at 3, both before the part's face at 1.
    KelRep* const glass = Add({0, 0, 4});
    auto& look = RurSGOccurrenceHook::Of(*glass).Edit<RurSGAttributesFeature>();
    look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor | vGfxAttrib::eAlphaCounts;
    look.m_AttributesB = 0xFFFFFF80;
    m_Navigation.ShowAll();
    const KelMathPoint pixel = GetPixel({0.5, 0.5, 1});
    // The depth is that of the part behind, and yet the glass before it is found.
    EXPECT_EQ(Find({0.5, 0.5, 1}), glass);
    EXPECT_EQ(FindPart(*m_View, kWindow, {pixel.x, pixel.y, 1}, m_Parts), glass) << "before the background";

    KelSupportSettings settings;
    settings.m_ClippingPlanes.m_Count = 1;
    // Keeps what lies below z = 2: the part, which ends at 1, but not the glass, which begins at
    // 3.
    settings.m_ClippingPlanes.m_Points[0] = {0, 0, 2};
    settings.m_ClippingPlanes.m_Normals[0] = {0, 0, -1};
    EXPECT_EQ(FindPart(*m_View, kWindow, pixel, m_Parts, settings), part);

    // The same cut again, now as a collection of the scene that only the glass is given. No
    // settings are passed this time, so the result comes from the collection alone.
    RurSGClippingPlanes& planes = RurSGOccurrenceHook::Of(*m_Root).EditScene().m_ClippingPlanes;
    const uint32_t cut = planes.CreateCollection(nullptr);
    planes.AddClippingPlane(cut, settings.m_ClippingPlanes.m_Points[0].data(),
                            settings.m_ClippingPlanes.m_Normals[0].data());
    RurSGOccurrenceHook::Of(*glass).Edit<RurSGFilterFeature>().m_Planes.m_Id = cut;
    EXPECT_EQ(Find({0.5, 0.5, 1}), part);
}

// Such as an exhibit in its case. Half of this one's lid is opaque.
TEST_P(FacesTest, PartsAreFoundThroughGlassThatIsntAskedFor) {
    KelRep* const part = Add({0, 0, 0});
    const Mesh showcase = MakeBox({2.4f, 2.4f, 2.4f});
    vDrawInformation draws;
    const auto makeDraw = [&](uint32_t first, uint32_t count, uint32_t color) {
        constexpr uint32_t kAttributes = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
        return vDrawDescription{.m_First = first,
                                .m_Count = count,
                                .m_Attribute = draws.AddGAS({kAttributes | vGfxAttrib::eAlphaCounts, color})};
    };
    // A box has 12 triangles, thus 36 indices. Those from 30 and from 33 are the last two
    // triangles, which form the lid at z = 1.2: the first is half transparent, the second opaque.
    draws.AddDraws(std::array{makeDraw(30, 3, 0xFFFFFF80), makeDraw(33, 3, 0xFFFFFFFF)});
    showcase->m_DrawInfo = &draws;
    Add({0, 0, 0}, showcase);
    // Takes the showcase off the list of parts asked for, though it stays in the scene and can
    // still hide the part.
    m_Parts = {part};
    m_Navigation.ShowAll();
    EXPECT_EQ(Find({0.5, -0.5, 1}), part);
    EXPECT_EQ(Find({-0.5, 0.5, 1.2}), nullptr) << "hidden";
}

TEST_P(FacesTest, TheTriangleIsTold) {
    const Mesh cube = MakeBox({2, 2, 2});
    Add({0, 0, 0}, cube);
    m_Navigation.ShowAll();
    uint32_t triangle = 0;
    FindPart(*m_View, kWindow, GetPixel({0.5, 0.2, 1}), m_Parts, {}, &triangle);
    const float* const positions = cube->m_Vertices.Get(KelVizVertexBuffer::ePositions);
    for (uint32_t i = 0; i < 3; ++i) {
        // Goes from the triangle to its vertex and on to the position, of three floats each, where
        // + 2 picks z. A hit on the back would give -1.
        EXPECT_EQ(positions[3 * cube->m_Triangles[3 * triangle + i] + 2], 1) << "the side that is seen";
    }
}

// As scans and analyses are, or what was drawn from vertices that the host has freed since.
TEST_P(FacesTest, PartsWithoutAMeshAreKnownByTheirSpheres) {
    const auto scan = KelReference<Kel3DCanonicalRep>::Adopt(new Kel3DCanonicalRep);
    // Reaches from x = 15 to 25, so 17 is in the sphere alone, 22.5 also on the cube that spans 21
    // to 23, and 10 in neither.
    scan->SetBoundingSphere({{20, 0, 0}, 5});
    m_Root->AddChild(scan.Get());
    m_Parts.push_back(scan.Get());
    KelRep* const part = Add({22, 0, 0});
    Add({0, 0, 0});
    m_Navigation.ShowAll();
    EXPECT_LT(GetPixel({25, 0, 0}).x, 400) << "all of it is shown";
    EXPECT_EQ(Find({17, 0, 1}), scan.Get());
    EXPECT_EQ(Find({22.5, 0.5, 1}), part) << "a face at the point comes first";
    EXPECT_EQ(Find({10, 0, 0}), nullptr);

    const Mesh freed = MakeBox({2, 2, 2});
    Add({10, 0, 0}, freed);
    m_Navigation.ShowAll();
    // Only after ShowAll, so the view is fitted while the vertices are there. From here on the
    // cube can be found by its sphere only.
    freed->m_Vertices.FreeHostCopy(nullptr);
    EXPECT_EQ(Find({10, 0, 1}), freed.Get());
}

TEST_P(FacesTest, ZoomingKeepsWhatIsBelowThePointer) {
    Add({0, 0, 0});
    m_Navigation.ShowAll();
    const KelMathPoint held = {0.5, 0.5, 1};
    const KelMathPoint pixel = GetPixel(held);
    // The width in pixels of half a unit. Both points have the same z, since in a perspective view
    // the scale changes with the depth.
    const double size = GetPixel({1, 0.5, 1}).x - pixel.x;
    // Names the point that has to stay in place; Zoom is told the pixel where it is seen.
    m_Navigation.Grasp(&held);
    m_Navigation.Zoom({pixel.x, pixel.y}, 2);
    EXPECT_NEAR(GetPixel(held).x, pixel.x, 0.01);
    EXPECT_NEAR(GetPixel({1, 0.5, 1}).x - pixel.x, 2 * size, 0.01);
}

INSTANTIATE_TEST_SUITE_P(Views, FacesTest, testing::Values(0u, uint32_t{eKelProjectionConic}));

}  // namespace
