// What a user waits for who turns an assembly of ten thousand parts, cuts through it and hovers over it, in a
// window of 1920 x 1080. Most of its parts lie behind others.
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/l_KelSupport.h>
#include <OndixBase/Driver.h>
#include <Plinth/KelGraphicWindow.h>
#include <Windows/Windows.h>
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdlib>

#include "Shapes.h"

namespace {

// The block has 22 * 22 * 22 = 10648 parts, with their places one unit apart on each axis.
constexpr int kSide = 22;  // parts along each edge of the block that they fill
// 66 units. Turn lets the eye circle at this radius and half as high, outside the block, whose
// places run from -11 to 10.
constexpr double kDistance = 3.0 * kSide;

// The scene, its viewpoint and its window. The constructor builds all of it and exposes the
// window; after that a frame is one change (Turn, Cut or Hover) followed by Draw.
class Assembly {
public:
    Assembly() {
        std::vector<Mesh> meshes;
        // A hundred shapes, rings at even numbers and cylinders at odd ones. The radii run from
        // 0.3 to 0.498, less than half the spacing between parts.
        for (int i = 0; i < 100; ++i) {
            const float radius = 0.3f + 0.002f * static_cast<float>(i);
            meshes.push_back(i % 2 == 0 ? MakeRing(0.6f * radius, radius, 0.9f) : MakeCylinder(radius, 0.9f));
        }
        for (int i = 0; i < kSide * kSide * kSide; ++i) {
            const auto part = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
            // Splits the part's number into three digits of base 22 and centres each. Part 500
            // gives 500 % 22 - 11 = 5, 22 % 22 - 11 = -11 and 1 - 11 = -10.
            const auto getPlace = [](int number) { return number % kSide - kSide / 2.0; };
            RurSGOccurrenceHook::Of(*part).SetMatrix(
                {{1, 0, 0},
                 {0, 1, 0},
                 {0, 0, 1},
                 {getPlace(i), getPlace(i / kSide), getPlace(i / kSide / kSide)}});
            auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
            look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
            look.m_AttributesB = i % 3 == 0 ? 0xC05030FF : 0x8090A0FF;
            // 7 has no factor in common with 100, so a hundred parts in a row take a hundred
            // different shapes. Part 3 gets shape 21, a cylinder.
            part->AddChild(meshes[static_cast<size_t>(i) * 7 % meshes.size()].Get());
            m_Root->AddChild(part.Get());
            // Hover finds its part by number here.
            m_Parts.push_back(part);
        }
        m_Viewpoint->SetMain3DViewpoint(1);
        m_Viewpoint->SetProjectionType(eKelProjectionConic);
        Turn(0);
        m_Viewpoint->AddRootRep(m_Root.Get());

        m_Window->m_Settings.m_ViewMode = eKelViewShading | eKelViewEdges | eKelViewMaterials;
        m_Window->m_Settings.m_GlobalAmbientLight = {1, 1, 1};
        m_Settings.m_StayReadyForSprite = 1;
        m_Settings.m_HighlightRendering[1].m_OutlineOn = 1;
        m_Settings.m_HighlightRendering[1].m_OutlineColor = {0, 200, 255, 255};
        m_Window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, 1920, 1080})));
        m_Window->AddViewpoint(m_Viewpoint.Get());
        m_Window->Expose();
    }

    // The direction is the way from the eye to the origin divided by kDistance, so the block stays
    // in the middle. A step is 0.02 radians, a little more than one degree.
    void Turn(int step) {
        const double x = std::cos(0.02 * step);
        const double y = std::sin(0.02 * step);
        m_Viewpoint->BeginModification();
        m_Viewpoint->Set({kDistance * x, kDistance * y, kDistance / 2}, {-x, -y, -0.5}, {0, 0, 1});
        m_Viewpoint->EndModification();
    }
    void Cut(int step) {
        auto& planes = RurSGOccurrenceHook::Of(*m_Root).EditScene().m_ClippingPlanes;
        // 0 means that there is no collection yet. The first step makes one and ties it to the
        // root's filter; later steps change the planes under the same id.
        if (m_Section == 0) {
            m_Section = planes.CreateCollection(nullptr);
            RurSGOccurrenceHook::Of(*m_Root).Edit<RurSGFilterFeature>().m_Planes.m_Id = m_Section;
        }
        const float point[] = {0, 0.1f * static_cast<float>(step), 0};
        constexpr float normal[] = {0, 1, 0};
        // Without this the planes of earlier steps would stay in the collection beside the new
        // one.
        planes.ClearClippingPlanes(m_Section);
        planes.AddClippingPlane(m_Section, point, normal);
    }
    void Hover(int step) {
        m_Settings.m_SpritesActivated = true;
        list<KelRep>& hovered = m_Viewpoint->GetPrehighlightRepList();
        hovered.Clear();
        // Counts back from the last part and wraps after 22 steps, so the hovered parts form one
        // row along x at the block's upper edge, where y and z are both 10. Step 1 gives part
        // 10646.
        hovered.Append(m_Parts[m_Parts.size() - 1 - static_cast<size_t>(step) % kSide].Get());
    }

    void Draw() {
        m_Window->Draw();
        KelVisualizationScheduler::GetInstance()->RunFrame();
    }

private:
    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    std::vector<KelReference<Kel3DBagRep>> m_Parts;
    uint32_t m_Section = 0;
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    const KelReference<KelGraphicWindow> m_Window =
        KelReference<KelGraphicWindow>::Adopt(Driver_CreateGraphicWindow(1920, 1080, 0));
    // Refers into the window's letter, so it has to be declared after m_Window, which is
    // initialised first.
    l_KelSupportSettings& m_Settings = m_Window->GetLetter()->m_Settings;
};

void AssemblyFrames(benchmark::State& state, void (Assembly::*change)(int)) {
    // The last argument 0 leaves a value that the environment already has.
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 0);
    Driver_InitializeRenderEngine();
    KelVisualizationScheduler::CreateInstance();
    KelVisualizationScheduler::SetNewFrameFunction(
        [](list<KelGraphicWindow>& windows) { Driver_NotifyNewFrame(&windows); });
    Assembly assembly;
    int step = 0;
    // The change is part of the measured time, and the steps go on from those of the warm-up.
    const auto draw = [&] {
        (assembly.*change)(++step);
        assembly.Draw();
    };
    for (int i = 0; i < 4; ++i) {  // until everything is made, and a whole picture is there
        draw();
    }
    for (auto _ : state) {
        draw();
    }
}
// With the number of iterations fixed, a run measures steps 5 to 24 however fast the machine is,
// so two runs draw the same pictures.
BENCHMARK_CAPTURE(AssemblyFrames, TurningCamera, &Assembly::Turn)
    ->Iterations(20)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(AssemblyFrames, MovingSection, &Assembly::Cut)
    ->Iterations(20)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(AssemblyFrames, Hovering, &Assembly::Hover)
    ->Iterations(20)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
