/*
 * Checks what a host's scene graph turns into on the engine's side, by reading back the draws that
 * the engine recorded for its last frame. The fixture starts the engine, builds a small scene and
 * opens a window. The tests then change the scene, the view, the materials or the lifetime of
 * objects and ask for a draw. Scheduled frames carry a window's request through, while a support
 * without a window draws within its own call. Each recorded packet becomes one line of text, and
 * the tests compare these lines as a multiset, so order doesn't count but repetition does.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelIShader.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurClipVolOctreeDataComputer.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelRurRenderingStyleSet.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/KelVizBasePathElementRep.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/l_KelSupport.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vIDrawable.h>
#include <Easel/KelPixelImage.h>
#include <Kiln/vBufferAlloc_v2.h>
#include <Kiln/vFrameRecord.h>
#include <Kiln/vGPUMemoryParameters.h>
#include <Kiln/vRenderManager.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixBase/vOptimizedVertexStream.h>
#include <Plinth/KelGraphicWindow.h>
#include <Windows/Windows.h>
#include <malloc.h>

#include <array>
#include <cstdlib>
#include <functional>
#include <memory>
#include <set>
#include <sstream>
#include <stdexcept>

#include "Installation.h"
#include "MaterialFixture.h"
#include "VolatileFixture.h"
#include "textures/vNETexture.h"

namespace {

// Draws a green line and a marker at its end, anew in each frame.
class DrawnLine : public KelRep {
public:
    // Pushes a callback rather than geometry: the line and the marker exist only while the
    // callback runs, so nothing of them can be kept between frames.
    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        displayList.m_Entries[eDLEdge].push_back({0, nullptr, [](KelDrawRender& render) {
                                                      // Two points of three floats. The line takes both,
                                                      // from 0 0 0 to 2 3 4. The marker starts at points +
                                                      // 3, so it gets just 2 3 4, as kLine and kMarker
                                                      // expect.
                                                      constexpr float points[] = {0, 0, 0, 2, 3, 4};
                                                      render.SetColor(0, 1, 0, 1);
                                                      render.ImmediateDraw3DLine(points, 2, 1, eTessNone);
                                                      render.ImmediateDraw3DMarker(points + 3, 1,
                                                                                   eKelSymbolFirst);
                                                  }});
    }
};

// A host with one window, which shows a triangle with a blue material under a light, and a drawn line.
class HostSceneTest : public testing::Test {
protected:
    using Draws = std::multiset<std::string>;
    using Viewpoint = KelReference<Kel3DViewpoint>;
    static constexpr uint32_t kShaded = 0xB;  // with edges and materials

    HostSceneTest() {
        // The effect files and the install path are in place before the engine is initialized
        // below. Derived fixtures that set more of the environment do it in a base class that is
        // constructed earlier still.
        for (const char* const effect : {"BaseShaded", "BasePoint"}) {
            m_Installation.Write(std::string("pzefx1/") + effect + ".xml", "{}");
        }
        setenv("KelInstallPath", m_Installation.GetPath().c_str(), 1);
        Driver_InitializeRenderEngine();
        m_Scheduler = KelVisualizationScheduler::CreateInstance();
        // The scheduler hands the windows of a frame to the driver in two steps, first the notice
        // and then the preparation. Without this function RunFrame wouldn't reach the driver
        // through here.
        KelVisualizationScheduler::SetNewFrameFunction([](list<KelGraphicWindow>& windows) {
            Driver_NotifyNewFrame(&windows);
            Driver_PrepareNewFrame(&windows);
        });
        // The scene is complete before the window opens, so its first frame can already show
        // everything.
        _FillScene();
        OpenWindow(*m_Viewpoint);
    }

    // Replaces m_Window, which lets go of the window before it. A test that needs two windows at
    // once takes its own reference to the first one before it calls this.
    void OpenWindow(Kel3DViewpoint& viewpoint) {
        Show(viewpoint);
        m_Window = KelReference<KelGraphicWindow>::Adopt(Driver_CreateGraphicWindow(200, 100, 0));
        m_Window->m_Settings.m_ViewMode = kShaded;
        m_Window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, 200, 100})));
        m_Window->AddViewpoint(&viewpoint);
        m_Window->Expose();
    }
    // A target of the same size as the window, but without a window or the scheduler. Its Draw
    // does the whole work in the call, so tests read the result with ReadFrame and not with
    // DrawFrames.
    static KelReference<KelSupport> MakeTextureSupport() {
        const IRurTexturePtr target = vNETexture_WrapResource(vTextureResource::CreateInstance(
            {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 200, 100, 1, 1, false}));
        auto support = KelReference<KelSupport>::Adopt(Driver_CreateGPUSupport(nullptr, target, 0, 0));
        support->m_Settings.m_ViewMode = kShaded;
        return support;
    }
    // Has the viewpoint look at the scene.
    void Show(Kel3DViewpoint& viewpoint) {
        viewpoint.SetMain3DViewpoint(1);
        // The eye stands at z = 10 and looks down the z axis, with y up. The triangle at z = 0 is
        // in front of it, and moving a part along z keeps it on the line of sight.
        viewpoint.Set({0, 0, 10}, {0, 0, -1}, {0, 1, 0});
        viewpoint.AddRootRep(m_Root.Get());
        viewpoint.AddRep(m_Line.Get());
    }

    // Has all views drop what they have to draw of the mesh, when one has culled it but not drawn it yet.
    Draws ChangeEdgesWhileAFrameWaits() {
        const Viewpoint viewpoint = Viewpoint::Adopt(new Kel3DViewpoint);
        // Gives the mesh one edge, between its first two vertices, so that there are edges which a
        // change of the edge mode can concern.
        m_Mesh->m_Edges = std::vector<uint16_t>{0, 1};
        OpenWindow(*viewpoint);
        // Exactly one frame, so that the new window has culled the scene but not drawn it when the
        // mode changes on the next line.
        m_Scheduler->RunFrame();
        g_KelVisuSettings.m_BorderEdgesMode = 1;
        const Draws draws = DrawFrames();
        // The settings are global to the process, so the mode goes back before another test can
        // see it.
        g_KelVisuSettings.m_BorderEdgesMode = 0;
        return draws;
    }
    // What the window shows in the end when it is asked to draw once.
    Draws DrawFrames() {
        m_Window->Draw();
        Draws draws;
        // A request takes more than one frame to come through, so several run. Each new picture
        // replaces the one before it, which leaves the last one as the result.
        for (int i = 0; i < 5; ++i) {
            const uint32_t lastFrame = vRenderManager::GetFrameRecord().GetFrameIndex();
            m_Scheduler->RunFrame();
            // When no frame was recorded, the record still holds an older one, and reading it
            // would pass old draws off as new. If the index doesn't move in any round, the result
            // stays empty.
            if (vRenderManager::GetFrameRecord().GetFrameIndex() != lastFrame) {
                draws = ReadFrame();
            }
        }
        return draws;
    }
    // Flattens requests, passes and packets to one text per packet. A mesh that is drawn twice
    // gives two equal entries, which a plain set would merge.
    static Draws ReadFrame() {
        Draws draws;
        for (const vFrameRecord::Request& request : vRenderManager::GetFrameRecord().GetRequests()) {
            for (const vFrameRecord::Pass& pass : request.m_Passes) {
                for (const vFrameRecord::Packet& packet : pass.m_Packets) {
                    // The name of the pass comes first and the description follows with its own
                    // colon: "RenderSG : Edge" and ": 2 3 4 at ..." make "RenderSG : Edge: 2 3 4
                    // at ...".
                    draws.insert(std::string(pass.m_Name) + _Describe(packet));
                }
            }
        }
        return draws;
    }
    // The passes of the last frame that ran.
    static std::set<std::string> GetPasses() {
        std::set<std::string> passes;
        for (const vFrameRecord::Request& request : vRenderManager::GetFrameRecord().GetRequests()) {
            for (const vFrameRecord::Pass& pass : request.m_Passes) {
                // A pass can be in the record without having run, so only those that ran count.
                // Unlike ReadFrame, this also finds passes that ran without any packets.
                if (pass.m_Outcome == vFrameRecord::Outcome::Run) {
                    passes.emplace(pass.m_Name);
                }
            }
        }
        return passes;
    }
    template <class Feature>
    Feature& Edit() {
        // Goes straight to the feature of m_Mesh. Features of other reps, such as the root or an
        // assembly, are edited through their own hook.
        return RurSGOccurrenceHook::Of(*m_Mesh).Edit<Feature>();
    }

    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const KelReference<KelSurfacicRep> m_Mesh = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    const KelReference<DrawnLine> m_Line = KelReference<DrawnLine>::Adopt(new DrawnLine);
    const Viewpoint m_Viewpoint = Viewpoint::Adopt(new Kel3DViewpoint);
    const KelReference<KelGraphicMaterial> m_Blue =
        KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    KelVisualizationScheduler* m_Scheduler;
    const KelReference<RurMaterialApplication> m_Application =
        KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    // Members end in reverse order of their declaration, so this reference is released before
    // those to the viewpoint, the materials and the reps above.
    KelReference<KelGraphicWindow> m_Window;

private:
    void _FillScene() {
        // Radius 1 about the origin just covers the triangle, whose farthest vertices lie at a
        // distance of 1. Tests that move the sphere away rely on it being what culling looks at.
        m_Mesh->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
        m_Mesh->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
        m_Mesh->m_Triangles = std::vector<uint16_t>{0, 1, 2};
        m_Root->AddChild(m_Mesh.Get());
        // Adds the bit to what is there, so attributes that the feature already has stay.
        Edit<RurSGAttributesFeature>().m_AttributesA |= vGfxAttrib::eSurface;

        m_Blue->m_PropertiesActivation = 1;
        // Only the blue channel is set, and the coefficient scales it: 1 * 0.5 gives the colour "0
        // 0 0.5 1" in kMesh. With a coefficient of 1 it becomes the "0 0 1 1" of kBrightMesh.
        m_Blue->m_Colors[KelGraphicMaterial::eDiffuse][2] = 1;
        m_Blue->m_Coefficients[KelGraphicMaterial::eDiffuse] = 0.5f;
        m_Application->SetGraphicMaterial(m_Blue.Get());
        auto& material = Edit<RurSGMaterialFeature>();
        // The mesh names its material by an id that stands for the application, not by a pointer.
        // Tests set the id to 0 to have a mesh that names none and takes what the view offers.
        material.m_MaterialId =
            RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, m_Application.Get());
        material.m_InheritMode = 1;

        // One area light, which the draws report as their light count. That is why the expected
        // texts end in "under 1".
        const auto lamp = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
        lamp->m_Type = Kel3DLightSourceRep::eArea;
        lamp->m_AreaType = Kel3DLightSourceRep::eSphere;
        lamp->m_Diffuse = {1, 1, 1};
        m_Lights.AddLight(lamp.Get());
    }
    // Vertices, place, colour and number of area lights
    static std::string _Describe(const vFrameRecord::Packet& packet) {
        // Turns a packet back into what a reader can check. The vertices come in the order in
        // which the indices name them, so triangles {1, 2, 0} start with the second vertex.
        const PushedDraw draw(packet.m_Key, packet.m_Packet);
        std::ostringstream text;
        const auto write = [&text](const char* title, const auto& values) {
            text << title;
            // Floats are written with the stream's default precision. The tests choose values such
            // as 0.125, 0.25 and 0.5, which binary floats hold exactly, so that comparing text is
            // reliable.
            for (const auto value : values) {
                text << ' ' << value;
            }
        };
        write(":", draw.GetFloats());
        // Elements 12 to 14 hold the translation, the same ones that At fills in. A mesh placed by
        // At(0.25, 0.5, 0) reads "at 0.25 0.5 0".
        write(" at", std::span(packet.m_Matrix).subspan(12, 3));
        write(" in", draw.GetFloat4("u_DiffuseColor"));
        text << " under " << draw.GetOption(vShaderOptions::eAreaLightCount);
        return text.str();
    }

    Installation m_Installation;
    KelRurLightSourceManager m_Lights;
};

// The expected texts follow the pattern of ReadFrame: pass, vertices, place, colour with alpha,
// and number of area lights. A change to _Describe has to be made here and in GetMesh as well.
constexpr const char* kLine = "RenderSG : Edge: 0 0 0 2 3 4 at 0 0 0 in 0 1 0 1 under 1";
constexpr const char* kMarker = "RenderSG : Edge: 2 3 4 at 0 0 0 in 0 1 0 1 under 1";
constexpr const char* kMesh = "RenderSG : Opaque: 0 0 0 1 0 0 0 1 0 at 0 0 0 in 0 0 0.5 1 under 1";
constexpr const char* kBrightMesh = "RenderSG : Opaque: 0 0 0 1 0 0 0 1 0 at 0 0 0 in 0 0 1 1 under 1";
constexpr const char* kMovedMesh = "RenderSG : Opaque: 0 0 0 1 0 0 0 1 0 at 0.25 0.5 0 in 0 0 0.5 1 under 1";

// Row by row, with the translation in the last row. It has neither rotation nor scale, so nested
// places simply add up.
Kel4x4Matrix At(double x, double y, double z) {
    const double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1};
    return Kel4x4Matrix(matrix);
}

// Sets the place of a rep relative to its parent. Those of the assemblies above it come on top.
void Place(KelRep& rep, const Kel4x4Matrix& matrix) {
    RurSGOccurrenceHook::Of(rep).SetMatrix(matrix);
}

// The blue mesh at another place or in another pass. GetMesh("0 0 0") is the same text as kMesh.
std::string GetMesh(const std::string& place, const std::string& pass = "Opaque") {
    return "RenderSG : " + pass + ": 0 0 0 1 0 0 0 1 0 at " + place + " in 0 0 0.5 1 under 1";
}

TEST_F(HostSceneTest, ReachesTheFrameWithItsChanges) {
    EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));

    Place(*m_Mesh, At(0.25, 0.5, 0));
    EXPECT_EQ(DrawFrames(), (Draws{kMovedMesh, kLine, kMarker}));

    // Hiding must not lose the place: when the state is back at 0, the mesh is expected where it
    // was moved before and not at the origin.
    Edit<RurSGAttributesFeature>().m_State = RurSGAttributesFeature::eHidden;
    EXPECT_EQ(DrawFrames(), (Draws{kLine, kMarker}));
    Edit<RurSGAttributesFeature>().m_State = 0;
    EXPECT_EQ(DrawFrames(), (Draws{kMovedMesh, kLine, kMarker}));

    // The line stays, because the viewpoint has it through AddRep and not through the root.
    m_Root->RemoveChild(m_Mesh.Get());
    EXPECT_EQ(DrawFrames(), (Draws{kLine, kMarker}));
}

// As when its faces get colours of their own.
TEST_F(HostSceneTest, ShowsDrawsThatAShownMeshGetsLater) {
    // Setting the pointer alone tells the engine nothing, so the change is reported through the
    // hook. Null makes the mesh fall back to its own vertices and triangles.
    const auto setDraws = [&](vDrawInformation* draws) {
        m_Mesh->m_DrawInfo = draws;
        RurSGOccurrenceHook::Of(*m_Mesh).ReportGeometry();
    };
    // An observable mesh is retained by the engine, and one that isn't is drawn by the host. Both
    // ways must give the same picture.
    for (const int isObservable : {1, 0}) {
        m_Mesh->SetObservable(isObservable);
        EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
        // Keeps the assembly alive over the next frames. Otherwise a rebuilt one could get the
        // same address, and the comparison of pointers would prove nothing.
        const KelReference<vIVertexAssembly> made(m_Mesh->GetDrawInfo()->GetVertexAssembly(0));
        DrawFrames();
        EXPECT_EQ(m_Mesh->GetDrawInfo()->GetVertexAssembly(0), made.Get()) << "nothing has changed";

        vDrawInformation twice;
        const vDrawDescription draw{.m_Count = 3, .m_VertexAssembly = twice.AddVertexAssembly(made.Get())};
        // The same three vertices twice, so the mesh must appear as two equal entries.
        twice.AddDraws(std::array{draw, draw});
        setDraws(&twice);
        EXPECT_EQ(DrawFrames(), (Draws{kMesh, kMesh, kLine, kMarker}));
        // This also has to happen before the end of the round, since twice lives on the stack and
        // the mesh would be left pointing to it.
        setDraws(nullptr);
        EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
    }
}

// An assembly in an assembly, and a part of it that stands in two places and has no sphere.
TEST_F(HostSceneTest, PutsTogetherWhatAHostNests) {
    m_Window->GetLetter()->m_Settings.m_HighlightRendering[0].m_OutlineOn = 1;
    m_Root->RemoveChild(m_Mesh.Get());
    m_Viewpoint->RemoveRep(m_Line.Get());
    auto outer = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const auto inner = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    m_Root->AddChild(outer.Get());
    outer->AddChild(inner.Get());
    // The outer assembly already contains the inner one, so this would close a circle. It must be
    // refused, or a walk through the tree would never end.
    EXPECT_FALSE(inner->AddChild(outer.Get()));
    inner->AddChild(m_Mesh.Get());
    m_Mesh->SetBoundingSphere({});
    // Two places of one part, 0 and 1 along z, which come on top of the part's own matrix.
    m_Mesh->SetInstances({{At(0, 0, 0), At(0, 0, 1)}, {}});
    Place(*outer, At(0.125, 0, 0));
    Place(*inner, At(0, 0.25, 0));
    Place(*m_Mesh, At(0, 0, 2));
    // The places add up over all levels: x 0.125 from the outer assembly, y 0.25 from the inner
    // one, z 2 from the mesh, plus 0 or 1 from the instance.
    EXPECT_EQ(DrawFrames(), (Draws{GetMesh("0.125 0.25 2"), GetMesh("0.125 0.25 3")}));
    // Along the sight, out of all room that the scene took so far.
    Place(*outer, At(0, 0, -500));
    // The outer assembly has a new matrix, so its x is 0 again, and z becomes -500 + 2 + 0 = -498
    // and -500 + 2 + 1 = -497.
    EXPECT_EQ(DrawFrames(), (Draws{GetMesh("0 0.25 -498"), GetMesh("0 0.25 -497")}));

    // Who hides or selects an assembly means its parts, whatever attributes they have.
    const Draws seen = DrawFrames();
    auto& look = RurSGOccurrenceHook::Of(*outer).Edit<RurSGAttributesFeature>();
    look.m_State = RurSGAttributesFeature::eHidden;
    EXPECT_EQ(DrawFrames(), Draws());
    // Puts the whole feature back to its defaults and not only the state, so the assembly has no
    // attributes of its own when its parts come back.
    RurSGOccurrenceHook::Of(*outer).Edit<RurSGAttributesFeature>() = {};
    EXPECT_EQ(DrawFrames(), seen);

    // In the host's lists it is drawn once more, where it stands in this scene.
    const auto elsewhere = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    // Now the mesh has two parents, but this one isn't in the view. If its path were taken for the
    // lists below, the mesh would stand at "0 0 2" instead of "0 0.25 -498".
    elsewhere->AddChild(m_Mesh.Get());
    const Draws retained = DrawFrames();
    // Gives the draws that came on top of the retained ones, as a difference of multisets.
    const auto getAdded = [&] {
        Draws draws = DrawFrames();
        for (const std::string& draw : retained) {
            if (const auto found = draws.find(draw); found != draws.end()) {
                // Erases by iterator, which takes away one entry. Erasing by value would take all
                // equal ones, and in the last case the added draws have the same text as the
                // retained ones.
                draws.erase(found);
            }
        }
        return draws;
    };
    for (const auto& [reps, pass] : {std::pair(&m_Viewpoint->GetHighlightRepList(), "Highlight"),
                                     std::pair(&m_Viewpoint->GetOnTopRepList(), "OnTop"),
                                     std::pair(&m_Viewpoint->GetRepList(), "Opaque")}) {
        // The list is emptied at the end of the round, so each list is tested alone.
        reps->Append(m_Mesh.Get());
        EXPECT_EQ(getAdded(), (Draws{GetMesh("0 0.25 -498", pass), GetMesh("0 0.25 -497", pass)}));
        reps->Clear();
    }

    // The viewpoint holds its root as long as it shows it.
    const KelReference<Kel3DViewpoint> viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    auto root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    // The inner assembly now also hangs under a second root, where the -500 of the outer one
    // doesn't apply. Hence the places "0 0.25 2" and "0 0.25 3" at the end.
    root->AddChild(inner.Get());
    viewpoint->SetMain3DViewpoint(1);
    viewpoint->Set({0, 0, 10}, {0, 0, -1}, {0, 1, 0});
    viewpoint->AddRootRep(root.Get());
    // The test gives up its reference before the first draw, so from here on the root lives only
    // if the viewpoint holds it.
    root = {};
    m_Window->RemoveViewpoint(m_Viewpoint.Get());
    m_Window->AddViewpoint(viewpoint.Get());
    EXPECT_EQ(DrawFrames(), (Draws{GetMesh("0 0.25 2"), GetMesh("0 0.25 3")}));
}

// What the host says about the whole scene stays with the root: a stopped engine takes its observers along.
TEST_F(HostSceneTest, ClipsAndDecorates) {
    // The scene keeps pointers to these objects, so they stand at the top of the test and outlive
    // all frames that it runs.
    KelRurClipVolOctreeDataComputer computer;
    int volumeData = 0;  // only its address counts
    KelDecalProjector projector;
    KelDecalItem item;
    item.m_Projector = &projector;
    item.rurMaterial = m_Application.Get();
    constexpr float point[3] = {0, 0, -1};
    constexpr float normal[3] = {0, 0, 1};
    constexpr uint32_t kAllTypes = 1 << 2;
    using Scene = RurSGSceneFeatures;
    // Pairs the name of a pass with the change that must bring it about. The changes aren't
    // undone, so after the last case all of these passes run together.
    const std::pair<const char*, std::function<void(Scene&)>> cases[] = {
        {"PostEffect_Capping",
         [&](Scene& scene) {
             auto& filter = Edit<RurSGFilterFeature>();
             // The collection belongs to the scene on the root, and the mesh refers to it by id.
             // The plane may come later: it is added to the collection that the mesh already
             // names.
             filter.m_Planes = {scene.m_ClippingPlanes.CreateCollection(nullptr), kAllTypes};
             filter.m_Any = 1;
             scene.m_ClippingPlanes.AddClippingPlane(filter.m_Planes.m_Id, point, normal);
         }},
        {"CurveClipping CurveClipping",
         [&](Scene& scene) {
             auto& filter = Edit<RurSGFilterFeature>();
             filter.m_Curves = {scene.m_ClippingCurves.CreateCollection(nullptr), kAllTypes};
             scene.m_ClippingCurves.AddClippingCurve(filter.m_Curves.m_Id,
                                                     {{{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}}, {}});
         }},
        {"ClippingVolume ClippingVolume",
         [&](Scene& scene) {
             Edit<RurSGFilterFeature>().m_Volumes = {
                 scene.m_ClippingVolumes.Add({&volumeData, &computer, 1}, {}), kAllTypes};
         }},
        {"SectionProfile SectionProfile", [](Scene& scene) { scene.m_HasDrawnSections = true; }},
        {"RenderSG : Opaque Decal",
         [&](Scene& scene) {
             // The mapping value carries the address of the scene's decal as an integer. So the
             // decal must stay at that address as long as the mesh names it.
             Edit<RurSGMaterialFeature>().m_MappingValue =
                 reinterpret_cast<uintptr_t>(&scene.AddDecal(item, *m_Mesh));
         }},
    };
    const Draws whole = DrawFrames();
    // What planes hide altogether is back without them.
    constexpr float farPoint[3] = {0, 0, 5};
    RurSGClippingPlanes& planes = RurSGOccurrenceHook::Of(*m_Root).EditScene().m_ClippingPlanes;
    const uint32_t hiding = planes.CreateCollection(nullptr);
    // Kept is the side to which the normal points. With the plane at z = 5 and a normal along +z,
    // the mesh at z = 0 is cut away entirely.
    planes.AddClippingPlane(hiding, farPoint, normal);
    RurSGOccurrenceHook& hook = RurSGOccurrenceHook::Of(*m_Mesh);
    // Three ways to bring the mesh back: name no collection, drop the filter, or annotate the
    // part. The annotation comes last because it stays, and the mesh couldn't be hidden in a round
    // after it.
    const std::function<void()> undos[] = {
        [&] { Edit<RurSGFilterFeature>().m_Planes.m_Id = 0; },
        [&] { hook.Remove(RurSGFilterFeature::s_Type); },
        // The annotation spares it.
        [&] {
            Edit<RurSGAnnotationValueFeature>().m_Value.m_Properties = {{0x1000, {true, 0, 1}},
                                                                        {0x2000, {true, 1, 0}}};
        },
    };
    for (const auto& undo : undos) {
        Edit<RurSGFilterFeature>().m_Planes = {hiding, kAllTypes | 1 << 4};
        // One request is spent on the change, and only the draws of the next one are compared.
        DrawFrames();
        EXPECT_EQ(DrawFrames(), (Draws{kLine, kMarker}));
        undo();
        EXPECT_EQ(DrawFrames(), whole);
    }
    // Filter and annotation go, so that the cases below start from a mesh that isn't filtered.
    hook.Remove(RurSGFilterFeature::s_Type);
    hook.Remove(RurSGAnnotationValueFeature::s_Type);
    for (const auto& [pass, change] : cases) {
        // The pass must be missing before its change. Otherwise finding it afterwards would say
        // nothing about the change.
        EXPECT_FALSE(GetPasses().contains(pass)) << pass;
        change(RurSGOccurrenceHook::Of(*m_Root).EditScene());
        DrawFrames();
        EXPECT_TRUE(GetPasses().contains(pass)) << pass;
    }
    const Draws draws = DrawFrames();
    const std::set<std::string> passes = GetPasses();
    // Nothing is edited between the restart and the next draw. Planes, curves, volumes, sections
    // and the decal must all come back from what the root and the mesh still hold.
    Driver_StopRenderEngine();
    Driver_RestartRenderEngine();
    EXPECT_EQ(DrawFrames(), draws);
    EXPECT_EQ(GetPasses(), passes);
}

// Before the engine starts
struct ShortOfMemory {
    ShortOfMemory() {
        setenv("RurGPUMemoryFrameThreshold", "5", 1);
        setenv("RurGPUMemoryTimeThreshold", "0", 1);
        setenv("RurGPUMemoryDefragSeparation", "0", 1);
        vGPUMemoryParameters::s_instance.m_Limit = 0;
    }
};
// Base classes are constructed in the order in which they are listed. ShortOfMemory has to stay
// first, or HostSceneTest would start the engine before the limits are set.
class HostSceneShortOfMemory : ShortOfMemory, public HostSceneTest {};

TEST_F(HostSceneShortOfMemory, TakesUnseenGeometryOffTheGPU) {
    const Draws seen = DrawFrames();
    // Follows the way from the mesh to its hardware buffer anew on each call, because the buffer
    // comes and goes while the test runs.
    const auto isLoaded = [this] {
        const auto* const stream = static_cast<vOptimizedVertexStream*>(
            m_Mesh->GetDrawInfo()->GetVertexAssembly(0)->GetVertexStream()->GetEngineVertexStream());
        return stream->GetHardwareBuffer() != 0;
    };
    const auto moveTo = [this](double x) { m_Viewpoint->Set({x, 0, 10}, {0, 0, -1}, {0, 1, 0}); };
    EXPECT_TRUE(isLoaded());
    // The eye moves 100 to the side and still looks straight ahead, so the mesh with its radius of
    // 1 is out of sight.
    moveTo(100);
    // Each call runs five frames, so the loop makes 100 of them, well beyond the threshold of 5
    // frames set above.
    for (int i = 0; i < 20; ++i) {
        DrawFrames();
    }
    EXPECT_FALSE(isLoaded());
    moveTo(0);
    // Only looking at the mesh again must bring its geometry back. Nothing reports a change.
    EXPECT_EQ(DrawFrames(), seen);
    EXPECT_TRUE(isLoaded());
}

// Another part may take the place that its data had.
TEST_F(HostSceneTest, StaysWhenTheHostUnloadsIt) {
    const std::function<void(vIDrawInfoStream&)> cases[] = {
        [](vIDrawInfoStream& vertices) { vertices.UnloadFromGPU(); },
        [](vIDrawInfoStream& vertices) { vertices.ReleaseData(); },
    };
    for (const auto& unload : cases) {
        EXPECT_EQ(DrawFrames().count(kMesh), 1u);
        // Takes the data away behind the engine's back, while the mesh is still shown.
        unload(*m_Mesh->GetDrawInfo()->GetVertexAssembly(0)->GetVertexStream());
        const auto other = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
        other->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
        // As many vertices as the mesh has, so they fit into the room that was given up, but at z
        // = 1. If the draws of the mesh still read from there, their text would no longer be
        // kMesh.
        other->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 1, 1, 0, 1, 0, 1, 1});
        other->m_Triangles = std::vector<uint16_t>{0, 1, 2};
        m_Root->AddChild(other.Get());
        // Counts only the mesh, since the parts added in the rounds may be drawn as well.
        EXPECT_EQ(DrawFrames().count(kMesh), 1u);
    }
}

// The host keeps no rep alive for the engine's sake, nor the engine any geometry.
TEST_F(HostSceneTest, DrawsNoDeletedReps) {
    DrawFrames();
    // The room in use in the engine's vertex buffers, which shows whether the geometry of a
    // deleted rep is really gone.
    const auto getSize = [] { return vNERenderEngine::GetInstance()->GetBufferAllocVBO()->GetUsedSize(); };
    const uint64_t size = getSize();
    for (int i = 0; i < 3; ++i) {
        auto rep = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
        rep->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
        rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 0, 1, 0});
        rep->m_Edges = std::vector<uint16_t>{0, 1};
        m_Root->AddChild(rep.Get());
        // The mesh, the line and the marker, plus the one edge of the new rep, which has no
        // triangles.
        EXPECT_EQ(DrawFrames().size(), 4u);
        m_Root->RemoveChild(rep.Get());
        // Removing the rep from the tree doesn't free its geometry, since the host still holds the
        // rep and may add it again.
        EXPECT_GT(getSize(), size);
        rep = {};
        EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
        // Once the rep has ended and frames have run, the use is back at the exact value from the
        // start. Three rounds show that nothing adds up.
        EXPECT_EQ(getSize(), size);
    }
}

TEST_F(HostSceneTest, FollowsWhatIsDrawnOfAPart) {
    m_Viewpoint->RemoveRep(m_Line.Get());
    EXPECT_EQ(DrawFrames(), (Draws{kMesh}));
    m_Mesh->SetInstances({{At(0, 0, 1), At(0, 0, 2)}, {}});
    EXPECT_EQ(DrawFrames(), (Draws{GetMesh("0 0 1"), GetMesh("0 0 2")}));
    // Only the sphere moves and the vertices stay, so the mesh disappears just because culling
    // goes by the sphere.
    m_Mesh->SetBoundingSphere(Kel3DBoundingSphere({200, 0, 0}, 1));
    EXPECT_EQ(DrawFrames(), Draws());
    m_Mesh->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
    m_Mesh->SetObservable(0);  // the host draws it then
    EXPECT_EQ(DrawFrames(), (Draws{GetMesh("0 0 1"), GetMesh("0 0 2")}));
    // Without instances the mesh is drawn once again, at its own place.
    m_Mesh->SetInstances({});
    m_Mesh->SetObservable(1);
    EXPECT_EQ(DrawFrames(), (Draws{kMesh}));
    // It has moved its vertices out of sight, and back.
    m_Mesh->SetBoundingSphere(Kel3DBoundingSphere({200, 0, 0}, 1));
    EXPECT_EQ(DrawFrames(), Draws());
    m_Mesh->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
    EXPECT_EQ(DrawFrames(), (Draws{kMesh}));
    // And within its sphere.
    m_Mesh->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 0.5f, 0, 0, 0, 1, 0});
    // Writing new vertices announces nothing by itself, so what was built from the old ones has to
    // be dropped first. The sphere that is set next is the same as before, so the new text can
    // only come from the vertices.
    RetrieveDrawableExtension(*m_Mesh)->DropDrawableData(m_Mesh.Get());
    m_Mesh->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
    EXPECT_EQ(DrawFrames(), (Draws{"RenderSG : Opaque: 0 0 0 0.5 0 0 0 1 0 at 0 0 0 in 0 0 0.5 1 under 1"}));
    // The same triangle, starting at its second vertex: the text now begins with 0.5 0 0, goes on
    // with 0 1 0 and ends with 0 0 0.
    m_Mesh->m_Triangles = std::vector<uint16_t>{1, 2, 0};
    RurSGOccurrenceHook::Of(*m_Mesh).ReportGeometry();
    EXPECT_EQ(DrawFrames(), (Draws{"RenderSG : Opaque: 0.5 0 0 0 1 0 0 0 0 at 0 0 0 in 0 0 0.5 1 under 1"}));
    m_Mesh->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
    RurSGOccurrenceHook::Of(*m_Mesh).ReportGeometry();
    // The vertices are the old ones, but the order of the indices has stayed, so this isn't kMesh.
    EXPECT_EQ(DrawFrames(), (Draws{"RenderSG : Opaque: 1 0 0 0 1 0 0 0 0 at 0 0 0 in 0 0 0.5 1 under 1"}));
}

TEST_F(HostSceneTest, HasEdgesWhenTheViewModeSays) {
    m_Viewpoint->RemoveRep(m_Line.Get());
    m_Mesh->m_Edges = std::vector<uint16_t>{0, 1};
    // The triangle and its edge. Without the line in the view, no other draws are expected.
    EXPECT_EQ(DrawFrames().size(), 2u);
    // Leaves out the edges that kShaded has. The mode is written straight to the window's
    // settings, and the next draw must follow it without further notice.
    m_Window->m_Settings.m_ViewMode = eKelViewShading | eKelViewMaterials;
    EXPECT_EQ(DrawFrames(), (Draws{kMesh}));
    m_Window->m_Settings.m_ViewMode = kShaded;
    EXPECT_EQ(DrawFrames().size(), 2u);
}

TEST_F(HostSceneTest, IsShownByEachViewpoint) {
    m_Viewpoint->RemoveRep(m_Line.Get());
    const auto root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    Place(*root, At(0, 0, 3));
    // The mesh hangs under two roots now, and each viewpoint shows one of them: at 0 0 0 through
    // m_Root, and at 0 0 3 through this one.
    root->AddChild(m_Mesh.Get());
    const Viewpoint second = Viewpoint::Adopt(new Kel3DViewpoint);
    second->Set({0, 0, 10}, {0, 0, -1}, {0, 1, 0});
    second->AddRootRep(root.Get());
    m_Window->AddViewpoint(second.Get());
    EXPECT_EQ(DrawFrames(), (Draws{kMesh, GetMesh("0 0 3")}));
}

TEST_F(HostSceneTest, FollowsTheHostsLists) {
    m_Viewpoint->RemoveRep(m_Line.Get());
    EXPECT_EQ(DrawFrames(), (Draws{kMesh}));
    Edit<RurSGAttributesFeature>().m_State = RurSGAttributesFeature::eHidden;
    EXPECT_EQ(DrawFrames(), Draws());
    Edit<RurSGAttributesFeature>().m_State = 0;
    m_Viewpoint->AddRep(m_Line.Get());
    EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
    m_Blue->m_Coefficients[KelGraphicMaterial::eDiffuse] = 1;
    // Writing to the material isn't enough, it has to announce its change. The coefficient goes
    // from 0.5 to 1, which turns kMesh into kBrightMesh.
    m_Blue->NotifyModified();
    EXPECT_EQ(DrawFrames(), (Draws{kBrightMesh, kLine, kMarker}));
}

TEST_F(HostSceneTest, FollowsTheDefaultMaterial) {
    Edit<RurSGMaterialFeature>().m_MaterialId = 0;
    const Draws before = DrawFrames();
    m_Window->m_Settings.m_DefaultMaterialProperties[0] /= 2;
    const Draws after = DrawFrames();
    // As many draws as before, so the difference in the next line can only lie in how they look
    // and not in a part that is missing.
    EXPECT_EQ(after.size(), before.size());
    EXPECT_NE(after, before);
}

// Materials that the part doesn't name itself.
TEST_F(HostSceneTest, FollowsTheMaterialsOfItsView) {
    m_Viewpoint->RemoveRep(m_Line.Get());
    Edit<RurSGMaterialFeature>().m_MaterialId = 0;
    l_KelSupportSettings& settings = m_Window->GetLetter()->m_Settings;
    KelRurRenderingStyleSet styles;
    // Announces the material's change in each case, so it also carries changes that the caller
    // made to the material just before.
    const auto turn = [this](bool isTransparent) {
        m_Blue->GetLetter()->m_Transparent = isTransparent;
        m_Blue->NotifyModified();
        return DrawFrames();
    };
    for (const bool byStyle : {false, true}) {
        // In each round exactly one of the two sources is set and the other one is null, so the
        // blue colour can come from nowhere else.
        settings.m_DefaultMaterialApplication = byStyle ? nullptr : m_Application.Get();
        styles.m_Styles[0].m_MeshMaterial = m_Blue.Get();
        settings.m_CustomRenderingStyle = byStyle ? &styles : nullptr;
        EXPECT_EQ(DrawFrames(), (Draws{kMesh}));
        // Keeps the old 0.5 and sets 1 without a notice. The next call of turn announces it, and
        // the old value is put back afterwards so that the following cases expect "0 0 0.5 1"
        // again.
        const float shade = std::exchange(m_Blue->m_Coefficients[KelGraphicMaterial::eDiffuse], 1.0f);
        EXPECT_EQ(turn(false), (Draws{kBrightMesh}));
        m_Blue->m_Coefficients[KelGraphicMaterial::eDiffuse] = shade;
        EXPECT_EQ(turn(true), (Draws{GetMesh("0 0 0", "Transparent")}));
        EXPECT_EQ(turn(false), (Draws{kMesh}));
    }

    const auto green = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    KelRurRenderingStyleSet others;
    others.m_Styles[0].m_MeshMaterial = green.Get();
    settings.m_CustomRenderingStyle = &others;
    EXPECT_NE(DrawFrames(), (Draws{kMesh}));
    // Here the style set changes and not a material: its entry points to another one, and no
    // material announces anything.
    others.m_Styles[0].m_MeshMaterial = m_Blue.Get();
    EXPECT_EQ(DrawFrames(), (Draws{kMesh}));
    // The style sets live on the stack of this test, while the window lives on in the fixture. So
    // the window must let go of them before they end.
    settings.m_CustomRenderingStyle = nullptr;
}

// Until the host tells otherwise.
TEST_F(HostSceneTest, KeepsTheLookOfAnEndedMaterial) {
    mallopt(M_PERTURB, 85);  // whoever uses freed memory fails
    Edit<RurSGMaterialFeature>().m_MaterialId = 0;
    auto green = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    green->m_PropertiesActivation = 1;
    green->m_Colors[KelGraphicMaterial::eDiffuse][1] = 1;
    green->m_Coefficients[KelGraphicMaterial::eDiffuse] = 1;
    KelRurRenderingStyleSet styles;
    styles.m_Styles[0].m_MeshMaterial = green.Get();
    m_Window->GetLetter()->m_Settings.m_CustomRenderingStyle = &styles;
    const Draws seen = DrawFrames();
    // The change is announced, and the material ends before a frame can take it up. So the engine
    // can't read it again and must keep the look that it had.
    green->NotifyModified();
    green = {};
    EXPECT_EQ(DrawFrames(), seen);
    // Only now has the host said something new, and the green has to go.
    m_Window->GetLetter()->m_Settings.m_CustomRenderingStyle = nullptr;
    EXPECT_NE(DrawFrames(), seen);
}

// The other one, which isn't drawn since, holds it. The host may have freed its shader by then.
TEST_F(HostSceneTest, ForgetsADefaultMaterialOfTwoViews) {
    struct Shader : KelIShader {
        // Counts how often the engine asks for the shader and returns 0 each time: the comma
        // operator drops the count and yields the second value.
        int GetImplementation() override { return ++m_Calls, 0; }
        int m_Calls = 0;
    } shader;
    auto material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    material->m_Shader = &shader;
    auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    application->SetGraphicMaterial(material.Get());
    Edit<RurSGMaterialFeature>().m_MaterialId = 0;
    const Viewpoint viewpoint = Viewpoint::Adopt(new Kel3DViewpoint);
    // Keeps the first window alive, since OpenWindow puts another one into m_Window.
    const KelReference<KelGraphicWindow> other = m_Window;
    OpenWindow(*viewpoint);
    const auto setDefault = [&](RurMaterialApplication* value) {
        for (const auto& window : {other, m_Window}) {
            window->GetLetter()->m_Settings.m_DefaultMaterialApplication = value;
        }
    };
    setDefault(application.Get());
    // DrawFrames only asks m_Window for a draw, so the other window is asked here. Both then have
    // draws with this material.
    other->Draw();
    DrawFrames();
    // Reads the count and sets it back to 0 in one step. The engine must have used the shader, or
    // the zeros below would mean nothing.
    EXPECT_NE(std::exchange(shader.m_Calls, 0), 0);
    material->NotifyModified();
    setDefault(nullptr);
    // The test's references go while the other window hasn't drawn since. Its old draws are the
    // last that may still know the material, and they must not ask its shader again.
    material = {};
    application = {};
    DrawFrames();
    EXPECT_EQ(shader.m_Calls, 0);
    other->Draw();
    DrawFrames();
    EXPECT_EQ(shader.m_Calls, 0);
}

TEST_F(HostSceneTest, ShowsSceneMaterials) {
    using Parameter = HostParameter;
    // The factory is set before the first frame that needs a builder for the scene material.
    RurMaterialModel::SetBuilderFactory(Driver_GetMaterialBuilder);
    // Its builder stays to the end of the process.
    static HostMaterial& scene = *new HostMaterial(
        {1, 0}, {Parameter::Integers("UseGASColor", {0}), Parameter::Floats("DiffuseColor", {0, 0, 1}),
                 Parameter::Floats("DiffuseCoeff", {1})});
    // From here on m_Blue only holds the other material. Its own coefficient of 0.5 must not
    // count: colour 0 0 1 times 1 gives kBrightMesh.
    m_Blue->m_MatType = KelGraphicMaterial::eSceneMaterialHolder;
    m_Blue->m_PerformanceMaterial = &scene;
    EXPECT_EQ(DrawFrames(), (Draws{kBrightMesh, kLine, kMarker}));
}

TEST_F(HostSceneTest, IsBackAfterAnEngineStop) {
    DrawFrames();
    // Twice, since the state after a restart must survive a further stop as well.
    for (int i = 0; i < 2; ++i) {
        Driver_StopRenderEngine();
        Driver_RestartRenderEngine();
        EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
    }

    // Also what no view has shown since before the stop.
    m_Window->RemoveViewpoint(m_Viewpoint.Get());
    EXPECT_EQ(DrawFrames(), Draws());
    // No window is left when the engine stops. The new one below comes with a new viewpoint, so
    // only the scene itself connects the time before with the time after.
    m_Window = {};
    Driver_StopRenderEngine();
    Driver_RestartRenderEngine();
    const Viewpoint viewpoint = Viewpoint::Adopt(new Kel3DViewpoint);
    OpenWindow(*viewpoint);
    EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
}

// What a window has culled but not drawn yet stays, whatever happens to the data that all views share.
TEST_F(HostSceneTest, StaysUntilItIsDrawn) {
    const Viewpoint viewpoint = Viewpoint::Adopt(new Kel3DViewpoint);
    KelReference<KelGraphicWindow> other = m_Window;
    OpenWindow(*viewpoint);
    m_Scheduler->RunFrame();
    // The other window ends between the culling and the drawing of m_Window, and takes its share
    // of the common data with it.
    other = {};
    EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
    EXPECT_EQ(ChangeEdgesWhileAFrameWaits().count(kMesh), 1u);
}

TEST_F(HostSceneTest, ShowsADecalWhoseProjectorEndsBeforeItIsDrawn) {
    mallopt(M_PERTURB, 85);          // whoever uses freed memory fails
    m_Viewpoint->SetPLMViewMode(1);  // the host draws the scene
    auto projector = std::make_unique<KelDecalProjector>();
    projector->m_Matrix = At(0, 0, 3);
    KelDecalItem item;
    // The item holds the bare address, so the projector must be alive whenever a frame may read it
    // through the decal.
    item.m_Projector = projector.get();
    item.rurMaterial = m_Application.Get();
    KelDecalItem& decal = RurSGOccurrenceHook::Of(*m_Root).EditScene().AddDecal(item, *m_Mesh);
    // The scene already has the decal, but the mesh doesn't name it yet. This is also the picture
    // that must come back when the projector is gone.
    const Draws without = DrawFrames();
    Edit<RurSGMaterialFeature>().m_MappingValue = reinterpret_cast<uintptr_t>(&decal);
    const Draws seen = DrawFrames();
    EXPECT_NE(seen, without);

    m_Window->Draw();
    // The first of two single frames: it prepares the draws while the projector is still there.
    // The second one below draws them after it has ended.
    m_Scheduler->RunFrame();
    // The decal lets go of the projector before it is deleted, so nothing that reads the decal
    // later finds a dead pointer.
    decal.m_Projector = nullptr;
    projector = {};
    m_Scheduler->RunFrame();
    // Reads the frame as it stands. DrawFrames would ask for another draw, which could no longer
    // show the decal.
    EXPECT_EQ(ReadFrame(), seen);
    EXPECT_EQ(DrawFrames(), without);
}

// The frame in between shows the scene as it was before, also when it drops what waits for new passes.
TEST_F(HostSceneTest, IsDrawnAnewUnderHighlightsWhenItChangedBeforeItsPictureCame) {
    l_KelSupportSettings& settings = m_Window->GetLetter()->m_Settings;
    // With these settings the view can keep its picture and draw only the highlights anew over it,
    // so a change that it misses would leave the old picture standing.
    settings.m_StayReadyForSprite = 1;
    settings.m_SpritesActivated = true;
    for (const float background : {0.0f, 0.5f}) {
        Place(*m_Mesh, At(0, 0, 0));
        DrawFrames();
        m_Window->Draw();
        m_Scheduler->RunFrame();
        // The frame before has prepared the draws at the old place, and the mesh moves before they
        // come out. The view must notice that the picture it then gets is already out of date.
        Place(*m_Mesh, At(0.25, 0.5, 0));
        m_Window->m_Settings.m_BackgroundColor.m_Red = background;
        m_Scheduler->RunFrame();
        EXPECT_EQ(DrawFrames(), (Draws{kMovedMesh, kLine, kMarker})) << background;
    }
}

TEST_F(HostSceneTest, IsDrawnAnewUnderHighlightsWhenItChangedWhileItWasLeftOut) {
    l_KelSupportSettings& settings = m_Window->GetLetter()->m_Settings;
    settings.m_StayReadyForSprite = 1;
    settings.m_SpritesActivated = true;
    for (const auto setting :
         {&l_KelSupportSettings::m_GPGPUOnlyDraw, &l_KelSupportSettings::m_CullingRenderEnabled}) {
        Place(*m_Mesh, At(0, 0, 0));
        DrawFrames();
        // Flips the setting from whatever it was and flips it back after the move. The mesh so
        // changes place only while the view is set differently.
        settings.*setting = !(settings.*setting);
        Place(*m_Mesh, At(0.25, 0.5, 0));
        DrawFrames();
        settings.*setting = !(settings.*setting);
        // No change is made after the setting is back, so the view has to remember that it missed
        // the move.
        EXPECT_EQ(DrawFrames(), (Draws{kMovedMesh, kLine, kMarker}));
    }
}

// Whoever names the material and draws the part.
TEST_F(HostSceneTest, IsDrawnAnewUnderHighlightsWhenAMaterialChanged) {
    l_KelSupportSettings& settings = m_Window->GetLetter()->m_Settings;
    settings.m_StayReadyForSprite = 1;
    settings.m_SpritesActivated = true;
    const auto bright = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    bright->m_PropertiesActivation = 1;
    bright->m_Colors[KelGraphicMaterial::eDiffuse][2] = 1;
    bright->m_Coefficients[KelGraphicMaterial::eDiffuse] = 1;
    DrawFrames();
    // The application that the mesh names gets another material. Neither material changes, so the
    // exchange itself must cause the new picture.
    m_Application->SetGraphicMaterial(bright.Get());
    EXPECT_EQ(DrawFrames(), (Draws{kBrightMesh, kLine, kMarker}));
    m_Application->SetGraphicMaterial(m_Blue.Get());

    // That of the view, which has no id
    const auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    Edit<RurSGMaterialFeature>().m_MaterialId = 0;
    settings.m_DefaultMaterialApplication = application.Get();
    for (const int isObservable : {1, 0}) {
        m_Mesh->SetObservable(isObservable);
        application->SetGraphicMaterial(m_Blue.Get());
        DrawFrames();
        // The round before left the coefficient at 0.5, which looks just like m_Blue. Without this
        // the exchange of materials couldn't be seen.
        bright->m_Coefficients[KelGraphicMaterial::eDiffuse] = 1;
        application->SetGraphicMaterial(bright.Get());
        EXPECT_EQ(DrawFrames(), (Draws{kBrightMesh, kLine, kMarker}));
        // Now the material itself changes: 1 * 0.5 is the colour of m_Blue again, so kMesh is
        // expected although bright is still in use.
        bright->m_Coefficients[KelGraphicMaterial::eDiffuse] = 0.5f;
        bright->NotifyModified();
        EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
    }
    settings.m_DefaultMaterialApplication = nullptr;
}

// While only the pointer moves, the marks of the selected parts stay, unless these may look different.
TEST_F(HostSceneTest, DrawsTheSelectionAnewOnlyWhenSomethingChanged) {
    l_KelSupportSettings& settings = m_Window->GetLetter()->m_Settings;
    settings.m_StayReadyForSprite = 1;
    settings.m_SpritesActivated = true;
    settings.m_HighlightRendering[0].m_OutlineOn = 1;
    const auto other = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    m_Root->AddChild(other.Get());
    // Names a part by the path to it, here root and mesh, instead of by the part alone.
    const auto place = KelReference<KelVizBasePathElementRep>::Adopt(new KelVizBasePathElementRep);
    place->GetPath().m_Reps.Append(m_Root.Get());
    place->GetPath().m_Reps.Append(m_Mesh.Get());
    list<KelRep>& selection = m_Viewpoint->GetHighlightRepList();
    // These run in order and build on each other: the mesh must be selected before its move
    // counts, and the path must be in the selection before it gets longer.
    const std::function<void()> changes[] = {
        [&] { selection.Append(m_Mesh.Get()); },
        [&] { Place(*m_Mesh, At(0.25, 0.5, 0)); },
        [&] {
            m_Viewpoint->Set({0, 0, 9}, {0, 0, -1}, {0, 1, 0});
        },
        [&] {
            settings.m_HighlightRendering[0].m_OutlineColor = {255, 0, 0, 255};
            m_Window->SetUpdatePassAlgoFlag(1);
        },
        [&] { selection.Append(place.Get()); },
        [&] { place->GetPath().m_Reps.Append(other.Get()); },
        [&] {
            settings.m_ViewpointPersistence = 1;  // a frame without marks
            m_Window->_ForceSynchro();
            m_Window->Draw();
            m_Scheduler->RunFrame();
            settings.m_ViewpointPersistence = 0;
        },
    };
    // Asks for one draw and looks at all frames that follow. The pass may run in just one of them,
    // so looking only at the last frame could miss it.
    const auto isDrawn = [&] {
        m_Window->Draw();
        bool isIn = false;
        for (int i = 0; i < 5; ++i) {
            m_Scheduler->RunFrame();
            isIn |= GetPasses().contains("RenderSG : Highlight");
        }
        return isIn;
    };
    for (const auto& change : changes) {
        change();
        // The difference of the addresses is the index of the change, which tells the failing one
        // in the message.
        EXPECT_TRUE(isDrawn()) << &change - changes;
        isDrawn();  // when the picture was drawn anew, too, these are the first marks over it
        EXPECT_FALSE(isDrawn()) << &change - changes;
    }
    // Each time the host draws, it may draw something else.
    selection.Append(m_Line.Get());
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(isDrawn());
    }
    // The selection belongs to the viewpoint of the fixture, so it is emptied before the reps of
    // this test end.
    selection.Clear();
}

struct WithoutSharedBuffers {
    // As with ShortOfMemory, this has to be set before the engine starts, so the struct comes
    // first among the bases below.
    WithoutSharedBuffers() { setenv("RurDisableSharing", "1", 1); }
};
class HostSceneWithOwnBuffers : WithoutSharedBuffers, public HostSceneTest {};

TEST_F(HostSceneWithOwnBuffers, StaysUntilItIsDrawn) {
    // The same course as in HostSceneTest, but the views have no common buffers, so the waiting
    // draws must last in that setup too.
    EXPECT_EQ(ChangeEdgesWhileAFrameWaits().count(kMesh), 1u);
}

TEST_F(HostSceneTest, IsCompleteInTheSingleDrawOfASupport) {
    m_Window = {};
    const auto support = MakeTextureSupport();
    const Viewpoint viewpoint = Viewpoint::Adopt(new Kel3DViewpoint);
    Show(*viewpoint);
    support->AddViewpoint(viewpoint.Get());
    // No scheduler runs here and there is no second chance: all that the scene needs must be built
    // and drawn within this one call.
    support->Draw();
    EXPECT_EQ(ReadFrame(), (Draws{kMesh, kLine, kMarker}));
    m_Blue->m_Coefficients[KelGraphicMaterial::eDiffuse] = 1;
    m_Blue->NotifyModified();
    // A changed material must show in the very next draw as well, not one draw later.
    support->Draw();
    EXPECT_EQ(ReadFrame(), (Draws{kBrightMesh, kLine, kMarker}));
}

TEST_F(HostSceneTest, MayComeAfterTheFirstDraw) {
    m_Window = {};
    const auto support = MakeTextureSupport();
    const Viewpoint viewpoint = Viewpoint::Adopt(new Kel3DViewpoint);
    viewpoint->SetMain3DViewpoint(1);
    support->AddViewpoint(viewpoint.Get());
    // The viewpoint is still empty, so the support has already drawn without the scene when Show
    // adds it.
    support->Draw();
    Show(*viewpoint);
    support->Draw();
    EXPECT_EQ(ReadFrame(), (Draws{kMesh, kLine, kMarker}));
}

// What the host drew with last has ended with it.
TEST_F(HostSceneTest, OutlivesAnException) {
    struct Drawing : KelRep {
        void FillDisplayList(KelPooledDisplayList& displayList) const override {
            displayList.m_Entries[eDLEdge].push_back({0, nullptr, [this](KelDrawRender& render) {
                                                          // The callback may also be called when the renderer
                                                          // doesn't show reps. It fails only when it does, so
                                                          // that the exception comes in the middle of real
                                                          // drawing.
                                                          if (m_IsFailing && render.ShowsReps()) {
                                                              Fail(render);
                                                          }
                                                      }});
        }
        static void Fail(KelDrawRender& render) {
            const auto material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
            render.SetCurrentMaterial(material.Get());
            // Leaving the function releases the material while it is still the renderer's current
            // one. The draws after the exception must not touch it.
            throw std::runtime_error("host");
        }
        bool m_IsFailing = false;
    };
    mallopt(M_PERTURB, 85);  // whoever uses freed memory fails
    m_Window = {};
    const auto support = MakeTextureSupport();
    const auto drawing = KelReference<Drawing>::Adopt(new Drawing);
    m_Viewpoint->AddRep(drawing.Get());
    support->AddViewpoint(m_Viewpoint.Get());
    support->Draw();
    drawing->m_IsFailing = true;
    EXPECT_THROW(support->Draw(), std::runtime_error);
    drawing->m_IsFailing = false;
    support->Draw();  // also fills the pass of computations, which shows nothing
    support->Draw();
    // The failing rep draws nothing itself, so the picture must be complete and show no trace of
    // it.
    EXPECT_EQ(ReadFrame(), (Draws{kMesh, kLine, kMarker}));
}

TEST_F(HostSceneTest, IsWholeAfterADrawThatFailed) {
    struct Shader : KelIShader {
        int GetImplementation() override {
            // Takes the failure and clears it before throwing, so only the first request fails and
            // the next draw finds a working shader.
            switch (std::exchange(m_Failure, 0)) {
                case 1:
                    throw std::bad_alloc();
                case 2:
                    throw std::runtime_error("host");
                default:
                    return 0;
            }
        }
        int m_Failure = 0;
    } shader;
    m_Window = {};
    m_Blue->m_Shader = &shader;
    for (const int failure : {1, 2}) {
        // A new support for each kind of failure, so the second case doesn't start from what the
        // first one left behind.
        const auto support = MakeTextureSupport();
        support->AddViewpoint(m_Viewpoint.Get());
        shader.m_Failure = failure;
        EXPECT_THROW(support->Draw(), std::exception);
        support->Draw();
        EXPECT_EQ(ReadFrame(), (Draws{kMesh, kLine, kMarker})) << failure;
    }
    // The shader ends with this test, but m_Blue belongs to the fixture and would otherwise still
    // point to it while that is taken down.
    m_Blue->m_Shader = nullptr;
}

// Without a retained scene the host's own drawing shows all of it.
TEST_F(HostSceneTest, IsInImagesToo) {
    m_Window = {};
    KelPixelImage image(200, 100, RGB_8BIT);
    const auto support = KelReference<KelSupport>::Adopt(Driver_CreateSupport(nullptr, &image, 0, 0));
    support->m_Settings.m_ViewMode = kShaded;
    const Viewpoint viewpoint = Viewpoint::Adopt(new Kel3DViewpoint);
    Show(*viewpoint);
    support->AddViewpoint(viewpoint.Get());
    support->Draw();
    // Only the number is compared: the mesh, the line and the marker.
    EXPECT_EQ(ReadFrame().size(), 3u);
    // Hides all that hangs under the root. The line and the marker don't, so two draws are left.
    RurSGOccurrenceHook::Of(*m_Root).Edit<RurSGAttributesFeature>().m_State = RurSGAttributesFeature::eHidden;
    support->Draw();
    EXPECT_EQ(ReadFrame().size(), 2u);
}

// A host lets go of its things between frames and from its callbacks, in any order.
class Closer : public KelEventSubscriber {
public:
    explicit Closer(KelGraphicWindow& window) {
        AddCallback(window.GetCallbackManager(), KelGraphicWindow::GRAPHICWINDOW_ENDING_DRAW, &Closer::_OnEnd,
                    nullptr);
    }
    // Filled by the test and run once at the end of the window's next draw.
    std::vector<std::function<void()>> m_Steps;

private:
    void _OnEnd(KelCallbackEvent, void*, void*) {
        // Empties the member before the first step runs. The steps then come from a list of their
        // own, so a further callback finds nothing to repeat.
        for (const auto& step : std::exchange(m_Steps, {})) {
            step();
        }
    }
};

TEST_F(HostSceneTest, EndsInAnyOrder) {
    m_Window = {};
    // The order in which the four steps run. The loop goes through all 24 orders, each once
    // between frames and once within a callback.
    std::array<size_t, 4> order{0, 1, 2, 3};
    do {
        for (const bool isInFrame : {false, true}) {
            Viewpoint viewpoint = Viewpoint::Adopt(new Kel3DViewpoint);
            auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
            part->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
            part->m_Triangles = std::vector<uint16_t>{0, 1, 2};
            m_Root->AddChild(part.Get());
            OpenWindow(*viewpoint);
            // The part is now in the tree and in the viewpoint's own list, so both have to cope
            // with its end.
            viewpoint->AddRep(part.Get());
            Closer closer(*m_Window);
            const std::function<void()> steps[] = {
                [&] { m_Window = {}; },
                [&] { m_Window ? m_Window->RemoveViewpoint(viewpoint.Get()) : void(); },
                [&] { viewpoint = {}; },
                [&] {
                    m_Root->RemoveChild(part.Get());
                    part = {};
                },
            };
            m_Window->Draw();
            for (const size_t step : order) {
                if (isInFrame) {
                    // Only collects the steps here. They run together in the callback, at the end
                    // of the draw in the frame below.
                    closer.m_Steps.push_back(steps[step]);
                } else {
                    m_Scheduler->RunFrame();
                    steps[step]();
                }
            }
            m_Scheduler->RunFrame();
            // Runs the steps that no callback has taken, so that each round lets go of all its
            // objects. Outside a frame the list is empty.
            for (const auto& step : std::exchange(closer.m_Steps, {})) {
                step();
            }
        }
    } while (std::ranges::next_permutation(order).found);
    // After all these endings the engine must still be able to serve a new window. The parts of
    // the rounds are gone, so only the scene of the fixture is expected.
    const Viewpoint viewpoint = Viewpoint::Adopt(new Kel3DViewpoint);
    OpenWindow(*viewpoint);
    EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
}

}  // namespace
