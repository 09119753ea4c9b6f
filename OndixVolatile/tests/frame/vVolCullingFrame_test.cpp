/*
 * Fills a culling frame from a hand-built context and checks what it makes of it. Filling copies
 * the render data and the cameras and points the context and its display lists at the copies. It
 * also makes viewpoints for the cameras whose passes show the culled draws, with separate ones for
 * highlighted, pre-highlighted and on-top elements. Cameras and passes therefore have to be added
 * before Fill. Afterwards a pass leads to the copy of its camera, while m_Cameras of the fixture
 * still holds the originals.
 */
#include "frame/vVolCullingFrame.h"

#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelProjection.h>
#include <Arbor/KelReps.h>
#include <Kiln/vNodeBase.h>
#include <gtest/gtest.h>

#include <deque>
#include <string>

#include "TestSupport.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// The node carries kCulled alone. A pass shows it if its filter mask shares that bit and its
// required mask asks for no bit that the node lacks.
constexpr uint64_t kCulled = 1;
constexpr uint64_t kOther = 2;

// A context of the render manager with passes of its own, and the frame that is filled from it.
class vVolCullingFrameTest : public testing::Test {
protected:
    vVolCullingFrameTest() { m_Node->m_FilterMask = kCulled; }
    // The frame goes before the context it was filled from, and both go while the lists and
    // cameras that the passes refer to still exist.
    ~vVolCullingFrameTest() override {
        m_Frame = nullptr;
        m_Context.Reset();
    }

    // The first camera added is the main one. Later ones go to the front of the culling order,
    // which thus runs opposite to m_Cameras: main and then shadow are culled as shadow, main.
    vCamera& AddCamera() {
        vCamera* const camera = m_Cameras.emplace_back(vCamera::CreateInstance()).Get();
        m_Context->m_Cameras.push_back(camera);
        m_Context->m_CullingCameras.insert(m_Context->m_CullingCameras.begin(), camera);
        return *camera;
    }
    const vDisplayList& AddPass(vCamera& camera, uint64_t filterMask = kCulled, uint64_t requiredMask = 0) {
        vDisplayList& list = m_Lists.emplace_back();
        list.m_Camera = &camera;
        list.m_FilterMask = filterMask;
        list.m_RequiredMask = requiredMask;
        m_Context->m_Passes.emplace_back().m_DisplayList = &list;
        return list;
    }
    // Replaces the former frame, so a reference from an earlier call must not be used after this
    // one.
    vVolCullingFrame& Fill(KelViewpoint& viewpoint) {
        m_Frame = vVolCullingFrame::Create(false);
        m_Frame->Fill(m_Context, &m_Support, &viewpoint, m_Node.Get());
        return *m_Frame;
    }
    // Works only after Fill, which has put the copied camera into the pass; the frame's map is
    // keyed by the copies. Null means that the camera got no viewpoints.
    const vVolCameraViewpoints* Find(const vDisplayList& pass) const {
        const auto found = m_Frame->m_Cameras.find(pass.m_Camera);
        return found != m_Frame->m_Cameras.end() ? &found->second : nullptr;
    }

    TestSupport m_Support;
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    const ONK::vRefPtr<vNode3D> m_Node = vNode3D::CreateInstance();
    // A deque leaves its elements in place when it grows at the end. The passes hold their
    // addresses and the tests keep references to them, which a vector would invalidate.
    std::deque<vDisplayList> m_Lists;
    std::vector<ONK::vRefPtr<vCamera>> m_Cameras;
    vRecyclePool<vPushContext> m_Pool;
    vRecyclePoolRef<vPushContext> m_Context = m_Pool.Acquire();
    ONK::vSmartPtr<vVolCullingFrame> m_Frame;
};

// A rep per letter, told apart by its name.
class vNamedReps {
public:
    explicit vNamedReps(bool is3D) : m_Is3D(is3D) {}

    // The kind of rep has to fit the viewpoint whose list it joins. The adopted reference keeps
    // the rep alive as long as this object, so its address can't be taken by another rep while
    // names are looked up.
    void Add(list<KelRep>& reps, char name) {
        KelRep* const rep = m_Is3D ? static_cast<KelRep*>(new Kel3DCuboidRep) : new Kel2DRep;
        m_Reps.emplace_back(KelReference<KelRep>::Adopt(rep), name);
        reps.Append(rep);
    }
    // "." is the rep that carries the bounds; "-" stands for no viewpoint.
    std::string Name(const KelReference<KelViewpoint>& viewpoint) const {
        // An existing viewpoint without reps gives an empty string, which stays distinct from the
        // "-" of a missing one.
        std::string names = viewpoint ? "" : "-";
        for (KelRep* const rep : viewpoint ? viewpoint->GetRepList() : list<KelRep>()) {
            const bool isFinal =
                KelSysDynamicCast<Kel3DFinalRep>(rep) || KelSysDynamicCast<Kel2DFinalRep>(rep);
            // Starts as "?" and is replaced when the rep is a known one, so a "?" in the result
            // gives away a rep that the test didn't add.
            names += isFinal ? '.' : '?';
            for (const auto& [known, name] : m_Reps) {
                names.back() = known.Get() == rep ? name : names.back();
            }
        }
        return names;
    }

private:
    bool m_Is3D;
    std::vector<std::pair<KelReference<KelRep>, char>> m_Reps;
};

}  // namespace

TEST_F(vVolCullingFrameTest, WorksOnCopies) {
    vNEViewpointRenderData live;
    live.m_Gamma = 2;
    m_Context->m_RenderData = &live;
    vCamera& main = AddCamera();
    vCamera& shadow = AddCamera();
    const vDisplayList* const passes[] = {&AddPass(main), &AddPass(shadow), &AddPass(main)};
    const vVolCullingFrame& frame = Fill(*m_Viewpoint);
    // Changed after the fill: the frame has to keep the 2 it copied.
    live.m_Gamma = 3;

    EXPECT_EQ(frame.m_RenderData->m_Gamma, 2);
    EXPECT_EQ(m_Context->m_RenderData.Get(), frame.m_RenderData.get());
    // Three passes but two cameras: the passes of the main camera share one copy, so the map has
    // two entries.
    EXPECT_EQ(passes[0]->m_Camera, passes[2]->m_Camera);
    EXPECT_EQ(frame.m_Cameras.size(), 2u);
    const std::vector<vCamera*> copies = {passes[0]->m_Camera.Get(), passes[1]->m_Camera.Get()};
    EXPECT_NE(copies[0], &main);
    EXPECT_NE(copies[1], &shadow);
    EXPECT_EQ(m_Context->m_Cameras, copies);
    EXPECT_EQ(m_Context->m_CullingCameras, std::vector({copies[1], copies[0]}));
    EXPECT_EQ(frame.m_MainViewpoint.Get(), Find(*passes[0])->m_Main.Get());
    EXPECT_NE(frame.m_MainViewpoint.Get(), m_Viewpoint.Get());
}

TEST_F(vVolCullingFrameTest, OnlyPassesThatShowHostDrawsGetViewpoints) {
    vCamera& main = AddCamera();
    const vDisplayList& mainPass = AddPass(main, kOther);
    // Filter 3 shares bit 1 with the node and the required 1 is there, so this one gets a
    // viewpoint. The next has filter 2, which shares nothing, and the last requires 2, which the
    // node lacks.
    const vDisplayList& shown = AddPass(AddCamera(), kCulled | kOther, kCulled);
    const vDisplayList& filtered = AddPass(AddCamera(), kOther);
    const vDisplayList& required = AddPass(AddCamera(), kCulled, kOther);
    const vVolCullingFrame& frame = Fill(*m_Viewpoint);
    EXPECT_EQ(Find(mainPass), nullptr);
    EXPECT_NE(Find(shown), nullptr);
    EXPECT_EQ(Find(filtered), nullptr);
    EXPECT_EQ(Find(required), nullptr);
    EXPECT_TRUE(frame.m_MainViewpoint) << "the sizes that are culled come from it";
}

TEST_F(vVolCullingFrameTest, OtherCamerasShowTheSceneAsTheySeeIt) {
    AddPass(AddCamera());
    // Neither range is centred on zero, so a viewpoint that only took over an opening angle would
    // lose the shift.
    const auto perspective = KelProjection::MakePerspective(-2, 3, -1, 2, 4, 400);
    const auto parallel = KelProjection::MakeOrthographic(-2e5, 3e5, -1e5, 2e5, -10, 4e5);
    Kel3DViewpoint placed;
    placed.Set({10, 20, 30}, {1, 2, -2}, {0, 0, 1});
    Kel3DViewpoint mirrored = placed;
    mirrored.SetIndirectAxisMode();
    // Each pair becomes a camera after the main one. That one gets no matrices here, which is why
    // the comparison below starts at 1.
    for (const auto& [viewpoint, projection] :
         {std::pair(&placed, &perspective), {&placed, &parallel}, {&mirrored, &perspective}}) {
        double values[2][16];
        viewpoint->GetInverseMatrix().GetMatrix(values[0]);
        projection->GetMatrix(values[1]);
        vCamera& camera = AddCamera();
        camera.SetViewAndProjMatrix(values[0], values[1]);
        AddPass(camera);
    }
    Fill(*m_Viewpoint);
    for (size_t i = 1; i < m_Lists.size(); ++i) {
        const auto* const seen = KelSysDynamicCast<Kel3DViewpoint>(Find(m_Lists[i])->m_Main.Get());
        double view[16], projection[16];
        seen->GetInverseMatrix().GetMatrix(view);
        seen->ComputeProjectionMatrix(1000, 800, 1).GetMatrix(projection);
        for (int e = 0; e < 16; ++e) {
            // The matrices are recomputed from the viewpoint and may differ from the camera's only
            // by rounding on the way there and back.
            EXPECT_NEAR(view[e], m_Cameras[i]->m_View[e], 1e-5) << i << " " << e;
            EXPECT_NEAR(projection[e], m_Cameras[i]->m_Projection[e], 1e-4) << i << " " << e;
        }
    }
}

TEST_F(vVolCullingFrameTest, SpecialElementsGetViewpointsOfTheirOwn) {
    const vDisplayList& pass = AddPass(AddCamera());
    const auto getNames = [&](KelViewpoint& viewpoint, const vNamedReps& reps) {
        m_Context->m_RenderData = nullptr;  // the former frame's
        m_Lists[0].m_Camera = m_Context->m_Cameras[0];
        Fill(viewpoint);
        const vVolCameraViewpoints& viewpoints = *Find(pass);
        // Reads as highlight, pre-highlight, on top: "mh. p. t." has the multicolour rep and the
        // highlighted one together in the first viewpoint.
        return reps.Name(viewpoints.m_Highlight) + " " + reps.Name(viewpoints.m_PreHighlight) + " " +
               reps.Name(viewpoints.m_OnTop);
    };
    const auto fill = [](KelViewpoint& viewpoint, vNamedReps& reps) {
        reps.Add(viewpoint.GetHighlightRepList(), 'h');
        reps.Add(viewpoint.GetPrehighlightRepList(), 'p');
        reps.Add(viewpoint.GetOnTopRepList(), 't');
    };

    vNamedReps reps3D(true);
    reps3D.Add(m_Viewpoint->GetMultiColorHighlightRepList(), 'm');
    // Without the host's setting a multicolour rep alone makes no highlight viewpoint; with it,
    // the rep comes ahead of the ordinary highlights.
    EXPECT_EQ(getNames(*m_Viewpoint, reps3D), "- - -");
    m_Support.m_Host.m_HighlightRendering[0].m_MultiColor = 1;
    EXPECT_EQ(getNames(*m_Viewpoint, reps3D), "m. - -");
    fill(*m_Viewpoint, reps3D);
    EXPECT_EQ(getNames(*m_Viewpoint, reps3D), "mh. p. t.");

    vNamedReps reps2D(false);
    const auto flat = KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint);
    fill(*flat, reps2D);
    // In a flat viewpoint the on-top reps come after the one with the bounds, not before it as in
    // 3D.
    EXPECT_EQ(getNames(*flat, reps2D), "h. p. .t");

    // The host wants the viewpoint itself to be culled, not its copy.
    m_Support.m_Host.m_ViewpointPersistence = 1;
    EXPECT_EQ(getNames(*m_Viewpoint, reps3D), "- - -");
    EXPECT_EQ(m_Frame->m_MainViewpoint.Get(), m_Viewpoint.Get());
}

TEST_F(vVolCullingFrameTest, TheBoundsOfTheWholeViewReachItsSpecialElements) {
    const vDisplayList& pass = AddPass(AddCamera());
    const auto far = KelReference<KelRep>::Adopt(new Kel3DCuboidRep);
    far->SetBoundingSphere(Kel3DBoundingSphere({100, 0, 0}, 1));
    m_Viewpoint->AddRep(far.Get());
    const auto dialog = KelReference<KelRep>::Adopt(new Kel3DCuboidRep);
    dialog->SetBoundingSphere(Kel3DBoundingSphere({-100, 0, 0}, 1));
    m_Viewpoint->GetDialogRepList().Append(dialog.Get());
    m_Viewpoint->GetOnTopRepList().Append(dialog.Get());
    Fill(*m_Viewpoint);
    const auto* const onTop = KelSysDynamicCast<Kel3DViewpoint>(Find(pass)->m_OnTop.Get());
    // The on-top viewpoint draws the dialog alone, whose radius is 1. Its bounds also take in the
    // far rep, so they span -101 to 101 along x, a radius of 101. Bounds of its own elements only
    // would give it other depths than the whole view.
    EXPECT_NEAR(onTop->GetBoundingSphere().GetRadius(), 101, 1e-3);
}
