/*
 * Exercises the store that collects requested clears and turns them into work for the renderer. A
 * test records clears per target and slice, then may offer a pass to ApplyToPass, which lets the
 * pass take what it can do itself and returns the clear passes that must run before it. Assign
 * puts the rest into clear passes, grouped by slice and colour. Order matters, because both calls
 * remove what they hand out. Describe turns the results into short texts for comparison.
 */
#include "model/vNEPassSystemClearValues.h"

#include <Kiln/vPassSystemDesc.h>
#include <gtest/gtest.h>

#include "model/vNEPassScene.h"
#include "model/vNEPassSystemJSONWriter.h"

namespace {

constexpr KelRurColorf s_Red{1, 0, 0, 1};
constexpr KelRurColorf s_Blue{0, 0, 1, 1};
constexpr uint32_t s_Filter = 3;

void ClearColor(vNEPassSystemClearValues& clears, const char* target, const KelRurColorf& color,
                int32_t slice = 0) {
    clears.Set(target, s_Filter, slice, 0, color, 1, 0, vNEPassClear::Color, 0);
}

void ClearDepthStencil(vNEPassSystemClearValues& clears, const char* target, int32_t slice, float depth,
                       int32_t stencil, uint32_t flags) {
    clears.Set(target, s_Filter, slice, 0, s_Red, depth, stencil, flags, 0);
}

// Flags, slice and targets: "1/0 A B".
std::vector<std::string> Describe(const vNEPassSystemClearValues::vClearPasses& passes) {
    std::vector<std::string> texts;
    for (const auto& pass : passes) {
        // The slice is cast to signed so that a clear of slice -1 also reads as -1 in the text.
        std::string text =
            std::to_string(pass->m_Flags) + '/' + std::to_string(static_cast<int32_t>(pass->m_Slice));
        std::vector<std::string> names;
        pass->m_FBO.CollectTargetNames(names);
        for (const std::string& name : names) {
            text += ' ' + name;
        }
        texts.push_back(text);
    }
    return texts;
}

using vTexts = std::vector<std::string>;

}  // namespace

TEST(vNEPassSystemClearValues, LaterClearsJoinEarlierOnes) {
    vNEPassSystemClearValues clears;
    ClearColor(clears, "A", s_Red);
    ClearColor(clears, "A", s_Blue);
    ASSERT_TRUE(clears.Find("A", s_Filter, 0, 0));
    EXPECT_EQ(clears.Find("A", s_Filter, 0, 0)->m_Color, s_Blue);

    // The flags decide which values count: the first call brings depth 0.5 and its stencil 9 is
    // ignored, the second brings stencil 7 and its depth 0.1 is ignored.
    ClearDepthStencil(clears, "Z", 0, 0.5f, 9, vNEPassClear::Depth);
    ClearDepthStencil(clears, "Z", 0, 0.1f, 7, vNEPassClear::Stencil);
    ClearDepthStencil(clears, "Z", 1, 0.1f, 7, vNEPassClear::Stencil);
    EXPECT_EQ(clears.Find("Z", s_Filter, 0, 0)->m_Depth, 0.5f);
    EXPECT_EQ(clears.Find("Z", s_Filter, 0, 0)->m_Stencil, 7);
    // Slice -1 takes in the entries of slices 0 and 1 with their flags, so one pass with 6, depth
    // and stencil together, is left for Z.
    ClearDepthStencil(clears, "Z", -1, 0.2f, 0, vNEPassClear::Depth);
    ClearColor(clears, "", s_Red);

    EXPECT_EQ(Describe(clears.Assign()), (vTexts{"1/0 A", "6/-1 Z"}));
    EXPECT_EQ(Describe(clears.Assign()), vTexts{});
}

TEST(vNEPassSystemClearValues, ClearsInOneColorShareAPass) {
    vNEPassSystemClearValues clears;
    for (const char* target : {"A", "B", "C"}) {
        ClearColor(clears, target, s_Red);
    }
    ClearColor(clears, "D", s_Blue);
    ClearColor(clears, "E", s_Red, -1);
    EXPECT_EQ(Describe(clears.Assign()), (vTexts{"1/0 A B C", "1/0 D", "1/-1 E"}));
}

TEST(vNEPassSystemClearValues, APassTakesTheClearsOfItsTargets) {
    vNEPassRenderSceneGraph pass;
    pass.m_PassFilter = s_Filter;
    pass.m_FBO.AddRenderTarget(4, "A", 0);
    pass.m_FBO.AddRenderTarget(5, "B", 0);
    pass.m_FBO.SetDepthStencilTarget("Z", 0);
    // The pass reads this texture, so its clear has to come first and cannot be merged into the
    // pass itself.
    pass.AddResourceBinding("Bound", vNEEffectPass::EBinding::Texture, 0);

    // With a red B both targets agree and the pass clears them itself. With a blue B neither
    // colour is taken: A joins Bound in the red clear pass and B gets its own.
    struct vCase {
        KelRurColorf m_ColorOfB;
        bool m_TakesColor;
        vTexts m_Before;
    };
    // The pass has one colour for all its targets.
    for (const vCase& expected :
         {vCase{s_Red, true, {"1/0 Bound"}}, vCase{s_Blue, false, {"1/0 A Bound", "1/0 B"}}}) {
        vNEPassSystemClearValues clears;
        ClearColor(clears, "Other", s_Red);
        ClearColor(clears, "A", s_Red);
        ClearColor(clears, "B", expected.m_ColorOfB);
        ClearColor(clears, "Bound", s_Red);
        ClearDepthStencil(clears, "Z", 0, 0.5f, 9, vNEPassClear::Depth | vNEPassClear::Stencil);
        EXPECT_EQ(Describe(clears.ApplyToPass(pass)), expected.m_Before);
        EXPECT_EQ(Describe(clears.Assign()), vTexts{"1/0 Other"});

        vNEPassSystemJSONWriter writer;
        {
            const auto object = writer.BeginObject();
            pass.Serialize(writer);
        }
        const std::string_view text = writer.GetText();
        // The same pass object goes through both rounds, so the second one also shows that the red
        // of the first does not linger in its output.
        EXPECT_EQ(text.find(R"("ClearColor": [1, 0, 0, 1])") != text.npos, expected.m_TakesColor);
        EXPECT_NE(text.find("\"ClearZ\": 0.5,\n \"StencilRef\": 9"), text.npos);
    }
}

TEST(vNEPassSystemClearValues, ATargetAttachedTwiceIsClearedOnce) {
    vNEPassSystemClearValues clears;
    ClearColor(clears, "A", s_Red);
    ClearColor(clears, "Other", s_Red);
    vNEPassRenderSceneGraph pass;
    pass.m_PassFilter = s_Filter;
    pass.m_FBO.AddRenderTarget(4, "A", 0);
    pass.m_FBO.AddRenderTarget(5, "A", 1);
    // The index counts attachments, not locations. Both attachments now stand at slice 0 of A, so
    // one clear serves them and no pass is needed before.
    pass.m_FBO.SetRenderTargetSlice(1, 0);
    EXPECT_EQ(Describe(clears.ApplyToPass(pass)), vTexts{});
    EXPECT_EQ(Describe(clears.Assign()), vTexts{"1/0 Other"});
}

TEST(vNEPassSystemClearValues, TheRendererReadsAPassWithAllTargetsOfAFrame) {
    vNEPassSystemClearValues clears;
    for (int i = 0; i < 100; ++i) {
        ClearColor(clears, std::to_string(i).c_str(), s_Red);
    }
    const vNEPassSystemClearValues::vClearPasses passes = clears.Assign();
    ASSERT_EQ(passes.size(), 1u);
    vNEPassSystemJSONWriter writer;
    {
        // These nested scopes close in reverse order at the end of the block, and the text is
        // complete after that.
        const auto root = writer.BeginObject();
        const auto group = writer.BeginArray("Default");
        const auto pass = writer.BeginObject();
        passes[0]->Serialize(writer);
    }
    vPassSystemDesc desc;
    // GetText gives a view, so a temporary string supplies the terminating zero for the reader.
    ASSERT_TRUE(vPassSystemDesc::ReadLayersConfigFromBuffer(desc, std::string(writer.GetText()).c_str()));
    EXPECT_EQ(desc.GetGroup(0)->GetPasses()[0].GetCount(vPassKey::RenderTargets), 100u);
}

TEST(vNEPassSystemClearValues, ABlitNeedsItsTargetsClearedBefore) {
    vNEPassSystemClearValues clears;
    ClearColor(clears, "A", s_Red, 2);
    ClearColor(clears, "B", s_Red);
    vNEPassBlit blit("", false, false);
    blit.m_Source = "A";
    // A is the source of the blit, so its clear comes out with its slice 2. B has no part in the
    // blit and is not returned.
    EXPECT_EQ(Describe(clears.ApplyToPass(blit)), vTexts{"1/2 A"});
}
