/*
 * Checks the stacks of current state that a frame keeps while it is generated: cameras, colour
 * modes and pass filters. A push returns a scope that restores the former state when it ends, be
 * it normally, through an exception or by an explicit End. Cameras are also kept in a list that
 * outlives their scopes, and equal ones share an index there.
 */
#include "generation/vNEFrameStacks.h"

#include <stdexcept>

#include "FrameTestTools.h"

using ECamera = vNEPassSystemCamera::EType;

namespace {

class vNEFrameStacksTest : public vNEFrameTest {
protected:
    vNEFrameStacks& m_Stacks = m_Frame.m_Stacks;
};

}  // namespace

TEST_F(vNEFrameStacksTest, SharesEqualCameras) {
    {
        const vNEScope left = m_Stacks._PushCamera(ECamera::StereoLeft);
        EXPECT_EQ(m_Stacks._GetCurrentCamera(), 1);
        const vNEScope nested = m_Stacks._PushCamera(ECamera::GroundMirror);
        // The father is the camera that was current at the push, here the left one with index 1.
        EXPECT_EQ(m_Stacks.GetCameras().back().m_FatherIndex, 1u);
    }
    // Both scopes have ended, so this and the next call change camera 0, not the cameras pushed
    // above.
    m_Stacks._SetCullingCamera(2);
    m_Stacks._SetReplaceCameras(1, 2);
    const vNEPassSystemCamera& base = m_Stacks.GetCameras()[0];
    EXPECT_EQ((std::array{base.m_CullingIndex, base.m_LeftReplaceIndex, base.m_RightReplaceIndex}),
              (std::array{2u, 1u, 2u}));
    // Forgets the stereo indices but not the cameras: the next push must find the equal camera 1
    // again and enter its index anew.
    m_Stacks.m_StereoCameras = {};
    const vNEScope again = m_Stacks._PushCamera(ECamera::StereoLeft);
    EXPECT_EQ(m_Stacks._GetCurrentCamera(), 1);
    EXPECT_EQ(m_Stacks.m_StereoCameras[0], 1);
    vNEFrameStacks::vMatrixd view{};
    const vNEScope first = m_Stacks._PushManualCamera(view, {});
    view[3] = 1;
    const vNEScope second = m_Stacks._PushManualCamera(view, {});
    // The base camera, the left one, the mirror and two manual ones. The manual views differ in a
    // single element, which is enough to keep them apart.
    EXPECT_EQ(m_Stacks.GetCameras().size(), 5u);
}

TEST_F(vNEFrameStacksTest, AsksTheCameraThatDecidesOnTheProjection) {
    EXPECT_TRUE(m_Stacks._IsConicProjection());
    m_Settings.m_ProjectionType = static_cast<KelProjectionType>(2);
    EXPECT_FALSE(m_Stacks._IsConicProjection());
    const vNEFrameStacks::vMatrixd parallel{};
    vNEFrameStacks::vMatrixd perspective{};
    // Element 11 is -1 in a perspective matrix stored by columns, and 0 in a parallel one.
    perspective[11] = -1;
    for (const auto& [view, projection] :
         {std::pair(parallel, parallel), {parallel, perspective}, {perspective, parallel}}) {
        const vNEScope manual = m_Stacks._PushManualCamera(view, projection);
        const vNEScope background = m_Stacks._PushCamera(ECamera::Background);
        // The background camera takes the answer from the manual one below it. A perspective part
        // in either matrix makes the projection conic, and in these three pairs that is so exactly
        // when the two differ.
        EXPECT_EQ(m_Stacks._IsConicProjection(), view != projection);
    }

    // The first camera of an empty frame is its own father.
    vNEFrameState state;
    vNEFrameStacks stacks(m_Settings, state);
    // With no father to ask, the answer comes from the settings, which still hold the projection
    // type 2 set above.
    const vNEScope own = stacks._PushCamera(ECamera::Background);
    EXPECT_FALSE(stacks._IsConicProjection());
}

TEST_F(vNEFrameStacksTest, RestoresWhatAnExceptionLeaves) {
    try {
        const vNEScope camera = m_Stacks._PushCamera(ECamera::Background);
        const vNEScope filter = m_Stacks._PushPassFilter(27);
        EXPECT_EQ(m_Stacks._GetCurrentPassFilter(), 28u);
        const vNEScope mode = m_Stacks._PushColorMode(1);
        const vNEScope required = m_Stacks._PushRequiredSceneGraphFilter(vNEFilter::EType::ReflectionsCaster);
        const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO("Auto", "Auto", 1);
        // Unwinding ends the five scopes in reverse order, so each finds its own entry on top of
        // its stack.
        throw std::runtime_error("a generator failed");
    } catch (const std::runtime_error&) {
    }
    EXPECT_TRUE(IsBalanced());
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEFrameStacksTest, TakesAlongWhatWasPushedSinceAndReportsWhatEndsTooLate) {
    vNEScope outer = m_Stacks._PushColorMode(1);
    vNEScope inner = m_Stacks._PushColorMode(1);
    // Ending the outer scope first also removes the inner entry above it, without a report. The
    // inner scope then finds nothing left to pop, and that is what gets reported.
    outer.End();
    EXPECT_EQ(m_Stacks._GetCurrentColorMode(), 0u);
    EXPECT_TRUE(TakeReports().empty());
    inner.End();
    EXPECT_EQ(TakeReports(),
              (std::vector<std::string>{
                  "Pass System error(_PopColorMode): probably a call to _PushColorMode is missing\n",
                  "Pass System error(_PopColorMode): probably a call to _PushColorMode is missing"}));
    EXPECT_TRUE(IsBalanced());
}
