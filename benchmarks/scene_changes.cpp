// What a host's scene costs, from the first frame to the last part: each change should cost what it changes,
// whatever else the scene holds. A part is a placed bag with one of a hundred meshes that all parts share.
#include <Anvil/vSoftwareDevice.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <OndixBase/Driver.h>
#include <Plinth/KelGraphicWindow.h>
#include <Windows/Windows.h>
#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <cstdlib>
#include <deque>

namespace {

using Clock = std::chrono::steady_clock;

// Builds a square grid of small tetrahedra under one root bag, shows it from above in an
// off-screen sized window, and then changes and draws it on demand. The constructor starts the
// engine, makes the shared meshes, fills the grid and only then attaches the viewpoint and exposes
// the window. The benchmark calls the changing methods between draws and times both together.
// Parts leave in the order in which they came, so the queue of parts and the children of the root
// stay in step. After Close no window is left, so nothing may be drawn any more.
class Host {
public:
    explicit Host(uint32_t partCount) : m_Side(std::ceil(std::sqrt(partCount))) {
        // Runs once per process, although each part count builds a new Host. The environment is
        // set before the engine starts, and the 0 keeps a value that the caller has set already.
        static const bool s_IsStarted = [] {
            setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 0);
            Driver_InitializeRenderEngine();
            vSoftwareDevice::SetDrawing(false);
            KelVisualizationScheduler::CreateInstance();
            KelVisualizationScheduler::SetNewFrameFunction([](list<KelGraphicWindow>& windows) {
                Driver_NotifyNewFrame(&windows);
                Driver_PrepareNewFrame(&windows);
            });
            return true;
        }();
        static_cast<void>(s_IsStarted);
        for (uint32_t i = 0; i < 100; ++i) {
            // Edge lengths run from 0.3 to 0.597, so no two meshes are equal, and all fit the
            // bounding sphere of radius 1 and a grid cell of width 1.
            const auto x = static_cast<float>(0.3 + 0.003 * i);
            auto& mesh = m_Meshes.emplace_back(KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep));
            mesh->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
            mesh->m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, x, 0, 0, 0, x, 0, 0, 0, x});
            mesh->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3, 0, 3, 1, 1, 3, 2};
            auto& look = RurSGOccurrenceHook::Of(*mesh).Edit<RurSGAttributesFeature>();
            look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
            look.m_AttributesB = 0x8080FFFF;
        }
        while (m_Parts.size() < partCount) {
            AddPart();
        }
        m_Viewpoint->SetMain3DViewpoint(1);
        m_Viewpoint->SetFocusDistance(2 * static_cast<float>(m_Side));
        MoveCamera(0);
        m_Viewpoint->AddRootRep(m_Root.Get());
        m_Window = KelReference<KelGraphicWindow>::Adopt(Driver_CreateGraphicWindow(640, 360, 0));
        m_Window->m_Settings.m_ViewMode = eKelViewShading | eKelViewEdges | eKelViewMaterials;
        m_Window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, 640, 360})));
        m_Window->AddViewpoint(m_Viewpoint.Get());
        m_Window->Expose();
    }

    void Draw() {
        m_Window->Draw();
        KelVisualizationScheduler::GetInstance()->RunFrame();
    }
    // Until nothing is left to be made.
    void Settle() {
        for (int i = 0; i < 8; ++i) {
            Draw();
        }
    }
    // The way counts from the middle of the grid, not from the last position: steps of 0.1 * i
    // shift the camera by 0.1 each frame.
    void MoveCamera(double way) {
        m_Viewpoint->BeginModification();
        m_Viewpoint->Set({m_Side / 2 + way, m_Side / 2, 100}, {0, 0, -1}, {0, 1, 0});
        m_Viewpoint->EndModification();
    }
    void AddPart() {
        auto part = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
        RurSGOccurrenceHook::Of(*part).SetMatrix(GetPlace(m_Count));
        // The place above must be computed before this increment. Part 250 gets mesh 50.
        part->AddChild(m_Meshes[m_Count++ % m_Meshes.size()].Get());
        m_Root->AddChild(part.Get());
        m_Parts.push_back(std::move(part));
    }
    // From the first to the last, as a host empties its tree.
    void RemovePart() {
        // Detached from the root first, while the queue's reference still keeps the part alive.
        m_Root->RemoveChild(m_Parts.front().Get());
        m_Parts.pop_front();
    }
    void MovePart(uint32_t step) {
        // Needs at least one part. With 200 parts, number 100 leaves cell (10, 6) for (1, 0) at
        // step 1.
        RurSGOccurrenceHook::Of(*m_Parts[m_Parts.size() / 2]).SetMatrix(GetPlace(step % 1000));
    }
    void Close() {
        m_Window->RemoveViewpoint(m_Viewpoint.Get());
        m_Window = {};
        while (!m_Parts.empty()) {
            RemovePart();
        }
    }

private:
    // Row by row, with the translation in the last four values. For side 15, number 17 lies at (2,
    // 1); from 225 on the cells are used again. The side must not be 0.
    Kel4x4Matrix GetPlace(uint32_t number) const {
        const auto side = static_cast<uint32_t>(m_Side);
        const double matrix[16] = {
            1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, double(number % side), double(number / side % side), 0, 1};
        return Kel4x4Matrix(matrix);
    }

    const double m_Side;
    // Parts ever added; removal doesn't lower it, so later parts continue the sequence of places
    // and meshes.
    uint32_t m_Count = 0;
    std::vector<KelReference<KelSurfacicRep>> m_Meshes;
    std::deque<KelReference<Kel3DBagRep>> m_Parts;
    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    KelReference<KelGraphicWindow> m_Window;
};

// Milliseconds
template <class Body>
double Measure(const Body& body) {
    const auto start = Clock::now();
    body();
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// The mean of some frames, each after a change.
template <class Change>
double MeasureFrames(Host& host, const Change& change) {
    constexpr int kFrames = 10;
    return Measure([&] {
               for (int i = 0; i < kFrames; ++i) {
                   // Steps start at 1, since step 0 would leave the camera where it is.
                   change(i + 1);
                   host.Draw();
               }
           }) /
           kFrames;
}

// The order matters, as each measurement starts from the scene that the one before left. Ten parts
// added and ten removed restore the count; of 200 parts, 20 then go at once and Close empties the
// remaining 180.
void SceneChanges(benchmark::State& state) {
    const auto count = static_cast<uint32_t>(state.range(0));
    for (auto _ : state) {
        Host host(count);
        auto& times = state.counters;
        times["1 first"] = Measure([&] { host.Draw(); });
        host.Settle();
        times["2 unchanged"] = MeasureFrames(host, [](int) {});
        times["3 camera"] = MeasureFrames(host, [&](int i) { host.MoveCamera(0.1 * i); });
        times["4 moved"] = MeasureFrames(host, [&](int i) { host.MovePart(static_cast<uint32_t>(i)); });
        times["5 added"] = MeasureFrames(host, [&](int) { host.AddPart(); });
        times["6 removed"] = MeasureFrames(host, [&](int) { host.RemovePart(); });
        times["7 tenth removed"] = Measure([&] {
            for (uint32_t i = 0; i < count / 10; ++i) {
                host.RemovePart();
            }
        });
        times["8 frame after"] = Measure([&] { host.Draw(); });
        times["9 closed"] = Measure([&] { host.Close(); });
    }
}
BENCHMARK(SceneChanges)
    ->ArgName("parts")
    ->Arg(200)
    ->Arg(20'000)
    ->Arg(200'000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

}  // namespace
