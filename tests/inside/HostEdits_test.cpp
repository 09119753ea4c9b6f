/*
 * Edits a scene at random while views on it stay open, and checks that they end with the picture
 * of a view made from scratch. Edit changes the graph of bags and solids or the settings that the
 * views share, and RunFrames lets none to two frames pass after it. At the end of a round Copy
 * rebuilds the graph, a fresh View shows the copy with the same settings, and after five frames
 * the pictures are compared byte by byte. The choices come from one generator, so a seed repeats
 * its edits while the order of draws stays the same.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>
#include <Plinth/KelGraphicWindow.h>
#include <Windows/Windows.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <memory>
#include <random>
#include <set>
#include <sstream>
#include <vector>

namespace {

using Bag = KelReference<Kel3DBagRep>;
using Rep = KelReference<KelRep>;

// A solid with edges, or a flat part without height.
class Solid : public KelSurfacicRep {
public:
    // The fourth vertex lies over (1, 1), inside the triangle of the other three. With a height of
    // 0 it falls into their plane, which makes the flat part.
    explicit Solid(float height) : m_Height(height) {
        m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 4, 0, 0, 0, 4, 0, 1, 1, height});
        m_Triangles = std::vector<uint16_t>{0, 2, 1, 0, 1, 3, 1, 2, 3, 2, 0, 3};
        m_Edges = std::vector<uint16_t>{0, 1, 1, 2, 2, 0, 0, 3, 1, 3, 2, 3};
    }
    const float m_Height;
};

template <class Feature>
void CopyFeature(const RurSGOccurrenceHook& from, RurSGOccurrenceHook& to) {
    if (const auto* const feature = from.Get<Feature>()) {
        to.Edit<Feature>() = *feature;
    }
}

// The same scene as the host would build it in one go.
Rep Copy(KelRep& rep) {
    // Whatever isn't a Solid is rebuilt as a bag, so a further class of rep in the graph needs a
    // case of its own here.
    const auto* const solid = dynamic_cast<const Solid*>(&rep);
    Rep copy = Rep::Adopt(solid ? static_cast<KelRep*>(new Solid(solid->m_Height)) : new Kel3DBagRep);
    const RurSGOccurrenceHook& from = RurSGOccurrenceHook::Of(rep);
    RurSGOccurrenceHook& to = RurSGOccurrenceHook::Of(*copy);
    // These four features are those that Edit changes on a rep. An edit of another feature needs a
    // line here, or the fresh view would lack it.
    CopyFeature<RurSGMatrixFeature>(from, to);
    CopyFeature<RurSGMaterialFeature>(from, to);
    CopyFeature<RurSGAttributesFeature>(from, to);
    CopyFeature<RurSGFilterFeature>(from, to);
    copy->SetObservable(rep.IsObservable());
    // A rep with two parents is visited once below each, so the copy is a tree in which it occurs
    // as two separate reps.
    rep.ForEachChild([&](KelRep& child) { copy->AddChild(Copy(child).Get()); });
    return copy;
}

// A window with a view of its own on a scene.
class View {
public:
    static constexpr int kWidth = 48;
    static constexpr int kHeight = 32;

    View(KelRep& root, const KelSupportSettings& settings) {
        m_Viewpoint->SetMain3DViewpoint(1);
        m_Viewpoint->SetProjectionType(eKelProjectionConic);
        m_Viewpoint->SetFocusDistance(40);
        // The eye is 40 units above the origin and the focus distance is 40, so the focus lies in
        // the plane z = 0, around which _Move places the reps.
        m_Viewpoint->Set({0, 0, 40}, {0, 0, -1}, {0, 1, 0});
        m_Viewpoint->AddRootRep(&root);
        m_Window->m_Settings = settings;
        m_Window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, kWidth, kHeight})));
        m_Window->AddViewpoint(m_Viewpoint.Get());
        m_Window->Expose();
    }

    void Follow(const KelSupportSettings& settings) {
        // Hosts announce what only new passes can show.
        if (m_Window->m_Settings.m_TransparencyMode != settings.m_TransparencyMode ||
            m_Window->m_Settings.m_WireframeMode != settings.m_WireframeMode) {
            m_Window->SetUpdatePassAlgoFlag(1);
        }
        // This has to follow the comparison, which would otherwise find equal settings and set no
        // flag.
        m_Window->m_Settings = settings;
    }
    void Request() { m_Window->Draw(); }
    std::vector<uint8_t> GetPicture() {
        const auto image = KelReference<KelPixelImage>::Adopt(
            m_Window->CapturePixelImage(0, 0, kWidth, kHeight, nullptr, 0));
        const uint8_t* const pixels = image->GetPixels();
        // The bytes are copied into the vector before the image is released at the end of the
        // function.
        return {pixels, pixels + kWidth * kHeight * image->GetPixelSize()};
    }

private:
    // Members are destroyed in reverse order, so the window goes before this reference to its
    // viewpoint.
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    const KelReference<KelGraphicWindow> m_Window =
        KelReference<KelGraphicWindow>::Adopt(Driver_CreateGraphicWindow(kWidth, kHeight, 0));
};

// A host whose user edits at random.
class HostEditsTest : public testing::TestWithParam<uint32_t> {
protected:
    static constexpr uint32_t kViewMode = eKelViewShading | eKelViewEdges | eKelViewMaterials;

    HostEditsTest() : m_Random(GetParam()) {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
        m_Scheduler = KelVisualizationScheduler::CreateInstance();
        KelVisualizationScheduler::SetNewFrameFunction([](list<KelGraphicWindow>& windows) {
            Driver_NotifyNewFrame(&windows);
            Driver_PrepareNewFrame(&windows);
        });
        const auto lamp = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
        lamp->m_Diffuse = {1, 1, 1};
        lamp->m_Direction = {-0.6f, 0, -0.8f};
        m_Lights.AddLight(lamp.Get());
        // Material and application share an index. Reps are assigned the application, while
        // _ChangeMaterial edits the material behind it.
        for (int i = 0; i < 3; ++i) {
            m_Materials.push_back(KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial));
            m_Materials.back()->m_PropertiesActivation = 1;
            m_Applications.push_back(KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication));
            m_Applications.back()->SetGraphicMaterial(m_Materials.back().Get());
            _ChangeMaterial(*m_Materials.back());
        }
        constexpr float point[] = {0, 1, 0};
        constexpr float normal[] = {0, 1, 0};
        // The plane passes through y = 1 and belongs to a collection of the scene. It acts on a
        // rep once Edit has put m_Cut into the filter of that rep.
        RurSGClippingPlanes& planes = RurSGOccurrenceHook::Of(*m_Root).EditScene().m_ClippingPlanes;
        m_Cut = planes.CreateCollection(this);
        planes.AddClippingPlane(m_Cut, point, normal);
        // The root stays in this list, since it is never hung into a bag and so is never taken
        // away. _PickBag relies on that to come to an end.
        m_Reps.emplace_back(m_Root.Get());
        m_Settings.m_ViewMode = kViewMode;
        m_Settings.m_ColorMap = &m_Colors;
        m_Views.push_back(std::make_unique<View>(*m_Root, m_Settings));
    }

    void Edit() {
        KelRep& rep = *_Pick(m_Reps);
        RurSGOccurrenceHook& hook = RurSGOccurrenceHook::Of(rep);
        // The ranges are weights: 5 of 23 edits add something, 3 hang or remove. If the root is
        // picked, kinds 8 to 12 fail both tests for it and reach the branch below 15, so the root
        // is recoloured instead of moved or hidden.
        const uint32_t kind = m_Random() % 23;
        if (kind < 5) {
            _Add();
        } else if (kind < 8) {
            _HangOrTakeAway(rep);
        } else if (kind < 11 && &rep != m_Root.Get()) {
            _Move(rep);
        } else if (kind < 13 && &rep != m_Root.Get()) {
            m_Log << "hide ";
            hook.Edit<RurSGAttributesFeature>().m_State ^= RurSGAttributesFeature::eHidden;
        } else if (kind < 15) {
            m_Log << "recolour ";
            _Paint(rep);
        } else if (kind == 15) {
            m_Log << "assign ";
            auto& material = hook.Edit<RurSGMaterialFeature>();
            material.m_MaterialId =
                RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, _Pick(m_Applications).Get());
            material.m_InheritMode = 1;
        } else if (kind == 16) {
            m_Log << "material ";
            _ChangeMaterial(*_Pick(m_Materials));
        } else if (kind == 17) {
            m_Log << "cut ";
            uint32_t& planes = hook.Edit<RurSGFilterFeature>().m_Planes.m_Id;
            // Toggles between no planes and the collection from the constructor.
            planes = planes == 0 ? m_Cut : 0;
        } else if (kind == 18) {
            // There is one view at first and there are three at most. Closing happens with exactly
            // three, so the index below 3 is valid and two remain.
            if (m_Views.size() < 3) {
                m_Log << "open ";
                m_Views.push_back(std::make_unique<View>(*m_Root, m_Settings));
            } else {
                m_Log << "close ";
                m_Views.erase(m_Views.begin() + m_Random() % 3);
            }
        } else if (kind == 22) {
            m_Log << "observe ";
            rep.SetObservable(1 - rep.IsObservable());
        } else if (kind == 19) {
            m_Log << "restart ";
            Driver_StopRenderEngine();
            Driver_RestartRenderEngine();
        } else {
            // Kinds 20 and 21 end here. The settings go to all open views, as these are later
            // compared with one and the same picture.
            _ChangeSettings();
            for (const auto& view : m_Views) {
                view->Follow(m_Settings);
            }
        }
    }
    void RunFrames(uint32_t count) {
        // The views are asked once, however many frames follow. With a count of 0 they are asked
        // and no frame is run, so further edits pile up before the next one.
        for (const auto& view : m_Views) {
            view->Request();
        }
        for (uint32_t i = 0; i < count; ++i) {
            m_Log << "frame ";
            m_Scheduler->RunFrame();
        }
    }

    std::mt19937 m_Random;
    KelVisualizationScheduler* m_Scheduler;
    std::ostringstream m_Log;
    KelSupportSettings m_Settings;
    // Declared before m_Views, so that the root outlives the views that show it.
    const Bag m_Root = Bag::Adopt(new Kel3DBagRep);
    std::vector<std::unique_ptr<View>> m_Views;

private:
    template <class T>
    T& _Pick(std::vector<T>& values) {
        return values[m_Random() % values.size()];
    }
    // Both ends can occur: from -5 to 5, a draw of 0 gives -5 and the largest draw gives 5.
    double _Get(double low, double high) { return low + (high - low) * m_Random() / m_Random.max(); }

    void _Add() {
        const bool isBag = m_Random() % 3 == 0;
        m_Log << (isBag ? "bag " : "part ");
        const Rep rep = Rep::Adopt(isBag ? static_cast<KelRep*>(new Kel3DBagRep)
                                         : new Solid(static_cast<float>(m_Random() % 6)));
        if (!isBag) {
            _Paint(*rep);
        }
        _Move(*rep);
        _PickBag().AddChild(rep.Get());
        // Listed after it has been hung, so that _PickBag cannot choose the new bag as its own
        // parent.
        m_Reps.push_back(rep);
    }
    KelRep& _PickBag() {
        for (;;) {
            KelRep& rep = *_Pick(m_Reps);
            if (dynamic_cast<Solid*>(&rep) == nullptr) {
                return rep;
            }
        }
    }
    void _HangOrTakeAway(KelRep& rep) {
        KelRep& bag = _PickBag();
        KelRep* parent = nullptr;
        // Of several parents the last one visited remains.
        rep.ForEachParent([&](KelRep& other) { parent = &other; });
        if (parent != nullptr && m_Random() % 2 == 0) {
            m_Log << "remove ";
            parent->RemoveChild(&rep);
            if (m_Random() % 4 == 0) {
                m_Log << "delete ";
                // The rep may be destroyed here, so neither it nor its hook may be used
                // afterwards.
                std::erase_if(m_Reps, [&](const Rep& other) { return other.Get() == &rep; });
            }
        } else if (&rep != m_Root.Get()) {
            m_Log << "hang ";
            bag.AddChild(&rep);
        }
    }
    void _Move(KelRep& rep) {
        m_Log << "move ";
        const double angle = _Get(0, 6);
        // In one of four cases this mirrors the rep: the determinant of the matrix is side * (c *
        // c + s * s), hence -1 or 1.
        const double side = m_Random() % 4 == 0 ? -1 : 1;
        const double c = std::cos(angle);
        const double s = std::sin(angle);
        // The height is rounded to -1, 0 or 1, so that reps often share a plane and the order of
        // drawing matters.
        const Kel4x4Matrix matrix({side * c, side * s, 0}, {-s, c, 0}, {0, 0, 1},
                                  {_Get(-5, 5), _Get(-3, 3), std::round(_Get(-1, 1))});
        RurSGOccurrenceHook::Of(rep).SetMatrix(matrix);
    }
    void _Paint(KelRep& rep) {
        auto& look = RurSGOccurrenceHook::Of(rep).Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor | vGfxAttrib::eAlphaCounts;
        if (m_Random() % 4 == 0) {
            look.m_AttributesA |= vGfxAttrib::eFirstState;  // shown in a colour of the map
        }
        // The low byte is alpha. Setting it to 255 keeps these colours opaque.
        look.m_AttributesB = static_cast<uint32_t>(m_Random()) | 0xFF;
    }
    void _ChangeMaterial(KelGraphicMaterial& material) {
        for (float& channel : material.m_Colors[KelGraphicMaterial::eDiffuse]) {
            channel = static_cast<float>(_Get(0, 1));
        }
        material.m_Coefficients[KelGraphicMaterial::eDiffuse] = 1;
        material.NotifyModified();
    }

    void _ChangeSettings() {
        const uint32_t kind = m_Random() % 6;
        m_Log << "setting" << kind << ' ';
        const bool isOn = m_Random() % 2 == 0;
        if (kind == 0) {
            constexpr uint32_t changes[] = {eKelViewShading, eKelViewEdges, eKelViewMaterials, 0};
            // The change is applied to the full mode and not to the current one, so at most one of
            // the three flags is off at a time.
            m_Settings.m_ViewMode = kViewMode ^ changes[m_Random() % std::size(changes)];
        } else if (kind == 1) {
            m_Settings.m_BackgroundColor.m_Red = isOn ? 0.5f : 0.0f;
        } else if (kind == 2) {
            m_Settings.m_WireframeMode = isOn;
        } else if (kind == 3) {
            m_Settings.m_ClippingPlaneMode = isOn;
            m_Settings.m_ClippingPlanes.m_Count = isOn;
            m_Settings.m_ClippingPlanes.m_Normals[0] = {0, 1, 0};
        } else if (kind == 4) {
            m_Colors.SetColor(KelColorMap::eFirstState, m_Random() % 256, m_Random() % 256, 0);
        } else {
            constexpr uint32_t modes[] = {0, 2, 4, 6};
            m_Settings.m_TransparencyMode = modes[m_Random() % std::size(modes)];
        }
    }

    std::vector<Rep> m_Reps;
    std::vector<KelReference<KelGraphicMaterial>> m_Materials;
    std::vector<KelReference<RurMaterialApplication>> m_Applications;
    uint32_t m_Cut = 0;
    KelColorMap m_Colors;
    KelRurLightSourceManager m_Lights;
};

TEST_P(HostEditsTest, LeaveThePictureOfAFreshView) {
    constexpr int kRounds = 40;
    int colorfulRounds = 0;
    for (int round = 0; round < kRounds; ++round) {
        m_Log.str({});
        for (int edit = 0; edit < 4; ++edit) {
            Edit();
            RunFrames(m_Random() % 3);
        }
        const Rep copy = Copy(*m_Root);
        // The filters were copied with the ids of their plane collections, which mean something
        // only together with the planes of this scene.
        RurSGOccurrenceHook::Of(*copy).EditScene() = RurSGOccurrenceHook::Of(*m_Root).EditScene();
        View fresh(*copy, m_Settings);
        fresh.Request();
        // The fresh view isn't in m_Views and was asked for its picture above; the scheduler runs
        // the frames for both.
        RunFrames(5);
        const std::vector<uint8_t> expected = fresh.GetPicture();
        for (const auto& view : m_Views) {
            ASSERT_TRUE(view->GetPicture() == expected) << "round " << round << ": " << m_Log.str();
        }
        // Counts distinct byte values, not colours. More than 13 of the 40 rounds must have over
        // ten of them, so that empty pictures, which would be equal as well, don't pass.
        colorfulRounds += std::set(expected.begin(), expected.end()).size() > 10;
    }
    EXPECT_GT(colorfulRounds, kRounds / 3);
}
INSTANTIATE_TEST_SUITE_P(Seeds, HostEditsTest, testing::Range(1u, 5u));

}  // namespace
