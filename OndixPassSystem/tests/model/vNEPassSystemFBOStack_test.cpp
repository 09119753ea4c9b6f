/*
 * Tests the stack of framebuffer descriptions together with a render target pool. The fixture
 * links the two and pushes one empty FBO, the base on which the tests attach, push and pop.
 * IsInUse asks the pool whether a target is held, and TakeReports gives the messages issued so
 * far, so a test can check both the state and the exact wording of errors.
 */
#include "model/vNEPassSystemFBOStack.h"

#include <gtest/gtest.h>

#include "PassSystemTestTools.h"
#include "model/vNEPassScene.h"
#include "model/vNEPassSystemRenderTargetPool.h"

using Reports = std::vector<std::string>;

namespace {

class vNEPassSystemFBOStackTest : public testing::Test {
protected:
    vNEPassSystemFBOStackTest() {
        m_Stack.SetPool(&m_Pool);
        // Attaching works on the current FBO, so one has to be there first. Clearing the reports
        // afterwards drops what earlier tests or this setup left.
        m_Stack._PushFBO({});
        KelReports::Clear();
    }

    // A new temporary that nobody uses.
    std::string MakeTarget(vTextureFormat::Type format = vTextureFormat::RGBA8, float width = 1) {
        vNEPassSystemTextureDesc desc;
        desc.m_Format = format;
        desc.m_Width = width;
        desc.m_MipLevels = ++m_Count;  // differs from all others
        const std::string name = m_Pool.Acquire("", desc);
        m_Pool.Release(name);
        return name;
    }
    bool IsInUse(const std::string& name) { return m_Pool.GetTarget(m_Pool.FindIndex(name)).IsInUse(); }

    // Declared before the stack, which gets its address, so the pool is destroyed after it.
    vNEPassSystemRenderTargetPool m_Pool;
    vNEPassSystemFBOStack m_Stack;
    uint32_t m_Count = 0;
};

}  // namespace

TEST_F(vNEPassSystemFBOStackTest, HoldsItsTargetsUntilItIsPopped) {
    const std::string color = MakeTarget();
    const std::string depth = MakeTarget(vTextureFormat::D24_S8);
    m_Stack._PushFBO({});
    EXPECT_EQ(m_Stack.AttachColorBuffer(4, color, 0), 0);
    // A second attach to the same location is refused without a report. It must not count as a
    // second use either, or the color would stay in use after the detach below.
    EXPECT_EQ(m_Stack.AttachColorBuffer(4, color, 0), -1);
    m_Stack.SetZBuffer(depth, 0);
    m_Stack.SetZBuffer(depth, 0);
    // The copy takes its own hold on the targets, and popping it must leave the hold of the FBO
    // below.
    m_Stack._PushFBO(m_Stack.GetCurrentFBOConst());
    m_Stack._PopFBO();
    EXPECT_TRUE(IsInUse(color) && IsInUse(depth));
    m_Stack.DetachColorBuffer(4);
    EXPECT_FALSE(IsInUse(color) || m_Stack.HasColorBuffer(4));
    m_Stack._PopFBO();
    EXPECT_FALSE(IsInUse(depth));
    EXPECT_TRUE(TakeReports().empty());

    // The base stays: the count remains 1 and the call reports the missing push.
    m_Stack._PopFBO();
    EXPECT_EQ(m_Stack.GetFBOCount(), 1);
    EXPECT_EQ(TakeReports(), (Reports{"Pass System error(_PopFBO): probably a call to _PushFBO is missing\n",
                                      "Pass System error(_PopFBO): probably a call to _PushFBO is missing"}));
}

TEST_F(vNEPassSystemFBOStackTest, RefusesTargetsThatDoNotFit) {
    const std::string color = MakeTarget();
    const std::string small = MakeTarget(vTextureFormat::RGBA8, 0.5f);
    EXPECT_EQ(m_Stack.AttachColorBuffer(4, small, 0), 0);
    // The first target sets the size of the FBO, here a width of 0.5, so the target of width 1 no
    // longer fits.
    EXPECT_EQ(m_Stack.GetCurrentFBOConst().GetSize().m_Width, 0.5f);
    EXPECT_EQ(m_Stack.AttachColorBuffer(5, color, 0), -1);
    // The percent sign must come out unchanged in the message, so the name may not serve as a
    // format string.
    EXPECT_EQ(m_Stack.AttachColorBuffer(5, "100%s", 0), -1);
    EXPECT_EQ(m_Stack.AttachColorBuffer(5, "", 0), -1);
    m_Stack.SetZBuffer(color, 0);
    m_Stack.SetZBuffer("Unknown", 0);
    // Refused both as colour and as depth buffer, and neither attempt may leave a hold.
    EXPECT_FALSE(IsInUse(color));
    EXPECT_EQ(TakeReports(),
              (Reports{"Pass System error : FBO, color buffer '" + color + "' hasn't the right size",
                       "The FBO can't be created \n",
                       "Pass System error(Attach Color Buffer): map can't be attached",
                       "Pass System error : FBO, you try to attach a color buffer '100%s' which hasn't been "
                       "created",
                       "Pass System error(Attach Color Buffer): map can't be attached",
                       "Pass System error : FBO, zBuffer '" + color + "' hasn't the right properties",
                       "The FBO can't be created \n", "Pass System error(Set zBuffer): FBO can't be built"}));
}

TEST_F(vNEPassSystemFBOStackTest, BindsACopyToOneSlice) {
    vNEPassSystemTextureDesc desc;
    desc.m_Depth = 4;
    const std::string name = m_Pool.Acquire("Array", desc);
    m_Stack.AttachColorBuffer(4, name, 0);
    m_Stack.AttachColorBuffer(5, name, 1);
    m_Stack.SetZBuffer(name, 0);
    m_Stack.GetCurrentFBO().SetMultiviewSliceCount(2);
    // The copy binds slice 3 in both colour targets and the depth buffer, whatever slice they had,
    // and drops multiview and the further layers. The FBO below, index 0, keeps the 4 layers of
    // the array.
    m_Stack.PushFBOFromCurrent(3);
    const vNEPassSystemFBO& fbo = m_Stack.GetCurrentFBOConst();
    EXPECT_EQ(fbo.GetRenderTargetSlice(0), 3);
    EXPECT_EQ(fbo.GetRenderTargetSlice(1), 3);
    EXPECT_EQ(fbo.GetDepthStencilSlice(), 3);
    EXPECT_FALSE(fbo.IsMultiview());
    EXPECT_EQ(fbo.GetSize().m_LayerCount, 1u);
    EXPECT_EQ(m_Stack.GetFBO(0).GetSize().m_LayerCount, 4u);
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNEPassSystemFBOStackTest, AttachesTheFurtherTargetsOfTheOneBelow) {
    const std::string names[] = {MakeTarget(), MakeTarget(), MakeTarget()};
    for (uint32_t i = 0; i < 3; ++i) {
        m_Stack.AttachColorBuffer(4 + i, names[i], 0);
    }
    // With an empty FBO on top, AttachColorBuffers brings over the targets at 5 and 6 from below
    // and leaves out the first one at 4.
    m_Stack._PushFBO({});
    m_Stack.AttachColorBuffers();
    EXPECT_FALSE(m_Stack.HasColorBuffer(4));
    EXPECT_TRUE(m_Stack.HasColorBuffer(5) && m_Stack.HasColorBuffer(6));
}

TEST_F(vNEPassSystemFBOStackTest, DescribesOthersLikeTheCurrentOne) {
    const vNEPassSystemFBO::vSize size = {vNEPassSystemTextureDesc::FixedSize, 8, "A", 64, 32, 2};
    m_Stack.GetCurrentFBO().SetSize(size);
    m_Stack.SetSwapchainID(1);
    vNEPassSystemTextureDesc desc;
    m_Stack.DescribeLikeCurrentFBO(desc);
    vNEPassSystemTextureDesc expected;
    expected.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
    expected.m_SampleCount = 8;
    expected.m_Width = 64;
    expected.m_Height = 32;
    expected.m_Depth = 2;
    expected.m_SwapchainID = 1;
    EXPECT_EQ(desc, expected);
    // The expected description was given no size reference and still compared equal, so the
    // reference needs a check of its own.
    EXPECT_EQ(desc.m_SizeReference, "A");

    vNEPassSystemFBO fbo;
    m_Stack.DescribeLikeCurrentFBOWithSamples(fbo, 0);
    // A request for 0 samples becomes 1, and the height is taken over unchanged.
    EXPECT_EQ(fbo.GetSize().m_SampleCount, 1u);
    EXPECT_EQ(fbo.GetSize().m_Height, 32.0f);
}

TEST_F(vNEPassSystemFBOStackTest, TellsThePassWhereItsOutputsGo) {
    // The targets get the indices 0 to 4 in this order, and the SO_MRT_LOCATION options carry the
    // index, not the location: 5 gives 1, 8 gives 2 and 14 gives 3. Locations 4 and 20 add no
    // option.
    for (const uint32_t location : {4u, 5u, 8u, 14u, 20u}) {
        m_Stack.AttachColorBuffer(location, MakeTarget(), 0);
    }
    vNEPassRenderSceneGraph pass;
    m_Stack.AddMRTLocationOptions(pass);
    EXPECT_EQ(pass.m_FBO.GetRenderTargetCount(), 5u);
    EXPECT_EQ(pass.GetShaderOptions(),
              (vNEFilteredPass::vShaderOptions{{"OutputGPUPicking", 1},
                                               {"OutputNormalMap", 1},
                                               {"SO_MRT_LOCATION_FRAGNORMAL", 1},
                                               {"SO_MRT_LOCATION_FRAGWORLDPOSTRANSP", 3},
                                               {"SO_MRT_LOCATION_GPUPICKINGMAP", 2}}));
}

TEST_F(vNEPassSystemFBOStackTest, AnEmptyStackForgetsChanges) {
    m_Stack.Clear();
    // With no FBO left the call hands out a substitute, and what is added to it is gone at the
    // next access.
    m_Stack.GetCurrentFBO().AddRenderTarget(4, "A", 0);
    EXPECT_EQ(TakeReports(),
              (Reports{"Pass System error : No current FBO", "Pass System error : No current FBO"}));
    EXPECT_TRUE(m_Stack.GetCurrentFBO().IsEmpty());
    EXPECT_TRUE(m_Stack.GetCurrentFBOConst().IsEmpty());
    EXPECT_TRUE(m_Stack.GetFBO(-1).IsEmpty());
}
