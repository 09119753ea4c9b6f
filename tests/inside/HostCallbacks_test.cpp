/*
 * Checks that a host may close, resize, release or otherwise change supports from within a
 * function that is called while they are drawn. A test opens three supports, plants an act in a
 * drawing or in the question for a camera, and draws. CheckPictures then reopens what is gone and
 * demands a full red picture from all three. Open has to run first in each round, as it renews
 * supports, views and the pointers to the drawings.
 */
#include <Arbor/CustomPassManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/l_KelSupport.h>
#include <OndixBase/Driver.h>
#include <Plinth/KelGraphicWindow.h>
#include <Windows/Windows.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <array>
#include <cstdlib>
#include <functional>
#include <memory>
#include <utility>

#include "PictureRows.h"

namespace {

using Support = KelReference<KelSupport>;

constexpr int kWidth = 6;
constexpr int kHeight = 4;

// Fills the picture with red, and in between lets the host do something, once.
class Drawing : public KelRep {
public:
    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        displayList.m_Entries[eDLEdge].push_back({0, nullptr, [this](KelDrawRender& render) {
                                                      _Draw(render);
                                                      // The act is taken out before it runs, so it happens
                                                      // once even if it causes another drawing, and it
                                                      // stays alive if it destroys this object. Afterwards
                                                      // only render and the static _Draw are used, nothing
                                                      // of this object.
                                                      if (const auto act = std::exchange(m_Act, {})) {
                                                          act();
                                                          _Draw(render);
                                                      }
                                                  }});
    }
    // Mutable, because FillDisplayList is const and the fixture keeps pointers to const. Empty
    // means that nothing happens.
    mutable std::function<void()> m_Act;

private:
    static void _Draw(KelDrawRender& render) {
        // Goes through the middle and far beyond both sides; 20 wide, it covers all 4 rows.
        constexpr float line[] = {-100, 0, 0, 100, 0, 0};
        render.SetColor(1, 0, 0, 1);
        render.SetLineAttributes(20, 1);
        render.ImmediateDraw3DLine(line, 2, 1, eTessNone);
    }
};

// Null for the off-screen support. Draw counts on null for an empty reference too.
KelGraphicWindow* GetWindow(const Support& support) {
    return KelSysDynamicCast<KelGraphicWindow>(support.Get());
}

void RemoveViews(const Support& support) {
    // Takes the first view anew each time, since a removal changes the list.
    while (!support->GetListOfViewpoint().IsEmpty()) {
        support->RemoveViewpoint(*support->GetListOfViewpoint().begin());
    }
}

struct Act {
    // Becomes part of the test's name, so it has to be unique and made of letters and digits.
    const char* m_Name;
    // A plain pointer, so the lambdas can't capture anything. The support comes by reference
    // because an act may empty it.
    void (*m_Run)(Support& support);
};

const Act kActs[] = {
    {"RemovesAView", [](Support& support) { RemoveViews(support); }},
    {"AddsAViewAgain",
     [](Support& support) {
         // Keeps the view alive while no list holds it. There has to be a first view, which Open
         // sees to.
         const KelReference<KelViewpoint> view(*support->GetListOfViewpoint().begin());
         RemoveViews(support);
         support->AddViewpoint(view.Get());
     }},
    {"Closes", [](Support& support) { support = {}; }},
    {"ReleasesTheDevice",
     [](Support& support) {
         // For the off-screen support nothing happens here, yet the test still expects a whole
         // picture.
         if (KelGraphicWindow* const window = GetWindow(support)) {
             window->ReleaseDevice();
         }
     }},
    {"ReleasesAndExposes",
     [](Support& support) {
         if (KelGraphicWindow* const window = GetWindow(support)) {
             window->ReleaseAll();
             window->Expose();
         }
     }},
    {"Resizes",
     [](Support& support) {
         if (KelGraphicWindow* const window = GetWindow(support)) {
             window->ResizeWindow(kWidth + 1, kHeight);
         }
     }},
    {"EndsTheFrame", [](Support& support) { support->ExecuteAndEnd(); }},
    {"Stops", [](Support&) { Driver_StopRenderEngine(); }},
    {"Restarts",
     [](Support&) {
         // Stops and starts within the callback, while the act before this one leaves the restart
         // to CheckPictures.
         Driver_StopRenderEngine();
         Driver_RestartRenderEngine();
     }},
};

// Two windows and an off-screen support, each with a view and a drawing that nobody else holds.
class HostCallbacksTest : public testing::TestWithParam<Act> {
protected:
    HostCallbacksTest() {
        mallopt(M_PERTURB, 85);  // whoever uses freed memory fails
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
    }

    // Opens or repairs what isn't there or shows nothing.
    void Open() {
        for (size_t i = 0; i < m_Supports.size(); ++i) {
            Support& support = m_Supports[i];
            if (!support) {
                const KelSupport model(kWidth, kHeight, nullptr);
                // Places 0 and 1 are windows and place 2 is the off-screen support, which Draw
                // picks by that number.
                support = Support::Adopt(i < 2 ? Driver_CreateGraphicWindow(kWidth, kHeight, 0)
                                               : Driver_CreateSupport(&model, nullptr, 0, 0));
                // Set after the creation, as the windows are made without a model.
                support->m_Settings.m_ColorMap = &m_Colors;
                support->m_Settings.m_ViewMode = eKelViewShading | eKelViewEdges;
            }
            if (support->GetListOfViewpoint().IsEmpty()) {
                const auto view = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
                view->SetMain3DViewpoint(1);
                view->Set({0, 0, 10}, {0, 0, -1}, {0, 1, 0});
                const auto drawing = KelReference<Drawing>::Adopt(new Drawing);
                view->AddRep(drawing.Get());
                support->AddViewpoint(view.Get());
                // Doesn't own the drawing, which lives as long as its view. The pointer is stale
                // once the view is gone, until it is renewed here.
                m_Drawings[i] = drawing.Get();
            }
            if (KelGraphicWindow* const window = GetWindow(support)) {
                // Also done for windows that were open already, as an act may have released their
                // device.
                window->Expose();
            }
        }
    }
    // Whoever ends first runs what all have recorded.
    void Draw(bool isSupportFirst) {
        const auto forEachWindow = [this](auto function) {
            // Looks at the supports anew for each step, since an act may have closed one in the
            // step before.
            for (const Support& support : m_Supports) {
                if (KelGraphicWindow* const window = GetWindow(support)) {
                    function(*window);
                }
            }
        };
        // The second frame runs on whatever an act has left behind in the first.
        for (int frame = 0; frame < 2; ++frame) {
            forEachWindow([](KelGraphicWindow& window) { window.DrawRequest(); });
            forEachWindow([](KelGraphicWindow& window) { window._PerformDraw(0, 0, 0); });
            // At this point the windows have drawn but not ended, so the support is the first to
            // end.
            if (isSupportFirst && m_Supports[2]) {
                m_Supports[2]->Draw();
            }
            forEachWindow([](KelGraphicWindow& window) { window.ExecuteAndEnd(); });
            if (!isSupportFirst && m_Supports[2]) {
                m_Supports[2]->Draw();
            }
        }
    }

    // Whatever happened, all can be drawn again.
    void CheckPictures() {
        // Needed after the act that leaves the engine stopped.
        Driver_RestartRenderEngine();
        Open();
        Draw(false);
        for (const Support& support : m_Supports) {
            // Four rows of "RRRRRR".
            EXPECT_EQ(ReadRows(*support, kWidth, kHeight), PictureRows(kHeight, std::string(kWidth, 'R')));
        }
    }

    // Declared before the supports, so that it is destroyed after them, as they hold its address.
    KelColorMap m_Colors;
    std::array<Support, 3> m_Supports;
    std::array<const Drawing*, 3> m_Drawings = {};
};

TEST_P(HostCallbacksTest, WhileItDraws) {
    for (const bool isSupportFirst : {false, true}) {
        for (size_t drawn = 0; drawn < m_Supports.size(); ++drawn) {
            // The changed support may be the drawn one itself or another: 2 * 3 * 3 = 18 rounds
            // for each act.
            for (Support& changed : m_Supports) {
                SCOPED_TRACE(testing::Message()
                             << "drawn " << drawn << ", changed " << &changed - &m_Supports[0]
                             << (isSupportFirst ? ", the support first" : ""));
                Open();
                // Draws once without an act, so that the act meets supports that have already been
                // in use.
                Draw(false);
                bool hasActed = false;
                // Set after Open, which may have replaced the drawing. It refers to locals of this
                // round and so has to run before the round ends.
                m_Drawings[drawn]->m_Act = [&] {
                    hasActed = true;
                    GetParam().m_Run(changed);
                };
                Draw(isSupportFirst);
                EXPECT_TRUE(hasActed);

                CheckPictures();
            }
        }
    }
}

TEST_P(HostCallbacksTest, WhileItIsAskedForACamera) {
    Kel3DViewpoint camera;
    // The camera isn't on the heap, so this extra count keeps it from being deleted when others
    // let go of it.
    camera.AddRef();
    CustomPassRenderSGDesc pass;
    // The same number as the key in m_Cameras below, which ties the pass to the camera.
    pass.m_CustomCameraID = 1;
    pass.m_Filters = {CustomPassRenderSGDesc::eOpaque};
    for (Support& support : m_Supports) {
        SCOPED_TRACE(&support - &m_Supports[0]);
        Open();
        const auto manager = std::make_shared<CustomPassManager>();
        manager->m_Passes[5] = {&pass};
        manager->m_Cameras[1].m_Viewpoint = &camera;
        manager->m_NeedGenerate = true;
        bool hasActed = false;
        manager->m_OnCamera = [&](uint32_t, Kel3DViewpoint*, Kel3DViewpoint*, uint32_t) {
            // The flag is set before the act runs, so a further question, even during the act,
            // doesn't start it again.
            if (!std::exchange(hasActed, true)) {
                GetParam().m_Run(support);
            }
            return false;
        };
        support->GetLetter()->m_Settings.m_CustomPassManager = manager;
        Draw(false);
        EXPECT_TRUE(hasActed);
        // Lets go of the support and its manager, whose function refers to locals of this round.
        // CheckPictures then opens a new one without it.
        support = {};
        CheckPictures();
    }
}
INSTANTIATE_TEST_SUITE_P(Host, HostCallbacksTest, testing::ValuesIn(kActs),
                         [](const auto& info) { return info.param.m_Name; });

}  // namespace
