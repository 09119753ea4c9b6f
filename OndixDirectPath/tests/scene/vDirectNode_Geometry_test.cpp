/*
 * Builds nodes from reps and checks what comes out: which draws are listed, their level
 * thresholds, primitives, filter bits and bounds. A test gives a rep of m_Host its draw
 * information, wraps it with AddNode and calls Build, BuildDraw or BuildKey, while m_Materials
 * shows what was asked of the materials. The settings of the view sit in m_Appearance and the
 * node's own in its properties and flags. Both have to be set before the build that is to see
 * them, so many tests change one setting and build the same node again.
 */
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelRurAlternateRepManager.h>
#include <Arbor/KelViewMode.h>

#include <tuple>

#include "NodeBuildTest.h"
#include "Reports.h"

namespace {

using vDirectNodeGeometry = NodeBuildTest;

// A rep without draw information and a removed node both give an empty list, and the first must
// not be flagged as built either. Neither may ask for a material, which the empty m_Keys at the
// end shows.
TEST_F(vDirectNodeGeometry, NodesWithoutAnythingToDrawStayAsTheyAre) {
    vDirectNode& node = AddNode(m_Host.Add());  // no draw information
    EXPECT_TRUE(Build(node).empty());
    EXPECT_FALSE(node.HasFlag(vDirectNode::eBuilt));

    // This rep could be drawn, so the flag alone accounts for the empty result.
    vDirectNode& removed = AddNode(AddDrawnRep());
    removed.SetFlag(vDirectNode::eRemoved, true);
    EXPECT_TRUE(Build(removed).empty());
    EXPECT_TRUE(m_Materials.m_Keys.empty());
}

// Four equal draws are spoiled in one respect each, except the last: no elements, a vertex
// assembly the rep does not have, an unknown topology. One entry in the result means that the
// others were dropped without leaving gaps and without costing the good one its place.
TEST_F(vDirectNodeGeometry, DrawsThatCannotBeDrawnTakeNoPlace) {
    KelRep& rep = AddRep();
    std::vector<vDrawDescription> draws(4, MakeDraw(rep));
    draws[0].m_Count = 0;
    draws[1].m_VertexAssembly = 99;
    draws[2].m_Topology = 99;
    m_Host.GetDrawInfo(rep).AddDraws(draws);
    EXPECT_EQ(Build(AddNode(rep)).size(), 1u);
}

// The levels come unsorted and with 5 twice, all with the same draws. The result is a single draw
// whose thresholds are sorted and free of duplicates; the lowest level, 1, adds no threshold of
// its own. So {1, 9, 5, 5} becomes {5, 9}.
TEST_F(vDirectNodeGeometry, EqualLevelsOfDetailAreOne) {
    KelRep& rep = AddRep();
    const std::vector draws{MakeDraw(rep)};
    m_Host.GetDrawInfo(rep).AddLODs(
        std::vector<vDrawInformation::Level>{{1, draws}, {9, draws}, {5, draws}, {5, draws}});
    EXPECT_EQ(BuildDraw(AddNode(rep)).m_Thresholds, (std::vector<float>{5, 9}));
}

// Two level lists and a plain list on one rep must not influence each other. A metric picks from
// each list the last level that starts at or below it, and the plain list is seen at all
// distances. The sums in the expectations are written in the order first list, second list, plain
// draws.
TEST_F(vDirectNodeGeometry, EachListHasLevelsOfItsOwn) {
    KelRep& rep = AddRep();
    const vDrawDescription face = MakeDraw(rep);
    const vDrawDescription other = MakeDraw(rep, 1, vGfxAttrib::eSurface, 0xFF);
    const vDrawDescription line = MakeDraw(rep, 5, vGfxAttrib::eLine);
    vDrawInformation& info = m_Host.GetDrawInfo(rep);
    using Levels = std::vector<vDrawInformation::Level>;
    // At metric 1 this list shows face and line, at 6 the three draws of level 5, and from 20 on
    // the line alone. The repeated draw in level 5 counts twice, so equal draws within a level are
    // not merged.
    info.AddLODs(Levels{{0, {face, line}}, {5, {face, other, other}}, {20, {line}}});
    // At metric 6 this list is still at its level 0 and at 11 it has moved to level 10. Both hold
    // one draw, hence the 1 in the middle of each sum.
    info.AddLODs(Levels{{0, {face}}, {10, {other}}});
    info.AddDraws({&line, 1});
    vDirectNode& node = AddNode(rep);
    // Builds the node anew on each call, so a later change to the draw information is taken into
    // account.
    const auto countSeen = [&](float metric) {
        return std::ranges::count_if(Build(node), [=](const Draw& draw) { return draw.IsSeen(metric); });
    };
    EXPECT_EQ(countSeen(1), 2 + 1 + 1);
    EXPECT_EQ(countSeen(6), 3 + 1 + 1);
    EXPECT_EQ(countSeen(11), 3 + 1 + 1);
    EXPECT_EQ(countSeen(1000), 1 + 1 + 1);

    info.m_LODField = 1;  // all are drawn at once
    // Without levels the draws of all of them add up: 2 + 3 + 1 from the first list, 1 + 1 from
    // the second and the plain line.
    EXPECT_EQ(countSeen(1), 6 + 2 + 1);
}

// The sphere of a node is stored as centre in elements 0 to 2 and radius in element 3. It is taken
// from the rep during the build, whatever form the rep's own bounds have.
TEST_F(vDirectNodeGeometry, BoundsFollowTheRep) {
    const auto build = [this](const KelRep& rep) -> const vDirectNode& {
        vDirectNode& node = AddNode(rep);
        // A radius that no rep here has. If it is still there after the build, the build left the
        // bounds alone.
        node.m_BoundingSphere[3] = 42;
        Build(node);
        return node;
    };
    KelSurfacicRep& infinite = AddRep();
    Kel3DBoundingSphere sphere({1, 2, 3}, 4);
    sphere.SetState(Kel3DBoundingSphere::eInfinite);
    infinite.SetBoundingSphere(sphere);
    // An infinite sphere ignores its stored radius of 4 and gets the largest float, so that no
    // finite distance lies outside it.
    EXPECT_EQ(build(infinite).m_BoundingSphere[3], std::numeric_limits<float>::max());
    EXPECT_EQ(build(AddRep<Kel3DBagRep>()).m_BoundingSphere[3], 42) << "a bag has none of its own";

    Kel2DRep& flat = AddRep<Kel2DRep>();
    // The box is 6 by 8, so its centre is at x = 3 and half its diagonal is the square root of 9 +
    // 16, which is 5.
    Kel2DBoundingBox box(0, 6, 0, 8);
    flat.SetBoundingElement(box);
    EXPECT_EQ(build(flat).m_BoundingSphere[0], 3);
    EXPECT_EQ(build(flat).m_BoundingSphere[3], 5);
    // A size in millimetres takes the place of the box's extent: the radius becomes 4 / 2 = 2, and
    // the flag tells that it is not a length in the model.
    box.SetSizeMM(4);
    flat.SetBoundingElement(box);
    const vDirectNode& fixedSize = build(flat);
    EXPECT_EQ(fixedSize.m_BoundingSphere[3], 2);
    EXPECT_TRUE(fixedSize.HasFlag(vDirectNode::eFixedSize));
    // The culling system keeps a copy of the radius in its own column, which has to follow the
    // node's.
    EXPECT_EQ(m_System->GetColumns().m_Radius[fixedSize.m_CullingIndex], 2);
}

// An annotation can replace the view mode of the view, change parts of it or leave it alone,
// depending on its override type and properties. The mode that counts is the one the materials are
// asked with, not one stored in the node.
TEST_F(vDirectNodeGeometry, AnnotationsDecideTheViewMode) {
    using Properties = std::map<uint32_t, KelRurAnnotationValue::Property>;
    constexpr uint32_t kBitByBit = 0x200000;
    // The mode of the view before an annotation has its say. Cases that expect it unchanged are
    // those whose annotation must have no effect.
    constexpr uint32_t kBefore = eKelViewEdges | eKelViewOutlines | eKelViewWireframeOnMesh;
    const struct {
        uint32_t m_Type;
        Properties m_Properties;
        uint32_t m_Expected;
    } cases[] = {
        {0,
         {{0x10, {true, 0, 0}}, {0x40, {false, 1}}, {0x100, {false, 1}}},
         eKelViewShading | eKelViewOutlines | eKelView17},
        {0,
         {{0x10, {true, 0, 0}}, {0x40, {false, 1}}, {0x400, {false, 1}}, {0x800, {false, 1}}},
         eKelViewShading | eKelView19},
        {0, {{0x10, {true, 0, 2}}, {0x40, {false, 1}}}, kBefore},
        {kBitByBit,
         {{0x40, {false, 1}}, {0x4000, {true}}, {0x200, {false, 1}}},
         eKelViewShading | eKelViewEdges | eKelViewOutlines},
        {kBitByBit, {{0x800, {false, 1}}}, eKelViewEdges | eKelViewOutlines},
        {kBitByBit, {{0x800, {false, 1}}, {0x80000, {true}}}, eKelViewEdges},
        {1, {{0x10, {true, 0, 0}}, {0x40, {false, 1}}}, kBefore},
    };
    m_Appearance.m_ViewMode = kBefore;
    vDirectNode& node = AddNode(AddDrawnRep());
    auto& annotation = node.m_Properties.GetOrCreate<vDirectAnnotation>().m_Value;
    // One node serves all cases, so both fields are overwritten each time and nothing is carried
    // over.
    for (const auto& c : cases) {
        annotation.m_OverrideViewModeType = c.m_Type;
        annotation.m_Properties = c.m_Properties;
        Build(node);
        // The pointer difference is the index of the case, printed when it fails.
        EXPECT_EQ(m_Materials.m_ViewMode, c.m_Expected) << &c - cases;
    }
}

// With a view mode of 0, the whole rep with the second kind of draw disappears, including its
// ordinary draw. The rep in the last line has only an ordinary draw and still builds one under the
// same mode, so the mode by itself does not hide a node.
TEST_F(vDirectNodeGeometry, RepsWithMarkersLeaveWithTheViewMode) {
    KelRep& rep = AddRep();
    const vDrawDescription draws[] = {MakeDraw(rep), MakeDraw(rep, 10)};
    m_Host.GetDrawInfo(rep).AddDraws(draws);
    vDirectNode& node = AddNode(rep);
    EXPECT_EQ(Build(node).size(), 2u);
    m_Appearance.m_ViewMode = 0;
    EXPECT_TRUE(Build(node).empty());
    EXPECT_EQ(Build(AddNode(AddDrawnRep())).size(), 1u);
}

// Follows a material's texture projector to the rep. The node is built three times: without the
// geometry flag nothing is asked for, with it the projector of the material is passed on, and once
// the application maps the slot a named projector takes its place.
TEST_F(vDirectNodeGeometry, MappedMaterialsAskForTheirCoordinates) {
    // Records the calls in place of computing coordinates, so that projector, layer, inheritance
    // and set name can be compared afterwards.
    struct Rep final : KelSurfacicRep {
        void SetTextureMapping(KelDecalProjector* projector, uint32_t layer, int inheritance,
                               const KelUnicodeString& setName) override {
            m_Calls.emplace_back(projector, layer, inheritance, setName);
        }
        std::vector<std::tuple<KelDecalProjector*, uint32_t, int, KelUnicodeString>> m_Calls;
    };
    auto& rep = AddRep<Rep>();
    KelDecalProjector ofMaterial;
    KelDecalProjector named;
    const auto material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    material->m_TextureProjector = &ofMaterial;
    const auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    application->SetGraphicMaterial(material.Get());
    vDirectNode& node = AddNode(rep);
    node.m_MaterialId = m_Context.m_MaterialSubscriber->AddRefMat(nullptr, application.Get());
    node.m_MaterialLayer = 5;
    // The inheritance is packed into the render flags. The 1 stored here comes back as the third
    // argument of the recorded call.
    node.m_RenderFlags |= 1u << vDirectNode::eMaterialInheritShift;
    node.m_MaterialBindings = {{1, KelUnicodeString("Own")}};
    m_Appearance.m_ViewMode = eKelViewMaterials;
    Build(node);
    EXPECT_TRUE(rep.m_Calls.empty());
    node.SetFlag(vDirectNode::eGeometryFlag, true);
    Build(node);
    // The slot of the node's binding leads to the projector in steps: slot 1 to mapping 3, mapping
    // 3 to the name "Front", and that name to the projector.
    application->m_MappingOfSlot = {{1, 3}};
    application->m_Mappings[3].m_Name = "Front";
    application->m_TCProjectors["Front"] = {&named};
    Build(node);
    ASSERT_EQ(rep.m_Calls.size(), 2u);
    EXPECT_EQ(rep.m_Calls[0], std::tuple(&ofMaterial, 5u, 1, KelUnicodeString("Own")));
    EXPECT_EQ(std::get<0>(rep.m_Calls[1]), &named);
    // Gives back the reference that AddRefMat took for the id.
    m_Context.m_MaterialSubscriber->ReleaseMat(nullptr, node.m_MaterialId);
}

// The two reps differ in colour only, so the colour in the key tells which one was drawn. The link
// between them is not enough: the alternate is used only when the view asks for it, and then the
// node is flagged.
TEST_F(vDirectNodeGeometry, AlternateRepsAreDrawnOnDemand) {
    struct Drawable final : vIDrawable {
        bool UsesDrawInformation(uint32_t) override { return false; }
    };
    // The extension is registered for the class KelMonoWireRep, which is why both reps below are
    // of that class.
    KelVizStaticCodeExtensionDictionary::Register(KelMonoWireRep::MetaObject(), vIDrawable::MetaObject(),
                                                  new Drawable);
    const auto add = [this](uint32_t color) -> KelRep& {
        KelRep& rep = AddRep<KelMonoWireRep>();
        const vDrawDescription draw = MakeDraw(rep, 1, 3u << 4, color);
        m_Host.GetDrawInfo(rep).AddDraws({&draw, 1});
        return rep;
    };
    KelRep& rep = add(0x102030FF);
    KelRep& alternate = add(0x405060FF);
    KelRurAlternateRepManager::SetAlternateRep(&rep, &alternate);
    vDirectNode& node = AddNode(rep);
    EXPECT_EQ(BuildKey(node).m_Color, 0x102030FFu);
    m_Appearance.m_AlternateRepVisu = 1;
    EXPECT_EQ(BuildKey(node).m_Color, 0x405060FFu);
    EXPECT_TRUE(node.HasFlag(vDirectNode::eAlternateRep));
    // The link was made through a static call and not in the fixture, so it is undone here before
    // the reps go away.
    KelRurAlternateRepManager::SetAlternateRep(&rep, nullptr);
}

TEST_F(vDirectNodeGeometry, ViewModesAddFilters) {
    using EType = vNEFilter::EType;
    // These flags are negative: they say that a node has neither render properties nor a material.
    constexpr uint32_t kPlain = vDirectNode::eNoRenderProps | vDirectNode::eNoMaterial;
    const struct {
        uint32_t m_ViewMode;
        // In ray tracing a node with render properties but no material gets a filter, whereas one
        // with neither gets none. The wireframe filter does not depend on either flag.
        uint32_t m_RenderFlags;
        uint64_t m_Filters;
    } cases[] = {
        {eKelViewShading, 0, 0},
        {eKelViewRayTracing, kPlain, 0},
        {eKelViewRayTracing, vDirectNode::eNoMaterial, vNEFilter::GetFilter(EType::NoRayTracing).to_ullong()},
        {eKelViewWireframeOnMesh, kPlain, vNEFilter::GetFilter(EType::Triangles).to_ullong()},
    };
    // Other filters may be set as well, so the comparison covers just the two this test is about.
    const uint64_t mask =
        (vNEFilter::GetFilter(EType::NoRayTracing) | vNEFilter::GetFilter(EType::Triangles)).to_ullong();
    for (const auto& c : cases) {
        m_Appearance.m_ViewMode = c.m_ViewMode;
        vDirectNode& node = AddNode(AddDrawnRep());
        node.m_RenderFlags = c.m_RenderFlags;
        Build(node);
        EXPECT_EQ(node.m_FilterMask & mask, c.m_Filters) << &c - cases;
    }
}

// A custom filter becomes one bit of the draw's mask, and the mask is expected to hold nothing
// else.
TEST_F(vDirectNodeGeometry, CustomPassesReplaceTheFilterOfTheGroup) {
    vDirectNode& node = AddNode(AddDrawnRep());
    node.m_Properties.GetOrCreate<vDirectRenderOverrides>();  // casts nothing
    node.m_Properties.GetOrCreate<vDirectCustomPassFilters>().m_Filters = {{70}, {80}};
    // Index 2 lands on bit 33 + 2 - 1 = 34. Index 32 would need bit 64, one past the end of the
    // 64-bit mask, so it is reported and left out while the first filter stays in effect.
    m_Appearance.m_CustomFilters = {{70, 2}, {80, 32}};  // there is no bit for the second one
    EXPECT_EQ(BuildDraw(node).m_Mask, uint64_t{1} << (33 + 2 - 1));
    EXPECT_TRUE(WasReported("Too many custom pass filters"));
}

// The rep gets no draws here, yet the node counts as built because its computed primitive leaves a
// compute task. Building also prepares the buffers of that primitive, as its flag shows.
TEST_F(vDirectNodeGeometry, ComputedPrimitivesRunBeforeTheDraws) {
    auto& rep = AddRep<RurPrimitiveGroupRep>();
    rep.m_GPGPUPrimitives.push_back(KelReference<RurGPGPUPrimitive>::Adopt(new RurGPGPUPrimitive));
    vDirectNode& node = AddNode(rep);
    Build(node);
    ASSERT_TRUE(node.HasFlag(vDirectNode::eBuilt));
    EXPECT_EQ(node.m_Renderable->m_ComputeTasks.size(), 1u);
    EXPECT_TRUE(node.m_FilterMask & vNEFilter::GetFilter(vNEFilter::EType::GPGPU).to_ullong());
    EXPECT_TRUE(rep.m_GPGPUPrimitives[0]->m_Flags & RurGPGPUPrimitive::eBuffersDone);
}

// Equal draws of two nodes point to the very same primitive. Their order keys still differ and
// follow the order in which the nodes were added.
TEST_F(vDirectNodeGeometry, NodesShareThePrimitivesOfEqualDraws) {
    KelRep& rep = AddDrawnRep();
    vDirectNode& first = AddNode(rep);
    vDirectNode& second = AddNode(rep);
    const Draw draw = BuildDraw(first);
    const vPrimitive* const primitive = draw.GetPrimitive();
    ASSERT_NE(primitive, nullptr);
    EXPECT_EQ(primitive->m_Type, vGeometryTopology::TriangleList);
    EXPECT_EQ(primitive->m_Count, 3u);
    EXPECT_NE(primitive->GetVertexStream(), nullptr);
    EXPECT_NE(primitive->GetIndexStream(), nullptr);
    EXPECT_TRUE(m_Host.GetDrawInfo(rep).GetVertexAssembly(0)->IsInUse());

    const Draw other = BuildDraw(second);
    EXPECT_EQ(other.GetPrimitive(), primitive);
    EXPECT_LT(draw.m_Levels[0].m_OrderKey, other.m_Levels[0].m_OrderKey);
    // The texture coordinate set a binding names is part of what makes primitives equal, so
    // renaming it must lead to another primitive although the rep is the same.
    second.m_MaterialBindings = {{1, KelUnicodeString("Other")}};
    EXPECT_NE(BuildDraw(second).GetPrimitive(), primitive) << "reads other texture coordinates";
}

}  // namespace
