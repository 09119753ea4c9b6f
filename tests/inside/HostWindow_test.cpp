/*
 * Draws small windows and supports through the host's interface and compares their pictures, read
 * as rows of letters, with pictures worked out by hand or drawn in one piece. The fixture starts
 * the engine and holds a view with a red row across it; the tests change reps, views or windows
 * between frames. A frame is one _PerformDraw with an ExecuteAndEnd after it, and unless a draw is
 * forced, the picture read then is that of the frame before. So tests either draw twice or compare
 * with what they expected a frame earlier. Rows count from the top, and B is the background.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelMeshDrawable.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuTexture.h>
#include <Arbor/KelVizStaticCodeExtension.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/l_KelSupport.h>
#include <Arbor/vIDrawable.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vNEPassSystemFactory.h>
#include <Plinth/KelGraphicWindow.h>
#include <Windows/Windows.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <cstdlib>
#include <functional>
#include <memory>
#include <utility>

#include "PictureRows.h"

namespace {

using Window = KelReference<KelGraphicWindow>;

// Draws what a function says, anew in each frame: in a 3D or in a 2D view.
template <class Base>
class Drawing : public Base {
public:
    explicit Drawing(std::function<void(KelDrawRender&)> draw) : m_Draw(std::move(draw)) {}
    // Puts the function on a list instead of calling it: a 3D rep fills the edge list, a 2D rep
    // the first 2D list. The member is const, so it can't be moved away and is still here for the
    // next frame.
    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        displayList.m_Entries[this->Is3D() ? eDLEdge : eDL2DFirst].push_back({0, nullptr, m_Draw});
    }

private:
    // The functions given to it here capture by value or capture nothing, so a rep may outlive the
    // scope that made it.
    const std::function<void(KelDrawRender&)> m_Draw;
};

// Windows of 6 x 4 pixels, which the host draws without its scheduler.
class HostWindowTest : public testing::Test {
protected:
    static constexpr int kWidth = 6;
    static constexpr int kHeight = 4;

    // gtest makes a new fixture for each test, so the start is also asked for when an earlier test
    // has left the engine running. The members are complete before this body, which may therefore
    // use m_View and m_Row.
    HostWindowTest() {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
        m_View->SetMain3DViewpoint(1);
        Look(*m_View, kHeight);
        m_View->AddRep(m_Row.Get());
    }

    // One pixel a unit, from the middle.
    static void Look(Kel3DViewpoint& view, int height) {
        view.SetFieldAngle(45);
        // Half the extent that is to be seen: height 4 gives 2, so y goes from -2 to 2, four units
        // on four pixels. Two tests pass kWidth instead, which gives 3, half of the six columns.
        view.SetFocusDistance(static_cast<float>(height) / 2);
        view.Set({0, 0, 100}, {0, 0, -1}, {0, 1, 0});
    }
    // Through the middle, from edge to edge.
    static KelReference<KelRep> MakeRow(float red, float green) {
        return KelReference<KelRep>::Adopt(new Drawing<KelRep>([=](KelDrawRender& render) {
            // y = 0.5 is the middle of the pixel row just above the centre, the second from the
            // top in a window of four. The ends lie past the edges even of a picture 40 pixels
            // wide.
            constexpr float row[] = {-100, 0.5f, 0, 100, 0.5f, 0};
            render.SetColor(red, green, 0, 1);
            render.ImmediateDraw3DLine(row, 2, 1, eTessNone);
        }));
    }
    static KelReference<KelRep> MakeFlat(std::function<void(KelDrawRender&)> draw) {
        return KelReference<KelRep>::Adopt(new Drawing<Kel2DRep>(std::move(draw)));
    }
    // The window keeps a plain pointer to m_Colors. That holds because windows are locals of a
    // test body and end before the fixture does.
    Window Create(KelGraphicWindow* master = nullptr) {
        auto window = Window::Adopt(master ? Driver_CreateSlaveGraphicWindow(kWidth, kHeight, master)
                                           : Driver_CreateGraphicWindow(kWidth, kHeight, 0));
        window->m_Settings.m_ColorMap = &m_Colors;
        window->m_Settings.m_ViewMode = eKelViewShading | eKelViewEdges | eKelViewMaterials;
        window->m_Settings.m_BackgroundColor = {0, 0, 1, 1};
        return window;
    }
    // Two frames, since a single one would leave the picture of the frame before it to be read.
    // After the second, the picture shows the scene as it was when this was called.
    static void Draw(KelGraphicWindow& window) {
        for (int i = 0; i < 2; ++i) {
            window._PerformDraw(0, 0, 0);
            window.ExecuteAndEnd();
        }
    }
    // The mode is handed on to ReadRows; the stereo test reads the left eye with 2 and the right
    // one with 3.
    static PictureRows Read(KelGraphicWindow& window, int mode = 0) {
        return ReadRows(window, kWidth, kHeight, mode);
    }
    // With that row.
    static PictureRows GetRow(char color) {
        PictureRows rows(kHeight, std::string(kWidth, 'B'));
        // Index 4 / 2 - 1 = 1, where y = 0.5 falls when rows count from the top.
        rows[kHeight / 2 - 1].assign(kWidth, color);
        return rows;
    }

    KelColorMap m_Colors;
    const KelReference<KelRep> m_Row = MakeRow(1, 0);
    const KelReference<Kel3DViewpoint> m_View = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
};

TEST_F(HostWindowTest, AForcedDrawShowsWhatTheHostHasNow) {
    const Window window = Create();
    window->AddViewpoint(m_View.Get());
    window->Expose();
    Draw(*window);
    EXPECT_EQ(Read(*window), GetRow('R'));
    // One more frame with the red row is under way when the rows are exchanged, so an old picture
    // is there to be shown by mistake.
    window->DrawRequest();
    window->_PerformDraw(0, 0, 0);
    window->ExecuteAndEnd();
    m_View->RemoveRep(m_Row.Get());
    // The temporary reference ends with this statement; from then on the view has to keep the
    // green row alive.
    m_View->AddRep(MakeRow(0, 1).Get());
    // No ExecuteAndEnd follows the next _PerformDraw: after the forced synchronisation that one
    // call has to bring the green row into the picture, without the usual delay of a frame.
    window->_ForceSynchro();
    window->_PerformDraw(0, 0, 0);
    EXPECT_EQ(Read(*window), GetRow('G'));
}

// A part of the retained scene and one below it that the host draws, in a bag that moves. They exchange their
// colours in each frame: one is green by its attributes or by an annotation, the other has a red material,
// and what doesn't count is blue.
TEST_F(HostWindowTest, APictureShowsAllPartsAsTheyWereWhenItWasRecorded) {
    using Part = KelReference<KelSurfacicRep>;
    // The square leaves a margin of 0.1 to each side, so it covers the centre of one pixel and
    // touches no neighbour. A bottom of 0 puts it in row 1, a bottom of -1 in row 2.
    const auto makeSquare = [](float bottom) {
        const auto part = Part::Adopt(new KelSurfacicRep);
        part->m_Vertices.Set(
            KelVizVertexBuffer::ePositions,
            {0.1f, bottom + 0.1f, 0, 0.9f, bottom + 0.1f, 0, 0.9f, bottom + 0.9f, 0, 0.1f, bottom + 0.9f, 0});
        part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3};
        return part;
    };
    KelReference<RurMaterialApplication> red;
    uint32_t redId = 0;
    // Gives back the former id and drops the former material before it registers a new one, so a
    // picture can't rely on a material that was current when it was recorded. In the first call
    // there is nothing former and the id is 0.
    const auto makeRed = [&] {
        const auto material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
        material->m_PropertiesActivation = 1;
        material->m_Coefficients[0] = 1;
        material->m_Colors[0][0] = 1;
        RurSGMaterialUpdateSubscriber::GetInstance().ReleaseMat(nullptr, redId);
        red = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
        red->SetGraphicMaterial(material.Get());
        redId = RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, red.Get());
    };
    // Sets all three sources of colour each time, so nothing stays from the frame before. Colours
    // are packed with red in the highest byte: 0x00FF00FF is green, 0x0000FFFF blue. A green part
    // has material 0 and takes its green from the annotation or from the attributes; a red part
    // has blue attributes and an annotation that is switched off, so just the material can make it
    // red.
    const auto paint = [&](KelRep& part, bool isGreen, bool isAnnotated) {
        RurSGOccurrenceHook& hook = RurSGOccurrenceHook::Of(part);
        auto& look = hook.Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
        look.m_AttributesB = isGreen && !isAnnotated ? 0x00FF00FF : 0x0000FFFF;
        auto& properties = hook.Edit<RurSGAnnotationValueFeature>().m_Value.m_Properties;
        properties[4] = {isGreen && isAnnotated, 1, 0};  // has a colour
        properties[KelRurAnnotationValue::s_ColorRGB] = {true, 0x00FF0000, 0};
        auto& material = hook.Edit<RurSGMaterialFeature>();
        material.m_MaterialId = isGreen ? 0 : redId;
        material.m_InheritMode = RurSGMaterialFeature::eInherited;
    };
    const auto bag = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const std::pair<const char*, std::function<void(Part&)>> cases[] = {
        {"moved", [](Part&) {}},
        {"replaced",
         [&](Part& part) {
             // The old part leaves the bag while the reference still names it; after the
             // assignment it could no longer be found here.
             bag->RemoveChild(part.Get());
             part = makeSquare(0);
             bag->AddChild(part.Get());
         }},
        {"changed",
         [](Part& part) {
             // The vertices stay as they are. Only the data prepared for drawing is dropped, and
             // the report makes the change known.
             RetrieveDrawableExtension(*part)->DropDrawableData(part.Get());
             RurSGOccurrenceHook::Of(*part).ReportGeometry();
         }},
    };
    const Part lower = makeSquare(-1);
    lower->SetObservable(0);
    bag->AddChild(lower.Get());
    for (const auto& [name, change] : cases) {
        SCOPED_TRACE(name);
        Part upper = makeSquare(0);
        // It doesn't keep the part alive, so it can tell afterwards whether something else still
        // does.
        vCycleBreakerWeakRefPointer first;
        first.Set(upper.Get());
        bag->AddChild(upper.Get());
        const auto view = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
        view->SetMain3DViewpoint(1);
        Look(*view, kWidth);
        view->AddRootRep(bag.Get());
        const Window window = Create();
        window->m_Settings.m_GlobalAmbientLight = {1, 1, 1};
        window->AddViewpoint(view.Get());
        window->Expose();
        for (int frame = 0; frame < 8; ++frame) {
            const int column = frame % kWidth;
            // Moves the bag so that the squares lie in the given column: column 0 gives -3, and
            // the square from 0.1 to 0.9 lands on -2.9 to -2.1, the leftmost pixel.
            RurSGOccurrenceHook::Of(*bag).SetMatrix(
                {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {column - kWidth / 2.0, 0, 0}});
            // This comes before the painting, because it may put a new part in place, which has no
            // colours yet. The new material also has to exist by then, since paint takes its id.
            change(upper);
            const bool isEven = frame % 2 == 0;
            makeRed();  // the former one is gone
            // Changes every two frames while isEven changes in each, so four frames go through all
            // pairs of part and source of green.
            const bool isAnnotated = frame % 4 < 2;
            paint(*upper, isEven, isAnnotated);
            paint(*lower, !isEven, isAnnotated);
            window->DrawRequest();
            window->_PerformDraw(0, 0, 0);
            window->ExecuteAndEnd();
            PictureRows expected(kHeight, std::string(kWidth, 'B'));
            // The picture is a frame behind, so column and colours are those of the frame before.
            // In frame 4 the squares are in column 3, the upper one red and the lower one green,
            // although frame 4 has just painted them the other way round.
            const int before = (frame + kWidth - 1) % kWidth;
            expected[1][before] = isEven ? 'R' : 'G';
            expected[2][before] = isEven ? 'G' : 'R';
            if (frame > 2) {
                EXPECT_EQ(Read(*window), expected);
            }
        }
        // In the case "replaced" the first part has to be gone by now; in the others it is still
        // the current one.
        EXPECT_TRUE(first.Get() == nullptr || first.Get() == upper.Get()) << "what was drawn is kept";
        // The bag and the lower part serve the next case too, which brings its own upper part.
        bag->RemoveChild(upper.Get());
    }
}

// The part is red, and green where it is marked.
TEST_F(HostWindowTest, AMarkLiesOnItsPartWhateverMovesThere) {
    using Row = std::string;
    // Keeps y between 0.1 and 0.9, so the part stays in row 1, the only row that a change
    // describes.
    const auto setLeft = [](KelSurfacicRep& part, float left, float right) {
        part.m_Vertices.Set(KelVizVertexBuffer::ePositions,
                            {left, 0.1f, 0, right, 0.1f, 0, right, 0.9f, 0, left, 0.9f, 0});
        RurSGOccurrenceHook::Of(part).ReportGeometry();
    };
    // Each changes the part or what cuts it, and says which columns are left of it.
    using Change = std::function<Row(KelSurfacicRep & part, KelGraphicWindow & window, int column)>;
    const std::pair<const char*, Change> cases[] = {
        {"vertices",
         [&](auto& part, auto&, int column) {
             // One pixel wide: column 2 gives -0.9 to -0.1, around the pixel centre at -0.5, and
             // the row BBGBBB.
             setLeft(part, column - 2.9f, column - 2.1f);
             return Row(column, 'B') + 'G' + Row(kWidth - column - 1, 'B');
         }},
        {"instances",
         [&](auto& part, auto&, int column) {
             // The part is 8 units wide here, so a scale of 0.1 makes each instance 0.8 wide,
             // centred on a pixel. Column 4 gives instances at 1.5 and 2.5 and the row BBBBGG.
             KelRep::Instances instances;
             for (int i = column; i < kWidth; ++i) {
                 instances.m_Matrices.push_back({{0.1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {i - 2.5, 0, 0}});
             }
             part.SetInstances(std::move(instances));
             return Row(column, 'B') + Row(kWidth - column, 'G');
         }},
        {"the section of the window",
         [&](auto&, auto& window, int column) {
             // The part reaches past both edges, so the plane alone decides what is seen. Column 2
             // puts it at x = -1; what lies to the right, along the normal, stays, which gives
             // BBGGGG.
             auto& planes = window.m_Settings.m_ClippingPlanes;
             planes.m_Count = 1;
             planes.m_Points[0] = {column - 3.0f, 0, 0};
             planes.m_Normals[0] = {1, 0, 0};
             return Row(column, 'B') + Row(kWidth - column, 'G');
         }},
        {"a section of the scene",
         [&](auto& part, auto&, int column) {
             auto& planes = RurSGOccurrenceHook::Of(part).EditScene().m_ClippingPlanes;
             auto& filter = RurSGOccurrenceHook::Of(part).template Edit<RurSGFilterFeature>();
             // The collection is made anew in each frame and the filter gets its new id, so part
             // and mark have to follow the id as well as the plane.
             planes.RemoveCollection(filter.m_Planes.m_Id);
             filter.m_Planes.m_Id = planes.CreateCollection(nullptr);
             const float point[] = {column - 3.0f, 0, 0}, normal[] = {1, 0, 0};
             planes.AddClippingPlane(filter.m_Planes.m_Id, point, normal);
             return Row(column, 'B') + Row(kWidth - column, 'G');
         }},
    };
    for (const auto& [name, change] : cases) {
        SCOPED_TRACE(name);
        const auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
        part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3};
        setLeft(*part, -4, 4);
        auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
        // Red, which no expected row contains: a red pixel shows that the mark has missed its part
        // there.
        look.m_AttributesB = 0xFF0000FF;
        const auto view = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
        view->SetMain3DViewpoint(1);
        Look(*view, kWidth);
        view->AddRootRep(part.Get());
        view->GetHighlightRepList().Append(part.Get());
        const Window window = Create();
        window->m_Settings.m_GlobalAmbientLight = {1, 1, 1};
        auto& mark = window->GetLetter()->m_Settings.m_HighlightRendering[0];
        mark.m_ScanOn = 1;
        mark.m_ScanColor = {0, 255, 0, 255};
        mark.m_ScanIntensity = 1;
        window->AddViewpoint(view.Get());
        window->Expose();
        PictureRows before;
        for (int frame = 0; frame < 8; ++frame) {
            PictureRows now(kHeight, Row(kWidth, 'B'));
            // The columns are 0, 2, 4, 1, 3, 0, 2, 4. Neighbouring frames always differ, so a mark
            // placed with the state of another frame can't pass unseen.
            now[1] = change(*part, *window, frame * 2 % 5);
            window->DrawRequest();
            window->_PerformDraw(0, 0, 0);
            window->ExecuteAndEnd();
            if (frame > 2) {
                // Compares with the row of the former frame, as the picture is one behind. The
                // first three frames are drawn but not compared.
                EXPECT_EQ(Read(*window), before);
            }
            before = now;
        }
        view->GetHighlightRepList().Clear();
    }
}

// It draws the first of two triangles alone.
class HalfDrawable final : public KelMeshDrawable {
    // Lets the base class prepare the part, then answers with a draw of its own: three vertices
    // from the same vertex assembly. That draw is built at the first call and handed out again
    // later, so the object suits one part whose geometry stays. It remains the owner of what
    // drawInfo points to; a null from the base stays null.
    void ComputeDrawInformation(KelRep* rep, uint32_t instance, vDrawInformation*& drawInfo) override {
        KelMeshDrawable::ComputeDrawInformation(rep, instance, drawInfo);
        if (drawInfo && m_Half.GetNumVertexAssembly() == 0) {
            vDrawDescription draw;
            draw.m_Count = 3;
            draw.m_VertexAssembly = m_Half.AddVertexAssembly(drawInfo->GetVertexAssembly(0));
            m_Half.AddDraws({&draw, 1});
        }
        drawInfo = drawInfo ? &m_Half : nullptr;
    }

    vDrawInformation m_Half;
};

// The first triangle lies in columns 0 to 2, the second in columns 3 to 5. If a frame were drawn
// without asking the registered drawable, the second would appear on the right.
TEST_F(HostWindowTest, ADrawableOfTheHostIsAskedInAllFrames) {
    KelVizStaticCodeExtensionDictionary::Register(KelSurfacicRep::MetaObject(), vIDrawable::MetaObject(),
                                                  new HalfDrawable);
    const auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    part->m_Vertices.Set(KelVizVertexBuffer::ePositions,
                         {-3, 0, 0, -1, 0, 0, -1, 1, 0, -3, 1, 0, 1, 0, 0, 3, 0, 0, 3, 1, 0, 1, 1, 0});
    part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 4, 5, 6};
    m_View->RemoveRep(m_Row.Get());
    m_View->AddRootRep(part.Get());
    m_View->SetPLMViewMode(1);  // the host draws
    const Window window = Create();
    window->AddViewpoint(m_View.Get());
    window->Expose();
    // Three rounds of two frames, so the answer has to hold beyond the first frame.
    for (int i = 0; i < 3; ++i) {
        window->DrawRequest();
        Draw(*window);
    }
    EXPECT_EQ(Read(*window)[1].substr(3), "BBB");
    // Just some pixel has to be drawn, as a slanted edge doesn't fill all three columns.
    EXPECT_NE(Read(*window)[1].substr(0, 3), "BBB");
}

TEST_F(HostWindowTest, GoesOnInANewBuffer) {
    const Window window = Create();
    window->AddViewpoint(m_View.Get());
    for (int i = 0; i < 2; ++i) {  // it has no handle to know again
        window->Expose();
        Draw(*window);
        EXPECT_EQ(Read(*window), GetRow('R'));
    }
    // The frames drawn between the release and the next Expose have to be survived; their picture
    // isn't read. The window must then go on with the same view.
    window->ReleaseDevice();
    Draw(*window);
    window->Expose();
    Draw(*window);
    EXPECT_EQ(Read(*window), GetRow('R'));
}

// The first window's end runs the frames of both.
TEST_F(HostWindowTest, ForgetsAFrameThatTheStoppedEngineHasRun) {
    // glibc fills released memory with the byte 85 and fresh memory from malloc with its
    // complement, 170, from here to the end of the process.
    mallopt(M_PERTURB, 85);  // whoever uses freed memory fails
    const Window first = Create();
    const Window second = Create();
    second->AddViewpoint(m_View.Get());
    m_View->AddRep(KelReference<KelRep>::Adopt(new Drawing<KelRep>([](KelDrawRender& render) {
                       // Far to the left of the window, so the marker is asked for in each frame
                       // but leaves no pixel in the expected picture.
                       constexpr float outside[] = {-90, 0, 0};
                       render.ImmediateDraw3DMarker(outside, 1, KelSymbolType{7});
                   })).Get());
    for (const Window& window : {first, second}) {
        window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, kWidth, kHeight})));
        window->Expose();
    }
    Draw(*second);
    // Both windows have a frame recorded, but just the first is ended. The second still has its
    // own end ahead of it when the engine stops.
    first->_PerformDraw(0, 0, 0);
    second->_PerformDraw(0, 0, 0);
    first->ExecuteAndEnd();
    Driver_StopRenderEngine();
    Driver_RestartRenderEngine();
    // The second window must start a new frame here and not come back to the one from before the
    // stop.
    Draw(*second);
    EXPECT_EQ(Read(*second), GetRow('R'));
}

TEST_F(HostWindowTest, APartOfAWallForgetsWhereAViewWas) {
    const Window wall = Create();
    const Window part = Create(wall.Get());
    wall->AddSlaveWindow(part.Get());
    part->AddViewpoint(m_View.Get());
    wall->Expose();
    part->Expose();
    // The view is two columns wide and the row reaches past both its edges, so it fills columns 0
    // and 1. Just the wall is drawn; the part's picture has to come with it.
    m_View->SetGLViewport(0, 0, 2, kHeight);
    Draw(*wall);
    EXPECT_EQ(Read(*part), (PictureRows{"BBBBBB", "RRBBBB", "BBBBBB", "BBBBBB"}));
    // Columns 0 and 1 have to turn blue again, although the view no longer covers them.
    m_View->SetGLViewport(3, 0, 2, kHeight);
    Draw(*wall);
    EXPECT_EQ(Read(*part), (PictureRows{"BBBBBB", "BBBRRB", "BBBBBB", "BBBBBB"}));
}

// With a view over the main one and others beside it.
TEST_F(HostWindowTest, BothEyesSeeEverything) {
    const std::unique_ptr<KelVisuContextFactory> factory(Driver_SpecificCreateVisuContextFactory());
    const auto texture =
        KelReference<KelVisuTexture>::Adopt(factory->NewVisuTexture(kWidth, kHeight, KelTextureFormat{5}, 0));
    texture->SetExactSize();
    // One layer for each eye.
    texture->SetLayerCount(2);
    const Window window = Create();
    window->m_WindowSettings.m_FBO = true;
    window->m_Settings.m_StereoMode = 1;
    const auto beside = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    Look(*beside, kHeight);
    beside->AddRep(m_Row.Get());
    const auto over = KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint);
    over->AddRep(MakeFlat([](KelDrawRender& render) {
                     // In the flat view y counts from the middle too, so -1.5 is the centre of the
                     // bottom row.
                     constexpr float row[] = {-100, -1.5f, 100, -1.5f};
                     render.SetColor(0, 1, 0, 1);
                     render.ImmediateDraw2DLine(row, 2, 0, eTessNone);
                 }).Get());
    // The main view gets columns 0 and 1, the one beside it columns 4 and 5. The flat view has no
    // viewport set and crosses the whole width.
    m_View->SetGLViewport(0, 0, 2, kHeight);
    beside->SetGLViewport(4, 0, 2, kHeight);
    for (KelViewpoint* const view :
         std::initializer_list<KelViewpoint*>{m_View.Get(), beside.Get(), over.Get()}) {
        window->AddViewpoint(view);
    }
    window->Expose();
    // Draws once before the texture is attached, so the window has to change its target between
    // frames.
    Draw(*window);
    ASSERT_TRUE(Driver_AttachVisuTextureToGW(window.Get(), texture.Get(), 0));
    Draw(*window);
    const PictureRows expected = {"BBBBBB", "RRBBRR", "BBBBBB", "GGGGGG"};
    EXPECT_EQ(Read(*window, 2), expected) << "left";
    EXPECT_EQ(Read(*window, 3), expected) << "right";

    // Also with passes that the host has generated itself, which have the whole window.
    vNEPassSystemFactory* const passes = VNEPS_CreateFactory("Default", 1, 1, 1);
    VNEPS_Generate(passes, window.Get(), "Default3D", kWidth, kHeight);
    // The three buffers are fetched and handed over while the factory that made them still exists.
    beside->SetAlgo(KelViewpoint::eAlgoPass, VNEPS_GetBufferPtr(passes, "Pass"));
    beside->SetAlgo(KelViewpoint::eAlgoTextures, VNEPS_GetBufferPtr(passes, "Textures"));
    beside->SetAlgo(KelViewpoint::eAlgoCameras, VNEPS_GetBufferPtr(passes, "Cameras"));
    VNEPS_DeleteFactory(passes);
    Draw(*window);
    // The passes were generated for 6 x 4 pixels, so the view beside now draws its row over all
    // six columns and no longer just over the last two.
    const PictureRows across = {"BBBBBB", "RRRRRR", "BBBBBB", "GGGGGG"};
    EXPECT_EQ(Read(*window, 2), across) << "left";
    EXPECT_EQ(Read(*window, 3), across) << "right";
}

TEST_F(HostWindowTest, AFlatViewKeepsToItsPartWhateverItsSamples) {
    const auto view = KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint);
    // Four columns from column 2 and three rows from the bottom row upwards, so the lowest row and
    // the two left columns stay blue.
    view->SetGLViewport(2, 1, 4, 3);
    view->AddRep(MakeFlat([](KelDrawRender& render) {
                     constexpr float row[] = {-100, 0, 100, 0};
                     render.SetLineAttributes(20, 1);
                     render.SetColor(1, 0, 0, 1);
                     render.ImmediateDraw2DLine(row, 2, 0, eTessNone);
                     render.SetColor(0, 1, 0, 1);
                     // Columns 3 and 4 of row 1 turn green. Counted from the view's own corner
                     // they would be columns 5 and 6.
                     render.SetScissor(3, 1, 2, 1);  // in pixels of the support, from its upper edge
                     render.ImmediateDraw2DLine(row, 2, 0, eTessNone);
                     render.UnsetScissor();
                 }).Get());
    for (const int samples : {1, 4}) {
        const Window window = Create();
        window->m_Settings.m_AAFactor = samples;
        window->AddViewpoint(view.Get());
        window->Expose();
        Draw(*window);
        EXPECT_EQ(Read(*window), (PictureRows{"BBRRRR", "BBRGGR", "BBRRRR", "BBBBBB"})) << samples;
    }
}

// Draws a picture in four quarters and in one piece and asks for equal pixels. The seams run
// through the middle, where the text, the marker and the thick line lie.
TEST_F(HostWindowTest, PartsOfAPictureFitTogether) {
    constexpr int width = 40;
    constexpr int height = 20;
    m_View->AddRep(KelReference<KelRep>::Adopt(new Drawing<KelRep>([](KelDrawRender& render) {
                       constexpr float middle[] = {0, 0, 0};
                       render.SetColor(0, 1, 0, 1);
                       render.ImmediateDraw3DAnnotationText(middle, KelUnicodeString("HHH"), eKelAnchorCenter,
                                                            0, 0);
                   })).Get());
    const auto flat = KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint);
    flat->AddRep(MakeFlat([](KelDrawRender& render) {
                     constexpr float place[] = {0.5f, 7.5f};
                     // With a width of 5 the line covers x from -3 to 2, on both sides of the
                     // vertical seam.
                     constexpr float column[] = {-0.5f, -10, -0.5f, -6};
                     render.SetColor(1, 1, 0, 1);
                     render.ImmediateDraw2DMarker(place, 1, KelSymbolType{7});
                     render.SetLineAttributes(5, 1);
                     render.ImmediateDraw2DLine(column, 2, 0, eTessNone);
                     constexpr float corner[] = {-15.5f, -4.5f};
                     constexpr int underlined = 2;
                     const KelGraphicAttributeSet frame;
                     // The text is made of blanks, so what can show is what is drawn around the
                     // characters.
                     render.ImmediateDraw2DAnnotationText(corner, KelUnicodeString("     "), eKelAnchorFirst,
                                                          0, underlined, &frame, &frame);
                 }).Get());
    Look(*m_View, height);
    // A sub-support knows where it lies in the picture; on others the views begin beside them.
    const auto look = [&](bool isSubSupport, int left, int bottom, int partWidth, int partHeight) {
        for (KelViewpoint* const view : std::initializer_list<KelViewpoint*>{m_View.Get(), flat.Get()}) {
            // The view keeps its full 40 x 20 in both ways. For the upper right quarter of a plain
            // support it starts at -20, -10, so that this quarter falls onto the support's 20 x 10
            // pixels.
            view->SetGLViewport(isSubSupport ? 0 : -left, isSubSupport ? 0 : -bottom, width, height);
        }
        const KelSupport model(partWidth, partHeight, nullptr);
        const auto support = KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, nullptr, 0, 0));
        support->m_Settings.m_ColorMap = &m_Colors;
        support->m_Settings.m_ViewMode = eKelViewEdges | eKelViewMaterials;
        l_KelSupportSettings& settings = support->GetLetter()->m_Settings;
        settings.m_SubSupport = isSubSupport;
        settings.m_SubSupportRectangle = {static_cast<float>(left), static_cast<float>(bottom),
                                          static_cast<float>(partWidth), static_cast<float>(partHeight)};
        support->AddViewpoint(m_View.Get());
        support->AddViewpoint(flat.Get());
        support->Draw();
        return ReadRows(*support, static_cast<uint32_t>(partWidth), static_cast<uint32_t>(partHeight));
    };
    for (const bool isSubSupport : {true, false}) {
        PictureRows joined;
        // The upper half comes first, because rows are joined from the top.
        for (const int bottom : {height / 2, 0}) {
            const PictureRows left = look(isSubSupport, 0, bottom, width / 2, height / 2);
            const PictureRows right = look(isSubSupport, width / 2, bottom, width / 2, height / 2);
            for (size_t y = 0; y < left.size(); ++y) {
                joined.push_back(left[y] + right[y]);
            }
        }
        EXPECT_EQ(joined, look(isSubSupport, 0, 0, width, height))
            << (isSubSupport ? "sub-supports" : "supports");
    }
}

}  // namespace
