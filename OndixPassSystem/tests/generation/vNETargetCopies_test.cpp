/*
 * Checks how the content of one target gets into another, and which sources are refused. The
 * copier chooses between a raw copy, a resolve and a blit by format, sample count and slice count,
 * and records the choice as blit passes in the frame. The tests turn these passes into one line
 * each, so an empty text means that nothing was copied.
 */
#include "generation/vNETargetCopies.h"

#include "FrameTestTools.h"

namespace {

class vNETargetCopiesTest : public vNEFrameTest {
protected:
    // What is copied where, and how.
    std::string TakeCopies() {
        std::string text;
        for (const auto& pass : TakePasses()) {
            // Passes of other kinds are skipped without a trace in the text.
            if (const auto* const blit = dynamic_cast<const vNEPassBlit*>(pass.get())) {
                text += blit->m_Source + ":" + std::to_string(blit->m_SourceSlice) + ">" +
                        blit->m_Destination + ":" + std::to_string(blit->m_DestinationSlice) +
                        (blit->m_Resolve ? " resolve" : "") + (blit->m_Copy ? " copy" : "") +
                        (blit->m_AllSlices ? " all" : "") + "\n";
            }
        }
        return text;
    }

    std::string CopyInto(const std::string& target, const std::string& source) {
        vNETargetCopies(m_Frame)._CopyTarget(source, target);
        return TakeCopies();
    }
};

}  // namespace

TEST_F(vNETargetCopiesTest, TakesTheCheapestWay) {
    Acquire("Source");
    Acquire("Target");
    Acquire("HDR", {.m_Format = vTextureFormat::RGBA16F});
    Acquire("Multisampled", {.m_SampleCount = 4});
    // Equal formats allow a raw copy. A different format needs a blit that converts, and a
    // multisampled source needs a resolve.
    EXPECT_EQ(CopyInto("Target", "Source"), "Source:0>Target:0 copy\n");
    EXPECT_EQ(CopyInto("HDR", "Source"), "Source:0>HDR:0\n");
    EXPECT_EQ(CopyInto("Target", "Multisampled"), "Multisampled:0>Target:0 resolve\n");
    EXPECT_EQ(CopyInto("Target", "BackBufferColor"), "BackBufferColor:0>Target:0\n");
    EXPECT_TRUE(TakeReports().empty());
}

TEST_F(vNETargetCopiesTest, CopiesAllViewsOfASinglePass) {
    Acquire("Source", {.m_Depth = 2});
    Acquire("Target", {.m_Depth = 2});
    Acquire("HDR", {.m_Depth = 2, .m_Format = vTextureFormat::RGBA16F});
    m_Frame.m_Passes._SetMultiviewSliceCount(2);
    // A raw copy takes both slices in one pass, whereas the converting blit works on one slice at
    // a time and is recorded twice.
    EXPECT_EQ(CopyInto("Target", "Source"), "Source:0>Target:0 copy all\n");
    EXPECT_EQ(CopyInto("HDR", "Source"), "Source:0>HDR:0\nSource:1>HDR:1\n");
}

TEST_F(vNETargetCopiesTest, RefusesWhatFitsNowhere) {
    Acquire("Target");
    // An unknown source is passed over silently, but depth into a colour target is reported.
    EXPECT_EQ(CopyInto("Target", "Unknown"), "");
    EXPECT_TRUE(TakeReports().empty());
    EXPECT_EQ(CopyInto("Target", "BackBufferZ"), "");
    EXPECT_EQ(TakeReports(), std::vector<std::string>{"Invalid Target for Blit"});
    // The renderer's own target with several levels can only go through a copy, which has the same problem.
    Acquire("Provided", {.m_MipLevels = 3}, true);
    EXPECT_EQ(CopyInto("Target", "Provided"), "");
    EXPECT_EQ(TakeReports(), std::vector<std::string>{"Invalid Target for Blit"});
    // The attempt that was given up must not leave a frame buffer or other state pushed.
    EXPECT_TRUE(IsBalanced());
}

TEST_F(vNETargetCopiesTest, CopiesOutOfTheCurrentFrameBuffer) {
    vNETargetCopies copies(m_Frame);
    copies._CopyColorBufferTo("ColorCopy");
    // Colour slot 1 of the current frame buffer is empty, so no pass is recorded for it. The other
    // two targets weren't acquired beforehand either, yet they are copied into.
    copies._CopyColorBufferTo("Nothing", 1);
    copies._CopyDepthBufferTo("DepthCopy");
    EXPECT_EQ(TakeCopies(), "BackBufferColor:0>ColorCopy:0\nBackBufferZ:0>DepthCopy:0\n");
    EXPECT_TRUE(IsBalanced());
}
