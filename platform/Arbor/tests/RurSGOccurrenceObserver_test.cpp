/*
 * Checks what an observer of a scene graph reports after edits to the graph, to features, to
 * materials and to the matrices on the way down. The tests edit reps directly, and nothing is told
 * until Dispatch, which lets the observer compare and call the notifier. The notifier turns the
 * calls into a short text that Dispatch returns and clears, so each expected string holds only
 * what happened since the previous one. In these strings + is an added occurrence, - a removed
 * one, * a modified one and # one whose draw order changed, with m for a matrix update.
 */
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurAlternateRepManager.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <functional>
#include <future>
#include <map>
#include <string>

namespace {

// Writes down what it is told; the user data of an occurrence is the name of its rep, null for one without.
class Notifier final : public IRurSGOccurrenceNotifier {
public:
    void* OnOccurrenceAdded(RurSGOccurrenceObserver*, RurSGOccurrenceNode* occurrence,
                            const RurSGOccurrenceModifiedFlags& flags) override {
        // For a rep without a name this lookup inserts an empty one, which makes the function
        // return null below.
        std::string& name = m_Names[occurrence->GetSGNode()];
        m_Occurrences[occurrence->GetSGNode()] = occurrence;
        m_Log += "+" + name + (flags.HasMatrixUpdate() ? "m " : " ");
        // A map doesn't move its elements when others are inserted, so this address stays valid as
        // user data.
        return name.empty() ? nullptr : &name;
    }
    void OnOccurrenceRemoved(void*, void* userData) override { m_Log += "-" + GetName(userData) + " "; }
    void OnOccurrenceModified(RurSGOccurrenceObserver*, RurSGOccurrenceNode*,
                              const RurSGOccurrenceModifiedFlags& flags, void* userData) override {
        m_Log += "*" + GetName(userData) + (flags.HasMatrixUpdate() ? "m " : " ");
        m_OnModified();
    }
    void OnFeatureEvent(void*, uint32_t kind, uint32_t value) override {
        m_Log += std::to_string(kind) + ":" + std::to_string(value) + " ";
    }
    void OnDrawOrderChanged(RurSGOccurrenceNode*, void* userData) override {
        m_Log += "#" + GetName(userData) + " ";
    }

    std::map<const KelRep*, std::string> m_Names;
    std::map<const KelRep*, RurSGOccurrenceNode*> m_Occurrences;
    std::string m_Log;
    // Runs in the middle of a report, which lets a test change the scene while the observer is
    // still at work.
    std::function<void()> m_OnModified = [] {};

private:
    // Dereferences without a check: an occurrence that was answered with null must not be reported
    // again.
    static const std::string& GetName(void* userData) { return *static_cast<std::string*>(userData); }
};

class Observer : public testing::Test {
protected:
    // The returned reference keeps the rep alive after its parent has let go of it, so tests can
    // remove reps and put them back.
    template <class Rep>
    KelReference<Rep> Make(const std::string& name, KelRep* parent) {
        auto rep = KelReference<Rep>::Adopt(new Rep);
        m_Notifier.m_Names[rep.Get()] = name;
        if (parent != nullptr) {
            parent->AddChild(rep.Get());
        }
        return rep;
    }
    std::string Dispatch() {
        m_Observer->DispatchNotification(&m_Notifier);
        return std::exchange(m_Notifier.m_Log, {});
    }
    ~Observer() override {
        // The reps and the notifier are members and end after this body, so they are still there
        // while the observer is taken down.
        m_Observer->EndNotificationCycle();
        m_Observer->Destroy();
    }

    Notifier m_Notifier;
    RurSGOccurrenceObserver* const m_Observer =
        RurSGOccurrenceObserver::CreateObserver(RurSGObserverDefaultRepStatusHandler(), true);
    // Make writes to the notifier and each child needs its parent, so the order of these members
    // matters. The scene is root with bag and b, and a inside bag, which puts a before b.
    const KelReference<Kel3DBagRep> m_Root = Make<Kel3DBagRep>("root", nullptr);
    const KelReference<Kel3DBagRep> m_Bag = Make<Kel3DBagRep>("bag", m_Root.Get());
    const KelReference<KelSurfacicRep> m_A = Make<KelSurfacicRep>("a", m_Bag.Get());
    const KelReference<KelSurfacicRep> m_B = Make<KelSurfacicRep>("b", m_Root.Get());
};

TEST_F(Observer, FollowsTheSceneGraph) {
    EXPECT_EQ(Dispatch(), "");
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    // The two bags have names but don't show up: only the surfacic reps get an occurrence.
    EXPECT_EQ(Dispatch(), "+a +b ");
    EXPECT_EQ(Dispatch(), "");
    // The same rep in a second place, which moves what comes after it.
    m_Bag->AddChild(m_B.Get());
    // The new b stands in the bag right after a. The # belongs to the old b under the root, which
    // has moved back by one.
    EXPECT_EQ(Dispatch(), "+b #b ");
    // One node for each place in the graph, although it is a single rep.
    EXPECT_EQ(m_B->GetObserverHook()->GetOccurrencesNodesForObserver(m_Observer).InstancesCount(), 2);
    m_Root->RemoveChild(m_Bag.Get());
    // Only the b inside the bag ends. The one under the root stays and moves forward again.
    EXPECT_EQ(Dispatch(), "-a -b #b ");
    // Registered anew: everything ends before anything begins.
    m_Observer->UnregisterRep();
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    EXPECT_EQ(Dispatch(), "-b +b ");
    m_Observer->UnregisterRep();
    EXPECT_EQ(Dispatch(), "-b ");
}

TEST_F(Observer, ReportsChangedFeaturesToAllBelow) {
    RurSGOccurrenceHook::Of(*m_Bag).Edit<RurSGMatrixFeature>().m_MatrixId = 7;
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    // The matrix of the bag counts as an update for a below it, but not for b beside it.
    EXPECT_EQ(Dispatch(), "+am +b ");
    RurSGOccurrenceHook::Of(*m_B).Edit<RurSGFilterFeature>();
    RurSGOccurrenceHook::Of(*m_Bag).Edit<RurSGMatrixFeature>().m_MatrixId = 8;
    // The order is that of the edits and not that of the scene, where a comes before b.
    EXPECT_EQ(Dispatch(), "*b *am ");
    // Removed before its change was reported.
    RurSGOccurrenceHook::Of(*m_A).Edit<RurSGMaterialFeature>();
    m_Bag->RemoveChild(m_A.Get());
    // The removal swallows the pending modification of a, so no * comes before the -.
    EXPECT_EQ(Dispatch(), "-a #b ");
}

TEST_F(Observer, ReportsOtherGeometryOfTheRepAlone) {
    m_A->AddChild(Make<KelSurfacicRep>("below", nullptr).Get());
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    EXPECT_EQ(Dispatch(), "+a +below +b ");
    m_A->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
    m_Bag->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
    // A sphere concerns the geometry of its own rep, so the child below a isn't told. The bag has
    // no occurrence that could be.
    EXPECT_EQ(Dispatch(), "*a ");
    // An equal sphere is no change.
    m_A->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
    EXPECT_EQ(Dispatch(), "");
    // Both setting an alternate and taking it away again must make b be drawn anew.
    for (KelRep* const alternate : {static_cast<KelRep*>(m_A.Get()), static_cast<KelRep*>(nullptr)}) {
        KelRurAlternateRepManager::SetAlternateRep(m_B.Get(), alternate);
        EXPECT_EQ(Dispatch(), "*b ");
    }
    // The alternate of one that has ended isn't that of the next rep at its address.
    auto c = Make<KelSurfacicRep>("c", nullptr);
    KelRep* const ended = c.Get();
    KelRurAlternateRepManager::SetAlternateRep(ended, m_A.Get());
    // Drops the last reference. From here on the pointer dangles, and the calls below have to make
    // do with its address.
    c = {};
    EXPECT_EQ(KelRurAlternateRepManager::GetAlternateRep(ended), nullptr);
    KelRurAlternateRepManager::SetAlternateRep(ended, nullptr);
}

TEST_F(Observer, IsNotDisturbedByThreadsThatLoad) {
    constexpr int kCount = 2000;
    const auto at = [](int x) { return Kel4x4Matrix({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {double(x), 0, 0}); };
    const auto load = [&at] {
        auto bag = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
        // The second half of the parts is taken out again at once, so the threads also remove
        // while others add. The bag keeps parts 0 to 1999, whose matrices hold their own index.
        for (int i = 0; i < 2 * kCount; ++i) {
            const auto part = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
            bag->AddChild(part.Get());
            RurSGOccurrenceHook::Of(*part).SetMatrix(at(i));
            RurSGOccurrenceHook::Of(*part).Edit<RurSGFilterFeature>();
            if (i >= kCount) {
                bag->RemoveChild(part.Get());
            }
        }
        return bag;
    };
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    // A future from std::async waits for its thread when it ends. If an ASSERT below returns
    // early, no loader outlives the lambdas declared above.
    std::array<std::future<KelReference<Kel3DBagRep>>, 4> loaders;
    std::ranges::generate(loaders, [&] { return std::async(std::launch::async, load); });
    int x = 0;
    for (auto& loader : loaders) {
        // A wait of zero seconds only asks for the state, so this thread goes on editing and
        // reporting as long as the loader runs.
        while (loader.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
            RurSGOccurrenceHook::Of(*m_Bag).SetMatrix(at(++x));
            RurSGOccurrenceHook::Of(*m_B).Edit<RurSGFilterFeature>();
            Dispatch();
            // The matrix read back has to be the one just set, and not one that a loader stored in
            // the meantime.
            ASSERT_EQ(m_Notifier.m_Occurrences[m_A.Get()]->GetMatrixFeature()->GetMatrix(), at(x));
        }
        const KelReference<Kel3DBagRep> bag = loader.get();
        m_Root->AddChild(bag.Get());
        Dispatch();
        int i = 0;
        // The bag was built unobserved and is checked after it joined the scene: matrix i must
        // still be with part i.
        bag->ForEachChild(
            [&](const KelRep& part) { ASSERT_EQ(part.GetObserverHook()->GetMatrix(), at(i++)); });
        EXPECT_EQ(i, kCount);
    }
}

// Else all that a moving plane clips would be made anew in each frame.
TEST_F(Observer, TellsClippedRepsOfFurtherPlanesOnly) {
    const auto getPlanes = [this]() -> RurSGClippingPlanes& {
        return RurSGOccurrenceHook::Of(*m_Root).EditScene().m_ClippingPlanes;
    };
    const uint32_t cut = getPlanes().CreateCollection(nullptr);
    const auto add = [&](float x) {
        const float point[] = {x, 0, 0};
        const float normal[] = {1, 0, 0};
        getPlanes().AddClippingPlane(cut, point, normal);
    };
    add(1);
    // The rep refers to the collection by its id, so later changes to the planes don't touch the
    // rep itself.
    RurSGOccurrenceHook::Of(*m_B).Edit<RurSGFilterFeature>().m_Planes.m_Id = cut;
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    Dispatch();
    // Lowered by hand, so that the check below sees only what moving the plane causes.
    m_Observer->m_HasUnreportedChange = false;
    // The plane moves from 1 to 2 by being cleared and added again. The number is 1 before and
    // after, so b isn't told, but the flag still says that the picture has changed.
    getPlanes().ClearClippingPlanes(cut);
    add(2);
    EXPECT_EQ(Dispatch(), "");
    EXPECT_TRUE(m_Observer->m_HasUnreportedChange);
    // Now there are two planes instead of one, and b has to be told.
    add(3);
    EXPECT_EQ(Dispatch(), "*b ");
}

// Who sorts by them has few bits for them.
TEST_F(Observer, DoesNotUseUpDrawOrders) {
    m_Observer->ActivateDrawOrder(false);
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    // Each round ends the bag's occurrence and makes a new one behind b. Orders that only counted
    // up would be near 100 at the end, while the bound below is 8.
    for (int i = 0; i < 100; ++i) {
        Dispatch();
        m_Root->RemoveChild(m_Bag.Get());
        Dispatch();
        m_Root->AddChild(m_Bag.Get());
    }
    Dispatch();
    EXPECT_LT(m_Observer->getDrawOrder(m_Notifier.m_Occurrences[m_B.Get()], false),
              m_Observer->getDrawOrder(m_Notifier.m_Occurrences[m_A.Get()], false));
    EXPECT_LT(m_Observer->getDrawOrder(m_Notifier.m_Occurrences[m_A.Get()], false), 8);
}

TEST_F(Observer, OnlyTellsOfChildrenThatStay) {
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    EXPECT_EQ(Dispatch(), "+a +b ");
    const auto c = Make<KelSurfacicRep>("c", m_Root.Get());
    m_Root->RemoveChild(c.Get());
    // Added and removed between two reports, c leaves no trace.
    EXPECT_EQ(Dispatch(), "");
    m_Bag->AddChild(c.Get());
    m_Bag->RemoveChild(c.Get());
    m_Bag->AddChild(c.Get());
    // Three changes amount to one addition. It stands behind a in the bag, so b moves back.
    EXPECT_EQ(Dispatch(), "+c #b ");
}

TEST_F(Observer, FollowsWhetherRepsAreObservable) {
    m_A->SetObservable(0);
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    EXPECT_EQ(Dispatch(), "+b ");
    m_A->SetObservable(1);
    EXPECT_EQ(Dispatch(), "+a ");
    m_Bag->SetObservable(0);
    // Hiding the bag takes away a, which is observable itself.
    EXPECT_EQ(Dispatch(), "-a ");  // it keeps its place before the other one
    // Taken out and put back, it is looked at anew.
    m_Root->RemoveChild(m_Bag.Get());
    m_Bag->SetObservable(1);
    m_Root->AddChild(m_Bag.Get());
    // The bag now stands behind b, and b moves to the front.
    EXPECT_EQ(Dispatch(), "+a #b ");
    m_Root->SetInstances({});
    // Setting the instances of the root ends and restarts everything below it, even with an empty
    // list.
    EXPECT_EQ(Dispatch(), "-b -a +b +a ");
}

// Whatever the order in which the observer has come to know them.
TEST_F(Observer, TakesAwayTheFirstOfSeveralPlaces) {
    m_Root->AddChild(m_Bag.Get());
    const auto c = Make<KelSurfacicRep>("c", m_Root.Get());
    m_Root->AddChild(m_Bag.Get());
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    // The root now holds bag, b, bag, c, bag, and each bag brings its own occurrence of a.
    EXPECT_EQ(Dispatch(), "+a +b +a +c +a ");
    m_Root->RemoveChild(m_Bag.Get());
    // The first bag goes, so all that is left moves forward.
    EXPECT_EQ(Dispatch(), "-a #b #a #c #a ");
    m_Root->RemoveChild(m_Bag.Get());
    // The first bag is now the one behind b, so b keeps its place and only c and the last a move.
    EXPECT_EQ(Dispatch(), "-a #c #a ");
}

// Each once, wherever it stands, and as long as it does, in the order of the scene.
TEST_F(Observer, LeavesToTheHostWhatNobodyRetains) {
    const auto getLeft = [this] {
        Dispatch();
        // Reading the flag also lowers it, so "new:" appears only if something changed since the
        // previous call.
        std::string left = std::exchange(m_Observer->m_HasUnreportedChange, false) ? "new:" : "";
        for (const auto& place : m_Observer->GetPlacesLeftToHost()) {
            double values[16];
            place->GetState()->m_Matrix.GetMatrix(values);
            // Element 12 of the matrix is the shift along x, already added up from the root down.
            left += " " + m_Notifier.m_Names[&place->GetRep()] + std::to_string(static_cast<int>(values[12]));
        }
        return left;
    };
    const auto move = [](KelRep& rep, double x) {
        RurSGOccurrenceHook::Of(rep).SetMatrix({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {x, 0, 0}});
    };
    m_Bag->SetObservable(0);
    m_A->SetObservable(0);
    // Its empty name makes the notifier return null, which leaves the rep to the host. It shows as
    // a bare 0 in the lists below.
    const auto refused = Make<KelSurfacicRep>("", m_Root.Get());
    const auto own = Make<KelRep>("own", m_Root.Get());
    move(*m_Bag, 10);
    move(*m_A, 1);
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    // The 11 of a is its own 1 plus the 10 of the bag.
    EXPECT_EQ(getLeft(), "new: bag10 a11 0 own0");
    EXPECT_EQ(getLeft(), " bag10 a11 0 own0");
    const auto late = Make<KelRep>("late", m_Bag.Get());
    EXPECT_EQ(getLeft(), "new: bag10 a11 late10 0 own0");
    m_Bag->RemoveChild(late.Get());
    move(*m_Bag, 20);
    vDrawInformation description;
    // A rep with draw information is no longer left to the host, so own drops out of the list.
    own->m_DrawInfo = &description;
    EXPECT_EQ(getLeft(), "new: bag20 a21 0");
    m_Bag->AddChild(m_B.Get());
    m_Bag->RemoveChild(m_A.Get());
    m_Root->RemoveChild(refused.Get());
    // b stands in two places, but only the one in the hidden bag is left to the host.
    EXPECT_EQ(getLeft(), "new: bag20 b20");
    m_Bag->SetObservable(1);
    EXPECT_EQ(getLeft(), "new:");
    m_Root->SetObservable(0);
    // For a root that isn't observable, only the root itself is listed.
    EXPECT_EQ(getLeft(), "new: root0");
    m_Observer->UnregisterRep();
    EXPECT_EQ(getLeft(), "new:");
}

TEST_F(Observer, ReportsWhatGoesDuringAReportTheNextTime) {
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    Dispatch();
    // The callback removes the bag, edits a inside it and puts b into it, all while the report on
    // b is running.
    m_Notifier.m_OnModified = [this] {
        m_Root->RemoveChild(m_Bag.Get());
        RurSGOccurrenceHook::Of(*m_A).Edit<RurSGMaterialFeature>();
        m_Bag->AddChild(m_B.Get());
    };
    RurSGOccurrenceHook::Of(*m_B).Edit<RurSGMaterialFeature>();
    EXPECT_EQ(Dispatch(), "*b ");
    m_Notifier.m_OnModified = [] {};
    // The edit of a is dropped because a is gone, and the b added to the bag isn't told because
    // the bag is out of the scene.
    EXPECT_EQ(Dispatch(), "-a #b ");
    EXPECT_EQ(Dispatch(), "");
}

TEST_F(Observer, AddsUpTheMatricesOnTheWayDown) {
    const auto getX = [this](const KelRep& rep) {
        RurSGLeafFeatures features;
        // The flags hold one bit per feature type, so this asks for the matrix alone.
        const uint16_t matrix = 1 << RurSGMatrixFeature::s_Type;
        m_Observer->GetOccurrenceFeatures(m_Notifier.m_Occurrences[&rep],
                                          RurSGOccurrenceModifiedFlags(matrix), features);
        double values[16];
        features.Get<RurSGMatrixFeature>()->GetMatrix().GetMatrix(values);
        return values[12];
    };
    const auto place = [](KelRep& rep, double x) {
        const double values[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, 0, 0, 1};
        RurSGOccurrenceHook::Of(rep).Edit<RurSGMatrixFeature>().m_MatrixId =
            RurMatrixPool::GetInstance().Add(Kel4x4Matrix(values));
    };
    place(*m_Root, 100);
    place(*m_Bag, 10);
    place(*m_A, 1);
    RurSGObserver::RegisterRep(m_Observer, m_Root.Get());
    Dispatch();
    // 100 from the root, 10 from the bag and 1 of its own. b stands outside the bag and gets only
    // the 100.
    EXPECT_EQ(getX(*m_A), 111);
    EXPECT_EQ(getX(*m_B), 100);
    place(*m_Root, 200);
    EXPECT_EQ(Dispatch(), "*am *bm ");
    EXPECT_EQ(getX(*m_A), 211);
    RurSGOccurrenceHook::Of(*m_Bag).Remove(RurSGMatrixFeature::s_Type);
    // There was no Dispatch since the removal: the sum is 200 + 1 at once, so it doesn't wait for
    // a report.
    EXPECT_EQ(getX(*m_A), 201);
    // Who draws the occurrence is told of the place that it has without any matrix.
    RurSGOccurrenceHook::Of(*m_Root).Remove(RurSGMatrixFeature::s_Type);
    EXPECT_EQ(getX(*m_B), 0);
}

TEST_F(Observer, ReportsChangedMaterials) {
    RurSGMaterialUpdateSubscriber& materials = *m_Observer->GetMaterialSubscriber();
    auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    const uint32_t id = materials.AddRefMat(m_Observer, application.Get());
    EXPECT_EQ(materials.AddRefMat(m_Observer, application.Get()), id);
    application->NotifyModified();
    // Two references to the same material still give one event, with the id as its value.
    EXPECT_EQ(Dispatch(), "1:" + std::to_string(id) + " ");
    materials.ReleaseMat(m_Observer, id);
    // It was added twice and released once, so the id still stands.
    EXPECT_EQ(materials.GetMaterialApplication(id), application.Get());
    application = {};
    // The subscriber doesn't keep the application alive. The id yields null once the object has
    // ended, though one reference to the id was never given back.
    EXPECT_EQ(materials.GetMaterialApplication(id), nullptr);
}

}  // namespace
