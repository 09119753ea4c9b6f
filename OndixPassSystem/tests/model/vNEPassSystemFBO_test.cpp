/*
 * Checks how an FBO description keeps its attachments, prints them as JSON and refuses settings
 * that contradict each other. Attachments go in first, then slices, mip and the layered or
 * multiview state, and Print shows what came of it. Layered and multiview exclude one another, so
 * the tests turn one off before they try the other. Reported texts pile up until TakeReports hands
 * them over and empties the list.
 */
#include "model/vNEPassSystemFBO.h"

#include <gtest/gtest.h>

#include "PassSystemTestTools.h"

using Reports = std::vector<std::string>;

TEST(vNEPassSystemFBO, PrintsWhatIsSet) {
    vNEPassSystemFBO fbo;
    EXPECT_EQ(Print(fbo), "{\n \"DepthStencilTargetSlice\": -1\n}");
    fbo.AddRenderTarget(4, "BackBufferColor_Left", 0);
    fbo.AddRenderTarget(8, "Picking", 2);
    fbo.SetDepthStencilTarget("BackBufferZ", 1);
    fbo.SetMipSlice(3);
    fbo.SetMultiviewSliceCount(2);
    // Turns "BackBufferColor_Left" into "BackBufferLeft" and "BackBufferZ" into "BackBuffer";
    // "Picking" passes through unchanged.
    fbo.ResolveEyeNames();
    EXPECT_EQ(Print(fbo), R"({
 "DepthStencilTarget": "BackBuffer",
 "DepthStencilTargetSlice": 1,
 "RenderTargets": ["BackBufferLeft", "Picking"],
 "RenderTargetSlices": [0, 2],
 "RenderTargetMipSlice": 3,
 "MultiviewSliceCount": 2
})");
    // The multiview count has to go back to 0 first, or SetLayered would refuse. Going layered
    // drops the chosen slices: depth 1 becomes -1 and the 2 of Picking becomes 0, while the mip
    // slice stays.
    fbo.SetMultiviewSliceCount(0);
    EXPECT_TRUE(fbo.SetLayered(true));
    EXPECT_EQ(Print(fbo), R"({
 "DepthStencilTarget": "BackBuffer",
 "DepthStencilTargetSlice": -1,
 "RenderTargets": ["BackBufferLeft", "Picking"],
 "RenderTargetSlices": [0, 0],
 "RenderTargetMipSlice": 3,
 "IsLayered": true
})");
}

TEST(vNEPassSystemFBO, AttachesAPartOfATargetOnce) {
    vNEPassSystemFBO fbo;
    EXPECT_TRUE(fbo.AddRenderTarget(4, "A", 0));
    EXPECT_TRUE(fbo.AddRenderTarget(4, "A", 1));
    // Name and slice decide here, not the number in front: slice 1 of "A" is attached already, so
    // nothing is stored under 5.
    EXPECT_FALSE(fbo.AddRenderTarget(5, "A", 1));
    EXPECT_TRUE(fbo.RemoveRenderTarget(4));
    EXPECT_EQ(fbo.GetRenderTargetCount(), 1u);
    // The entry with slice 1 has moved up to index 0, and an index past the end reads as 0.
    EXPECT_EQ(fbo.GetRenderTargetSlice(0), 1);
    EXPECT_EQ(fbo.GetRenderTargetSlice(1), 0);
    EXPECT_FALSE(fbo.RemoveRenderTarget(5));

    EXPECT_EQ(fbo.GetDepthStencilSlice(), 0);
    EXPECT_TRUE(fbo.SetDepthStencilTarget("Z", 0));
    // False, yet the slice does change to 2, so the result does not tell whether the call had an
    // effect.
    EXPECT_FALSE(fbo.SetDepthStencilTarget("Z", 2));
    EXPECT_EQ(fbo.GetDepthStencilSlice(), 2);
}

TEST(vNEPassSystemFBO, ReportsWhatItRefuses) {
    vNEPassSystemFBO fbo;
    KelReports::Clear();
    EXPECT_FALSE(fbo.SetDepthStencilSlice(0));
    EXPECT_FALSE(fbo.SetRenderTargetSlice(5, 0));
    // Accepted with -1 kept, though it leaves two reports, the third and fourth in the list below.
    EXPECT_TRUE(fbo.SetDepthStencilTarget("Z", -1));
    EXPECT_EQ(fbo.GetDepthStencilSlice(), -1);
    EXPECT_TRUE(fbo.SetLayered(true));
    EXPECT_FALSE(fbo.SetMultiviewSliceCount(2));
    EXPECT_FALSE(fbo.IsMultiview());
    EXPECT_FALSE(fbo.SetDepthStencilSlice(0));
    EXPECT_TRUE(fbo.SetLayered(false));
    EXPECT_TRUE(fbo.SetMultiviewSliceCount(2));
    EXPECT_FALSE(fbo.SetLayered(true));
    // Render target 0 does not exist either, but the multiview state is checked first and gives
    // the reason.
    EXPECT_FALSE(fbo.SetRenderTargetSlice(0, 0));
    EXPECT_EQ(TakeReports(),
              (Reports{"Pass System error: Depth stencil target doesn't exist",
                       "Pass System error: Render target 5 doesn't exist",
                       "Pass System error : You try to add a render target with slice -1.",
                       "Pass System error: Slice -1 is forbidden",
                       "Pass System error: FBO cannot be layered and multiview at the same time",
                       "Pass System error: A specific depth stencil target slice cannot be attached when FBO "
                       "is layered or multiview",
                       "Pass System error: FBO cannot be layered and multiview at the same time",
                       "Pass System error: A specific render target slice cannot be attached when FBO is "
                       "layered or multiview"}));
}

TEST(vNEPassSystemFBO, LayersMustFit) {
    vNEPassSystemTextureDesc desc;
    desc.m_Depth = 2;
    vNEPassSystemFBO plain;
    plain.SetSizeFrom(desc);
    vNEPassSystemFBO layered = plain;
    layered.SetLayered(true);
    vNEPassSystemFBO multiview = plain;
    multiview.SetMultiviewSliceCount(2);
    // From a depth of 2, the layered FBO wants exactly 2 layers, multiview takes 1 or 2 but not 3,
    // and the plain one ignores depth.
    for (const uint32_t depth : {1u, 2u, 3u}) {
        desc.m_Depth = depth;
        EXPECT_TRUE(plain.MatchesSize(desc));
        EXPECT_EQ(layered.MatchesSize(desc), depth == 2);
        EXPECT_EQ(multiview.MatchesSize(desc), depth <= 2);
    }
    desc.m_Depth = 2;
    desc.m_Width = 0.5f;
    EXPECT_FALSE(plain.MatchesSize(desc));
}
