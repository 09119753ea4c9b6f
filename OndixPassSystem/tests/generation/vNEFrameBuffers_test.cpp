/*
 * Checks how frame buffers are pushed, completed and taken apart while a frame is generated. The
 * tests work on the stack of one frame, whose targets come from its pool and whose colour mode,
 * cameras and view state decide what is attached. Changes are held by scopes and guards, so the
 * tests look at the state both inside a block and after it has ended.
 */
#include "generation/vNEFrameBuffers.h"

#include "FrameTestTools.h"

namespace {

class vNEFrameBuffersTest : public vNEFrameTest {
protected:
    const vNEPassSystemTextureDesc& GetDesc(const std::string& name) {
        const vNEPassSystemRenderTargetPool& pool = m_Frame.m_Resources.m_Pool;
        return pool.GetTarget(pool.FindIndex(name)).GetDesc();
    }

    vNEFrameBuffers& m_FrameBuffers = m_Frame.m_FrameBuffers;
};

}  // namespace

TEST_F(vNEFrameBuffersTest, MakesTheTargetsThatAreMissing) {
    // Pushed first, because the colour mode at the time of a push decides the format of a target
    // that is made for it: with mode 1 the picture becomes sRGB.
    const vNEScope srgb = m_Frame.m_Stacks._PushColorMode(1);
    const vNEScope multisampled = m_FrameBuffers._PushFBO("Auto", "Auto", 2);
    // Asks for one sample on top of a frame buffer with two. The new target must follow its own
    // count, not the one below.
    const vNEScope single = m_FrameBuffers._PushFBO("Picture", "Auto", 1);
    EXPECT_EQ(m_FrameBuffers._GetColorBufferName(0), "Picture");
    EXPECT_EQ(GetDesc("Picture").m_Format, vTextureFormat::RGBA8_SRGB);
    EXPECT_EQ(GetDesc("Picture").m_SampleCount, 1u);
    const std::string depth = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
    EXPECT_EQ(GetDesc(depth).m_Format, vTextureFormat::D24_S8);

    // Keeps the depth target of the current frame buffer under the same name but none of its
    // colours.
    const vNEScope onlyDepth = m_FrameBuffers._PushFBOFromCurrent(vNEFrameBuffers::eDepth);
    EXPECT_EQ(m_FrameBuffers.GetCurrentFBO().GetRenderTargetCount(), 0u);
    EXPECT_EQ(m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget(), depth);
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEFrameBuffersTest, FollowsSizesToTheViewport) {
    vNEPassSystemTextureDesc desc{.m_Width = 0.5f, .m_Height = 0.5f};
    const std::string half = Acquire("Half", desc);
    desc.m_SizeReference = half;
    desc.m_Height = 1;
    const std::string quarter = Acquire("Quarter", desc);
    vNEPassSystemFBO fbo;
    fbo.SetSizeFrom(GetDesc(quarter));
    const vNEScope scope = m_FrameBuffers._PushFBO(fbo);
    // The references multiply: the width is 0.5 * 0.5 of 1000, so 250, and the height 1 * 0.5 of
    // 800, so 400.
    EXPECT_EQ(m_FrameBuffers._GetCurrentFBOSize(), (std::array<float, 2>{250, 400}));
    EXPECT_EQ(m_FrameBuffers._GetViewportScale(1), 0.5f);
    EXPECT_EQ(m_FrameBuffers._GetViewportScale(2), 0.25f);

    // Neither a circle of references nor an empty viewport does harm.
    desc.m_SizeReference = "Circle";
    Acquire("Circle", desc);
    // The target refers to itself. Coming back from the call at all is what is tested.
    m_FrameBuffers._ResolveSize(desc.m_SizeMode, 1, 1, "Circle");
    m_Settings.m_ViewportSize = {0, 0};
    // With no viewport to compare with, the scale falls back to 1 instead of a division by zero.
    EXPECT_EQ(m_FrameBuffers._GetViewportScale(2), 1.0f);
}

TEST_F(vNEFrameBuffersTest, TakesAnOutputOffForAWhile) {
    m_Frame.m_Targets.m_Outputs[vNEPassSystemGBufferOutputs::eGPUPicking] = Acquire("GPUPickingMap");
    const vNEScope fbo = m_FrameBuffers._PushFBO("Auto", {}, 1);
    // No target was set for this location, so nothing may be attached.
    m_FrameBuffers._AttachColorBufferAt(6);
    EXPECT_FALSE(m_FrameBuffers._IsMRT());
    m_FrameBuffers._AttachColorBufferAt(vNEPassSystemGBufferOutputs::eGPUPicking);
    {
        // Takes the picking map off until the end of the block, which leaves a single colour.
        // Afterwards it is back at index 1.
        const vNEFBOLocationGuard guard(m_Frame, vNEPassSystemGBufferOutputs::eGPUPicking);
        EXPECT_FALSE(m_FrameBuffers._IsMRT());
    }
    EXPECT_EQ(m_FrameBuffers._GetColorBufferName(1), "GPUPickingMap");
    {
        // The location is empty when the guard starts, so the map attached inside must go again
        // and the count returns to two.
        const vNEFBOLocationGuard guard(m_Frame, vNEPassSystemGBufferOutputs::eUV);
        m_FrameBuffers._AttachColorBufferAt(vNEPassSystemGBufferOutputs::eUV, Acquire("UVMap"));
    }
    EXPECT_EQ(m_FrameBuffers.GetCurrentFBO().GetRenderTargetCount(), 2u);
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEFrameBuffersTest, RunsOncePerView) {
    // Not const, because the slice scope below writes the name of the slice into this very string
    // and puts the old name back at its end.
    std::string depth = Acquire("Depth", {.m_Depth = 2, .m_Format = vTextureFormat::D24_S8});
    const std::string color = Acquire("Color", {.m_Depth = 2});
    // Only the first view gets a camera of its own; the second has no entry and keeps the current
    // one.
    m_Frame.m_State.m_ViewCameras = {{vNEPassSystemCamera::EType::StereoLeft, 0}};
    m_Frame.m_Passes._SetMultiviewSliceCount(2);
    vNEPassSystemFBO bare;
    bare.SetMultiviewSliceCount(2);
    vNEScope fbo = m_FrameBuffers._PushFBO(bare);
    m_FrameBuffers._AttachColorBuffer(color);

    std::string log;
    m_Frame._ForEachView([&] {
        const vNESliceViewNameScope slice(m_Frame, depth);
        log += depth + " " + std::to_string(m_FrameBuffers._GetColorBufferSlice(0)) +
               std::to_string(m_Frame.m_Stacks._GetCurrentCamera()) +
               std::to_string(m_Frame.m_Passes.HasGlobalShaderOption("MultiviewSinglePass")) + "\n";
    });
    // The digits are slice, camera and option. The first view draws slice 0 with the new camera 1,
    // the second slice 1 with camera 0, and neither has the multiview option, as each draws just
    // one slice.
    EXPECT_EQ(log, "Depth.Slice_0 010\nDepth.Slice_1 100\n");
    EXPECT_EQ(depth, "Depth");
    EXPECT_TRUE(m_Frame.m_Passes.HasGlobalShaderOption("MultiviewSinglePass"));
    EXPECT_EQ(m_Frame.m_State.m_View, -1);
    EXPECT_EQ(m_Frame.m_State.m_MultiviewSliceCount, 2u);
    // Ended by hand, since IsBalanced wants only the frame buffer of the fixture.
    fbo.End();
    EXPECT_TRUE(IsBalanced());

    int runs = 0;
    // Without the sliced frame buffer there is one view, and the function still has to run once.
    m_Frame._ForEachView([&] { ++runs; });
    EXPECT_EQ(runs, 1);
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEFrameBuffersTest, CountsTheLevelsOfDepthChains) {
    // Halving 1080 gives 540, 270, 135, 67, 33, 16 and 8, which makes eight levels with the first.
    // The next line is cut off by its limit of 4, and a side of 8 allows just one level.
    EXPECT_EQ(vNEFrameBuffers::_GetHiZMipCount(16, 1920, 1080), 8u);
    EXPECT_EQ(vNEFrameBuffers::_GetHiZMipCount(4, 1920, 1080), 4u);
    EXPECT_EQ(vNEFrameBuffers::_GetHiZMipCount(16, 8, 1080), 1u);
}
