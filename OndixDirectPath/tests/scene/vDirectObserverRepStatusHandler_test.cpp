/*
 * Asks the status handler how reps of various classes are to be observed: as an occurrence, for
 * their children only, or not at all. The answer depends on the class of the rep, on the draw
 * order, on environment variables and on the drawable found in the extension dictionary. Tests
 * without a registered drawable therefore show the fallback, while the others steer the outcome
 * through the values that the drawable returns.
 */
#include "scene/vDirectObserverRepStatusHandler.h"

#include <Arbor/KelRurScene.h>

#include "DirectFixture.h"
#include "StartedWith.h"

namespace {

using Status = RurSGObserverRepStatusHandler::Status;

// Says what the test wants.
class Drawable final : public vIDrawable {
public:
    int GetObservation(KelRep*, bool, uint8_t& answer, uint8_t& flag, void*&) override {
        answer = m_Answer;
        flag = m_Flag;
        return m_Result;
    }
    int m_Result = 0;
    uint8_t m_Answer = 1;
    uint8_t m_Flag = 0;
};

class vDirectObserverRepStatusHandlerTest : public testing::Test {
protected:
    template <class Rep>
    uint32_t GetStatus() {
        // Adopt takes over the new rep, so it lives just for this one question.
        const auto rep = KelReference<Rep>::Adopt(new Rep);
        uint8_t flag = 0;
        return m_Handler.IsObservable(rep.Get(), flag);
    }
    // Registering for KelRep itself is enough for the derived classes the tests ask about. The
    // reference lets a test change the answers afterwards.
    static Drawable& Register() {
        auto* const drawable = new Drawable;
        KelVizStaticCodeExtensionDictionary::Register(KelRep::MetaObject(), vIDrawable::MetaObject(),
                                                      drawable);
        return *drawable;
    }

    // The handler gets the address of this, so a test can switch the draw order after the handler
    // has been built.
    uint8_t m_DrawOrder = 0;
    const vDirectObserverRepStatusHandler m_Handler{&m_DrawOrder};
};

TEST_F(vDirectObserverRepStatusHandlerTest, LeavesSomeClassesToTheHost) {
    setenv("RurObserveMonoWireRep", "0", 1);
    setenv("RurSGForce3DAxisRepObservation", "", 1);
    Register();
    EXPECT_EQ(GetStatus<KelSurfacicRep>(), Status::eOccurrence);
    EXPECT_EQ(GetStatus<Kel3DPlanRep>(), Status::eNotObserved);
    EXPECT_EQ(GetStatus<KelMonoWireRep>(), Status::eNotObserved);
    EXPECT_EQ(GetStatus<Kel3DAxisRep>(), Status::eOccurrence);
    EXPECT_EQ(GetStatus<Kel3DCustomRep>(), Status::eNotObserved);
    m_DrawOrder = 1;
    EXPECT_EQ(GetStatus<Kel3DPlanRep>(), Status::eOccurrence);
    EXPECT_EQ(GetStatus<Kel3DCustomRep>(), Status::eOccurrence);
}

// With no drawable, bags and actors are still entered for their children, but a KelISO3DBagRep
// only once the draw order is 1.
TEST_F(vDirectObserverRepStatusHandlerTest, WhatCannotBeDrawnMayHoldOthers) {
    EXPECT_EQ(GetStatus<KelSurfacicRep>(), Status::eNotObserved);
    EXPECT_EQ(GetStatus<Kel3DBagRep>(), Status::eOnlyChildren);
    EXPECT_EQ(GetStatus<KelRurActor>(), Status::eOnlyChildren);
    EXPECT_EQ(GetStatus<KelISO3DBagRep>(), Status::eNotObserved);
    m_DrawOrder = 1;
    EXPECT_EQ(GetStatus<KelISO3DBagRep>(), Status::eOnlyChildren);
}

// Result 0 accepts the rep, 1 leaves only its children and 2 drops it, while an answer of 0
// refuses it even with result 0.
TEST_F(vDirectObserverRepStatusHandlerTest, FollowsTheDrawable) {
    Drawable& drawable = Register();
    const struct {
        int m_Result;
        uint8_t m_Answer;
        uint32_t m_Status;
    } cases[] = {{0, 1, Status::eOccurrence},
                 {1, 1, Status::eOnlyChildren},
                 {2, 1, Status::eNotObserved},
                 {0, 0, Status::eNotObserved},
                 {-1, 1, Status::eOnlyChildren}};  // as a bag without drawable
    for (const auto& [result, answer, status] : cases) {
        drawable.m_Result = result;
        drawable.m_Answer = answer;
        // The cast prints the answer as a number, since a uint8_t would be streamed as a
        // character.
        EXPECT_EQ(GetStatus<Kel3DBagRep>(), status) << result << ' ' << int{answer};
    }
}

TEST_F(vDirectObserverRepStatusHandlerTest, TheHostDecidesForACustomRep) {
    setenv("RurSGObserver_3DCustomRep", "1", 1);
    HostScene host;
    auto& rep = host.Add<Kel3DCustomRep>();
    EXPECT_TRUE(m_Handler.IsObserved(&rep));
    // Before this call the rep counts as observed; afterwards the word in its ring can say
    // otherwise.
    host.GetDrawInfo(rep);
    rep.m_CompositeRing->GetHolder(0)->Borrow(0)->m_ObservationWord = 2;
    EXPECT_FALSE(m_Handler.IsObserved(&rep));
}

TEST_F(vDirectObserverRepStatusHandlerTest, CustomRepsCanBeForced) {
    if (!StartedWith("RurSGObserver_3DCustomRep_GP", "1")) {
        // Unless StartedWith agrees, the test ends here and passes without checking anything.
        return;
    }
    Drawable& drawable = Register();
    drawable.m_Answer = 0;
    // The flag outweighs the refusing answer, but only for a custom rep and only with draw order
    // 1: the surfacic rep stays unobserved.
    drawable.m_Flag = 1;
    EXPECT_EQ(GetStatus<Kel3DCustomRep>(), Status::eNotObserved);
    m_DrawOrder = 1;
    EXPECT_EQ(GetStatus<Kel3DCustomRep>(), Status::eOccurrence);
    EXPECT_EQ(GetStatus<KelSurfacicRep>(), Status::eNotObserved);
}

}  // namespace
