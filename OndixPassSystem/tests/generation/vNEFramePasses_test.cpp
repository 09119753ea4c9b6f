/*
 * Checks how a frame's pass list records work: which current state it stamps on a pass, when it
 * folds clears into passes, and how shader parameters get their ids. The tests change state
 * through scopes, add passes or clears, then take the recorded passes out and inspect them. Taking
 * empties the list, so each check sees only what was recorded since the one before.
 */
#include "generation/vNEFramePasses.h"

#include "FrameTestTools.h"

namespace {

const KelRurColorf s_Red(1, 0, 0, 1);

class vNEFramePassesTest : public vNEFrameTest {
protected:
    // The flags and the slice of clear passes, anything else as "-".
    std::string TakeClears() {
        std::string text;
        for (const auto& pass : TakePasses()) {
            const auto* const clear = dynamic_cast<const vNEPassClear*>(pass.get());
            // The cast prints a slice with all bits set as -1, the form that the layered case
            // expects. A clear with flags 7 on slice 0 gives "7/0 ".
            text += clear ? std::to_string(clear->m_Flags) + "/" +
                                std::to_string(static_cast<int32_t>(clear->m_Slice)) + " "
                          : "- ";
        }
        return text;
    }

    vNEFramePasses& m_Passes = m_Frame.m_Passes;
};

}  // namespace

TEST_F(vNEFramePassesTest, StampsWhatIsCurrent) {
    m_Passes._SetGlobalShaderOption("NoJittering", 1);
    {
        // Hides the 1 set above only while this scope lives: the first pass gets 7, the second
        // gets 1 again.
        const vNEScope replaced = m_Passes._PushGlobalShaderOption("NoJittering", 7);
        const vNEScope option = m_Passes._PushGlobalShaderOption("DRAW_MIRROR", 1);
        const vNEScope srgb = m_Frame.m_Stacks._PushColorMode(1);
        const vNEScope filter = m_Frame.m_Stacks._PushPassFilterType(28);
        const vNEScope camera = m_Frame.m_Stacks._PushCamera(vNEPassSystemCamera::EType::Background);
        m_Passes._AddPass(vNEPassRenderSceneGraph());
    }
    m_Passes._AddPass(vNEPassRenderSceneGraph());

    // Taken after the scopes have ended, so whatever the first pass still shows must have been
    // stored in it by _AddPass.
    const auto passes = TakePasses();
    const auto& first = dynamic_cast<const vNEFilteredPass&>(*passes[0]);
    EXPECT_EQ(first.m_CameraIndex, 1u);
    EXPECT_EQ(first.m_PassFilter, 28u);
    EXPECT_EQ(first.m_FBO.GetRenderTarget(0).m_Name, "BackBufferColor");
    using vOptions = vNEFilteredPass::vShaderOptions;
    vOptions options = first.GetShaderOptions();
    std::erase_if(options, [](const auto& option) { return option.first.starts_with("SO_"); });
    EXPECT_EQ(options, (vOptions{{"DRAW_MIRROR", 1}, {"NoJittering", 7}, {"SRGB", 1}}));
    options = dynamic_cast<const vNEFilteredPass&>(*passes[1]).GetShaderOptions();
    std::erase_if(options, [](const auto& option) { return option.first.starts_with("SO_"); });
    EXPECT_EQ(options, (vOptions{{"NoJittering", 1}}));
}

TEST_F(vNEFramePassesTest, MergesClearsIntoPasses) {
    m_Passes._ClearAll(s_Red, 1, 0);
    // Both clears stay pending. The next pass absorbs the one for the current frame buffer; this
    // one names a target that the pass doesn't draw to, so it comes out alone at _EndPassGroup.
    m_Passes._ClearTarget("Other");
    EXPECT_EQ(TakeClears(), "");
    m_Passes._AddPass(vNEPassRenderSceneGraph());
    EXPECT_EQ(TakeClears(), "- ");
    m_Passes._EndPassGroup();
    EXPECT_EQ(TakeClears(), "1/0 ");

    // Clears that are pending when merging ends must not wipe what is drawn next.
    m_Passes._ClearColor(s_Red);
    {
        const vNEScope atOnce = m_Passes._PushClearMerging(false);
        m_Passes._AddPass(vNEPassRenderSceneGraph());
    }
    EXPECT_EQ(TakeClears(), "1/0 - ");
}

TEST_F(vNEFramePassesTest, ClearsAtOnceWhereNothingMerges) {
    m_Passes._SetClearMerging(false);
    m_Passes._ClearAll(s_Red, 1, 0);
    EXPECT_EQ(TakeClears(), "7/0 ");

    const std::string layers = Acquire("Layers", {.m_Depth = 2});
    const std::string more = Acquire("More", {.m_Depth = 2});
    {
        const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO(layers, {}, 1);
        m_Frame.m_FrameBuffers.m_Stack.AttachColorBuffer(5, more, 1);
        m_Passes._ClearAll(s_Red, 1, 0);
        const auto passes = TakePasses();
        // Stops the test on a wrong count, since passes[1] below would otherwise read past the
        // end.
        ASSERT_EQ(passes.size(), 2u);
        // Each names its own target alone, else it would clear that slice of the other one too.
        EXPECT_EQ(passes[0]->m_FBO.GetRenderTargets().size(), 1u);
        EXPECT_EQ(passes[1]->m_FBO.GetRenderTarget(0).m_Name, more);
    }
    // With the whole array attached, one clear with slice -1 covers both layers.
    const vNEScope layered = m_Frame.m_FrameBuffers._PushLayeredFBO(layers, {}, 1);
    m_Passes._ClearColor(s_Red);
    EXPECT_EQ(TakeClears(), "1/-1 ");
}

TEST_F(vNEFramePassesTest, NumbersShaderParameters) {
    vNEFrameResources& resources = m_Frame.m_Resources;
    // Ids have the top bit set and count up in order of first request; an empty name uses one up
    // like any other.
    EXPECT_EQ(resources._GetShaderParameterId("a"), 0x80000000u);
    EXPECT_EQ(resources._GetShaderParameterId(""), 0x80000001u);
    vNEFrame next(m_Settings, nullptr, nullptr);
    // The next frame goes on counting at 2 and still knows "a" as 0, so ids stay stable from frame
    // to frame.
    next.m_Resources.TakeOver(resources);
    EXPECT_EQ(next.m_Resources._GetShaderParameterId("b"), 0x80000002u);
    EXPECT_EQ(next.m_Resources._GetShaderParameterId("a"), 0x80000000u);
}
