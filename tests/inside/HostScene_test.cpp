#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelMeshDrawable.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/KelVizStaticCodeExtension.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMatrixPool.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Kiln/vFrameRecord.h>
#include <Kiln/vRenderManager.h>
#include <OndixBase/Driver.h>
#include <Plinth/KelGraphicWindow.h>
#include <Windows/Windows.h>

#include <cstdlib>
#include <set>
#include <sstream>

#include "Installation.h"
#include "VolatileFixture.h"
#include "streams/vBufferFactoryExtension.h"

namespace {

// Draws a green line and a marker at its end, anew in each frame.
class DrawnLine : public KelRep {
public:
    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        displayList.m_Entries[eDLEdge].push_back({0, nullptr, [](KelDrawRender& render) {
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

    HostSceneTest() {
        for (const char* const effect : {"BaseShaded", "BasePoint"}) {
            m_Installation.Write(std::string("pzefx1/") + effect + ".xml", "{}");
        }
        setenv("KelInstallPath", m_Installation.GetPath().c_str(), 1);
        Driver_InitializeRenderEngine();
        // Has the linker take the extension in, which registers itself.
        EXPECT_NE(vBufferFactoryExtension().GetExtensionID(), nullptr);
        m_Scheduler = KelVisualizationScheduler::CreateInstance();
        KelVisualizationScheduler::SetNewFrameFunction([](list<KelGraphicWindow>& windows) {
            Driver_NotifyNewFrame(&windows);
            Driver_PrepareNewFrame(&windows);
        });
        KelVizStaticCodeExtensionDictionary::Register(KelRep::MetaObject(), vIDrawable::MetaObject(),
                                                      new KelMeshDrawable);
        _FillScene();
        _OpenWindow();
    }

    // What the window shows in the end when it is asked to draw once.
    Draws DrawFrames() {
        m_Window->Draw();
        Draws draws;
        for (int i = 0; i < 5; ++i) {
            const uint32_t lastFrame = vRenderManager::GetFrameRecord().GetFrameIndex();
            m_Scheduler->RunFrame();
            if (vRenderManager::GetFrameRecord().GetFrameIndex() != lastFrame) {
                draws = _ReadFrame();
            }
        }
        return draws;
    }
    template <class Feature>
    Feature& Edit() {
        return RurSGOccurrenceHook::Of(*m_Mesh).Edit<Feature>();
    }

    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const KelReference<KelSurfacicRep> m_Mesh = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    const KelReference<DrawnLine> m_Line = KelReference<DrawnLine>::Adopt(new DrawnLine);
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    const KelReference<KelGraphicMaterial> m_Blue =
        KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);

private:
    void _FillScene() {
        m_Mesh->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
        m_Mesh->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
        m_Mesh->m_Triangles = std::vector<uint16_t>{0, 1, 2};
        m_Root->AddChild(m_Mesh.Get());
        Edit<RurSGAttributesFeature>().m_AttributesA |= 3 << 4;  // an ordinary surface

        m_Blue->m_PropertiesActivation = 1;
        m_Blue->m_Colors[KelGraphicMaterial::eDiffuse][2] = 1;
        m_Blue->m_Coefficients[KelGraphicMaterial::eDiffuse] = 0.5f;
        m_Application->SetGraphicMaterial(m_Blue.Get());
        auto& material = Edit<RurSGMaterialFeature>();
        material.m_MaterialId =
            RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, m_Application.Get());
        material.m_InheritMode = 1;

        const auto lamp = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
        lamp->m_Type = Kel3DLightSourceRep::eArea;
        lamp->m_AreaType = Kel3DLightSourceRep::eSphere;
        lamp->m_Diffuse = {1, 1, 1};
        m_Lights.AddLight(lamp.Get());
    }
    void _OpenWindow() {
        m_Viewpoint->SetMain3DViewpoint(1);
        m_Viewpoint->Set({0, 0, 10}, {0, 0, -1}, {0, 1, 0});
        m_Viewpoint->AddRootRep(m_Root.Get());
        m_Viewpoint->AddRep(m_Line.Get());
        m_Window = KelReference<KelGraphicWindow>::Adopt(Driver_CreateGraphicWindow(200, 100, 0));
        m_Window->m_Settings.m_ViewMode = 0xB;  // shaded, with edges and materials
        m_Window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, 200, 100})));
        m_Window->AddViewpoint(m_Viewpoint.Get());
        m_Window->Expose();
    }
    static Draws _ReadFrame() {
        Draws draws;
        for (const vFrameRecord::Request& request : vRenderManager::GetFrameRecord().GetRequests()) {
            for (const vFrameRecord::Pass& pass : request.m_Passes) {
                for (const vFrameRecord::Packet& packet : pass.m_Packets) {
                    draws.insert(std::string(pass.m_Name) + _Describe(packet));
                }
            }
        }
        return draws;
    }
    // Vertices, place, colour and number of area lights
    static std::string _Describe(const vFrameRecord::Packet& packet) {
        const PushedDraw draw(packet.m_Key, packet.m_Packet);
        std::ostringstream text;
        const auto write = [&text](const char* title, const auto& values) {
            text << title;
            for (const auto value : values) {
                text << ' ' << value;
            }
        };
        write(":", draw.GetFloats());
        write(" at", std::span(packet.m_Matrix).subspan(12, 3));
        write(" in", draw.GetFloat4("u_DiffuseColor"));
        text << " under " << draw.GetOption(vShaderOptions::eAreaLightCount);
        return text.str();
    }

    Installation m_Installation;
    KelVisualizationScheduler* m_Scheduler;
    const KelReference<RurMaterialApplication> m_Application =
        KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    KelRurLightSourceManager m_Lights;
    KelReference<KelGraphicWindow> m_Window;
};

constexpr const char* kLine = "RenderSG : Edge: 0 0 0 2 3 4 at 0 0 0 in 0 1 0 1 under 1";
constexpr const char* kMarker = "RenderSG : Edge: 2 3 4 at 0 0 0 in 0 1 0 1 under 1";
constexpr const char* kMesh = "RenderSG : Opaque: 0 0 0 1 0 0 0 1 0 at 0 0 0 in 0 0 0.5 1 under 1";
constexpr const char* kBrightMesh = "RenderSG : Opaque: 0 0 0 1 0 0 0 1 0 at 0 0 0 in 0 0 1 1 under 1";
constexpr const char* kMovedMesh = "RenderSG : Opaque: 0 0 0 1 0 0 0 1 0 at 0.25 0.5 0 in 0 0 0.5 1 under 1";

TEST_F(HostSceneTest, ReachesTheFrameWithItsChanges) {
    EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));

    constexpr double place[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0.25, 0.5, 0, 1};
    Edit<RurSGMatrixFeature>().m_MatrixId = RurMatrixPool::GetInstance().Add(Kel4x4Matrix(place));
    EXPECT_EQ(DrawFrames(), (Draws{kMovedMesh, kLine, kMarker}));

    Edit<RurSGAttributesFeature>().m_State = RurSGAttributesFeature::eHidden;
    EXPECT_EQ(DrawFrames(), (Draws{kLine, kMarker}));
    Edit<RurSGAttributesFeature>().m_State = 0;
    EXPECT_EQ(DrawFrames(), (Draws{kMovedMesh, kLine, kMarker}));

    m_Root->RemoveChild(m_Mesh.Get());
    EXPECT_EQ(DrawFrames(), (Draws{kLine, kMarker}));
}

// The host keeps no rep alive for the engine's sake.
TEST_F(HostSceneTest, DrawsNoDeletedReps) {
    for (int i = 0; i < 3; ++i) {
        auto rep = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
        rep->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
        rep->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 0, 1, 0});
        rep->m_Edges = std::vector<uint16_t>{0, 1};
        m_Root->AddChild(rep.Get());
        EXPECT_EQ(DrawFrames().size(), 4u);
        m_Root->RemoveChild(rep.Get());
        rep = {};
        EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
    }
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
    m_Blue->NotifyModified();
    EXPECT_EQ(DrawFrames(), (Draws{kBrightMesh, kLine, kMarker}));
}

TEST_F(HostSceneTest, IsBackAfterAnEngineStop) {
    DrawFrames();
    for (int i = 0; i < 2; ++i) {
        Driver_StopRenderEngine();
        Driver_RestartRenderEngine();
        EXPECT_EQ(DrawFrames(), (Draws{kMesh, kLine, kMarker}));
    }
}

}  // namespace
