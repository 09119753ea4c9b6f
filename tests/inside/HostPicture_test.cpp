/*
 * Draws tiny scenes and compares them, pixel by pixel, with pictures written as rows of letters. A
 * test hangs parts below m_Root, or adds a Drawing that calls the render functions itself, and may
 * put further settings into m_Adjust. Look then creates a new support, aims both viewpoints, calls
 * m_Adjust, draws, and returns the rows from top to bottom. Many tests repeat this with the PLM
 * view mode at -1 and 1, so that the retained scene and the host's own drawing have to give one
 * result.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/CustomPassManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelDrawnSection.h>
#include <Arbor/KelFreeTypeFace.h>
#include <Arbor/KelFreeTypeTextGP.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelGraphicPrimitives.h>
#include <Arbor/KelIPhysicalMaterial.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelRurSupportRayTracer.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/RurTextureFactory.h>
#include <Arbor/l_KelSupport.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <Kiln/vEffect.h>
#include <Kiln/vFrameRecord.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vRenderManager.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vVolController.h>
#include <OndixBase/vZEFXEffect.h>
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "HostBlocks.h"
#include "PictureRows.h"

#include "Installation.h"

namespace {

using Bag = KelReference<Kel3DBagRep>;
using Part = KelReference<KelSurfacicRep>;
using Rows = PictureRows;

// The bytes are red, green, blue and alpha from high to low, so 0xFF000010 is red with an alpha of
// 16 out of 255. In the expected rows a bright pixel is a capital letter, a dim one a small
// letter, and a dot stands for black, be it the background or a black edge.
constexpr uint32_t kRed = 0xFF0000FF;
constexpr uint32_t kGreen = 0x00FF00FF;
constexpr uint32_t kGlass = 0xFF000010;

// Draws what a function says, anew in each frame.
class Drawing : public KelRep {
public:
    explicit Drawing(std::function<void(KelDrawRender&)> draw, KelDLElementType type = eDLEdge)
        : m_Draw(std::move(draw)), m_Type(type) {}
    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        // The list of the chosen type gets an entry with the function, so the same function can be
        // tried among edges, surfaces or volumes, which are drawn in different ways.
        displayList.m_Entries[m_Type].push_back({0, nullptr, m_Draw});
    }

private:
    const std::function<void(KelDrawRender&)> m_Draw;
    const KelDLElementType m_Type;
};

// The arguments in braces are the images of the three axes, then the origin. A scale of -1
// mirrors: At(6, 0, 0, -1) sends x to 6 - x, so a square from 1 to 3 comes to lie from 3 to 5.
Kel4x4Matrix At(double x, double y, double z, double scaleX = 1) {
    return {{scaleX, 0, 0}, {0, 1, 0}, {0, 0, 1}, {x, y, z}};
}

void Place(KelRep& rep, const Kel4x4Matrix& matrix) {
    RurSGOccurrenceHook::Of(rep).SetMatrix(matrix);
}

// The part has the material as long as the application lives.
KelReference<RurMaterialApplication> Cover(KelRep& part, KelGraphicMaterial& material) {
    auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    application->SetGraphicMaterial(&material);
    auto& feature = RurSGOccurrenceHook::Of(part).Edit<RurSGMaterialFeature>();
    feature.m_MaterialId = RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, application.Get());
    feature.m_InheritMode = RurSGMaterialFeature::eInherited;
    return application;
}

// Throws a colour on a part, from a box that reaches all others, too.
struct Decal {
    // Makes a texture of a single texel, wraps it in a material and an application, and registers
    // both with the scene of the root. The item gets pointers to members of this object, so a
    // Decal has to stay where it is for as long as the scene is drawn.
    Decal(KelRep& root, KelRep& part, std::array<uint8_t, 3> color, uint32_t id = 1) {
        std::ranges::copy(color, m_Image->GetPixels());
        m_Material->m_TextureImage = m_Image.Get();
        m_Material->m_DimTextureImage = 2;
        m_Application->SetGraphicMaterial(m_Material.Get());
        // The columns are the full sides of the box and the last point is its centre, so it
        // reaches from -10 to 10 on each axis, in the coordinates of the part. Tests replace the
        // matrix later to throw the picture on a smaller place.
        m_Projector.m_Matrix = {{20, 0, 0}, {0, 20, 0}, {0, 0, 20}, {}};
        KelDecalItem item;
        item.m_Projector = &m_Projector;
        item.rurMaterial = m_Application.Get();
        item.m_DecalId = id;
        // The part finds its decal by the address of the entry that the scene returns, stored as
        // an integer. Without this link the decal would be in the scene but belong to no part.
        RurSGOccurrenceHook::Of(part).Edit<RurSGMaterialFeature>().m_MappingValue =
            reinterpret_cast<uintptr_t>(&RurSGOccurrenceHook::Of(root).EditScene().AddDecal(item, part));
    }

    const KelReference<KelTexturePixelImage> m_Image =
        KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(1, 1, RGB_8BIT));
    const KelReference<KelGraphicMaterial> m_Material =
        KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    const KelReference<RurMaterialApplication> m_Application =
        KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    KelDecalProjector m_Projector;
};

// The host looks straight down on 8 x 8 pixels, one a unit, from 0 to 8; a lamp shines the same way.
class HostPictureTest : public testing::Test {
protected:
    static constexpr int kSide = 8;

    // The lamp shines along the view, so a face that looks straight at the viewer has its full
    // colour. That is what lets tests expect capital letters for plain squares and small ones for
    // inclined or transparent faces.
    HostPictureTest() {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
        const auto lamp = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
        lamp->m_Diffuse = {1, 1, 1};
        lamp->m_Direction = {0, 0, -1};
        m_Lights.AddLight(lamp.Get());
        m_Viewpoint->AddRootRep(m_Root.Get());
    }

    // Gives the part its look and hangs it into the bag, but no geometry; the callers fill in
    // vertices and triangles. The colour counts because of eOwnColor, and its low byte makes the
    // part transparent because of eAlphaCounts.
    static Part AddPart(KelRep& bag, uint32_t color) {
        auto part = Part::Adopt(new KelSurfacicRep);
        auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor | vGfxAttrib::eAlphaCounts;
        look.m_AttributesB = color;
        bag.AddChild(part.Get());
        return part;
    }
    // A square of 2 x 2 units that faces the viewer, in the bag.
    static Part AddSquare(KelRep& bag, uint32_t color, const Kel4x4Matrix& place) {
        Part part = AddPart(bag, color);
        part->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 2, 0, 0, 2, 2, 0, 0, 2, 0});
        part->m_Vertices.Set(KelVizVertexBuffer::eNormals, {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1});
        // Both triangles run counterclockwise as seen from above, which makes the upper side the
        // front. Since the part is a closed surface and not an open one, it isn't seen from
        // behind.
        part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3};
        Place(*part, place);
        return part;
    }
    using Box = std::pair<KelMathPoint, KelMathPoint>;
    // A solid between two corners each, with its edges.
    static Part AddBoxes(KelRep& bag, uint32_t color, const std::vector<Box>& boxes) {
        Part part = AddPart(bag, color);
        std::vector<float> corners;
        std::vector<uint16_t> triangles;
        std::vector<uint16_t> edges;
        for (const auto& [from, to] : boxes) {
            // The number of corners so far, three floats each. The indices below count within one
            // box, so for the second box 8 is added to them.
            const size_t first = corners.size() / 3;
            // The bits of i choose the corner: bit 0 for x, bit 1 for y, bit 2 for z. Corner 5,
            // for example, has the larger x, the smaller y and the larger z.
            for (int i = 0; i < 8; ++i) {
                corners.push_back(static_cast<float>(i & 1 ? to.x : from.x));
                corners.push_back(static_cast<float>(i & 2 ? to.y : from.y));
                corners.push_back(static_cast<float>(i & 4 ? to.z : from.z));
            }
            // Two triangles a face, wound so that their fronts look outwards. This holds while the
            // first corner is the smaller one on each axis; with swapped corners the solid would
            // be turned inside out.
            for (const int corner : {0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                                     2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5}) {
                triangles.push_back(static_cast<uint16_t>(first + corner));
            }
            for (const int corner :
                 {0, 1, 2, 3, 4, 5, 6, 7, 0, 2, 1, 3, 4, 6, 5, 7, 0, 4, 1, 5, 2, 6, 3, 7}) {
                // The twelve edges join corners whose numbers differ in one bit, such as 0 and 4,
                // which differ in z.
                edges.push_back(static_cast<uint16_t>(first + corner));
            }
        }
        part->m_Vertices.Set(KelVizVertexBuffer::ePositions, corners);
        part->m_Triangles = triangles;
        part->m_Edges = edges;
        return part;
    }
    static void AddBox(KelRep& bag, uint32_t color, const KelMathPoint& from, const KelMathPoint& to) {
        AddBoxes(bag, color, {{from, to}});
    }
    // Cuts off and caps what is higher than 2 units.
    static void CutOpen(KelSupport& support) {
        KelSupportSettings& settings = support.m_Settings;
        settings.m_ClippingPlaneMode = eKelClippingCaps;
        settings.m_ClippingPlanes.m_Count = 1;
        // A plane keeps the side to which its normal points. This one lies at z = 2 and looks
        // down, so a box from 0 to 4 loses its upper half and shows a cap at 2.
        settings.m_ClippingPlanes.m_Points[0] = {0, 0, 2};
        settings.m_ClippingPlanes.m_Normals[0] = {0, 0, -1};
    }
    // A green one with a blue grid.
    static KelRurPlaneEnvExtendedData& ShowGround(KelRurInfiniteEnvironment& environment,
                                                  uint32_t lineCount) {
        // The returned reference points into the data of the environment. Callers use it to refine
        // the ground, also between two pictures, and the environment has to live until the last of
        // them is drawn.
        KelRurPlaneEnvExtendedData& ground = environment.m_Data->m_Planes[0];
        ground.m_Active = ground.m_Material = ground.m_Grid = 1;
        ground.m_GridLineCount = lineCount;
        ground.m_Color = KelRurColor(0, 255, 0, 255);
        ground.m_GridColor = KelRurColor(0, 0, 255, 255);
        return ground;
    }
    void Draw(std::function<void(KelDrawRender&)> draw, KelDLElementType type = eDLEdge) {
        // The function is run while Look draws, not here. What a lambda captures by reference must
        // therefore still exist, and have its final value, at that time.
        m_Viewpoint->AddRep(KelReference<Drawing>::Adopt(new Drawing(std::move(draw), type)).Get());
    }

    // After an ordinary frame a large assembly, all but its last step.
    static void DrawInPortions(KelSupport& support) {
        support.Draw();
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        settings.m_LargeAsmComposition = 1;
        for (const int step : {l_KelSupport::eLargeAsmInit, l_KelSupport::eLargeAsmDraw}) {
            settings.m_LargeAsmStep = step;
            support.Draw();
        }
        // The last step is only set and not drawn, since Look draws once more after m_Adjust. That
        // draw completes the picture that is then read.
        settings.m_LargeAsmStep = l_KelSupport::eLargeAsmFinal;
    }

    // The picture of a new view, its upper row first: a letter a pixel. Captured in that mode.
    Rows Look(int side = kSide, int mode = 0) {
        // The support gets a pointer to this map, which is declared before it and so outlives it.
        KelColorMap colors;
        KelSupport model(side, side, nullptr);
        model.m_Settings.m_ViewMode = m_ViewMode;
        model.m_Settings.m_ColorMap = &colors;
        const auto support = KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, nullptr, 0, 0));
        m_Viewpoint->SetMain3DViewpoint(1);
        // Both viewpoints get the same camera, so a test that hangs something into the second one
        // can compare the two scenes in the same coordinates.
        for (Kel3DViewpoint* const viewpoint : {m_Viewpoint.Get(), m_Second.Get()}) {
            viewpoint->SetFieldAngle(45);
            // The angle is half of the opening. With 45 degrees the visible half height equals the
            // focus distance, side / 2, so the picture shows side units on side pixels.
            viewpoint->SetFocusDistance(static_cast<float>(side) / 2);
            viewpoint->Set({side / 2.0, side / 2.0, 100}, {0, 0, -1}, {0, 1, 0});
            support->AddViewpoint(viewpoint);
        }
        // Called after the defaults and before the draw that is read, so it can override the
        // camera as well as the settings. It may also draw by itself, which several tests use to
        // give the support a history.
        m_Adjust(*support);
        support->Draw();

        const auto size = static_cast<uint32_t>(side);
        return ReadRows(*support, size, size, mode);
    }

    uint32_t m_ViewMode = eKelViewShading | eKelViewMaterials;
    // Replaced by tests and kept until the next assignment, so it acts on each later Look of the
    // same test.
    std::function<void(KelSupport&)> m_Adjust = [](KelSupport&) {};  // further settings
    const Bag m_Root = Bag::Adopt(new Kel3DBagRep);
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    // Another one in the same picture, with a scene of its own.
    const KelReference<Kel3DViewpoint> m_Second = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);

private:
    // Holds the lamp of the constructor for the whole test.
    KelRurLightSourceManager m_Lights;
};

// The mirrored square ends at x 4 to 6 and y 5 to 7: from 1 to 3, the mirror makes 3 to 5, and the
// outer bag adds 1 and 4. The red square that is turned round would cover columns 5 and 6 of the
// lower rows, but its front looks away, so nothing of it is expected.
TEST_F(HostPictureTest, PartsLieWhereTheirMatricesPutThem) {
    AddSquare(*m_Root, kRed, At(1, 1, 0));
    const Bag outer = Bag::Adopt(new Kel3DBagRep);
    const Bag mirror = Bag::Adopt(new Kel3DBagRep);
    m_Root->AddChild(outer.Get());
    outer->AddChild(mirror.Get());
    Place(*outer, At(1, 4, 0));
    Place(*mirror, At(6, 0, 0, -1));
    AddSquare(*mirror, kGreen, At(1, 1, 0));
    AddSquare(*m_Root, kRed, {{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}, {7, 1, 0}});  // shows its back
    const Part shared = AddSquare(*m_Root, kRed, At(0, 4, 0));
    // The instances are placed on top of the part's own matrix. From (0, 4) they lead to (0, 4)
    // and to (6, 3), which are the two red squares at the left and right borders.
    shared->SetInstances({{At(0, 0, 0), At(6, -1, 0)}, {}});
    EXPECT_EQ(Look(), (Rows{"........", "....GG..", "RR..GG..", "RR....RR", "......RR", ".RR.....",
                            ".RR.....", "........"}));
}

// The keeper copies entries that were made once, before the part was hidden, recoloured and moved.
// The entries must therefore lead to the part and not to a copy of its state at that time.
TEST_F(HostPictureTest, APartInAListThatTheHostKeepsIsSeenAsItIsNow) {
    struct Keeper : KelRep {
        void FillDisplayList(KelPooledDisplayList& displayList) const override {
            displayList.m_Entries[eDLVolume] = m_Kept.m_Entries[eDLVolume];
        }
        KelPooledDisplayList m_Kept;
    };
    const auto keeper = KelReference<Keeper>::Adopt(new Keeper);
    // The bag exists only for this statement, since AddSquare needs one to hang the part into.
    // Afterwards the part is held by the reference alone and belongs to no scene.
    const Part part = AddSquare(*Bag::Adopt(new Kel3DBagRep), kRed, At(0, 0, 3));
    part->FillDisplayList(keeper->m_Kept);
    m_Viewpoint->AddRep(keeper.Get());
    RurSGOccurrenceHook& hook = RurSGOccurrenceHook::Of(*part);
    hook.Edit<RurSGAttributesFeature>().m_State = RurSGAttributesFeature::eHidden;
    EXPECT_EQ(Look(2), (Rows{"..", ".."}));
    hook.Edit<RurSGAttributesFeature>().m_State = 0;
    EXPECT_EQ(Look(2), (Rows{"RR", "RR"}));
    hook.Edit<RurSGAttributesFeature>().m_AttributesB = kGreen;
    Place(*part, At(1, 0, 3));
    EXPECT_EQ(Look(2), (Rows{".G", ".G"}));
    // The part covers x from 1 to 3. Doubled by the world scale it would begin at 2, outside this
    // picture of two columns; a linked part ignores the scale and keeps its place in the right
    // column.
    hook.Edit<RurSGMatrixFeature>().m_State = RurSGMatrixFeature::eLinked;
    m_Viewpoint->SetWorldScale(2, 1, 1);
    EXPECT_EQ(Look(2), (Rows{".G", ".G"})) << "linked parts keep their size";
    m_Adjust = CutOpen;
    // The part lies at z = 3 and the section at 2, so nothing is left of it.
    EXPECT_EQ(Look(2), (Rows{"..", ".."}));
}

// It may draw them for many frames.
TEST_F(HostPictureTest, PartsThatAHostHasCulledItselfAreSeenAsTheyAreNow) {
    // Its entry draws the list of an inner viewpoint that isn't part of the support. That list is
    // filled once, by the culling render below, and used again in each later picture.
    struct Culler : KelRep {
        void FillDisplayList(KelPooledDisplayList& displayList) const override {
            const auto draw = [this](KelDrawRender& render) {
                render.DrawDLL(m_Inner->GetFilledDisplayList(), eDLVolume);
            };
            displayList.m_Entries[eDLVolume].push_back({0, nullptr, draw});
        }
        const KelReference<Kel3DViewpoint> m_Inner = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    };
    const auto culler = KelReference<Culler>::Adopt(new Culler);
    const Part part = AddSquare(*Bag::Adopt(new Kel3DBagRep), kRed, At(0, 0, 3));
    culler->m_Inner->AddRootRep(part.Get());
    list<KelViewpoint> viewpoints;
    viewpoints.Append(culler->m_Inner.Get());
    // This one pass fills the list that the culler draws. The changes of colour, place and section
    // come after it without another pass, so they have to be taken from the part when it is drawn.
    KelCullingRender(nullptr).Draw(viewpoints);
    m_Viewpoint->AddRep(culler.Get());
    EXPECT_EQ(Look(2), (Rows{"RR", "RR"}));
    RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>().m_AttributesB = kGreen;
    Place(*part, At(1, 0, 3));
    EXPECT_EQ(Look(2), (Rows{".G", ".G"}));
    m_Adjust = CutOpen;
    EXPECT_EQ(Look(2), (Rows{"..", ".."}));
}

// Indices from 4 upwards point beyond the four vertices of the mesh. What uses one of them has to
// disappear by itself, without taking along the valid triangles beside it.
TEST_F(HostPictureTest, WhatNeedsAVertexThatItsMeshDoesNotHaveIsLeftOut) {
    const Part part = AddSquare(*m_Root, kRed, {{4, 0, 0}, {0, 4, 0}, {0, 0, 1}, {1, 1, 0}});
    part->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0});
    // Of the three triangles only 0, 1, 2 is complete, the lower right half of the square.
    part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 6, 5, 6, 7};
    // A fan turns around its first index. The triangle 3, 6, 0 falls out and 3, 0, 2 remains, the
    // upper left half, so the square is whole only if the fan goes on after the gap.
    part->m_Fans.emplace_back(std::vector<uint16_t>{3, 6, 0, 2});
    part->m_Edges = std::vector<uint16_t>{3, 4, 5, 6};
    part->m_Markers = std::vector<uint16_t>{4};
    AddSquare(*m_Root, kGreen, At(6, 6, 0));  // whose vertices may lie behind them in memory
    m_ViewMode |= eKelViewEdges;
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        EXPECT_EQ(Look(), (Rows{"......GG", "......GG", "........", ".RRRR...", ".RRRR...", ".RRRR...",
                                ".RRRR...", "........"}))
            << mode;
    }
}

TEST_F(HostPictureTest, FacesAreLitWhateverTheirNormals) {
    const Part part = AddSquare(*m_Root, kRed, At(0, 0, 0));
    auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
    look.m_AttributesA = vGfxAttrib::eOpenSurface | vGfxAttrib::eOwnColor;
    // With this winding the fronts look down, away from the viewer, while the normals of the first
    // round look up. As the surface is open, it is still seen from this side.
    part->m_Triangles = std::vector<uint16_t>{0, 2, 1, 0, 3, 2};  // the other way round than these normals
    for (const uint32_t viewMode : {m_ViewMode, uint32_t{eKelViewWireframe}}) {
        m_ViewMode = viewMode;
        // Besides a proper normal there is one without length, which cannot be normalised, and one
        // that isn't a number. The face has to appear fully lit with each of them.
        for (const float z : {1.0f, 0.0f, NAN}) {
            part->m_Vertices.Set(KelVizVertexBuffer::eNormals, {0, 0, z, 0, 0, z, 0, 0, z, 0, 0, z});
            EXPECT_EQ(Look(2), (Rows{"RR", "RR"})) << viewMode << " " << z;
        }
    }
}

// Without normals the direction of a face has to come from its positions. With edges of 2e-12
// their cross product is 4e-24 long, and the square of that, 1.6e-47, is below what a float can
// hold; with 1e12 the square is above it.
TEST_F(HostPictureTest, AMeshWithoutNormalsIsLitInEveryUnit) {
    const Part part = AddPart(*m_Root, kRed);
    part->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 2, 0, 0, 2, 2, 0, 0, 2, 0});
    part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3};
    for (const double unit : {1e-12, 1.0, 1e12}) {
        Place(*part, {{unit, 0, 0}, {0, unit, 0}, {0, 0, unit}, {0, 0, 0}});
        // The camera grows with the part, so the square fills the same two by two pixels in each
        // unit.
        m_Adjust = [&](KelSupport&) {
            m_Viewpoint->SetFocusDistance(static_cast<float>(unit));
            m_Viewpoint->Set({unit, unit, 100 * unit}, {0, 0, -1}, {0, 1, 0});
        };
        EXPECT_EQ(Look(2), (Rows{"RR", "RR"})) << unit;
    }
}

// The material replaces the part's colour while the mode has eKelViewMaterials. In the transparent
// modes the result must not depend on the colour beneath the material, hence the two values tried
// there.
TEST_F(HostPictureTest, MaterialsAreUpToTheViewMode) {
    const Part part = AddSquare(*m_Root, kRed, At(0, 0, 0));
    const auto green = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    green->m_PropertiesActivation = 1;
    green->m_Colors[KelGraphicMaterial::eDiffuse][1] = 1;
    green->m_Coefficients[KelGraphicMaterial::eDiffuse] = 0.9f;
    const auto application = Cover(*part, *green);
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        m_ViewMode = eKelViewShading | eKelViewMaterials;
        EXPECT_EQ(Look(2), (Rows{"GG", "GG"}));
        for (const uint32_t transparent : {eKelViewTransparent, eKelViewTranslucent}) {
            m_ViewMode = eKelViewShading | eKelViewMaterials | transparent;
            // Red comes last on purpose: it stays on the part and is what the plain shading below,
            // without materials, has to show.
            for (const uint32_t hidden : {0xFFu, kRed}) {
                RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>().m_AttributesB = hidden;
                EXPECT_EQ(Look(2), (Rows{"gg", "gg"})) << "black is seen through it";
            }
        }
        m_ViewMode = eKelViewShading;
        EXPECT_EQ(Look(2), (Rows{"RR", "RR"}));
    }
}

// Both orders are tried. In the lower pair the nearer part is added last, in the upper pair first,
// and where they overlap, at (2, 2) and (5, 5), the one with the larger z is expected.
TEST_F(HostPictureTest, NearerPartsHideFartherOnes) {
    AddSquare(*m_Root, kRed, At(1, 1, 0));
    AddSquare(*m_Root, kGreen, At(2, 2, 1));
    AddSquare(*m_Root, kRed, At(5, 5, 1));
    AddSquare(*m_Root, kGreen, At(4, 4, 0));
    EXPECT_EQ(Look(), (Rows{"........", ".....RR.", "....GRR.", "....GG..", "..GG....", ".RGG....",
                            ".RR.....", "........"}));
}

// Three squares at z = 0 overlap at (2, 2) and (3, 3). Depth cannot decide there, so the order in
// the scene does: green covers the first red one and is covered by the second.
TEST_F(HostPictureTest, OfPartsInOnePlaneTheLastOfTheSceneIsSeen) {
    AddSquare(*m_Root, kRed, At(1, 1, 0));
    AddSquare(*m_Root, kGreen, At(2, 2, 0));
    AddSquare(*m_Root, kRed, At(3, 3, 0));
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        EXPECT_EQ(Look(6), (Rows{"......", "...RR.", "..GRR.", ".RGG..", ".RR...", "......"}));
    }
}

// Here the earlier part wins, unlike with plain faces in one plane. Both solids are cut at z = 2,
// their caps overlap from 3 to 5, and the red one keeps that place.
TEST_F(HostPictureTest, OfEqualSolidsTheLaterOneDoesNotTakeTheCap) {
    AddBox(*m_Root, kRed, {1, 1, 0}, {5, 5, 4});
    m_Adjust = [this](KelSupport& support) {
        CutOpen(support);
        // This frame shows the red box alone. The green one then joins a scene that has been drawn
        // already, and the section has to take it in without giving it the cap.
        support.Draw();
        AddBox(*m_Root, kGreen, {3, 3, 0}, {7, 7, 4});
    };
    EXPECT_EQ(Look(), (Rows{"........", "...GGGG.", "...GGGG.", ".RRRRGG.", ".RRRRGG.", ".RRRR...",
                            ".RRRR...", "........"}));
}

// Both boxes are cut at the same height, so the cap of the blue glass lies in the plane of the red
// one. The four pixels over the inner box must stay pure red, without a tint of blue.
TEST_F(HostPictureTest, GlassLeavesTheCapsOfOpaquePartsInItAsTheyAre) {
    AddBox(*m_Root, kRed, {2, 2, 0}, {6, 6, 4});
    AddBox(*m_Root, 0x0000FF80, {0, 0, 0}, {8, 8, 4});
    m_Adjust = CutOpen;
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        EXPECT_EQ(Look()[3].substr(2, 4), "RRRR") << mode;
    }
}

// The part is one mesh of two closed boxes, one inside the other. The eye at z = 100 is inside the
// outer one, which reaches up to 110, so the count of faces along a ray starts within the body.
TEST_F(HostPictureTest, APartIsCappedBeforeABodyInItWhenTheEyeIsInItToo) {
    const Part part = AddPart(*m_Root, kRed);
    std::vector<float> corners;
    std::vector<uint16_t> triangles;
    for (const float size : {240.0f, 120.0f}) {  // from -370 to 110, and to -10
        for (const int corner : {0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                                 2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5}) {
            // No corner is shared: each index is simply the next number, and a vertex is appended
            // for it.
            triangles.push_back(static_cast<uint16_t>(triangles.size()));
            for (const int axis : {0, 1, 2}) {
                // The bit of the corner for this axis picks the side. Along z the boxes are moved
                // down by 130, which gives 240 - 130 = 110 and 120 - 130 = -10 as their tops.
                corners.push_back((corner >> axis & 1 ? size : -size) - (axis == 2 ? 130.0f : 0));
            }
        }
    }
    part->m_Vertices.Set(KelVizVertexBuffer::ePositions, corners);
    part->m_Triangles = triangles;
    // This green body lies between the section at 2 and the top of the inner box at -10, within
    // the solid part of the red one. The cap at 2 is nearer to the eye and has to hide it.
    AddBox(*m_Root, kGreen, {-90, -90, -6}, {98, 98, -5});
    m_Adjust = [this](KelSupport& support) {
        CutOpen(support);
        m_Viewpoint->SetProjectionType(eKelProjectionConic);
    };
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        EXPECT_EQ(Look(), Rows(kSide, "RRRRRRRR")) << mode;
    }
}

TEST_F(HostPictureTest, ACapIsSeenBeforeWhatLiesRightBehindIt) {
    // The depth range now spans about 100000 units, while the inner box ends 0.03 below the
    // section. That is 3e-7 of the range, little more than a few steps of a 24 bit depth.
    AddSquare(*m_Root, kGreen, At(0, 0, -1e5));  // between it and the eye, depths of neighbours differ little
    for (const uint32_t alpha : {0xC0, 0xFF}) {
        AddBox(*m_Root, 0x0000FF00 | alpha, {0, 0, 0}, {8, 8, 4});
        // The top at 1.97 stays just below the cut at 2, so this box isn't cut itself and must
        // vanish under the cap of the blue one.
        AddBox(*m_Root, 0xFF000000 | alpha, {2, 2, 0}, {6, 6, 1.97});
        m_Adjust = CutOpen;
        for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
            m_Viewpoint->SetPLMViewMode(mode);
            EXPECT_EQ(Look()[3].substr(2, 4), "BBBB") << mode << ' ' << alpha;
        }
    }
}

// The boxes share the plane x = 30 and are seen at a slant. Where their caps touch, a pixel that
// neither of them fills would show the background or an inner wall, so no letter but R and G is
// allowed.
TEST_F(HostPictureTest, CapsMeetWithoutDots) {
    constexpr int kWidth = 60;
    AddBox(*m_Root, kRed, {-90, -90, 0}, {30, 90, 4});
    AddBox(*m_Root, kGreen, {30, -90, 0}, {90, 90, 4});
    m_Adjust = [this](KelSupport& support) {
        CutOpen(support);
        m_Viewpoint->Set({130, 69, 102}, {-1, -0.39, -1}, {0, 0, 1});
    };
    const Rows picture = Look(kWidth);
    for (const std::string& row : picture) {
        EXPECT_EQ(row.find_first_not_of("RG"), std::string::npos) << testing::PrintToString(picture);
    }
}

// The two sheets lie at z = 0 in the scene, but their meshes are rotated and 100000 units away.
// Floats near 80000 are 1/128 apart, so the rounding differs between the sheets, whose corners
// differ, and could make them change places from pixel to pixel.
TEST_F(HostPictureTest, OfGlassInOnePlaneTheSamePartIsSeenFirstEverywhere) {
    // Far from the origin of the meshes, whose coordinates are rounded there.
    constexpr double kFar = 1e5;
    constexpr double kSine = 0.6;
    constexpr double kCosine = 0.8;
    for (const int i : {0, 1}) {
        const Part sheet = AddPart(*m_Root, i == 0 ? 0xFF0000C0 : 0x00FF00C0);
        std::vector<float> corners;
        for (const auto& [x, y] : {std::pair(-1, -1 - i), {9, -1 - i}, {9, 9 + 2 * i}, {-1, 9 + 2 * i}}) {
            corners.push_back(static_cast<float>(x));
            corners.push_back(static_cast<float>(kCosine * y + kSine * kFar));
            corners.push_back(static_cast<float>(kCosine * kFar - kSine * y));
        }
        sheet->m_Vertices.Set(KelVizVertexBuffer::ePositions, corners);
        sheet->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3};
        // Undoes the rotation and the shift: kSine and kCosine satisfy 0.36 + 0.64 = 1, so y comes
        // back as y and z becomes kFar - kFar = 0.
        Place(*sheet, {{1, 0, 0}, {0, kCosine, kSine}, {0, -kSine, kCosine}, {0, 0, -kFar}});
    }
    const Rows picture = Look();
    // Which of the two sheets is seen first is left open. The other pixels are compared with the
    // corner, so it only has to be the same one everywhere.
    EXPECT_NE(picture[0][0], '.');
    EXPECT_EQ(picture, Rows(kSide, std::string(kSide, picture[0][0])));
}

// The edges of the green box lie one unit below a nearly opaque blue pane. They have to be blended
// under the pane like the faces; drawn after it, they would show as green lines.
TEST_F(HostPictureTest, EdgesAreSeenThroughTheGlassBeforeThem) {
    const Bag parts = Bag::Adopt(new Kel3DBagRep);
    AddBox(*parts, 0x00FF00E0, {1, 1, 0}, {6, 6, 1});
    AddSquare(*parts, 0x0000FFE0, {{4, 0, 0}, {0, 4, 0}, {0, 0, 1}, {0, 0, 2}});
    m_Root->AddChild(parts.Get());
    m_ViewMode |= eKelViewEdges;
    const Rows expected(kSide, "BBBBBBBB");
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        EXPECT_EQ(Look(), expected) << mode;
    }
    // The bag moves from the main view to the second one, so the first scene is empty and the pane
    // is sorted with the edges in the further view alone.
    m_Root->RemoveChild(parts.Get());
    m_Second->AddRootRep(parts.Get());
    EXPECT_EQ(Look(), expected) << "in a further view";
}

TEST_F(HostPictureTest, EdgesAreSeenThroughGlassOfMoreTrianglesThanAreSortedAtOnce) {
    AddBox(*m_Root, 0x00FF00E0, {1, 1, 0}, {6, 6, 1});
    const Part glass = AddSquare(*m_Root, 0x0000FFE0, {{4, 0, 0}, {0, 4, 0}, {0, 0, 1}, {0, 0, 2}});
    std::vector<uint16_t> triangles = {0, 1, 2, 0, 2, 3};
    // 3 << 19 indices make 524288 triangles. The added ones are 0, 0, 0 and have no area, so they
    // cost sorting but leave the picture of the first two as it is.
    triangles.resize(3 << 19);  // the others cover nothing
    glass->m_Triangles = triangles;
    m_ViewMode |= eKelViewEdges;
    EXPECT_EQ(Look(), Rows(kSide, "BBBBBBBB"));
}

// The second box is drawn once in the ordinary way and once in a pass of the host. Both pictures
// must be equal, so the black edges have to lie on the faces by the same rule in either pass.
TEST_F(HostPictureTest, EdgesLieOnTheirFacesInPassesOfTheHost) {
    AddBox(*m_Root, 0x00FF00E0, {-1, -1, 0}, {1, 1, 1});
    const Part part = AddBoxes(*m_Root, 0xFFFFFFE0, {{{4, 4, 0}, {6, 6, 1}}});
    RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>().m_FlagsForRender =
        RurSGAttributesFeature::eColorAndBlackEdges;
    m_ViewMode |= eKelViewEdges;
    const Rows expected = Look();
    constexpr CustomPassFilter kOwn = {1};
    // The filter of the part and that of the pass below have to match, as this is what brings the
    // part into the pass.
    RurSGOccurrenceHook::Of(*part).Edit<RurSGRenderPropBitfield>().m_CustomPassFilters = {kOwn};
    CustomPassRenderSGDesc pass;
    pass.m_CustomFilters = {kOwn};
    pass.m_Sorting = CustomPassRenderSGDesc::eBackToFront;
    pass.m_Effect = "NESceneEffectEx";
    pass.m_EffectTechnique = "Transparent";
    pass.m_EffectPass = "Default";
    const auto passes = std::make_shared<CustomPassManager>();
    constexpr size_t kAfterTransparentParts = 5;
    // The manager gets the address of a local variable, so pass has to live until the last picture
    // has been drawn. The map of filters is updated afterwards, when the pass is in its place.
    passes->m_Passes[kAfterTransparentParts] = {&pass};
    passes->UpdateCustomFiltersMap();
    m_Adjust = [&](KelSupport& support) { support.GetLetter()->m_Settings.m_CustomPassManager = passes; };
    EXPECT_EQ(Look(), expected);
}

// Both squares lie in the plane z = 0.7 * y but have different corners, from -1.3 to 10.1 and from
// -0.9 to 8.9. Their depths may differ by rounding in a pixel, and yet the glass has to lie over
// the red face in all of them.
TEST_F(HostPictureTest, GlassOnAFaceIsWholeInAFurtherViewToo) {
    const auto getPlace = [](double from, double size) {  // in one plane, which leans
        return Kel4x4Matrix{{size, 0, 0}, {0, size, 0.7 * size}, {0, 0, 1}, {from, from, 0.7 * from}};
    };
    const Bag root = Bag::Adopt(new Kel3DBagRep);
    AddSquare(*root, kRed, getPlace(-1.3, 5.7));
    AddSquare(*root, 0x0000FFE0, getPlace(-0.9, 4.9));
    m_Second->AddRootRep(root.Get());
    EXPECT_EQ(Look(), Rows(kSide, "BBBBBBBB"));
}

// The scene is drawn first without the decal, and that picture, changed in four pixels, is what is
// expected with it. The box of the decal reaches the other parts too, so glass, open surfaces,
// markers and edges must all stay as they were.
TEST_F(HostPictureTest, ADecalCoversItsPartAndNoOther) {
    AddSquare(*m_Root, 0x0000FF80, At(3, 3, 2));
    AddSquare(*m_Root, kRed, At(2, 2, 1));
    const Part open = AddSquare(*m_Root, kGreen, At(1, 1, 0));
    RurSGOccurrenceHook::Of(*open).Edit<RurSGAttributesFeature>().m_AttributesA =
        vGfxAttrib::eOpenSurface | vGfxAttrib::eOwnColor;
    // Half transparent before the red one, and drawn by the host: blended twice it would be blue.
    const Part marker = AddPart(*m_Root, 0x0000FF80);
    marker->m_Vertices.Set(KelVizVertexBuffer::ePositions, {2.5f, 2.5f, 3});
    marker->m_Markers = std::vector<uint16_t>{0};
    // Takes the marker out of the retained scene, so both ways of drawing meet in one picture.
    marker->SetObservable(0);
    // Glass with edges, behind other glass.
    AddBox(*m_Root, 0xFF0000E0, {6, 1, 0}, {8, 3, 1});
    AddSquare(*m_Root, 0x0000FFE0, At(6, 1, 2));
    m_ViewMode |= eKelViewEdges;
    const Rows without = Look();

    const Part carrier = AddSquare(*m_Root, kGreen, At(6, 6, 0));
    const Decal decal(*m_Root, *carrier, {0, 0, 255});
    Rows expected = without;
    // The carrier covers x and y from 6 to 8, which are the last two columns of the two upper
    // rows.
    expected[0].replace(6, 2, "BB");
    expected[1].replace(6, 2, "BB");
    EXPECT_EQ(Look(), expected);
}

// Four red squares side by side, three with a decal of their own. The boxes overlap, each reaching
// 10 units around its part, so a wrong pairing would show as a wrong letter in the bottom row.
TEST_F(HostPictureTest, EachPartShowsItsOwnDecal) {
    const Part first = AddSquare(*m_Root, kRed, At(0, 0, 0));
    const Part second = AddSquare(*m_Root, kRed, At(2, 0, 0));
    const Part third = AddSquare(*m_Root, kRed, At(4, 0, 0));
    AddSquare(*m_Root, kRed, At(6, 0, 0));
    const Decal blue(*m_Root, *first, {0, 0, 255}, 1);
    const Decal green(*m_Root, *second, {0, 255, 0}, 2);
    const Decal white(*m_Root, *third, {255, 255, 255}, 3);
    const auto look = [this] { return Look()[7]; };
    EXPECT_EQ(look(), "BBGGWWRR");
    // One part leaves the retained scene while its neighbours stay, then all of them are drawn by
    // the host. The pairing of parts and decals must survive both steps.
    second->SetObservable(0);
    EXPECT_EQ(look(), "BBGGWWRR") << "the host draws one";
    m_Viewpoint->SetPLMViewMode(1);
    EXPECT_EQ(look(), "BBGGWWRR") << "the host draws all";
    // For this part the background mode set below decides about the colour, so yellow is expected
    // and not the blue of its decal.
    RurSGOccurrenceHook::Of(*first).Edit<RurSGAttributesFeature>().m_FlagsForRender =
        RurSGAttributesFeature::eOtherSpace;
    m_Adjust = [](KelSupport& support) {
        support.GetLetter()->m_Settings.m_Background3DViewMode =
            eKelBackgroundSurfaces | eKelBackgroundIsOther;
    };
    EXPECT_EQ(look(), "YYGGWWRR") << "the first one has the colour of the other space";
}

TEST_F(HostPictureTest, ADecalMayHaveAPhysicalMaterial) {
    // Declared before the decal, whose material gets a bare pointer to it, and so destroyed after
    // it.
    const std::unique_ptr<KelIPhysicalMaterial> physical(Driver_CreatePhysicalMaterial(nullptr));
    const Part part = AddSquare(*m_Root, kRed, At(0, 0, 0));
    Decal decal(*m_Root, *part, {});
    // Two units wide around (1, 1), the box covers the square exactly. The left texel, blue, falls
    // on the left column and the green one on the right column.
    decal.m_Projector.m_Matrix = {{2, 0, 0}, {0, 2, 0}, {0, 0, 2}, {1, 1, 0}};
    const auto image = KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(2, 1, RGB_8BIT));
    std::ranges::copy(std::array<uint8_t, 6>{0, 0, 255, 0, 255, 0}, image->GetPixels());
    physical->SetFloat3Texture(VPM::ParameterFloat3::Type::diffuse, image.Get());
    physical->SetFloat3TextureMode(VPM::ParameterFloat3::Type::diffuse, 1);
    decal.m_Material->m_MatType = KelGraphicMaterial::ePhysical;
    decal.m_Material->m_PhysicalMaterial = physical.get();
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        EXPECT_EQ(Look(2), (Rows{"BG", "BG"})) << mode;
    }
}

// Here no part of the scene shows the decal: the drawing pushes it around its own red face. The
// other part merely gives the decal an owner and lies at y = 6, outside this small picture.
TEST_F(HostPictureTest, ARepThatDrawsItselfMayPushDecals) {
    const Part other = AddSquare(*m_Root, kRed, At(0, 6, 0));
    Decal decal(*m_Root, *other, {0, 0, 255});
    Kel3DFaceGP face;
    KelVizVertexBuffer vertices;
    vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 2, 0, 0, 2, 2, 0, 0, 2, 0});
    face.m_VertexBuffer = &vertices;
    face.m_Data = KelReference<KelViz3DFace>::Adopt(
        new KelViz3DFace(HostFace{.m_Triangles = {0, 1, 2, 0, 2, 3}}.MakeBlock()));
    Draw(
        [&](KelDrawRender& render) {
            constexpr float kAsItIs[] = {0, 0, 0, 1};
            render.SetColor(1, 0, 0, 1);
            // The last argument is identity as a quaternion, with the real part at the end, and
            // the offset before it is zero. The push has to be matched by the pop after the face,
            // or later drawing would get the decal as well.
            render.PushDecal(&decal.m_Projector, decal.m_Material.Get(), {}, kAsItIs);
            render.Draw3DFace(face);
            render.PopDecal(&decal.m_Projector);
        },
        eDLVolume);
    EXPECT_EQ(Look(2), (Rows{"BB", "BB"}));
}

// Each entry switches on one setting that sends the picture another way before it is shown. The
// scene is a half transparent blue square on black, so a way that loses the blending or draws it
// twice changes the small letter.
TEST_F(HostPictureTest, EffectsLetThePictureThrough) {
    struct Settings {
        KelSupportSettings& m_Support;
        l_KelSupportSettings& m_Letter;
        RurQualityData& m_Quality;
        KelRurInfiniteEnvironmentExtendedData& m_Environment;
    };
    static constexpr struct {
        const char* m_Name;
        // Lambdas without captures convert to this function pointer, so an entry can reach the
        // settings only through its argument.
        void (*m_SwitchOn)(const Settings&);
    } kEffects[] = {
        {"FXAA", [](const Settings& s) { s.m_Quality.m_PostAntiAliasingMode = 1; }},
        {"TAA", [](const Settings& s) { s.m_Quality.m_PostAntiAliasingMode = 2; }},
        {"supersampling", [](const Settings& s) { s.m_Quality.m_SupersamplingMode = 2; }},
        {"lower resolution",
         [](const Settings& s) {
             s.m_Letter.m_Downsampling = {RurDownsamplingInfo::eLanczos, 0.5f};
         }},
        {"HDR",
         [](const Settings& s) {
             s.m_Environment.m_HDRMode = 2;
             s.m_Environment.m_Effects.m_ToneMapping = KelRurToneMappingReinhardData();
         }},
        {"multisampled colour processing",
         [](const Settings& s) {
             s.m_Quality.m_MSAASampleCount = 4;
             s.m_Environment.m_ColorProcessing = 1;
         }},
        {"depth of field",
         [](const Settings& s) {
             s.m_Quality.m_DepthOfFieldAllowed = 1;
             s.m_Environment.m_Effects.m_DOF = KelRurDOFBokehData();
         }},
        {"one of the host's, in fewer pixels",
         [](const Settings& s) {
             KelRurEffectData& effect = s.m_Environment.m_Effects.m_CustomEffects.emplace_back();
             effect.m_Enabled = effect.m_RepeatCount = 1;
             effect.m_MaterialFile = "PostEffect_FilterFireFly";
             effect.m_Layouts[0].m_Scale = 0.5f;
         }},
        {"motion blur", [](const Settings& s) { s.m_Environment.m_Effects.m_CameraMotion = 0.5f; }},
        {"weighted transparency", [](const Settings& s) { s.m_Support.m_TransparencyMode = 2; }},
        {"sorted transparency", [](const Settings& s) { s.m_Support.m_TransparencyMode = 4; }},
        {"anaglyph", [](const Settings& s) { s.m_Support.m_StereoMode = 5; }},
        {"unknown transparency", [](const Settings& s) { s.m_Support.m_TransparencyMode = 3; }},
        {"multisampled transparency in images",
         [](const Settings& s) {
             // This changes the shared capabilities of the process and isn't taken back here. An
             // entry added after this one would run with it.
             vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(
                 vCapabilitiesManager::eOrderIndependentTransparency, true);
             s.m_Support.m_TransparencyMode = 4;
             s.m_Quality.m_MSAASampleCount = 4;
         }},
    };
    // Fills the picture; it is brighter when it hides what lies behind or is drawn twice.
    AddSquare(*m_Root, 0x0000FF80, {{9, 0, 0}, {0, 9, 0}, {0, 0, 1}, {-8, -8, 0}});
    for (const auto& effect : kEffects) {
        // A new environment each time, and a new support in Look, so that the settings of one
        // entry don't add up with those of the next.
        KelRurInfiniteEnvironment environment;
        m_Adjust = [&](KelSupport& support) {
            l_KelSupportSettings& letter = support.GetLetter()->m_Settings;
            letter.m_Environment = &environment;
            effect.m_SwitchOn({support.m_Settings, letter, letter.m_StaticQuality, *environment.m_Data});
        };
        EXPECT_EQ(Look(2), (Rows{"bb", "bb"})) << effect.m_Name;
    }
}

// With 180 degrees the cone of the spot is the whole space, while 179 is just an ordinary wide
// cone. The special value must not make the face darker or brighter than its neighbour does.
TEST_F(HostPictureTest, ALampThatShinesAllAroundIsAsBrightAsOthers) {
    AddSquare(*m_Root, kRed, At(0, 0, 0));
    for (const float cutOff : {179.0f, 180.0f}) {
        const auto lamp = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
        lamp->m_Type = Kel3DLightSourceRep::eSpot;
        lamp->m_Diffuse = {1, 1, 1};
        lamp->m_Position = {1, 1, 100};
        lamp->m_Direction = {0, 0, -1};
        lamp->m_SpotCutOff = cutOff;
        KelRurLightSourceManager lights;
        lights.AddLight(lamp.Get());
        EXPECT_EQ(Look(2), (Rows{"RR", "RR"})) << cutOff;
    }
}

// The host hands over one traced picture and the support draws further frames without a new one.
// The test goes through what may happen meanwhile: changed blending, an effect, something on top,
// another size, tracing switched off and on, and both stereo modes.
TEST_F(HostPictureTest, APictureOfTheHostsRayTracerStaysUntilTheNextOne) {
    const Part part = AddSquare(*m_Root, 0x0000FFFF, At(0, 0, 0));
    KelRurInfiniteEnvironment environment;
    KelRurSupportRayTracer rayTracer;
    rayTracer.m_Activated = true;
    rayTracer.m_RefreshModes.fill(KelRurSupportRayTracer::ePushTexture);
    const auto handOver = [&rayTracer](int channel, int eye = 0) {
        KelPixelImage picture(1, 1, RGBA_8BIT);
        // One channel of 200 with an alpha of 128. Multiplied with its alpha it gives about 100, a
        // small letter; taken as it is, it stays at 200, a capital one.
        picture.GetPixels()[channel] = 200;
        picture.GetPixels()[3] = 128;
        rayTracer.m_Results[eye] = {RurTextureFactory::CreateTexture(&picture, false, false), 1};
        // Marks the picture of this eye as new. The value -1, written after each draw, means that
        // nothing new has come, so the following frames depend on what the support has kept.
        rayTracer.m_IDsToRefresh[eye] = eye;
    };
    m_Adjust = [&](KelSupport& support) {
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        settings.m_Environment = &environment;
        settings.m_ViewerType = eKelViewerEnvironment;
        settings.m_RayTracer = &rayTracer;
        settings.m_RayTracing = true;
        settings.m_RayTracingProperties.m_Compositing = 1;
        const auto show = [&] {
            support.Draw();
            rayTracer.m_IDsToRefresh.fill(-1);
            return ReadRows(support, 2, 2);
        };
        for (const uint32_t mode : {1, 2}) {
            settings.m_RayTracingProperties.m_Mode = mode;
            support.SetUpdatePassAlgoFlag(1);
            handOver(1);
            // The first two frames aren't looked at. If the result were blended with the former
            // frame instead of a clean one, the third would have another brightness.
            show();
            show();
            EXPECT_EQ(show(), (Rows{"gg", "gg"})) << "darkened by the background in each frame";
            settings.m_RayTracingProperties.m_PremultipliedAlpha = 1;
            // Changed settings of the tracer take effect when the passes are built anew, which
            // this flag asks for. The kept picture has to survive that.
            support.SetUpdatePassAlgoFlag(1);
            EXPECT_EQ(show(), (Rows{"GG", "GG"})) << "as bright as it is";
            settings.m_RayTracingProperties.m_PremultipliedAlpha = 0;
            support.SetUpdatePassAlgoFlag(1);
            handOver(0);
            EXPECT_EQ(show(), (Rows{"rr", "rr"}));
            environment.m_Data->m_Effects.m_Vignetting.emplace();
            support.OnAmbianceModified();
            EXPECT_EQ(show(), (Rows{"rr", "rr"})) << "with an effect";
            m_Viewpoint->GetOnTopRepList().Append(part.Get());
            EXPECT_EQ(show(), (Rows{"BB", "BB"})) << "on top";
            m_Viewpoint->GetOnTopRepList().Remove(part.Get());
            // The view is now 2 by 1 pixels, so the kept picture no longer fits its size and
            // nothing is expected. After the size has been restored a new picture is handed over.
            m_Viewpoint->SetGLViewport(0, 0, 2, 1);
            EXPECT_EQ(show(), (Rows{"..", ".."})) << "another size";
            m_Viewpoint->SetGLViewport(0, 0, 2, 2);
            environment.m_Data->m_Effects.m_Vignetting.reset();
            handOver(0);
            EXPECT_EQ(show(), (Rows{"rr", "rr"}));
            // A picture from before the tracing was switched off is out of date once it is
            // switched on again, so it must not come back.
            for (const bool isOn : {false, true}) {
                settings.m_RayTracing = isOn;
                support.SetUpdatePassAlgoFlag(1);
                show();
            }
            EXPECT_EQ(show(), (Rows{"..", ".."})) << "of an earlier tracing";
        }

        vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(vCapabilitiesManager::eSinglePassStereo,
                                                                   true);
        support.m_Settings.m_StereoMode = 1;
        for (const bool isSinglePass : {false, true}) {
            // The two eyes get different channels, red for eye 0 and green for eye 1. Whether they
            // are drawn one after the other or at once, neither may get the picture of the other.
            settings.m_SinglePassStereoRequest = isSinglePass;
            support.SetUpdatePassAlgoFlag(1);
            handOver(0, 0);
            handOver(1, 1);
            show();
            EXPECT_EQ(ReadRows(support, 2, 2, 2), (Rows{"rr", "rr"})) << "left eye";
            EXPECT_EQ(ReadRows(support, 2, 2, 3), (Rows{"gg", "gg"})) << "right eye";
        }
    };
    // The checks are all in m_Adjust, so the returned rows are of no interest.
    Look(2);
}

// The ground lies at z = -1 around (4.5, 3.5), which is the centre of the pixel in column 4 of the
// fifth row. There the blue grid lines cross, and the red square at z = 0 hides the part of the
// ground behind it.
TEST_F(HostPictureTest, AGroundWithItsGridLiesBelowTheParts) {
    KelRurInfiniteEnvironment environment;
    KelRurPlaneEnvExtendedData& ground = ShowGround(environment, 3);
    ground.m_PlacementMode = 5;
    ground.m_PlaneOrigin = {4.5, 3.5, -1};
    AddSquare(*m_Root, kRed, At(4, 4, 0));
    m_Adjust = [&environment](KelSupport& support) {
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        settings.m_Environment = &environment;
        settings.m_ViewerType = 1;
        // The box of the scene is given by hand, three units wide around the origin of the ground.
        // With it the green area is three pixels wide, from column 3 to column 5.
        settings.m_BoxMinimum = {3, 2, 0};
        settings.m_BoxMaximum = {6, 5, 0};
    };
    EXPECT_EQ(Look(), (Rows{"........", "........", "....RR..", "...GRR..", "..BBBBB.", "...GBG..",
                            "....B...", "........"}));

    // From below it isn't seen, and hides nothing of what is drawn after it.
    ground.m_PlaneOrigin = {4.5, 3.5, 1};
    // The plane is now above the parts and looks away from the viewer. Had it left depths behind,
    // the transparent square, which is drawn later and lies below it, would be missing.
    ground.m_PlaneNormal = {0, 0, -1};
    AddSquare(*m_Root, 0x0000FF80, At(2, 4, 0));
    EXPECT_EQ(Look(), (Rows{"........", "........", "..bbRR..", "..bbRR..", "........", "........",
                            "........", "........"}));
}

TEST_F(HostPictureTest, AGroundIsTheSameOnMobilePlatforms) {
    KelRurInfiniteEnvironment environment;
    ShowGround(environment, 9);
    m_Adjust = [&](KelSupport& support) {
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        settings.m_Environment = &environment;
        settings.m_ViewerType = 1;
        settings.m_BoxMinimum = {-15, -15, 0};
        settings.m_BoxMaximum = {15, 15, 0};
        // The camera looks down at the origin at 45 degrees, so the grid runs into the distance
        // and a difference in how the lines are computed would show.
        m_Viewpoint->Set({0, -50, 50}, {0, 1, -1}, {0, 1, 1});
    };
    const Rows expected = Look(40);
    // Set after the first picture, so the same ground is drawn once with the usual capabilities
    // and once with the reduced ones. The setting belongs to the process and isn't restored here.
    vCapabilitiesManager::GetInstance()->SetMaxOpenGLVersionSupported(1);
    EXPECT_EQ(Look(40), expected);
}

// The plane keeps what lies beyond x = 2. The red square from 1 to 3 therefore keeps column 2,
// while the green one, whose filter names no planes, stays whole although it crosses the same
// plane.
TEST_F(HostPictureTest, ClippingPlanesCut) {
    constexpr float point[] = {2, 0, 0};
    constexpr float normal[] = {1, 0, 0};
    RurSGClippingPlanes& planes = RurSGOccurrenceHook::Of(*m_Root).EditScene().m_ClippingPlanes;
    const uint32_t cut = planes.CreateCollection(this);
    planes.AddClippingPlane(cut, point, normal);
    const Part part = AddSquare(*m_Root, kRed, At(1, 1, 0));
    // Creating planes in the scene doesn't cut anything by itself; a part is cut when its filter
    // has the id of the collection.
    RurSGOccurrenceHook::Of(*part).Edit<RurSGFilterFeature>().m_Planes.m_Id = cut;
    AddSquare(*m_Root, kGreen, At(1, 5, 0));
    EXPECT_EQ(Look(), (Rows{"........", ".GG.....", ".GG.....", "........", "........", "..R.....",
                            "..R.....", "........"}));
}

// The sign of the distance from the plane doesn't depend on the length of the normal, but its
// value is four times as large here. The cut at x = 5 has to stay sharp and in place, so one
// column of the box remains.
TEST_F(HostPictureTest, ThePlanesNormalMayHaveAnyLength) {
    AddBox(*m_Root, kGreen, {0, 5, 0}, {6, 7, 1});
    m_Adjust = [](KelSupport& support) {
        auto& planes = support.m_Settings.m_ClippingPlanes;
        planes.m_Count = 1;
        planes.m_Points[0] = {5, 0, 0};
        planes.m_Normals[0] = {4, 0, 0};
    };
    EXPECT_EQ(Look(), (Rows{"........", ".....G..", ".....G..", "........", "........", "........",
                            "........", "........"}));
}

// The plane keeps what lies beyond x = 5. The red square from 1 to 3 is wholly on the other side,
// so it is either gone or, if it is spared, complete. The green one loses its left column in both
// cases.
TEST_F(HostPictureTest, ASectionSparesPartsThatStayUncut) {
    AddSquare(*m_Root, kGreen, At(4, 5, 0));
    const Part uncut = AddSquare(*m_Root, kRed, At(1, 1, 0));
    m_Adjust = [](KelSupport& support) {
        support.m_Settings.m_ClippingPlaneMode = eKelClippingSparesUncut;
        auto& planes = support.m_Settings.m_ClippingPlanes;
        planes.m_Count = 1;
        planes.m_Points[0] = {5, 0, 0};
        planes.m_Normals[0] = {1, 0, 0};
    };
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        for (const uint32_t isUncut : {0, 1}) {
            // Both values are tried on the same part and in this order, so the part must also come
            // back after it has been cut away. The flag of the first property is set each time;
            // only the value of the second one varies.
            auto& annotation = RurSGOccurrenceHook::Of(*uncut).Edit<RurSGAnnotationValueFeature>();
            annotation.m_Value.m_Properties[0x1000].m_IsOverloaded = true;
            annotation.m_Value.m_Properties[0x2000].m_Value = isUncut;
            const char* const row = isUncut != 0 ? ".RR....." : "........";
            EXPECT_EQ(Look(), (Rows{"........", ".....G..", ".....G..", "........", "........", row, row,
                                    "........"}));
        }
    }
}

// Cut at 3.5, the green box shows a cap that hides the red box within it, faces and edges alike.
// The edges add a pixel beyond the faces: the one at x = 7 fills column 7, and the one at y = 6
// the second row.
TEST_F(HostPictureTest, ASectionHidesTheEdgesBehindIt) {
    AddBox(*m_Root, kGreen, {1, 1, 0}, {7, 6, 4});
    AddBox(*m_Root, kRed, {3, 3, 1}, {5, 5, 3});
    AddBox(*m_Root, 0x0000FFFF, {0, 7, 0}, {3, 8, 1});
    m_Adjust = [](KelSupport& support) {
        support.m_Settings.m_ClippingPlaneMode = 1;
        auto& planes = support.m_Settings.m_ClippingPlanes;
        planes.m_Count = 1;
        planes.m_Points[0] = {0, 0, 3.5f};
        planes.m_Normals[0] = {0, 0, -1};
    };
    m_ViewMode = eKelViewShading | eKelViewEdges;
    EXPECT_EQ(Look(), (Rows{"BBBB....", ".GGGGGG.", ".GGGGGGG", ".GGGGGGG", ".GGGGGGG", ".GGGGGGG",
                            ".GGGGGGG", "........"}));
}

// Their lower edges run along the border of the section, which covers the pixels on its upper and right side.
TEST_F(HostPictureTest, WallsInAFloorPlanHaveWholeOutlines) {
    AddBox(*m_Root, kGreen, {-1, -1, -1}, {9, 9, 0});
    // The edge at 5.7 falls into column 5, whose centre, 5.5, is covered by the cap as well; the
    // edge at 1.7 falls into column 1, which the cap leaves free. The black outline has to be seen
    // on both sides, so it must win over the cap where they meet.
    const Part wall = AddBoxes(*m_Root, kRed, {{{1.7, 1.7, 0}, {5.7, 5.7, 3}}});
    RurSGOccurrenceHook::Of(*wall).Edit<RurSGAttributesFeature>().m_FlagsForRender =
        RurSGAttributesFeature::eColorAndBlackEdges;
    m_ViewMode |= eKelViewEdges;
    m_Adjust = CutOpen;
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        EXPECT_EQ(Look(), (Rows{"GGGGGGGG", "GGGGGGGG", "G.....GG", "G.RRR.GG", "G.RRR.GG", "G.RRR.GG",
                                "G.....GG", "GGGGGGGG"}));
    }
}

// Whether they run close to its border or, seen from near, lead away from there. They are two pixels wide.
TEST_F(HostPictureTest, EdgesBelowASectionStayHidden) {
    m_ViewMode |= eKelViewEdges;
    const auto look = [this](const std::vector<Box>& boxes) {
        // The part exists for one picture and is taken out again below, since the two calls expect
        // different solids and would otherwise see both.
        const Part part = AddBoxes(*m_Root, kRed, boxes);
        auto& attributes = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
        attributes.m_AttributesA |= 4 << 8 | 2 << 12 | 1 << 18;
        attributes.m_FlagsForRender = RurSGAttributesFeature::eColorAndBlackEdges |
                                      RurSGAttributesFeature::eThickness | RurSGAttributesFeature::eLineType;
        const Rows rows = Look();
        m_Root->RemoveChild(part.Get());
        return rows;
    };
    m_Adjust = CutOpen;
    // The edges at 1 and 7 blacken two pixels on either side of the border, which leaves four red
    // ones. Those of the lower box, at 2 and 6, would take one more pixel on each side and have to
    // stay hidden below the cap.
    EXPECT_EQ(look({{{1, 1, 0}, {7, 7, 3}}, {{2, 2, -1}, {6, 6, 0}}}),
              (Rows{"........", "........", "..RRRR..", "..RRRR..", "..RRRR..", "..RRRR..", "........",
                    "........"}));
    m_Adjust = [this](KelSupport& support) {
        CutOpen(support);
        m_Viewpoint->SetProjectionType(eKelProjectionConic);
        m_Viewpoint->SetFieldAngle(12.529f);  // 8 units at the section
        // The eye is 18 units above the section, and 18 times the tangent of 12.529 degrees is 4,
        // half of the picture. The lower edges at z = -20 appear nearer to the middle than the
        // border, so they would cross the red area if the cap let them through.
        m_Viewpoint->Set({4, 4, 20}, {0, 0, -1}, {0, 1, 0});
    };
    EXPECT_EQ(look({{{1, 1, -20}, {7, 7, 3}}}), (Rows{"........", ".RRRRRR.", ".RRRRRR.", ".RRRRRR.",
                                                      ".RRRRRR.", ".RRRRRR.", ".RRRRRR.", "........"}));
}

// Both planes pass through (0.5, 0, 0), and what lies below both of them is kept, so they meet in
// a ridge along x - y = 0.5. In the bottom row, at y = 0.5, the pixel at 0.5 is on one side of it
// and the others are on the other, which gives one capital letter and three small ones.
TEST_F(HostPictureTest, TheCornerBetweenTwoSectionsIsSeen) {
    AddBox(*m_Root, kRed, {0, 0, -20}, {4, 4, 20});
    for (const int count : {1, 2}) {
        m_Adjust = [&](KelSupport& support) {
            support.m_Settings.m_ClippingPlaneMode = eKelClippingCaps;
            auto& planes = support.m_Settings.m_ClippingPlanes;
            planes.m_Count = count;
            planes.m_Points[0] = planes.m_Points[1] = {0.5f, 0, 0};
            planes.m_Normals[0] = {-2, 2, -1};  // it looks to the lower right
            planes.m_Normals[1] = {2, -2, -1};
        };
        // With one plane the whole picture is a single section and has one shade. The ridge has to
        // appear as soon as the second one is counted.
        EXPECT_EQ(Look(4), count == 1 ? Rows(4, "RRRR") : (Rows{"RRRR", "RRRr", "RRrr", "Rrrr"}));
    }
}

// On a plate that ends in the section, only what is cut has one. Without the faces it is all that is seen.
TEST_F(HostPictureTest, SectionsHaveOutlines) {
    // The outline is set to blue, so it can be told from the red section and from the black
    // background.
    m_Adjust = [](KelSupport& support) {
        CutOpen(support);
        support.GetLetter()->m_Settings.m_GPUSectionProfile = 1;
        support.GetLetter()->m_Settings.m_GPUSectionProfileAttributes.m_Color = {0, 0, 1, 0};
    };
    // The post reaches from 1 to 3 and is really cut at 2. The plate of the second case ends
    // exactly at 2, so its top lies in the section without being cut, and no outline may run along
    // its border.
    const Box post = {{1.5, 1.5, 1}, {5.5, 5.5, 3}};
    const std::pair<std::vector<Box>, Rows> cases[] = {
        {{post},
         {"........", "........", ".BBBBB..", ".BRRRB..", ".BRRRB..", ".BRRRB..", ".BBBBB..", "........"}},
        {{{{0, 0, 0}, {8, 8, 2}}, post},
         {"RRRRRRRR", "RRRRRRRR", "RBBBBBRR", "RBRRRBRR", "RBRRRBRR", "RBRRRBRR", "RBBBBBRR", "RRRRRRRR"}},
    };
    for (const auto& [boxes, rows] : cases) {
        const Part part = AddBoxes(*m_Root, kRed, boxes);
        Rows outlines = rows;
        // Without the faces the same picture is expected with the red pixels emptied, which leaves
        // the blue ones.
        for (std::string& row : outlines) {
            std::ranges::replace(row, 'R', '.');
        }
        for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
            m_Viewpoint->SetPLMViewMode(mode);
            EXPECT_EQ(Look(), rows) << mode;
            // The flag is switched on for one picture and back by the second exclusive or, so that
            // the next round starts with the faces again.
            m_ViewMode ^= eKelViewHiddenLines;
            EXPECT_EQ(Look(), outlines) << mode;
            m_ViewMode ^= eKelViewHiddenLines;
        }
        m_Root->RemoveChild(part.Get());
    }
}

TEST_F(HostPictureTest, ASectionInAFaceTakesItsOutlineAlong) {
    // A green wall well below the part. Where the part has been cut away this wall is seen, so
    // leftovers of the plate would show against it.
    AddSquare(*m_Root, kGreen, {{4, 0, 0}, {0, 4, 0}, {0, 0, 1}, {0, 0, -5}});
    RurSGClippingPlanes& planes = RurSGOccurrenceHook::Of(*m_Root).EditScene().m_ClippingPlanes;
    const uint32_t cut = planes.CreateCollection(this);
    constexpr float point[] = {0, 0, 0};
    constexpr float normal[] = {0, 0, 1};
    planes.AddClippingPlane(cut, point, normal);
    // The plane keeps what is above z = 0, which is just where the plate ends and the post begins.
    // The post remains, with edges that add column 6 and the second row, while the plate's outline
    // at 1 and 7 has to go with it.
    const Part plateWithPost = AddBoxes(*m_Root, kRed, {{{1, 1, -1}, {7, 7, 0}}, {{2, 2, 0}, {6, 6, 1}}});
    RurSGOccurrenceHook::Of(*plateWithPost).Edit<RurSGFilterFeature>().m_Planes.m_Id = cut;
    m_ViewMode |= eKelViewEdges;
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        EXPECT_EQ(Look(), (Rows{"GGGGGGGG", "GGRRRRGG", "GGRRRRRG", "GGRRRRRG", "GGRRRRRG", "GGRRRRRG",
                                "GGGGGGGG", "GGGGGGGG"}))
            << mode;
    }
}

TEST_F(HostPictureTest, ASectionInAFaceOfGlassLeavesNoSheetOfIt) {
    // The right half begins exactly at the section and lies above it, so it is cut away. Its lower
    // face is in the plane of the section and could survive as a thin red sheet over columns 4 to
    // 7.
    AddBoxes(*m_Root, 0xFF0000C0, {{{0, 0, 0}, {4, 8, 2}}, {{4, 0, 2}, {8, 8, 3}}});
    m_Adjust = CutOpen;
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        EXPECT_EQ(Look(), Rows(kSide, "RRRR....")) << mode;
    }
}

TEST_F(HostPictureTest, AMarkEndsWithWhatASectionInAFaceTakesAway) {
    // The left box ends at z = 2 from below and the right one starts there, so the section takes
    // away the right half. The mark on the part must end with it: four blue pixels in the bottom
    // row, not eight.
    const Part part = AddBoxes(*m_Root, kRed, {{{0, 0, 0}, {4, 4, 2}}, {{4, 0, 2}, {8, 4, 3}}});
    m_Viewpoint->GetHighlightRepList().Append(part.Get());
    m_Adjust = [](KelSupport& support) {
        CutOpen(support);
        KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
        look.m_ScanOn = 1;
        look.m_ScanColor = {0, 0, 255, 255};
        look.m_ScanIntensity = 1;
    };
    for (const uint32_t mode : {0u, uint32_t{eKelViewTransparent}}) {
        // The first round adds nothing and the second adds the transparent mode, which stays set;
        // so the order of the two values matters.
        m_ViewMode |= mode;
        EXPECT_EQ(std::ranges::count(Look()[7], 'B'), 4) << mode;
    }
    // Emptied while the part is still alive, as the fixture's viewpoint outlives the part.
    m_Viewpoint->GetHighlightRepList().Clear();
}

// The planes come from the scene, while the support only says whether sections get caps. They are
// set on the root and have to reach the parts below it, which have no filter of their own.
TEST_F(HostPictureTest, TheSupportsModeCapsSectionsOfTheScene) {
    constexpr float point[] = {0, 0, 0};
    constexpr float normal[] = {0, 0, -1};
    RurSGClippingPlanes& planes = RurSGOccurrenceHook::Of(*m_Root).EditScene().m_ClippingPlanes;
    const uint32_t cut = planes.CreateCollection(this);
    planes.AddClippingPlane(cut, point, normal);
    RurSGOccurrenceHook::Of(*m_Root).Edit<RurSGFilterFeature>().m_Planes.m_Id = cut;
    AddBox(*m_Root, kRed, {0, 0, -2}, {4, 4, 1});
    AddSquare(*m_Root, kGreen, At(1, 1, -1));  // in the box
    for (const uint32_t caps : {0u, uint32_t{eKelClippingCaps}}) {
        m_Adjust = [=](KelSupport& support) { support.m_Settings.m_ClippingPlaneMode = caps; };
        for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
            m_Viewpoint->SetPLMViewMode(mode);
            // Cut open at z = 0 without a cap, the box shows its inside with the green square in
            // the middle. With a cap the opening is closed, and both the inside and the square
            // disappear.
            EXPECT_EQ(Look(4), (caps != 0 ? Rows(4, "RRRR") : Rows{"RRRR", "RGGR", "RGGR", "RRRR"})) << mode;
        }
    }
}

// The square reaches from 1.75 to 3.75. It covers a quarter of column 1, which becomes dim, and
// three quarters of column 3, which stays bright. A single sample in the centre would leave column
// 1 empty.
TEST_F(HostPictureTest, SupersamplingCountsAllSamplesOfAPixel) {
    AddSquare(*m_Root, kRed, At(1.75, 3, 0));
    m_Adjust = [](KelSupport& support) {
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        // The static and the dynamic quality are set alike, so it doesn't matter which of them is
        // used for this frame.
        settings.m_StaticQuality.m_SupersamplingMode = settings.m_DynamicQuality.m_SupersamplingMode = 2;
    };
    EXPECT_EQ(Look(), (Rows{"........", "........", "........", ".rRR....", ".rRR....", "........",
                            "........", "........"}));
}

// Also in those lists that are drawn without a depth test, which takes another way.
TEST_F(HostPictureTest, ImagesLieOnWholePixels) {
    KelPixelImage image(2, 2, RGBA_8BIT);
    // Read from the lowest byte up, these are red, green, blue and white. The first row of the
    // image is its lower one, so red and green are expected below blue and white.
    const uint32_t pixels[] = {0xFF0000FF, 0xFF00FF00, 0xFFFF0000, 0xFFFFFFFF};
    std::memcpy(image.GetPixels(), pixels, sizeof(pixels));
    const auto drawing = KelReference<Drawing>::Adopt(new Drawing([&](KelDrawRender& render) {
        // The anchor isn't on a pixel border. It is taken to the nearest one, (3, 3), so that the
        // four texels fill four pixels without being mixed.
        constexpr float anchor[] = {3.4f, 2.8f};
        render.ImmediateDraw2DImagePixel(anchor, &image, 0, 0, 0);
    }));
    uint32_t supersampling = 0;
    m_Adjust = [&](KelSupport& support) {
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        settings.m_StaticQuality.m_SupersamplingMode = settings.m_DynamicQuality.m_SupersamplingMode =
            supersampling;
    };
    for (list<KelRep>* const reps : {&m_Viewpoint->GetRepList(), &m_Viewpoint->GetDialogRepList()}) {
        reps->Append(drawing.Get());
        // The loop counts with the variable that m_Adjust has captured by reference, so each
        // picture gets the next mode.
        for (supersampling = 0; supersampling < 3; ++supersampling) {
            EXPECT_EQ(Look(), (Rows{"........", "........", "........", "...BW...", "...RG...", "........",
                                    "........", "........"}));
        }
        reps->Clear();
    }
}

// As the centres of holes in a part's plane of symmetry do.
TEST_F(HostPictureTest, MarkersInASectionPlaneStay) {
    const Part part = AddPart(*m_Root, kGreen);
    std::vector<float> places;
    std::vector<uint16_t> markers;
    for (uint16_t i = 0; i < 16; ++i) {
        const float x = 0.3f + 0.46f * static_cast<float>(i);
        // The points satisfy y = 3x - 8 and so lie on the plane set below, since 3 * (x - 3) - (y
        // - 1) is 0 for them. In floats the result is a tiny number of either sign, and still none
        // of the markers may be cut off.
        places.insert(places.end(), {x, 3 * x - 8, 0});
        markers.push_back(i);
    }
    part->m_Vertices.Set(KelVizVertexBuffer::ePositions, places);
    part->m_Markers = markers;
    const Rows uncut = Look();
    m_Adjust = [](KelSupport& support) {
        auto& planes = support.m_Settings.m_ClippingPlanes;
        planes.m_Count = 1;
        planes.m_Points[0] = {3, 1, 0};
        planes.m_Normals[0] = {3, -1, 0};
    };
    EXPECT_EQ(Look(), uncut);
    // Without this, two empty pictures would count as equal. Some of the sixteen points lie
    // outside the picture, but not all.
    EXPECT_NE(uncut, Rows(kSide, "........"));
}

// The frame is drawn in steps, and the transparent part has to be in the last of them. It is seen
// in the left column, and the nearer red square hides it in the right one.
TEST_F(HostPictureTest, LargeAssembliesShowTheirTransparentParts) {
    AddSquare(*m_Root, 0x0000FF80, At(0, 0, 0));
    AddSquare(*m_Root, kRed, At(1, 0, 1));
    m_Adjust = DrawInPortions;
    EXPECT_EQ(Look(2), (Rows{"bR", "bR"}));
    // Right before a box, with a part so far away that the depths of both are nearly the same.
    AddBox(*m_Root, kGreen, {0, 0, -3}, {2, 2, -0.1});
    // The red square at -10000 stretches the depth range, so the gap of 0.1 between the glass and
    // the box becomes about a hundred thousandth of it. The glass must still lie over the box,
    // which turns blue on green into cyan.
    AddSquare(*m_Root, kRed, At(0, 0, -10000));
    EXPECT_EQ(Look(2), (Rows{"CR", "CR"}));
}

TEST_F(HostPictureTest, GlassIsSeenInItsOrderBesideGlassInWires) {
    AddBox(*m_Root, 0xFFFFFFFF, {0, 0, -6}, {2, 2, -5});
    AddBox(*m_Root, 0xFF0000C0, {0, 0, -4}, {2, 2, 2});
    // This third pane lies elsewhere and doesn't touch the pixel that is compared. It comes
    // between the red and the blue glass in the scene, so giving it another view mode could split
    // the list in which those two are sorted.
    const Part third = AddSquare(*m_Root, 0x00FF0080, At(5, 5, 0));
    AddBox(*m_Root, 0x0000FFC0, {0, 0, -1}, {2, 2, 1});
    // The letter in the lower left corner, where the white box, the red glass and the blue glass
    // inside it lie behind one another. It isn't written out, since only a change of it matters.
    const char expected = Look()[kSide - 1][0];
    auto& look = RurSGOccurrenceHook::Of(*third).Edit<RurSGAttributesFeature>();
    look.m_RepViewMode = eKelViewWireframe;
    look.m_ViewModeWord = RurSGAttributesFeature::eViewModeActive;
    m_ViewMode |= eKelViewByElement;
    EXPECT_EQ(Look()[kSide - 1][0], expected);
}

// The picture is mirrored around its middle, so x from 1 to 3 becomes 5 to 7. The fronts keep
// their sense: the plain square is still seen, and so is the one that its own matrix mirrors.
TEST_F(HostPictureTest, LeftHandedAxesMirrorThePictureAndNotTheSolids) {
    AddSquare(*m_Root, kRed, At(1, 1, 0));
    AddSquare(*m_Root, kGreen, At(3, 5, 0, -1));
    m_Viewpoint->SetIndirectAxisMode();
    EXPECT_EQ(Look(), (Rows{"........", ".....GG.", ".....GG.", "........", "........", ".....RR.",
                            ".....RR.", "........"}));
}

// For each stereo mode the scene is drawn eye by eye and then in a single pass, and the two
// pictures have to be equal. The last comparison makes sure that stereo had an effect at all.
TEST_F(HostPictureTest, EyesThatAreDrawnAtOnceSeeWhatEachWouldSee) {
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(vCapabilitiesManager::eSinglePassStereo, true);
    AddBox(*m_Root, kGreen, {1, 1, 0}, {7, 6, 4});
    AddSquare(*m_Root, kRed, At(3, 3, 5));
    const Rows fromTheMiddle = Look();
    for (const int mode : {1, 5}) {  // the left eye is seen, or both
        std::array<Rows, 2> pictures;
        for (const bool isSinglePass : {false, true}) {
            m_Adjust = [&](KelSupport& support) {
                support.m_Settings.m_StereoMode = mode;
                support.m_Settings.m_StereoValue = 2;
                support.GetLetter()->m_Settings.m_SinglePassStereoRequest = isSinglePass;
            };
            // The flag serves as the index: 0 for separate passes, 1 for the single one.
            pictures[isSinglePass] = Look();
        }
        EXPECT_EQ(pictures[0], pictures[1]) << mode;
        EXPECT_NE(pictures[0], fromTheMiddle) << mode;
    }
}

// The red square is 50 units nearer than the green one. It moves one pixel to the right for the
// left eye and one to the left for the right eye, while the green one at z = 0, from the second
// view, stays in place for both.
TEST_F(HostPictureTest, EachEyeHasAPictureOfAllViews) {
    AddSquare(*m_Root, kRed, At(3, 3, 50));
    const Bag other = Bag::Adopt(new Kel3DBagRep);
    AddSquare(*other, kGreen, At(0, 6, 0));
    m_Second->AddRootRep(other.Get());
    m_Adjust = [](KelSupport& support) {
        // With a frame drawn before stereo is switched on, the pictures for the eyes have to be
        // made in a support that is already in use.
        support.Draw();  // not yet in stereo
        support.m_Settings.m_StereoMode = 1;
        support.m_Settings.m_StereoValue = 2;
    };
    const Rows left = {"GG......", "GG......", "........", "....RR..",
                       "....RR..", "........", "........", "........"};
    const Rows right = {"GG......", "GG......", "........", "..RR....",
                        "..RR....", "........", "........", "........"};
    EXPECT_EQ(Look(), left);
    EXPECT_EQ(Look(kSide, 2), left);
    EXPECT_EQ(Look(kSide, 3), right);
}

TEST_F(HostPictureTest, ScissorsHold) {
    Draw([](KelDrawRender& render) {
        const auto fill = [&render] {
            // One line through the middle of each pixel row, so the fill would cover the whole
            // picture without a scissor.
            for (float y = 0.5f; y < kSide; ++y) {
                const float row[] = {0, y, 0, kSide, y, 0};
                render.ImmediateDraw3DLine(row, 2, 1, eTessNone);
            }
        };
        render.SetColor(0, 1, 0, 1);
        // The arguments are left, top, width and height, with rows counted from the top: columns 2
        // to 4 of the second and third row. The next rectangle reaches beyond the picture and is
        // expected to end at its border.
        render.SetScissor(2, 1, 3, 2);
        fill();
        render.SetScissor(6, 4, 9, 9);
        fill();
        render.UnsetScissor();
    });
    EXPECT_EQ(Look(), (Rows{"........", "..GGG...", "..GGG...", "........", "......GG", "......GG",
                            "......GG", "......GG"}));
}

// These shapes are flat drawing without depths, so the order of the calls decides alone. The last
// red square takes one of the four white pixels at (4, 4), which shows that the image is placed in
// this order too.
TEST_F(HostPictureTest, LaterDrawingLiesOverEarlier) {
    const auto fill = [](KelDrawRender& render, float x, float y, bool isRed) {
        const float square[] = {x, y, x + 4, y, x + 4, y + 4, x, y + 4};
        render.SetColor(isRed, !isRed, 0, 1);
        render.ImmediateDraw2DPolygon(square, 4, 1, 0, nullptr, nullptr, nullptr, eTessNone);
    };
    KelPixelImage image(2, 2, RGBA_8BIT);
    std::fill_n(image.GetPixels(), 16, uint8_t{255});
    Draw([&](KelDrawRender& render) {
        constexpr float anchor[] = {3, 3};
        fill(render, 0, 0, true);
        fill(render, 2, 2, false);
        render.ImmediateDraw2DImagePixel(anchor, &image, 0, 0, 0);
        fill(render, 4, 4, true);
    });
    EXPECT_EQ(Look(), (Rows{"....RRRR", "....RRRR", "..GGRRRR", "..GWRRRR", "RRGWWG..", "RRGGGG..",
                            "RRRR....", "RRRR...."}));
}

TEST_F(HostPictureTest, SurfacesMayShowTheirFrontsAlone) {
    for (const KelDLElementType type : {eDLSkin, eDLAlphaTest, eDLTranspar}) {
        // Each of the three list types draws into a row of its own, counted from eDLSkin, so a
        // missing row tells which list went wrong.
        const auto y = static_cast<float>(type - eDLSkin);
        const auto draw = [y](KelDrawRender& render) {
            const float front[] = {0, y, 1, y, 1, y + 1, 0, y + 1};
            // These corners run clockwise, in contrast to those of the front. With culling
            // switched on the square in column 1 must not appear in any of the three lists.
            const float back[] = {1, y, 1, y + 1, 2, y + 1, 2, y};
            render.SetColor(0, 1, 0, 1);
            render.SetBackFaceCullingMode(1);
            for (const float* const square : {front, back}) {
                render.ImmediateDraw2DPolygon(square, 4, 1, 0, nullptr, nullptr, nullptr, eTessNone);
            }
        };
        Draw(draw, type);
    }
    EXPECT_EQ(Look(3), (Rows{"G..", "G..", "G.."}));
}

// The announcement comes between two lines of one drawing. Both lines have to end in the same
// picture, and the frame counter has to be higher afterwards, so the new frame is put off but not
// lost.
TEST_F(HostPictureTest, AFrameAnnouncedWhileTheHostDrawsBeginsAfterIt) {
    const uint32_t former = vVolController::GetInstance()->GetFrameCount();
    Draw([](KelDrawRender& render) {
        const auto draw = [&](float y, bool isRed) {
            const float line[] = {0, y, 0, 2, y, 0};
            render.SetColor(isRed, !isRed, 0, 1);
            render.ImmediateDraw3DLine(line, 2, 1, eTessNone);
        };
        draw(0.5f, true);
        const list<KelGraphicWindow> windows;
        Driver_NotifyNewFrame(&windows);
        draw(1.5f, false);
    });
    EXPECT_EQ(Look(2), (Rows{"GG", "RR"}));
    EXPECT_GT(vVolController::GetInstance()->GetFrameCount(), former);
}

// Twelve floats are three channels for each of four corners, without alpha. The current colour is
// red and nearly transparent, so the pixel is white only if both its colour and its alpha are left
// out.
TEST_F(HostPictureTest, AQuadStripHasTheColorsItIsGiven) {
    Draw([](KelDrawRender& render) {
        constexpr float corners[] = {0, 0, 0, 1, 1, 0, 1, 1};
        const std::vector<float> colors(12, 0.6f);
        render.SetColor(1, 0, 0, 0.1f);
        render.ImmediateDraw2DQuadStrip(corners, 4, colors.data());
    });
    EXPECT_EQ(Look(1), (Rows{"W"}));
}

TEST_F(HostPictureTest, AllListsOfRepsAreDrawn) {
    const auto drawing = KelReference<Drawing>::Adopt(new Drawing([](KelDrawRender& render) {
        constexpr float line[] = {0, 0.5f, 0, 2, 0.5f, 0};
        render.SetColor(0, 1, 0, 1);
        render.ImmediateDraw3DLine(line, 2, 1, eTessNone);
    }));
    // One drawing is put into the four lists in turn. Clearing a list before the next is filled
    // makes sure that the line comes from the list being tried.
    for (list<KelRep>* const reps : {&m_Viewpoint->GetRepList(), &m_Viewpoint->GetFurtiveRepList(),
                                     &m_Viewpoint->GetDialogRepList(), &m_Viewpoint->GetOnTopRepList()}) {
        reps->Append(drawing.Get());
        EXPECT_EQ(Look(2), (Rows{"..", "GG"}));
        reps->Clear();
    }
}

TEST_F(HostPictureTest, DrawingAgainMakesNoNewMaterials) {
    Draw([](KelDrawRender& render) {
        constexpr float point[] = {1, 1, 0};
        render.ImmediateDraw3DMarker(point, 1, KelSymbolType(1));
    });
    m_Adjust = [](KelSupport& support) {
        const auto getMaterials = [] {
            // Weak pointers don't keep the materials alive. That they can still be locked after
            // two more frames shows that the materials themselves were kept and not made anew.
            std::vector<ONK::vWeakPtr<vMaterial>> materials;
            for (const vFrameRecord::Request& request : vRenderManager::GetFrameRecord().GetRequests()) {
                for (const vFrameRecord::Pass& pass : request.m_Passes) {
                    for (const vFrameRecord::Packet& packet : pass.m_Packets) {
                        materials.push_back(packet.m_Material);
                    }
                }
            }
            return materials;
        };
        support.Draw();
        const auto before = getMaterials();
        support.Draw();
        support.Draw();
        const auto after = getMaterials();
        // These checks end the lambda and not the test; they guard the loop, which uses one index
        // for both lists.
        ASSERT_FALSE(before.empty());
        ASSERT_EQ(after.size(), before.size());
        for (size_t i = 0; i < before.size(); ++i) {
            EXPECT_TRUE(before[i].Lock());
            EXPECT_EQ(after[i].Lock(), before[i].Lock());
        }
    };
    Look(2);
}

TEST_F(HostPictureTest, ViewsStayInTheirPartOfTheWindow) {
    for (int x = -8; x < 16; x += 2) {
        for (int y = -8; y < 16; y += 2) {
            AddSquare(*m_Root, x < 4 ? kRed : kGreen, At(x, y, 0));
        }
    }
    // The viewport is 2 pixels high and still shows 8 units, so a pixel is 4 units wide and four
    // of them reach from -4 to 12. The squares go farther than that on all sides, so drawing
    // outside the viewport would be seen.
    m_Viewpoint->SetGLViewport(3, 1, 4, 2);
    const Rows picture = {"........", "........", "........", "........",
                          "........", "...RRGG.", "...RRGG.", "........"};
    EXPECT_EQ(Look(), picture);
    // The same again with the large assembly steps, whose last one has to respect the viewport,
    // too.
    m_Adjust = DrawInPortions;
    EXPECT_EQ(Look(), picture);
}

// Whatever looks they have of their own.
TEST_F(HostPictureTest, PartsShowTheStateOfTheirAssembly) {
    // Three bags with one green part each. The state is set on the bag, yet it wins over the
    // part's own colour: the second part has the colour of the first state from the map and the
    // third isn't seen.
    const std::pair<double, uint32_t> states[] = {
        {0, 0}, {3, vGfxAttrib::eFirstState}, {6, vGfxAttrib::eHidden}};
    for (const auto& [x, state] : states) {
        const Bag bag = Bag::Adopt(new Kel3DBagRep);
        m_Root->AddChild(bag.Get());
        RurSGOccurrenceHook::Of(*bag).Edit<RurSGAttributesFeature>().m_AttributesA |= state;
        AddSquare(*bag, kGreen, At(x, 3, 0));
    }
    EXPECT_EQ(Look(), (Rows{"........", "........", "........", "GG.YY...", "GG.YY...", "........",
                            "........", "........"}));
}

// Parts of the retained scene and those that the host draws, cut or not.
TEST_F(HostPictureTest, TheWorldScaleActsOnAllPartsOnce) {
    // The plane keeps what lies beyond x = 1. The lower part from 0 to 2 is cut to 1 to 2 and then
    // doubled to 2 to 4. If the scale reached the part but not the plane, or acted twice, other
    // columns would be filled.
    constexpr float point[] = {1, 0, 0};
    constexpr float normal[] = {1, 0, 0};
    RurSGClippingPlanes& planes = RurSGOccurrenceHook::Of(*m_Root).EditScene().m_ClippingPlanes;
    const uint32_t cut = planes.CreateCollection(this);
    planes.AddClippingPlane(cut, point, normal);
    RurSGOccurrenceHook::Of(*AddSquare(*m_Root, kRed, At(0, 1, 0))).Edit<RurSGFilterFeature>().m_Planes.m_Id =
        cut;
    const Part part = AddSquare(*m_Root, kRed, At(2, 5, 0));
    Decal decal(*m_Root, *part, {0, 0, 255});
    // The box is given in the part's coordinates and covers 1 to 2 there. With the part at 2 that
    // is 3 to 4 in the scene and 6 to 8 after scaling, the two blue columns.
    decal.m_Projector.m_Matrix = {{1, 0, 0}, {0, 4, 0}, {0, 0, 4}, {1.5, 0, 0}};  // on its right half
    m_Viewpoint->SetWorldScale(2, 1, 1);
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        EXPECT_EQ(Look(), (Rows{"........", "....RRBB", "....RRBB", "........", "........", "..RR....",
                                "..RR....", "........"}));
    }
}

TEST_F(HostPictureTest, ObliqueViewsShowWhatLiesDeeperAside) {
    // The eye is at 100 and the focus distance 4, so z = 96 is the plane in which nothing is
    // shifted. The red square lies 2 units deeper and moves 2 * 1 to the right and 2 * 1.5 up, to
    // columns 3 and 4 and rows 2 and 3.
    AddSquare(*m_Root, kGreen, At(1, 1, 96));  // at the focus distance
    AddSquare(*m_Root, kRed, At(1, 1, 94));
    m_Viewpoint->SetProjectionDirection({-1, -1.5, -1});
    EXPECT_EQ(Look(), (Rows{"........", "........", "...RR...", "...RR...", "........", ".GG.....",
                            ".GG.....", "........"}));
}

// The second view has a root of its own, with its own collection of planes. The id in the filter
// belongs to that scene, so the planes must be looked up there: the part from 1 to 3 keeps only
// column 2.
TEST_F(HostPictureTest, ASecondViewShowsItsOwnScene) {
    AddSquare(*m_Root, kRed, At(1, 1, 0));
    const Bag other = Bag::Adopt(new Kel3DBagRep);
    AddSquare(*other, kGreen, At(5, 5, 0));
    const Part cut = AddSquare(*other, kGreen, At(1, 5, 0));
    constexpr float point[] = {2, 0, 0};
    constexpr float normal[] = {2, 0, 0};
    RurSGClippingPlanes& planes = RurSGOccurrenceHook::Of(*other).EditScene().m_ClippingPlanes;
    auto& filter = RurSGOccurrenceHook::Of(*cut).Edit<RurSGFilterFeature>();
    filter.m_Planes.m_Id = planes.CreateCollection(this);
    planes.AddClippingPlane(filter.m_Planes.m_Id, point, normal);
    m_Second->AddRootRep(other.Get());
    EXPECT_EQ(Look(), (Rows{"........", "..G..GG.", "..G..GG.", "........", "........", ".RR.....",
                            ".RR.....", "........"}));
}

// The main view is filled by a red square at z = 90, close to the eye. The corner view shows 8
// units on 4 pixels, so each green square there becomes a single pixel, and both have to be seen,
// although one lies as far away as 0.
TEST_F(HostPictureTest, NearPartsOfTheMainViewDoNotHideAnotherInTheCorner) {
    AddSquare(*m_Root, kRed, {{4, 0, 0}, {0, 4, 0}, {0, 0, 1}, {0, 0, 90}});
    AddSquare(*m_Root, kRed, At(0, 0, 0));
    const Bag other = Bag::Adopt(new Kel3DBagRep);
    AddSquare(*other, kGreen, At(6, 6, 90));
    AddSquare(*other, kGreen, At(2, 2, 0));
    m_Second->AddRootRep(other.Get());
    m_Second->SetGLViewport(0, 0, 4, 4);
    EXPECT_EQ(Look(), (Rows{"RRRRRRRR", "RRRRRRRR", "RRRRRRRR", "RRRRRRRR", "RRRGRRRR", "RRRRRRRR",
                            "RGRRRRRR", "RRRRRRRR"}));
}

// The two main scenes share a camera, so their depths can be compared: red at z = 0 hides green at
// -1 where they overlap. The green square at -1000 stretches the depth range of one view, which
// must not upset that comparison.
TEST_F(HostPictureTest, ViewsWithOneCameraHideEachOtherWhateverElseIsSeen) {
    AddSquare(*m_Root, kRed, At(1, 1, 0));
    const Bag other = Bag::Adopt(new Kel3DBagRep);
    AddSquare(*other, kGreen, At(2, 2, -1));
    AddSquare(*other, kGreen, At(5, 5, -1000));
    m_Second->AddRootRep(other.Get());
    const Bag compass = Bag::Adopt(new Kel3DBagRep);
    // This view has another camera, which shows 16 units, 2 to a pixel. The square at (0, 12)
    // becomes the single red pixel in the second row.
    AddSquare(*compass, kRed, At(0, 12, 0));
    const auto between = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    between->AddRootRep(compass.Get());
    between->SetFieldAngle(45);
    between->SetFocusDistance(kSide);
    between->Set({kSide, kSide, 100}, {0, 0, -1}, {0, 1, 0});
    // The view with the other camera is inserted before both of the others and then between them.
    // In either place it must not separate those two.
    for (const int place : {0, 1}) {
        m_Adjust = [&](KelSupport& support) { support.AddViewpoint(between.Get(), place); };
        EXPECT_EQ(Look(), (Rows{"........", "R....GG.", ".....GG.", "........", "..GG....", ".RRG....",
                                ".RR.....", "........"}))
            << place;
    }
}

// With four samples the second view lies over the first, so its green square wins at (2, 2)
// although it is farther away. With one sample both views share their depths and red wins.
TEST_F(HostPictureTest, AFurtherViewHasDepthsOfItsOwnWhileItHasSeveralSamples) {
    AddSquare(*m_Root, kRed, At(1, 1, 0));
    const Bag other = Bag::Adopt(new Kel3DBagRep);
    AddSquare(*other, kGreen, At(2, 2, -1));
    m_Second->AddRootRep(other.Get());
    for (const int samples : {4, 1}) {
        m_Adjust = [=](KelSupport& support) {
            // First a frame with the other number of samples, so that the support has to switch
            // from one way to the other.
            support.m_Settings.m_AAFactor = samples == 4 ? 1 : 4;
            support.Draw();
            support.m_Settings.m_AAFactor = samples;
        };
        EXPECT_EQ(Look()[5], samples == 4 ? ".RGG...." : ".RRG....") << samples;
    }
}

// One in a corner has the depths there; one with the main view's camera leaves that one's as they are.
TEST_F(HostPictureTest, PartsCanBePickedInFurtherViewsWithSeveralSamples) {
    AddSquare(*m_Root, kRed, At(5, 5, 0));
    const Bag other = Bag::Adopt(new Kel3DBagRep);
    AddSquare(*other, kGreen, At(2, 2, 0));
    m_Second->AddRootRep(other.Get());
    for (const float side : {4.0f, 0.0f}) {
        // A side of 0 leaves the view at the full size with the camera of the main one. With 4 it
        // is a corner view that shows 2 units a pixel, in which the green square becomes one
        // pixel.
        m_Second->SetGLViewport(0, 0, side, side);
        std::vector<float> depths(size_t{kSide} * kSide);
        m_Adjust = [&](KelSupport& support) {
            support.m_Settings.m_AAFactor = 4;
            support.Draw();
            void* const captured = support.CaptureDepth(1);
            // The depths are copied into the test's own vector, since the captured block has to be
            // given back with free.
            std::memcpy(depths.data(), captured, depths.size() * sizeof(float));
            std::free(captured);
        };
        const Rows rows = Look();
        std::string picked;
        for (size_t i = 0; i < depths.size(); ++i) {
            // The depths start with the lowest row and the letters with the upper one, so the row
            // is turned round: index 0 belongs to the last row.
            const char letter = rows[kSide - 1 - i / kSide][i % kSide];
            // A depth of 1 means that nothing was drawn there. The letters are gathered from the
            // bottom up, so the green pixel of the corner comes before the four red ones.
            picked += depths[i] < 1 ? std::string(1, letter) : "";
        }
        EXPECT_EQ(picked, side > 0 ? "GRRRR" : "RRRR");
    }
}

TEST_F(HostPictureTest, TextsStandAtTheirAnchors) {
    constexpr int kField = 40;  // of one anchor, which lies in its middle
    Draw([](KelDrawRender& render) {
        render.SetColor(0, 1, 0, 1);
        for (int anchor = eKelAnchorFirst; anchor <= eKelAnchorLast; ++anchor) {
            // Nine fields of 40 by 40 pixels, three in a row. Anchor 4, for example, stands at
            // (60, 60), the middle of the whole picture.
            const float point[] = {kField * (anchor % 3 + 0.5f), kField * (anchor / 3 + 0.5f), 0};
            render.ImmediateDraw3DAnnotationText(point, KelUnicodeString("H"), KelAnchorPoint{anchor}, 0, 0);
        }
    });
    const Rows rows = Look(3 * kField);
    for (int anchor = eKelAnchorFirst; anchor <= eKelAnchorLast; ++anchor) {
        // Around the middle of what is drawn, from the anchor
        int x = 0;
        int y = 0;
        int count = 0;
        for (int i = 0; i < kField * kField; ++i) {
            const int column = i % kField;
            const int row = i / kField;
            // The rows count from the top, the fields from the bottom. For anchor 4 the lowest row
            // of the field is 40 * 2 - 1 = 79.
            if (rows[static_cast<size_t>(kField * (3 - anchor / 3) - 1 - row)]
                    [static_cast<size_t>(kField * (anchor % 3) + column)] != '.') {
                x += column - kField / 2;
                y += row - kField / 2;
                ++count;
            }
        }
        ASSERT_GT(count, 10) << anchor;
        constexpr int kColumns[] = {1, 0, -1};
        constexpr int kRows[] = {1, 1, -1};  // on the line in the middle, too
        // x / count is the mean distance of the drawn pixels from the anchor. For the first column
        // of anchors the letter stands about 5 pixels to the right, for the last as far to the
        // left, for the middle one around it.
        EXPECT_NEAR(x / count, 5 * kColumns[anchor % 3], 2) << anchor;
        EXPECT_NEAR(y / count, 7 * kRows[anchor / 3], 4) << anchor;
    }
}

// The camera moves by fifths of a pixel, so the label begins at different fractions of one. Its
// letters have to be set on whole pixels, or they would be blurred in a new way each time.
TEST_F(HostPictureTest, ALabelLooksTheSameWhereverItBegins) {
    Draw([](KelDrawRender& render) {
        constexpr float point[] = {20, 20, 0};
        render.SetColor(1, 1, 0, 1);
        render.ImmediateDraw3DAnnotationText(point, "HHH", eKelAnchorCenter, 0, 8);
    });
    std::set<std::string> labels;  // from the first pixel to the last
    for (const double part : {0.0, 0.2, 0.4, 0.6, 0.8}) {
        m_Adjust = [&](KelSupport&) { m_Viewpoint->Set({20 + part, 20 + part, 100}, {0, 0, -1}, {0, 1, 0}); };
        std::string picture;
        for (const std::string& row : Look(40)) {
            picture += row;
        }
        // The rows are joined into one string and trimmed at both ends. This removes the place of
        // the label but keeps the distances between its pixels, so equal shapes give equal strings
        // and the set has one entry.
        const size_t first = picture.find_first_not_of('.');
        labels.insert(picture.substr(first, picture.find_last_not_of('.') + 1 - first));
    }
    EXPECT_EQ(labels.size(), 1u) << testing::PrintToString(labels);
}

// Also on glass, and where the y axis points down.
TEST_F(HostPictureTest, FreeTextsReadTheRightWayRound) {
    KelFreeTypeFace face("DejaVu Sans", 700, 0, 0, 20);
    KelFreeTypeTextFormat format;
    format.SetFace(&face);
    KelFreeTypeTextGP text;
    text.m_String = "F";
    text.m_TextFormat = &format;
    text.m_Position = {15, 20, 0};
    Draw([&](KelDrawRender& render) {
        KelGraphicAttributeSet green;
        green.m_RGB = {0, 255, 0};
        render.SetCurrentAttribute(green);
        render.ImmediateDrawFreeTypeText(&text);
    });
    const auto look = [&](double sight, double up) {
        // The eye is 100 units away from the plane of the text, opposite to the direction in which
        // it looks. With 1 and -1 it stands behind the text with y down, which turns the scene
        // around the x axis.
        m_Adjust = [&](KelSupport&) { m_Viewpoint->Set({20, 20, -100 * sight}, {0, 0, sight}, {0, up, 0}); };
        std::string picture;
        for (const std::string& row : Look(40)) {
            picture += row;
        }
        // Leaves the bright green pixels alone, so that neither soft rims nor the dark glass of
        // the last case affect the comparison.
        std::ranges::replace_if(
            picture, [](char letter) { return letter != 'G'; }, '.');
        return picture;
    };
    const std::string upright = look(-1, 1);
    EXPECT_GT(std::ranges::count(upright, 'G'), 50);
    EXPECT_EQ(look(1, -1), upright) << "from behind, with y down";
    // Reversing the joined rows turns the picture by 180 degrees, as the first pixel of the upper
    // row becomes the last of the lower one. So the text really is upside down here and isn't set
    // upright again.
    EXPECT_EQ(look(-1, -1), std::string(upright.rbegin(), upright.rend())) << "upside down";
    AddSquare(*m_Root, 0x000000B0, {{20, 0, 0}, {0, 20, 0}, {0, 0, 1}, {0, 0, 0}});
    EXPECT_EQ(look(-1, 1), upright) << "on glass";
}

TEST_F(HostPictureTest, SupersamplingLeavesLettersAndMarkersSharp) {
    Draw([](KelDrawRender& render) {
        constexpr float point[] = {10, 5, 0};
        // The marker stands between pixels on purpose. With more samples its borders would become
        // dim if it were treated like a surface, and the picture would differ from the plain one.
        constexpr float marker[] = {6.4f, 14.3f, 0};
        render.SetColor(0, 1, 0, 1);
        render.ImmediateDraw3DAnnotationText(point, "HE", eKelAnchorCenter, 0, 0);
        render.ImmediateDraw3DMarker(marker, 1, KelSymbolType(1));
    });
    const Rows plain = Look(20);
    m_Adjust = [](KelSupport& support) {
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        settings.m_StaticQuality.m_SupersamplingMode = settings.m_DynamicQuality.m_SupersamplingMode = 2;
    };
    EXPECT_EQ(Look(20), plain);
}

// The picture is computed with half as many pixels on each side and then enlarged. A line two
// pixels wide must therefore be one texel wide there, and two full rows are expected in the end.
TEST_F(HostPictureTest, LinesKeepTheirWidthAtALowerResolution) {
    Draw([](KelDrawRender& render) {
        constexpr float ends[] = {0, 3, 0, kSide, 3, 0};
        render.SetColor(0, 1, 0, 1);
        render.SetLineAttributes(2, 1);
        render.ImmediateDraw3DLine(ends, 2, 0, eTessNone);
    });
    m_Adjust = [](KelSupport& support) {
        support.GetLetter()->m_Settings.m_Downsampling = {RurDownsamplingInfo::eBlit, 0.5f};
    };
    EXPECT_EQ(std::ranges::count(Look(), std::string(kSide, 'G')), 2);
}

// Also where a pixel of the picture hasn't a whole number of texels.
TEST_F(HostPictureTest, MarkersKeepTheirSizeAtALowerResolution) {
    Draw([](KelDrawRender& render) {
        constexpr float point[] = {20, 20, 0};
        render.SetColor(0, 1, 0, 1);
        render.ImmediateDraw3DMarker(point, 1, KelSymbolType(13));
    });
    uint32_t mode = 0;
    m_Adjust = [&](KelSupport& support) {
        support.m_Settings.m_PointToPixelScale = 2;
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        // Forty pixels become thirty texels, so a pixel is three quarters of a texel and the size
        // of the marker has to be rounded somewhere.
        settings.m_Downsampling = {RurDownsamplingInfo::eBlit, 0.75f};
        settings.m_StaticQuality.m_SupersamplingMode = settings.m_DynamicQuality.m_SupersamplingMode = mode;
    };
    const auto count = [&] {
        int64_t texels = 0;
        for (const std::string& row : Look(40)) {
            texels += std::ranges::count(row, 'G');
        }
        return texels;
    };
    const int64_t plain = count();
    mode = 1;
    // Both counts are taken at the lower resolution, first without and then with supersampling.
    // They may differ by a fifth, which allows for rounding but not for a marker of half or double
    // size.
    EXPECT_NEAR(count(), plain, plain / 5);
}

// Those that are tested against depths: on a face and on their own box, in a national grid as at the origin.
TEST_F(HostPictureTest, TestedTextsAreWhole) {
    constexpr int kWidth = 60;
    // The drawing, the camera and the wall all read this one variable, by reference. Its fields
    // are filled before Look is called, so the three always agree about the place.
    struct {
        int style;
        double distance;
        uint32_t projection;
        bool isTested;
        KelMathPoint origin;
    } look;
    const Part wall = AddSquare(*m_Root, kRed, {});
    Draw([&](KelDrawRender& render) {
        constexpr float point[] = {0, 0, 0};
        render.SetColor(0, 0, 1, 1);
        render.PushMatrix(At(look.origin.x, look.origin.y, look.origin.z));
        render.SetZTestAnnotation(look.isTested);
        render.ImmediateDraw3DAnnotationText(point, "HHH", eKelAnchorCenter, 0, look.style);
        render.SetZTestAnnotation(false);
        render.PopMatrix(&render);
    });
    m_Adjust = [&](KelSupport&) {
        const KelMathPoint eye(0.3, 0.3, look.distance);
        m_Viewpoint->SetProjectionType(look.projection);
        m_Viewpoint->Set(look.origin + eye, {0, 0, -1}, {0, 1, 0});
    };
    const auto lookFrom = [&](bool isTested, const KelMathPoint& origin) {
        look.isTested = isTested;
        look.origin = origin;
        // The square of 2 units is enlarged to 400 and moved back by half, so the wall is centred
        // on the text and lies in its plane. The tested text would be partly swallowed by it if
        // its depth weren't handled.
        Place(*wall, {{200, 0, 0}, {0, 200, 0}, {0, 0, 1}, origin - KelMathPoint(200, 200, 0)});
        return Look(kWidth);
    };
    for (const int style : {0, 1, 8}) {
        for (const double distance : {11.0, 47.3}) {
            for (const uint32_t projection : {0u, 1u}) {
                look.style = style;
                look.distance = distance;
                look.projection = projection;
                // The text that isn't tested against depths serves as the model. The tested one
                // has to equal it at the origin and also far away.
                const Rows whole = lookFrom(false, {});
                EXPECT_EQ(lookFrom(true, {}), whole) << style << ' ' << distance << ' ' << projection;
                // Floats near 5e8 are 32 units apart and near 5e9 even 512, so camera and text are
                // right only if their difference is taken in doubles before it is rounded.
                EXPECT_EQ(lookFrom(true, {5e8, 5e9, 2000}), whole)
                    << style << ' ' << distance << ' ' << projection;
            }
        }
    }
}

// The text stands upright on the screen while the face is seen at 45 degrees, so the lower part of
// its box would dip behind the face. The row checked is the first one below the middle of the
// picture.
TEST_F(HostPictureTest, ABoxedTextOnAnInclinedFaceIsSeenDownToItsMiddle) {
    AddBox(*m_Root, kRed, {-99, -99, -9}, {99, 99, 0});
    Draw([](KelDrawRender& render) {
        constexpr float point[] = {0, 0, 0};
        render.SetColor(0, 0, 1, 1);
        render.ImmediateDraw3DAnnotationText(point, "HHH", eKelAnchorCenter, 0, 1);
    });
    m_Adjust = [this](KelSupport&) { m_Viewpoint->Set({0, -50, 50}, {0, 1, -1}, {0, 1, 1}); };
    const Rows picture = Look(60);
    EXPECT_NE(picture[30].find('B'), std::string::npos) << testing::PrintToString(picture);
}

// Inverting red gives cyan. The preselected parts take their look from entry 1 of the settings,
// and the second square shows that an unmarked part with the same colour stays as it is.
TEST_F(HostPictureTest, APreselectedPartMayBeInverted) {
    const Part part = AddSquare(*m_Root, kRed, At(1, 1, 0));
    AddSquare(*m_Root, kRed, At(5, 5, 0));
    m_Viewpoint->GetPrehighlightRepList().Append(part.Get());
    m_Adjust = [](KelSupport& support) {
        support.GetLetter()->m_Settings.m_HighlightRendering[1].m_Mode = 1;
    };
    EXPECT_EQ(Look(), (Rows{"........", ".....RR.", ".....RR.", "........", "........", ".CC.....",
                            ".CC.....", "........"}));
    m_Viewpoint->GetPrehighlightRepList().Clear();
}

// Of a leaf's soft rim, too, only what is seen is marked.
TEST_F(HostPictureTest, ASelectedLeafIsMarkedWithoutTheAirAroundIt) {
    AddSquare(*m_Root, kRed, At(0, 0, -1));
    const Part part = AddSquare(*m_Root, 0xFFFFFFFF, At(0, 0, 0));
    part->m_Vertices.Set(KelVizVertexBuffer::eUVs, {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0});
    // Two green texels, one with an alpha of 76 and one that is opaque. With the alpha test the
    // left one is dropped, and the red square behind shows there.
    constexpr uint8_t pixels[] = {0, 255, 0, 76, 0, 255, 0, 255};
    const auto image = KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(2, 1, RGBA_8BIT));
    std::ranges::copy(pixels, image->GetPixels());
    const auto leaf = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    leaf->m_TextureImage = image.Get();
    leaf->m_DimTextureImage = 2;
    leaf->m_TextureFunction = 1;
    leaf->m_AlphaTest = true;
    const auto application = Cover(*part, *leaf);
    EXPECT_EQ(Look(2), (Rows{"RG", "RG"}));
    m_Viewpoint->GetHighlightRepList().Append(part.Get());
    m_Adjust = [](KelSupport& support) {
        KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
        look.m_ScanOn = 1;
        look.m_ScanColor = {0, 0, 255, 255};
        look.m_ScanIntensity = 1;
    };
    // The mark fills what is seen of the part. Where the texture lets the red square through the
    // mark must stay away as well, instead of filling the whole square.
    EXPECT_EQ(Look(2), (Rows{"RB", "RB"}));
    // A transparent one has the same shape.
    RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>().m_AttributesB = 0xFFFFFF64;
    EXPECT_EQ(Look(2), (Rows{"RB", "RB"}));
    m_Viewpoint->GetHighlightRepList().Clear();
    for (const int function : {1, 3}) {
        leaf->m_TextureFunction = function;
        // The function is changed on a material that has been drawn already, so the change has to
        // be announced. The part is still transparent from above, hence green over red, which is
        // yellow, on its right half.
        leaf->NotifyModified();
        EXPECT_EQ(Look(2), (Rows{"RY", "RY"})) << function;
    }
}

// Their texture is green, but its left half isn't there.
TEST_F(HostPictureTest, EffectObjectsAreDrawnAsTheyDeclare) {
    const Installation files;
    AddSquare(*m_Root, kRed, At(0, 0, -1));
    const Part part = AddSquare(*m_Root, 0xFFFFFFFF, At(0, 0, 0));
    part->m_Vertices.Set(KelVizVertexBuffer::eUVs, {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0});
    // Both texels are green, but the left one has an alpha of 0. A shader that ignored its
    // declaration would show green there too, instead of the red square behind.
    constexpr uint8_t pixels[] = {0, 255, 0, 0, 0, 255, 0, 255};
    const auto image = KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(2, 1, RGBA_8BIT));
    std::ranges::copy(pixels, image->GetPixels());
    for (const std::string declaration : {"Transparent", "AlphaTest"}) {
        // The description is written under the name of what it declares and then loaded by that
        // path without the ending. The two rounds differ only in the declared property.
        files.Write("pzefx1/" + declaration + ".xml",
                    "{\"" + declaration + R"(": true, "Program": "Surface", "Textures": ["diffuseTexture"],
                    "ConstantBuffers": ["Lighting", "PointLights", "DirectionalLights", "SpotLights"]})");
        // The material gets the address of this object, so it is made anew in each round and
        // outlives the picture taken there.
        vZEFXEffect effect;
        ASSERT_EQ(effect.setFileName((files.GetPath() + "/resources/graphic/pzefx1/" + declaration).c_str()),
                  1);
        effect.SetParameterTexture(effect.getParameter("diffuseTexture"),
                                   RurTextureFactory::CreateTexture(image.Get(), false, false));
        const auto material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
        material->m_Shader = &effect;
        const auto application = Cover(*part, *material);
        EXPECT_EQ(Look(2), (Rows{"RG", "RG"})) << declaration;
    }
}

// The first two have bitmaps of 15 rows, more than the markers have pixels, the last one fewer.
TEST_F(HostPictureTest, MarkersHaveTheSameShapeEverywhere) {
    const struct {
        int m_Symbol;
        float m_Scale;
        Rows m_Shape;
    } symbols[] = {
        {17, 1, {"G", "GGGGG", "GG.G.GG", "G..G..G", "GGG.G.GGG", "G..G..G", "GG.G.GG", "GGGGG", "G"}},
        {19, 1, {"GGGGG", "G...G", "G...G", "G...G", "GGGGG"}},
        {5, 1.25f, {"GGG", "GGGGG", "GGGGGGG", "GGGGGGG", "GGGGGGG", "GGGGG", "GGG"}},
    };
    for (const auto& symbol : symbols) {
        m_Adjust = [&](KelSupport& support) { support.SetPointToPixelScale(symbol.m_Scale); };
        // The marker is moved by quarters of a pixel. Its place may be rounded, but its shape has
        // to be the same in all four positions.
        for (const float aside : {0.0f, 0.25f, 0.5f, 0.75f}) {
            const auto marker = KelReference<Drawing>::Adopt(new Drawing([&](KelDrawRender& render) {
                const float point[] = {8 + aside, 8 + aside, 0};
                render.SetColor(0, 1, 0, 1);
                render.ImmediateDraw3DMarker(point, 1, KelSymbolType(symbol.m_Symbol));
            }));
            m_Viewpoint->AddRep(marker.Get());
            Rows shape;
            for (const std::string& row : Look(16)) {
                // Each row is cut down to the stretch between its first and last green pixel, and
                // empty rows are left out. So only the shape is compared, not where it stands.
                if (const size_t first = row.find('G'); first != std::string::npos) {
                    shape.push_back(row.substr(first, row.rfind('G') + 1 - first));
                }
            }
            EXPECT_EQ(shape, symbol.m_Shape) << aside;
            m_Viewpoint->RemoveRep(marker.Get());
        }
    }
}

// What is transparent is black.
TEST_F(HostPictureTest, EnlargedImagesHaveNoDarkRim) {
    KelPixelImage image(4, 4, RGBA_8BIT);
    for (size_t row = 0; row < 4; ++row) {
        // A row has 4 pixels of 4 bytes. Green and alpha are set in its first pixel, so the image
        // is one opaque column beside three empty ones.
        uint8_t* const first = image.GetPixels() + 16 * row;
        first[1] = first[3] = 255;
    }
    Draw([&](KelDrawRender& render) {
        constexpr float anchor[] = {4, 4, 0};
        render.ImmediateDraw3DImagePixel(anchor, &image, 0, 0, 1);
    });
    // Four pixels become five, so the column is 1.25 pixels wide. Mixing its colour with the black
    // of the empty neighbour would darken the second column, but two bright ones are expected.
    m_Adjust = [](KelSupport& support) { support.SetPointToPixelScale(1.25f); };
    EXPECT_EQ(Look(), (Rows{"........", "........", ".GG.....", ".GG.....", ".GG.....", ".GG.....",
                            ".GG.....", "........"}));
}

// Also in the middle of the picture, where four pixels meet.
TEST_F(HostPictureTest, ASelectedMarkerKeepsItsShapeWithinItsOutline) {
    const auto marker = KelReference<Drawing>::Adopt(new Drawing([](KelDrawRender& render) {
        // The point (4, 4) is the corner of four pixels, so the rounding has to choose one of
        // them. The outline must use the same choice, or it would cover a row of the marker.
        const float point[] = {kSide / 2, kSide / 2, 0};
        render.SetColor(0, 1, 0, 1);
        render.ImmediateDraw3DMarker(point, 1, KelSymbolType(8));
    }));
    m_Viewpoint->AddRep(marker.Get());
    m_Viewpoint->GetHighlightRepList().Append(marker.Get());
    m_Adjust = [](KelSupport& support) {
        KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
        look.m_OutlineOn = 1;
        look.m_OutlineColor = {0, 0, 255, 255};
    };
    // The marker is 3 pixels wide and the outline adds 2 on each side, which makes 7.
    EXPECT_EQ(Look(), (Rows{"........", "BBBBBBB.", "BBBBBBB.", "BBGGGBB.", "BBGGGBB.", "BBGGGBB.",
                            "BBBBBBB.", "BBBBBBB."}));
    m_Viewpoint->GetHighlightRepList().Clear();
}

// It would have an outline on both sides. A rod whose faces are too thin to be seen keeps its colour.
TEST_F(HostPictureTest, ASelectedEdgeIsALineInTheColorOfTheOutline) {
    const Part part = AddSquare(*m_Root, kRed, Kel4x4Matrix());
    // The second and third vertices are 0.01 apart. The triangle that is added later is a sliver
    // that hits hardly any pixel centre, so at first and afterwards the part is seen by its edge.
    part->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 3.5f, 0, 8, 4.5f, 0, 8, 4.51f, 0});
    part->m_Triangles = {};
    part->m_Edges = std::vector<uint16_t>{0, 1};
    m_Viewpoint->GetHighlightRepList().Append(part.Get());
    m_ViewMode |= eKelViewEdges;
    m_Adjust = [](KelSupport& support) {
        KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
        look.m_OutlineOn = 1;
        look.m_OutlineColor = {0, 0, 255, 255};
    };
    EXPECT_EQ(Look(), (Rows{"........", "..BBBBBB", "BBBBBBBB", "BBBBBBBB", "BBBBBBBB", "BBBBBBBB",
                            "BBBBBB..", "........"}));
    part->m_Triangles = std::vector<uint16_t>{0, 1, 2};
    // The indices were changed directly in the mesh, so the hook has to be told; otherwise the
    // support has no sign that the geometry is new.
    RurSGOccurrenceHook::Of(*part).ReportGeometry();
    // With a face the part counts as a body: its edge keeps the red colour, and the blue outline
    // lies on both sides of it.
    EXPECT_EQ(Look(), (Rows{"........", "..BBBBBB", "BBBBBBBB", "BBBBRRRR", "RRRRBBBB", "BBBBBBBB",
                            "BBBBBB..", "........"}));
    m_Viewpoint->GetHighlightRepList().Clear();
}

// One table of ways to mark, each described by the middle row of the picture. The part covers
// columns 6 to 9, so in the plain case its outline of 2 pixels takes columns 4, 5, 10 and 11.
TEST_F(HostPictureTest, AMarkIsAsTheHostWantsIt) {
    struct Case {
        const char* m_Name;
        std::function<void(KelRurHighlightRenderingData&)> m_Set;
        const char* m_Row;         // through the middle of a red part
        // If it isn't 0, a separate face with this colour is marked while the unmarked part stays
        // in the scene. Its outline then covers the part's edges, too, and takes one more pixel on
        // the inner side.
        uint32_t m_FaceColor = 0;  // of a face that is marked in place of the part
    };
    const auto fill = [](KelRurHighlightRenderingData& look) {
        look.m_ScanOn = 1;
        look.m_ScanColor = {0, 255, 0, 255};
        look.m_ScanIntensity = 0.9f;
    };
    const Case cases[] = {{"plain", [](auto&) {}, "....BBRRRRBB...."},
                          {"of a face, over the edges around it", [](auto&) {}, "....BBBRRBBB....", kRed},
                          {"of a transparent face", [](auto&) {}, "....BBBRRBBB....", kGlass},
                          {"filled", fill, "....BBGGGGBB...."},
                          {"with a halo",
                           [](auto& look) {
                               look.m_OutlineOn = 0;
                               look.m_HaloOn = 1;
                               look.m_HaloColor = {0, 0, 255, 255};
                               look.m_HaloSize = look.m_HaloIntensity = 1;
                               look.m_Level = 3;
                           },
                           "....bBRRRRBb...."},
                          {"polite, in one colour and with its edges",
                           [&](auto& look) {
                               fill(look);
                               look.m_PoliteOn = 1;
                           },
                           "....GGYYYYgGG..."},
                          {"polite in the other way",
                           [&](auto& look) {
                               fill(look);
                               look.m_AdvancedPoliteOn = 1;
                           },
                           "....bbYYYYbb...."}};
    const Part part = AddBoxes(*m_Root, kRed, {{{6, 6, 0}, {10, 10, 1}}});
    // The same solid as the part but outside the scene, as its bag is gone after this line. It is
    // seen only through the list of marked reps.
    const Part face = AddBoxes(*Bag::Adopt(new Kel3DBagRep), kRed, {{{6, 6, 0}, {10, 10, 1}}});
    for (const Case& c : cases) {
        m_Adjust = [&](KelSupport& support) {
            KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
            look.m_OutlineOn = 1;
            look.m_OutlineColor = {0, 0, 255, 255};
            // Called after the common outline has been set, so a case can switch it off again, as
            // the one with the halo does.
            c.m_Set(look);
        };
        RurSGOccurrenceHook::Of(*face).Edit<RurSGAttributesFeature>().m_AttributesB = c.m_FaceColor;
        m_Viewpoint->GetHighlightRepList().Append(c.m_FaceColor != 0 ? face.Get() : part.Get());
        for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
            m_Viewpoint->SetPLMViewMode(mode);
            EXPECT_EQ(Look(16)[8], c.m_Row) << c.m_Name << ' ' << mode;
        }
        m_Viewpoint->GetHighlightRepList().Clear();
    }
}

// In whatever order they are marked: that of the small part lies over the large one, and a line is as wide as
// elsewhere.
TEST_F(HostPictureTest, EachMarkedRepHasAnOutlineOfItsOwn) {
    // The plate covers 2 to 14 and the bolt 6 to 10. Marked as one assembly they have one outline
    // around the plate; marked one by one, the bolt gets its own in columns 4, 5, 10 and 11, over
    // the plate.
    const Bag assembly = Bag::Adopt(new Kel3DBagRep);
    m_Root->AddChild(assembly.Get());
    const Part plate = AddBoxes(*assembly, kRed, {{{2, 2, 0}, {14, 14, 1}}});
    const Part bolt = AddBoxes(*assembly, kGreen, {{{6, 6, 1}, {10, 10, 2}}});
    const Bag others = Bag::Adopt(new Kel3DBagRep);  // not in the scene
    const Part left = AddBoxes(*others, kRed, {{{2, 2, 0}, {8, 14, 3}}});
    const Part right = AddBoxes(*others, kRed, {{{8, 2, 0}, {14, 14, 3}}});
    const Part bar = AddBoxes(*others, kRed, {{{6, -2, 3}, {10, 18, 4}}});
    const Part face = AddBoxes(*others, kRed, {{{6, 6, 1}, {10, 10, 1}}});
    // The sphere is far larger than the face. Together with the larger sphere of the line below it
    // shows that the size of a sphere must not decide which mark lies over the other.
    face->SetBoundingSphere({{8, 8, 0}, 20});  // that of its solid
    const auto line = KelReference<Drawing>::Adopt(new Drawing([](KelDrawRender& render) {
        constexpr float points[] = {0, 7.5f, 3, 16, 7.5f, 3};
        render.ImmediateDraw3DLine(points, 2, 0, eTessNone);
    }));
    line->SetBoundingSphere({{8, 8, 3}, 20});  // larger than the part
    // The plate now has two parents, the assembly in the scene and this bag, which is only marked.
    const Bag sketched = Bag::Adopt(new Kel3DBagRep);
    sketched->AddChild(plate.Get());
    sketched->AddChild(line.Get());
    const struct {
        const char* m_Name;
        std::vector<KelRep*> m_Marked;
        const char* m_Row;
    } cases[] = {{"an assembly", {assembly.Get()}, "BBRRRRGGGGRRRRBB"},
                 {"parts", {plate.Get(), bolt.Get()}, "BBRRBBGGGGBBRRBB"},
                 {"a part and its assembly", {bolt.Get(), assembly.Get()}, "BBRRBBGGGGBBRRBB"},
                 {"a line over a part", {plate.Get(), line.Get()}, "BBBBBBBBBBBBBBBB"},
                 {"a part and a face of it", {plate.Get(), face.Get()}, "BBRRBBBGGBBBRRBB"},
                 {"an assembly with a line", {sketched.Get()}, "BBRRRRGGGGRRRRBB"},
                 {"a long bar over a part", {plate.Get(), bar.Get()}, "BBRRBBBGGBBBRRBB"},
                 {"faces side by side", {left.Get(), right.Get()}, "BBBRRRBBBGRRRBBB"}};
    bool isPolite = false;
    m_Adjust = [&](KelSupport& support) {
        KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
        // The ordinary outline and the polite one are drawn in different ways but have the same
        // colour here, so one expected row serves for both.
        look.m_OutlineOn = !isPolite;
        look.m_AdvancedPoliteOn = look.m_PoliteData.m_Line = isPolite;
        look.m_OutlineColor = look.m_PoliteOutlineColor = {0, 0, 255, 255};
    };
    list<KelRep>& marked = m_Viewpoint->GetHighlightRepList();
    for (const auto& c : cases) {
        for (const bool isReversed : {false, true}) {
            // Inserting at the front turns the order round, and -1 appends. The expected row is
            // the same for both, as the order of marking must not matter.
            std::ranges::for_each(c.m_Marked, [&](KelRep* rep) { marked.Insert(rep, isReversed ? 0 : -1); });
            for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
                m_Viewpoint->SetPLMViewMode(mode);
                for (const bool isPoliteNow : {false, true}) {
                    isPolite = isPoliteNow;
                    EXPECT_EQ(Look(16)[8], c.m_Row)
                        << c.m_Name << ' ' << isReversed << ' ' << mode << ' ' << isPolite;
                }
            }
            marked.Clear();
        }
    }
}

// Each in its own colour: a part, a pane of glass before it and one before half of both. The map of marks has
// room for 32 panes in one place, and there are more elsewhere.
TEST_F(HostPictureTest, MarkedGlassAndWhatIsSeenThroughItHaveWholeOutlines) {
    // In the row looked at, the opaque part reaches from 5 to 11, the first pane from 2 to 14, and
    // the second from 8 to beyond the row. Their colours are green, blue and cyan, in the order in
    // which they are marked.
    std::vector<Part> parts = {AddBoxes(*m_Root, kRed, {{{5, 5, 0}, {11, 11, 1}}}),
                               AddBoxes(*m_Root, kGlass, {{{2, 2, 3}, {14, 14, 4}}}),
                               AddBoxes(*m_Root, kGlass, {{{8, -4, 5}, {20, 20, 6}}})};
    for (int i = 0; i < 32; ++i) {
        // A grid of eight columns and four rows of small panes from (32, 32) on, each 2 units wide
        // with gaps of 2. They use up room for marks without touching the row that is checked.
        const double x = 32 + i % 8 * 4;
        const double y = 32 + i / 8 * 4;
        parts.push_back(AddBoxes(*m_Root, kGlass, {{{x, y, 0}, {x + 2, y + 2, 1}}}));
    }
    m_ViewMode |= eKelViewEdges;
    list<KelRep>& marked = m_Viewpoint->GetMultiColorHighlightRepList();
    // The lowest bit chooses between the ordinary and the polite outline, the next one switches
    // the HDR output, which gives the four combinations.
    for (const int kind : {0, 1, 2, 3}) {
        const bool isPolite = kind % 2 != 0;
        m_Adjust = [&](KelSupport& support) {
            support.GetLetter()->ActivateAlgo(KelRurAlgo::eHDROutput, kind / 2);  // then the map has floats
            KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
            (isPolite ? look.m_AdvancedPoliteOn : look.m_OutlineOn) = look.m_MultiColor = 1;
            look.m_OutlineColor = look.m_PoliteOutlineColor = {255, 255, 255, 255};
            look.m_MultiColors = {KelRurColor(0, 255, 0, 255), {0, 0, 255, 255}, {0, 255, 255, 255}};
        };
        for (const Part& part : parts) {
            marked.Append(part.Get());
        }
        // Row 56 from the top of 64 is y = 7, where all three large parts are crossed. The edges
        // add a pixel on the right, so the outline of the part, which ends at 11, begins at column
        // 12 there.
        EXPECT_EQ(Look(64)[56].substr(0, 16), "BBrGGRCCRRRRGGrB") << kind;
        marked.Clear();
    }
}

TEST_F(HostPictureTest, EachOfManyMarkedPanesBehindEachOtherHasItsOutline) {
    std::vector<Part> panes;
    for (int i = 0; i < 15; ++i) {
        // Pane i begins at x = 4i + 2 and lies above the one before it, and all end at 62. So the
        // left outlines, in columns 4i and 4i + 1, stay apart, while those on the right fall
        // together in the last two columns.
        panes.push_back(AddBoxes(*m_Root, kGlass, {{{4.0 * i + 2, 2, 2.0 * i}, {62, 62, 2.0 * i + 1}}}));
        m_Viewpoint->GetHighlightRepList().Append(panes.back().Get());
    }
    m_Adjust = [](KelSupport& support) {
        KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
        look.m_OutlineOn = 1;
        look.m_OutlineColor = {0, 0, 255, 255};
    };
    // The red grows with each pane. At an alpha of 16 out of 255, six of them over black give
    // about 0.32 and seven about 0.36, and between these the letter changes from small to capital.
    EXPECT_EQ(Look(64)[32], "BBrrBBrrBBrrBBrrBBrrBBrrBBRRBBRRBBRRBBRRBBRRBBRRBBRRBBRRBBRRRRBB");
    m_Viewpoint->GetHighlightRepList().Clear();
}

// Closer behind it than the next texel of the part is: both are inclined.
TEST_F(HostPictureTest, MarkedGlassBehindAMarkedPartIsNotSeen) {
    const std::vector<Part> parts = {AddBoxes(*m_Root, kRed, {{{2, 2, 0}, {14, 14, 1}}}),
                                     AddBoxes(*m_Root, kGlass, {{{6, 6, -2}, {10, 10, -1}}})};
    for (const Part& part : parts) {
        // The first axis also climbs by 3 units in z, so neighbouring pixels differ by 3 in depth.
        // The glass lies 2 units below the upper face of the part, less than that step, and a
        // comparison with a neighbour's depth would let it through.
        Place(*part, {{1, 0, 3}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}});
        m_Viewpoint->GetHighlightRepList().Append(part.Get());
    }
    m_Adjust = [](KelSupport& support) {
        KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
        look.m_OutlineOn = 1;
        look.m_OutlineColor = {0, 0, 255, 255};
    };
    // The letters are small because the inclined face gets little light. Blue is expected around
    // the larger part alone, not around columns 6 to 9.
    EXPECT_EQ(Look(16)[8], "BBrrrrrrrrrrrrBB");
    m_Viewpoint->GetHighlightRepList().Clear();
}

// They are those of a part that is transparent by its material alone. One lies in the middle.
TEST_F(HostPictureTest, OpaqueEdgesOfMarkedGlassAreNoOutlines) {
    const std::vector<Part> parts = {
        AddBoxes(*m_Root, kRed, {{{2, 2, 0}, {14, 14, 1}}}),
        AddBoxes(*m_Root, kRed, {{{0, 0, 3}, {8, 16, 4}}, {{8, 0, 3}, {16, 16, 4}}})};
    const auto glass = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    // The part keeps its opaque red colour and is transparent through the material alone. Its
    // edges are therefore opaque lines within glass, among them those at x = 8 where the two boxes
    // touch.
    glass->GetLetter()->m_Transparent = true;
    const auto application = Cover(*parts[1], *glass);
    for (const Part& part : parts) {
        m_Viewpoint->GetHighlightRepList().Append(part.Get());
    }
    m_ViewMode |= eKelViewEdges | eKelViewMaterials;
    m_Adjust = [](KelSupport& support) {
        KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
        look.m_OutlineOn = 1;
        look.m_OutlineColor = {0, 0, 255, 255};
    };
    // The line in the middle must not be taken for the border of a mark. On the right the edge of
    // the plate fills column 14, so one blue column is left there.
    EXPECT_EQ(Look(16)[8], "BBRRRRRRRRRRRRRB");
    m_Viewpoint->GetHighlightRepList().Clear();
}

// Only where a part lies before it the mark covers what is seen. The red part is inclined.
TEST_F(HostPictureTest, WhatAPoliteMarkHidesIsUpToThePartsBeforeItAtEachResolution) {
    const Part part = AddBoxes(*m_Root, kRed, {{{0, 0, 0}, {6, 6, 1}}});
    // The part falls by 3 units a pixel to the right and rises by 2 upwards. If depths of
    // different resolutions were compared without care, the part would seem to hide itself.
    Place(*part, {{1, 0, -3}, {0, 1, 2}, {0, 0, 1}, {0, 0, 0}});
    // Far above the part, this box covers columns 4 to 7 of the lower four rows. The part lies
    // behind it in columns 4 and 5, and there the mark has to show.
    AddBox(*m_Root, kGreen, {4, 0, 60}, {8, 4, 61});
    m_Viewpoint->GetHighlightRepList().Append(part.Get());
    for (const uint32_t supersampling : {0, 2}) {
        m_Adjust = [&](KelSupport& support) {
            support.m_Settings.m_TransparencyMode = 1;
            l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
            settings.m_StaticQuality.m_SupersamplingMode = supersampling;
            KelRurHighlightRenderingData& look = settings.m_HighlightRendering[0];
            look.m_ScanOn = look.m_AdvancedPoliteOn = 1;
            look.m_ScanColor = {0, 0, 255, 255};
            // Full alpha where the part is hidden, so the mark replaces the green there. Where the
            // part itself is seen it keeps its dim red.
            look.m_PoliteData.m_OccludedAlpha = 255;
        };
        EXPECT_EQ(Look(), (Rows{"........", "........", "rrrrrr..", "rrrrrr..", "rrrrBBGG", "rrrrBBGG",
                                "rrrrBBGG", "rrrrBBGG"}));
    }
    m_Viewpoint->GetHighlightRepList().Clear();
}

// They have edges, whatever the scene has.
TEST_F(HostPictureTest, PoliteMarksLeaveTheSceneAsItIsForBothEyes) {
    const Part part = AddBoxes(*m_Root, kRed, {{{2, 2, 0}, {6, 6, 1}}});
    // The part has black edges if the mode shows edges, which it doesn't here. Polite marks are
    // drawn with edges, and this must not carry over into the scene: black lines would break up
    // the red square.
    RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>().m_FlagsForRender =
        RurSGAttributesFeature::eColorAndBlackEdges;
    m_Viewpoint->SetPLMViewMode(1);  // the host draws
    m_Adjust = [](KelSupport& support) {
        support.m_Settings.m_StereoMode = 1;
        support.GetLetter()->m_Settings.m_HighlightRendering[0].m_PoliteOn = 1;
    };
    // In stereo the scene is drawn twice. Captures 2 and 3 are the left and the right eye, so the
    // second drawing is checked as well.
    for (const int eye : {2, 3}) {
        EXPECT_EQ(Look(kSide, eye), (Rows{"........", "........", "..RRRR..", "..RRRR..", "..RRRR..",
                                          "..RRRR..", "........", "........"}))
            << eye;
    }
}

// Cut open, the smaller part is seen where both share a place, though its back lies farther away.
TEST_F(HostPictureTest, MarksInSeveralColorsHideEachOtherAsTheirPartsDo) {
    // The two overlap in column 5. Uncut, the second one is higher there, 4 against 3. Cut at 2,
    // both end in the section and the second, smaller one is still expected, although its bottom
    // at -1 is the lower one.
    const Part first = AddBoxes(*m_Root, kRed, {{{0, 0, 0}, {6, 8, 3}}});
    const Part second = AddBoxes(*m_Root, kRed, {{{5, 0, -1}, {8, 8, 4}}});
    list<KelRep>& marked = m_Viewpoint->GetMultiColorHighlightRepList();
    marked.Append(first.Get());
    marked.Append(second.Get());
    for (const bool isCut : {false, true}) {
        m_Adjust = [&](KelSupport& support) {
            if (isCut) {
                CutOpen(support);
            }
            KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
            look.m_MultiColor = look.m_ScanOn = 1;
            look.m_ScanIntensity = 1;
            // The colours follow the order in the list: blue for the first part, green for the
            // second.
            look.m_MultiColors[0] = {0, 0, 255, 255};
            look.m_MultiColors[1] = {0, 255, 0, 255};
        };
        EXPECT_EQ(Look(), Rows(kSide, "BBBBBGGG")) << isCut;
    }
    marked.Clear();
}

// Of nine pixels the middle one is that of the screen.
TEST_F(HostPictureTest, APictureThreeTimesAsLargeIsTheSameOnlyFiner) {
    // The scene is drawn at 32 pixels and then at 96 with a scale of 3. Widths, markers, images,
    // dashes and outlines have to grow with it, so that the middle pixel of each block of nine is
    // the pixel of the small picture.
    constexpr int kScreen = 32;
    constexpr int kScale = 3;
    KelPixelImage image(4, 4, RGBA_8BIT);
    std::fill_n(image.GetPixels(), 64, uint8_t{255});
    Draw([&](KelDrawRender& render) {
        constexpr float line[] = {2, 14.5f, 0, 30, 14.5f, 0};
        constexpr float dashes[] = {2, 18.5f, 0, 30, 18.5f, 0};
        constexpr float marker[] = {6.5f, 25.5f, 0};
        constexpr float anchor[] = {20, 23};
        render.SetColor(0, 1, 0, 1);
        render.ImmediateDraw3DLine(line, 2, 0, eTessNone);
        render.ImmediateDraw3DMarker(marker, 1, KelSymbolType(3));
        render.ImmediateDraw2DImagePixel(anchor, &image, 0, 2, -1);
        render.SetLineAttributes(1, 2);
        render.ImmediateDraw3DLine(dashes, 2, 0, eTessNone);
    });
    const Part part = AddSquare(*m_Root, kRed, At(5, 5, 0));
    m_Viewpoint->GetHighlightRepList().Append(part.Get());
    KelRurInfiniteEnvironment environment;
    KelRurPlaneEnvExtendedData& ground = ShowGround(environment, 3);
    ground.m_Material = 0;
    ground.m_PlacementMode = 5;
    ground.m_PlaneOrigin = {20.5, 7.5, -1};
    // Used for both sizes, so the small and the large picture differ in nothing but what the
    // second lambda adds.
    const auto adjust = [&](KelSupport& support) {
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        settings.m_HighlightRendering[0].m_OutlineOn = 1;
        settings.m_HighlightRendering[0].m_OutlineColor = {0, 0, 255, 255};
        settings.m_Environment = &environment;
        settings.m_ViewerType = 1;
        settings.m_BoxMinimum = {18, 5, 0};
        settings.m_BoxMaximum = {23, 10, 0};
    };
    for (const int mode : {-1, 1}) {  // 1 ends the retained scene: then the host draws
        m_Viewpoint->SetPLMViewMode(mode);
        m_Adjust = adjust;
        const Rows screen = Look(kScreen);
        for (const char* const way : {"plain", "supersampled", "moving, which isn't supersampled"}) {
            m_Adjust = [&](KelSupport& support) {
                adjust(support);
                // The first letter of the name selects the way: p is plain, and with m the dynamic
                // mode is on while supersampling is set for the static quality only.
                const bool isSupersampled = *way != 'p';
                support.m_Settings.m_PointToPixelScale = kScale;
                support.GetLetter()->m_Settings.m_StaticQuality.m_SupersamplingMode = isSupersampled;
                support.GetLetter()->m_Settings.m_DynamicMode = *way == 'm';
                m_Viewpoint->SetFocusDistance(kScreen / 2);
                // Look has aimed the camera at 96 units by now, one a pixel. This puts back the 32
                // units of the small picture, so a unit is 3 pixels wide.
                m_Viewpoint->Set({kScreen / 2, kScreen / 2, 100}, {0, 0, -1}, {0, 1, 0});
            };
            const Rows large = Look(kScale * kScreen);
            Rows middle(kScreen);
            for (size_t i = 0; i < size_t{kScreen} * kScreen; ++i) {
                // For pixel (r, c) of the small picture this takes (3r + 1, 3c + 1) of the large
                // one, the centre of its block.
                middle[i / kScreen] += large[i / kScreen * kScale + 1][i % kScreen * kScale + 1];
            }
            EXPECT_EQ(middle, screen) << mode << ' ' << way;
        }
    }
    m_Viewpoint->GetHighlightRepList().Clear();
}

// The main view is a wireframe, while the further view is expected to show its parts filled. The
// marker must not change that; the checked pixels lie in the upper row of the square.
TEST_F(HostPictureTest, PartsWithMarkersAreSeenInTheFilledViewsOfAWireframe) {
    const Bag root = Bag::Adopt(new Kel3DBagRep);
    m_Second->AddRootRep(root.Get());
    const Part part = AddSquare(*root, kRed, At(2, 2, 0));
    part->m_Markers = std::vector<uint16_t>{0};
    m_ViewMode = eKelViewWireframe;
    EXPECT_EQ(Look()[4].substr(2, 2), "RR");
}

// The outline lies outside the square, which ends at y = 5, so the row above it is searched. The
// mode draws no faces, and still the mark has to be found around them.
TEST_F(HostPictureTest, ASelectedPartWithMarkersHasItsOutlineInWireframeMode) {
    const Part part = AddSquare(*m_Root, kRed, At(3, 3, 0));
    part->m_Markers = std::vector<uint16_t>{0};
    m_Viewpoint->GetHighlightRepList().Append(part.Get());
    m_ViewMode = eKelViewWireframe;
    m_Adjust = [](KelSupport& support) {
        KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
        look.m_OutlineOn = 1;
        look.m_OutlineColor = {0, 0, 255, 255};
    };
    EXPECT_NE(Look()[2].find('B'), std::string::npos);
    m_Viewpoint->GetHighlightRepList().Clear();
}

TEST_F(HostPictureTest, TextsStandWhereTheirViewAndTheirMatricesPutThem) {
    struct Note : KelDynamicGP {
        void Draw(KelDrawRender& render, KelViewpoint*, const KelViewportRectangle&) override {
            constexpr float origin[] = {0, 0, 0};
            // Matrices add up: 20 here and 10 from the drawing below, so the text stands at x =
            // 30. Forgetting the outer one would put it at 20.
            render.PushMatrix(At(20, 0, 0));
            render.ImmediateDraw3DAnnotationText(origin, KelUnicodeString("H"), eKelAnchorCenter, 0, 0);
            render.PopMatrix(&render);
        }
    } note;
    Draw([&](KelDrawRender& render) {
        render.SetColor(0, 1, 0, 1);
        render.PushMatrix(At(10, 30, 0));
        render.DrawDynamicGP(&note, nullptr, {});
        render.PopMatrix(&render);
    });
    // The viewport's middle shows (30, 30). The second one reaches beyond the support.
    for (const auto& [width, middle] : {std::pair(20, 40), std::pair(44, 52)}) {
        // The viewport is 20 pixels high and starts at row 20, so its middle is at 30, and at
        // column 30 plus half of its width. With a width of 44 it ends at 74, beyond the 60
        // pixels, but its middle stays at 52.
        m_Viewpoint->SetGLViewport(30, 20, width, 20);
        const Rows rows = Look(60);
        int x = 0;
        int y = 0;
        int count = 0;
        for (int row = 0; row < 60; ++row) {
            for (int column = 0; column < 60; ++column) {
                if (rows[static_cast<size_t>(59 - row)][static_cast<size_t>(column)] != '.') {
                    x += column;
                    y += row;
                    ++count;
                }
            }
        }
        ASSERT_GT(count, 10);
        EXPECT_NEAR(x / count, middle, 2);
        // The letter stands a little above its anchor, hence 34 and not 30.
        EXPECT_NEAR(y / count, 34, 3);
    }
}

}  // namespace
